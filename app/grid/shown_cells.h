#pragma once

#include "engines/result_table.h"

#include <QHash>

// The place of a cell: the row of its table, and the column.
using CellPlace = std::pair<quint32, int>;
using EditedCells = QHash<CellPlace, SqlValue>;

// The value as a cell, valid as long as the value.
CellView viewOf(const SqlValue &value);
bool isNumber(ValueKind kind);

// The rows of a result as the user sees them: the shared table, and over it the values that were
// edited. A copy costs nothing, and any thread may read it.
class ShownCells
{
public:
    ShownCells() = default;
    ShownCells(std::shared_ptr<const ResultTable> table, EditedCells edits = {})
        : m_table(std::move(table))
        , m_edits(std::move(edits))
    { }

    const std::shared_ptr<const ResultTable> &table() const { return m_table; }
    const EditedCells &edits() const { return m_edits; }
    qint64 rowCount() const { return m_table ? m_table->rowCount() : 0; }
    int columnCount() const { return m_table ? int(m_table->columns().size()) : 0; }

    CellView cell(qint64 row, int column) const
    {
        return m_edits.isEmpty() ? m_table->cell(row, column) : editedCell(row, column);
    }
    // What the column holds there: a typed 7 is a text until the server has read it.
    ValueKind storedKind(qint64 row, int column) const;
    bool isEdited(qint64 row, int column) const { return m_edits.contains({quint32(row), column}); }

private:
    CellView editedCell(qint64 row, int column) const;

    std::shared_ptr<const ResultTable> m_table;
    EditedCells m_edits;
};
