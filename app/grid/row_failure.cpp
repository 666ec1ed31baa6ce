/*
 * Puts a failed write of rows into words: which row it was, why it was refused and what became of
 * the others. The name that rowName() makes serves as the `row` of rowsFailure(), whose first
 * sentence begins with it when one row is to blame.
 */
#include "grid/row_failure.h"

#include "grid/shown_cells.h"

#include "engines/cell_text.h"

using namespace Qt::StringLiterals;

QString rowName(const EditSource &source, int number, const QList<SqlValue> &key)
{
    QStringList parts;
    // Without a real key nothing is added, and the name falls back to the number. value() yields a
    // default SqlValue where the key is shorter than the list of columns.
    for (qsizetype i = 0; source.hasRealKey && i < source.key.size(); ++i) {
        const CellView value = viewOf(key.value(i));
        parts.append(source.key.at(i) + " = "_L1
                     + (value.isNull() ? u"NULL"_s : beginningOfCellText(value, 40)));
    }
    const QString name = parts.join(", "_L1);
    if (number > 0) {
        return name.isEmpty() ? u"Row %1"_s.arg(number) : u"Row %1 (%2)"_s.arg(number).arg(name);
    }
    return name.isEmpty() ? u"A row that is not shown"_s : u"The row with "_s + name;
}

QString rowsFailure(const EditSource &source, const RowsOutcome &outcome, const QString &row)
{
    if (!outcome.error)
        return {};
    const EngineError &error = *outcome.error;
    QStringList sentences;
    // The count in the last of these messages leaves out the row itself: 3 matches are told as "2
    // other rows".
    if (outcome.failedRow >= 0 && outcome.matches == 0)
        sentences.append(row + u" was changed or deleted since it was read."_s);
    else if (outcome.failedRow >= 0 && outcome.matches == 2)
        sentences.append(row + u" cannot be told from another row."_s);
    else if (outcome.failedRow >= 0 && outcome.matches > 2)
        sentences.append(row + u" cannot be told from %1 other rows."_s.arg(outcome.matches - 1));
    else if (outcome.failedRow >= 0)
        sentences.append(row + ": "_L1 + error.message);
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
    // Doubt goes first, whatever was counted. Where the source can roll back, even the rows
    // already written are gone, so their count matters only without that.
    if (outcome.mayBeSaved)
        sentences.append(u"The changes may have been saved."_s);
    else if (!source.canRollBack && outcome.written > 0)
        sentences.append(u"The rows before it are saved."_s);
    else
        sentences.append(u"Nothing was saved."_s);
    return sentences.join(u' ');
}
