/*
 * Puts the bookmarked history entries behind the SyncKind interface, so that they pass through the
 * same settling, sealing and opening as the profiles. The class declares no fields, its methods
 * are const and the database comes in with the calls, so one shared instance is enough.
 */
#pragma once

#include "sync/sync_kind.h"

// The bookmarked entries of the history. What was run stays there when it is no longer saved.
class SavedQueryKind : public SyncKind
{
public:
    SavedQueryKind();

    bool isWanted(const AppSettings &settings) const override;
    // Settling therefore compares no versions of such an entry: one that is here and opens there
    // counts as seen, one that is only there as new, and its state stores no fingerprints.
    bool canChange() const override { return false; }
    QJsonObject contentOf(const QList<QByteArray> &values,
                          const EncryptionService &encryption) const override;
    QList<QByteArray> valuesOf(const QJsonObject &content,
                               const EncryptionService &encryption) const override;
    // This declaration would hide the overload for stored entries, which the using line brings
    // back.
    QString nameOf(const QJsonObject &contentOrRow) const override;
    using SyncKind::nameOf;

    QList<EntryState> states(SqliteDatabase &database,
                             const DeletedQueries &deleted) const override;
    bool hasWaiting(SqliteDatabase &database, const DeletedQueries &deleted) const override;
    std::optional<StoredEntry> find(SqliteDatabase &database, const DeletedQueries &deleted,
                                    const QString &id) const override;
    void write(SqliteDatabase &database, const StoredEntry &entry) const override;
    void writeState(SqliteDatabase &database, const EntryState &state) const override;
    void noteSent(SqliteDatabase &database, const EntryState &sent) const override;
    void remove(SqliteDatabase &database, const QString &id) const override;
    void erase(SqliteDatabase &database, const QString &id) const override;
    void forgetDeleted(PreferencesStore &preferences, const QStringList &ids) const override;
    using SyncKind::forgetDeleted;

private:
    QJsonObject rowOf(const QString &id, const QJsonObject &content) const override;
    std::optional<QJsonObject> contentIn(const QJsonObject &row) const override;
};
