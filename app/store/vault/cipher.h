#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QVarLengthArray>

#include <memory>
#include <optional>

#include <openssl/evp.h>

// What the ciphers of this room share around OpenSSL.

struct CipherContextDeleter
{
    void operator()(EVP_CIPHER_CTX *context) const { EVP_CIPHER_CTX_free(context); }
};
using CipherContext = std::unique_ptr<EVP_CIPHER_CTX, CipherContextDeleter>;

inline uchar *writable(QByteArray &bytes)
{
    return reinterpret_cast<uchar *>(bytes.data());
}
inline const uchar *readable(QByteArrayView bytes)
{
    return reinterpret_cast<const uchar *>(bytes.data());
}

// Throws unless the library answers that all went well.
void check(int answer);

// Throws when the system's random source fails.
QByteArray randomBytes(int count);

// A key for one purpose alone, which tells nothing of the secret. It makes no guess at a password
// any slower.
QByteArray keyForPurpose(QByteArrayView secret, QByteArray purpose);

// Qt's own takes longer than everything else about an entry.
QByteArray hmacSha256(QByteArrayView key, QByteArrayView message);

// Standard base64 with padding; nothing for anything else. Qt's decoder costs many times as much as
// the decryption behind it.
bool decodeBase64(QByteArrayView text, QVarLengthArray<uchar, 4096> &bytes);

// Strips the padding that counter mode has no use for but old values carry.
std::optional<QByteArray> withoutPadding(QByteArrayView padded);
