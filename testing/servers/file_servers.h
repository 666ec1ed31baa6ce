#pragma once

#include "testing/servers/server_script.h"

// FTP servers that list in different ways and share one folder.
class FtpServers
{
public:
    // List writes as "ls" does and takes TLS too; Names writes names alone; Implicit speaks TLS
    // from the first byte; Mlsd writes for machines, and overwrites no file; Limited writes no more
    // than 30 entries of a folder, as web hosts do with 10,000.
    enum Server { List, Names, Implicit, Mlsd, Limited };

    // Started at the first call.
    static FtpServers &instance();

    quint16 port(Server server) const { return m_script.port(server); }
    QString filesFolder() const { return m_script.filePath(QStringLiteral("files")); }

private:
    FtpServers();
    ServerScript m_script;
};

// An S3 store with the bucket "files". It refuses every request that is not signed exactly right.
class S3Server
{
public:
    // Started at the first call.
    static S3Server &instance();

    quint16 port() const { return m_script.port(0); }
    static QString bucket() { return QStringLiteral("files"); }
    static QString accessKey() { return QStringLiteral("test-access"); }
    static QString secretKey() { return QStringLiteral(" test/secret+key "); }

    // What goes wrong from now on: the script lists the settings.
    void set(const QByteArray &setting) { m_script.command(setting); }

private:
    S3Server();
    ServerScript m_script;
};
