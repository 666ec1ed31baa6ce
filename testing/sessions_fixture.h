#pragma once

#include "sessions/session_holders.h"
#include "ssh/ssh_holders.h"
#include "store/store_holders.h"
#include "testing/awaited.h"
#include "testing/memory_secret_store.h"
#include "ui/ui_holders.h"

#include <QTemporaryDir>

// The open sessions of the program on a store of their own: profiles are saved and opened for real.
struct SessionsFixture
{
    SessionsFixture(UiHolders &ui, PreferencesStore &preferences)
        : store(folder.path(), &secrets, preferences)
        , ssh(store, ui)
        , sessions(ui, store, ssh.tunnels)
    {
        awaited(store.vault.refresh());
    }

    void giveTo(QJSEngine *engine)
    {
        store.giveTo(engine);
        ssh.giveTo(engine);
        sessions.giveTo(engine);
    }

    ConnectionSettings save(const ConnectionSettings &profile)
    {
        return store.connections.saveConnection({profile}).connection;
    }

    // Saves the profile and opens its tab, connected or failed.
    DatabaseSession *open(const ConnectionSettings &profile)
    {
        sessions.sessions.setActiveSessionIndex(
            sessions.sessions.openSession(save(profile).toMap(), false));
        DatabaseSession *session = sessions.sessions.activeDatabase();
        awaited(session->connectToDatabase());
        return session;
    }

    // A file with nothing in it yet.
    ConnectionSettings sqliteProfile(const QString &name) const
    {
        ConnectionSettings profile;
        profile.name = name;
        profile.engine = EngineType::Sqlite;
        profile.database = folder.filePath(name + QLatin1String(".db"));
        QFile file(profile.database);
        if (!file.open(QFile::WriteOnly))
            qFatal("%s cannot be made", qPrintable(profile.database));
        return profile;
    }

    QTemporaryDir folder;
    MemorySecretStore secrets;
    StoreHolders store;
    SshHolders ssh;
    SessionHolders sessions;
};
