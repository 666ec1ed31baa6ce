#include "shell/about.h"

About::About(const PackageInformation *package, QObject *parent)
    : QObject(parent)
{
    if (!package)
        return;
    m_version = package->version();
    m_buildNumber = package->buildNumber();
}

QList<LicensePackage> About::licenses() const
{
    return loadLicenses(QStringLiteral(":/qt/qml/Korvel/Shell/licenses"));
}
