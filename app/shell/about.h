#pragma once

#include "platform/package_information.h"
#include "shell/licenses.h"
#include "ui/engine_objects.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

// What the program says about itself: its version, and the licences of what it is built with.
class About : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    // Both empty when the machine does not tell.
    Q_PROPERTY(QString version READ version CONSTANT)
    Q_PROPERTY(QString buildNumber READ buildNumber CONSTANT)

public:
    About(const PackageInformation *package, QObject *parent);
    static About *create(QQmlEngine *, QJSEngine *engine) { return engineObject<About>(engine); }

    QString version() const { return m_version; }
    QString buildNumber() const { return m_buildNumber; }
    Q_INVOKABLE QList<LicensePackage> licenses() const;

private:
    QString m_version;
    QString m_buildNumber;
};
