#include "store/profiles/others_versions.h"

#include "store/file/local_store.h"
#include "store/vault/encrypted_columns.h"

using namespace Qt::StringLiterals;

struct StoredRow
{
    QByteArray table;
    QString name;
    QString changedAt;
};

static std::optional<StoredRow> findRow(SqliteDatabase &database, const QString &id)
{
    for (const char *table : syncedTables()) {
        SqliteStatement row
            = database.prepare(QByteArray("SELECT name, sync_last_local_change_at FROM ") + table
                               + " WHERE id = ? AND sync_deleted = 0");
        if (row.bind(id).next())
            return StoredRow{table, row.text(0), row.text(1)};
    }
    return std::nullopt;
}

// As an entry that no account has.
static QString copyRow(SqliteDatabase &database, const QByteArray &table, const QString &id,
                       const QString &name)
{
    QByteArrayList columns;
    SqliteStatement info = database.prepare(
        "SELECT name FROM pragma_table_info('" + table
        + "') WHERE name NOT IN ('id', 'name', 'sync_dirty', 'sync_last_cloud_updated_at',"
          " 'sync_seen')");
    while (info.next())
        columns.append(info.bytes(0).toByteArray());
    const QByteArray others = columns.join(", ");
    const QString copyId = generateUuidV4();
    database.run("INSERT INTO " + table + " (id, name, sync_dirty, " + others + ") SELECT ?, ?, 1, "
                     + others + " FROM " + table + " WHERE id = ?",
                 copyId, name, id);
    return copyId;
}

void OthersVersions::noteRead(SqliteDatabase &database, const QString &id)
{
    if (const auto row = findRow(database, id))
        m_known.insert(id, row->changedAt);
}

QList<OthersVersions::Seen> OthersVersions::beforeWrite(SqliteDatabase &database,
                                                        const QSet<QString> &edited,
                                                        const QString &olderName) const
{
    QList<Seen> seen;
    for (const QString &id : edited) {
        const auto row = findRow(database, id);
        if (!row)
            continue;
        Seen entry{id, row->changedAt, {}};
        if (m_known.value(id, row->changedAt) != row->changedAt) {
            QString name = olderName;
            name.replace("{name}"_L1, row->name);
            entry.copyId = copyRow(database, row->table, id, name);
        }
        seen.append(entry);
    }
    return seen;
}

QList<OthersVersions::Seen> OthersVersions::afterWrite(SqliteDatabase &database,
                                                       const QList<Seen> &before)
{
    QList<Seen> changed;
    for (const Seen &entry : before) {
        const auto row = findRow(database, entry.id);
        if (row && row->changedAt != entry.changedAt) {
            changed.append({entry.id, row->changedAt, entry.copyId});
        } else if (!entry.copyId.isNull()) { // nothing was written over it
            for (const char *table : syncedTables())
                database.run(QByteArray("DELETE FROM ") + table + " WHERE id = ?", entry.copyId);
        }
    }
    return changed;
}

void OthersVersions::noteWritten(const QList<Seen> &changed)
{
    for (const Seen &entry : changed)
        m_known.insert(entry.id, entry.changedAt);
}
