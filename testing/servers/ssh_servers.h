#pragma once

#include "testing/servers/server_script.h"

// Three SSH servers, a SOCKS5 and an HTTP proxy on free ports of 127.0.0.1. They end with the test
// program, also when that crashes.
class SshServers
{
public:
    // Password takes passwords and keys, has two host keys and renews its session keys after 10 MB;
    // Interactive takes keys and questions on the keyboard. Strict takes all, and hangs up on who
    // was wrong once; it asks root its questions on the keyboard.
    enum Server { Password, Interactive, Strict = 4 };

    // Started at the first call.
    static SshServers &instance();

    quint16 port(Server server) const { return m_script.port(server); }
    quint16 socksPort() const { return m_script.port(2); }
    quint16 httpPort() const { return m_script.port(3); }

    // For all of them, which want a log-in.
    static QString user() { return QStringLiteral("tester"); }
    static QString password() { return ServerScript::password(); }

    // The path of a new private key that all SSH servers accept. Arguments are those of
    // ssh-keygen; options are those of authorized_keys.
    QString addKey(const QStringList &keygenArguments, const QByteArray &options = {});

    // "ssh-keygen -lf" of a host key: "256 SHA256:… comment (ED25519)".
    QString hostKeyFingerprint(Server server, const QString &type, const QString &hash) const;

    // Ends the server, which then starts again with other host keys.
    void replaceHostKeys(Server server);
    // Breaks off everybody's session; the server goes on.
    void endSessions(Server server);

    QByteArray log(Server server) const;

    // A folder on the servers in which everybody may write. Password renames over existing files
    // and takes large pieces, Interactive does neither.
    QString filesFolder() const { return m_script.filePath(QStringLiteral("files")); }

private:
    SshServers();

    ServerScript m_script;
    int m_keys = 0;
};
