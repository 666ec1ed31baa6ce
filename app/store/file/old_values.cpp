/*
 * Finds encrypted column values that still have an old form, rewrites them, and vacuums the file
 * while such values show that deleted text may remain in it. Both jobs use the same search over
 * encryptedColumns(). The wipe has to look before the rewriting, which takes away the values that
 * it goes by.
 */
#include "store/file/old_values.h"

#include "platform/preferences_store.h"
#include "store/file/local_store.h"
#include "store/file/store_log.h"
#include "store/vault/encrypted_columns.h"
#include "store/vault/encryption_service.h"

#include <QCryptographicHash>

using namespace Qt::StringLiterals;

static const QString wipedKey = u"vault_wiped_values"_s;

struct OldValue
{
    qint64 row;
    QByteArray value;
    bool isDeleted;
};

// Collects all matches before returning, so that the caller's updates do not run while the select
// still steps through the same table. The condition also leaves out NULL, which is never <> ''.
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
    // Empty but not null: bind() would turn a null array into NULL, which a NOT NULL column
    // refuses.
    if (old.isDeleted)
        return QByteArray("");
    try {
        return encryption.encrypt(column.holdsObject ? encryption.decryptObject(old.value)
                                                     : encryption.decrypt(old.value));
    } catch (const StoreError &) {
        return std::nullopt;
    }
}

static void rewriteAll(SqliteDatabase &database, const EncryptionService &encryption)
{
    for (const EncryptedColumn &column : encryptedColumns()) {
        for (const OldValue &old : findOldValues(database, column)) {
            // Nothing but this column changes, or every profile would count as edited.
            if (const auto value = newForm(old, column, encryption))
                database.run(QByteArray("UPDATE ") + column.table + " SET " + column.name
                                 + " = ? WHERE rowid = ?",
                             *value, old.row);
        }
    }
}

// Tells them from others; empty without any.
static QString digestOfOldValues(SqliteDatabase &database)
{
    QCryptographicHash digest(QCryptographicHash::Sha256);
    bool hasAny = false;
    for (const EncryptedColumn &column : encryptedColumns()) {
        for (const OldValue &old : findOldValues(database, column)) {
            // The line end keeps neighbours apart: "ab", "c" and "a", "bc" would else give the
            // same digest.
            digest.addData(old.value + '\n');
            hasAny = true;
        }
    }
    return hasAny ? QString::fromLatin1(digest.result().toBase64()) : QString();
}

QCoro::Task<void> wipeDeletedText(LocalStore &store, PreferencesStore &preferences)
{
    try {
        const QString values = digestOfOldValues(store.database());
        if (values.isEmpty() || preferences.value(wipedKey) == values)
            co_return;
        const auto wipe = [](SqliteDatabase &database) {
            // Rebuilds the file without its freed pages. SQLite refuses this inside a transaction.
            database.execute("VACUUM");
            return true;
        };
        co_await store.beside(wipe);
        // Noted only after the vacuum went through, so that a failed one is tried again.
        if (const QString error = preferences.store(wipedKey, values); !error.isEmpty())
            throw StoreError(error);
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Wiping deleted text failed: %s", error.what());
    }
}

void rewriteOldValues(LocalStore &store, const EncryptionService &encryption)
{
    try {
        // An update that fails undoes them all; a value that does not open only skips its own row.
        store.transaction([&] { rewriteAll(store.database(), encryption); });
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Rewriting old values failed: %s", error.what());
    }
}
