#pragma once

#include <QString>

// The user's settings, replaced whole on every change. Each is stored under its own name.
struct AppSettings
{
    bool darkMode = true;
    QString activeThemeId = QStringLiteral("midnight_navy");
    double queryTimeout = 120; // seconds
    bool autoFormat = true;
    bool saveHistory = true;
    QString maxRows = QStringLiteral("10K");
    bool syncConnections = true;
    bool syncKeys = true;
    bool syncSshClients = true;
    bool syncStorageHosts = true;
    bool syncSavedQueries = true;
    QString language = QStringLiteral("en");

    bool operator==(const AppSettings &) const = default;
};
