#include "store/profiles/clear_saved_data.h"

#include "store/file/local_store.h"
#include "store/profiles/linked_profiles.h"
#include "store/profiles/profile_repositories.h"
#include "store/vault/encrypted_columns.h"

static QStringList readTexts(SqliteDatabase &database, const QByteArray &sql)
{
    QStringList texts;
    SqliteStatement select = database.prepare(sql);
    while (select.next())
        texts.append(select.text(0));
    return texts;
}

static void clearProfiles(SqliteDatabase &database, std::initializer_list<const char *> tables,
                          const char *folderType, bool markForSync)
{
    for (const char *table : tables) {
        if (markForSync)
            markAllDeleted(database, table);
        else
            database.run(QByteArray("DELETE FROM ") + table);
    }
    if (markForSync)
        markFoldersDeleted(database, folderType);
    else
        database.run("DELETE FROM folders_table WHERE type = ?", QString::fromLatin1(folderType));
}

QStringList clearSavedData(LocalStore &store, ProfileRepositories &repositories, SavedKinds kinds,
                           bool markForSync)
{
    return store.transaction([&]() -> QStringList {
        SqliteDatabase &database = store.database();
        QStringList savedQueries;
        if (kinds.testFlag(SavedKind::Connections)) {
            clearProfiles(database, {"connections_table"}, "connection", markForSync);
            database.run("DELETE FROM query_tabs_table");
        }
        if (kinds.testFlag(SavedKind::StorageHosts))
            clearProfiles(database, {"storage_hosts_table"}, "storage", markForSync);
        if (kinds.testFlag(SavedKind::SshClients)) {
            // What is still there may take its route from a client.
            for (const QString &id :
                 readTexts(database, "SELECT id FROM ssh_clients_table WHERE sync_deleted = 0"))
                unlinkSshClient(repositories, id);
            clearProfiles(database, {"ssh_clients_table", "ssh_keys_table"}, "ssh", markForSync);
        }
        if (kinds.testFlag(SavedKind::QueryHistory))
            database.run("DELETE FROM query_history WHERE bookmarked IS NOT 1");
        if (kinds.testFlag(SavedKind::SavedQueries)) {
            savedQueries
                = readTexts(database, "SELECT uuid FROM query_history WHERE bookmarked = 1");
            database.run("DELETE FROM query_history WHERE bookmarked = 1");
        }
        if (kinds.testFlag(SavedKind::KnownHosts))
            database.run("DELETE FROM known_hosts_table");
        return savedQueries;
    });
}
