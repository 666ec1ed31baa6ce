/*
 * Cuts long texts and cell values down to a beginning that a view can lay out, and words how much
 * of the whole that is. For a cell it trims the raw bytes before anything is converted, passes the
 * result through the overload for texts, and then counts the whole again from the bytes.
 */
#include "grid/text_beginning.h"

#include "engines/cell_text.h"

#include <QLocale>

using namespace Qt::StringLiterals;

static QString extentOf(qsizetype shown, qsizetype whole, const char *unit)
{
    const QLocale english(QLocale::English);
    const QString size = english.toString(whole) + QLatin1Char(' ') + QLatin1String(unit);
    return shown < whole ? u"The first %1 of %2"_s.arg(english.toString(shown), size) : size;
}

// As a QString counts them, but without making one: a value may have a gigabyte.
static qsizetype characterCount(std::string_view utf8)
{
    qsizetype count = 0;
    // A continuation byte adds nothing, a lead byte one, and a lead byte from 0xf0 up two, for its
    // surrogate pair.
    for (const char byte : utf8)
        count += ((quint8(byte) & 0xc0) != 0x80) + (quint8(byte) >= 0xf0);
    return count;
}

TextBeginning TextBeginnings::of(const QString &text)
{
    if (text.size() <= TextBeginning::longest)
        return {text, {}};
    const bool cutsPair = text.at(TextBeginning::longest - 1).isHighSurrogate();
    const QString beginning = text.first(TextBeginning::longest - cutsPair);
    return {beginning, extentOf(beginning.size(), text.size(), "characters")};
}

TextBeginning TextBeginnings::of(const CellView &cell)
{
    CellView part = cell;
    if (cell.kind == ValueKind::Bytes) {
        part.bytes = cell.bytes.substr(0, TextBeginning::longest / 2);
        return {cellText(part),
                extentOf(qsizetype(part.bytes.size()), qsizetype(cell.bytes.size()), "bytes")};
    }
    // A character takes four bytes at most.
    part.bytes = cell.bytes.substr(0, 4 * (TextBeginning::longest + 1));
    // The 40,004 bytes kept make at least 10,001 units of valid text, so a longer value still
    // exceeds the limit here and gets an extent.
    TextBeginning beginning = of(cellText(part));
    if (!beginning.extent.isEmpty())
        beginning.extent
            = extentOf(beginning.text.size(), characterCount(cell.bytes), "characters");
    return beginning;
}
