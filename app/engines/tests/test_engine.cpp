/*
 * Gives a test a new empty database of the engine it names, and the means to reach it on two ways.
 * connect() goes through the adapter under test, look() through a client outside it, so that a
 * result can be checked by someone who sees just what was committed. The constructor picks the
 * server by the type's name, and a name it does not know ends as an SQLite file. The rowsOf()
 * functions make results comparable as one text.
 */
#include "test_engine.h"

#include "testing/awaited.h"
#include "testing/mariadb_server.h"
#include "testing/new_database.h"
#include "testing/oracle_server.h"
#include "testing/postgres_server.h"
#include "testing/tds_server.h"

#include <QProcess>

using namespace Qt::StringLiterals;

TestEngine::TestEngine(const QString &type)
    : m_type(type)
{
    if (type == "postgresql"_L1)
        m_login = newDatabaseOn<ServerLogin>(PostgresServer::instance());
    else if (type == "mariadb"_L1)
        m_login = newDatabaseOn<ServerLogin>(MariaDbServer::instance());
    else if (type == "mssql"_L1)
        m_login = newDatabaseOn<ServerLogin>(TdsServer::instance());
    else if (type == "oracle"_L1)
        m_login = newDatabaseOn<ServerLogin>(OracleServer::instance());
    else
        m_login.database = anotherDatabase();
    if (type == "mssql"_L1)
        m_login.sslMode = u"disabled"_s; // what a Relay is to find stays readable
}

std::unique_ptr<DatabaseAdapter> TestEngine::connect(const ServerLogin &login) const
{
    auto adapter = createDatabaseAdapter(m_type);
    awaited(adapter->connect(login));
    return adapter;
}

QString TestEngine::look(const QString &sql, const QString &database) const
{
    if (m_type == "postgresql"_L1)
        return PostgresServer::instance().query(sql, database);
    if (m_type == "mariadb"_L1)
        return MariaDbServer::instance().query(sql, database);
    if (m_type == "mssql"_L1)
        return TdsServer::instance().query(sql, database);
    if (m_type == "oracle"_L1)
        return OracleServer::instance().query(sql, database);
    QProcess client;
    // The arguments reach the program without a shell, so the SQL needs no quoting. NULL is
    // printed as a word to tell it from an empty text.
    client.start(
        u"sqlite3"_s,
        {u"-batch"_s, u"-separator"_s, u"\t"_s, u"-nullvalue"_s, u"NULL"_s, database, sql});
    if (!client.waitForFinished() || client.exitCode() != 0)
        throw std::runtime_error("sqlite3: " + client.readAllStandardError().toStdString());
    return QString::fromUtf8(client.readAllStandardOutput());
}

ServerLogin TestEngine::loginOfRole(const QString &rights) const
{
    ServerLogin login = m_login;
    login.username = u"role_"_s + database();
    login.password = u"r"_s;
    // "%1" in the rights becomes the role: "SELECT ON t TO %1" ends as a complete GRANT. The
    // role's name contains that of the database, so tests on other databases do not meet it.
    look(u"CREATE ROLE %1 LOGIN PASSWORD 'r'; GRANT %2"_s.arg(login.username,
                                                              rights.arg(login.username)));
    return login;
}

QString TestEngine::anotherDatabase()
{
    if (m_type == "postgresql"_L1)
        return PostgresServer::instance().createDatabase();
    if (m_type == "mariadb"_L1)
        return MariaDbServer::instance().createDatabase();
    if (m_type == "mssql"_L1)
        return TdsServer::instance().createDatabase();
    if (m_type == "oracle"_L1)
        return OracleServer::instance().createDatabase();
    const QString path
        = m_folder.filePath(u"%1.db"_s.arg(QUuid::createUuid().toString(QUuid::Id128)));
    // An empty file is a valid SQLite database. It has to exist before the login, which a missing
    // file makes fail.
    if (!QFile(path).open(QFile::WriteOnly))
        throw std::runtime_error("cannot write " + path.toStdString());
    return path;
}

QString rowsOf(const ResultTable &table)
{
    QStringList rows;
    // Two rows of two cells read "1|a/2|b"; a table without rows gives an empty text.
    for (qint64 row = 0; row < table.rowCount(); ++row) {
        QStringList cells;
        for (int column = 0; column < int(table.columns().size()); ++column)
            cells.append(table.cell(row, column).toText());
        rows.append(cells.join(QLatin1Char('|')));
    }
    return rows.join(QLatin1Char('/'));
}

QString rowsOf(const QList<StatementOutcome> &outcomes)
{
    if (outcomes.isEmpty())
        return {};
    // Errors of earlier statements do not show here, so a caller who cares about them has to look
    // at the list itself.
    const StatementOutcome &last = outcomes.last();
    if (last.error)
        return last.error->message;
    return last.table ? rowsOf(*last.table) : QString::number(last.count);
}
