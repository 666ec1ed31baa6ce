#pragma once

#include <QColor>
#include <QList>
#include <QObject>
#include <QtQml/qqmlregistration.h>

#include <optional>

// One of the fixed looks of the program: eight colours with fixed roles.
struct ThemePreset
{
    Q_GADGET
    QML_VALUE_TYPE(themePreset)
    Q_PROPERTY(QString id MEMBER id CONSTANT)
    Q_PROPERTY(QString name MEMBER name CONSTANT)
    Q_PROPERTY(bool isDark MEMBER isDark CONSTANT)
    Q_PROPERTY(QColor background MEMBER background CONSTANT)
    Q_PROPERTY(QColor surface MEMBER surface CONSTANT)
    Q_PROPERTY(QColor accent MEMBER accent CONSTANT)
    Q_PROPERTY(QColor primaryText MEMBER primaryText CONSTANT)

public:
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
QColor mixed(const QColor &from, const QColor &to, double progress);
// Dark navy or white, whichever is easier to read on the given colour.
QColor readableTextOn(const QColor &background);
