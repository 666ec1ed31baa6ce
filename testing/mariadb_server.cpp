/*
 * Runs a MariaDB server for tests and talks to it through the mariadb command-line client. The
 * constructor gives the sandbox two functions: start(), which prepares the data, certificates and
 * account and launches the server, and a small query that succeeds only when the server answers.
 * query() depends on the port that start() has chosen. Tests then get databases of their own from
 * createDatabase().
 */
#include "mariadb_server.h"

#include "server_sandbox.h"
#include "test_certificates.h"

#include <QStandardPaths>

#include <csignal>

MariaDbServer &MariaDbServer::instance()
{
    return ServerSandbox::shared<MariaDbServer>([] { return new MariaDbServer; });
}

MariaDbServer::MariaDbServer()
    : m_sandbox(ServerSandbox::withServer(
        QStringLiteral("mariadb"), [this](ServerSandbox &sandbox) { start(sandbox); },
        [this] { query(QStringLiteral("SELECT 1")); }))
{ }

MariaDbServer::~MariaDbServer() = default;

QString MariaDbServer::createDatabase()
{
    // The counter only goes up, so no name comes twice from this object: test_1, test_2 and so on.
    const QString name = QStringLiteral("test_%1").arg(++m_databases);
    query(QStringLiteral("CREATE DATABASE ") + name);
    return name;
}

QString MariaDbServer::query(const QString &sql, const QString &database) const
{
    QProcess client;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // The client takes the password from this variable, so it neither asks for it nor shows it
    // among its arguments.
    environment.insert(QStringLiteral("MYSQL_PWD"), password());
    client.setProcessEnvironment(environment);
    // --no-defaults has to be the first argument. The numeric host makes the client use TCP and
    // the port instead of a local socket.
    client.start(QStringLiteral("mariadb"),
                 {QStringLiteral("--no-defaults"), QStringLiteral("--host=127.0.0.1"),
                  QStringLiteral("--port=%1").arg(m_port), QStringLiteral("--user=") + user(),
                  QStringLiteral("--default-character-set=utf8mb4"), QStringLiteral("--batch"),
                  QStringLiteral("--binary-mode"), // keeps "\r" in front of "\n"
                  QStringLiteral("--raw"), QStringLiteral("--skip-column-names"), database});
    client.write(sql.toUtf8());
    // The client reads statements until its input ends; without this it would wait for more until
    // the timeout.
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
    // Installation and server must be given the same folder.
    const QString data = QStringLiteral("--datadir=") + sandbox.filePath(QStringLiteral("data"));
    sandbox.run(QStringLiteral("mariadb-install-db"),
                {QStringLiteral("--no-defaults"), data, QStringLiteral("--skip-test-db"),
                 QStringLiteral("--auth-root-authentication-method=normal")});

    const TestCertificates &certificates = TestCertificates::instance();
    sandbox.writeFile(QStringLiteral("server.pem"), certificates.serverCertificate());
    sandbox.writeFile(QStringLiteral("server.key"), certificates.serverKey());
    // A quote inside an SQL string is written twice: a'b becomes a''b.
    QString quotedPassword = password();
    quotedPassword.replace(QLatin1Char('\''), QStringLiteral("''"));
    sandbox.writeFile(QStringLiteral("init.sql"),
                      QStringLiteral("GRANT ALL ON *.* TO %1@'%' IDENTIFIED BY '%2' "
                                     "WITH GRANT OPTION;\n")
                          .arg(user(), quotedPassword)
                          .toUtf8());

    // Set before the launch, because query() connects to this port.
    m_port = ServerSandbox::freePort();
    // The data may be lost with the machine: nothing waits for the disk.
    sandbox.startServer(
        QStandardPaths::findExecutable(QStringLiteral("mariadbd"),
                                       {QStringLiteral("/usr/sbin"), QStringLiteral("/usr/bin")}),
        {QStringLiteral("--no-defaults"), data,
         QStringLiteral("--init-file=") + sandbox.filePath(QStringLiteral("init.sql")),
         QStringLiteral("--socket=") + sandbox.filePath(QStringLiteral("socket")),
         QStringLiteral("--bind-address=127.0.0.1"), QStringLiteral("--port=%1").arg(m_port),
         QStringLiteral("--ssl-cert=") + sandbox.filePath(QStringLiteral("server.pem")),
         QStringLiteral("--ssl-key=") + sandbox.filePath(QStringLiteral("server.key")),
         QStringLiteral("--skip-name-resolve"), QStringLiteral("--character-set-server=utf8mb4"),
         QStringLiteral("--innodb-flush-log-at-trx-commit=0"),
         QStringLiteral("--innodb-fast-shutdown=2")},
        SIGKILL);
}
