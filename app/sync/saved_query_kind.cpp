/*
 * Treats the bookmarked runs of the query history as entries of the account. The table has no mark
 * for changes or deletions: a run without a cloud time is waiting, and the ids of deleted ones lie
 * in the preferences, from where DeletedQueries brings them. states(), hasWaiting() and find()
 * join both sources, and a bookmarked run wins over its id among the deleted. The values follow
 * the order of queryColumns from reading to inserting.
 */
#include "sync/saved_query_kind.h"

#include "platform/preferences_store.h"
#include "store/file/record_maps.h"
#include "store/file/sqlite.h"
#include "store/file/store_error.h"
#include "store/file/sync_columns.h"
#include "ui/app_settings.h"

using namespace Qt::StringLiterals;

static const QString deletedKey = u"sync_deleted_saved_query_ids"_s;

// Takes a copy of the ids at this moment; what is deleted later needs a new object.
DeletedQueries::DeletedQueries(const PreferencesStore &preferences)
    : ids(preferences.value(deletedKey).toStringList())
{ }

// Decides how a value looks in JSON, and whether an absent one is stored as null or as 0 or an
// empty text.
struct QueryColumn
{
    QLatin1StringView name;
    bool isNumber;
    bool canBeNull;
};
// The order is repeated in selectQueries after its first two columns and in the insert of write().
// The time of the run has to stay last, since valuesOf() finds it there.
static constexpr QueryColumn queryColumns[] = {
    {"connection_name"_L1, false, false}, {"query"_L1, false, false},
    {"status"_L1, false, false},          {"duration_ms"_L1, true, false},
    {"error_message"_L1, false, true},    {"row_count"_L1, true, true},
    {"executed_at"_L1, false, false},
};

// Ends within its condition on purpose: find() appends another one to it.
static constexpr char selectQueries[]
    = "SELECT uuid, sync_last_cloud_updated_at, connection_name, query, status, duration_ms,"
      " error_message, row_count, executed_at FROM query_history WHERE bookmarked = 1";

SavedQueryKind::SavedQueryKind()
    : SyncKind(u"saved_queries"_s, {}, u"sync_saved_queries"_s)
{ }

bool SavedQueryKind::isWanted(const AppSettings &settings) const
{
    return settings.syncSavedQueries;
}

// Needs all seven values. The entry that find() gives for a deleted query has none, so it must not
// come here.
QJsonObject SavedQueryKind::contentOf(const QList<QByteArray> &values,
                                      const EncryptionService &) const
{
    QJsonObject content;
    qsizetype place = 0;
    for (const QueryColumn &column : queryColumns) {
        const QByteArray &value = values[place++];
        if (value.isNull())
            content[column.name] = QJsonValue::Null;
        else if (column.isNumber)
            content[column.name] = value.toLongLong();
        else
            content[column.name] = QString::fromUtf8(value);
    }
    return content;
}

QList<QByteArray> SavedQueryKind::valuesOf(const QJsonObject &content,
                                           const EncryptionService &) const
{
    QList<QByteArray> values;
    for (const QueryColumn &column : queryColumns) {
        const QJsonValue value = content.value(column.name);
        // An absent duration_ms becomes 0, an absent query an empty text, and an absent row_count
        // null. Adding to an empty array below keeps an empty text from turning into null.
        if (value.isNull() || value.isUndefined())
            values.append(column.canBeNull ? QByteArray() : QByteArray(column.isNumber ? "0" : ""));
        else
            values.append(QByteArray("") + value.toVariant().toString().toUtf8());
    }
    // A content without the time of its run gets the present local time, so that the column is
    // never empty.
    if (values.last().isEmpty())
        values.last() = localNowText().toUtf8();
    return values;
}

// The whole content travels as one object in one field, so no other field has to be filled.
QJsonObject SavedQueryKind::rowOf(const QString &id, const QJsonObject &content) const
{
    return {{"encrypted_details"_L1, textOfObject(id, content)}};
}

std::optional<QJsonObject> SavedQueryKind::contentIn(const QJsonObject &row) const
{
    return objectIn(row, "encrypted_details"_L1);
}

// Line breaks and repeated spaces shrink to single spaces before the cut at 60 characters. A row
// that has its query only within the details gives an empty name.
QString SavedQueryKind::nameOf(const QJsonObject &contentOrRow) const
{
    return contentOrRow.value("query"_L1).toString().simplified().left(60);
}

// The missing cloud time is what makes an entry dirty. The time of change and the fingerprints
// stay unset, as the table is not asked for them.
static EntryState readState(const SqliteStatement &row)
{
    const QString notedTime = row.text(1);
    return {.id = row.text(0), .isDirty = notedTime.isNull(), .notedTime = notedTime};
}

