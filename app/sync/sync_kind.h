#pragma once

#include "store/profiles/profile_writer.h"
#include "sync/sealed_row.h"

#include <QJsonObject>

#include <optional>
#include <span>

class EncryptionService;
class PreferencesStore;
class SqliteDatabase;
struct AppSettings;

// What this device keeps beside an entry for its syncing.
struct EntryState
{
    QString id;
    bool isDirty = false; // saved or deleted since the last upload that was answered
    bool isDeleted = false;
    QString changedAt; // here
    QString notedTime; // of the account's version that is known here; null: never synced
    QString seen; // its Fingerprints, as stored

    bool operator==(const EntryState &) const = default;
};

// The same where the account has lost the version that was noted. What is here counts as a change
// of the earlier one that it has, if any.
EntryState asChangeOf(EntryState state, const QString &earlierTime = {});

// An entry with the values of its columns as they stand in the file.
struct StoredEntry
{
    EntryState state;
    QList<QByteArray> values;
};

// A version of the account in the clear.
struct OpenedVersion
{
    QJsonObject content;
    RowProof proof;
    bool isOfEarlierPassword = false;
};

// The saved queries that were deleted here and may still stand in the account. Only the preferences
// know them, which belong to the UI thread.
struct DeletedQueries
{
    DeletedQueries(const PreferencesStore &preferences);
    QStringList ids;
};

// One of the six kinds of entries that sync, each a table here and one of the account. The content
// of an entry is what travels, in the clear: two devices with the same entry have the same one.
class SyncKind
{
public:
    // Profiles name folders, so these come first. A client gives its route to what is linked to it,
    // once that is as in the account.
    static std::span<const SyncKind *const> all();

    SyncKind(const QString &cloudTable, ProfileLists list, const QString &switchKey)
        : cloudTable(cloudTable)
        , list(list)
        , switchKey(switchKey)
    { }
    virtual ~SyncKind() = default;
    Q_DISABLE_COPY_MOVE(SyncKind)

    const QString cloudTable;
    const ProfileLists list; // that shows them; none for saved queries
    const QString switchKey; // of the text beside the switch that isWanted() asks
    virtual bool isWanted(const AppSettings &settings) const = 0;
    // Else its rows stand in the clear, and any password opens them.
    bool isSealed() const { return !list.testFlag(ProfileList::Folders); }
    // Else an entry is never changed, only saved and deleted.
    virtual bool canChange() const { return true; }
    // Where two devices have changed an entry, the older version becomes one of its own.
    virtual bool keepsOlderVersions() const { return true; }

    // For any thread.

    // Throws StoreError for what the device key does not open.
    virtual QJsonObject contentOf(const QList<QByteArray> &values,
                                  const EncryptionService &encryption) const = 0;
    virtual QList<QByteArray> valuesOf(const QJsonObject &content,
                                       const EncryptionService &encryption) const = 0;
    // The row of the account, without id and user.
    QJsonObject seal(const QString &id, const QJsonObject &content, const SealingKey &key,
                     qint64 sealedAt) const;
    // Nothing for another password, and for everything that no device can have sealed for this
    // entry.
    std::optional<OpenedVersion> open(const QJsonObject &row, const SealingKey &key) const;
    // The same with the first key that fits, the present password's before all others.
    std::optional<OpenedVersion> open(const QJsonObject &row, const QList<SealingKey> &keys) const;
    virtual QString nameOf(const QJsonObject &contentOrRow) const;
    // Also where the rest does not open.
    virtual QString nameOf(const StoredEntry &entry) const;

    // For any thread, with a handle of its own. Writes belong into a transaction.

    // All of them, the deleted ones too.
    virtual QList<EntryState> states(SqliteDatabase &database,
                                     const DeletedQueries &deleted) const = 0;
    // Whether something is saved or deleted that the account does not know.
    virtual bool hasWaiting(SqliteDatabase &database, const DeletedQueries &deleted) const = 0;
    virtual std::optional<StoredEntry> find(SqliteDatabase &database, const DeletedQueries &deleted,
                                            const QString &id) const = 0;
    // Replaces the entry, or makes it.
    virtual void write(SqliteDatabase &database, const StoredEntry &entry) const = 0;
    // The content stays.
    virtual void writeState(SqliteDatabase &database, const EntryState &state) const = 0;
    // The account has the version that was saved at `changedAt`. A later one still waits.
    virtual void noteSent(SqliteDatabase &database, const EntryState &sent) const = 0;
    virtual void remove(SqliteDatabase &database, const QString &id) const = 0;
    // The same, and nothing of it stays elsewhere on this device.
    virtual void erase(SqliteDatabase &database, const QString &id) const { remove(database, id); }
    // Nobody needs to be told any more that these were deleted. A kind notes that in one of the two
    // places.
    virtual void forgetDeleted(SqliteDatabase &, const QStringList &) const { }
    virtual void forgetDeleted(PreferencesStore &, const QStringList &) const { }

private:
    // The same row with all columns in the clear.
    virtual QJsonObject rowOf(const QString &id, const QJsonObject &content) const = 0;
    virtual std::optional<QJsonObject> contentIn(const QJsonObject &row) const = 0;
};

// Names an entry among all kinds.
QString entryKey(const SyncKind &kind, const QString &id);
