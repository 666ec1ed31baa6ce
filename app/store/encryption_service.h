#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QString>

#include <memory>

struct evp_cipher_ctx_st;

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

// Holds the device key in memory and turns texts into the values of encrypted columns and back.
// Every use without a key throws VaultLockedException.
class EncryptionService
{
public:
    EncryptionService();
    ~EncryptionService();
    Q_DISABLE_COPY_MOVE(EncryptionService)

    bool isLoaded() const { return !m_deviceKey.key.isEmpty(); }
    void setKeyMaterial(const DeviceKey &key);
    void forgetKeyMaterial();
    const DeviceKey &deviceKey() const { return m_deviceKey; }

    QString encryptText(const QString &text) const;
    // Throws StoreError when the value was not made with this key or was changed since.
    QString decryptText(const QString &value) const;

    // The same on UTF-8 bytes, for loads of many rows.
    QByteArray encrypt(QByteArrayView text) const;
    QByteArray decrypt(QByteArrayView value) const;
    // Only a JSON object opens.
    QByteArray decryptObject(QByteArrayView value) const;

    // Values of earlier versions, which nothing protects against changes.
    static bool isOldValue(QByteArrayView value);

private:
    QByteArray openNewValue(QByteArrayView value) const;
    QByteArray openOldValue(QByteArrayView value) const;

    using CipherContext = std::unique_ptr<evp_cipher_ctx_st, void (*)(evp_cipher_ctx_st *)>;
    DeviceKey m_deviceKey;
    CipherContext m_encryptor;
    CipherContext m_decryptor; // keyed once: setting the key costs more than opening a short value
};
