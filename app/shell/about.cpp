/*
 * Copies version and build number out of the package once, in the constructor, and loads the
 * licences anew at each call.
 */
#include "shell/about.h"

using namespace Qt::StringLiterals;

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
    return loadLicenses(u":/qt/qml/Korvel/Shell/licenses"_s);
}
