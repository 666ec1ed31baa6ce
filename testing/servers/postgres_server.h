#pragma once

#include <QStringList>

#include <memory>

class ServerSandbox;

// A PostgreSQL server for tests, started at the first call and ended with the test program.
class PostgresServer
{
public:
    static PostgresServer &instance();
    ~PostgresServer();

    quint16 port() const { return m_port; }
    QString user() const { return QStringLiteral("tester"); } // may do everything
    QString password() const { return QStringLiteral("Post'gres \"pass\""); }

    // Makes an empty database and returns its name, a new one each time. The options follow the
    // name in CREATE DATABASE.
    QString createDatabase(const QString &options = {});

    // What a second client reads: values as the server writes them, "\t" between columns, a line
    // for each row, NULL as "NULL". Throws std::runtime_error with the server's text.
    QString query(const QString &sql, const QString &database = {}) const;

    // From now on the server notes what other programs run in the database.
    void logStatements(const QString &database);
    // In their order, as the server got them. A statement that it cannot read is missing.
    QStringList loggedStatements(const QString &database) const;

    // A path that the server may write to and the tests may read.
    QString filePath(const QString &name) const;

private:
    PostgresServer();
    void start(ServerSandbox &sandbox);

    quint16 m_port = 0; // before the sandbox, whose making sets it
    std::unique_ptr<ServerSandbox> m_sandbox;
    int m_databases = 0;
};
