#include "engines/database_admin.h"

#include "engines/postgres/postgres_version.h"
#include "sql/names.h"

#include <QPointer>

using namespace Qt::StringLiterals;

static qint64 endPostgresSessions(EngineSession &session, const Dialect &dialect,
                                  const QString &name, qint64 editor)
{
    // The server's own work, such as a vacuum, has no user. Ordinary roles may not end it.
    const QString statement
        = forServer(session,
                    u"SELECT a.pid FROM pg_stat_activity a WHERE a.datname = %1 "
                    "AND a.pid <> pg_backend_pid() AND a.pid <> %2 "
                    "AND a.usename IS NOT NULL"_s);
    const auto others
        = session.query(statement.arg(textLiteral(dialect, name), QString::number(editor)));
    for (qint64 row = 0; row < others->rowCount(); ++row) {
        session.query(u"SELECT pg_terminate_backend(%1)"_s.arg(others->cell(row, 0).toText()));
    }
    return others->rowCount();
}

static qint64 endMySqlSessions(EngineSession &session, const Dialect &dialect, const QString &name,
                               qint64 editor)
{
    // As texts "Shop" and "shop" are equal, also where they are two databases.
    const auto others
        = session.query(u"SELECT ID FROM information_schema.PROCESSLIST "
                        "WHERE IF(@@lower_case_table_names = 0, BINARY DB = %1, DB = %1) "
                        "AND ID <> CONNECTION_ID() AND ID <> %2"_s.arg(textLiteral(dialect, name),
                                                                       QString::number(editor)));
    for (qint64 row = 0; row < others->rowCount(); ++row) {
        try {
            session.execute(u"KILL %1"_s.arg(others->cell(row, 0).toText()));
        } catch (const EngineError &error) {
            constexpr int isGoneAlready = 1094;
            if (error.number != isGoneAlready)
                throw;
        }
    }
    return others->rowCount();
}

// Whoever sees no session of others cannot say that there is none.
static void checkSightOfSessions(EngineSession &session)
{
    const QStringList rights
        = session.ask(u"SELECT count(*) FROM information_schema.USER_PRIVILEGES "
                      "WHERE PRIVILEGE_TYPE = 'PROCESS'"_s);
    if (rights.first() == "0"_L1) {
        throw EngineError(EngineError::Server,
                          u"No session was ended. Without the PROCESS privilege a "
                          "login sees only those of its own."_s);
    }
}

// Our own session stands in the database, so that the one place there is its own: an application
// that waits would take it, and let nobody else in.
static QString enterAlone(const QString &name)
{
    return u"USE %1;\nALTER DATABASE %1 SET SINGLE_USER WITH ROLLBACK IMMEDIATE;\n"_s.arg(name);
}

static void endSqlServerSessions(EngineSession &session, const QString &name)
{
    session.execute(enterAlone(name)
                    + u"ALTER DATABASE %1 SET MULTI_USER;\nUSE [master];"_s.arg(name));
}

static void dropSqlServerDatabase(EngineSession &session, const QString &name)
{
    session.execute(enterAlone(name)
                    + u"USE [master];\n"
                      "BEGIN TRY\n"
                      "  DROP DATABASE %1;\n"
                      "END TRY\n"
                      "BEGIN CATCH\n"
                      "  ALTER DATABASE %1 SET MULTI_USER;\n"
                      "  THROW;\n"
                      "END CATCH"_s.arg(name));
}

static qint64 endSessions(EngineSession &session, const Dialect &dialect, const QString &name,
                          qint64 editor)
{
    if (isSqlServerType(dialect)) {
        endSqlServerSessions(session, quoteIdentifier(dialect, name));
        return 0; // it counts none
    }
    return isMySqlType(dialect) ? endMySqlSessions(session, dialect, name, editor)
                                : endPostgresSessions(session, dialect, name, editor);
}

static void drop(EngineSession &session, const Dialect &dialect, const QString &name, qint64 editor)
{
    const QString statement = u"DROP DATABASE "_s + quoteIdentifier(dialect, name);
    if (isMySqlType(dialect)) {
        endSessions(session, dialect, name, editor);
        session.execute(statement);
        return;
    }
    if (isSqlServerType(dialect)) {
        dropSqlServerDatabase(session, quoteIdentifier(dialect, name));
        return;
    }
    try {
        session.execute(statement + u" WITH (FORCE)"_s);
    } catch (const EngineError &error) {
        if (error.sqlState != "42601"_L1) // a server that does not know the option
            throw;
        endSessions(session, dialect, name, editor);
        session.execute(statement);
    }
}

