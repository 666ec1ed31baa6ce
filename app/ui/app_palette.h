#pragma once

#include "ui/engine_objects.h"
#include "ui/theme_presets.h"

#include <QVariantAnimation>
#include <QtQml/qqmlregistration.h>

class SettingsNotifier;

// The eight colours that the whole program draws with. They follow the chosen preset in a short
// transition, which is the only animation of the theme.
class AppPalette : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(QColor background READ background NOTIFY changed)
    Q_PROPERTY(QColor surface READ surface NOTIFY changed)
    Q_PROPERTY(QColor raisedSurface READ raisedSurface NOTIFY changed)
    Q_PROPERTY(QColor border READ border NOTIFY changed)
    Q_PROPERTY(QColor primaryText READ primaryText NOTIFY changed)
    Q_PROPERTY(QColor secondaryText READ secondaryText NOTIFY changed)
    Q_PROPERTY(QColor accent READ accent NOTIFY changed)
    Q_PROPERTY(QColor danger READ danger NOTIFY changed)
    Q_PROPERTY(QColor accentInk READ accentInk NOTIFY changed)
    Q_PROPERTY(QColor dangerInk READ dangerInk NOTIFY changed)
    Q_PROPERTY(QColor onAccent READ onAccent NOTIFY changed)
    Q_PROPERTY(QColor onDanger READ onDanger NOTIFY changed)
    Q_PROPERTY(QColor green READ green NOTIFY changed)
    Q_PROPERTY(QColor orange READ orange NOTIFY changed)
    Q_PROPERTY(QColor amber READ amber NOTIFY changed)
    Q_PROPERTY(QColor blue READ blue NOTIFY changed)
    Q_PROPERTY(QColor hoverTint READ hoverTint NOTIFY changed)
    Q_PROPERTY(QColor pressTint READ pressTint NOTIFY changed)
    Q_PROPERTY(QColor selectedTint READ selectedTint NOTIFY changed)
    Q_PROPERTY(bool isDark READ isDark NOTIFY changed)
    Q_PROPERTY(QList<ThemePreset> presets READ presets CONSTANT)

public:
    AppPalette(const SettingsNotifier &settings, QObject *parent);
    static AppPalette *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<AppPalette>(engine);
    }

    QColor background() const { return m_shown.background; }
    QColor surface() const { return m_shown.surface; }
    QColor raisedSurface() const { return m_shown.raisedSurface; }
    QColor border() const { return m_shown.border; }
    QColor primaryText() const { return m_shown.primaryText; }
    // Deeper or paler than the theme's own where that is hard to read on a raised or selected area.
    QColor secondaryText() const { return m_secondaryInk; }
    QColor accent() const { return m_shown.accent; }
    QColor danger() const { return m_shown.danger; }
    // The same as letters and icons: deeper or paler where they would be hard to read.
    QColor accentInk() const { return m_accentInk; }
    QColor dangerInk() const { return m_dangerInk; }
    // That of a colour which is no theme's, for icons. A binding must read isDark too, or it would
    // not follow the theme.
    Q_INVOKABLE QColor iconInk(const QColor &colour) const
    {
        return inkOf(colour, contrastOfIcons);
    }
    Q_INVOKABLE QColor letterInk(const QColor &colour) const
    {
        return inkOf(colour, contrastOfLetters);
    }
    // Signals, for icons, borders and tints: as letters they are hard to read.
    QColor green() const { return signal(0x4CAF50); }
    QColor orange() const { return signal(0xFF9800); }
    QColor amber() const { return signal(0xFFC107); }
    QColor blue() const { return signal(0x2196F3); }
    QColor onAccent() const { return readableTextOn(m_shown.accent); }
    QColor onDanger() const { return readableTextOn(m_shown.danger); }
    // Laid over a control's own colour while the mouse is on it or presses it.
    QColor hoverTint() const { return faded(m_shown.primaryText, 0.06); }
    QColor pressTint() const { return faded(m_shown.primaryText, 0.12); }
    // Behind the selected entry of a list or menu.
    QColor selectedTint() const { return faded(m_shown.accent, 0.12); }
    bool isDark() const { return m_shown.isDark; }
    const QList<ThemePreset> &presets() const { return themePresets(); }
    // Text on any other coloured area.
    Q_INVOKABLE QColor textOn(const QColor &background) const { return readableTextOn(background); }

    Q_INVOKABLE static QColor faded(QColor color, double opacity)
    {
        color.setAlphaF(float(color.alphaF() * opacity));
        return color;
    }

    // The preset that the colours have reached or are moving to.
    const ThemePreset &preset() const { return m_target; }

Q_SIGNALS:
    void changed();
    void presetChanged();

private:
    void moveTo(const ThemePreset &preset);
    void mix(double progress);
    QColor inkOf(const QColor &colour, double contrast) const;
    QColor inkOn(const QColor &ground, const QColor &colour, double contrast) const;
    void findInks();
    QColor signal(QRgb colour) const { return m_shown.isDark ? QColor(colour) : iconInk(colour); }

    static constexpr double contrastOfLetters = 4.5;
    static constexpr double contrastOfIcons = 3;

    ThemePreset m_origin;
    ThemePreset m_target;
    ThemePreset m_shown;
    QColor m_secondaryInk;
    QColor m_accentInk;
    QColor m_dangerInk;
    QVariantAnimation m_transition;
};
