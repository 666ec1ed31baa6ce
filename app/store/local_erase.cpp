#include "store/local_erase.h"

#include "flow/flow.h"
#include "platform/preferences_store.h"
#include "store/file/local_store.h"
#include "store/vault/encryption_service.h"
#include "store/vault/secret_entries.h"
#include "store/vault/secure_store.h"

#include <QElapsedTimer>

using namespace Qt::StringLiterals;

LocalErase::LocalErase(LocalStore &store, SecureStore &secrets, EncryptionService &encryption,
                       PreferencesStore &preferences, std::chrono::milliseconds patience)
    : m_store(store)
    , m_secrets(secrets)
    , m_encryption(encryption)
    , m_preferences(preferences)
    , m_patience(patience)
{ }

QString LocalErase::begin()
{
    try {
        m_store.eraseAll(true);
    } catch (const StoreError &error) {
        return error.text();
    }
    return {};
}

bool LocalErase::isBegun() const
{
    try {
        return m_store.isHalfErased();
    } catch (const StoreOpenError &) {
        return false; // whoever needs the file learns why it does not open
    }
}

// Those of the program itself stay: language, theme, and the number that tells this device from the
// user's others.
static bool belongsToUser(const QString &name)
{
    if (name == "sync_device_id"_L1)
        return false;
    for (const QLatin1StringView beginning :
         {"account_"_L1, "auth_"_L1, "security_"_L1, "vault_"_L1, "sync"_L1, "last_sync"_L1,
          "cloud_sync_"_L1, "sp_db_"_L1}) {
        if (name.startsWith(beginning))
            return true;
    }
    return false;
}

QString LocalErase::erasePreferences()
{
    for (const QString &name : m_preferences.names()) {
        if (belongsToUser(name))
            m_preferences.setValue(name, {});
    }
    return m_preferences.save();
}

QCoro::Task<void> LocalErase::finish()
{
    m_encryption.forgetKeyMaterial();
    m_secrets.mayAskUser();
    QString failure;
    QElapsedTimer clock;
    clock.start();
    for (const QLatin1StringView entry : SecretEntry::all) {
        const SecretAnswer removed = co_await whileAlive(this, m_secrets.remove(entry));
        // A machine without a key store has nothing in it.
        if (removed.outcome != SecretAnswer::Absent && removed.outcome != SecretAnswer::NoKeyStore)
            failure = removed.text;
        if (!failure.isEmpty() && clock.elapsed() >= m_patience.count())
            break; // the next try takes the rest
    }
    if (const QString error = erasePreferences(); !error.isEmpty())
        failure = error;
    m_store.eraseAll(!failure.isEmpty()); // something may have been saved since it began
    if (!failure.isEmpty())
        throw StoreError(failure);
}
