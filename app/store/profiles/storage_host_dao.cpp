/*
 * Keeps file stores as rows of storage_hosts_table, with all their fields encrypted as one JSON
 * object and the name, protocol, folder and times in plain columns. Writing takes the map that
 * StorageHost::storedForm makes. Reading decrypts the fields and turns each value into text, since
 * StorageHost holds nothing but texts there.
 */
#include "store/file/local_store.h"
#include "store/file/record_maps.h"
#include "store/file/row_reading.h"
#include "store/profiles/profile_repositories.h"
#include "store/vault/encrypted_columns.h"
#include "store/vault/encryption_service.h"

#include <QJsonArray>
#include <QJsonDocument>

using namespace Qt::StringLiterals;

static QByteArray encryptedFields(const QJsonObject &host, const EncryptionService &encryption)
{
    const QJsonValue fields = host.value("fields"_L1);
    // Fields that are missing or not an object are an error and not an empty set. It is thrown
    // while the arguments are being built, before the statement runs, so a stored row keeps its
    // old fields.
    if (!fields.isObject())
        throwWrongType("fields"_L1);
    return encryption.encrypt(toJson(fields.toObject()));
}

// Earlier versions stored some fields as numbers or truth values.
static QString fieldText(const QJsonValue &value)
{
    // Null becomes an empty text that is not null itself. Lists and objects are kept as JSON text;
    // the default case covers texts, numbers and truth values, so 22 becomes "22" and true becomes
    // "true".
    switch (value.type()) {
    case QJsonValue::Null:
    case QJsonValue::Undefined:
        return u""_s;
    case QJsonValue::Array:
        return QString::fromUtf8(QJsonDocument(value.toArray()).toJson(QJsonDocument::Compact));
    case QJsonValue::Object:
        return QString::fromUtf8(toJson(value.toObject()));
    default:
        return value.toVariant().toString();
    }
}

// A text that does not parse gives the present time, so a loaded host has a valid creation time to
// sort by and counts as just created.
static QDateTime creationTime(const QString &text)
{
    const QDateTime time = QDateTime::fromString(text, Qt::ISODateWithMs);
    return time.isValid() ? time : QDateTime::currentDateTime();
}

// readHost depends on this order: 3 holds the encrypted fields and the sync columns begin at 7.
static constexpr char selectHosts[]
    = "SELECT id, name, protocol, encrypted_fields, folder_id, created_at, updated_at, sync_dirty,"
      " sync_deleted, sync_last_local_change_at, sync_last_cloud_updated_at, rowid"
      " FROM storage_hosts_table";

static StorageHost readHost(const SqliteStatement &row, const EncryptionService &encryption)
{
    StorageHost host;
    host.id = row.text(0);
    host.displayName = row.text(1);
    host.protocol = row.text(2);
    // decryptObject gives the JSON as bytes, which still have to be parsed. Names are taken over
    // as stored, aliases included; choosing among them is left to StorageHost.
    const QJsonObject fields
        = QJsonDocument::fromJson(encryption.decryptObject(row.bytes(3))).object();
    for (auto field = fields.begin(); field != fields.end(); ++field)
        host.fields.insert(field.key(), fieldText(field.value()));
    host.folderId = row.text(4);
    host.createdAt = creationTime(row.text(5));
    host.updatedAt = row.text(6);
    host.sync = readSyncColumns(row, 7);
    return host;
}

StorageHostDao::StorageHostDao(LocalStore &store, EncryptionService &encryption)
    : m_store(store)
    , m_encryption(encryption)
    , m_all(store, encryption, {selectHosts, "Error decrypting Storage Host", readHost})
{ }

// The creation time is looked up as "createdAt", the key that storedForm uses, and not by its
// column name. Without it, or without "updated_at", the present time is stored. A row that
// conflicts on a unique key is replaced whole; the rowid of the new row is returned.
qint64 StorageHostDao::insertHost(const QJsonObject &host)
{
    const SyncColumns sync = syncColumnsForInsert(host);
    SqliteDatabase &database = m_store.database();
    database.run("INSERT OR REPLACE INTO storage_hosts_table (id, name, protocol, folder_id,"
                 " encrypted_fields, created_at, updated_at, sync_dirty, sync_deleted,"
                 " sync_last_local_change_at, sync_last_cloud_updated_at)"
                 " VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
                 idOrNew(host), requiredText(host, "name"_L1), requiredText(host, "protocol"_L1),
                 optionalText(host, "folder_id"_L1), encryptedFields(host, m_encryption),
                 optionalText(host, "createdAt"_L1, localNowText()),
                 optionalText(host, "updated_at"_L1, nowText()), sync.dirty, sync.deleted,
                 sync.lastLocalChangeAt, sync.lastCloudUpdatedAt);
    return database.lastInsertId();
}

// Writes all of the given fields in place of the old ones, with no merging here. created_at is not
// among the columns, so a "createdAt" in the map has no effect. A null cloudTime stands for a
// local change and stores the present time. A missing or deleted row is not matched, which gives
// 0.
int StorageHostDao::updateHost(const QString &id, const QJsonObject &host, const QString &cloudTime)
{
    const SyncColumns sync = syncColumnsForUpdate(host, cloudTime);
    return m_store.database().run(
        "UPDATE storage_hosts_table SET name = ?, protocol = ?, folder_id = ?,"
        " encrypted_fields = ?, updated_at = ?, sync_dirty = ?, sync_deleted = ?,"
        " sync_last_local_change_at = ?, sync_last_cloud_updated_at = ?"
        " WHERE id = ? AND sync_deleted = 0",
        requiredText(host, "name"_L1), requiredText(host, "protocol"_L1),
        optionalText(host, "folder_id"_L1), encryptedFields(host, m_encryption),
        cloudTime.isNull() ? nowText() : cloudTime, sync.dirty, sync.deleted,
        sync.lastLocalChangeAt, sync.lastCloudUpdatedAt, id);
}

int StorageHostDao::softDeleteHost(const QString &id)
{
    return markDeleted(m_store.database(), "storage_hosts_table", id);
}
