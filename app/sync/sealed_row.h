#pragma once

#include <QJsonObject>
#include <QString>

#include <optional>

// The rows of the account. Their "encrypted_" columns are sealed under the master password, in a
// form that other devices read. It begins with a start vector that need not be random, only new and
// unforeseen: here it tells when that version was first sealed, and proves that nothing in it has
// changed since, what stands in the clear included. Else the account service could lead a password
// to its own host.

// The master password, with the key of the proofs.
struct SealingKey
{
    explicit SealingKey(const QString &password);

    QString password;
    QByteArray proofKey;
};

// What a row says of which entry.
struct RowMeaning
{
    QString table;
    QString id;
    QJsonObject content;
};

struct RowProof
{
    bool holds = false; // earlier versions and other programs give none
    qint64 sealedAt = 0; // in milliseconds since 1970; 0 where nothing is sealed
};

QJsonObject sealRow(QJsonObject row, const RowMeaning &meaning, const SealingKey &key,
                    qint64 sealedAt);
// Nothing for another password.
std::optional<QJsonObject> openRow(QJsonObject sealedRow, const SealingKey &key);
RowProof proofOf(const QJsonObject &sealedRow, const RowMeaning &meaning, const SealingKey &key);

// Objects in sealed columns also name their entry, which earlier versions compare.
QString textOfObject(const QString &entryId, QJsonObject object);
std::optional<QJsonObject> objectIn(const QJsonObject &row, QLatin1StringView column);
