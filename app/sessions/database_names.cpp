/*
 * Keeps the list of databases in step with its session. A new connection or a changed allDatabases
 * setting starts load(), which takes the names from the profile or asks the adapter, and set()
 * publishes them. Loads can overlap, so each has a number and only the latest may store its
 * result.
 */
#include "sessions/database_names.h"

#include "flow/flow.h"

#include <QFileInfo>

DatabaseNames::DatabaseNames(DatabaseSession &session)
    : QObject(&session)
    , m_session(session)
{
    connect(&session, &DatabaseSession::statusChanged, this, &DatabaseNames::noteServer);
    connect(&session, &DatabaseSession::profileChanged, this, &DatabaseNames::noteProfile);
    noteServer();
}

void DatabaseNames::noteServer()
{
    if (m_session.status() != DatabaseSession::Connected)
        return;
    const ConnectionSettings &server = m_session.profile();
    // On the first connection m_server is empty, so the server is neither known nor other and
    // serverChanged() is not emitted.
    const bool isKnown = m_server && server.connectsLike(*m_server)
        && server.database == m_server->database && server.allDatabases == m_server->allDatabases;
    const bool isOther = m_server && !isKnown;
    m_server = server;
    if (isOther) {
        m_names.clear();
        m_created.clear();
        Q_EMIT serverChanged();
    }
    refreshSchema();
}

// To show all databases, or one again, takes no new connection.
void DatabaseNames::noteProfile()
{
    const bool all = m_session.profile().allDatabases;
    // The exchange stores the new setting even as it compares. Otherwise noteServer() would take
    // the next connection for another server and clear the names.
    if (m_server && std::exchange(m_server->allDatabases, all) != all)
        refreshSchema();
}

bool DatabaseNames::hasServerLevel() const
{
    return !m_session.profile().engine.isFile();
}

void DatabaseNames::refreshSchema()
{
    startFlow("Loading the databases failed", load());
}

void DatabaseNames::addCreated(const QString &name)
{
    if (!m_created.contains(name))
        m_created.append(name);
    refreshSchema();
}

void DatabaseNames::noteNewName(const QString &before, const QString &now)
{
    // The remembered server follows the new name, so that reconnecting under it does not count as
    // going elsewhere.
    if (m_server && m_server->database == before)
        m_server->database = now;
    for (QStringList *names : {&m_created, &m_names}) {
        if (const qsizetype place = names->indexOf(before); place >= 0)
            names->replace(place, now);
    }
}

void DatabaseNames::set(QStringList names, QString errorText)
{
    m_names = std::move(names);
    m_errorText = std::move(errorText);
    Q_EMIT changed();
}

QCoro::Task<void> DatabaseNames::load()
{
    // The adapter can be deleted while the list is awaited; the pointer then becomes null.
    const QPointer<DatabaseAdapter> adapter = m_session.adapter();
    if (!adapter)
        co_return;
    // Counted before the early exits, so that a load answered from the profile also outdates one
    // still waiting: if load 2 sets its name at once, load 1 finds 1 != 2 and drops its result.
    const int own = ++m_lastLoad;
    if (!hasServerLevel()) {
        set({QFileInfo(m_session.profile().database).fileName()}, {});
        co_return;
    }
    const ConnectionSettings &profile = m_session.profile();
    const QString only = profile.allDatabases ? QString() : profile.database.trimmed();
    if (!only.isEmpty() && m_created.isEmpty()) {
        set({only}, {});
        co_return;
    }
    QStringList names;
    QString failure;
    try {
        names = co_await whileAlive(this, adapter->listDatabases());
        // With "shop" in the profile, "Test" created here and "a", "shop", "test" on the server,
        // the result is "shop", "test". The profile's own name is removed first so that it does
        // not appear twice.
        if (!only.isEmpty()) {
            // What was created here may be dropped again, by anybody.
            names.removeIf([this, &only](const QString &name) {
                return name == only || !m_created.contains(name, Qt::CaseInsensitive);
            });
            names.prepend(only);
        }
    } catch (const EngineError &error) {
        // The names that are known stay: nobody has said that they are gone.
        names = m_names.isEmpty() && !only.isEmpty() ? QStringList(only) : m_names;
        failure = error.message;
    }
    // True if the session lost or replaced its adapter during the wait; the answer then belongs to
    // a former connection.
    const bool isClosed = !adapter || adapter != m_session.adapter();
    if (!isClosed && own == m_lastLoad) // else the next one knows better what the profile shows
        set(names, failure);
}
