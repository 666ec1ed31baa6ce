#include "ssh/route/private_key.h"

#include "platform/typed_path.h"

#include <QFile>
#include <QFileInfo>
#include <QStringDecoder>

using namespace Qt::StringLiterals;

SshKey parsePrivateKey(const QByteArray &text, const QString &passphrase)
{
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
        if (marker.contains(word))
            return label;
    }
    return u"RSA"_s;
}

QString detectSshKeyType(const QString &keyText)
{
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
    const QByteArray bytes = file.read(largest + 1);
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
    QStringDecoder decoder(QStringDecoder::Utf8, QStringDecoder::Flag::Stateless);
    const QString text = decoder(bytes);
    if (decoder.hasError() || bytes.contains('\0'))
        return {{}, u"The file holds no text"_s};
    return {text, {}};
}
