/*
 * Holds the built-in looks in one fixed table and does the colour arithmetic around them: parsing,
 * mixing and measuring contrast. The lookups return references into that table, which is built at
 * the first call and then stays. Contrast rests on luminance(), and readableTextOn() rests on
 * contrast.
 */
#include "ui/theme_presets.h"

#include <algorithm>
#include <cmath>

using namespace Qt::StringLiterals;

// The values follow the order of the fields in ThemePreset, so moving a field there shifts the
// colours here. QColor takes each 0xRRGGBB number as opaque.
const QList<ThemePreset> &themePresets()
{
    // clang-format off
    static const QList<ThemePreset> presets {
        {"midnight_navy", "Midnight Navy", true, 0x171A34, 0x252946, 0x2B2F4C, 0x343A61, 0xF2F4FF, 0x9AA0C3, 0x2CCB7A, 0xFF6B7A},
        {"cosmic_blue", "Cosmic Blue", true, 0x0B0D19, 0x151932, 0x1C2242, 0x2E3563, 0xF3F4FD, 0x96A0DE, 0x3B82F6, 0xFF6B7A},
        {"charcoal_dark", "Charcoal Dark", true, 0x1E1F22, 0x2B2D30, 0x35373C, 0x393B40, 0xFFFFFF, 0x989CA6, 0x58A6FF, 0xE06260},
        {"cyber_obsidian", "Cyber Obsidian", true, 0x0D0E15, 0x151825, 0x1E2235, 0x2E3452, 0xE2E6F3, 0x7E84B0, 0x00E5FF, 0xFF5252},
        {"nordic_forest", "Nordic Forest", true, 0x1B2224, 0x242E30, 0x2B373A, 0x3B4A4E, 0xECEFF1, 0x90A4AE, 0x81C784, 0xFF8A80},
        {"dracula_eclipse", "Dracula Eclipse", true, 0x1A1A24, 0x242435, 0x2C2C40, 0x3B3B59, 0xF8F8F2, 0xBD93F9, 0xFF79C6, 0xFF5555},
        {"sunset_amber", "Sunset Amber", true, 0x1C1615, 0x27201E, 0x302826, 0x423734, 0xFBEBE8, 0xC0AFA9, 0xFF9E80, 0xFF8A65},
        {"classic_ice", "Classic Ice", false, 0xF5F7FB, 0xFFFFFF, 0xEDF1F7, 0xD6DBE9, 0x1A1D36, 0x71789E, 0x3F51B5, 0xD32F2F},
        {"minimal_ivory", "Minimal Ivory", false, 0xFAF9F5, 0xFFFFFF, 0xF2F0E8, 0xE2DEC6, 0x2C2A1E, 0x7D7A68, 0x9C824A, 0xC62828},
        {"minty_fresh", "Minty Fresh", false, 0xF0F5F2, 0xFFFFFF, 0xE2ECE7, 0xC1D4CB, 0x1D2A24, 0x637B70, 0x2E8B57, 0xC62828},
        {"soft_lavender", "Soft Lavender", false, 0xF6F5FA, 0xFFFFFF, 0xECEAF3, 0xDCD8EB, 0x251F33, 0x7E7399, 0x7C4DFF, 0xD500F9},
        {"rose_quartz", "Rose Quartz", false, 0xFDF6F7, 0xFFFFFF, 0xF8E7EA, 0xEDCDD2, 0x332023, 0x8C7175, 0xD81B60, 0xC2185B},
    };
    // clang-format on
    return presets;
}

const ThemePreset &themePreset(const QString &id)
{
    const auto &presets = themePresets();
    const auto place = std::ranges::find(presets, id, &ThemePreset::id);
    return place == presets.end() ? presets.first() : *place;
}

// Needs a preset of each kind in the table, because the search result is used unchecked. True
// gives midnight_navy and false gives classic_ice.
const ThemePreset &firstThemePreset(bool isDark)
{
    return *std::ranges::find(themePresets(), isDark, &ThemePreset::isDark);
}

std::optional<QColor> parseHexColor(const QString &text)
{
    QString digits = text;
    digits.remove(u'#');
    if (digits.size() == 6)
        digits.prepend("FF"_L1);
    // Without this, "+12345" would become "FF+12345", fail in toUInt() and come out as 0, a
    // transparent black. The limit of 128 is tested first because isxdigit() is not defined for
    // large values.
    const bool allHex = std::ranges::all_of(digits, [](QChar digit) {
        return digit.unicode() < 128 && std::isxdigit(digit.unicode());
    });
    if (digits.size() != 8 || !allHex)
        return {};
    return QColor::fromRgba(digits.toUInt(nullptr, 16));
}

// Undoes the sRGB curve for each channel and weighs the results; the weights add up to 1, so black
// gives 0 and white 1.
static double luminance(const QColor &colour)
{
    const auto linear = [](double channel) {
        return channel <= 0.04045 ? channel / 12.92 : std::pow((channel + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(colour.redF()) + 0.7152 * linear(colour.greenF())
        + 0.0722 * linear(colour.blueF());
}

double contrastRatio(const QColor &one, const QColor &other)
{
    const double ratio = (luminance(one) + 0.05) / (luminance(other) + 0.05);
    // The inverse makes the order of the two colours irrelevant: black against white is 0.05 /
    // 1.05 and is turned into 21.
    return std::max(ratio, 1 / ratio);
}

// A progress of 0 gives the first colour and 1 the second. Alpha is not mixed, so the result is
// opaque.
QColor mixed(const QColor &from, const QColor &to, double progress)
{
    const auto channel
        = [progress](double one, double other) { return float(one + (other - one) * progress); };
    return QColor::fromRgbF(channel(from.redF(), to.redF()), channel(from.greenF(), to.greenF()),
                            channel(from.blueF(), to.blueF()));
}

QColor readableTextOn(const QColor &background)
{
    static const QColor navy(0x171A34);
    return contrastRatio(navy, background) > contrastRatio(Qt::white, background)
        ? navy
        : QColor(Qt::white);
}
