/*
 * Holds the colours on show and moves them to a newly chosen preset. A settings change reaches
 * moveTo(), which starts the animation; each of its values goes through mix(), which blends origin
 * and target into m_shown, derives the inks from it and then emits changed().
 */
#include "ui/app_palette.h"

#include "ui/settings_notifier.h"

AppPalette::AppPalette(const SettingsNotifier &settings, QObject *parent)
    : QObject(parent)
    , m_origin(themePreset(settings.activeThemeId()))
    , m_target(m_origin)
    , m_shown(m_origin)
{
    findInks();
    m_transition.setStartValue(0.0);
    m_transition.setEndValue(1.0);
    m_transition.setDuration(200);
    connect(&m_transition, &QVariantAnimation::valueChanged, this,
            [this](const QVariant &progress) { mix(progress.toDouble()); });
    connect(&settings, &SettingsNotifier::changed, this,
            [this, &settings] { moveTo(themePreset(settings.activeThemeId())); });
}

void AppPalette::moveTo(const ThemePreset &preset)
{
    // Other settings emit the same signal and must not restart the transition.
    if (preset.id == m_target.id)
        return;
    m_transition.stop();
    // Starting from what is on show avoids a jump when a transition is interrupted.
    m_origin = m_shown;
    m_target = preset;
    m_transition.start();
    Q_EMIT presetChanged();
}

void AppPalette::mix(double progress)
{
    if (progress >= 1) {
        // The whole preset is taken over here, also the fields that the blend leaves out.
        m_shown = m_target;
    } else {
        m_shown.isDark = m_target.isDark;
        for (const auto colour :
             {&ThemePreset::background, &ThemePreset::surface, &ThemePreset::raisedSurface,
              &ThemePreset::border, &ThemePreset::primaryText, &ThemePreset::secondaryText,
              &ThemePreset::accent, &ThemePreset::danger})
            m_shown.*colour = mixed(m_origin.*colour, m_target.*colour, progress);
    }
    // Must precede the signal, or bindings would read the old inks.
    findInks();
    Q_EMIT changed();
}

// A colour may lie on any surface, and on its own tint there.
QColor AppPalette::inkOf(const QColor &colour, double contrast) const
{
    return inkOn(mixed(m_shown.raisedSurface, colour, 0.12), colour, contrast);
}

QColor AppPalette::inkOn(const QColor &ground, const QColor &colour, double contrast) const
{
    QColor ink = colour;
    // Each try starts from the original colour: if it and a 5% share of the primary text fail but
    // 10% passes, 10% is used. The last try is returned even if it falls short.
    for (double share = 0.05; share < 1 && contrastRatio(ink, ground) < contrast; share += 0.05)
        ink = mixed(colour, m_shown.primaryText, share);
    return ink;
}

void AppPalette::findInks()
{
    const QColor selected = mixed(m_shown.surface, m_shown.accent, 0.15);
    m_secondaryInk = inkOn(m_shown.raisedSurface, m_shown.secondaryText, contrastOfLetters);
    // Starts from the first result, as the same ink serves both grounds.
    m_secondaryInk = inkOn(selected, m_secondaryInk, contrastOfLetters);
    m_accentInk = inkOf(m_shown.accent, contrastOfLetters);
    m_dangerInk = inkOf(m_shown.danger, contrastOfLetters);
}
