#include "sync/fingerprints.h"

#include "store/file/record_maps.h"
#include "store/vault/cipher.h"

#include <openssl/hmac.h>

using namespace Qt::StringLiterals;

static const QString unknown = u"-"_s;

Fingerprints::Fingerprints(const QString &stored)
    : sent(stored.split(QLatin1Char(' '), Qt::SkipEmptyParts))
{
    if (sent.isEmpty())
        return;
    noted = sent.takeFirst();
    if (noted == unknown)
        noted.clear();
}

QString Fingerprints::stored() const
{
    return (QStringList(noted.isEmpty() ? unknown : noted) + sent).join(QLatin1Char(' '));
}

bool Fingerprints::knows(const QString &fingerprint) const
{
    return noted == fingerprint || sent.contains(fingerprint);
}

void Fingerprints::addSent(const QString &fingerprint)
{
    if (!sent.contains(fingerprint))
        sent.append(fingerprint);
}

QString fingerprintOf(const QJsonObject &content, const QByteArray &deviceKey)
{
    const QByteArray json = toJson(content); // QJsonObject sorts its keys
    QByteArray code(32, Qt::Uninitialized);
    // Qt's own takes longer than everything else about an entry.
    if (!HMAC(EVP_sha256(), deviceKey.constData(), int(deviceKey.size()), readable(json),
              size_t(json.size()), writable(code), nullptr))
        check(0);
    return QString::fromLatin1(code.toBase64());
}
