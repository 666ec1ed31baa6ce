/*
 * Gives new UUIDs to entries whose ids have another form and which have no time of the account
 * yet, and rewrites what refers to them. renewLegacyIds() first collects the old and new ids of
 * each table without writing. renew() then changes the ids, the plain columns that name them and
 * the references inside encrypted objects, all in one transaction, so that no reference is left
 * pointing to an id that is gone. Saved queries take a shorter way, with no references to follow.
 */
#include "sync/legacy_ids.h"

#include "store/file/local_store.h"
#include "store/file/record_maps.h"
#include "store/file/sync_columns.h"
#include "store/vault/encrypted_columns.h"
#include "store/vault/encryption_service.h"
#include "sync/sync_log.h"

#include <QJsonDocument>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

using NewIds = QHash<QString, QString>;

// Which keys of encrypted details hold the id of another entry.
static constexpr QLatin1StringView referenceKeys[] = {
    "sshPrivateKeyId"_L1,   "jumpPrivateKeyId"_L1, "privateKeyId"_L1,
    "linkedSshClientId"_L1, "sslCaCertId"_L1,      "PasswordKeyPath"_L1,
};
static constexpr auto routeKey = "sshRoute"_L1; // a text that is an object itself

bool isLegacyId(const QString &id)
{
    // \z and not $, which would also accept a line break behind the id.
    static const QRegularExpression form(
        u"\\A[0-9a-fA-F]{8}(-[0-9a-fA-F]{4}){3}-[0-9a-fA-F]{12}\\z"_s);
    return !form.match(id).hasMatch();
}

static NewIds findLegacyIds(SqliteDatabase &database, const char *table)
{
    NewIds ids;
    SqliteStatement rows
        = database.prepare(QByteArray("SELECT id FROM ") + table
                           + " WHERE sync_deleted = 0 AND sync_last_cloud_updated_at IS NULL");
    while (rows.next()) {
        if (const QString id = rows.text(0); isLegacyId(id))
            ids.insert(id, generateUuidV4());
    }
    return ids;
}

// Changes the object in place and answers whether it did, so that the caller encrypts and writes
// only what is different.
static bool renewReferences(QJsonObject &details, const NewIds &ids)
{
    bool isChanged = false;
    for (const QLatin1StringView key : referenceKeys) {
        const auto id = ids.constFind(details.value(key).toString());
        if (id != ids.cend()) {
            details[key] = *id;
            isChanged = true;
        }
    }
    // A text that is missing or no JSON gives an empty object and is passed over.
    QJsonObject route
        = QJsonDocument::fromJson(details.value(routeKey).toString().toUtf8()).object();
    // The route holds ids under the same keys, so the same function serves for it. Its text is
    // replaced only if an id was, and otherwise stays as it is.
    if (!route.isEmpty() && renewReferences(route, ids)) {
        details[routeKey] = QString::fromUtf8(toJson(route));
        isChanged = true;
    }
    return isChanged;
}

static void renewReferences(SqliteDatabase &database, const EncryptionService &encryption,
                            const EncryptedColumn &column, const NewIds &ids)
{
    // The new values are collected first and written after the loop, since SQLite does not define
    // what a running SELECT sees of rows that change under it.
    QList<std::pair<QString, QByteArray>> changed;
    SqliteStatement rows = database.prepare(QByteArray("SELECT id, ") + column.name + " FROM "
                                            + column.table + " WHERE sync_deleted = 0");
    while (rows.next()) {
        try {
            QJsonObject details
                = QJsonDocument::fromJson(encryption.decryptObject(rows.bytes(1))).object();
            if (renewReferences(details, ids))
                changed.append({rows.text(0), encryption.encrypt(toJson(details))});
        } catch (const StoreError &) {
            continue; // what does not open keeps what it names
        }
    }
    // Marked as changed, since the account may know this entry already, with the old reference in
    // it.
    for (const auto &[id, value] : changed)
        database.run(QByteArray("UPDATE ") + column.table + " SET " + column.name
                         + " = ?, sync_dirty = 1, sync_last_local_change_at = ? WHERE id = ?",
                     value, nowText(), id);
}

static void renew(SqliteDatabase &database, const EncryptionService &encryption,
                  const QHash<QByteArray, NewIds> &found)
{
    // The ids of all tables together, since encrypted details may name entries of other tables.
    NewIds all;
    for (const auto &[table, ids] : found.asKeyValueRange()) {
        all.insert(ids);
        for (const auto &[id, replacement] : ids.asKeyValueRange()) {
            database.run("UPDATE " + table + " SET id = ? WHERE id = ?", replacement, id);
            // Tabs name their connection by its id and would lose it otherwise.
            if (table == "connections_table")
                database.run(
                    "UPDATE query_tabs_table SET connection_id = ? WHERE connection_id = ?",
                    replacement, id);
            if (table != "folders_table")
                continue;
            // A folder is named in a plain column of these tables. The profiles in it count as
            // changed, even those that keep their own id.
            for (const char *profiles :
                 {"connections_table", "ssh_clients_table", "storage_hosts_table"})
                database.run(QByteArray("UPDATE ") + profiles
                                 + " SET folder_id = ?, sync_dirty = 1,"
                                   " sync_last_local_change_at = ? WHERE folder_id = ?",
                             replacement, nowText(), id);
        }
    }
    // Only now is the list of ids complete: a reference may lead to a table that came later in the
    // loop above. The rows already bear their new ids here, and are read and updated by these.
    for (const EncryptedColumn &column : encryptedColumns()) {
        if (column.holdsObject)
            renewReferences(database, encryption, column, all);
    }
}

bool renewSavedQueryIds(LocalStore &store)
{
    SqliteDatabase &database = store.database();
    // The numbers of the rows, which stay the same while their uuid is replaced.
    QList<qint64> found;
    SqliteStatement rows
        = database.prepare("SELECT id, uuid FROM query_history"
                           " WHERE bookmarked = 1 AND sync_last_cloud_updated_at IS NULL");
    while (rows.next()) {
        if (isLegacyId(rows.text(1)))
            found.append(rows.integer(0));
    }
    if (found.isEmpty())
        return false;
    store.transaction([&] {
        for (const qint64 id : std::as_const(found))
            database.run("UPDATE query_history SET uuid = ? WHERE id = ?", generateUuidV4(), id);
    });
    qCInfo(syncLog, "%d saved queries of an earlier version have new ids", int(found.size()));
    return true;
}

ProfileLists renewLegacyIds(LocalStore &store, EncryptionService &encryption,
                            const std::function<bool(const QString &connectionId)> &isInUse)
{
    SqliteDatabase &database = store.database();
    QHash<QByteArray, NewIds> found;
    qsizetype count = 0;
    for (const char *table : syncedTables()) {
        NewIds ids = findLegacyIds(database, table);
        // What is in use keeps its id this time, and so does whatever names it. While the account
        // has not noted it, a later call finds it again.
        if (isInUse)
            ids.removeIf([&isInUse](const auto &entry) { return isInUse(entry.key()); });
        count += ids.size();
        if (!ids.isEmpty())
            found.insert(table, ids);
    }
    if (count == 0)
        return {};
    store.transaction([&] { renew(database, encryption, found); });
    qCInfo(syncLog, "%d entries of an earlier version have new ids", int(count));
    // All lists, even if only one table had such ids, because the references reach across them.
    return ProfileList::Connections | ProfileList::Folders | ProfileList::SshKeys
        | ProfileList::SshClients | ProfileList::StorageHosts;
}
