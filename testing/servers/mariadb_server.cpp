#include "mariadb_server.h"

#include "server_sandbox.h"
#include "test_certificates.h"

#include <QStandardPaths>

#include <csignal>

using namespace Qt::StringLiterals;

MariaDbServer &MariaDbServer::instance()
{
    return ServerSandbox::shared<MariaDbServer>([] { return new MariaDbServer; });
}

MariaDbServer::MariaDbServer()
    : m_sandbox(ServerSandbox::withServer(
        u"mariadb"_s, [this](ServerSandbox &sandbox) { start(sandbox); },
        [this] { query(u"SELECT 1"_s); }))
{ }

MariaDbServer::~MariaDbServer() = default;

QString MariaDbServer::createDatabase()
{
    const QString name = u"test_%1"_s.arg(++m_databases);
    query(u"CREATE DATABASE "_s + name);
    return name;
}

QString MariaDbServer::query(const QString &sql, const QString &database) const
{
    QProcess client;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(u"MYSQL_PWD"_s, password());
    client.setProcessEnvironment(environment);
    client.start(u"mariadb"_s,
                 {u"--no-defaults"_s, u"--host=127.0.0.1"_s, u"--port=%1"_s.arg(m_port),
                  u"--user="_s + user(), u"--default-character-set=utf8mb4"_s, u"--batch"_s,
                  u"--binary-mode"_s, // keeps "\r" in front of "\n"
                  u"--raw"_s, u"--skip-column-names"_s, database});
    client.write(sql.toUtf8());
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
    sandbox.run(u"mariadb-install-db"_s,
                {u"--no-defaults"_s, data, u"--skip-test-db"_s,
                 u"--auth-root-authentication-method=normal"_s});

    const TestCertificates &certificates = TestCertificates::instance();
    sandbox.writeFile(u"server.pem"_s, certificates.serverCertificate());
    sandbox.writeFile(u"server.key"_s, certificates.serverKey());
    QString quotedPassword = password();
    quotedPassword.replace(QLatin1Char('\''), u"''"_s);
    sandbox.writeFile(u"init.sql"_s,
                      u"GRANT ALL ON *.* TO %1@'%' IDENTIFIED BY '%2' "
                      "WITH GRANT OPTION;\n"_s.arg(user(), quotedPassword)
                          .toUtf8());

    m_port = ServerSandbox::freePort();
    // The data may be lost with the machine: nothing waits for the disk.
    sandbox.startServer(
        QStandardPaths::findExecutable(u"mariadbd"_s, {u"/usr/sbin"_s, u"/usr/bin"_s}),
        {u"--no-defaults"_s, data, u"--init-file="_s + sandbox.filePath(u"init.sql"_s),
         u"--socket="_s + sandbox.filePath(u"socket"_s), u"--bind-address=127.0.0.1"_s,
         u"--port=%1"_s.arg(m_port), u"--ssl-cert="_s + sandbox.filePath(u"server.pem"_s),
         u"--ssl-key="_s + sandbox.filePath(u"server.key"_s), u"--skip-name-resolve"_s,
         u"--character-set-server=utf8mb4"_s, u"--innodb-flush-log-at-trx-commit=0"_s,
         u"--innodb-fast-shutdown=2"_s},
        SIGKILL);
}
