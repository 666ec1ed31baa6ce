#pragma once

#include "engines/engine_type.h"
#include "store/profiles/route_settings.h"

// One database connection as the form edits it and connectProfile() opens it. For SQLite the
// database is the path of the file, and host, port and user are empty.
struct ConnectionSettings
{
    QString id; // empty: not stored yet
    QString name;
    EngineType engine;
    QString folderId; // empty: in no folder

    QString host;
    int port = 0; // 0: the stored or typed text is not a port
    QString database;
    bool allDatabases = false;
    QString username;
    QString password;

    bool useSSL = false;
    QString sslMode = QStringLiteral("require");
    QString caCertSource = QStringLiteral("file"); // or "saved"
    QString caCertId; // of a saved certificate
    QString caCertPath;

    bool useSSH = false;
    RouteSettings route = RouteSettings::fromConnection(
        {}); // the server counts while useSSH is on, the proxy also without
    QString linkedSshClientId; // the SSH client that shares the route; empty: none

    // Reads profiles of every age. Missing and odd values become defaults: this never fails.
    static ConnectionSettings fromMap(const QJsonObject &profile);
    // Where the database is a whole connect descriptor, its server counts: a tunnel leads there.
    void readConnectDescriptor();
    // The 45 keys of a stored connection, and no others.
    QJsonObject toMap() const;

    // Whether a session that was opened with the other settings would be opened in the same way.
    // The database is left out: an open session may have moved on.
    bool connectsLike(const ConnectionSettings &other) const;

    bool operator==(const ConnectionSettings &) const = default;
};
