#include "store/vault/security_vault_service.h"

#include "flow/flow.h"
#include "store/file/local_store.h"
#include "store/file/store_log.h"
#include "store/file/store_problem.h"
#include "store/vault/encrypted_columns.h"
#include "store/vault/encryption_service.h"
#include "store/vault/secure_store.h"

#include <QCoroTimer>

using namespace Qt::StringLiterals;

// Earlier versions kept the key among the preferences.
static constexpr auto legacyKey = "sp_db_encryption_key"_L1;
static constexpr auto legacyIv = "sp_db_encryption_iv"_L1;

static void throwUnlessKnown(const DeviceKeyAnswer &answer)
{
    if (answer.outcome == SecretAnswer::Locked)
        throw DeviceKeyError(StoreProblem::KeyStoreLocked, answer.errorText);
    if (answer.outcome == SecretAnswer::Failed)
        throw DeviceKeyError(StoreProblem::KeyStoreFails, answer.errorText);
}

SecurityVaultService::SecurityVaultService(LocalStore &store, SecureStore &secrets,
                                           EncryptionService &encryption,
                                           PreferencesStore &preferences)
    : m_store(store)
    , m_secrets(secrets)
    , m_encryption(encryption)
    , m_preferences(preferences)
{ }

QCoro::Task<void> SecurityVaultService::ensureDeviceKey()
{
    DeviceKeyAnswer answer = co_await whileAlive(this, m_encryption.init(m_secrets));
    throwUnlessKnown(answer);
    if (answer.outcome == SecretAnswer::Found)
        co_return;

    // Two copies of the program that start on a new device would each make a key, and the second
    // would replace the first: what is known is asked again under the lock.
    const auto lock = std::make_shared<QLockFile>(m_store.filePath() + u".lock"_s);
    co_await whileAlive(this, takeLock(lock));
    answer = co_await whileAlive(this, m_encryption.init(m_secrets));
    throwUnlessKnown(answer);
    if (answer.outcome == SecretAnswer::Found)
        co_return;

    const std::optional<DeviceKey> legacy = readLegacyDeviceKey();
    if (!legacy && hasSavedSecrets(m_store.database()))
        throw DeviceKeyError(StoreProblem::KeyMissing,
                             u"The key store has no entry for the device key"_s);
    const DeviceKey key = legacy ? *legacy : generateDeviceKeyMaterial();
    answer = co_await whileAlive(this, writeDeviceKey(m_secrets, key));
    throwUnlessKnown(answer);
    m_encryption.setKeyMaterial(key);
    if (legacy)
        co_await whileAlive(this, cleanupLegacyKeys());
}

QCoro::Task<void> SecurityVaultService::takeLock(std::shared_ptr<QLockFile> lock)
{
    // The other copy may be waiting for the user to type the keyring's password: only the end of
    // its process makes the lock void, no time does.
    lock->setStaleLockTime(0);
    while (!lock->tryLock(0)) {
        if (lock->error() != QLockFile::LockFailedError)
            throw StoreOpenError(StoreOpenError::Unusable,
                                 u"The lock file beside the database cannot be written"_s);
        co_await QCoro::sleepFor(std::chrono::milliseconds(100));
    }
}

std::optional<DeviceKey> SecurityVaultService::readLegacyDeviceKey() const
{
    const QString key = m_preferences.value(legacyKey).toString();
    const QString iv = m_preferences.value(legacyIv).toString();
    if (key.isEmpty() || iv.isEmpty())
        return std::nullopt;
    const std::optional<DeviceKey> parsed = parseDeviceKey(key, iv);
    if (!parsed)
        qCWarning(storeLog, "SecurityVaultService: legacy SP read failed: the value is no key");
    return parsed;
}

QCoro::Task<void> SecurityVaultService::cleanupLegacyKeys()
{
    for (const QLatin1StringView name :
         {legacyKey, "sp_db_encryption_key_sig"_L1, legacyIv, "sp_db_encryption_iv_sig"_L1})
        m_preferences.setValue(name, {});
    if (const QString error = m_preferences.save(); !error.isEmpty())
        qCWarning(storeLog, "SecurityVaultService: legacy SP cleanup failed: %s",
                  qUtf8Printable(error));
    const SecretAnswer removed
        = co_await whileAlive(&m_secrets, m_secrets.remove(u"sync_master_password"_s));
    if (removed.outcome != SecretAnswer::Absent)
        qCWarning(storeLog, "SecurityVaultService: legacy master password cleanup failed: %s",
                  qUtf8Printable(removed.text));
}
