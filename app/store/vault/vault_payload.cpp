/*
 * Seals a device key as text under the master password and opens such text again, in two forms.
 * The vault's form goes through sealSlowly() and openSlowly(), where scrypt makes the cipher key
 * and AES-256-GCM both hides the text and proves it unaltered. The account's form uses the
 * passphrase cipher instead. Both start from the JSON of payloadText(), and the prefix tells them
 * apart, so that openVaultPayload() can read either.
 */
#include "store/vault/vault_payload.h"

#include "store/file/record_maps.h"
#include "store/file/store_error.h"
#include "store/vault/cipher.h"
#include "store/vault/passphrase_cipher.h"

#include <QJsonDocument>
#include <QJsonObject>

#include <openssl/evp.h>

using namespace Qt::StringLiterals;

static constexpr auto prefix = "s2:"_L1;
// The last key of the object: who has no password can exchange the beginning of a sealed text, but
// not its end.
static constexpr auto versionKey = "version"_L1;
static constexpr auto versionWithProofs = "2"_L1;
static constexpr int saltSize = 16;
static constexpr int nonceSize = 12;
static constexpr int tagSize = 16;

// The same password and salt always give the same key, which is how openSlowly() gets back the one
// that sealSlowly() used. scrypt needs 128 * 8 * 131072 = 134217728 bytes here. The sealed text
// does not record these cost numbers, so changing one makes everything sealed before unreadable.
static QByteArray deriveKey(const QString &password, QByteArrayView salt)
{
    // 128 MB are needed; the library's own limit lies below that.
    constexpr quint64 memoryLimit = 256 * 1024 * 1024;
    const QByteArray secret = password.toUtf8();
    QByteArray key(32, Qt::Uninitialized);
    check(EVP_PBE_scrypt(secret.constData(), size_t(secret.size()), readable(salt),
                         size_t(salt.size()), 131072, 8, 1, memoryLimit, writable(key),
                         size_t(key.size())));
    return key;
}

// After the prefix come salt, nonce, encrypted text and tag in Base64: 100 bytes of text make 16 +
// 12 + 100 + 16 = 144 bytes, thus 192 characters. A fresh salt and nonce make two seals of the
// same text differ.
QString sealSlowly(QByteArrayView text, const QString &password)
{
    const QByteArray salt = randomBytes(saltSize);
    const QByteArray nonce = randomBytes(nonceSize);
    const QByteArray key = deriveKey(password, salt);
    QByteArray body(text.size() + tagSize, Qt::Uninitialized);
    int length = 0;
    const CipherContext context(EVP_CIPHER_CTX_new());
    check(EVP_EncryptInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, readable(key),
                             readable(nonce)));
    check(EVP_EncryptUpdate(context.get(), writable(body), &length, readable(text),
                            int(text.size())));
    check(EVP_EncryptFinal_ex(context.get(), writable(body) + length, &length));
    // The tag exists only after the final step. It goes right behind the encrypted text, which in
    // this mode is as long as the plain one.
    check(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, tagSize,
                              writable(body) + text.size()));
    return prefix + QString::fromLatin1((salt + nonce + body).toBase64());
}

std::optional<QByteArray> openSlowly(const QString &sealed, const QString &password)
{
    QVarLengthArray<uchar, 4096> bytes;
    // Fewer than 44 bytes cannot hold salt, nonce and tag, and the slices below would reach past
    // the end. A sealed empty text has exactly 44 and passes.
    if (!sealed.startsWith(prefix) || !decodeBase64(sealed.mid(prefix.size()).toUtf8(), bytes)
        || bytes.size() < saltSize + nonceSize + tagSize)
        return std::nullopt;
    const QByteArrayView all(bytes.data(), bytes.size());
    const QByteArrayView nonce = all.sliced(saltSize, nonceSize);
    const QByteArrayView body = all.sliced(saltSize + nonceSize).chopped(tagSize);
    QByteArray tag = all.last(tagSize).toByteArray();
    const QByteArray key = deriveKey(password, all.first(saltSize));
    QByteArray text(body.size(), Qt::Uninitialized);
    int length = 0;
    const CipherContext context(EVP_CIPHER_CTX_new());
    check(EVP_DecryptInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, readable(key),
                             readable(nonce)));
    check(EVP_DecryptUpdate(context.get(), writable(text), &length, readable(body),
                            int(body.size())));
    check(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, tagSize, tag.data()));
    // Only this step compares the tag, and it fails alike for a wrong password and for altered
    // bytes. Until then the decrypted text is unproven and must not leave the function.
    if (EVP_DecryptFinal_ex(context.get(), writable(text) + length, &length) != 1)
        return std::nullopt;
    return text;
}

static QString payloadText(const DeviceKey &key)
{
    return uR"({"key":"%1","iv":"%2","verifier":"korvel-security-vault","version":"1"})"_s.arg(
        deviceKeyText(key.key), deviceKeyText(key.iv));
}

QString sealVaultPayload(const DeviceKey &key, const QString &masterPassword)
{
    return sealSlowly(payloadText(key).toUtf8(), masterPassword);
}

QString sealAccountPayload(const DeviceKey &key, const QString &masterPassword,
                           const QString &vaultId, bool hasProofs)
{
    QJsonObject content = QJsonDocument::fromJson(payloadText(key).toUtf8()).object();
    if (!vaultId.isEmpty())
        content["vault"_L1] = vaultId;
    // Replaces the "1" from payloadText(), which is what isWithoutProofs() looks at. QJsonObject
    // keeps its keys sorted, so the version stays behind iv, key, vault and verifier.
    if (hasProofs)
        content[versionKey] = versionWithProofs;
    return encryptWithPassphrase(QString::fromUtf8(toJson(content)), masterPassword);
}

bool isAccountPayloadOpen(const QString &payload, const QString &masterPassword)
{
    const auto content = decryptObjectWithPassphrase(payload, masterPassword);
    return content && !content->value("verifier"_L1).toString().isEmpty();
}

// False does not mean that there are proofs: a wrong password or a payload without a usable device
// key gives it too.
bool isWithoutProofs(const QString &payload, const QString &masterPassword)
{
    const auto content = decryptObjectWithPassphrase(payload, masterPassword);
    // The beginning of another sealed text may have been made to look like a payload's.
    return content && content->value(versionKey) != versionWithProofs
        && parseDeviceKey(content->value("key"_L1).toString(), content->value("iv"_L1).toString());
}

std::optional<QString> vaultIdIn(const QString &payload, const QString &masterPassword)
{
    const auto content = decryptObjectWithPassphrase(payload, masterPassword);
    return content ? std::optional(content->value("vault"_L1).toString()) : std::nullopt;
}

// Goes by the prefix alone and decrypts nothing, so a text that is no payload at all counts as old
// too.
bool isOldVaultPayload(const QString &payload)
{
    return !payload.startsWith(prefix);
}

std::optional<DeviceKey> openVaultPayload(const QString &payload, const QString &masterPassword)
{
    // Decrypted text that is not JSON becomes an empty object, which the missing verifier then
    // turns away.
    std::optional<QJsonObject> content;
    if (isOldVaultPayload(payload))
        content = decryptObjectWithPassphrase(payload, masterPassword);
    else if (const std::optional<QByteArray> json = openSlowly(payload, masterPassword))
        content = QJsonDocument::fromJson(*json).object();
    // Earlier versions wrote another verifier, so any will do.
    if (!content || content->value("verifier"_L1).toString().isEmpty())
        return std::nullopt;
    return parseDeviceKey(content->value("key"_L1).toString(), content->value("iv"_L1).toString());
}
