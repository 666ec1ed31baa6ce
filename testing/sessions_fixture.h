/*
 * Opens real sessions for tests and screens: a profile is saved first, and what comes back from
 * saving is opened as the active session and connected.
 */
#pragma once

#include "sessions/session_holders.h"
#include "testing/ssh_fixture.h"

#include <QFile>

// Saves the profile and opens its tab, connected or failed.
inline DatabaseSession *openSession(StoreHolders &store, SessionHolders &holders,
                                    const ConnectionSettings &profile)
{
    const ConnectionSettings saved = store.connections.saveConnection({profile}).connection;
    WorkspaceSessionsNotifier &sessions = holders.sessions;
    // The new tab must be active before the next line, which asks for the active database.
    sessions.setActiveSessionIndex(sessions.openSession(saved.toMap(), false));
    DatabaseSession *session = sessions.activeDatabase();
    // Waits for the attempt to end. Its result is not looked at, so callers get the session after
    // a failure too.
    awaited(session->connectToDatabase());
    return session;
}

// A database file with nothing in it yet.
inline ConnectionSettings newDatabaseFile(const QTemporaryDir &folder, const QString &name)
{
    ConnectionSettings profile;
    profile.name = name;
    profile.engine = EngineType::Sqlite;
    profile.database = folder.filePath(name + QLatin1String(".db"));
    // WriteOnly makes the file or empties one of that name. SQLite takes a file of zero bytes as a
    // database without tables.
    QFile file(profile.database);
    if (!file.open(QFile::WriteOnly))
        qFatal("%s cannot be made", qPrintable(profile.database));
    return profile;
}

// The open sessions of the program: profiles are saved and opened for real.
struct SessionsFixture : SshFixture
{
    void giveTo(QJSEngine *engine)
    {
        SshFixture::giveTo(engine);
        sessions.giveTo(engine);
    }

    ConnectionSettings save(const ConnectionSettings &profile)
    {
        return store.connections.saveConnection({profile}).connection;
    }

    DatabaseSession *open(const ConnectionSettings &profile)
    {
        return openSession(store, sessions, profile);
    }

    ConnectionSettings sqliteProfile(const QString &name) const
    {
        return newDatabaseFile(folder, name);
    }

    // Built from the base's members, so it is made after them and destroyed before them.
    SessionHolders sessions{ui, store, ssh};
};
