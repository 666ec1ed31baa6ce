#pragma once

#include <QString>

#include <span>

class SqliteDatabase;

// A column whose values only open with the device key.
struct EncryptedColumn
{
    const char *table;
    const char *name;
    bool holdsObject; // a JSON object; else any text
    bool canBeMarkedDeleted; // the table keeps deleted rows for cloud sync
};

std::span<const EncryptedColumn> encryptedColumns();

// The tables that cloud sync carries; they keep deleted rows as marked ones.
std::span<const char *const> syncedTables();

// Whether a row of theirs has something that the account does not know. The file has an index of
// these rows, which SQLite takes for this very condition.
inline constexpr char waitsForSync[]
    = "(sync_dirty = 1 OR sync_deleted = 1 OR sync_last_cloud_updated_at IS NULL)";

// Marks a row as deleted. What was encrypted in it is erased: the mark may stay for ever, and sync
// needs no more than the id. Returns how many rows changed.
int markDeleted(SqliteDatabase &database, const char *table, const QString &id);
int markAllDeleted(SqliteDatabase &database, const char *table);
// Only the folders of one type.
int markFoldersDeleted(SqliteDatabase &database, const char *type);

// True when the file holds something that a new device key could not open.
bool hasSavedSecrets(SqliteDatabase &database);
