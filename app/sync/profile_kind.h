#pragma once

#include "sync/sync_kind.h"

#include "ui/app_settings.h"

// A column that an entry has here and in the account.
struct SyncColumn
{
    enum Form {
        Text,
        OptionalText, // null in place of the empty one
        FolderType, // keeps its value where the folder exists
        KeyType,
        Colour,
        // Sealed ones: with the device key here, with the master password there.
        Details, // an object
        TextInDetails, // a column here only; there it lies in the details
        Fields, // an object of texts
        Secret, // a text that is never empty
        OptionalSecret,
    };
    const char *name;
    Form form;
};

// Profiles, keys and folders, each kind described by its columns.
class ProfileKind : public SyncKind
{
public:
    struct Description
    {
        QByteArray table;
        QString cloudTable;
        ProfileList list;
        QString switchKey;
        QList<SyncColumn> columns;
        // What may stand in the details for a column, and never travels there.
        QList<QLatin1StringView> ownKeys = {};
        // Columns that stay on the device, with their value in a new row; null: its time.
        QList<std::pair<QByteArray, const char *>> newRow = {};
        bool hasUpdateTime = true;
        bool keepsOlderVersions = true;
        bool (*isWanted)(const AppSettings &settings);
    };
    explicit ProfileKind(const Description &description);

    bool isWanted(const AppSettings &settings) const override;
    bool keepsOlderVersions() const override { return m_is.keepsOlderVersions; }
    QJsonObject contentOf(const QList<QByteArray> &values,
                          const EncryptionService &encryption) const override;
    QList<QByteArray> valuesOf(const QJsonObject &content,
                               const EncryptionService &encryption) const override;

    QList<EntryState> states(SqliteDatabase &database,
                             const DeletedQueries &deleted) const override;
    bool hasWaiting(SqliteDatabase &database, const DeletedQueries &deleted) const override;
    std::optional<StoredEntry> find(SqliteDatabase &database, const DeletedQueries &deleted,
                                    const QString &id) const override;
    void write(SqliteDatabase &database, const StoredEntry &entry) const override;
    void writeState(SqliteDatabase &database, const EntryState &state) const override;
    void noteSent(SqliteDatabase &database, const EntryState &sent) const override;
    void remove(SqliteDatabase &database, const QString &id) const override;
    void forgetDeleted(SqliteDatabase &database, const QStringList &ids) const override;
    using SyncKind::forgetDeleted;

private:
    QJsonObject rowOf(const QString &id, const QJsonObject &content) const override;
    std::optional<QJsonObject> contentIn(const QJsonObject &row) const override;
    QJsonObject withoutOwnKeys(QJsonObject details) const;
    void update(SqliteDatabase &database, const StoredEntry &entry) const;
    void insert(SqliteDatabase &database, const StoredEntry &entry) const;

    const Description m_is;
    QByteArray m_selectColumns;
};
