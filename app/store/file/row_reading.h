#pragma once

#include "store/file/sqlite.h"
#include "store/file/store_error.h"
#include "store/file/store_log.h"
#include "store/profiles/profile_records.h"

// Reads all rows of a statement. One that does not open is counted and logged, the others load.
template <typename Record, typename Read>
LoadedRows<Record> readRows(SqliteStatement &select, const char *failureText, Read read)
{
    LoadedRows<Record> loaded;
    while (select.next()) {
        try {
            loaded.rows.append(read(select));
        } catch (const StoreError &error) {
            ++loaded.unreadableCount;
            qCWarning(storeLog, "%s: %s", failureText, error.what());
        }
    }
    return loaded;
}

// The same for a statement that finds one row at most.
template <typename Record, typename Read>
FoundRow<Record> readOneRow(SqliteStatement &select, const QByteArray &failureText, Read read)
{
    LoadedRows<Record> loaded = readRows<Record>(select, failureText.constData(), read);
    if (loaded.rows.isEmpty())
        return FoundRow<Record>(loaded.unreadableCount > 0);
    return FoundRow<Record>(loaded.rows.takeFirst());
}

// The four sync columns, from the given one on.
inline SyncColumns readSyncColumns(const SqliteStatement &row, int first)
{
    return {int(row.integer(first)), int(row.integer(first + 1)), row.text(first + 2),
            row.text(first + 3)};
}
