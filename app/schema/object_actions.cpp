/*
 * Runs the dialogs that change objects on the server and reports how they ended. Each public
 * method starts a coroutine that waits for a page or dialog and then shows a message. Dropping
 * takes one step more: prepared() has completed() ask the server what the statement still needs,
 * and only then does drop() open the question with the finished text. Sessions are held by
 * QPointer because they can go away during any wait, and tell() passes on the changed database
 * names from a result.
 */
#include "schema/object_actions.h"

#include "flow/flow.h"
#include "schema/server_wait.h"
#include "sessions/workspace_parts.h"
#include "sql/connect_descriptor.h"
#include "sql/names.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

#include <QScopeGuard>

using namespace Qt::StringLiterals;

void ObjectActions::openObjectDialog(DatabaseSession *session, const QUrl &page,
                                     QVariantMap properties)
{
    properties.insert(u"session"_s, QVariant::fromValue(session));
    startFlow("Showing a form failed", open(session, page, std::move(properties)));
}

QCoro::Task<void> ObjectActions::open(QPointer<DatabaseSession> session, QUrl page,
                                      QVariantMap properties)
{
    const QVariant result = co_await whileAlive(this, m_ui.pages.push(page, properties));
    const QVariantMap values = result.toMap();
    // A form may end with a map or with plain text. Plain text gives an empty map here, so the
    // result itself serves as the text; an invalid result gives an empty one, and no message is
    // shown.
    const QVariant text = values.value(u"text"_s, result); // or nothing but the text
    tell(session, text.toString(), values);
}

// Once the form is gone: what follows may be a question.
void ObjectActions::tell(DatabaseSession *session, const QString &text, const QVariantMap &result)
{
    if (!text.isEmpty())
        m_ui.snackBar.show(text, SnackBar::Success);
    // Missing names read as empty. If both are missing they are equal and nothing is signalled;
    // one name alone is a change as well.
    const QString oldName = result.value(u"oldDatabase"_s).toString();
    const QString newName = result.value(u"newDatabase"_s).toString();
    if (session && oldName != newName)
        Q_EMIT m_parts.databaseChanged(session, oldName, newName);
}

void ObjectActions::disconnectSessions(DatabaseSession *session, const QString &database)
{
    startFlow("Ending sessions failed", disconnect(session, database));
}

QCoro::Task<void> ObjectActions::disconnect(QPointer<DatabaseSession> session, QString database)
{
    const QString quoted = QLatin1Char('"') + database + QLatin1Char('"');
    // Read before the wait and kept, as the session may be gone when the dialog closes.
    const bool isSqlServer = isSqlServerType(session->dialect());
    const QString what = isSqlServer
        ? u"This will set %1 to SINGLE_USER mode and roll back all other active "
          "connections. Your current session stays connected via the admin "
          "database."_s
        : isMySqlType(session->dialect())
        ? u"This will KILL all other MySQL sessions using %1. Your current session is "
          "preserved."_s
        : u"This will terminate all other active connections to %1. Your current "
          "session is preserved."_s;
    const QVariantMap properties{
        {u"session"_s, QVariant::fromValue(session.data())},
        {u"database"_s, database},
        {u"text"_s,
         what.arg(quoted)
             + u"\n\nUse this before dropping a database that is currently in use."_s}};
    const QVariant answer = co_await whileAlive(
        this, m_ui.dialogs.open(moduleFile(u"Schema", u"DisconnectSessionsDialog"), properties));
    // An invalid answer means that the dialog ended without a result, so there is nothing to
    // report.
    if (!answer.isValid())
        co_return;
    if (isSqlServer) { // it counts none
        m_ui.snackBar.show(u"All other sessions disconnected from "_s + quoted, SnackBar::Success);
        co_return;
    }
    // A missing count reads as 0 and gives the message that there were no other sessions.
    const qint64 count = answer.toMap().value(u"count"_s).toLongLong();
    m_ui.snackBar.show(count < 1 ? u"No other active sessions on "_s + quoted
                                 : u"Disconnected %1 session(s) from "_s.arg(count) + quoted,
                       SnackBar::Success);
}

void ObjectActions::dropObject(DatabaseSession *session, const DropRequest &request)
{
    if (!m_preparesDrop) // a second press while the server is asked brings no second dialog
        startFlow("Taking an object away failed", drop(session, request));
}

