#pragma once

#include <QJsonObject>
#include <QString>

// How one SSH server is reached and logged in to, as profiles store it.
struct SshLoginSettings
{
    QString host;
    int port = 22; // 0: the stored or typed text is not a port
    QString username;
    QString authMethod = QStringLiteral("password"); // or "privateKey"
    QString password;
    QString privateKeySource = QStringLiteral("saved"); // or "file"
    QString privateKeyPath;
    QString privateKeyId; // of a saved key; empty: none chosen
    QString passphrase;

    bool usesPassword() const { return authMethod == QLatin1String("password"); }
    bool usesSavedKey() const { return privateKeySource == QLatin1String("saved"); }
    bool operator==(const SshLoginSettings &) const = default;
};

struct ProxySettings
{
    QString type = QStringLiteral("socks5"); // or "http"
    QString host;
    int port = 1080; // 0: the stored or typed text is not a port
    QString username;
    QString password;

    bool operator==(const ProxySettings &) const = default;
};

// SSH log-in, jump host and proxy as one value, so that a copy of a route forgets no key.
// Connections and SSH clients store it under different names, and both maps keep every other key
// they hold.
struct RouteSettings
{
    SshLoginSettings server;
    bool useJumpHost = false;
    SshLoginSettings jump;
    bool useProxy = false;
    ProxySettings proxy;

    static RouteSettings fromConnection(const QJsonObject &profile);
    static RouteSettings fromClient(const QJsonObject &profile);
    void writeToConnection(QJsonObject &profile) const;
    // Empties the credentials that the server's log-in method does not use.
    void writeToClient(QJsonObject &profile) const;

    bool operator==(const RouteSettings &) const = default;
};

// The number of a port field's text; 0 when it is no port (1 to 65535).
int portFromText(const QString &text);
