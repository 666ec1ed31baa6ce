/*
 * Cuts CSV bytes into records while they arrive. add() decodes a chunk and puts it behind the
 * unread input; next() first settles the delimiter, then lets read() run a state machine that
 * gathers the unquoted text of a record in m_text and the bounds of its fields in m_places.
 * finishRecord() turns these into the fields that the caller sees. When next() gives false, the
 * caller adds another chunk and calls it again; the last chunk has to be marked, or the end of the
 * file is never settled.
 */
#include "sql/csv.h"

#include <array>

using namespace Qt::StringLiterals;

static constexpr std::string_view delimiters = "\t;,|";
static constexpr size_t longestHead = 64 << 10; // of a record that has to tell the delimiter

static bool isLineEnd(char letter)
{
    return letter == '\n' || letter == '\r';
}

namespace {

// Follows quotes before the delimiter is known.
struct GuessedQuotes
{
    bool areOpen = false;
    char before = delimiters.front();

    void read(char letter)
    {
        // A quote opens only at the start, behind a possible delimiter or behind another quote. So
        // the one in 5" pipe opens nothing, while the pair in "a""b" closes the field and opens it
        // again.
        if (letter == '"')
            areOpen = !areOpen && (before == '"' || delimiters.find(before) != delimiters.npos);
        before = letter;
    }
};

} // namespace

static size_t endOfRecord(std::string_view text, size_t from)
{
    GuessedQuotes quotes;
    for (size_t i = from; i < text.size(); ++i) {
        quotes.read(text[i]);
        if (!quotes.areOpen && isLineEnd(text[i]))
            return i;
    }
    return text.npos;
}

char guessCsvDelimiter(QByteArrayView record)
{
    std::array<int, delimiters.size()> counts{};
    GuessedQuotes quotes;
    for (const char letter : record) {
        quotes.read(letter);
        const size_t place = delimiters.find(letter);
        if (!quotes.areOpen && place != delimiters.npos)
            ++counts[place];
    }
    counts[0] *= 2; // texts often hold commas, and hardly ever a tab
    // On a tie the earlier delimiter wins: one tab counts 2 and beats two commas. Doubling the
    // first count relies on the tab standing first in the list.
    const auto most = std::max_element(counts.begin(), counts.end());
    return *most > 0 ? delimiters[size_t(most - counts.begin())] : ',';
}

void CsvReader::add(QByteArrayView chunk, bool last)
{
    // Drops only what read() has used, so a quote left at the end of the last chunk is still
    // there. Fields already handed out point into m_text and are not touched.
    m_input.erase(0, m_position);
    m_position = 0;
    const QByteArrayView text = m_decoder.take(chunk, last);
    m_input.append(text.data(), size_t(text.size()));
    m_isLast = last;
}

bool CsvReader::findDelimiter()
{
    size_t start = 0;
    while (start < m_input.size() && (isLineEnd(m_input[start]) || m_input[start] == ' '))
        ++start;
    const size_t end = endOfRecord(m_input, start);
    // Waits for a whole first record, but not beyond 65536 bytes; from then on, or at the end of
    // the file, what is there has to do.
    if (end == m_input.npos && !m_isLast && m_input.size() < longestHead)
        return false;
    m_delimiter = guessCsvDelimiter(QByteArrayView(m_input).sliced(
        qsizetype(start), qsizetype(std::min(end, m_input.size()) - start)));
    return true;
}

bool CsvReader::next()
{
    if (m_delimiter == 0 && !findDelimiter())
        return false;
    // A record that ran out of input is not complete, so its text and places stay and the next
    // chunk goes on with them.
    if (m_isComplete) {
        m_text.clear();
        m_places.clear();
        m_isComplete = false;
        m_fieldStart = 0;
    }
    while (read()) {
        if (finishRecord())
            return true;
    }
    return false;
}

