/*
 * Derives keys with PBKDF2 over SHA-512 and runs AES-256 in CBC mode over whole blocks, with one
 * helper for both directions. Padding is kept apart from the cipher: a caller fills the bytes up
 * first and then encrypts, and decryption gives the filling back with the rest.
 */
#include "oracle_proof.h"

#include <QPasswordDigestor>

#include <openssl/evp.h>

#include <memory>

QByteArray oracleKey(int iterations, int size, const QByteArray &password, const QByteArray &salt)
{
    return QPasswordDigestor::deriveKeyPbkdf2(QCryptographicHash::Sha512, password, salt,
                                              iterations, quint64(size));
}

static QByteArray ciphered(const QByteArray &blocks, const QByteArray &key, bool encrypts)
{
    const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX *)> context(EVP_CIPHER_CTX_new(),
                                                                              EVP_CIPHER_CTX_free);
    const QByteArray vector(16, '\0');
    const auto bytes = [](const QByteArray &array) {
        return reinterpret_cast<const unsigned char *>(array.constData());
    };
    EVP_CipherInit_ex(context.get(), EVP_aes_256_cbc(), nullptr, bytes(key), bytes(vector),
                      encrypts);
    // With padding on, OpenSSL would hold back the last block of a decryption until a final call,
    // which is not made here.
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    QByteArray result(blocks.size(), '\0');
    int size = 0;
    EVP_CipherUpdate(context.get(), reinterpret_cast<unsigned char *>(result.data()), &size,
                     bytes(blocks), int(blocks.size()));
    return result;
}

QByteArray oracleEncrypted(const QByteArray &blocks, const QByteArray &key)
{
    return ciphered(blocks, key, true);
}

QByteArray oracleDecrypted(const QByteArray &blocks, const QByteArray &key)
{
    return ciphered(blocks, key, false);
}

QByteArray oraclePadded(QByteArray bytes)
{
    // 11 bytes get five of the value 5, and 16 bytes get sixteen of the value 16, so the last byte
    // tells how many to cut off.
    const int missing = int(16 - bytes.size() % 16);
    return bytes.append(missing, char(missing));
}
