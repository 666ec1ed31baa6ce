#pragma once

#include <QColor>
#include <QList>

#include <optional>

// One of the fixed looks of the program: eight colours with fixed roles.
struct ThemePreset
{
    QString id;
    QString name;
    bool isDark;
    QColor background;
    QColor surface;
    QColor raisedSurface;
    QColor border;
    QColor primaryText;
    QColor secondaryText;
    QColor accent;
    QColor danger;
};

// Their order is meaning: the first dark and the first light preset are what dark mode switches to.
const QList<ThemePreset> &themePresets();
// The first preset where the id names none.
const ThemePreset &themePreset(const QString &id);
const ThemePreset &firstThemePreset(bool isDark);

// Six digits (red, green, blue) or eight (alpha first), with or without "#"; nothing for other
// texts.
std::optional<QColor> parseHexColor(const QString &text);
double contrastRatio(const QColor &one, const QColor &other);
// Dark navy or white, whichever is easier to read on the given colour.
QColor readableTextOn(const QColor &background);
