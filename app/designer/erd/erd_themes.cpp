/*
 * Holds the built-in colour sets and turns what is stored for diagrams into colours to paint with.
 * stored() begins with the standard and replaces the background and the theme separately. theme()
 * and canvas() have fallbacks of their own, so an unknown id or an unreadable colour still gives a
 * result.
 */
#include "designer/erd/erd_themes.h"

#include "platform/preferences_store.h"
#include "ui/theme_presets.h"

#include <QLoggingCategory>

#include <cmath>

using namespace Qt::StringLiterals;

Q_LOGGING_CATEGORY(diagramLog, "korvel.diagram")

static const auto themeKey = u"erd_theme"_s;
static const auto backgroundKey = u"erd_bg_color"_s;
static const auto darkCanvas = u"#0B0E14"_s;

// The plain numbers are read as RGB and give opaque colours.
QList<ErdTheme> erdThemes(const QColor &accent)
{
    // clang-format off
    return {
        {"default", "Modern Slate & Teal (Default)", 0x171B26, 0x1F2433, 0x2C3247, accent, 0xFFFFFF, 0x9AA0C3},
        {"amber", "Midnight Amber & Gold", 0x171B26, 0x1F2433, 0x2C3247, 0xFFB020, 0xFFFFFF, 0x9AA0C3},
        {"black", "High-Contrast Charcoal", 0x0D0E12, 0x1A1D24, 0x374151, 0xF3F4F6, 0xFFFFFF, 0x9CA3AF},
        {"navy", "Cyber Navy Blue", 0x0F172A, 0x1E293B, 0x334155, 0x38BDF8, 0xFFFFFF, 0x94A3B8},
        {"emerald", "Emerald Forest", 0x064E3B, 0x047857, 0x10B981, 0x34D399, 0xFFFFFF, 0xA7F3D0},
        {"light", "Light Monolithic", 0xFFFFFF, 0xF1F5F9, 0xCBD5E1, 0x475569, 0x0F172A, 0x64748B},
    };
    // clang-format on
}

ErdAppearance ErdAppearance::standard(bool isDark)
{
    return isDark ? ErdAppearance{u"default"_s, darkCanvas}
                  : ErdAppearance{u"light"_s, u"#FFFFFF"_s};
}

ErdAppearance ErdAppearance::stored(const PreferencesStore &preferences, bool isDark)
{
    ErdAppearance appearance = standard(isDark);
    const QVariant background = preferences.value(backgroundKey);
    // Text is taken here whatever it says; canvas() decides whether it is a colour.
    if (background.typeId() == QMetaType::QString)
        appearance.background = background.toString();
    // A stored number 7 becomes the text "7", which is no theme's id, so the standard theme stays.
    const QString id = preferences.value(themeKey).toString();
    const QList<ErdTheme> themes = erdThemes({});
    if (std::any_of(themes.begin(), themes.end(), [&id](const auto &one) { return one.id == id; }))
        appearance.themeId = id;
    return appearance;
}

void ErdAppearance::store(PreferencesStore &preferences) const
{
    preferences.setValue(backgroundKey, background);
    if (const QString error = preferences.store(themeKey, themeId); !error.isEmpty())
        qCWarning(diagramLog).noquote() << "Error saving appearance settings:" << error;
}

ErdTheme ErdAppearance::theme(const QColor &accent) const
{
    const QList<ErdTheme> themes = erdThemes(accent);
    const auto found = std::find_if(themes.begin(), themes.end(),
                                    [this](const ErdTheme &one) { return one.id == themeId; });
    return found == themes.end() ? themes.first() : *found;
}

QColor ErdAppearance::canvas(const ThemePreset &preset) const
{
    // With an alpha of 0, as in "#00FFFFFF", the preset's ground comes out unchanged; with full
    // alpha it is hidden.
    const QColor color = parseHexColor(background)
                             .value_or(preset.isDark ? QColor(darkCanvas) : QColor(Qt::white));
    return mixedColor(preset.background, color, color.alphaF());
}

QColor mixedColor(const QColor &below, const QColor &above, double opacity)
{
    // From 20 to 120 at an opacity of 0.25 gives 45; 0 leaves the lower value and 1 gives the
    // upper one.
    const auto mix
        = [opacity](int from, int to) { return int(std::lround(from + (to - from) * opacity)); };
    return QColor(mix(below.red(), above.red()), mix(below.green(), above.green()),
                  mix(below.blue(), above.blue()));
}
