#pragma once

#include "engines/result_table.h"

#include <QByteArray>

#include <deque>

// The rows of INSERT ... VALUES (1, 'a'), (2, 'b') one by one, as far as they are plain literals.
// SQLite takes several times as long to compile a row as to write it.
class LiteralRows
{
public:
    enum Found { Row, End, Other };

    // The statement must outlive this.
    explicit LiteralRows(QByteArrayView statement);

    // Other: the statement has to run as it stands.
    Found next();
    // Valid until the next row. All rows have as many.
    const std::vector<CellView> &values() const { return m_values; }
    // The INSERT of one row, with a question mark for each of its values.
    QByteArray preparedText() const;

private:
    char skipBlanks();
    bool take(char mark);
    bool readValue(size_t column);
    bool readText(size_t column);
    bool readNumber(CellView &value);

    QByteArrayView m_head; // up to VALUES
    const char *m_place = nullptr;
    const char *m_end = nullptr;
    std::vector<CellView> m_values;
    std::deque<std::string> m_unescaped; // by column, texts that hold a quote
};
