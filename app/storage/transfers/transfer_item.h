#pragma once

#include <QDateTime>
#include <QJsonObject>
#include <QList>

#include <optional>

// Stored as numbers.
enum class TransferType { upload = 0, download = 1 };
enum class TransferStatus {
    queued = 0,
    active = 1,
    paused = 2, // only in old lists; such an item is kept and never started
    completed = 3,
    failed = 4,
    cancelled = 5
};

// One file on its way between this device and a store, or already there.
struct TransferItem
{
    QString id;
    QString hostId;
    QString hostDisplayName; // as it was when the item was made
    QString server; // to which the profile led then; empty after a restart
    TransferType type = TransferType::download;
    QString sourceName;
    QString sourcePath;
    QString destPath;
    std::optional<qint64> totalBytes;
    qint64 transferredBytes = 0;
    TransferStatus status = TransferStatus::queued;
    QString errorMessage;
    double speedBytesPerSec = 0;
    QDateTime startedAt;
    QDateTime completedAt;

    // A new item that waits for its turn.
    static TransferItem make(TransferType type, const QString &sourcePath, const QString &destPath);

    bool isUpload() const { return type == TransferType::upload; }
    bool isPending() const
    {
        return status == TransferStatus::queued || status == TransferStatus::active;
    }
    double progressFraction() const;
    // Where it writes: two items of one place are never moved at the same time.
    QString destination() const;
    // The same for two items that move one file to one place.
    QString transferKey() const;

    QJsonObject toMap() const;
    static TransferItem fromMap(const QJsonObject &map);
};

// What a stored list says after a restart: whatever was on its way is not any more. None: the text
// is no list.
std::optional<QList<TransferItem>> restoredItems(const QByteArray &json);
QByteArray storedItems(const QList<TransferItem> &items);
