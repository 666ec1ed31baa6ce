#pragma once

#include <QProcess>
#include <QTemporaryDir>

// Two SSH servers, a SOCKS5 and an HTTP proxy on free ports of 127.0.0.1. They end with the test
// program, also when that crashes.
class SshServers
{
public:
    // Password takes passwords and keys, has two host keys and renews its session keys after 10 MB;
    // Interactive takes keys and questions on the keyboard.
    enum Server { Password, Interactive };

    // Started at the first call.
    static SshServers &instance();
    ~SshServers();

    quint16 port(Server server) const { return m_ports[server]; }
    quint16 socksPort() const { return m_ports[2]; }
    quint16 httpPort() const { return m_ports[3]; }

    // For all four, which want a log-in.
    static QString user() { return QStringLiteral("tester"); }
    static QString password() { return QStringLiteral("s3cret-Pass"); }

    // The path of a new private key that both SSH servers accept. Arguments are those of
    // ssh-keygen.
    QString addKey(const QStringList &keygenArguments);

    // "ssh-keygen -lf" of a host key: "256 SHA256:… comment (ED25519)".
    QString hostKeyFingerprint(Server server, const QString &type, const QString &hash) const;

    // Ends the server, which then starts again with other host keys.
    void replaceHostKeys(Server server);
    // Breaks off everybody's session; the server goes on.
    void endSessions(Server server);

    QByteArray log(Server server) const;

private:
    SshServers();
    void start();
    void command(const QByteArray &command, Server server);
    void waitForPorts();

    QTemporaryDir m_folder;
    QProcess m_servers;
    quint16 m_ports[4] = {};
    int m_keys = 0;
};
