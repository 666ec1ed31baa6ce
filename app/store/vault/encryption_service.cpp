/*
 * Seals texts with AES-256-GCM under a key derived from the device key, and opens both that form
 * and the older AES-256-CTR form. setKeyMaterial must come first: it keys one context for sealing
 * and one for opening, and each later value only brings its own nonce. The prefix of a value
 * decides which way it is opened. The const methods still change the shared contexts, so one
 * object must not be used by two threads at once.
 */
#include "store/vault/encryption_service.h"

#include "store/file/store_error.h"

#include <QJsonDocument>

using namespace Qt::StringLiterals;

static constexpr QByteArrayView newPrefix = "2:";
static constexpr int nonceSize = 12;
static constexpr int tagSize = 16;

VaultLockedException::VaultLockedException()
    : StoreError(u"VaultLockedException: Security vault is locked."_s)
{ }

[[noreturn]] static void throwDoesNotOpen()
{
    throw StoreError(u"The value does not open with this device's key"_s);
}

EncryptionService::EncryptionService()
    : m_encryptor(EVP_CIPHER_CTX_new())
    , m_decryptor(EVP_CIPHER_CTX_new())
{ }

// A key that is already in memory is answered as Found without touching the key store. Otherwise
// the answer is passed on as it came, so the caller has to look at its outcome.
QCoro::Task<DeviceKeyAnswer> EncryptionService::init(SecureStore &secrets)
{
    if (isLoaded())
        co_return {SecretAnswer::Found, m_deviceKey, {}};
    const DeviceKeyAnswer answer = co_await readDeviceKeyFromSecureStorage(secrets);
    // The user may have opened the vault meanwhile, and its key is the right one.
    if (isLoaded())
        co_return {SecretAnswer::Found, m_deviceKey, {}};
    if (answer.outcome == SecretAnswer::Found)
        setKeyMaterial(answer.key);
    co_return answer;
}

void EncryptionService::setKeyMaterial(const DeviceKey &key)
{
    if (key.key.size() != DeviceKey::keySize || key.iv.size() != DeviceKey::ivSize)
        throw StoreError(u"The device key has the wrong size"_s);
    // Derived, so that the device key itself stays with the old form.
    const QByteArray cipherKey = keyForPurpose(key.key, "korvel-local-2");
    check(EVP_EncryptInit_ex(m_encryptor.get(), EVP_aes_256_gcm(), nullptr, readable(cipherKey),
                             nullptr));
    check(EVP_DecryptInit_ex(m_decryptor.get(), EVP_aes_256_gcm(), nullptr, readable(cipherKey),
                             nullptr));
    // Set last, because isLoaded() looks at this member: it must not report a key before both
    // contexts have theirs.
    m_deviceKey = key;
}

// The reset contexts lose cipher and key but can be used again, since setKeyMaterial gives them
// both anew.
void EncryptionService::forgetKeyMaterial()
{
    EVP_CIPHER_CTX_reset(m_encryptor.get());
    EVP_CIPHER_CTX_reset(m_decryptor.get());
    m_deviceKey = {};
}

void EncryptionService::requireKey() const
{
    if (!isLoaded())
        throw VaultLockedException();
}

QString EncryptionService::encryptText(const QString &text) const
{
    return QString::fromLatin1(encrypt(text.toUtf8()));
}

QString EncryptionService::decryptText(const QString &value) const
{
    return QString::fromUtf8(decrypt(value.toUtf8()));
}

