#include "sync/fingerprints.h"

#include "store/file/record_maps.h"

#include <QMessageAuthenticationCode>

static const QString unknown = QStringLiteral("-");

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
    // QJsonObject sorts its keys.
    return QString::fromLatin1(
        QMessageAuthenticationCode::hash(toJson(content), deviceKey, QCryptographicHash::Sha256)
            .toBase64());
}
