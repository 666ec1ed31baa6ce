#pragma once

#include <QColor>
#include <QList>
#include <QObject>
#include <QtQml/qqmlregistration.h>

class PreferencesStore;
struct ThemePreset;

// How cards and lines of a diagram are coloured.
struct ErdTheme
{
    Q_GADGET
    QML_VALUE_TYPE(erdTheme)
    Q_PROPERTY(QString id MEMBER id CONSTANT)
    Q_PROPERTY(QString name MEMBER name CONSTANT)
    Q_PROPERTY(QColor cardColor MEMBER cardColor CONSTANT)
    Q_PROPERTY(QColor headerColor MEMBER headerColor CONSTANT)
    Q_PROPERTY(QColor borderColor MEMBER borderColor CONSTANT)
    Q_PROPERTY(QColor accentColor MEMBER accentColor CONSTANT)
    Q_PROPERTY(QColor titleColor MEMBER titleColor CONSTANT)
    Q_PROPERTY(QColor mutedColor MEMBER mutedColor CONSTANT)

public:
    QString id;
    QString name;
    QColor cardColor;
    QColor headerColor;
    QColor borderColor;
    QColor accentColor; // of lines and icons
    QColor titleColor;
    QColor mutedColor;

    bool operator==(const ErdTheme &) const = default;
};

// The first one takes its accent from the program's colours.
QList<ErdTheme> erdThemes(const QColor &accent);

// What the user chose for diagrams.
struct ErdAppearance
{
    QString themeId;
    QString background; // as it was typed: "#0B0E14"

    // What goes with the dark or light colours of the program.
    static ErdAppearance standard(bool isDark);
    // What is stored takes the place of the standard, where it can be used.
    static ErdAppearance stored(const PreferencesStore &preferences, bool isDark);
    void store(PreferencesStore &preferences) const;

    // The first theme for an unknown id.
    ErdTheme theme(const QColor &accent) const;
    // An opaque colour: what it lets through is the ground of the program's pages.
    QColor canvas(const ThemePreset &preset) const;

    bool operator==(const ErdAppearance &) const = default;
};

// The colour that comes out when the upper one covers the lower one to that part.
QColor mixedColor(const QColor &below, const QColor &above, double opacity);
