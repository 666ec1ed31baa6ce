#pragma once

#include "engines/result_table.h"
#include "sql/dialect.h"

#include <QByteArray>

#include <deque>

// The rows of INSERT ... VALUES (1, 'a'), (2, 'b') one by one, as far as they are plain literals.
// Servers take longer to read and plan a long list of rows than to write them.
class LiteralRows
{
public:
    enum Found { Row, End, Other };

    // The statement must outlive this. Backslashes in plain texts have to mean themselves.
    LiteralRows(const Dialect &dialect, QByteArrayView statement);

    // Other: the statement has to run as it stands.
    Found next();
    // Valid until the next row. All rows have as many.
    const std::vector<CellView> &values() const { return m_values; }
    // The row as it stands, from one bracket to the other.
    QByteArrayView text() const { return {m_rowStart, m_place}; }
    QByteArrayView head() const { return m_head; } // up to VALUES

private:
    char skipBlanks();
    bool take(char mark);
    bool readValue(size_t column);
    bool readText(size_t column);
    bool readNumber(CellView &value);
    bool readTruth(CellView &value);
    void skipCast();

    const bool m_isPostgres;
    QByteArrayView m_head;
    const char *m_rowStart = nullptr;
    const char *m_place = nullptr;
    const char *m_end = nullptr;
    std::vector<CellView> m_values;
    std::deque<std::string> m_unescaped; // by column, texts that hold a quote
};
