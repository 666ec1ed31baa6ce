#pragma once

#include <QByteArray>
#include <QJsonObject>
#include <QString>
#include <QStringList>

// By which contents of an entry this device knows its own work again, without keeping them.
class Fingerprints
{
public:
    Fingerprints() = default;
    // As the store keeps them; a null text for an entry that was never synced.
    explicit Fingerprints(const QString &stored);
    QString stored() const;

    // Of the noted version; empty when that is not known.
    QString noted;
    // When the latest version that is known here was sealed, so that no earlier one passes for new;
    // 0: nobody can tell.
    qint64 sealedAt = 0;
    // Of the versions that were sent since, whose answers have not come.
    QStringList sent;

    bool isFromBefore(qint64 time) const { return time > 0 && time < sealedAt; }
    // For the next version. A clock may be slow, and others have to see which one is the later.
    qint64 nextSealTime() const;

    bool knows(const QString &fingerprint) const;
    void addSent(const QString &fingerprint);
};

QString fingerprintOf(const QJsonObject &content, const QByteArray &deviceKey);
