#pragma once

#include "platform/secret_store.h"

#include <QByteArray>
#include <QCoroTask>

class SecureStore;

// The key that opens this device's data, with the start vector that values of earlier versions and
// the vault need.
struct DeviceKey
{
    static constexpr int keySize = 32;
    static constexpr int ivSize = 16;

    QByteArray key;
    QByteArray iv;

    bool operator==(const DeviceKey &) const = default;
};

// What the key store knows of the device key. A pair of which one half is missing is absent.
struct DeviceKeyAnswer
{
    SecretAnswer::Outcome outcome = SecretAnswer::Failed;
    DeviceKey key; // when found
    QString errorText; // when locked or failed
};

DeviceKey generateDeviceKeyMaterial();

// The pair as its two entries hold it: base64 in the URL-safe alphabet. Reading takes both
// alphabets and gives nothing for texts that are no key.
QString deviceKeyText(const QByteArray &bytes);
std::optional<DeviceKey> parseDeviceKey(const QString &keyText, const QString &ivText);

// A store that fails is asked again a few times; a locked one only once, since it may ask the user
// for a password each time.
QCoro::Task<DeviceKeyAnswer> readDeviceKeyFromSecureStorage(SecureStore &secrets);

// Stores both entries and reads them back. Found means that they are there; the answer is never
// absent.
QCoro::Task<DeviceKeyAnswer> writeDeviceKey(SecureStore &secrets, DeviceKey key);