// What only the server knows about the statement.
static QCoro::Task<DropRequest> completed(DatabaseAdapter &adapter, DropRequest request,
                                          CancelToken cancel)
{
    // The branches work on a copy of the request, which comes back with the statement that the
    // question will show. An error in any of them ends the preparation, and no question is asked.
    const Dialect dialect = adapter.dialect();
    const NodeKey node = request.node;
    if (request.kind == SchemaConfirmType::TruncateTable && isSqliteType(dialect)) {
        const QString read = u"SELECT 1 FROM sqlite_master WHERE name = 'sqlite_sequence'"_s;
        // SQLite has this table only once a table with AUTOINCREMENT was created, and a DELETE
        // from a missing table would fail. Removing the row lets the numbering start afresh.
        const auto counters = co_await adapter.queryIn(QString(), read, cancel);
        if (counters->rowCount() > 0) {
            request.statement += u"\nDELETE FROM sqlite_sequence WHERE name = %1;"_s.arg(
                textLiteral(dialect, node.name));
        }
    }
    if (request.kind == SchemaConfirmType::TruncateTable && dialect.engine == EngineId::Postgres) {
        // Tables that inherit from this one keep their rows. Those of partitions are its own.
        const TableName table{node.schema, node.name};
        const auto read = [table](const EngineCatalog &catalog, EngineSession &session) {
            return catalog.hasHeirs(session, table);
        };
        const bool hasHeirs = co_await adapter.readCatalog(node.database, read, cancel);
        // The statement must begin with exactly these 15 characters: TRUNCATE TABLE t becomes
        // TRUNCATE TABLE ONLY t.
        if (hasHeirs)
            request.statement.insert("TRUNCATE TABLE "_L1.size(), "ONLY "_L1);
    }
    if (request.kind == SchemaConfirmType::DropColumn && isSqliteType(dialect)) {
        // Others drop the indexes of a column with it.
        const TableName table{node.schema, node.name};
        const auto read = [table](const EngineCatalog &catalog, EngineSession &session) {
            return catalog.readTable(session, table).indexesOfColumns;
        };
        // SQLite refuses to drop a column that an index uses, so each DROP INDEX is put in front
        // of the statement.
        const auto indexes = co_await adapter.readCatalog(node.database, read, cancel);
        for (const QString &index : indexes.values(node.detail))
            request.statement.prepend(u"DROP INDEX %1;\n"_s.arg(quoteIdentifier(dialect, index)));
    }
    if (request.kind == SchemaConfirmType::DropColumn && isSqlServerType(dialect)) {
        // The server drops no column that has a default.
        const QString read
            = u"SELECT d.name FROM sys.default_constraints d "
              "JOIN sys.columns c ON c.default_object_id = d.object_id "
              "WHERE c.object_id = OBJECT_ID(%1) AND c.name = %2"_s.arg(
                  textLiteral(dialect, request.name), textLiteral(dialect, node.detail));
        const auto defaults = co_await adapter.queryIn(node.database, read, cancel);
        // A column has at most one default constraint, so the first row is enough. It has to go
        // before the column, hence in front. The name in the request is inserted as it stands and
        // must already be quoted as SQL needs it.
        if (defaults->rowCount() > 0) {
            request.statement.prepend(u"ALTER TABLE %1 DROP CONSTRAINT %2;\n"_s.arg(
                request.name, quoteIdentifier(dialect, defaults->cell(0, 0).toText())));
        }
    }
    if (request.kind == SchemaConfirmType::DeleteSchema) {
        const SchemaObject schema{ObjectKind::Other, node.schema};
        const auto read = [schema](const EngineCatalog &catalog, EngineSession &session) {
            return catalog.takenAlong(session, schema).keys();
        };
        request.lostElsewhere = co_await adapter.readCatalog(node.database, read, cancel);
        // What holds rows comes first, as the question names only so many.
        std::ranges::stable_partition(request.lostElsewhere, [](const QString &text) {
            // Stable, so each half keeps its order: view v, table t, index i, column c becomes
            // table t, column c, view v, index i.
            return text.startsWith("table "_L1) || text.startsWith("column "_L1);
        });
    }
    if (request.kind == SchemaConfirmType::DeleteRoutine) {
        const SchemaObject routine{ObjectKind::Routine, node.schema, node.name, node.detail};
        const auto read = [routine](const EngineCatalog &catalog, EngineSession &session) {
            return catalog.overloads(session, routine);
        };
        const QStringList overloads = co_await adapter.readCatalog(node.database, read, cancel);
        if (!overloads.isEmpty()) {
            // The name gives way to all overloads, so that one statement names each of them: pay
            // becomes, say, pay(integer), pay(text). With an empty answer the statement stays as
            // it was, and a single overload is not listed separately.
            request.statement.replace(request.name, overloads.join(u", "_s));
            if (overloads.size() > 1)
                request.overloads = overloads;
        }
    }
    co_return request;
}

QCoro::Task<DropRequest> ObjectActions::prepared(QPointer<DatabaseSession> session,
                                                 DropRequest request, CancelToken cancel)
{
    if (!session || !session->adapter())
        throw notConnectedError();
    m_preparesDrop = true;
    // Resets the flag however the coroutine ends, by result, error or destruction. The pointer is
    // guarded because the coroutine can outlast this object. The flag covers the asking only, not
    // the question that follows.
    const auto end = qScopeGuard([actions = QPointer(this)] {
        if (actions)
            actions->m_preparesDrop = false;
    });
    QCoro::Task<DropRequest> asked = completed(*session->adapter(), request, cancel);
    co_return co_await answerInSight(m_ui.dialogs, std::move(asked), cancel);
}

QCoro::Task<void> ObjectActions::drop(QPointer<DatabaseSession> session, DropRequest request)
{
    const CancelToken cancel;
    try {
        request = co_await whileAlive(this, prepared(session, request, cancel));
    } catch (const EngineError &error) {
        // After a cancel the error is merely its consequence, so it is not shown.
        if (!cancel.isCancelled())
            m_ui.snackBar.show(error.message, SnackBar::Danger);
        co_return;
    }
    // The session may have gone while the server was asked, and the dialog needs it.
    if (!session)
        co_return;
    QVariantMap properties = request.dialogProperties();
    properties.insert(u"session"_s, QVariant::fromValue(session.data()));
    properties.insert(u"statement"_s, request.statement);
    if (!session->profile().engine.isFile())
        properties.insert(u"database"_s, request.node.database);
    const QVariant answer = co_await whileAlive(
        this, m_ui.dialogs.open(moduleFile(u"Schema", u"DropDatabaseDialog"), properties));
    if (!answer.isValid())
        co_return;
    tell(session, request.successText, answer.toMap());
    // Tested again, since the dialog was another wait. The signal carries the node so that
    // receivers know which table lost its rows.
    if (session && request.kind == SchemaConfirmType::TruncateTable)
        Q_EMIT truncated(session, request.node);
}
