/*
 * Picks the rows of a result that hold a search and sorts them by one column. orderRows() first
 * lets findRows() collect row numbers in table order, then sorts these numbers with
 * compareCells(), which ranks both cells by kind and looks at their values where the ranks are
 * equal. Numbers of different kinds are written out as digits and compared as text instead of
 * being converted to one another. The stop flag is read between rows and between comparisons, as
 * another thread may set it.
 */
#include "grid/cell_order.h"

#include "engines/cell_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>

// A number as digits without leading zeros, so that numbers of every kind compare exactly.
struct Digits
{
    bool negative = false;
    std::string_view whole;
    std::string_view fraction;
};

// Splits a number at its point and trims the zeros that do not count, so that equal numbers get
// equal parts: "-007.50" becomes negative, "7" and "5". The parts are views into the given text,
// which has to outlive them. It expects no exponent.
static Digits digitsOf(std::string_view text)
{
    Digits digits;
    if (!text.empty() && (text.front() == '-' || text.front() == '+')) {
        digits.negative = text.front() == '-';
        text.remove_prefix(1);
    }
    const size_t point = text.find('.');
    digits.whole = text.substr(0, point);
    if (point != std::string_view::npos)
        digits.fraction = text.substr(point + 1);
    // In "000" there is nothing but zeros and the position found is npos; the smaller of it and
    // the size removes all three.
    digits.whole.remove_prefix(std::min(digits.whole.find_first_not_of('0'), digits.whole.size()));
    while (!digits.fraction.empty() && digits.fraction.back() == '0')
        digits.fraction.remove_suffix(1);
    // Zero has no sign here, else "-0.0" would come before "0".
    if (digits.whole.empty() && digits.fraction.empty())
        digits.negative = false;
    return digits;
}

static int sign(int difference)
{
    return (difference > 0) - (difference < 0);
}

static int compareDigits(const Digits &left, const Digits &right)
{
    if (left.negative != right.negative)
        return left.negative ? -1 : 1;
    int order = 0;
    // Without leading zeros the longer whole part is the larger number: 12 beats 9, though as text
    // "12" comes before "9". Fractions line up at the point, so there the order of text is right:
    // "5" beats "45" as 0.5 beats 0.45.
    if (left.whole.size() != right.whole.size())
        order = left.whole.size() < right.whole.size() ? -1 : 1;
    else if (const int whole = left.whole.compare(right.whole))
        order = sign(whole);
    else
        order = sign(left.fraction.compare(right.fraction));
    // Below zero the larger amount is the smaller number.
    return left.negative ? -order : order;
}

static std::string_view writeNumber(const CellView &cell, char *buffer, size_t size)
{
    if (cell.kind == ValueKind::Decimal)
        return cell.bytes;
    // Fixed notation, because digitsOf() knows no exponent. The largest double takes 309 digits,
    // which fit the 512 bytes that compareCells() provides.
    const auto end = cell.kind == ValueKind::Int
        ? std::to_chars(buffer, buffer + size, cell.integer).ptr
        : std::to_chars(buffer, buffer + size, cell.real, std::chars_format::fixed).ptr;
    return {buffer, size_t(end - buffer)};
}

// The order of these names is the sort order between kinds.
enum Rank { NullRank, LowestRank, NumberRank, HighestRank, NotANumberRank, TextRank };

// Decimals may say "NaN" and "Infinity" in words.
static Rank rankOf(const CellView &cell)
{
    switch (cell.kind) {
    case ValueKind::Null:
        return NullRank;
    case ValueKind::Int:
        return NumberRank;
    case ValueKind::Double:
        if (std::isnan(cell.real))
            return NotANumberRank;
        if (std::isinf(cell.real))
            return cell.real < 0 ? LowestRank : HighestRank;
        return NumberRank;
    case ValueKind::Decimal:
        if (cell.bytes == "NaN")
            return NotANumberRank;
        if (cell.bytes.find('I') != std::string_view::npos)
            return cell.bytes.front() == '-' ? LowestRank : HighestRank;
        return NumberRank;
    default:
        return TextRank;
    }
}

