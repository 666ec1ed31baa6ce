#pragma once

#include <QList>
#include <QObject>
#include <QString>
#include <QtQml/qqmlregistration.h>

struct LicenseParagraph
{
    Q_GADGET
    QML_VALUE_TYPE(licenseParagraph)
    Q_PROPERTY(QString text MEMBER text CONSTANT)
    Q_PROPERTY(int level MEMBER level CONSTANT)
    Q_PROPERTY(bool centred MEMBER centred CONSTANT)

public:
    QString text;
    int level = 0; // of indentation
    bool centred = false;

    bool operator==(const LicenseParagraph &) const = default;
};

// A library that the program is linked or bundled with, and what its licence says.
struct LicensePackage
{
    Q_GADGET
    QML_VALUE_TYPE(licensePackage)
    Q_PROPERTY(QString name MEMBER name CONSTANT)
    Q_PROPERTY(QList<LicenseParagraph> paragraphs MEMBER paragraphs CONSTANT)

public:
    QString name;
    QList<LicenseParagraph> paragraphs;
};

// Reads the list that stands in the resources, sorted by name. Empty when that fails, which is
// logged.
QList<LicensePackage> loadLicenses(const QString &folder);

// Blank lines part the paragraphs; the spaces before the first line tell how far one is indented,
// or that it is a heading in the middle.
QList<LicenseParagraph> licenseParagraphs(const QString &text);
