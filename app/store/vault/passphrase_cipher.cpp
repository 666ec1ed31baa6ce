/*
 * Seals a text with AES-256-CBC under the SHA-256 of a passphrase, and opens it again. A sealed
 * value is the Base64 of the start vector, a colon and the Base64 of the ciphertext. Both
 * directions run through one cipher function. When opening, every failure ends as an empty text or
 * no object, while sealing throws StoreError.
 */
#include "store/vault/passphrase_cipher.h"

#include "store/file/store_error.h"
#include "store/vault/cipher.h"

#include <QCryptographicHash>
#include <QJsonDocument>

using namespace Qt::StringLiterals;

static constexpr int ivSize = 16;

static QByteArray passphraseKey(const QString &passphrase)
{
    return QCryptographicHash::hash(passphrase.toUtf8(), QCryptographicHash::Sha256);
}

// Runs AES-256-CBC with its padding; nothing when the bytes do not fit the key.
static std::optional<QByteArray> runCipher(bool encrypts, QByteArrayView input,
                                           const QString &passphrase, QByteArrayView iv)
{
    const auto *in = reinterpret_cast<const uchar *>(input.data());
    // The padding adds 1 to 16 bytes, so one more block is enough room. A text of 20 bytes gives
    // 16 from the update and 16 from the final step: 36 bytes are reserved and 32 are kept.
    QByteArray output(input.size() + ivSize, Qt::Uninitialized);
    auto *out = reinterpret_cast<uchar *>(output.data());
    int length = 0;
    int rest = 0;
    const CipherContext context(EVP_CIPHER_CTX_new());
    if (EVP_CipherInit_ex(context.get(), EVP_aes_256_cbc(), nullptr,
                          reinterpret_cast<const uchar *>(passphraseKey(passphrase).constData()),
                          reinterpret_cast<const uchar *>(iv.data()), encrypts)
            != 1
        || EVP_CipherUpdate(context.get(), out, &length, in, int(input.size())) != 1
        || EVP_CipherFinal_ex(context.get(), out + length, &rest) != 1)
        return std::nullopt;
    output.resize(length + rest);
    return output;
}

QString encryptWithPassphrase(const QString &text, const QString &passphrase)
{
    return encryptWithPassphrase(text, passphrase, randomBytes(ivSize));
}

QString encryptWithPassphrase(const QString &text, const QString &passphrase,
                              QByteArrayView startVector)
{
    // Comes before the test of the passphrase, so an empty text passes even without one.
    if (text.isEmpty())
        return text;
    if (passphrase.isEmpty())
        throw StoreError(u"The passphrase is empty"_s);
    const auto sealed = runCipher(true, text.toUtf8(), passphrase, startVector);
    if (!sealed)
        throw StoreError(u"The cipher library failed"_s);
    return QString::fromLatin1(startVector.toByteArray().toBase64() + ':' + sealed->toBase64());
}

static QByteArray openSealed(const QString &sealed, const QString &passphrase)
{
    // Base64 has no colon, so a whole value splits into exactly two parts. The start vector must
    // be 16 bytes long, because the cipher reads that many whatever the array holds.
    const QByteArrayList parts = sealed.toUtf8().split(':');
    QVarLengthArray<uchar, 4096> iv;
    QVarLengthArray<uchar, 4096> body;
    if (passphrase.isEmpty() || parts.size() != 2 || !decodeBase64(parts[0], iv)
        || !decodeBase64(parts[1], body) || iv.size() != ivSize)
        return {};
    const auto text = runCipher(false, QByteArrayView(body.data(), body.size()), passphrase,
                                QByteArrayView(iv.data(), iv.size()));
    // CBC has no tag. A wrong key shows only in the padding or in bytes that are not UTF-8, and
    // what passes both tests is returned although it may be garbled.
    return text && text->isValidUtf8() ? *text : QByteArray();
}

QString decryptWithPassphrase(const QString &sealed, const QString &passphrase)
{
    return QString::fromUtf8(openSealed(sealed, passphrase));
}

std::optional<QJsonObject> decryptObjectWithPassphrase(const QString &sealed,
                                                       const QString &passphrase)
{
    // A failed opening gives empty bytes, which are no JSON document and so end as no object too.
    const QJsonDocument document = QJsonDocument::fromJson(openSealed(sealed, passphrase));
    return document.isObject() ? std::optional(document.object()) : std::nullopt;
}
