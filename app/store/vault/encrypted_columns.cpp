/*
 * Lists the encrypted columns and the synced tables, and builds from them the SQL that marks rows
 * as deleted or looks for saved secrets. The three mark functions share one UPDATE text and add
 * their own condition, so a column added to the first list is erased and searched for without
 * further changes. Table and column names go into the SQL as plain text, so they must stay
 * constants of the program.
 */
#include "store/vault/encrypted_columns.h"

#include "store/file/sqlite.h"
#include "store/file/sync_columns.h"

static constexpr EncryptedColumn columns[] = {
    {"connections_table", "encrypted_details", true, true},
    {"ssh_clients_table", "encrypted_details", true, true},
    {"storage_hosts_table", "encrypted_fields", true, true},
    {"ssh_keys_table", "encrypted_private_key", false, true},
    {"ssh_keys_table", "encrypted_passphrase", false, true},
    {"known_hosts_table", "host", false, false},
    {"known_hosts_table", "fingerprint", false, false},
};

static constexpr const char *tables[] = {"connections_table", "folders_table", "ssh_clients_table",
                                         "storage_hosts_table", "ssh_keys_table"};

std::span<const EncryptedColumn> encryptedColumns()
{
    return columns;
}

std::span<const char *const> syncedTables()
{
    return tables;
}

// Leaves ?1 for the time and ?2 for the WHERE that a caller may append. For ssh_keys_table the
// text has no updated_at and ends with encrypted_private_key = '', encrypted_passphrase = NULL.
static QByteArray markStatement(const char *table)
{
    const QByteArrayView name = table;
    QByteArray sql = "UPDATE " + name.toByteArray()
        + " SET sync_deleted = 1, sync_dirty = 1, sync_last_local_change_at = ?1";
    if (name != "ssh_keys_table")
        sql += ", updated_at = ?1";
    for (const EncryptedColumn &column : columns) {
        if (name == column.table)
            sql += QByteArray(", ") + column.name
                + (QByteArrayView(column.name) == "encrypted_passphrase" ? " = NULL" : " = ''");
    }
    return sql;
}

int markDeleted(SqliteDatabase &database, const char *table, const QString &id)
{
    return database.run(markStatement(table) + " WHERE id = ?2", nowText(), id);
}

int markAllDeleted(SqliteDatabase &database, const char *table)
{
    return database.run(markStatement(table), nowText());
}

int markFoldersDeleted(SqliteDatabase &database, const char *type)
{
    return database.run(markStatement("folders_table") + " WHERE type = ?2", nowText(),
                        QString::fromLatin1(type));
}

bool hasSavedSecrets(SqliteDatabase &database)
{
    QByteArrayList conditions;
    // In SQL NULL <> '' is not true, so an erased passphrase counts as little as any other erased
    // text. A table without deletion marks counts as soon as it has one row, whatever that row
    // holds.
    for (const EncryptedColumn &column : columns) {
        conditions.append(QByteArray("EXISTS (SELECT 1 FROM ") + column.table
                          + (column.canBeMarkedDeleted ? QByteArray(" WHERE sync_deleted = 0 AND ")
                                     + column.name + " <> '')"
                                                       : QByteArray(")")));
    }
    SqliteStatement answer = database.prepare("SELECT " + conditions.join(" OR "));
    return answer.next() && answer.integer(0) != 0;
}
