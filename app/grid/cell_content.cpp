/*
 * Prepares one value for a text field and decides whether it can be typed over there. contentOf()
 * takes an unread value as it stands, tries the whole value where that is small enough, and
 * otherwise falls back to a beginning that can be read but not edited. Whatever the field would
 * not give back unchanged also goes that last way, with the reason in `extent`.
 */
#include "grid/cell_content.h"

#include "engines/cell_text.h"
#include "grid/text_beginning.h"

using namespace Qt::StringLiterals;

static constexpr size_t longestText = 1 << 20;
static constexpr size_t longestBytes = 64 << 10;
static constexpr qsizetype longestLine = 10'000; // a longer one is laid out anew at every key press

static bool hasLongLine(const QString &text)
{
    qsizetype start = 0;
    // A rest of at most longestLine characters cannot hold a longer line, so a short text ends
    // here without a search.
    while (text.size() - start > longestLine) {
        const qsizetype end = text.indexOf(u'\n', start);
        if (end < 0 || end - start > longestLine)
            return true;
        start = end + 1;
    }
    return false;
}

// A text field takes these for line ends, frames or pictures.
static bool hasForeignMarks(const QString &text)
{
    return std::any_of(text.begin(), text.end(), [](QChar letter) {
        return letter == u'\r' || letter == QChar::Null || letter == QChar::ParagraphSeparator
            || letter == QChar::ObjectReplacementCharacter || letter == QChar(0xfdd0)
            || letter == QChar(0xfdd1);
    });
}

CellContent contentOf(const CellView &cell)
{
    CellContent content;
    content.isNull = cell.isNull();
    if (cell.kind == ValueKind::Unread) {
        content.text = cellText(cell);
        content.extent = howToReadUnread(cell);
        content.isTypable = false;
        return content;
    }
    const bool isBytes = cell.kind == ValueKind::Bytes;
    if (cell.bytes.size() <= (isBytes ? longestBytes : longestText)) {
        content.text = cellText(cell);
        // Bytes that are not valid UTF-8 do not survive the way to QString and back, so saving the
        // field would change them.
        const bool isWhole = cell.kind != ValueKind::Text
            || content.text.toUtf8()
                == QByteArrayView(cell.bytes.data(), qsizetype(cell.bytes.size()));
        const qsizetype lineEnds = content.text.count(u'\n');
        // "a\r\nb\n" has two line feeds but one pair: the flag stays false, the text keeps its
        // carriage return, and hasForeignMarks() turns it down.
        content.endsLinesWithCrLf = lineEnds > 0 && content.text.count("\r\n"_L1) == lineEnds;
        if (content.endsLinesWithCrLf)
            content.text.replace("\r\n"_L1, "\n"_L1);
        if (isWhole && (isBytes || !hasLongLine(content.text)) && !hasForeignMarks(content.text))
            return content;
    }
    const TextBeginning beginning = TextBeginnings::of(cell);
    content.text = beginning.text;
    content.extent = beginning.extent.isEmpty()
        ? u"typing would change its line ends or special characters"_s
        : beginning.extent;
    content.isTypable = false;
    return content;
}
