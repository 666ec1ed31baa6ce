#pragma once

#include <QChar>

#include <string_view>

// White space of a text in UTF-16 or UTF-8, also beyond ASCII: editors and web pages leave it
// around statements, and no server takes it there.

template <class Unit> constexpr bool isLineBreak(Unit unit)
{
    return unit == '\n' || unit == '\r';
}

// For large texts: std::count() adds up in 64 bits and takes several times as long.
inline qint64 countLineFeeds(std::string_view text)
{
    constexpr size_t block = 255; // what a byte can count
    qint64 count = 0;
    for (; !text.empty(); text.remove_prefix(std::min(block, text.size()))) {
        quint8 found = 0;
        for (const char unit : text.substr(0, block))
            found = quint8(found + (unit == '\n'));
        count += found;
    }
    return count;
}

template <class Unit> constexpr bool isBlank(Unit unit)
{
    return unit == ' ' || (unit >= '\t' && unit <= '\r');
}

// The units of the character that begins with this one.
inline qsizetype characterLength(char first)
{
    const auto byte = uchar(first);
    return byte < 0xc0 ? 1 : byte < 0xe0 ? 2 : byte < 0xf0 ? 3 : 4;
}

inline qsizetype characterLength(char16_t first)
{
    return QChar::isHighSurrogate(first) ? 2 : 1;
}

// The first character, as far as white space needs it: 0 when it lies beyond the basic plane.
inline char16_t firstCharacter(std::u16string_view text)
{
    return text.empty() ? u'\0' : text.front();
}

inline char16_t firstCharacter(std::string_view text)
{
    const auto byte = [&](size_t at) { return uchar(text[at]); };
    const auto follows = [&](size_t at) { return at < text.size() && (byte(at) & 0xc0) == 0x80; };
    if (text.empty())
        return 0;
    if (byte(0) < 0x80)
        return byte(0);
    if ((byte(0) & 0xe0) == 0xc0 && follows(1))
        return char16_t((byte(0) & 0x1f) << 6 | (byte(1) & 0x3f));
    if ((byte(0) & 0xf0) == 0xe0 && follows(1) && follows(2))
        return char16_t((byte(0) & 0x0f) << 12 | (byte(1) & 0x3f) << 6 | (byte(2) & 0x3f));
    return 0;
}

constexpr char16_t byteOrderMark = 0xfeff;

template <class Unit> qsizetype blankLength(std::basic_string_view<Unit> text)
{
    return QChar(firstCharacter(text)).isSpace() ? characterLength(text.front()) : 0;
}

// Without the white space at its end.
template <class Unit> std::basic_string_view<Unit> trimmedEnd(std::basic_string_view<Unit> text)
{
    while (!text.empty()) {
        size_t length = 1;
        if constexpr (sizeof(Unit) == 1) {
            while (length < 3 && length < text.size()
                   && (uchar(text[text.size() - length]) & 0xc0) == 0x80)
                ++length;
        }
        const auto end = text.substr(text.size() - length);
        if (blankLength(end) != qsizetype(length))
            break;
        text.remove_suffix(length);
    }
    return text;
}
