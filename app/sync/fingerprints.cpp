/*
 * Keeps the fingerprints of one entry as a single text and reads them back. The parts are
 * separated by spaces: first the noted one, with its seal time behind an @, then those sent.
 * Without a noted one, a seal time of 1700 and two sent make "-@1700 a b".
 */
#include "sync/fingerprints.h"

#include "store/file/record_maps.h"
#include "store/vault/cipher.h"

using namespace Qt::StringLiterals;

// Base64 has neither this sign nor the @ nor a space, so no fingerprint is mistaken for a mark.
static const QString unknown = u"-"_s;
static constexpr QLatin1Char timeMark('@');

Fingerprints::Fingerprints(const QString &stored)
    : sent(stored.split(QLatin1Char(' '), Qt::SkipEmptyParts))
{
    if (sent.isEmpty())
        return;
    const QStringList latest = sent.takeFirst().split(timeMark);
    noted = latest.first();
    sealedAt = latest.value(1).toLongLong();
    if (noted == unknown)
        noted.clear();
}

QString Fingerprints::stored() const
{
    QString latest = noted.isEmpty() ? unknown : noted;
    if (sealedAt > 0)
        latest += timeMark + QString::number(sealedAt);
    return (QStringList(latest) + sent).join(QLatin1Char(' '));
}

qint64 Fingerprints::nextSealTime() const
{
    // With a clock at 500 and a last seal at 900 this gives 901.
    return std::max(QDateTime::currentMSecsSinceEpoch(), sealedAt + 1);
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
    return QString::fromLatin1(hmacSha256(deviceKey, toJson(content)).toBase64());
}
