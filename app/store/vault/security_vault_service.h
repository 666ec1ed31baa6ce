#pragma once

#include "platform/preferences_store.h"
#include "store/vault/device_key.h"

#include <QLockFile>
#include <QObject>

class EncryptionService;
class LocalStore;
class SecureStore;

// The life of the device key: found, taken over from an earlier version, or made when nothing saved
// can depend on another one.
class SecurityVaultService : public QObject
{
    Q_OBJECT

public:
    SecurityVaultService(LocalStore &store, SecureStore &secrets, EncryptionService &encryption,
                         PreferencesStore &preferences);

    // Ends with the key in memory or throws DeviceKeyError. A key that exists is never replaced,
    // and a new one is used only after the key store gave it back.
    QCoro::Task<void> ensureDeviceKey();

private:
    QCoro::Task<void> takeLock(std::shared_ptr<QLockFile> lock);
    std::optional<DeviceKey> readLegacyDeviceKey() const;
    QCoro::Task<void> cleanupLegacyKeys();

    LocalStore &m_store;
    SecureStore &m_secrets;
    EncryptionService &m_encryption;
    PreferencesStore &m_preferences;
};
