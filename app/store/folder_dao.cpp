/*
 * Reads and writes the folders table and builds the set of profile repositories. Writes take their
 * sync columns from syncColumnsForInsert() or syncColumnsForUpdate(), so that user and cloud
 * changes are marked differently. Reading and renaming pass over rows whose sync_deleted is set.
 */
#include "store/encrypted_columns.h"
#include "store/local_store.h"
#include "store/profile_repositories.h"
#include "store/record_maps.h"
#include "store/row_reading.h"

using namespace Qt::StringLiterals;

FolderDao::FolderDao(LocalStore &store)
    : m_store(store)
{ }

qint64 FolderDao::insertFolder(const QJsonObject &folder)
{
    const SyncColumns sync = syncColumnsForInsert(folder);
    SqliteDatabase &database = m_store.database();
    // An insert that collides with a stored row replaces it as a whole, so what the map lacks gets
    // the default from here and not the old row's value.
    database.run("INSERT OR REPLACE INTO folders_table (id, name, type, updated_at, sync_dirty,"
                 " sync_deleted, sync_last_local_change_at, sync_last_cloud_updated_at)"
                 " VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
                 idOrNew(folder), requiredText(folder, "name"_L1),
                 optionalText(folder, "type"_L1, u"connection"_s),
                 optionalText(folder, "updated_at"_L1, nowText()), sync.dirty, sync.deleted,
                 sync.lastLocalChangeAt, sync.lastCloudUpdatedAt);
    return database.lastInsertId();
}

int FolderDao::renameFolder(const QString &id, const QString &name, const QString &cloudTime)
{
    // With an empty map the cloud time alone decides: given one, the row is clean and bears that
    // time; without, it is dirty and changed now.
    const SyncColumns sync = syncColumnsForUpdate({}, cloudTime);
    return m_store.database().run(
        "UPDATE folders_table SET name = ?, updated_at = ?, sync_dirty = ?,"
        " sync_last_local_change_at = ?, sync_last_cloud_updated_at = ?"
        " WHERE id = ? AND sync_deleted = 0",
        name, cloudTime.isNull() ? nowText() : cloudTime, sync.dirty, sync.lastLocalChangeAt,
        sync.lastCloudUpdatedAt, id);
}

int FolderDao::deleteFolderRecord(const QString &id)
{
    // Both steps share a transaction, so a failure cannot leave profiles without their folder
    // while the folder is still there.
    return m_store.transaction([this, &id] {
        SqliteDatabase &database = m_store.database();
        for (const char *table :
             {"connections_table", "ssh_clients_table", "storage_hosts_table"}) {
            // A table name cannot be bound as a parameter, so it is joined in, from the fixed list
            // above. ?1 stands twice, which gives updated_at and the change time the same text;
            // each table gets its own.
            database.run(QByteArray("UPDATE ") + table
                             + " SET folder_id = NULL, updated_at = ?1, sync_dirty = 1,"
                               " sync_last_local_change_at = ?1 WHERE folder_id = ?2",
                         nowText(), id);
        }
        return markDeleted(database, "folders_table", id);
    });
}

LoadedRows<FolderRecord> FolderDao::loadAll()
{
    SqliteStatement rows = m_store.database().prepare(
        "SELECT id, name, type, updated_at, sync_dirty, sync_deleted, sync_last_local_change_at,"
        " sync_last_cloud_updated_at FROM folders_table WHERE sync_deleted = 0");
    // Columns are read by position: the four sync columns start at 4, so the order in the SELECT
    // must match.
    return readRows<FolderRecord>(
        rows, "Error reading folder", [](const SqliteStatement &row) -> FolderRecord {
            return {row.text(0), row.text(1), row.text(2), row.text(3), readSyncColumns(row, 4)};
        });
}

// The folders get no encryption service, as FolderDao writes their columns as they come.
ProfileRepositories::ProfileRepositories(LocalStore &store, EncryptionService &encryption,
                                         PreferencesStore *preferences)
    : connections(store, encryption)
    , sshClients(store, encryption)
    , sshKeys(store, encryption)
    , storageHosts(store, encryption)
    , folders(store)
    , knownHosts(store, encryption, preferences)
{ }