QByteArray EncryptionService::encrypt(QByteArrayView text) const
{
    requireKey();
    QByteArray sealed = randomBytes(nonceSize);
    // The layout is nonce, ciphertext, tag. GCM adds no padding, so a text of 5 bytes gives 12 + 5
    // + 16 = 33 bytes, which are 44 characters in Base64 and 46 with the prefix.
    sealed.resize(nonceSize + text.size() + tagSize);
    uchar *body = writable(sealed) + nonceSize;
    int length = 0;
    // Null for cipher and key keeps those of setKeyMaterial; only the nonce is new. Under one key
    // GCM must not see the same nonce twice, hence the random one for each value.
    check(EVP_EncryptInit_ex(m_encryptor.get(), nullptr, nullptr, nullptr, readable(sealed)));
    check(EVP_EncryptUpdate(m_encryptor.get(), body, &length, readable(text), int(text.size())));
    check(EVP_EncryptFinal_ex(m_encryptor.get(), body + length, &length));
    // The tag exists only after the final step, and it goes right behind the ciphertext.
    check(
        EVP_CIPHER_CTX_ctrl(m_encryptor.get(), EVP_CTRL_AEAD_GET_TAG, tagSize, body + text.size()));
    return newPrefix.toByteArray() + sealed.toBase64();
}

// The older form is bare Base64, which has no colon, so it cannot be taken for the new one.
bool EncryptionService::isOldValue(QByteArrayView value)
{
    return !value.startsWith(newPrefix);
}

QByteArray EncryptionService::decrypt(QByteArrayView value) const
{
    requireKey();
    return isOldValue(value) ? openOldValue(value) : openNewValue(value);
}

QByteArray EncryptionService::decryptObject(QByteArrayView value) const
{
    const QByteArray json = decrypt(value);
    // The tag of a new value vouches for its text; parsing every row would treble the time of a
    // load.
    const bool isObject = isOldValue(value) ? QJsonDocument::fromJson(json).isObject()
                                            : json.startsWith('{') && json.endsWith('}');
    if (!isObject)
        throwDoesNotOpen();
    return json;
}

QByteArray EncryptionService::openNewValue(QByteArrayView value) const
{
    QVarLengthArray<uchar, 4096> sealed;
    // An empty text still takes 28 bytes, nonce and tag; anything shorter would make the size
    // below negative.
    if (!decodeBase64(value.sliced(newPrefix.size()), sealed)
        || sealed.size() < nonceSize + tagSize)
        throwDoesNotOpen();
    const int size = int(sealed.size()) - nonceSize - tagSize;
    QByteArray text(size, Qt::Uninitialized);
    int length = 0;
    check(EVP_DecryptInit_ex(m_decryptor.get(), nullptr, nullptr, nullptr, sealed.data()));
    check(EVP_DecryptUpdate(m_decryptor.get(), writable(text), &length, sealed.data() + nonceSize,
                            size));
    check(EVP_CIPHER_CTX_ctrl(m_decryptor.get(), EVP_CTRL_AEAD_SET_TAG, tagSize,
                              sealed.data() + nonceSize + size));
    // The final step compares the tag, which must be set before it. Until it succeeds the
    // decrypted bytes are unproven, so they must not leave this function earlier.
    if (EVP_DecryptFinal_ex(m_decryptor.get(), writable(text) + size, &length) != 1)
        throwDoesNotOpen();
    return text;
}

QByteArray EncryptionService::openOldValue(QByteArrayView value) const
{
    QVarLengthArray<uchar, 4096> sealed;
    if (!decodeBase64(value, sealed))
        throwDoesNotOpen();
    // A context of its own, since this form uses another cipher and the device key itself;
    // m_decryptor would lose its key and fail on the next new value.
    const CipherContext context(EVP_CIPHER_CTX_new());
    QByteArray padded(sealed.size(), Qt::Uninitialized);
    int length = 0;
    check(EVP_DecryptInit_ex(context.get(), EVP_aes_256_ctr(), nullptr, readable(m_deviceKey.key),
                             readable(m_deviceKey.iv)));
    check(EVP_DecryptUpdate(context.get(), writable(padded), &length, sealed.data(),
                            int(sealed.size())));
    const std::optional<QByteArray> text = withoutPadding(padded);
    // Another key passes the padding test once in 255 times.
    if (!text || !text->isValidUtf8())
        throwDoesNotOpen();
    return *text;
}
