#pragma once

#include <QString>
#include <QUrl>

// The small text in which the makers of the program tell of its newest version.
struct UpdateManifest
{
    QString latestVersion; // empty: there is no newer one
    int buildNumber = 0;
    QString minSupportedVersion; // empty: each may keep running
    int minSupportedBuild = 0;
    bool forceUpdate = false;
    QString releaseNotes;
    QUrl downloadUrl; // empty: none for this system, or none that is safe to open

    // Throws std::runtime_error for what is no such text.
    static UpdateManifest read(const QByteArray &json);
};

struct RunningVersion
{
    QString version;
    int build = 0;
};

// 1 when the first version is newer, -1 when it is older. What follows a "+" does not count.
int compareVersions(const QString &version, const QString &other);

bool isNewer(const UpdateManifest &manifest, const RunningVersion &running);
// Whether the running version is too old to go on.
bool isOutlived(const UpdateManifest &manifest, const RunningVersion &running);
