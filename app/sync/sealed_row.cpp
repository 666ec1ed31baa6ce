/*
 * Encrypts the "encrypted_" columns of a row one by one, decrypts them, and checks where they come
 * from. sealRow and proofOf meet in startVector: the one puts its result before the ciphertext,
 * the other reads the time back out of it, computes it once more and compares. So proofOf needs
 * the row as it was sealed, not as openRow returns it, and the same meaning down to the content.
 */
#include "sync/sealed_row.h"

#include "store/file/record_maps.h"
#include "store/vault/cipher.h"
#include "store/vault/passphrase_cipher.h"

#include <QJsonDocument>
#include <QtEndian>

#include <openssl/crypto.h>

using namespace Qt::StringLiterals;

static constexpr int startVectorSize = 16;
// Six bytes hold milliseconds for some 8900 years. The other ten of the sixteen are left for the
// proof.
static constexpr int timeSize = 6; // of these bytes, the first
// Whoever knows nothing of it takes it for the column of that name, and so does no harm with it.
static constexpr auto idKey = "id"_L1;

SealingKey::SealingKey(const QString &password)
    : password(password)
    , proofKey(keyForPurpose(password.toUtf8(), "korvel-account-proof"))
{ }

static bool isSealed(const QString &column, const QJsonValue &value)
{
    // An empty column stays as it is, and so does null, whose toString() is empty. openRow relies
    // on this.
    return column.startsWith("encrypted_"_L1) && !value.toString().isEmpty();
}

static QByteArray startVector(const QString &column, const RowMeaning &meaning,
                              const SealingKey &key, qint64 sealedAt)
{
    // The column is part of it, so a value moved to another column, entry or table no longer
    // matches.
    const QJsonObject proven{{"table"_L1, meaning.table},
                             {"id"_L1, meaning.id},
                             {"column"_L1, column},
                             {"time"_L1, sealedAt},
                             {"content"_L1, meaning.content}};
    QByteArray time(sizeof sealedAt, Qt::Uninitialized);
    qToBigEndian(sealedAt, time.data());
    // Big-endian puts the low bytes last: a time of 1000 ends as 00 00 00 00 03 E8, and the HMAC
    // is cut after its tenth byte.
    return (time.last(timeSize) + hmacSha256(key.proofKey, toJson(proven))).first(startVectorSize);
}

QJsonObject sealRow(QJsonObject row, const RowMeaning &meaning, const SealingKey &key,
                    qint64 sealedAt)
{
    for (auto column = row.begin(); column != row.end(); ++column) {
        if (isSealed(column.key(), *column))
            *column = encryptWithPassphrase(column->toString(), key.password,
                                            startVector(column.key(), meaning, key, sealedAt));
    }
    return row;
}

std::optional<QJsonObject> openRow(QJsonObject sealedRow, const SealingKey &key)
{
    for (auto column = sealedRow.begin(); column != sealedRow.end(); ++column) {
        if (!isSealed(column.key(), *column))
            continue;
        const QString text = decryptWithPassphrase(column->toString(), key.password);
        // No empty text was ever sealed, so an empty result means failure. One such column gives
        // up the whole row.
        if (text.isEmpty())
            return std::nullopt;
        *column = text;
    }
    return sealedRow;
}

RowProof proofOf(const QJsonObject &sealedRow, const RowMeaning &meaning, const SealingKey &key)
{
    // A row without sealed columns holds, with time 0. One column that fails takes the proof from
    // all.
    RowProof proof{.holds = true};
    for (auto column = sealedRow.begin(); column != sealedRow.end(); ++column) {
        if (!isSealed(column.key(), *column))
            continue;
        const QByteArray start
            = QByteArray::fromBase64(column->toString().section(u':', 0, 0).toLatin1());
        if (start.size() != startVectorSize)
            return {};
        // Two zero bytes in front make eight again.
        const QByteArray time = QByteArray(sizeof(qint64) - timeSize, '\0') + start.first(timeSize);
        const auto sealedAt = qFromBigEndian<qint64>(time.constData());
        const QByteArray expected = startVector(column.key(), meaning, key, sealedAt);
        if (CRYPTO_memcmp(start.constData(), expected.constData(), startVectorSize) != 0)
            return {};
        proof.sealedAt = sealedAt;
    }
    return proof;
}

QString textOfObject(const QString &entryId, QJsonObject object)
{
    object[idKey] = entryId;
    return QString::fromUtf8(toJson(object));
}

std::optional<QJsonObject> objectIn(const QJsonObject &row, QLatin1StringView column)
{
    const QJsonDocument document = QJsonDocument::fromJson(row.value(column).toString().toUtf8());
    if (!document.isObject())
        return std::nullopt;
    QJsonObject object = document.object();
    const QJsonValue entryId = object.take(idKey);
    // An object that names no entry is accepted, one that names another is not. The id is taken
    // out, so it never counts as content.
    if (!entryId.isUndefined() && entryId != row.value(idKey))
        return std::nullopt;
    return object;
}
