/*
 * Creates what a store file lacks and so brings files of earlier versions up to the present
 * schema. There are no steps per version: missingParts() compares the wanted tables and indexes
 * with those in the file and returns the statements that close the gap. ensureSchema() refuses
 * newer files, uses that comparison to see whether anything is to be done, and only then lets
 * complete() change the file in one exclusive transaction. Notes among the preferences move into
 * the file there and are dropped after the commit.
 */
#include "store/file/local_store.h"

#include "platform/preferences_store.h"
#include "store/vault/encrypted_columns.h"

#include <QSet>

using namespace Qt::StringLiterals;

// A file with a higher number is refused, one with a lower number goes through complete() even if
// no part is missing.
static constexpr int schemaVersion = 5;

struct Column
{
    const char *name;
    const char *definition;
};

struct Table
{
    const char *name;
    // Adds the sync columns in columnsOf(), so the list below must not name them itself.
    bool isSynced;
    std::vector<Column> columns;
};

// One list for new files and for those of every earlier version: what a file lacks is added.
static const std::vector<Table> &tables()
{
    // A new column needs only its entry here. Names must be lower case, because existingColumns()
    // lowers what it finds and the comparison is exact. Only names are compared: a changed
    // definition does not reach files that have the column. SQLite cannot add a PRIMARY KEY or
    // UNIQUE column to an existing table.
    static const std::vector<Table> all = {
        {"connections_table",
         true,
         {{"id", "TEXT PRIMARY KEY"},
          {"name", "TEXT NOT NULL"},
          {"type", "TEXT NOT NULL"},
          {"color_value", "INTEGER NOT NULL"},
          {"is_active", "INTEGER NOT NULL"},
          {"folder_id", "TEXT"},
          {"encrypted_details", "TEXT NOT NULL"},
          {"updated_at", "TEXT"}}},
        {"folders_table",
         true,
         {{"id", "TEXT PRIMARY KEY"},
          {"name", "TEXT NOT NULL"},
          {"type", "TEXT DEFAULT 'connection'"},
          {"updated_at", "TEXT"}}},
        {"ssh_clients_table",
         true,
         {{"id", "TEXT PRIMARY KEY"},
          {"name", "TEXT NOT NULL"},
          {"encrypted_details", "TEXT NOT NULL"},
          {"folder_id", "TEXT"},
          {"created_at", "TEXT NOT NULL"},
          {"updated_at", "TEXT"}}},
        {"ssh_keys_table",
         true,
         {{"id", "TEXT PRIMARY KEY"},
          {"name", "TEXT NOT NULL"},
          {"key_type", "TEXT NOT NULL"},
          {"encrypted_private_key", "TEXT NOT NULL"},
          {"encrypted_passphrase", "TEXT"},
          {"public_key", "TEXT"},
          {"created_at", "TEXT NOT NULL"}}},
        {"storage_hosts_table",
         true,
         {{"id", "TEXT PRIMARY KEY"},
          {"name", "TEXT NOT NULL"},
          {"protocol", "TEXT NOT NULL"},
          {"encrypted_fields", "TEXT NOT NULL"},
          {"folder_id", "TEXT"},
          {"created_at", "TEXT NOT NULL"},
          {"updated_at", "TEXT"}}},
        {"query_tabs_table",
         false,
         {{"id", "TEXT PRIMARY KEY"},
          {"connection_id", "TEXT NOT NULL"},
          {"title", "TEXT NOT NULL"},
          {"query_text", "TEXT NOT NULL"},
          {"database", "TEXT"},
          {"tab_index", "INTEGER NOT NULL"},
          {"created_at", "TEXT NOT NULL"},
          {"is_custom_title", "INTEGER NOT NULL DEFAULT 0"}}},
        {"query_history",
         false,
         {{"id", "INTEGER PRIMARY KEY AUTOINCREMENT"},
          {"uuid", "TEXT"},
          {"connection_name", "TEXT NOT NULL"},
          {"query", "TEXT NOT NULL"},
          {"status", "TEXT NOT NULL"},
          {"duration_ms", "INTEGER NOT NULL"},
          {"error_message", "TEXT"},
          {"row_count", "INTEGER DEFAULT 0"},
          {"bookmarked", "INTEGER DEFAULT 0"},
          {"executed_at", "TEXT NOT NULL"},
          {"sync_last_cloud_updated_at", "TEXT"}}},
        {"known_hosts_table",
         false,
         {{"id", "TEXT PRIMARY KEY"},
          {"host", "TEXT NOT NULL"},
          {"port", "INTEGER NOT NULL"},
          {"fingerprint", "TEXT NOT NULL"},
          {"key_type", "TEXT NOT NULL"},
          {"created_at", "TEXT NOT NULL"}}},
        {"security_vault",
         false,
         {{"id", "INTEGER PRIMARY KEY CHECK (id = 1)"},
          {"encrypted_payload", "TEXT NOT NULL"},
          {"updated_at", "TEXT NOT NULL"},
          {"recovery_encrypted_payload", "TEXT"},
          {"device_key_proof", "TEXT"},
          {"is_closed", "INTEGER NOT NULL DEFAULT 0"},
          {"never_in_key_store", "INTEGER NOT NULL DEFAULT 0"},
          {"has_joined_account", "INTEGER NOT NULL DEFAULT 0"},
          {"sync_dirty", "INTEGER NOT NULL DEFAULT 0"},
          {"sync_last_cloud_updated_at", "TEXT"}}},
        {"file_state",
         false,
         {{"id", "INTEGER PRIMARY KEY CHECK (id = 1)"},
          {"key_store_name", "TEXT NOT NULL"},
          {"is_half_erased", "INTEGER NOT NULL DEFAULT 0"}}},
    };
    return all;
}

