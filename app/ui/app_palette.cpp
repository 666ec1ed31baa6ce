#include "ui/app_palette.h"

#include "ui/settings_notifier.h"

static QColor mixed(const QColor &from, const QColor &to, float progress)
{
    const auto channel
        = [progress](float one, float other) { return one + (other - one) * progress; };
    return QColor::fromRgbF(channel(from.redF(), to.redF()), channel(from.greenF(), to.greenF()),
                            channel(from.blueF(), to.blueF()));
}

AppPalette::AppPalette(const SettingsNotifier &settings, QObject *parent)
    : QObject(parent)
    , m_origin(themePreset(settings.activeThemeId()))
    , m_target(m_origin)
    , m_shown(m_origin)
{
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
    if (preset.id == m_target.id)
        return;
    m_transition.stop();
    m_origin = m_shown;
    m_target = preset;
    m_transition.start();
    Q_EMIT presetChanged();
}

void AppPalette::mix(double progress)
{
    if (progress >= 1) {
        m_shown = m_target;
    } else {
        m_shown.isDark = m_target.isDark;
        for (const auto colour :
             {&ThemePreset::background, &ThemePreset::surface, &ThemePreset::raisedSurface,
              &ThemePreset::border, &ThemePreset::primaryText, &ThemePreset::secondaryText,
              &ThemePreset::accent, &ThemePreset::danger})
            m_shown.*colour = mixed(m_origin.*colour, m_target.*colour, float(progress));
    }
    Q_EMIT changed();
}
