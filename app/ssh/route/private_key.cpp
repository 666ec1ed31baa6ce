/*
 * Opens private key texts, names their kind, derives their public half and reads key files.
 * parsePrivateKey() is the one way to an opened key here, and it first reads the round counts that
 * stand unencrypted in the text, so a key that asks for too much work is turned away before any of
 * it is done. Failures come back as empty results or as an error text beside the data.
 */
#include "ssh/route/private_key.h"

#include "platform/typed_path.h"

#include <QDataStream>
#include <QFile>
#include <QFileInfo>
#include <QStringDecoder>

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

using namespace Qt::StringLiterals;

static quint32 bcryptRounds(const QByteArray &keyText)
{
    static constexpr QByteArrayView marker("OPENSSH PRIVATE KEY-----");
    const qsizetype begin = keyText.indexOf(marker);
    if (begin < 0)
        return 0;
    // The base64 runs from the marker to the next dash. Without a dash nothing is decoded, and the
    // result is 0.
    const QByteArray base64 = keyText.sliced(begin + marker.size());
    // The size counts the closing zero byte, which is part of the format: 14 characters and 1 make
    // 15.
    static constexpr qsizetype magicSize = sizeof "openssh-key-v1";
    QDataStream key(
        QByteArray::fromBase64(base64.first(std::max<qsizetype>(base64.indexOf('-'), 0)))
            .mid(magicSize));
    QByteArray cipher;
    QByteArray method;
    QByteArray options;
    // QDataStream reads a byte array as a big-endian 32-bit length and its bytes, just as SSH
    // writes strings. The options are such a string with the salt and rounds inside. A key without
    // a passphrase has none, and a cut-off text fails to read; both give 0.
    key >> cipher >> method >> options;
    QDataStream values(options);
    QByteArray salt;
    quint32 rounds = 0;
    values >> salt >> rounds;
    return rounds;
}

static qint64 pbkdf2Rounds(const QByteArray &keyText)
{
    const std::unique_ptr<BIO, decltype(&BIO_free)> bytes(
        BIO_new_mem_buf(keyText.constData(), int(keyText.size())), BIO_free);
    // This only unpacks the encrypted container and needs no passphrase. Other key formats give
    // null here.
    const std::unique_ptr<X509_SIG, decltype(&X509_SIG_free)> key(
        PEM_read_bio_PKCS8(bytes.get(), nullptr, nullptr, nullptr), X509_SIG_free);
    // A text of another format is no error here, but would leave entries in the thread's OpenSSL
    // error queue for later calls to find.
    ERR_clear_error();
    if (!key)
        return 0;
    // What the algorithm says of itself, when it is the expected one.
    const auto settings = [](const X509_ALGOR *algorithm, int expected, const ASN1_ITEM *type) {
        const ASN1_OBJECT *name = nullptr;
        int kind = 0;
        const void *value = nullptr;
        X509_ALGOR_get0(&name, &kind, &value, algorithm);
        // The value may be read as an ASN1_STRING only when its kind is a sequence, so both tests
        // come before the unpacking.
        return OBJ_obj2nid(name) == expected && kind == V_ASN1_SEQUENCE
            ? ASN1_item_unpack(static_cast<const ASN1_STRING *>(value), type)
            : nullptr;
    };
    const X509_ALGOR *algorithm = nullptr;
    X509_SIG_get0(key.get(), &algorithm, nullptr);
    const std::unique_ptr<PBE2PARAM, decltype(&PBE2PARAM_free)> scheme(
        static_cast<PBE2PARAM *>(settings(algorithm, NID_pbes2, ASN1_ITEM_rptr(PBE2PARAM))),
        PBE2PARAM_free);
    if (!scheme)
        return 0;
    // The count lies two levels deep: the PBES2 settings name a key derivation, and its PBKDF2
    // settings hold the iterations.
    const std::unique_ptr<PBKDF2PARAM, decltype(&PBKDF2PARAM_free)> work(
        static_cast<PBKDF2PARAM *>(
            settings(scheme->keyfunc, NID_id_pbkdf2, ASN1_ITEM_rptr(PBKDF2PARAM))),
        PBKDF2PARAM_free);
    int64_t rounds = 0;
    // A number that does not fit is larger than any.
    return !work ? 0 : ASN1_INTEGER_get_int64(&rounds, work->iter) == 1 ? rounds : INT64_MAX;
}

// Each count is 0 for a text of the other format, so one limit applies at a time. Exactly 10,000
// bcrypt rounds still pass, 10,001 do not.
bool wantsEndlessWork(const QByteArray &keyText)
{
    // Either takes about a minute.
    return bcryptRounds(keyText) > 10'000 || pbkdf2Rounds(keyText) > 100'000'000;
}

SshKey parsePrivateKey(const QByteArray &text, const QString &passphrase)
{
    if (wantsEndlessWork(text))
        return {};
    // Spaces and blank lines around a pasted key go, and one line end is put back:
    // "\r\nKEY\r\n\r\n" becomes "KEY\n".
    const QByteArray lines = QByteArray(text).replace("\r\n", "\n").trimmed() + '\n';
    // Without any passphrase the library would ask for one on the terminal that started the
    // program.
    const QByteArray word = passphrase.isEmpty() ? QByteArray("") : passphrase.toUtf8();
    ssh_key key = nullptr;
    if (ssh_pki_import_privkey_base64(lines.constData(), word.constData(), nullptr, nullptr, &key)
        != SSH_OK)
        return {};
    return SshKey(key);
}

