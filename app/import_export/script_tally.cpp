/*
 * Puts the outcome of a script's run into words and a kind, from the counters and line marks
 * gathered on the way. The stop reason picks a branch, the branch collects sentences, and they are
 * joined with spaces at the end. The kind starts as a failure, so a branch has to set anything
 * better itself. The rollbacks that the text speaks of are only reported here, not carried out.
 */
#include "import_export/script_tally.h"

#include "ui/counted.h"

using namespace Qt::StringLiterals;

TransferEnd ScriptTally::end() const
{
    QStringList parts;
    const QString undone = u"Its changes since line %1 were rolled back."_s.arg(transactionLine);
    // The total is what ran, not what the script holds: with ran = 12, failed = 2 and refused = 1,
    // a stop at an error reports 3 of 12.
    const auto failures = [this](qint64 count) {
        return u"%1 of %2 failed."_s.arg(QString::number(count), counted(ran, u"statement"_s));
    };
    TransferEnd end{.kind = TransferEnd::Failure};
    switch (stop) {
    case Cancelled:
        end.kind = TransferEnd::Cancelled;
        parts.append(u"Cancelled at line %1."_s.arg(line));
        parts.append(transactionLine > 0 ? undone : u"What ran before it stays done."_s);
        break;
    case LinkLost:
        parts.append(u"Connection lost at line %1."_s.arg(line));
        // Here isUndone decides and not transactionLine, since the reply to the last statement is
        // missing and its fate may be unknown.
        parts.append(isUndone ? undone : u"That statement may have been carried out."_s);
        break;
    case Error:
        parts.append(u"%1 Stopped at line %2."_s.arg(failures(failed + refused)).arg(line));
        if (transactionLine > 0)
            parts.append(undone);
        break;
    case Danger:
        parts.append(failures(failed + refused));
        parts.append(u"Stopped before line %1, which changes what was there before the "
                     "import."_s.arg(line));
        if (transactionLine > 0)
            parts.append(undone);
        break;
    case None:
        if (failed > 0 || leftOut > 0)
            parts.append(failures(leftOut > 0 ? failed + refused : failed));
        if (leftOut > 0)
            parts.append(u"Left out behind errors: %1."_s.arg(leftOut));
        if (transactionLine > 0) {
            parts.append(u"The script did not end its transaction."_s);
            parts.append(undone);
        } else if (failed == 0 && leftOut == 0) {
            // Refused statements do not stand in the way of success, and neither does a rollback
            // by the script itself. A transaction left open does, even if no statement failed.
            end.kind = TransferEnd::Success;
            end.key = u"sql_file_executed_success"_s;
        }
        if (takenBackLine > 0) {
            parts.append(
                u"The script itself rolled back its changes since line %1."_s.arg(takenBackLine));
        }
        if (failed == 0 && leftOut == 0 && refused > 0) {
            parts.append(refused == 1 ? u"1 statement about owners, rights or settings was "
                                        "refused."_s
                                      : u"%1 statements about owners, rights or settings were "
                                        "refused."_s.arg(refused));
        }
        break;
    }
    end.text = parts.join(QLatin1Char(' '));
    return end;
}
