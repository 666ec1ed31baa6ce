/*
 * Wraps OpenSSL's random source, key derivation, HMAC and base64 decoder, and strips block
 * padding. A call that the library fails ends in a StoreError, while malformed input is answered
 * with false or nothing, so a caller can tell bad data from a failing library. The functions share
 * no state and can be called in any order.
 */
#include "store/vault/cipher.h"

#include "store/file/store_error.h"

#include <openssl/core_names.h>
#include <openssl/hmac.h>
#include <openssl/kdf.h>
#include <openssl/params.h>
#include <openssl/rand.h>

using namespace Qt::StringLiterals;

void check(int answer)
{
    if (answer != 1)
        throw StoreError(u"The cipher library failed"_s);
}

QByteArray randomBytes(int count)
{
    QByteArray bytes(count, Qt::Uninitialized);
    if (RAND_bytes(reinterpret_cast<uchar *>(bytes.data()), count) != 1)
        throw StoreError(u"The system's random source does not answer"_s);
    return bytes;
}

QByteArray keyForPurpose(QByteArrayView secret, QByteArray purpose)
{
    const std::unique_ptr<EVP_KDF, decltype(&EVP_KDF_free)> kdf(
        EVP_KDF_fetch(nullptr, "HKDF", nullptr), EVP_KDF_free);
    const std::unique_ptr<EVP_KDF_CTX, decltype(&EVP_KDF_CTX_free)> context(
        EVP_KDF_CTX_new(kdf.get()), EVP_KDF_CTX_free);
    char digest[] = "SHA256";
    // OpenSSL's parameters take pointers that are not const and do not copy, so this copy and the
    // purpose must live until the derivation is done.
    QByteArray from = secret.toByteArray();
    const OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, digest, 0),
        OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_KEY, from.data(), size_t(from.size())),
        OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_INFO, purpose.data(),
                                          size_t(purpose.size())),
        OSSL_PARAM_construct_end(),
    };
    QByteArray key(32, Qt::Uninitialized);
    check(EVP_KDF_derive(context.get(), writable(key), size_t(key.size()), parameters));
    return key;
}

QByteArray hmacSha256(QByteArrayView key, QByteArrayView message)
{
    QByteArray code(32, Qt::Uninitialized);
    // HMAC answers with a pointer instead of a number, so a null is turned into the error that
    // check throws.
    if (!HMAC(EVP_sha256(), key.data(), int(key.size()), readable(message), size_t(message.size()),
              writable(code), nullptr))
        check(0);
    return code;
}

bool decodeBase64(QByteArrayView text, QVarLengthArray<uchar, 4096> &bytes)
{
    if (text.isEmpty() || text.size() % 4 != 0)
        return false;
    const qsizetype padding = text.endsWith("==") ? 2 : text.endsWith('=') ? 1 : 0;
    // The decoder would take a padding character anywhere for the letter A, and skip blanks around
    // the text.
    if (text.first(text.size() - padding).contains('=') || text.front() <= ' '
        || text.back() <= ' ')
        return false;
    // The decoder writes three bytes for every four characters and counts padding as zero bytes,
    // which are cut off below: "TWE=" gives 3 bytes, of which 2 stay.
    bytes.resize(text.size() / 4 * 3);
    if (EVP_DecodeBlock(bytes.data(), reinterpret_cast<const uchar *>(text.data()),
                        int(text.size()))
        < 0)
        return false;
    bytes.resize(bytes.size() - padding);
    return true;
}

static constexpr int blockSize = 16;

std::optional<QByteArray> withoutPadding(QByteArrayView padded)
{
    if (padded.isEmpty() || padded.size() % blockSize != 0)
        return std::nullopt;
    const int count = uchar(padded.back());
    if (count < 1 || count > blockSize)
        return std::nullopt;
    // The count is at most one block, so it fits the text. Sixteen bytes that end in 3, 3, 3 leave
    // 13; a block of sixteen 16s leaves an empty array, which is still a valid answer.
    for (const char byte : padded.last(count)) {
        if (byte != padded.back())
            return std::nullopt;
    }
    return padded.chopped(count).toByteArray();
}
