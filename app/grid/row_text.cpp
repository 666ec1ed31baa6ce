/*
 * Joins the cells with tabs and ends each row with a line feed, the last one too, quoting a value
 * only where it would be misread.
 */
#include "grid/row_text.h"

#include "engines/cell_text.h"

static void appendValue(std::string &text, std::string_view value)
{
    // A quote further in does no harm: 5" stays as it is, while "Ada" becomes """Ada""".
    const bool needsQuotes
        = value.starts_with('"') || value.find_first_of("\t\n\r") != std::string_view::npos;
    if (!needsQuotes) {
        text += value;
        return;
    }
    text += '"';
    for (const char letter : value)
        text.append(letter == '"' ? 2 : 1, letter);
    text += '"';
}

QString rowsAsText(const ShownCells &cells, const RowOrder &rows)
{
    std::string text;
    // Lent to cellText for each cell, whose text is appended before the next call.
    std::string space;
    for (const quint32 row : rows) {
        for (int column = 0; column < cells.columnCount(); ++column) {
            if (column > 0)
                text += '\t';
            appendValue(text, cellText(cells.cell(row, column), space));
        }
        text += '\n';
    }
    return QString::fromStdString(text);
}
