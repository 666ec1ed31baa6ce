#include "grid/row_failure.h"

#include "grid/shown_cells.h"

#include "engines/cell_text.h"

QString rowName(const EditSource &source, int number, const QList<SqlValue> &key)
{
    QStringList parts;
    for (qsizetype i = 0; source.hasRealKey && i < source.key.size(); ++i) {
        const CellView value = viewOf(key.value(i));
        parts.append(source.key.at(i) + QLatin1String(" = ")
                     + (value.isNull() ? QStringLiteral("NULL") : beginningOfCellText(value, 40)));
    }
    const QString name = parts.join(QLatin1String(", "));
    if (number > 0) {
        return name.isEmpty() ? QStringLiteral("Row %1").arg(number)
                              : QStringLiteral("Row %1 (%2)").arg(number).arg(name);
    }
    return name.isEmpty() ? QStringLiteral("A row that is not shown")
                          : QStringLiteral("The row with ") + name;
}

QString rowsFailure(const EditSource &source, const RowsOutcome &outcome, const QString &row)
{
    if (!outcome.error)
        return {};
    const EngineError &error = *outcome.error;
    QStringList sentences;
    if (outcome.failedRow >= 0 && outcome.matches == 0)
        sentences.append(row + QStringLiteral(" was changed or deleted since it was read."));
    else if (outcome.failedRow >= 0 && outcome.matches == 2)
        sentences.append(row + QStringLiteral(" cannot be told from another row."));
    else if (outcome.failedRow >= 0 && outcome.matches > 2)
        sentences.append(
            row + QStringLiteral(" cannot be told from %1 other rows.").arg(outcome.matches - 1));
    else if (outcome.failedRow >= 0)
        sentences.append(row + QLatin1String(": ") + error.message);
    else
        sentences.append(error.message);
    for (const QString &more : {error.detail, error.hint}) {
        if (!more.isEmpty() && outcome.matches == 1 && !outcome.mayBeSaved)
            sentences.append(more);
    }
    for (QString &sentence : sentences) {
        if (!sentence.endsWith(u'.') && !sentence.endsWith(u'!'))
            sentence += u'.';
    }
    if (outcome.mayBeSaved)
        sentences.append(QStringLiteral("The changes may have been saved."));
    else if (!source.canRollBack && outcome.written > 0)
        sentences.append(QStringLiteral("The rows before it are saved."));
    else
        sentences.append(QStringLiteral("Nothing was saved."));
    return sentences.join(u' ');
}
