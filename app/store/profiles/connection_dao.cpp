/*
 * Translates connection profiles between JSON and connections_table. What lists and sync need
 * stands in columns of its own, and the rest of the profile is encrypted as one JSON object.
 * Inserting and updating split a profile in the same way, and reading puts it together again by
 * the position of the columns. A deleted connection keeps its row with a mark, which updates then
 * pass over.
 */
#include "store/file/local_store.h"
#include "store/file/record_maps.h"
#include "store/file/row_reading.h"
#include "store/profiles/profile_repositories.h"
#include "store/vault/encrypted_columns.h"
#include "store/vault/encryption_service.h"

using namespace Qt::StringLiterals;

static constexpr quint32 standardColor = 0xFF2196F3;

// A missing color gives the standard one. The cast keeps the low 32 bits, so a color saved as a
// signed number gets its unsigned form: -14575885 is stored as 4280391411, which is 0xFF2196F3.
static qint64 colorValue(const QJsonObject &profile)
{
    return quint32(profile.value("color"_L1).toInteger(standardColor));
}

// All keys without a column of their own end up here, unknown ones included, and so are encrypted.
// A key that gets a column has to be added to this list, or its value would be stored twice, once
// of them within the details.
static QJsonObject details(const QJsonObject &profile)
{
    return without(profile,
                   {"id"_L1, "name"_L1, "type"_L1, "color"_L1, "active"_L1, "folder_id"_L1,
                    "updated_at"_L1, "sync_dirty"_L1, "sync_deleted"_L1,
                    "sync_last_local_change_at"_L1, "sync_last_cloud_updated_at"_L1});
}

// readProfile() takes the columns by number, so their order here must match it.
static constexpr char selectProfiles[]
    = "SELECT id, name, type, color_value, is_active, folder_id, updated_at, encrypted_details,"
      " sync_dirty, sync_deleted, sync_last_local_change_at, sync_last_cloud_updated_at,"
      " rowid FROM connections_table";

static ConnectionProfile readProfile(const SqliteStatement &row,
                                     const EncryptionService &encryption)
{
    ConnectionProfile profile;
    profile.id = row.text(0);
    profile.name = row.text(1);
    profile.type = row.text(2);
    profile.color = quint32(row.integer(3));
    profile.active = row.integer(4) == 1;
    profile.folderId = row.text(5);
    profile.updatedAt = row.text(6);
    // Column 8 is sync_dirty, the first of the four sync columns.
    profile.sync = readSyncColumns(row, 8);
    // A row marked as deleted may have no details left, and then nothing is decrypted. For a row
    // still in use even empty details go to decryption.
    if (!profile.sync.deleted || !row.bytes(7).isEmpty())
        profile.details = RecordDetails(encryption.decryptObject(row.bytes(7)));
    return profile;
}

ConnectionDao::ConnectionDao(LocalStore &store, EncryptionService &encryption)
    : m_store(store)
    , m_encryption(encryption)
    , m_all(store, encryption, {selectProfiles, "Error decrypting connection", readProfile})
{ }

// Replaces a row with the same id, also one marked as deleted. The answer is the row number that
// SQLite gave, not the id of the profile.
qint64 ConnectionDao::insertConnection(const QJsonObject &profile)
{
    const SyncColumns sync = syncColumnsForInsert(profile);
    SqliteDatabase &database = m_store.database();
    database.run("INSERT OR REPLACE INTO connections_table (id, name, type, color_value, is_active,"
                 " folder_id, encrypted_details, updated_at, sync_dirty, sync_deleted,"
                 " sync_last_local_change_at, sync_last_cloud_updated_at)"
                 " VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
                 idOrNew(profile), requiredText(profile, "name"_L1),
                 requiredText(profile, "type"_L1), colorValue(profile),
                 profile.value("active"_L1).toBool(), optionalText(profile, "folder_id"_L1),
                 m_encryption.encrypt(toJson(details(profile))),
                 optionalText(profile, "updated_at"_L1, nowText()), sync.dirty, sync.deleted,
                 sync.lastLocalChangeAt, sync.lastCloudUpdatedAt);
    return database.lastInsertId();
}

// Answers 0 when the id is unknown or its row is marked as deleted. A null cloudTime stands for a
// change made here, which takes the present time; otherwise the row takes the time of the cloud.
// An id within the profile is ignored.
int ConnectionDao::updateConnection(const QString &id, const QJsonObject &profile,
                                    const QString &cloudTime)
{
    const SyncColumns sync = syncColumnsForUpdate(profile, cloudTime);
    return m_store.database().run(
        "UPDATE connections_table SET name = ?, type = ?, color_value = ?, is_active = ?,"
        " folder_id = ?, encrypted_details = ?, updated_at = ?, sync_dirty = ?, sync_deleted = ?,"
        " sync_last_local_change_at = ?, sync_last_cloud_updated_at = ?"
        " WHERE id = ? AND sync_deleted = 0",
        requiredText(profile, "name"_L1), requiredText(profile, "type"_L1), colorValue(profile),
        profile.value("active"_L1).toBool(), optionalText(profile, "folder_id"_L1),
        m_encryption.encrypt(toJson(details(profile))), cloudTime.isNull() ? nowText() : cloudTime,
        sync.dirty, sync.deleted, sync.lastLocalChangeAt, sync.lastCloudUpdatedAt, id);
}

int ConnectionDao::softDelete(const QString &id)
{
    // The tabs are deleted for good, the connection is only marked. In one transaction, so that a
    // failure cannot take the tabs of a connection that stays.
    return m_store.transaction([this, &id] {
        SqliteDatabase &database = m_store.database();
        database.run("DELETE FROM query_tabs_table WHERE connection_id = ?", id);
        return markDeleted(database, "connections_table", id);
    });
}

FoundRow<ConnectionProfile> ConnectionDao::loadById(const QString &id)
{
    m_encryption.requireKey();
    // Rows marked as deleted are found too, so the caller has to look at sync.deleted.
    SqliteStatement row = m_store.database().prepare(QByteArray(selectProfiles) + " WHERE id = ?");
    row.bind(id);
    return readOneRow<ConnectionProfile>(
        row, "Error decrypting connection " + id.toUtf8(),
        [this](const SqliteStatement &row) { return readProfile(row, m_encryption); });
}
