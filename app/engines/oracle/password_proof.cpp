/*
 * Works out the keys and the encrypted texts of a password login. The pairs of the server's answer
 * become a verifier with salts, iteration counts and the server's encrypted half of the session
 * key. From that and the password, the constructor derives a hash, decrypts the server's half with
 * it, makes a random half of its own and mixes both into `m_key`. The password goes out encrypted
 * under `m_key`, and `acceptsServer()` later decrypts the server's answer with the same key, so
 * both sides must have arrived at the same one.
 */
#include "engines/oracle/password_proof.h"

#include "engines/oracle/oracle_error.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

using namespace Qt::StringLiterals;

static constexpr qsizetype blockSize = 16;
static constexpr qsizetype keySize = 32;
static constexpr qsizetype derivedSize = 64;
static constexpr int mostIterations = 100'000; // a server could ask for days of them

static const unsigned char *bytesOf(const QByteArray &bytes)
{
    return reinterpret_cast<const unsigned char *>(bytes.constData());
}

static unsigned char *spaceOf(QByteArray &bytes)
{
    return reinterpret_cast<unsigned char *>(bytes.data());
}

// What is secret, wiped when its scope ends.
class Secret : public QByteArray
{
public:
    Secret(QByteArray bytes)
        : QByteArray(std::move(bytes))
    { }
    // OPENSSL_cleanse rather than a plain fill, which the compiler may drop because nothing reads
    // the bytes afterwards.
    ~Secret() { OPENSSL_cleanse(data(), size_t(size())); }
};

static void check(bool succeeded)
{
    if (!succeeded)
        throw oracleError(EngineError::ConnectFailed, OracleCode::LoginFailed,
                          u"The login could not be encrypted."_s);
}

// The buffer starts uninitialized, so a failure of RAND_bytes has to throw before anyone can use
// its contents.
static QByteArray randomBytes(qsizetype count)
{
    QByteArray bytes(count, Qt::Uninitialized);
    check(RAND_bytes(spaceOf(bytes), int(count)) == 1);
    return bytes;
}

static QByteArray derivedKey(const QByteArray &password, const QByteArray &salt, int iterations,
                             qsizetype size)
{
    QByteArray key(size, Qt::Uninitialized);
    check(PKCS5_PBKDF2_HMAC(password.constData(), int(password.size()), bytesOf(salt),
                            int(salt.size()), iterations, EVP_sha512(), int(size), spaceOf(key))
          == 1);
    return key;
}

static QByteArray digest(const QByteArray &bytes)
{
    QByteArray sum(derivedSize, Qt::Uninitialized);
    check(EVP_Digest(bytes.constData(), size_t(bytes.size()), spaceOf(sum), nullptr, EVP_sha512(),
                     nullptr)
          == 1);
    return sum;
}

