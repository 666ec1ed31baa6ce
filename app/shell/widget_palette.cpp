/*
 * Gives the application a QPalette made from the current theme preset, once at the call and again
 * at each presetChanged.
 */
#include "shell/widget_palette.h"

#include "ui/app_palette.h"

#include <QGuiApplication>
#include <QPalette>

static QPalette widgetPalette(const ThemePreset &preset)
{
    QPalette palette(preset.surface, preset.background);
    palette.setColor(QPalette::Base, preset.raisedSurface);
    palette.setColor(QPalette::AlternateBase, preset.surface);
    palette.setColor(QPalette::ToolTipBase, preset.surface);
    palette.setColor(QPalette::Highlight, preset.accent);
    palette.setColor(QPalette::HighlightedText, readableTextOn(preset.accent));
    palette.setColor(QPalette::Link, preset.accent);
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText,
                            QPalette::ToolTipText, QPalette::BrightText}) {
        palette.setColor(role, preset.primaryText);
        // Must follow the line above: setColor() without a group writes to all groups and would
        // overwrite the disabled colour.
        palette.setColor(QPalette::Disabled, role, preset.secondaryText);
    }
    palette.setColor(QPalette::PlaceholderText, preset.secondaryText);
    return palette;
}

void keepWidgetsInColour(const AppPalette &palette)
{
    const auto apply = [&palette] { QGuiApplication::setPalette(widgetPalette(palette.preset())); };
    // The palette is held by reference, but the connection ends with it or with the application,
    // so the signal never reaches a palette that is gone.
    QObject::connect(&palette, &AppPalette::presetChanged, qApp, apply);
    apply();
}
