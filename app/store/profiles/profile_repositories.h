#pragma once

#include "store/file/store_error.h"
#include "store/profiles/rows_ahead.h"

class EncryptionService;
class LocalStore;
class PreferencesStore;

// Rows of the local store as records and back. All calls are plain functions, so that several make
// one transaction; they throw StoreError, and VaultLockedException while the device key is missing.
//
// Inserts return the row number; a map without "id" gets a new one, an existing row of that id is
// replaced. Updates and deletes return how many rows changed: an update answers 0 for a profile
// that was deleted meanwhile. An update replaces all details: start from the map of the newest row.
// Only changes that come from the cloud pass a cloud time.

class ConnectionDao
{
public:
    ConnectionDao(LocalStore &store, EncryptionService &encryption);

    qint64 insertConnection(const QJsonObject &profile);
    int updateConnection(const QString &id, const QJsonObject &profile,
                         const QString &cloudTime = {});
    // Takes the editor tabs of the connection along.
    int softDelete(const QString &id);
    LoadedRows<ConnectionProfile> loadAllDecrypted() { return m_all.load(); }
    // Some of what the next call answers; false when more would not help.
    bool readSomeAhead() { return m_all.readSome(); }
    // Deleted rows too, without details.
    FoundRow<ConnectionProfile> loadById(const QString &id);

private:
    LocalStore &m_store;
    EncryptionService &m_encryption;
    RowsAhead<ConnectionProfile> m_all;
};

class SshClientDao
{
public:
    SshClientDao(LocalStore &store, EncryptionService &encryption);

    qint64 insertClient(const QJsonObject &profile);
    int updateClient(const QString &id, const QJsonObject &profile, const QString &cloudTime = {});
    int softDelete(const QString &id);
    LoadedRows<SshClientProfile> loadAllDecrypted() { return m_all.load(); }
    // Some of what the next call answers; false when more would not help.
    bool readSomeAhead() { return m_all.readSome(); }
    FoundRow<SshClientProfile> loadById(const QString &id);

private:
    LocalStore &m_store;
    EncryptionService &m_encryption;
    RowsAhead<SshClientProfile> m_all;
};

class SshKeyDao
{
public:
    SshKeyDao(LocalStore &store, EncryptionService &encryption);

    // Keys "name", "key_type", "private_key", "passphrase", "public_key".
    qint64 insertKey(const QJsonObject &key);
    int updateKey(const QString &id, const QJsonObject &key, const QString &cloudTime = {});
    int softDelete(const QString &id);
    LoadedRows<SshKeyRecord> loadAllDecrypted() { return m_all.load(); }
    // Some of what the next call answers; false when more would not help.
    bool readSomeAhead() { return m_all.readSome(); }

private:
    LocalStore &m_store;
    EncryptionService &m_encryption;
    RowsAhead<SshKeyRecord> m_all;
};

class StorageHostDao
{
public:
    StorageHostDao(LocalStore &store, EncryptionService &encryption);

    // Keys "id", "name", "protocol", "folder_id", "createdAt", "fields".
    qint64 insertHost(const QJsonObject &host);
    int updateHost(const QString &id, const QJsonObject &host, const QString &cloudTime = {});
    int softDeleteHost(const QString &id);
    LoadedRows<StorageHost> loadAllDecrypted() { return m_all.load(); }
    // Some of what the next call answers; false when more would not help.
    bool readSomeAhead() { return m_all.readSome(); }

private:
    LocalStore &m_store;
    EncryptionService &m_encryption;
    RowsAhead<StorageHost> m_all;
};

class FolderDao
{
public:
    explicit FolderDao(LocalStore &store);

    qint64 insertFolder(const QJsonObject &folder);
    int renameFolder(const QString &id, const QString &name, const QString &cloudTime = {});
    // Its profiles stay and are in no folder afterwards.
    int deleteFolderRecord(const QString &id);
    LoadedRows<FolderRecord> loadAll();

    // The type says what the folder holds: "connection", "ssh" or "storage".
    int moveProfile(const QString &type, const QString &profileId, const QString &folderId);
    struct Content
    {
        QString type;
        QStringList profileIds; // of the folder's type
    };
    Content content(const QString &id);

private:
    LocalStore &m_store;
};

// Never leaves this device.
class KnownHostDao
{
public:
    // Earlier versions kept trusted hosts in the preferences; they are moved from there once.
    KnownHostDao(LocalStore &store, EncryptionService &encryption,
                 PreferencesStore *preferences = nullptr);

    LoadedRows<KnownHostRecord> loadAll();
    // The only key of its host and port from now on. Gives a missing id and time.
    void insert(const KnownHostRecord &record);
    int deleteByHostPort(const QString &host, int port);
    int deleteById(const QString &id);
    int clearAll();

private:
    LoadedRows<KnownHostRecord> readAll();
    void moveOldEntries();

    LocalStore &m_store;
    EncryptionService &m_encryption;
    PreferencesStore *m_preferences; // null once the old entries were moved
};

// The newest stored row, for a write over it. Throws StoreError when that does not open: what is in
// it would be lost.
template <typename Dao> auto loadToReplace(Dao &dao, const QString &id)
{
    auto stored = dao.loadById(id);
    if (stored.isUnreadable())
        throw StoreError(QStringLiteral("The stored entry does not open with this device's key."));
    return stored;
}

// All repositories of one store, as the list holders take them.
struct ProfileRepositories
{
    ProfileRepositories(LocalStore &store, EncryptionService &encryption,
                        PreferencesStore *preferences = nullptr);

    // For a list that many rows have been written to, call by call until it answers false: its next
    // load then takes no time. Folders hold nothing that has to be opened.
    bool readSomeAhead(ProfileLists list);

    ConnectionDao connections;
    SshClientDao sshClients;
    SshKeyDao sshKeys;
    StorageHostDao storageHosts;
    FolderDao folders;
    KnownHostDao knownHosts;
};