// SQL Server finds a database under any letter case: where the editor's session stands in it, this
// is the name that the server tells.
static QString asServerWrites(const DatabaseAdapter &adapter, const QString &name)
{
    const QString there = adapter.currentDatabase();
    const bool isThere
        = isSqlServerType(adapter.dialect()) && there.compare(name, Qt::CaseInsensitive) == 0;
    return isThere ? there : name;
}

// Out of the database, to the first other one that lets both sessions in. Returns whether the
// editor's stood there. It can be cancelled as long as it waits for other work of the service
// session, and neither has moved.
static QCoro::Task<bool> leave(QPointer<DatabaseAdapter> adapter, QString name, QString home,
                               CancelToken cancel)
{
    name = asServerWrites(*adapter, name);
    const bool wasThere = adapter->currentDatabase() == name;
    QStringList others{asServerWrites(*adapter, home), adapter->defaultDatabase()};
    const auto read = [](const EngineCatalog &catalog, EngineSession &session) {
        return catalog.databases(session);
    };
    others += co_await adapter->readCatalog(QString(), read, cancel);
    others.removeAll(name);
    others.removeAll(QString());
    others.removeDuplicates();
    if (!adapter)
        throw notConnectedError();
    co_await adapter->leaveDatabase(name, others);
    if (!adapter)
        throw notConnectedError();
    co_return wasThere;
}

static QCoro::Task<void> goBack(QPointer<DatabaseAdapter> adapter, QString name)
{
    if (!adapter)
        co_return;
    try {
        co_await adapter->useDatabase(name);
    } catch (const EngineError &) {
        // The session stands in another one, which the toolbar shows.
    }
}

QCoro::Task<qint64> disconnectSessions(DatabaseAdapter &given, QString name, CancelToken cancel)
{
    const QPointer<DatabaseAdapter> adapter(&given);
    const Dialect dialect = adapter->serviceDialect();
    // There the editor's session would be ended with the others.
    bool wasThere = false;
    if (isSqlServerType(dialect))
        wasThere = co_await leave(adapter, name, QString(), cancel);
    const auto work = [dialect, name, editor = adapter->sessionNumber()](EngineSession &session) {
        const qint64 count = endSessions(session, dialect, name, editor);
        if (count == 0 && isMySqlType(dialect))
            checkSightOfSessions(session);
        return count;
    };
    std::optional<EngineError> failure;
    qint64 count = 0;
    try {
        count = co_await adapter->runExclusive(QString(), work, std::chrono::seconds(0), cancel);
    } catch (const EngineError &error) {
        failure = error;
    }
    if (wasThere)
        co_await goBack(adapter, name);
    if (failure)
        throw EngineError(*failure);
    co_return count;
}

QCoro::Task<qint64> dropDatabase(DatabaseAdapter &given, QString name, QString home,
                                 CancelToken cancel)
{
    const QPointer<DatabaseAdapter> adapter(&given);
    const Dialect dialect = adapter->serviceDialect();
    // Whoever drops the own database on MySQL has none from then on.
    bool wasThere = false;
    if (!isMySqlType(dialect))
        wasThere = co_await leave(adapter, name, home, cancel);
    const auto work = [dialect, name, editor = adapter->sessionNumber()](EngineSession &session) {
        drop(session, dialect, name, editor);
    };
    std::optional<EngineError> failure;
    try {
        co_await adapter->runExclusive(QString(), work, std::chrono::seconds(0), cancel);
    } catch (const EngineError &error) {
        failure = error;
    }
    if (!failure)
        co_return 0;
    if (wasThere && !failure->mayHaveRun)
        co_await goBack(adapter, name);
    throw EngineError(*failure);
}

QCoro::Task<QList<StatementOutcome>> alterDatabase(DatabaseAdapter &given, QString name,
                                                   QString newName, QString script, QString home,
                                                   RunOptions options)
{
    const QPointer<DatabaseAdapter> adapter(&given);
    const bool wasThere = co_await leave(adapter, name, home, options.cancel);
    const QList<StatementOutcome> outcomes
        = co_await adapter->runIn(QString(), script, std::move(options));
    const bool isRenamed = !outcomes.isEmpty() && !outcomes.last().error;
    if (wasThere)
        co_await goBack(adapter, isRenamed ? newName : name);
    co_return outcomes;
}
