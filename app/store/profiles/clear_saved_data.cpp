/*
 * Deletes the chosen kinds of saved data in one transaction, each kind on its own flag. Profiles
 * and their folders are either marked as deleted or removed, depending on markForSync, while tabs,
 * history and known hosts are removed in both cases.
 */
#include "store/profiles/clear_saved_data.h"

#include "store/file/local_store.h"
#include "store/profiles/linked_profiles.h"
#include "store/profiles/profile_repositories.h"
#include "store/vault/encrypted_columns.h"

// Clients already marked as deleted are left out. The ids are gathered in full before unlinking
// begins to change rows.
static QStringList sshClientIds(SqliteDatabase &database)
{
    QStringList ids;
    SqliteStatement select
        = database.prepare("SELECT id FROM ssh_clients_table WHERE sync_deleted = 0");
    while (select.next())
        ids.append(select.text(0));
    return ids;
}

// What is still there may take its route from a client. While the device key is missing the links
// stay: they have a copy of the route, and whoever follows one finds the client gone.
static void unlinkAllSshClients(SqliteDatabase &database, ProfileRepositories &repositories)
{
    try {
        unlinkSshClients(repositories, sshClientIds(database));
    } catch (const VaultLockedException &) {
        // Only the locked vault is passed over. Other errors leave the function and reach the
        // transaction.
        return;
    }
}

// SQL cannot bind the name of a table, so it is joined into the statement and has to be a literal
// from this code. Folders of all kinds share one table, so only those of folderType are touched.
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

void clearSavedData(LocalStore &store, ProfileRepositories &repositories, SavedKinds kinds,
                    bool markForSync)
{
    store.transaction([&] {
        SqliteDatabase &database = store.database();
        if (kinds.testFlag(SavedKind::Connections)) {
            clearProfiles(database, {"connections_table"}, "connection", markForSync);
            // Tabs go even when their connections are only marked.
            database.run("DELETE FROM query_tabs_table");
        }
        if (kinds.testFlag(SavedKind::StorageHosts))
            clearProfiles(database, {"storage_hosts_table"}, "storage", markForSync);
        if (kinds.testFlag(SavedKind::SshClients)) {
            // Has to come before the clients are cleared: afterwards sshClientIds() would find
            // none, and the links would stay.
            unlinkAllSshClients(database, repositories);
            clearProfiles(database, {"ssh_clients_table", "ssh_keys_table"}, "ssh", markForSync);
        }
        // IS NOT also matches NULL, which a comparison with <> would leave behind. Together with
        // the next kind it covers each row exactly once.
        if (kinds.testFlag(SavedKind::QueryHistory))
            database.run("DELETE FROM query_history WHERE bookmarked IS NOT 1");
        if (kinds.testFlag(SavedKind::SavedQueries))
            database.run("DELETE FROM query_history WHERE bookmarked = 1");
        if (kinds.testFlag(SavedKind::KnownHosts))
            database.run("DELETE FROM known_hosts_table");
    });
}
