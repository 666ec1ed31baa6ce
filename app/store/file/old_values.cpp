#include "store/file/old_values.h"

#include "store/file/local_store.h"
#include "store/file/store_log.h"
#include "store/vault/encrypted_columns.h"
#include "store/vault/encryption_service.h"

struct OldValue
{
    qint64 row;
    QByteArray value;
    bool isDeleted;
};

static QList<OldValue> findOldValues(SqliteDatabase &database, const EncryptedColumn &column)
{
    QList<OldValue> found;
    SqliteStatement select
        = database.prepare(QByteArray("SELECT rowid, ") + column.name + ", "
                           + (column.canBeMarkedDeleted ? "sync_deleted" : "0") + " FROM "
                           + column.table + " WHERE " + column.name + " <> ''");
    while (select.next()) {
        if (EncryptionService::isOldValue(select.bytes(1)))
            found.append(
                {select.integer(0), select.bytes(1).toByteArray(), select.integer(2) == 1});
    }
    return found;
}

static std::optional<QByteArray> newForm(const OldValue &old, const EncryptedColumn &column,
                                         const EncryptionService &encryption)
{
    if (old.isDeleted)
        return QByteArray("");
    try {
        return encryption.encrypt(column.holdsObject ? encryption.decryptObject(old.value)
                                                     : encryption.decrypt(old.value));
    } catch (const StoreError &) {
        return std::nullopt;
    }
}

static int rewriteAll(SqliteDatabase &database, const EncryptionService &encryption)
{
    int rewritten = 0;
    for (const EncryptedColumn &column : encryptedColumns()) {
        for (const OldValue &old : findOldValues(database, column)) {
            // Nothing but this column changes, or every profile would count as edited.
            if (const auto value = newForm(old, column, encryption))
                rewritten += database.run(QByteArray("UPDATE ") + column.table + " SET "
                                              + column.name + " = ? WHERE rowid = ?",
                                          *value, old.row);
        }
    }
    return rewritten;
}

void rewriteOldValues(LocalStore &store, const EncryptionService &encryption)
{
    try {
        SqliteDatabase &database = store.database();
        const int rewritten = store.transaction([&] { return rewriteAll(database, encryption); });
        // Free pages may still hold old text.
        if (rewritten > 0)
            database.execute("VACUUM");
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Rewriting old values failed: %s", error.what());
    }
}
