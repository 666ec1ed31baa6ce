#pragma once

#include "store/file/sync_columns.h"
#include "store/profiles/storage_host.h"

#include <QFlags>
#include <QList>

#include <optional>

// The lists that the pages show, as a set.
enum class ProfileList {
    Connections = 1,
    Folders = 2,
    SshKeys = 4,
    SshClients = 8,
    StorageHosts = 16,
};
Q_DECLARE_FLAGS(ProfileLists, ProfileList)
Q_DECLARE_OPERATORS_FOR_FLAGS(ProfileLists)

// The decrypted part of a row, a JSON object. It is parsed at first use, since most lists show only
// the columns.
class RecordDetails
{
public:
    RecordDetails() = default;
    explicit RecordDetails(QByteArray json)
        : m_json(std::move(json))
    { }
    QJsonObject parse() const;

private:
    QByteArray m_json;
};

// One saved database connection. map() is what forms and engines work with: every detail, known to
// this program or not, under the columns.
class ConnectionProfile
{
public:
    QString id;
    QString name;
    QString type;
    quint32 color = 0; // ARGB
    bool active = false;
    QString folderId; // null outside folders
    QString updatedAt;
    SyncColumns sync;
    RecordDetails details;

    const QJsonObject &map() const;

private:
    mutable std::optional<QJsonObject> m_map;
};

// One saved SSH server.
class SshClientProfile
{
public:
    QString id;
    QString name;
    QString folderId;
    QString createdAt;
    QString updatedAt;
    SyncColumns sync;
    RecordDetails details;

    const QJsonObject &map() const;

private:
    mutable std::optional<QJsonObject> m_map;
};

// One saved private key or CA certificate.
struct SshKeyRecord
{
    QString id;
    QString name;
    QString keyType;
    QString privateKey;
    QString passphrase; // null when the key has none
    QString publicKey; // null when none was given
    QString createdAt;
    SyncColumns sync;

    QJsonObject map() const;
};

// One folder of the connections, SSH or storage page.
struct FolderRecord
{
    QString id;
    QString name;
    QString type; // "connection", "ssh" or "storage"
    QString updatedAt;
    SyncColumns sync;

    QJsonObject map() const;
};

// The host key of one SSH server that the user trusts.
struct KnownHostRecord
{
    QString id;
    QString host;
    int port = 22;
    QString fingerprint; // MD5 as "00:01:…"
    QString fingerprintSha256; // as "SHA256:…"; empty in older rows
    QString keyType = QStringLiteral("unknown");
    QString createdAt;
};

// What a read by id found. A row that does not open is still there: nobody may take it for a
// deleted one, or write over it.
template <typename Record> class FoundRow
{
public:
    explicit FoundRow(bool isUnreadable)
        : m_isUnreadable(isUnreadable)
    { }
    explicit FoundRow(Record record)
        : m_record(std::move(record))
    { }

    explicit operator bool() const { return m_record.has_value(); }
    const Record *operator->() const { return &m_record.value(); }
    bool isUnreadable() const { return m_isUnreadable; }
    // Marked as deleted, or no row at all.
    bool isGone() const { return m_record ? m_record->sync.deleted != 0 : !m_isUnreadable; }

private:
    std::optional<Record> m_record;
    bool m_isUnreadable = false;
};

// What a load found: the rows that open with this device's key, and how many do not.
template <typename Record> struct LoadedRows
{
    QList<Record> rows;
    int unreadableCount = 0;
};
