/*
 * Makes items, gives the keys by which they are compared, and turns them into JSON and back.
 * storedItems() writes each item through toMap(), and restoredItems() reads each through fromMap()
 * and then ends those that were still pending. Missing or odd values get defaults, so one poor
 * entry does not cost the whole list.
 */
#include "storage/transfers/transfer_item.h"

#include "store/file/local_store.h"
#include "store/file/record_maps.h"

#include <QJsonArray>
#include <QJsonDocument>

using namespace Qt::StringLiterals;

TransferItem TransferItem::make(TransferType type, const QString &sourcePath,
                                const QString &destPath)
{
    TransferItem item;
    item.id = generateUuidV4();
    item.type = type;
    item.sourcePath = sourcePath;
    item.destPath = destPath;
    // Without a slash lastIndexOf() gives -1, and the whole path becomes the name; "a/b.txt" gives
    // 1 and so "b.txt".
    item.sourceName = sourcePath.sliced(sourcePath.lastIndexOf(u'/') + 1);
    item.startedAt = QDateTime::currentDateTime();
    return item;
}

double TransferItem::progressFraction() const
{
    // An unknown or zero size counts as no progress and is never divided by. A file that grew, say
    // 150 bytes of 100, stops at 1.
    if (totalBytes.value_or(0) <= 0)
        return 0;
    return std::clamp(double(transferredBytes) / double(*totalBytes), 0.0, 1.0);
}

QString TransferItem::destination() const
{
    // The same path on two hosts is two places, so the host belongs to the key of an upload. A
    // download writes to this device, where the path alone decides.
    if (isUpload())
        return hostId + u'\n' + destPath;
#ifdef Q_OS_MACOS
    // To most disks of a Mac "README" and "Readme" are one file, however its accents are written.
    return destPath.normalized(QString::NormalizationForm_D).toCaseFolded();
#else
    return destPath;
#endif
}

QString TransferItem::transferKey() const
{
    // The server is part of the key: once a profile leads elsewhere, the same paths are another
    // transfer and no duplicate.
    return QString::number(int(type)) + hostId + u'\n' + server + u'\n' + sourcePath + u'\n'
        + destPath;
}

static QJsonValue timeOrNull(const QDateTime &time)
{
    return time.isValid() ? QJsonValue(time.toString(Qt::ISODateWithMs)) : QJsonValue::Null;
}

QJsonObject TransferItem::toMap() const
{
    // The server is left out, so a restored item has none until it is retried.
    return {{"id"_L1, id},
            {"hostId"_L1, hostId},
            {"hostDisplayName"_L1, hostDisplayName},
            {"type"_L1, int(type)},
            {"sourceName"_L1, sourceName},
            {"sourcePath"_L1, sourcePath},
            {"destPath"_L1, destPath},
            {"totalBytes"_L1, totalBytes ? QJsonValue(*totalBytes) : QJsonValue::Null},
            {"transferredBytes"_L1, transferredBytes},
            {"status"_L1, int(status)},
            {"errorMessage"_L1, textOrNull(errorMessage)},
            {"speedBytesPerSec"_L1, speedBytesPerSec},
            {"startedAt"_L1, timeOrNull(startedAt)},
            {"completedAt"_L1, timeOrNull(completedAt)}};
}

TransferItem TransferItem::fromMap(const QJsonObject &map)
{
    TransferItem item;
    item.id = map["id"_L1].toString();
    if (item.id.isEmpty())
        item.id = generateUuidV4();
    item.hostId = map["hostId"_L1].toString();
    item.hostDisplayName = map["hostDisplayName"_L1].toString();
    // Only a stored 0 means upload; a missing type or another number becomes a download.
    item.type = map["type"_L1].toInt(1) == 0 ? TransferType::upload : TransferType::download;
    item.sourceName = map["sourceName"_L1].toString();
    item.sourcePath = map["sourcePath"_L1].toString();
    item.destPath = map["destPath"_L1].toString();
    if (map["totalBytes"_L1].isDouble())
        item.totalBytes = map["totalBytes"_L1].toInteger();
    item.transferredBytes = map["transferredBytes"_L1].toInteger();
    // Numbers outside the enum are pulled to its ends: 9 becomes cancelled, -1 becomes queued. A
    // missing status is queued too, which restoredItems() then turns into cancelled.
    item.status = TransferStatus(std::clamp(map["status"_L1].toInt(0), 0, 5));
    item.errorMessage = map["errorMessage"_L1].toString();
    item.speedBytesPerSec = map["speedBytesPerSec"_L1].toDouble();
    item.startedAt = QDateTime::fromString(map["startedAt"_L1].toString(), Qt::ISODateWithMs);
    if (!item.startedAt.isValid())
        item.startedAt = QDateTime::currentDateTime();
    item.completedAt = QDateTime::fromString(map["completedAt"_L1].toString(), Qt::ISODateWithMs);
    return item;
}

std::optional<QList<TransferItem>> restoredItems(const QByteArray &json)
{
    const QJsonDocument document = QJsonDocument::fromJson(json);
    // An empty array is a good, empty list. Broken text or a single object gives none, by which
    // the caller can tell damage from emptiness.
    if (!document.isArray())
        return std::nullopt;
    QList<TransferItem> items;
    for (const QJsonValue &value : document.array()) {
        TransferItem item = TransferItem::fromMap(value.toObject());
        if (item.isPending()) {
            item.status = TransferStatus::cancelled;
            item.errorMessage = u"Interrupted (App closed)"_s;
            item.completedAt = QDateTime::currentDateTime();
        }
        items.append(item);
    }
    return items;
}

QByteArray storedItems(const QList<TransferItem> &items)
{
    QJsonArray array;
    for (const TransferItem &item : items)
        array.append(item.toMap());
    return QJsonDocument(array).toJson(QJsonDocument::Compact);
}
