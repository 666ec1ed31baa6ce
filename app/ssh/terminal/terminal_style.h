#pragma once

#include <cstdint>

// A colour as programs name it.
struct TerminalColor
{
    enum Kind : uint8_t { Ordinary, Palette, Rgb } kind = Ordinary;
    uint8_t red = 0; // in the palette: the place, 0 to 255
    uint8_t green = 0;
    uint8_t blue = 0;

    bool operator==(const TerminalColor &) const = default;
};

// What characters have to which programs gave no colour, as 0xffRRGGBB.
inline constexpr uint32_t ordinaryText = 0xffcccccc;
inline constexpr uint32_t ordinaryGround = 0xff1e1e1e;

struct TerminalStyle
{
    enum Trait : uint8_t {
        Bold = 1,
        Dim = 2,
        Italic = 4,
        Underlined = 8,
        StruckOut = 16,
        Inverse = 32,
        Hidden = 64
    };

    TerminalColor text;
    TerminalColor ground;
    uint8_t traits = 0;

    bool operator==(const TerminalStyle &) const = default;
};

// The numbers of a control sequence.
struct SequenceNumbers
{
    static constexpr int most = 32;

    int values[most] = {};
    bool belongs[most] = {}; // to the value before, from which a colon parts it
    int count = 0;

    int value(int index, int missing) const
    {
        return index < count && values[index] != 0 ? values[index] : missing;
    }
};

// What programs say of the characters to come: colours and traits.
void changeStyle(TerminalStyle &style, const SequenceNumbers &numbers);