// Up to the end of a record; false when the input ends before.
bool CsvReader::read()
{
    const char *const begin = m_input.data();
    const char *const end = begin + m_input.size();
    const char *at = begin + m_position;
    const auto leave = [&](bool complete) {
        m_position = size_t(at - begin);
        return complete;
    };
    if (m_skipsLineFeed && at < end) {
        at += *at == '\n' ? 1 : 0;
        m_skipsLineFeed = false;
    }
    while (at < end) {
        switch (m_state) {
        case State::FieldStart:
            if (m_places.empty() && m_text.empty())
                m_recordLine = m_line;
            m_isQuoted = *at == '"';
            m_state = m_isQuoted ? State::Quoted : State::Plain;
            m_quoteLine = m_line;
            at += m_isQuoted ? 1 : 0;
            break;
        case State::BehindQuote:
            // Blanks between a closing quote and the delimiter mean nothing.
            while (at < end && *at == ' ') {
                ++m_blanks;
                ++at;
            }
            if (at == end)
                break;
            // More text behind the closing quote belongs to the field, and the blanks with it: "a"
            // b gives a b.
            if (*at != m_delimiter && !isLineEnd(*at))
                m_text.append(m_blanks, ' ');
            m_state = State::Plain;
            break;
        case State::Plain: {
            const char *from = at;
            while (at < end && *at != m_delimiter && !isLineEnd(*at))
                ++at;
            m_text.append(from, at);
            if (at == end)
                break;
            endField();
            if (*at++ != m_delimiter) {
                endLine(at[-1]);
                return leave(true);
            }
            break;
        }
        case State::Quoted: {
            const char *quote = static_cast<const char *>(memchr(at, '"', size_t(end - at)));
            const char *const stop = quote ? quote : end;
            // Has to come before the append, because countLines looks at the end of m_text for the
            // letter before. That way CR LF counts as one line even when two chunks share it.
            countLines({at, stop});
            m_text.append(at, stop);
            at = stop;
            if (m_text.size() - m_fieldStart > longestField)
                throw CsvError{
                    u"The quote that opens in line %1 is not closed."_s.arg(m_quoteLine)};
            if (!quote)
                break;
            // The next chunk decides whether this quote closes the field or is the first of a
            // pair, so it stays unread.
            if (quote + 1 == end && !m_isLast)
                return leave(false);
            if (quote + 1 < end && quote[1] == '"') {
                m_text += '"';
                at += 2;
            } else {
                ++at;
                m_state = State::BehindQuote;
                m_blanks = 0;
            }
            break;
        }
        }
    }
    leave(false);
    if (!m_isLast)
        return false;
    if (m_state == State::Quoted) {
        throw CsvError{u"The quote that opens in line %1 is not closed."_s.arg(m_quoteLine)};
    }
    // With a place already stored, a delimiter was the last byte: "a," still gets its empty second
    // field below.
    if (m_state == State::FieldStart && m_places.empty())
        return false; // the end of the file
    endField();
    return true;
}

// Of a quoted field.
void CsvReader::countLines(std::string_view text)
{
    // Hardly any field has more than one line.
    if (text.find('\n') == text.npos && text.find('\r') == text.npos)
        return;
    char before = m_text.size() > m_fieldStart ? m_text.back() : ' ';
    for (const char letter : text) {
        m_line += isLineEnd(letter) && !(letter == '\n' && before == '\r');
        before = letter;
    }
}

void CsvReader::endField()
{
    // Offsets and not views, because m_text may move in memory while it grows.
    m_places.push_back({m_fieldStart, m_text.size(), m_isQuoted});
    m_fieldStart = m_text.size();
    m_isQuoted = false;
    m_state = State::FieldStart;
}

void CsvReader::endLine(char end)
{
    ++m_line;
    m_skipsLineFeed = end == '\r';
}

// False for a line without anything.
bool CsvReader::finishRecord()
{
    const std::string_view text(m_text);
    m_fields.clear();
    for (const Place &place : m_places) {
        std::string_view field = text.substr(place.start, place.end - place.start);
        const auto isBlank = [](char letter) { return letter == ' ' || letter == '\t'; };
        while (!place.isQuoted && !field.empty() && isBlank(field.front()))
            field.remove_prefix(1);
        while (!place.isQuoted && !field.empty() && isBlank(field.back()))
            field.remove_suffix(1);
        m_fields.push_back({field, place.isQuoted});
    }
    // A line of nothing but blanks counts as empty too, but a lone "" is a record with one empty
    // field.
    if (m_fields.size() == 1 && m_fields.front().isEmpty()) {
        m_text.clear();
        m_places.clear();
        m_fieldStart = 0;
        return false;
    }
    // Checked on the whole record, where no chunk border can split a character.
    if (!QByteArrayView(text.data(), qsizetype(text.size())).isValidUtf8()) {
        throw CsvError{u"Line %1 is not UTF-8. Save the file as UTF-8 and import it "
                       "again."_s.arg(m_recordLine)};
    }
    m_isComplete = true;
    return true;
}
