/*
 * Runs a PostgreSQL server in a sandbox and talks to it through `psql`. start() creates the
 * cluster and starts the server on a free port, and query() opens a new connection to that port
 * for each call. Tests take a database from createDatabase(), and after logStatements() they can
 * read back from the server's log what a client sent. That reading depends on the log prefix set
 * in start().
 */
#include "postgres_server.h"

#include "server_sandbox.h"
#include "test_certificates.h"

#include <QRegularExpression>

#include <csignal>

// `pg_config` is asked once, on the first call, and its answer is kept for the later ones.
// trimmed() takes off the line end that would otherwise stand inside the path.
static QString serverProgram(const QString &name)
{
    static const QString folder = [] {
        QProcess config;
        config.start(QStringLiteral("pg_config"), {QStringLiteral("--bindir")});
        config.waitForFinished();
        return QString::fromLocal8Bit(config.readAllStandardOutput()).trimmed();
    }();
    return folder + QLatin1Char('/') + name;
}

PostgresServer &PostgresServer::instance()
{
    return ServerSandbox::shared<PostgresServer>([] { return new PostgresServer; });
}

// start() gets the sandbox as an argument because m_sandbox has no value until withServer()
// returns. The last function tells by an exception that the server does not answer, as query()
// throws when `psql` fails.
PostgresServer::PostgresServer()
    : m_sandbox(ServerSandbox::withServer(
        QStringLiteral("postgres"), [this](ServerSandbox &sandbox) { start(sandbox); },
        [this] { query(QStringLiteral("SELECT 1")); }))
{ }

PostgresServer::~PostgresServer() = default;

QString PostgresServer::createDatabase(const QString &options)
{
    const QString name = QStringLiteral("test_%1").arg(++m_databases);
    query(QStringLiteral("CREATE DATABASE %1 %2").arg(name, options));
    return name;
}

// The SQL goes in through standard input, and closing that channel lets `psql` end. Without
// ON_ERROR_STOP it would go on after a failed statement and still exit with 0. Rows come back as
// lines with tabs between the cells, and a null reads NULL, just like a text of that content.
QString PostgresServer::query(const QString &sql, const QString &database) const
{
    QProcess client;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QStringLiteral("PGPASSWORD"), password());
    environment.insert(QStringLiteral("PGCLIENTENCODING"), QStringLiteral("UTF8"));
    client.setProcessEnvironment(environment);
    client.start(
        QStringLiteral("psql"),
        {QStringLiteral("--no-psqlrc"), QStringLiteral("--host=127.0.0.1"),
         QStringLiteral("--port=%1").arg(m_port), QStringLiteral("--username=") + user(),
         QStringLiteral("--dbname=") + (database.isEmpty() ? QStringLiteral("postgres") : database),
         QStringLiteral("--set=ON_ERROR_STOP=1"), QStringLiteral("--quiet"),
         QStringLiteral("--no-align"), QStringLiteral("--tuples-only"),
         QStringLiteral("--field-separator=\t"), QStringLiteral("--pset=null=NULL")});
    client.write(sql.toUtf8());
    client.closeWriteChannel();
    if (!client.waitForFinished(60'000) || client.exitCode() != 0)
        throw std::runtime_error("psql: " + client.readAllStandardError().toStdString());
    return QString::fromUtf8(client.readAllStandardOutput());
}

// The setting holds for sessions that begin afterwards, so call this before the client under test
// connects.
void PostgresServer::logStatements(const QString &database)
{
    query(QStringLiteral("ALTER DATABASE %1 SET log_statement = 'all'").arg(database));
}

// Entries of `psql` are left out, since query() itself uses it. With the prefix `%a@%d `, the
// entry "app@test_1 LOG:  statement: SELECT 1" followed by a line "\tFROM t" gives "SELECT 1\nFROM
// t" for test_1. Prepared statements are logged as "execute name: …" and are found too.
QStringList PostgresServer::loggedStatements(const QString &database) const
{
    // Later lines of a statement begin with a tab.
    static const QRegularExpression entry(
        QStringLiteral("^(.*)@(.*) LOG:  (?:statement|execute [^:]*): (.*(?:\\n\\t.*)*)$"),
        QRegularExpression::MultilineOption);
    QStringList statements;
    const QString log = QString::fromUtf8(m_sandbox->serverLog());
    for (auto found = entry.globalMatch(log); found.hasNext();) {
        const QRegularExpressionMatch match = found.next();
        if (match.captured(1) != QLatin1String("psql") && match.captured(2) == database)
            statements.append(
                match.captured(3).replace(QLatin1String("\n\t"), QLatin1String("\n")));
    }
    return statements;
}

QString PostgresServer::filePath(const QString &name) const
{
    return m_sandbox->filePath(name);
}

void PostgresServer::start(ServerSandbox &sandbox)
{
    const QString data = sandbox.filePath(QStringLiteral("data"));
    // Must exist before initdb runs, which reads the password of the first user from it.
    sandbox.writeFile(QStringLiteral("password"), password().toUtf8());
    sandbox.run(serverProgram(QStringLiteral("initdb")),
                {QStringLiteral("--pgdata=") + data, QStringLiteral("--username=") + user(),
                 QStringLiteral("--pwfile=") + sandbox.filePath(QStringLiteral("password")),
                 QStringLiteral("--auth=scram-sha-256"), QStringLiteral("--encoding=UTF8"),
                 QStringLiteral("--locale=C"), QStringLiteral("--no-sync")});

    const TestCertificates &certificates = TestCertificates::instance();
    sandbox.writeFile(QStringLiteral("server.pem"), certificates.serverCertificate());
    // The server refuses a key that others may read; writeFile() keeps it to the server's user.
    sandbox.writeFile(QStringLiteral("server.key"), certificates.serverKey());

    m_port = ServerSandbox::freePort();
    QStringList arguments{QStringLiteral("-D"), data, QStringLiteral("-p"),
                          QString::number(m_port)};
    // The data may be lost with the machine: nothing waits for the disk.
    const QString settings[] = {
        QStringLiteral("listen_addresses=127.0.0.1"),
        QStringLiteral("unix_socket_directories="),
        QStringLiteral("ssl=on"),
        QStringLiteral("ssl_cert_file=") + sandbox.filePath(QStringLiteral("server.pem")),
        QStringLiteral("ssl_key_file=") + sandbox.filePath(QStringLiteral("server.key")),
        QStringLiteral("fsync=off"),
        QStringLiteral("synchronous_commit=off"),
        QStringLiteral("full_page_writes=off"),
        QStringLiteral("deadlock_timeout=100ms"),
        QStringLiteral("log_line_prefix=%a@%d "),
    };
    for (const QString &setting : settings)
        arguments << QStringLiteral("-c") << setting;
    // SIGQUIT is PostgreSQL's immediate shutdown: it does not wait for clients to leave.
    sandbox.startServer(serverProgram(QStringLiteral("postgres")), arguments, SIGQUIT);
}
