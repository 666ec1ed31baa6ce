/*
 * Remembers edits of rows that have no real key and follows them backwards from how a row stands
 * now. note() must be called in the order of the changes, because of() relies on the newest being
 * last.
 */
#include "grid/former_keys.h"

#include "engines/result_table.h"
#include "grid/cell_order.h"

void FormerKeys::note(const EditSource &source, const QList<SqlValue> &key,
                      const QList<ColumnValue> &written)
{
    if (source.hasRealKey)
        return;
    QList<SqlValue> after = key;
    for (const ColumnValue &one : written)
        after[source.key.indexOf(one.column)] = one.value;
    m_changes.append({source, key, after});
}

// The server may have sent back 5.00 for the 5 that was typed.
static bool isSameValue(const SqlValue &written, const SqlValue &received)
{
    CellView typed = viewOf(written);
    if (compareCells(typed, viewOf(received)) == 0)
        return true;
    // As text "5" and "5.00" differ; as decimals they are compared by their digits and are equal.
    if (typed.kind == ValueKind::Text)
        typed.kind = ValueKind::Decimal;
    return compareCells(typed, viewOf(received)) == 0;
}

QList<QList<SqlValue>> FormerKeys::of(const EditSource &source, const QList<SqlValue> &key) const
{
    QList<QList<SqlValue>> keys;
    QList<SqlValue> wanted = key;
    for (auto change = m_changes.crbegin(); change != m_changes.crend(); ++change) {
        if (!change->source.isSameTable(source) || change->source.key != source.key
            || !std::equal(change->after.begin(), change->after.end(), wanted.begin(), wanted.end(),
                           isSameValue))
            continue;
        // An older change must have led to what stood before this one: after A to B and B to C,
        // asking for C gives A, B.
        wanted = change->before;
        keys.prepend(wanted);
    }
    return keys;
}
