/*
 * Looks up one cell of a result, where an edited value goes before the received one.
 */
#include "grid/shown_cells.h"

CellView viewOf(const SqlValue &value)
{
    return {.kind = value.kind,
            .integer = value.integer,
            .real = value.real,
            .bytes = {value.bytes.constData(), size_t(value.bytes.size())}};
}

bool isNumber(ValueKind kind)
{
    return kind == ValueKind::Int || kind == ValueKind::Double || kind == ValueKind::Decimal;
}

ValueKind ShownCells::storedKind(qint64 row, int column) const
{
    const ValueKind received = m_table->cell(row, column).kind;
    // NULL has no kind of its own to tell, so the column answers for it.
    return received == ValueKind::Null ? m_table->columns().at(column).kind : received;
}

CellView ShownCells::editedCell(qint64 row, int column) const
{
    const auto edit = m_edits.constFind({quint32(row), column});
    // The view points into m_edits, not into a copy, so it lasts as long as the edits do.
    return edit == m_edits.constEnd() ? m_table->cell(row, column) : viewOf(*edit);
}
