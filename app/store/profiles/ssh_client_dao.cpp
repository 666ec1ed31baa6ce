/*
 * Keeps SSH client profiles as rows of ssh_clients_table. Five values have plain columns of their
 * own, and the rest of the profile map is stored as one encrypted JSON object. Writing splits the
 * map with details(), and readProfile puts the two halves together again for both the full load
 * and loadById. Deleting goes through markDeleted, and updates skip rows that carry the deleted
 * mark.
 */
#include "store/file/local_store.h"
#include "store/file/record_maps.h"
#include "store/file/row_reading.h"
#include "store/profiles/profile_repositories.h"
#include "store/vault/encrypted_columns.h"
#include "store/vault/encryption_service.h"

using namespace Qt::StringLiterals;

// Whatever key is not removed here ends up in the encrypted JSON, so a key that gets its own plain
// column must be added to this list too.
static QJsonObject details(const QJsonObject &profile)
{
    return without(profile, {"id"_L1, "name"_L1, "created_at"_L1, "folder_id"_L1, "updated_at"_L1});
}

// readProfile takes the columns by position: 5 is the encrypted part and the sync columns begin at
// 6. A column added in the middle shifts those numbers. There is no WHERE, so loadById can append
// its own, and rows marked deleted are not filtered out by this text.
static constexpr char selectProfiles[]
    = "SELECT id, name, created_at, folder_id, updated_at, encrypted_details, sync_dirty,"
      " sync_deleted, sync_last_local_change_at, sync_last_cloud_updated_at, rowid"
      " FROM ssh_clients_table";

static SshClientProfile readProfile(const SqliteStatement &row, const EncryptionService &encryption)
{
    SshClientProfile profile;
    profile.id = row.text(0);
    profile.name = row.text(1);
    profile.createdAt = row.text(2);
    profile.folderId = row.text(3);
    profile.updatedAt = row.text(4);
    profile.sync = readSyncColumns(row, 6);
    // A deleted row may have lost its encrypted part, and it then loads with empty details. A live
    // row with an empty part still goes to decryption, so the lack is not passed over silently.
    if (!profile.sync.deleted || !row.bytes(5).isEmpty())
        profile.details = RecordDetails(encryption.decryptObject(row.bytes(5)));
    return profile;
}

SshClientDao::SshClientDao(LocalStore &store, EncryptionService &encryption)
    : m_store(store)
    , m_encryption(encryption)
    , m_all(store, encryption, {selectProfiles, "Error decrypting SSH Client", readProfile})
{ }

// With OR REPLACE, a row that conflicts on a unique key is removed and written anew, not merged:
// what the map lacks falls back to the defaults given here. Returns the rowid of the new row.
qint64 SshClientDao::insertClient(const QJsonObject &profile)
{
    const SyncColumns sync = syncColumnsForInsert(profile);
    SqliteDatabase &database = m_store.database();
    database.run("INSERT OR REPLACE INTO ssh_clients_table (id, name, encrypted_details, folder_id,"
                 " created_at, updated_at, sync_dirty, sync_deleted, sync_last_local_change_at,"
                 " sync_last_cloud_updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
                 idOrNew(profile), requiredText(profile, "name"_L1),
                 m_encryption.encrypt(toJson(details(profile))),
                 optionalText(profile, "folder_id"_L1),
                 optionalText(profile, "created_at"_L1, localNowText()),
                 optionalText(profile, "updated_at"_L1, nowText()), sync.dirty, sync.deleted,
                 sync.lastLocalChangeAt, sync.lastCloudUpdatedAt);
    return database.lastInsertId();
}

// A null cloudTime means a local change, which is stamped with the present time; otherwise the
// cloud's own time is stored. created_at is left as it was. A missing or deleted id matches no
// row, and callers take the resulting 0 as gone.
int SshClientDao::updateClient(const QString &id, const QJsonObject &profile,
                               const QString &cloudTime)
{
    const SyncColumns sync = syncColumnsForUpdate(profile, cloudTime);
    return m_store.database().run(
        "UPDATE ssh_clients_table SET name = ?, folder_id = ?, encrypted_details = ?,"
        " updated_at = ?, sync_dirty = ?, sync_deleted = ?, sync_last_local_change_at = ?,"
        " sync_last_cloud_updated_at = ? WHERE id = ? AND sync_deleted = 0",
        requiredText(profile, "name"_L1), optionalText(profile, "folder_id"_L1),
        m_encryption.encrypt(toJson(details(profile))), cloudTime.isNull() ? nowText() : cloudTime,
        sync.dirty, sync.deleted, sync.lastLocalChangeAt, sync.lastCloudUpdatedAt, id);
}

int SshClientDao::softDelete(const QString &id)
{
    return markDeleted(m_store.database(), "ssh_clients_table", id);
}

// Finds rows marked deleted as well, so callers must look at sync.deleted themselves. The key is
// required before the query is even prepared.
FoundRow<SshClientProfile> SshClientDao::loadById(const QString &id)
{
    m_encryption.requireKey();
    SqliteStatement row = m_store.database().prepare(QByteArray(selectProfiles) + " WHERE id = ?");
    row.bind(id);
    return readOneRow<SshClientProfile>(
        row, "Error decrypting SSH client " + id.toUtf8(),
        [this](const SqliteStatement &row) { return readProfile(row, m_encryption); });
}
