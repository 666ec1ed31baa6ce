#pragma once

#include <QString>

#include <memory>

class ServerSandbox;

// A MariaDB server for tests, started at the first call and ended with the test program. With the
// path of a mysqld in KORVEL_TEST_MYSQLD it is that one, to see that all holds for MySQL too.
class MariaDbServer
{
public:
    static MariaDbServer &instance();
    ~MariaDbServer();

    // Texts, types and statements that only one of the two has are asked of that one.
    static bool isMySql();
    // A script as the server takes it: for MySQL without what stands between /*MariaDB*/ and
    // /*all*/ and the widths of numbers, and with something in place of the tables seq_1_to_...
    // Queries are so by themselves.
    static QString adapted(QString script);

    quint16 port() const { return m_port; }
    QString user() const { return QStringLiteral("tester"); } // may do everything
    QString password() const { return QStringLiteral("Mari'a \"pass\""); }

    // Makes an empty database and returns its name, a new one each time.
    QString createDatabase();

    // What a second client reads: values as the server writes them, "\t" between columns, a line
    // for each row. Throws std::runtime_error with the server's text.
    QString query(const QString &sql, const QString &database = {}) const;

    // A path that the server may write to and the tests may read.
    QString filePath(const QString &name) const;

private:
    MariaDbServer();
    void start(ServerSandbox &sandbox);

    quint16 m_port = 0; // before the sandbox, whose making sets it
    std::unique_ptr<ServerSandbox> m_sandbox;
    int m_databases = 0;
};
