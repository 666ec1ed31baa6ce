/*
 * Turns a cell into text by its kind. Numbers and bytes are written into the caller's space, while
 * texts and constant words come back as views without a copy. The QString functions build on that
 * one, adding a shortened form and a hint for types that are not read.
 */
#include "engines/cell_text.h"

#include <charconv>
#include <cmath>

using namespace Qt::StringLiterals;

static std::string_view numberText(double number, std::string &space)
{
    if (std::isnan(number))
        return "NaN";
    if (std::isinf(number))
        return number > 0 ? "Infinity" : "-Infinity";
    // The shortest digits that mean this number. Servers write an exponent only where it helps.
    const double size = std::fabs(number);
    // So 0.0001 stays as it is and 1e15 becomes 1e+15. Zero needs its own test, being below the
    // lower limit.
    const auto form = size == 0 || (size >= 1e-4 && size < 1e15) ? std::chars_format::fixed
                                                                 : std::chars_format::scientific;
    // Enough for either form: the longest, such as -1.2345678901234567e-308, takes 24 characters.
    space.resize(32);
    const auto end = std::to_chars(space.data(), space.data() + space.size(), number, form).ptr;
    return {space.data(), size_t(end - space.data())};
}

static std::string_view hexText(std::string_view bytes, std::string &space)
{
    static constexpr char digits[] = "0123456789abcdef";
    space.resize(2 + 2 * bytes.size());
    char *place = space.data();
    *place++ = '0';
    *place++ = 'x';
    // The bytes 0a and ff give 0x0aff, six characters. The cast keeps the index from being
    // negative where char is signed.
    for (const char byte : bytes) {
        *place++ = digits[quint8(byte) >> 4];
        *place++ = digits[quint8(byte) & 15];
    }
    return space;
}

std::string_view cellText(const CellView &cell, std::string &space)
{
    switch (cell.kind) {
    case ValueKind::Null:
        return {};
    case ValueKind::Bool:
        return cell.integer ? "true" : "false";
    case ValueKind::Int:
        space.resize(32);
        return {space.data(),
                size_t(std::to_chars(space.data(), space.data() + space.size(), cell.integer).ptr
                       - space.data())};
    case ValueKind::Double:
        return numberText(cell.real, space);
    case ValueKind::Bytes:
        return hexText(cell.bytes, space);
    default:
        return cell.bytes;
    }
}

QString cellText(const CellView &cell)
{
    std::string space;
    const std::string_view text = cellText(cell, space);
    return QString::fromUtf8(text.data(), qsizetype(text.size()));
}

QString howToReadUnread(const CellView &cell)
{
    static const QHash<QString, QString> functions{
        {u"CLOB"_s, u"DBMS_LOB.SUBSTR(..., 1000)"_s},
        {u"BLOB"_s, u"DBMS_LOB.SUBSTR(..., 1000)"_s},
        {u"ROWID"_s, u"ROWIDTOCHAR(...)"_s},
        {u"UROWID"_s, u"ROWIDTOCHAR(...)"_s},
        {u"OBJECT"_s, u"XMLSERIALIZE(CONTENT ... AS VARCHAR2(4000))"_s},
        {u"JSON"_s, u"JSON_SERIALIZE(...)"_s},
        {u"VECTOR"_s, u"FROM_VECTOR(...)"_s}};
    // The text of such a cell is the name of its type.
    const QString type = cellText(cell);
    return u"A value of the type %1 is not read here. Select it as text: %2"_s.arg(
        type, functions.value(type, u"TO_CHAR(...)"_s));
}

QString beginningOfCellText(const CellView &cell, qsizetype length)
{
    CellView part = cell;
    // A character takes four bytes at most; a cut one at the end is dropped with the rest.
    part.bytes = cell.bytes.substr(0, size_t(length) * 4 + 4);
    QString text = cellText(part);
    if (text.size() <= length)
        return text;
    // A cut between the halves of a surrogate pair would leave a broken character. With a length
    // of 3, two letters and an emoji followed by more text give the two letters and the ellipsis.
    const bool cutsPair = text.at(length - 1).isHighSurrogate();
    return text.first(length - cutsPair) + u'…';
}