int compareCells(const CellView &left, const CellView &right)
{
    const Rank leftRank = rankOf(left);
    const Rank rightRank = rankOf(right);
    if (leftRank != rightRank)
        return leftRank < rightRank ? -1 : 1;
    if (leftRank == TextRank) {
        if (left.kind != ValueKind::Bool && right.kind != ValueKind::Bool)
            return sign(left.bytes.compare(right.bytes));
        return sign(cellText(left).compare(cellText(right)));
    }
    if (leftRank != NumberRank)
        return 0;
    // A difference could overflow with large integers, two comparisons cannot.
    if (left.kind == ValueKind::Int && right.kind == ValueKind::Int)
        return (left.integer > right.integer) - (left.integer < right.integer);
    if (left.kind == ValueKind::Double && right.kind == ValueKind::Double)
        return (left.real > right.real) - (left.real < right.real);
    // An integer and a double meet here as digits: turned into a double, 9007199254740993 would
    // equal 9007199254740992.
    char leftBuffer[512];
    char rightBuffer[512];
    return compareDigits(digitsOf(writeNumber(left, leftBuffer, sizeof leftBuffer)),
                         digitsOf(writeNumber(right, rightBuffer, sizeof rightBuffer)));
}

// Finds a text in cells without turning each into a QString where plain bytes will do.
class CellSearch
{
public:
    explicit CellSearch(const QString &search)
        : m_search(search)
        , m_bytes(search.toLower().toLatin1().toStdString())
        , m_isAscii(std::all_of(search.begin(), search.end(),
                                [](QChar letter) { return letter.unicode() < 128; }))
    { }

    bool matches(const CellView &cell)
    {
        if (cell.isNull())
            return false;
        if (!m_isAscii)
            return cellText(cell).contains(m_search, Qt::CaseInsensitive);
        // Leaves bytes above 127 alone, so no part of a longer UTF-8 sequence can match an ASCII
        // letter.
        const auto lower = [](char letter) {
            return letter >= 'A' && letter <= 'Z' ? char(letter + 32) : letter;
        };
        const std::string_view text = cellText(cell, m_space);
        return std::search(text.begin(), text.end(), m_bytes.begin(), m_bytes.end(),
                           [lower](char one, char other) { return lower(one) == other; })
            != text.end();
    }

private:
    const QString m_search;
    const std::string m_bytes;
    const bool m_isAscii;
    std::string m_space;
};

static RowOrder findRows(const ShownCells &cells, const QString &search,
                         const std::atomic_bool &stop)
{
    RowOrder rows;
    const int columns = cells.columnCount();
    CellSearch finder(search);
    for (qint64 row = 0; row < cells.rowCount() && !stop; ++row) {
        bool found = search.isEmpty();
        for (int column = 0; column < columns && !found; ++column)
            found = finder.matches(cells.cell(row, column));
        if (found)
            rows.push_back(quint32(row));
    }
    return rows;
}

RowOrder orderRows(const ShownCells &cells, const RowSelectionRules &rules,
                   const std::atomic_bool &stop)
{
    RowOrder rows = findRows(cells, rules.search, stop);
    if (rules.sortColumn < 0 || stop)
        return rows;
    // The comparison is turned round, not the finished list, so equal rows stay in table order
    // when descending, too.
    const int direction = rules.ascending ? 1 : -1;
    std::stable_sort(rows.begin(), rows.end(), [&](quint32 left, quint32 right) {
        // A late result is thrown away, so its order no longer matters.
        if (stop)
            return false;
        return direction
            * compareCells(cells.cell(left, rules.sortColumn), cells.cell(right, rules.sortColumn))
            < 0;
    });
    return rows;
}
