#include "store/file/local_store.h"
#include "store/file/record_maps.h"
#include "store/file/row_reading.h"
#include "store/profiles/profile_repositories.h"
#include "store/vault/encrypted_columns.h"

using namespace Qt::StringLiterals;

FolderDao::FolderDao(LocalStore &store)
    : m_store(store)
{ }

qint64 FolderDao::insertFolder(const QJsonObject &folder)
{
    const SyncColumns sync = syncColumnsForInsert(folder);
    SqliteDatabase &database = m_store.database();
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
    return m_store.transaction([this, &id] {
        SqliteDatabase &database = m_store.database();
        for (const char *table :
             {"connections_table", "ssh_clients_table", "storage_hosts_table"}) {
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
    return readRows<FolderRecord>(
        rows, "Error reading folder", [](const SqliteStatement &row) -> FolderRecord {
            return {row.text(0), row.text(1), row.text(2), row.text(3), readSyncColumns(row, 4)};
        });
}

static QByteArray tableOf(const QString &type)
{
    if (type == "ssh"_L1)
        return "ssh_clients_table";
    return type == "storage"_L1 ? "storage_hosts_table" : "connections_table";
}

int FolderDao::moveProfile(const QString &type, const QString &profileId, const QString &folderId)
{
    return m_store.database().run("UPDATE " + tableOf(type)
                                      + " SET folder_id = ?1, updated_at = ?2, sync_dirty = 1,"
                                        " sync_last_local_change_at = ?2"
                                        " WHERE id = ?3 AND sync_deleted = 0",
                                  folderId.isEmpty() ? QString() : folderId, nowText(), profileId);
}

FolderDao::Content FolderDao::content(const QString &id)
{
    Content content;
    SqliteDatabase &database = m_store.database();
    SqliteStatement folder = database.prepare("SELECT type FROM folders_table WHERE id = ?");
    folder.bind(id);
    if (folder.next())
        content.type = folder.text(0);
    SqliteStatement profiles = database.prepare("SELECT id FROM " + tableOf(content.type)
                                                + " WHERE folder_id = ? AND sync_deleted = 0");
    profiles.bind(id);
    while (profiles.next())
        content.profileIds.append(profiles.text(0));
    return content;
}

ProfileRepositories::ProfileRepositories(LocalStore &store, EncryptionService &encryption,
                                         PreferencesStore *preferences)
    : connections(store, encryption)
    , sshClients(store, encryption)
    , sshKeys(store, encryption)
    , storageHosts(store, encryption)
    , folders(store)
    , knownHosts(store, encryption, preferences)
{ }

bool ProfileRepositories::readSomeAhead(ProfileLists list)
{
    return (list == ProfileList::Connections && connections.readSomeAhead())
        || (list == ProfileList::SshClients && sshClients.readSomeAhead())
        || (list == ProfileList::SshKeys && sshKeys.readSomeAhead())
        || (list == ProfileList::StorageHosts && storageHosts.readSomeAhead());
}