QList<EntryState> SavedQueryKind::states(SqliteDatabase &database,
                                         const DeletedQueries &deleted) const
{
    QList<EntryState> states;
    // A copy from which the bookmarked ones are struck; what remains is really deleted. With a and
    // b in the list and only a bookmarked, a is reported as saved and b as deleted.
    QStringList ids = deleted.ids;
    SqliteStatement rows = database.prepare(selectQueries);
    while (rows.next()) {
        states.append(readState(rows));
        ids.removeAll(states.last().id);
    }
    for (const QString &id : std::as_const(ids))
        states.append({.id = id, .isDirty = true, .isDeleted = true});
    return states;
}

bool SavedQueryKind::hasWaiting(SqliteDatabase &database, const DeletedQueries &deleted) const
{
    // What is saved after all does not count as deleted.
    const auto isDeleted = [&](const QString &id) {
        return !database.prepare("SELECT 1 FROM query_history WHERE uuid = ? AND bookmarked = 1")
                    .bind(id)
                    .next();
    };
    return std::ranges::any_of(deleted.ids, isDeleted)
        || database
               .prepare("SELECT 1 FROM query_history WHERE bookmarked = 1"
                        " AND sync_last_cloud_updated_at IS NULL LIMIT 1")
               .next();
}

std::optional<StoredEntry> SavedQueryKind::find(SqliteDatabase &database,
                                                const DeletedQueries &deleted,
                                                const QString &id) const
{
    SqliteStatement row = database.prepare(QByteArray(selectQueries) + " AND uuid = ?");
    // The run is looked up before the list of deleted ids, so one that is bookmarked again is not
    // taken for deleted.
    if (row.bind(id).next()) {
        StoredEntry entry{readState(row), {}};
        // Columns 0 and 1 went into the state; the seven values follow in 2 to 8.
        for (int column = 2; column < 2 + int(std::size(queryColumns)); ++column)
            entry.values.append(row.isNull(column) ? QByteArray()
                                                   : row.bytes(column).toByteArray());
        return entry;
    }
    if (!deleted.ids.contains(id))
        return std::nullopt;
    return StoredEntry{{.id = id, .isDirty = true, .isDeleted = true}, {}};
}

void SavedQueryKind::write(SqliteDatabase &database, const StoredEntry &entry) const
{
    // The run may still stand in the history.
    if (database.run("UPDATE query_history SET bookmarked = 1, sync_last_cloud_updated_at = ?"
                     " WHERE uuid = ?",
                     entry.state.notedTime, entry.state.id)
        > 0)
        return;
    // Reached only if no run has this id. One that exists got its bookmark and time above and
    // keeps its own columns, so the values are not written to it.
    SqliteStatement insert = database.prepare(
        "INSERT INTO query_history (bookmarked, uuid, sync_last_cloud_updated_at, connection_name,"
        " query, status, duration_ms, error_message, row_count, executed_at)"
        " VALUES (1, ?, ?, ?, ?, ?, ?, ?, ?, ?)");
    insert.bind(entry.state.id).bind(entry.state.notedTime);
    for (const QByteArray &value : entry.values)
        insert.bind(value);
    insert.run();
}

// A dirty state is stored by emptying the cloud time, from which readState() derives it again.
// Runs without a bookmark are left alone.
void SavedQueryKind::writeState(SqliteDatabase &database, const EntryState &state) const
{
    database.run("UPDATE query_history SET sync_last_cloud_updated_at = ?"
                 " WHERE uuid = ? AND bookmarked = 1",
                 state.isDirty ? QString() : state.notedTime, state.id);
}

void SavedQueryKind::noteSent(SqliteDatabase &database, const EntryState &sent) const
{
    EntryState state = sent;
    // Otherwise writeState() would drop the time that has just been noted, and the query would be
    // sent again.
    state.isDirty = false;
    writeState(database, state);
}

// Takes the bookmark only; the run stays in the history. With its time cleared it counts as
// waiting if it is bookmarked again.
void SavedQueryKind::remove(SqliteDatabase &database, const QString &id) const
{
    database.run("UPDATE query_history SET bookmarked = 0, sync_last_cloud_updated_at = NULL"
                 " WHERE uuid = ?",
                 id);
}

// Without its bookmark it would go on in the history.
void SavedQueryKind::erase(SqliteDatabase &database, const QString &id) const
{
    database.run("DELETE FROM query_history WHERE uuid = ?", id);
}

void SavedQueryKind::forgetDeleted(PreferencesStore &preferences, const QStringList &ids) const
{
    // Read again rather than taken from a DeletedQueries, so that ids which were added since then
    // are not lost when the list is stored.
    const QStringList known = preferences.value(deletedKey).toStringList();
    QStringList deleted = known;
    deleted.removeIf([&ids](const QString &id) { return ids.contains(id); });
    if (deleted == known)
        return;
    const QVariant rest = deleted.isEmpty() ? QVariant() : QVariant(deleted);
    // Throws, so that the caller does not go on as if the ids were forgotten; they would still be
    // reported as deleted.
    if (const QString error = preferences.store(deletedKey, rest); !error.isEmpty())
        throw StoreError(error);
}
