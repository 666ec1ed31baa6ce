/*
 * Fills the store with sample connections and folders and shows the page that lists them, alone or
 * under a dialog. showConnections() does this for every source here; showDialog() adds a dialog
 * that works on the page's own folders. The connections are only saved, and one gets an open
 * session without a call to connect it.
 */
#include "shot.h"

#include "ui/module_file.h"

using namespace Qt::StringLiterals;

static QString save(AppContext &program, const char *name, EngineType engine, const char *host,
                    const char *database)
{
    ConnectionSettings settings;
    // The ID is made here and returned, since folders and sessions refer to a connection by it.
    settings.id = generateUuidV4();
    settings.name = QString::fromUtf8(name);
    settings.engine = engine;
    settings.host = QString::fromUtf8(host);
    settings.port = defaultPortForEngine(engine);
    settings.database = QString::fromUtf8(database);
    // No database named means all of them: true for Billing with "", false for Orders with
    // "orders".
    settings.allDatabases = settings.database.isEmpty();
    program.store.connections.addConnection(settings.toMap());
    return settings.id;
}

// Connections in and outside of folders, one of them open.
static void showConnections(ShotStage &stage)
{
    AppContext &program = stage.program;
    stage.view.setSource(moduleFile(u"Shell", u"AppRoot"));
    const QString orders
        = save(program, "Orders", EngineType::PostgreSql, "db1.internal", "orders");
    const QString billing = save(program, "Billing", EngineType::MariaDb, "10.2.0.14", "");
    // A long name with markup in it, to be seen as plain text in the list.
    save(program, "Analytics warehouse of the European region <b>", EngineType::Redshift,
         "warehouse.eu-central-1.example.com", "dev");
    save(program, "Legacy ERP", EngineType::Oracle, "erp.local", "orcl");
    save(program, "Field notes", EngineType::Sqlite, "", "/home/ada/Documents/notes.db");
    save(program, "Staging", EngineType::MySql, "staging.example.com", "");

    FoldersNotifier &folders = program.store.folders;
    // Folders take IDs of saved connections, so they come after the calls of save(). Production
    // starts with Orders and then gets Billing; Archive stays empty.
    const QString production = folders.addFolderWith(u"Production"_s, u"connection"_s, orders).id;
    folders.moveProfile(u"connection"_s, billing, production);
    folders.addFolder(u"Archive"_s, u"connection"_s);
    // Flips the folder's state, so a second call would undo it.
    program.connectionsPage.folders()->toggle(production);
    // The result of find() is used unchecked; it holds because Orders was saved above.
    program.sessions.sessions.openSession(program.store.connections.find(orders)->map(), false);
}

static const ShotSource page("connections", [](ShotStage &stage) { showConnections(stage); });

static void showDialog(ShotStage &stage, const char *name, QVariantMap properties)
{
    showConnections(stage);
    // Passed as a plain QObject pointer, the form in which QML takes objects from a map. An entry
    // "folders" given by the caller would be replaced.
    properties.insert(u"folders"_s,
                      QVariant::fromValue<QObject *>(stage.program.connectionsPage.folders()));
    stage.holders.dialogs.show(moduleFile(u"Ui", QString::fromLatin1(name)), properties);
}

static const ShotSource moveToFolder("connections-move", [](ShotStage &stage) {
    // The ID "1" belongs to none of the connections, whose IDs are generated.
    showDialog(stage, "MoveToFolderDialog",
               {{u"title"_s, u"Move Connection to Folder"_s}, {u"profileId"_s, u"1"_s}});
});

static const ShotSource newFolder("connections-folder", [](ShotStage &stage) {
    showDialog(stage, "FolderNameDialog", {{u"hint"_s, u"e.g. Staging Databases"_s}});
});

static const ShotSource deleteFolder("connections-delete-folder", [](ShotStage &stage) {
    showDialog(stage, "DeleteFolderDialog",
               {{u"folderName"_s, u"Production"_s},
                {u"profileIds"_s, QStringList{u"1"_s, u"2"_s}},
                {u"countEnding"_s, u" database connection profiles."_s},
                {u"instruction"_s,
                 u"Choose how you want to proceed with the connection profiles "
                 "inside this folder:"_s}});
});

static const ShotSource switcher("quick-switcher", [](ShotStage &stage) {
    showConnections(stage);
    stage.holders.dialogs.show(moduleFile(u"Shell", u"QuickSwitcher"));
});
