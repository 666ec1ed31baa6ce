/*
 * Keeps SSH keys as rows of ssh_keys_table, with the private key and the passphrase encrypted in
 * two separate columns and the rest in plain ones. Inserts and updates take a JSON map and write
 * every value from it, so a partial map has to be completed by the caller first. readKey turns a
 * row back into a record.
 */
#include "store/file/local_store.h"
#include "store/file/record_maps.h"
#include "store/file/row_reading.h"
#include "store/profiles/profile_repositories.h"
#include "store/vault/encrypted_columns.h"
#include "store/vault/encryption_service.h"

using namespace Qt::StringLiterals;

// An absent or empty passphrase is stored as empty bytes and not as the encryption of an empty
// text. readKey relies on this to tell a key without a passphrase.
static QByteArray encryptedPassphrase(const QJsonObject &key, const EncryptionService &encryption)
{
    const QString passphrase = optionalText(key, "passphrase"_L1);
    return passphrase.isEmpty() ? QByteArray() : encryption.encrypt(passphrase.toUtf8());
}

// The order is fixed by readKey, which reads by number: 3 is the private key, 4 the passphrase,
// and the sync columns begin at 7.
static constexpr char selectKeys[]
    = "SELECT id, name, key_type, encrypted_private_key, encrypted_passphrase, public_key,"
      " created_at, sync_dirty, sync_deleted, sync_last_local_change_at,"
      " sync_last_cloud_updated_at, rowid FROM ssh_keys_table";

static SshKeyRecord readKey(const SqliteStatement &row, const EncryptionService &encryption)
{
    SshKeyRecord key;
    key.id = row.text(0);
    key.name = row.text(1);
    key.keyType = row.text(2);
    // Unlike the passphrase, the private key is decrypted without a look at whether the column is
    // empty, since each insert and update requires one.
    key.privateKey = QString::fromUtf8(encryption.decrypt(row.bytes(3)));
    if (const QByteArrayView passphrase = row.bytes(4); !passphrase.isEmpty())
        key.passphrase = QString::fromUtf8(encryption.decrypt(passphrase));
    key.publicKey = row.text(5);
    key.createdAt = row.text(6);
    key.sync = readSyncColumns(row, 7);
    return key;
}

SshKeyDao::SshKeyDao(LocalStore &store, EncryptionService &encryption)
    : m_store(store)
    , m_encryption(encryption)
    , m_all(store, encryption, {selectKeys, "Error decrypting SSH Key", readKey})
{ }

// Needs "name" and "private_key" in the map; a missing "key_type" becomes "RSA". A row that
// conflicts on a unique key is replaced whole, and the rowid of the new row is returned.
qint64 SshKeyDao::insertKey(const QJsonObject &key)
{
    const SyncColumns sync = syncColumnsForInsert(key);
    SqliteDatabase &database = m_store.database();
    database.run("INSERT OR REPLACE INTO ssh_keys_table (id, name, key_type, encrypted_private_key,"
                 " encrypted_passphrase, public_key, created_at, sync_dirty, sync_deleted,"
                 " sync_last_local_change_at, sync_last_cloud_updated_at)"
                 " VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
                 idOrNew(key), requiredText(key, "name"_L1),
                 optionalText(key, "key_type"_L1, u"RSA"_s),
                 m_encryption.encrypt(requiredText(key, "private_key"_L1).toUtf8()),
                 encryptedPassphrase(key, m_encryption), optionalText(key, "public_key"_L1),
                 optionalText(key, "created_at"_L1, localNowText()), sync.dirty, sync.deleted,
                 sync.lastLocalChangeAt, sync.lastCloudUpdatedAt);
    return database.lastInsertId();
}

// Overwrites the whole key except for created_at. A map without "passphrase" clears the stored
// one, and one without "key_type" sets "RSA", which is why SshKeysNotifier::updateKey passes the
// stored map with the changes laid over it. This table has no updated_at, so cloudTime only goes
// into the sync columns. Rows marked deleted are not matched.
int SshKeyDao::updateKey(const QString &id, const QJsonObject &key, const QString &cloudTime)
{
    const SyncColumns sync = syncColumnsForUpdate(key, cloudTime);
    return m_store.database().run(
        "UPDATE ssh_keys_table SET name = ?, key_type = ?, encrypted_private_key = ?,"
        " encrypted_passphrase = ?, public_key = ?, sync_dirty = ?, sync_deleted = ?,"
        " sync_last_local_change_at = ?, sync_last_cloud_updated_at = ?"
        " WHERE id = ? AND sync_deleted = 0",
        requiredText(key, "name"_L1), optionalText(key, "key_type"_L1, u"RSA"_s),
        m_encryption.encrypt(requiredText(key, "private_key"_L1).toUtf8()),
        encryptedPassphrase(key, m_encryption), optionalText(key, "public_key"_L1), sync.dirty,
        sync.deleted, sync.lastLocalChangeAt, sync.lastCloudUpdatedAt, id);
}

int SshKeyDao::softDelete(const QString &id)
{
    return markDeleted(m_store.database(), "ssh_keys_table", id);
}
