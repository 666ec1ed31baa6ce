/*
 * Applies the numbers of a style sequence, as in "1;38;5;208", to a TerminalStyle. changeStyle
 * goes through them from left to right, so later ones win, and tries reset, traits off, traits on
 * and then colours. A colour may take several numbers, so its readers answer the index of the last
 * one used and the loop goes on behind it. Unknown numbers change nothing.
 */
#include "ssh/terminal/terminal_style.h"

#include <algorithm>

// Reads what follows 38, 48 or 58 and answers the place of its last number.
static int readColor(const SequenceNumbers &numbers, int index, TerminalColor &color)
{
    const auto &[values, belongs, count] = numbers;
    // Values above 255 are cut to 255, and missing ones count as 0.
    const auto byteAt = [&](int at) { return uint8_t(at < count ? std::min(values[at], 255) : 0); };
    int last = index;
    // With colons, all numbers tied to this one belong to the colour, however many they are.
    if (index + 1 < count && belongs[index + 1]) {
        while (last + 1 < count && belongs[last + 1])
            ++last;
    } else {
        // With semicolons the kind tells the length: 5 takes two numbers, 2 takes four. The end is
        // held within count, so a sequence that breaks off is used up and leaves the colour as it
        // was.
        const int kind = index + 1 < count ? values[index + 1] : 0;
        last = std::min(index + (kind == 2 ? 4 : kind == 5 ? 2 : 1), count - 1);
    }
    const int kind = last > index ? values[index + 1] : 0;
    if (kind == 5 && last >= index + 2) {
        color = {TerminalColor::Palette, byteAt(index + 2)};
    } else if (kind == 2 && last >= index + 4) {
        // Between colons, the name of a colour space may come first.
        const int red = belongs[index + 1] && last >= index + 5 ? index + 3 : index + 2;
        // "38:2:255:0:0" has red at index + 2, "38:2::255:0:0" at index + 3.
        color = {TerminalColor::Rgb, byteAt(red), byteAt(red + 1), byteAt(red + 2)};
    }
    return last;
}

static int traitsTurnedOn(int number)
{
    switch (number) {
    case 1:
        return TerminalStyle::Bold;
    case 2:
        return TerminalStyle::Dim;
    case 3:
        return TerminalStyle::Italic;
    case 4:
    case 21:
        return TerminalStyle::Underlined;
    case 7:
        return TerminalStyle::Inverse;
    case 8:
        return TerminalStyle::Hidden;
    case 9:
        return TerminalStyle::StruckOut;
    }
    return 0;
}

static int traitsTurnedOff(int number)
{
    // 22 ends both bold and dim; the others lie 20 above the number that turns the trait on, as 24
    // for 4. 26 gives 0, as 6 is no trait here.
    return number == 22                ? TerminalStyle::Bold | TerminalStyle::Dim
        : number >= 23 && number <= 29 ? traitsTurnedOn(number - 20)
                                       : 0;
}

// Answers the place of the last number that belongs to the colour.
static int changeColor(TerminalStyle &style, const SequenceNumbers &numbers, int index)
{
    const int number = numbers.values[index];
    const auto palette = [](int place) {
        return TerminalColor{TerminalColor::Palette, uint8_t(place)};
    };
    // The underline's colour is read and dropped, only to step over its numbers: otherwise the 1
    // in "58;5;1" would turn on bold.
    TerminalColor ofUnderline;
    if (number >= 30 && number <= 37)
        style.text = palette(number - 30);
    else if (number >= 40 && number <= 47)
        style.ground = palette(number - 40);
    else if (number >= 90 && number <= 97)
        style.text = palette(number - 90 + 8);
    else if (number >= 100 && number <= 107)
        style.ground = palette(number - 100 + 8);
    else if (number == 39)
        style.text = {};
    else if (number == 49)
        style.ground = {};
    else if (number == 38 || number == 48 || number == 58)
        return readColor(numbers, index,
                         number == 38       ? style.text
                             : number == 48 ? style.ground
                                            : ofUnderline);
    return index;
}

void changeStyle(TerminalStyle &style, const SequenceNumbers &numbers)
{
    // A sequence without numbers resets, as 0 does.
    if (numbers.count == 0)
        style = {};
    for (int i = 0; i < numbers.count; ++i) {
        const int number = numbers.values[i];
        const auto hasDetail
            = [&numbers](int at) { return at + 1 < numbers.count && numbers.belongs[at + 1]; };
        // "4:0" ends the underline, while "4:3" and other forms turn on the plain one.
        const bool endsUnderline = number == 4 && hasDetail(i) && numbers.values[i + 1] == 0;
        if (number == 0)
            style = {};
        else if (const int off
                 = endsUnderline ? int(TerminalStyle::Underlined) : traitsTurnedOff(number))
            style.traits = uint8_t(style.traits & ~off);
        else if (const int on = traitsTurnedOn(number))
            style.traits = uint8_t(style.traits | on);
        else
            i = changeColor(style, numbers, i);
        // Steps over details after a colon, so that the 3 of "4:3" is not taken for italic.
        while (hasDetail(i))
            ++i;
    }
}
