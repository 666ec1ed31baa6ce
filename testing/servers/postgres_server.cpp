/*
 * Runs one PostgreSQL server in a sandbox and reaches it through psql. The constructor passes
 * start() and a first query to ServerSandbox::withServer, which repeats the query until the server
 * answers and begins anew with another sandbox if it ends early. Databases are made and statement
 * logging is switched on by plain SQL through query(). What other programs ran is read back from
 * the server's log, whose line prefix is set in start() and taken apart in loggedStatements(); the
 * two must change together.
 */
#include "postgres_server.h"

#include "server_sandbox.h"
#include "test_certificates.h"

#include <QRegularExpression>

#include <csignal>

using namespace Qt::StringLiterals;

static QString serverProgram(const QString &name)
{
    // The server programs often lie outside PATH, so pg_config is asked for their folder, once for
    // both initdb and postgres. trimmed() takes off the line end.
    static const QString folder = [] {
        QProcess config;
        config.start(u"pg_config"_s, {u"--bindir"_s});
        config.waitForFinished();
        return QString::fromLocal8Bit(config.readAllStandardOutput()).trimmed();
    }();
    return folder + QLatin1Char('/') + name;
}

PostgresServer &PostgresServer::instance()
{
    return ServerSandbox::shared<PostgresServer>([] { return new PostgresServer; });
}

PostgresServer::PostgresServer()
    : m_sandbox(ServerSandbox::withServer(
        u"postgres"_s, [this](ServerSandbox &sandbox) { start(sandbox); },
        [this] { query(u"SELECT 1"_s); }))
{ }

PostgresServer::~PostgresServer() = default;

QString PostgresServer::createDatabase(const QString &options)
{
    const QString name = u"test_%1"_s.arg(++m_databases);
    // With the options "TEMPLATE template0" this gives "CREATE DATABASE test_1 TEMPLATE
    // template0".
    query(u"CREATE DATABASE %1 %2"_s.arg(name, options));
    return name;
}

QString PostgresServer::query(const QString &sql, const QString &database) const
{
    QProcess client;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(u"PGPASSWORD"_s, password());
    // The text goes in and comes out as UTF-8 below, whatever the locale of the machine says.
    environment.insert(u"PGCLIENTENCODING"_s, u"UTF8"_s);
    client.setProcessEnvironment(environment);
    // Without ON_ERROR_STOP psql would go on after a failed statement and still exit with 0, and
    // the check below would miss it. With no database named it logs in to "postgres", which initdb
    // makes; CREATE DATABASE runs from there.
    client.start(u"psql"_s,
                 {u"--no-psqlrc"_s, u"--host=127.0.0.1"_s, u"--port=%1"_s.arg(m_port),
                  u"--username="_s + user(),
                  u"--dbname="_s + (database.isEmpty() ? u"postgres"_s : database),
                  u"--set=ON_ERROR_STOP=1"_s, u"--quiet"_s, u"--no-align"_s, u"--tuples-only"_s,
                  u"--field-separator=\t"_s, u"--pset=null=NULL"_s});
    client.write(sql.toUtf8());
    client.closeWriteChannel();
    if (!client.waitForFinished(60'000) || client.exitCode() != 0)
        throw std::runtime_error("psql: " + client.readAllStandardError().toStdString());
    return QString::fromUtf8(client.readAllStandardOutput());
}

void PostgresServer::logStatements(const QString &database)
{
    // Holds for sessions that begin after this; one that is already connected keeps its old
    // setting.
    query(u"ALTER DATABASE %1 SET log_statement = 'all'"_s.arg(database));
}

QStringList PostgresServer::loggedStatements(const QString &database) const
{
    // Later lines of a statement begin with a tab.
    static const QRegularExpression entry(
        u"^(.*)@(.*) LOG:  (?:statement|execute [^:]*): (.*(?:\\n\\t.*)*)$"_s,
        QRegularExpression::MultilineOption);
    // The log line "app@test_1 LOG:  statement: SELECT 1" gives "app", "test_1" and "SELECT 1".
    // Prepared statements are logged as "execute" with their name before the colon.
    QStringList statements;
    // The whole log is read at each call, so statements from before an earlier call are returned
    // again.
    const QString log = QString::fromUtf8(m_sandbox->serverLog());
    for (auto found = entry.globalMatch(log); found.hasNext();) {
        const QRegularExpressionMatch match = found.next();
        // query() itself runs as "psql" and is left out. The tab that the server puts before each
        // further line is taken off again, which restores the statement.
        if (match.captured(1) != "psql"_L1 && match.captured(2) == database)
            statements.append(match.captured(3).replace("\n\t"_L1, "\n"_L1));
    }
    return statements;
}

QString PostgresServer::filePath(const QString &name) const
{
    return m_sandbox->filePath(name);
}

void PostgresServer::start(ServerSandbox &sandbox)
{
    const QString data = sandbox.filePath(u"data"_s);
    sandbox.writeFile(u"password"_s, password().toUtf8());
    // initdb makes user() the superuser with the password from the file, so no CREATE USER has to
    // follow.
    sandbox.run(serverProgram(u"initdb"_s),
                {u"--pgdata="_s + data, u"--username="_s + user(),
                 u"--pwfile="_s + sandbox.filePath(u"password"_s), u"--auth=scram-sha-256"_s,
                 u"--encoding=UTF8"_s, u"--locale=C"_s, u"--no-sync"_s});

    // PostgreSQL refuses a private key that others may read; writeFile() leaves access to the
    // owner alone.
    const TestCertificates &certificates = TestCertificates::instance();
    sandbox.writeFile(u"server.pem"_s, certificates.serverCertificate());
    sandbox.writeFile(u"server.key"_s, certificates.serverKey());

    m_port = ServerSandbox::freePort();
    QStringList arguments{u"-D"_s, data, u"-p"_s, QString::number(m_port)};
    // The data may be lost with the machine: nothing waits for the disk.
    const QString settings[] = {
        u"listen_addresses=127.0.0.1"_s,
        u"unix_socket_directories="_s,
        u"ssl=on"_s,
        u"ssl_cert_file="_s + sandbox.filePath(u"server.pem"_s),
        u"ssl_key_file="_s + sandbox.filePath(u"server.key"_s),
        u"fsync=off"_s,
        u"synchronous_commit=off"_s,
        u"full_page_writes=off"_s,
        u"deadlock_timeout=100ms"_s,
        u"log_line_prefix=%a@%d "_s,
    };
    // Each setting becomes a pair such as "-c fsync=off". The short deadlock_timeout, 100 ms in
    // place of the usual second, lets a deadlock be found sooner.
    for (const QString &setting : settings)
        arguments << u"-c"_s << setting;
    // SIGQUIT makes the server stop at once without saving, yet it still ends its own child
    // processes, which SIGKILL would leave to themselves.
    sandbox.startServer(serverProgram(u"postgres"_s), arguments, SIGQUIT);
}