static std::vector<Column> columnsOf(const Table &table)
{
    // A copy, since the list in tables() is shared.
    std::vector<Column> columns = table.columns;
    if (table.isSynced) {
        columns.insert(columns.end(),
                       {{"sync_dirty", "INTEGER NOT NULL DEFAULT 0"},
                        {"sync_deleted", "INTEGER NOT NULL DEFAULT 0"},
                        {"sync_last_local_change_at", "TEXT"},
                        {"sync_last_cloud_updated_at", "TEXT"},
                        {"sync_seen", "TEXT"}});
    }
    return columns;
}

static QSet<QByteArray> existingColumns(SqliteDatabase &database, const Table &table)
{
    QSet<QByteArray> names;
    SqliteStatement info
        = database.prepare(QByteArray("SELECT name FROM pragma_table_info('") + table.name + "')");
    while (info.next())
        names.insert(info.bytes(0).toByteArray().toLower());
    return names;
}

static QByteArray createStatement(const Table &table)
{
    QByteArrayList columns;
    for (const Column &column : columnsOf(table))
        columns.append(QByteArray(column.name) + ' ' + column.definition);
    return QByteArray("CREATE TABLE ") + table.name + " (" + columns.join(", ") + ')';
}

// A column added to an existing table may need a default that a new table does without: "INTEGER
// NOT NULL" becomes "INTEGER NOT NULL DEFAULT 0" and "TEXT NOT NULL" gets ''. A definition with
// its own default does not end in NOT NULL and stays as it is.
static QByteArray addStatement(const Table &table, const Column &column)
{
    QByteArray definition = column.definition;
    // Rows that exist need a value at once.
    if (definition.endsWith("NOT NULL"))
        definition += definition.startsWith("INTEGER") ? " DEFAULT 0" : " DEFAULT ''";
    return QByteArray("ALTER TABLE ") + table.name + " ADD COLUMN " + column.name + ' '
        + definition;
}

struct Index
{
    QByteArray name;
    // All that follows ON: the table, its columns and, for a partial index, the condition.
    QByteArray of;
};

// Of what is asked for again and again, and would else be looked for in the whole table.
static QList<Index> indexes()
{
    QList<Index> all{{"query_history_uuid", "query_history (uuid)"}};
    // SQLite uses a partial index only for queries whose own condition implies the one given here.
    for (const char *table : syncedTables())
        all.append(
            {QByteArray(table) + "_waiting", QByteArray(table) + " (id) WHERE " + waitsForSync});
    return all;
}

// Goes by the name alone, so an index with a changed definition needs a new name to reach existing
// files.
static bool exists(SqliteDatabase &database, const Index &index)
{
    return database.prepare("SELECT 1 FROM sqlite_master WHERE name = ?").bind(index.name).next();
}

// Only reads, so isComplete() can ask without a write lock. Tables and columns come before the
// indexes, which may be built on a column that is added in the same run.
static QByteArrayList missingParts(SqliteDatabase &database)
{
    QByteArrayList statements;
    for (const Table &table : tables()) {
        const QSet<QByteArray> existing = existingColumns(database, table);
        if (existing.isEmpty()) {
            statements.append(createStatement(table));
            // The new table already has all its columns.
            continue;
        }
        for (const Column &column : columnsOf(table)) {
            if (!existing.contains(column.name))
                statements.append(addStatement(table, column));
        }
    }
    for (const Index &index : indexes()) {
        if (!exists(database, index))
            statements.append("CREATE INDEX " + index.name + " ON " + index.of);
    }
    return statements;
}