// The line that begins the key names its format, and for older formats its kind.
static QString typeOfMarker(const QString &keyText)
{
    const QString marker = keyText.trimmed().section(u'\n', 0, 0).toUpper();
    for (const auto &[word, label] :
         {std::pair("RSA"_L1, u"RSA"_s), std::pair("OPENSSH"_L1, u"OpenSSH"_s),
          std::pair("EC"_L1, u"ECDSA"_s), std::pair("DSA"_L1, u"DSA"_s),
          std::pair("ED25519"_L1, u"ED25519"_s)}) {
        // The first match wins, so EC has to stand before DSA: a line with "ECDSA" contains both.
        if (marker.contains(word))
            return label;
    }
    // Reached by lines that name no kind, such as "BEGIN ENCRYPTED PRIVATE KEY".
    return u"RSA"_s;
}

QString detectSshKeyType(const QString &keyText)
{
    // Tried without a passphrase. A protected key does not open and is named by its first line, so
    // an Ed25519 key in OpenSSH format gives "OpenSSH" when protected and "ED25519" when not.
    const SshKey key = parsePrivateKey(keyText.toUtf8(), {});
    switch (key ? ssh_key_type(key.get()) : SSH_KEYTYPE_UNKNOWN) {
    case SSH_KEYTYPE_RSA:
        return u"RSA"_s;
    case SSH_KEYTYPE_DSS:
        return u"DSA"_s;
    case SSH_KEYTYPE_ECDSA_P256:
    case SSH_KEYTYPE_ECDSA_P384:
    case SSH_KEYTYPE_ECDSA_P521:
        return u"ECDSA"_s;
    case SSH_KEYTYPE_ED25519:
        return u"ED25519"_s;
    default:
        return typeOfMarker(keyText);
    }
}

QString nameOfType(ssh_key key)
{
    const ssh_keytypes_e type = ssh_key_type(key);
    const bool isEcdsa = type == SSH_KEYTYPE_ECDSA_P256 || type == SSH_KEYTYPE_ECDSA_P384
        || type == SSH_KEYTYPE_ECDSA_P521;
    // ECDSA names carry the curve, as in "ecdsa-sha2-nistp256", so they are taken from the key
    // itself.
    return QString::fromLatin1(isEcdsa ? ssh_pki_key_ecdsa_name(key) : ssh_key_type_to_char(type));
}

QString publicHalfOf(const QString &keyText, const QString &passphrase, const QString &given)
{
    const SshKey key = parsePrivateKey(keyText.toUtf8(), passphrase);
    ssh_key half = nullptr;
    if (!key || ssh_pki_export_privkey_to_pubkey(key.get(), &half) != SSH_OK)
        return {};
    // Owned from here on, so that the return below frees it too.
    const SshKey publicKey(half);
    char *bytes = nullptr;
    if (ssh_pki_export_pubkey_base64(half, &bytes) != SSH_OK)
        return {};
    const std::unique_ptr<char, decltype(&ssh_string_free_char)> base64(bytes,
                                                                        ssh_string_free_char);
    const QString line = nameOfType(half) + u' ' + QString::fromLatin1(base64.get());
    // A comment may follow. A second line would be another key.
    const QString words = given.trimmed().section(u'\n', 0, 0).simplified();
    // The added spaces make whole words match: a given key that merely begins with the right
    // base64 and goes on is not taken. A given line with a comment is kept, one for another key is
    // replaced.
    return (words + u' ').startsWith(line + u' ') ? words : line;
}

SmallFile readSmallFile(const QString &typed)
{
    const QString path = typedPath(typed);
    static constexpr qint64 largest = 1024 * 1024;
    // Reading a pipe or a device might never end.
    if (!QFileInfo(path).isFile())
        return {{}, u"There is no such file"_s};
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        return {{}, file.errorString()};
    // One byte more than allowed tells a file of exactly 1,048,576 bytes, which passes, from a
    // larger one, without relying on a size asked beforehand.
    const QByteArray bytes = file.read(largest + 1);
    // Tells a failed read from an empty file, which counts as read.
    if (file.error() != QFile::NoError)
        return {{}, file.errorString()};
    if (bytes.size() > largest)
        return {{}, u"The file is larger than 1 MB"_s};
    return {bytes, {}};
}

KeyFileText readKeyFile(const QString &path)
{
    const auto [bytes, error] = readSmallFile(path);
    if (!error.isEmpty())
        return {{}, error};
    // Stateless makes a character cut off at the end an error instead of keeping it for a next
    // call.
    QStringDecoder decoder(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
    const QString text = decoder(bytes);
    // Asked only after the conversion to QString above, which does the decoding. A zero byte is
    // valid UTF-8 and needs its own test.
    if (decoder.hasError() || bytes.contains('\0'))
        return {{}, u"The file holds no text"_s};
    return {text, {}};
}