// Whole blocks only; the vector is zeros, as the protocol wants it.
static QByteArray crypted(const QByteArray &blocks, const QByteArray &key, bool encrypts)
{
    static constexpr unsigned char vector[blockSize]{};
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(
        EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    check(
        EVP_CipherInit_ex(cipher.get(), EVP_aes_256_cbc(), nullptr, bytesOf(key), vector, encrypts)
        == 1);
    // The callers add or check padding themselves. With OpenSSL's own padding on, decryption would
    // hold back the last block until a final call, which is not made here.
    EVP_CIPHER_CTX_set_padding(cipher.get(), 0);
    // EVP_CipherUpdate may need up to one block more room than its input; `size` then tells how
    // much is real.
    QByteArray result(blocks.size() + blockSize, Qt::Uninitialized);
    int size = 0;
    check(
        EVP_CipherUpdate(cipher.get(), spaceOf(result), &size, bytesOf(blocks), int(blocks.size()))
        == 1);
    result.truncate(size);
    return result;
}

// Adds 1 to 16 bytes, each holding their count: 20 bytes get 12 bytes of value 12 and become 32.
// Input that already fills its blocks gets a whole block more, so 32 bytes become 48.
static QByteArray encryptedPadded(const QByteArray &bytes, const QByteArray &key)
{
    const qsizetype padding = blockSize - bytes.size() % blockSize;
    const Secret padded(bytes + QByteArray(padding, char(padding)));
    return crypted(padded, key, true);
}

static QByteArray hex(const QByteArray &bytes)
{
    return bytes.toHex().toUpper();
}

static QByteArray bytesOfHex(const QHash<QString, QString> &pairs, const char *key)
{
    return QByteArray::fromHex(pairs.value(QString::fromLatin1(key)).toLatin1());
}

// A missing or malformed number reads as 0 and so falls back to `usual`, just as one above the
// limit does.
static int iterationsOf(const QHash<QString, QString> &pairs, const char *key, int usual)
{
    const int count = pairs.value(QString::fromLatin1(key)).toInt();
    return count >= 1 && count <= mostIterations ? count : usual;
}

PasswordVerifier PasswordVerifier::fromPairs(const QHash<QString, QString> &pairs, int type)
{
    PasswordVerifier verifier{.type = type};
    const QByteArray data = bytesOfHex(pairs, "AUTH_VFR_DATA");
    verifier.salt = data.isEmpty() ? QByteArray(blockSize, '\0') : data.left(blockSize);
    // Behind the 16 bytes of salt may stand an iteration count, high byte first: 00 00 10 00 is
    // 4096. A usable AUTH_VFR count pair below takes precedence over it.
    if (data.size() >= blockSize + 4) {
        const quint32 count = data.sliced(blockSize, 4).toHex().toUInt(nullptr, 16);
        if (count >= 1 && count <= mostIterations)
            verifier.iterations = int(count);
    }
    verifier.iterations = iterationsOf(pairs, "AUTH_PBKDF2_VGEN_COUNT", verifier.iterations);
    verifier.sessionKey = bytesOfHex(pairs, "AUTH_SESSKEY");
    if (const QByteArray salt = bytesOfHex(pairs, "AUTH_PBKDF2_CSK_SALT"); !salt.isEmpty())
        verifier.keySalt = salt;
    verifier.keyIterations = iterationsOf(pairs, "AUTH_PBKDF2_SDER_COUNT", verifier.keyIterations);
    return verifier;
}

PasswordProof::PasswordProof(const PasswordVerifier &verifier, const QString &password)
{
    if (verifier.type != PasswordVerifier::plainType
        && verifier.type != PasswordVerifier::speedyType) {
        throw oracleError(EngineError::ConnectFailed, OracleCode::LoginFailed,
                          u"This account's password is stored in a form that is not supported "
                          "(0x%1). Set it anew to log in here."_s.arg(verifier.type, 0, 16));
    }
    // Both halves are cut to 32 bytes further down, and the decryption takes whole blocks only.
    const qsizetype size = verifier.sessionKey.size();
    if (size < keySize || size % blockSize != 0) {
        throw oracleError(EngineError::ConnectFailed, OracleCode::LoginFailed,
                          u"The server sent no key for the login."_s);
    }
    const Secret plain(password.toUtf8());
    const Secret derived(derivedKey(plain, verifier.salt + "AUTH_PBKDF2_SPEEDY_KEY",
                                    verifier.iterations, derivedSize));
    const Secret hash(digest(derived + verifier.salt).left(keySize));

    // A wrong password raises no error here, since no padding is checked; it merely yields other
    // bytes and thus another `m_key`.
    const Secret serverHalf(crypted(verifier.sessionKey, hash, false));
    const Secret clientHalf(randomBytes(size));
    // The half fills its blocks, so the padding is a block of its own at the end. Cutting to 64
    // digits keeps the first 32 encrypted bytes, which in CBC do not depend on what follows them.
    m_sessionKey = hex(encryptedPadded(clientHalf, hash)).left(2 * keySize);
    // The key is derived from the 128 upper-case digits, not from the 64 bytes they stand for.
    // Another case or order of the halves would give another key.
    const Secret halves(hex(clientHalf.left(keySize) + serverHalf.left(keySize)));
    m_key = derivedKey(halves, verifier.keySalt, verifier.keyIterations, keySize);

    // The random block in front makes each later block encrypt differently every time, although
    // the vector is constant. The 16 + 64 bytes fill their blocks, so the padding is cut off again
    // and 160 digits remain.
    const Secret speedy(randomBytes(blockSize) + derived);
    m_speedyKey = hex(encryptedPadded(speedy, m_key).left(speedy.size()));
    // Here the padding stays, because a password can have any length: 8 bytes make 24 with the
    // random block, 32 padded, and 64 digits.
    const Secret sent(randomBytes(blockSize) + plain);
    m_password = hex(encryptedPadded(sent, m_key));
}

PasswordProof::~PasswordProof()
{
    OPENSSL_cleanse(m_key.data(), size_t(m_key.size()));
}

bool PasswordProof::acceptsServer(const QByteArray &answer) const
{
    const QByteArray bytes = QByteArray::fromHex(answer);
    if (bytes.size() < 2 * blockSize || bytes.size() % blockSize != 0)
        return false;
    // The first block is passed over and only the second one compared, hence the demand for at
    // least 32 bytes above.
    return crypted(bytes, m_key, false).sliced(blockSize, blockSize) == "SERVER_TO_CLIENT";
}
