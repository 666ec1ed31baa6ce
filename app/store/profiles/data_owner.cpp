#include "store/profiles/data_owner.h"

#include "platform/preferences_store.h"
#include "store/file/local_store.h"
#include "store/file/store_log.h"
#include "store/vault/encrypted_columns.h"

using namespace Qt::StringLiterals;

static const QString ownerKey = u"account_data_owner"_s;

QString dataOwner(PreferencesStore &preferences)
{
    return preferences.value(ownerKey).toString();
}

QString setDataOwner(PreferencesStore &preferences, const QString &userId)
{
    return preferences.store(ownerKey, userId);
}

int countEntries(LocalStore &store)
{
    int count = 0;
    const auto add = [&](const QByteArray &rows) {
        SqliteStatement select = store.database().prepare("SELECT count(*) FROM " + rows);
        if (select.next())
            count += int(select.integer(0));
    };
    for (const char *table : syncedTables())
        add(table + QByteArray(" WHERE sync_deleted = 0"));
    add("query_history WHERE bookmarked = 1");
    return count;
}

void countAsNeverSynced(LocalStore &store, PreferencesStore &preferences)
{
    store.transaction([&store] {
        for (const char *table : syncedTables()) {
            SqliteDatabase &database = store.database();
            database.run(QByteArray("DELETE FROM ") + table + " WHERE sync_deleted = 1");
            database.run(QByteArray("UPDATE ") + table
                         + " SET sync_dirty = 1, sync_last_cloud_updated_at = NULL,"
                           " sync_seen = NULL");
        }
        store.database().run("UPDATE query_history SET sync_last_cloud_updated_at = NULL");
        store.database().run("UPDATE security_vault SET sync_dirty = 1,"
                             " sync_last_cloud_updated_at = NULL");
    });
    for (const QString &name : {u"sync_deleted_saved_query_ids"_s, u"sync_earlier_passwords"_s})
        preferences.setValue(name, {});
    forgetSyncSettings(preferences, dataOwner(preferences));
}

void forgetSyncSettings(PreferencesStore &preferences, const QString &userId)
{
    for (const QString &name : {u"last_sync_time"_s, u"cloud_sync_disabled_"_s + userId,
                                u"sync_setup_banner_dismissed_"_s + userId})
        preferences.setValue(name, {});
    if (const QString error = preferences.save(); !error.isEmpty())
        qCWarning(storeLog, "Forgetting the sync settings failed: %s", qUtf8Printable(error));
}
