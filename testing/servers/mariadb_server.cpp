/*
 * Runs one database server in a sandbox of its own and talks to it through the "mariadb" command
 * line client. The constructor gives ServerSandbox::withServer two steps: start(), which fills the
 * data folder and launches the server, and a small query that succeeds once the server answers. If
 * the server ends before that, start() runs again with a new sandbox and a new port. Later calls
 * all go through query(), which first sends the SQL through adapted(), so that one text serves
 * both kinds of server.
 */
#include "mariadb_server.h"

#include "server_sandbox.h"
#include "test_certificates.h"

#include <QRegularExpression>
#include <QStandardPaths>

#include <csignal>

using namespace Qt::StringLiterals;

MariaDbServer &MariaDbServer::instance()
{
    return ServerSandbox::shared<MariaDbServer>([] { return new MariaDbServer; });
}

static QString serverProgram()
{
    // A path from the environment wins. Without it only these two folders are searched, not PATH,
    // since findExecutable() then looks nowhere else.
    const QString chosen = qEnvironmentVariable("KORVEL_TEST_MYSQLD");
    return chosen.isEmpty()
        ? QStandardPaths::findExecutable(u"mariadbd"_s, {u"/usr/sbin"_s, u"/usr/bin"_s})
        : chosen;
}

bool MariaDbServer::isMySql()
{
    // The program is asked once and the answer kept, as adapted() needs it for every query.
    static const bool is = [] {
        QProcess version;
        version.start(serverProgram(), {u"--no-defaults"_s, u"--version"_s});
        version.waitForFinished();
        return !version.readAll().contains("MariaDB");
    }();
    return is;
}

// While the server is not yet listening, query() throws std::runtime_error, which withServer()
// takes as "ask again soon". Another type of exception would end the attempts.
MariaDbServer::MariaDbServer()
    : m_sandbox(ServerSandbox::withServer(
        u"mariadb"_s, [this](ServerSandbox &sandbox) { start(sandbox); },
        [this] { query(u"SELECT 1"_s); }))
{ }

// Defined here because the header only declares ServerSandbox, and unique_ptr needs the whole type
// to delete it.
MariaDbServer::~MariaDbServer() = default;

QString MariaDbServer::createDatabase()
{
    const QString name = u"test_%1"_s.arg(++m_databases);
    query(u"CREATE DATABASE "_s + name);
    return name;
}

QString MariaDbServer::adapted(QString script)
{
    // The shortest match, across line ends: with two marked passages in a script, what stands
    // between them stays.
    static const QRegularExpression own(u"/\\*MariaDB\\*/.*?/\\*all\\*/"_s,
                                        QRegularExpression::DotMatchesEverythingOption);
    // "seq_1_to_5" becomes a subquery that counts from 1 while seq < 5, so it gives 1 to 5. It
    // brings its own alias, "numbers", so a script cannot add another one behind it.
    static const QRegularExpression numbers(u"\\bseq_1_to_(\\d+)"_s);
    // Turns "int(11)" into "int" and "bigint(20)" into "bigint", but leaves "tinyint(1)" alone.
    // Only small letters match.
    static const QRegularExpression width(u"(?<=int)\\((?!1\\))\\d+\\)"_s);
    // On MariaDB the marks go and the text between them stays.
    if (!isMySql())
        return script.remove(u"/*MariaDB*/"_s).remove(u"/*all*/"_s);
    return script.remove(own).remove(width).replace(
        numbers,
        u"(WITH RECURSIVE n(seq) AS (SELECT 1 UNION ALL SELECT seq + 1 FROM n WHERE seq < \\1) "
        "SELECT seq FROM n) AS numbers"_s);
}

