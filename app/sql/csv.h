#pragma once

#include "sql/file_text.h"

#include <string>
#include <vector>

// The delimiter of a file, told by its first record: a tab, ";", "," or "|".
char guessCsvDelimiter(QByteArrayView record);

// Why a file is no CSV file: what the user reads.
struct CsvError
{
    QString text;
};

// Cuts the bytes of a CSV file, which come in chunks of any size, into records. Keeps no more than
// a record and a chunk.
class CsvReader
{
public:
    // A quoted field of this length is taken for one that was never closed.
    static constexpr size_t longestField = 512 << 20;

    struct Field
    {
        std::string_view text; // valid until the next record
        bool isQuoted = false; // else blanks around it are gone
        bool isEmpty() const { return text.empty() && !isQuoted; }
    };

    void add(QByteArrayView chunk, bool last);
    // Goes on to the next record that is no blank line; false until more is added. Throws a
    // CsvError.
    bool next();

    const std::vector<Field> &fields() const { return m_fields; }
    qint64 line() const { return m_recordLine; } // in which the record begins, from 1 on

private:
    enum class State { FieldStart, Plain, Quoted, BehindQuote };

    bool findDelimiter();
    bool read();
    void countLines(std::string_view text);
    void endField();
    void endLine(char end);
    bool finishRecord();

    FileText m_decoder;
    std::string m_input;
    size_t m_position = 0;
    bool m_isLast = false;
    char m_delimiter = 0;

    // The record at hand.
    State m_state = State::FieldStart;
    std::string m_text;
    struct Place
    {
        size_t start;
        size_t end;
        bool isQuoted;
    };
    std::vector<Place> m_places;
    size_t m_fieldStart = 0;
    bool m_isQuoted = false;
    size_t m_blanks = 0; // behind the closing quote
    qint64 m_line = 1;
    qint64 m_recordLine = 1;
    qint64 m_quoteLine = 1;
    bool m_skipsLineFeed = false; // the second half of CR LF
    bool m_isComplete = true;
    std::vector<Field> m_fields;
};
