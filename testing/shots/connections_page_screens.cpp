#include "shot.h"

#include "connections/connections_page_state.h"
#include "sessions/session_holders.h"
#include "shell/home_sections.h"
#include "shell/quick_switcher_state.h"
#include "ssh/ssh_holders.h"
#include "store/store_holders.h"
#include "testing/memory_secret_store.h"
#include "testing/standins.h"
#include "ui/module_file.h"

#include <QTemporaryDir>

using namespace Qt::StringLiterals;

// What the home screen shows of saved connections, with a store to fill.
struct HomeStage
{
    explicit HomeStage(UiHolders &ui)
        : ssh(store, ui)
        , sessions(ui, store, ssh.tunnels)
        , quickSwitcher(store.connections, sessions.sessions, ui.pageRegistry)
    { }

    void giveTo(QJSEngine *engine)
    {
        store.giveTo(engine);
        sessions.giveTo(engine);
        setEngineObject(engine, &connectionsPage);
        setEngineObject(engine, &quickSwitcher);
    }

    QTemporaryDir folder;
    StandInPreferences preferences;
    MemorySecretStore secrets;
    StoreHolders store{folder.path(), &secrets, preferences};
    SshHolders ssh;
    SessionHolders sessions;
    ConnectionsPageState connectionsPage{store.connections, store.folders, sessions.sessions};
    QuickSwitcherState quickSwitcher;
};

static QString save(HomeStage &home, const char *name, EngineType engine, const char *host,
                    const char *database)
{
    ConnectionSettings settings;
    settings.id = generateUuidV4();
    settings.name = QString::fromUtf8(name);
    settings.engine = engine;
    settings.host = QString::fromUtf8(host);
    settings.port = defaultPortForEngine(engine);
    settings.database = QString::fromUtf8(database);
    settings.allDatabases = settings.database.isEmpty();
    home.store.connections.addConnection(settings.toMap());
    return settings.id;
}

// Connections in and outside of folders, one of them open.
static HomeStage &showConnections(ShotStage &stage)
{
    HomeStage &home = stage.keep(std::make_shared<HomeStage>(stage.holders));
    home.giveTo(stage.view.engine());
    home.store.status.retry();
    while (!home.store.status.isOpen())
        stage.wait(20);
    stage.view.setSource(moduleFile(u"Shell", u"AppRoot"));
    const QString orders = save(home, "Orders", EngineType::PostgreSql, "db1.internal", "orders");
    const QString billing = save(home, "Billing", EngineType::MariaDb, "10.2.0.14", "");
    save(home, "Analytics warehouse of the European region <b>", EngineType::Redshift,
         "warehouse.eu-central-1.example.com", "dev");
    save(home, "Legacy ERP", EngineType::Oracle, "erp.local", "orcl");
    save(home, "Field notes", EngineType::Sqlite, "", "/home/ada/Documents/notes.db");
    save(home, "Staging", EngineType::MySql, "staging.example.com", "");

    FoldersNotifier &folders = home.store.folders;
    const QString production = folders.addFolderWith(u"Production"_s, u"connection"_s, orders).id;
    folders.moveProfile(u"connection"_s, billing, production);
    folders.addFolder(u"Archive"_s, u"connection"_s);
    home.connectionsPage.folders()->toggle(production);
    home.sessions.sessions.openSession(home.store.connections.find(orders)->map(), false);
    return home;
}

static const ShotSource page("connections", [](ShotStage &stage) { showConnections(stage); });

static void showDialog(ShotStage &stage, const char *name, QVariantMap properties)
{
    HomeStage &home = showConnections(stage);
    properties.insert(u"folders"_s, QVariant::fromValue<QObject *>(home.connectionsPage.folders()));
    stage.holders.dialogs.show(moduleFile(u"Ui", QString::fromLatin1(name)), properties);
}

static const ShotSource moveToFolder("connections-move", [](ShotStage &stage) {
    showDialog(stage, "MoveToFolderDialog",
               {{u"title"_s, u"Move Connection to Folder"_s}, {u"profileId"_s, u"1"_s}});
});

static const ShotSource newFolder("connections-folder", [](ShotStage &stage) {
    showDialog(stage, "FolderNameDialog", {{u"hint"_s, u"e.g. Staging Databases"_s}});
});

static const ShotSource deleteFolder("connections-delete-folder", [](ShotStage &stage) {
    showDialog(stage, "DeleteFolderDialog",
               {{u"folderName"_s, u"Production"_s},
                {u"profileCount"_s, 2},
                {u"countEnding"_s, u" database connection profiles."_s},
                {u"instruction"_s,
                 u"Choose how you want to proceed with the connection profiles "
                 "inside this folder:"_s}});
});

static const ShotSource switcher("quick-switcher", [](ShotStage &stage) {
    showConnections(stage);
    stage.holders.dialogs.show(moduleFile(u"Shell", u"QuickSwitcher"));
});
