#pragma once

#include "engines/result_table.h"

// One row of an answer, read by the names that an enum beside the SELECT gives its columns.
class CatalogueRow
{
public:
    CatalogueRow(const ResultTable &rows, qint64 row)
        : m_rows(rows)
        , m_row(row)
    { }

    QString text(int column) const { return m_rows.cell(m_row, column).toText(); }
    qint64 number(int column) const { return m_rows.cell(m_row, column).integer; }
    bool is(int column) const { return number(column) != 0; }
    bool isNull(int column) const { return m_rows.cell(m_row, column).isNull(); }

private:
    const ResultTable &m_rows;
    const qint64 m_row;
};
