#pragma once

#include "store/vault/cipher.h"
#include "store/vault/device_key.h"

// Holds the device key in memory and turns texts into the values of encrypted columns and back.
// Every use without a key throws VaultLockedException; a value that was made with another key or
// changed since throws StoreError.
class EncryptionService
{
public:
    EncryptionService();
    Q_DISABLE_COPY_MOVE(EncryptionService)

    bool isLoaded() const { return !m_deviceKey.key.isEmpty(); }
    void requireKey() const;
    const DeviceKey &deviceKey() const { return m_deviceKey; }
    // Loads the key from the key store, if it is there; never makes one.
    QCoro::Task<DeviceKeyAnswer> init(SecureStore &secrets);
    void setKeyMaterial(const DeviceKey &key);
    void forgetKeyMaterial();

    QString encryptText(const QString &text) const;
    QString decryptText(const QString &value) const;

    // The same on UTF-8, for loads of many rows.
    QByteArray encrypt(QByteArrayView text) const;
    QByteArray decrypt(QByteArrayView value) const;
    // Opens only JSON objects.
    QByteArray decryptObject(QByteArrayView value) const;

    // True for the form of earlier versions, which nothing protects against changes.
    static bool isOldValue(QByteArrayView value);

private:
    QByteArray openNewValue(QByteArrayView value) const;
    QByteArray openOldValue(QByteArrayView value) const;

    DeviceKey m_deviceKey;
    // Keyed once: setting the key costs more than opening a short value.
    CipherContext m_encryptor;
    CipherContext m_decryptor;
};
