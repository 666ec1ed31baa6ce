#include "import_export/script_tally.h"

TransferEnd ScriptTally::end() const
{
    QStringList parts;
    const QString undone
        = QStringLiteral("Its changes since line %1 were rolled back.").arg(transactionLine);
    const auto failures = [this](qint64 count) {
        return QStringLiteral("%1 of %2 statements failed.").arg(count).arg(ran);
    };
    TransferEnd end{.kind = TransferEnd::Failure};
    switch (stop) {
    case Cancelled:
        end.kind = TransferEnd::Cancelled;
        parts.append(QStringLiteral("Cancelled at line %1.").arg(line));
        parts.append(transactionLine > 0 ? undone
                                         : QStringLiteral("What ran before it stays done."));
        break;
    case LinkLost:
        parts.append(QStringLiteral("Connection lost at line %1.").arg(line));
        parts.append(isUndone ? undone
                              : QStringLiteral("That statement may have been carried out."));
        break;
    case Error:
        parts.append(
            QStringLiteral("%1 Stopped at line %2.").arg(failures(failed + refused)).arg(line));
        if (transactionLine > 0)
            parts.append(undone);
        break;
    case None:
        if (failed > 0)
            parts.append(failures(failed));
        if (transactionLine > 0) {
            parts.append(QStringLiteral("The script did not end its transaction."));
            parts.append(undone);
        } else if (failed == 0) {
            end.kind = TransferEnd::Success;
            end.key = QStringLiteral("sql_file_executed_success");
        }
        if (failed == 0 && refused > 0) {
            parts.append(refused == 1
                             ? QStringLiteral("1 statement about owners, rights or settings was "
                                              "refused.")
                             : QStringLiteral("%1 statements about owners, rights or settings were "
                                              "refused.")
                                   .arg(refused));
        }
        break;
    }
    end.text = parts.join(QLatin1Char(' '));
    return end;
}