QString MariaDbServer::query(const QString &sql, const QString &database) const
{
    QProcess client;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // The client reads the password from here, so its quotes need no escaping and it does not show
    // among the arguments.
    environment.insert(u"MYSQL_PWD"_s, password());
    client.setProcessEnvironment(environment);
    client.start(u"mariadb"_s,
                 {u"--no-defaults"_s, u"--host=127.0.0.1"_s, u"--port=%1"_s.arg(m_port),
                  u"--user="_s + user(), u"--default-character-set=utf8mb4"_s, u"--batch"_s,
                  u"--comments"_s, // those in the bodies of routines
                  u"--binary-mode"_s, // keeps "\r" in front of "\n"
                  u"--raw"_s, u"--skip-column-names"_s, database});
    client.write(adapted(sql).toUtf8());
    // The client works until its input ends; left open, it would wait for more until the time is
    // over.
    client.closeWriteChannel();
    if (!client.waitForFinished(60'000) || client.exitCode() != 0)
        throw std::runtime_error("mariadb: " + client.readAllStandardError().toStdString());
    return QString::fromUtf8(client.readAllStandardOutput());
}

QString MariaDbServer::filePath(const QString &name) const
{
    return m_sandbox->filePath(name);
}

void MariaDbServer::start(ServerSandbox &sandbox)
{
    const QString data = u"--datadir="_s + sandbox.filePath(u"data"_s);
    QStringList ownOptions;
    if (isMySql()) {
        // Keep --secure-file-priv in front: the initialization below takes the first of these
        // options, the server takes them all. The recursion depth is for the subqueries from
        // adapted(), as MySQL stops at 1000 steps by default.
        ownOptions = {u"--secure-file-priv="_s,      u"--mysqlx=OFF"_s,
                      u"--sync-binlog=0"_s,          u"--log-bin-trust-function-creators=ON"_s,
                      u"--max-allowed-packet=16M"_s, u"--cte-max-recursion-depth=1000000"_s};
        sandbox.run(serverProgram(),
                    {u"--no-defaults"_s, u"--initialize-insecure"_s, data, ownOptions.first()});
    } else {
        sandbox.run(u"mariadb-install-db"_s,
                    {u"--no-defaults"_s, data, u"--skip-test-db"_s,
                     u"--auth-root-authentication-method=normal"_s});
    }

    // The server may run as another user than the tests, so it gets copies in the sandbox, which
    // writeFile() hands over to that user.
    const TestCertificates &certificates = TestCertificates::instance();
    sandbox.writeFile(u"server.pem"_s, certificates.serverCertificate());
    sandbox.writeFile(u"server.key"_s, certificates.serverKey());
    // Within an SQL string a quote is written twice: Mari'a becomes Mari''a. The server runs this
    // file as it starts, which creates the user that query() logs in with.
    QString quotedPassword = password();
    quotedPassword.replace(QLatin1Char('\''), u"''"_s);
    sandbox.writeFile(
        u"init.sql"_s,
        u"CREATE USER %1@'%' IDENTIFIED BY '%2';\n"
        "GRANT ALL ON *.* TO %1@'%' WITH GRANT OPTION;\n"_s.arg(user(), quotedPassword)
            .toUtf8());

    // Chosen anew at each attempt, and before the first query(), which reads it. SIGKILL will do
    // at the end, because the folder is deleted afterwards and no data has to be saved.
    m_port = ServerSandbox::freePort();
    // The data may be lost with the machine: nothing waits for the disk.
    sandbox.startServer(
        serverProgram(),
        QStringList{u"--no-defaults"_s, data, u"--init-file="_s + sandbox.filePath(u"init.sql"_s),
                    u"--socket="_s + sandbox.filePath(u"socket"_s), u"--bind-address=127.0.0.1"_s,
                    u"--port=%1"_s.arg(m_port),
                    u"--ssl-cert="_s + sandbox.filePath(u"server.pem"_s),
                    u"--ssl-key="_s + sandbox.filePath(u"server.key"_s), u"--skip-name-resolve"_s,
                    u"--character-set-server=utf8mb4"_s, u"--innodb-flush-log-at-trx-commit=0"_s,
                    u"--innodb-fast-shutdown=2"_s}
            + ownOptions,
        SIGKILL);
}
