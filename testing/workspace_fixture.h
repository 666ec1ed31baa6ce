#pragma once

#include "editor/query_editors.h"
#include "sessions/session_holders.h"
#include "ssh/ssh_holders.h"
#include "store/store_holders.h"
#include "testing/awaited.h"
#include "testing/memory_secret_store.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

#include <QTemporaryDir>

// The workspace of the program on a store of its own: profiles are saved and opened for real.
struct WorkspaceFixture
{
    WorkspaceFixture(UiHolders &ui, PreferencesStore &preferences)
        : store(folder.path(), &secrets, preferences)
        , ssh(store, ui)
        , sessions(ui, store, ssh.tunnels)
        , editors(sessions.parts,
                  {store.store, ui.settings, ui.snackBar, ui.dialogs, ui.closingSteps})
    {
        awaited(store.vault.refresh());
        ui.pageRegistry.add(QStringLiteral("workspace.editor"),
                            moduleFile(u"Editor", u"QueryEditor"));
        ui.pageRegistry.add(QStringLiteral("workspace.results"),
                            moduleFile(u"Grid", u"QueryResultsPanel"));
    }

    void giveTo(QJSEngine *engine)
    {
        store.giveTo(engine);
        ssh.giveTo(engine);
        sessions.giveTo(engine);
        setEngineObject(engine, &editors);
    }

    // Saves the profile and opens its tab, connected or failed.
    DatabaseSession *open(const ConnectionSettings &profile)
    {
        const ConnectionSettings saved = store.connections.saveConnection({profile}).connection;
        sessions.sessions.setActiveSessionIndex(
            sessions.sessions.openSession(saved.toMap(), false));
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
    QueryEditors editors;
};