// Gathers the ids first, so that the updates in complete() do not change the table under a running
// select.
static QList<qint64> historyWithoutId(SqliteDatabase &database)
{
    QList<qint64> rows;
    SqliteStatement select = database.prepare("SELECT id FROM query_history WHERE uuid IS NULL");
    while (select.next())
        rows.append(select.integer(0));
    return rows;
}

// What earlier versions noted among the preferences, and where it stands now.
struct EarlierNote
{
    QString preference;
    QByteArray table;
    QByteArray column;
};

static const QList<EarlierNote> &earlierNotes()
{
    static const QList<EarlierNote> all{
        {u"erase_begun"_s, "file_state", "is_half_erased"},
        {u"vault_closed"_s, "security_vault", "is_closed"},
        {u"vault_never_in_key_store"_s, "security_vault", "never_in_key_store"},
        {u"vault_joined_account"_s, "security_vault", "has_joined_account"}};
    return all;
}

// Sets flags and never clears one. An UPDATE creates no row: a note for the vault has no effect in
// a file without a vault row.
static void takeOverNotes(SqliteDatabase &database, const PreferencesStore &preferences)
{
    for (const EarlierNote &note : earlierNotes()) {
        if (preferences.isOn(note.preference))
            database.execute("UPDATE " + note.table + " SET " + note.column + " = 1");
    }
}

// Else they would count once more when a file of that time comes back from a backup.
static void forgetNotes(PreferencesStore &preferences)
{
    for (const EarlierNote &note : earlierNotes()) {
        // Later starts find nothing here and leave the preferences unwritten.
        if (preferences.value(note.preference).isValid())
            preferences.store(note.preference, {});
    }
}

// SQLite reports 0 for a file in which no version was ever set, so a fresh file counts as an
// earlier one.
static int versionOf(SqliteDatabase &database)
{
    SqliteStatement version = database.prepare("PRAGMA user_version");
    version.next();
    return int(version.integer(0));
}

static void refuseNewerFile(SqliteDatabase &database)
{
    const int version = versionOf(database);
    // With 5 known, a file of version 6 is refused while 5 and below pass.
    if (version > schemaVersion)
        throw StoreOpenError(
            StoreOpenError::NewerFile,
            u"The file has version %1, this program knows %2"_s.arg(version).arg(schemaVersion));
}

// The order matters: the history is asked for only when no part is missing, so its table and the
// uuid column are sure to exist.
static bool isComplete(SqliteDatabase &database)
{
    return versionOf(database) == schemaVersion && missingParts(database).isEmpty()
        && historyWithoutId(database).isEmpty();
}

// Does all changes in one transaction, so that a file is either completed or left as it was. The
// file_state row is inserted only where it is missing; added is 0 otherwise, and the notes are
// then not taken over a second time.
static void complete(SqliteDatabase &database, const PreferencesStore *preferences)
{
    // After a failure the caller closes the handle, which rolls back.
    database.execute("BEGIN EXCLUSIVE");
    // Asked before the missing parts are created, since afterwards every file has the first table.
    const bool isNew = existingColumns(database, tables().front()).isEmpty();
    for (const QByteArray &statement : missingParts(database))
        database.execute(statement);
    // Rows that were there before the uuid column hold NULL in it, and each gets an id of its own.
    for (const qint64 row : historyWithoutId(database))
        database.run("UPDATE query_history SET uuid = ? WHERE id = ?", generateUuidV4(), row);
    // Files of earlier versions go on with the entries that they have.
    const int added
        = database.run("INSERT OR IGNORE INTO file_state (id, key_store_name) VALUES (1, ?)",
                       isNew ? generateUuidV4().first(8) : u""_s);
    // Only now: later preferences may be of another time than the file.
    if (added > 0 && preferences)
        takeOverNotes(database, *preferences);
    database.execute(QByteArray("PRAGMA user_version = ") + QByteArray::number(schemaVersion));
    database.execute("COMMIT");
}

void LocalStore::ensureSchema(SqliteDatabase &database) const
{
    // Comes before anything that could write to a file this program does not know.
    refuseNewerFile(database);
    // One file, no side files that a copy would miss.
    database.execute("PRAGMA journal_mode = DELETE");
    if (!isComplete(database)) // else it is only read
        complete(database, m_preferences);
    // Reached only when complete() did not throw, so after a failure the notes are still there for
    // the next try.
    if (m_preferences)
        forgetNotes(*m_preferences);
}
