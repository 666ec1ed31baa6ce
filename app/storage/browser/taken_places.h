#pragma once

#include "flow/cancel_token.h"
#include "storage/adapters/storage_adapter.h"
#include "storage/transfers/transfer_item.h"

#include <QSet>

// The destinations of the items that exist. `shownFolder` is known to be there.
QSet<QString> takenRemotePaths(StorageAdapter &store, const QList<TransferItem> &items,
                               const QString &shownFolder, const CancelToken &stop);
QSet<QString> takenLocalPaths(const QList<TransferItem> &items);

// Those whose place is neither taken nor meant for another one.
struct FreeItems
{
    QList<TransferItem> items;
    QString exampleOfTaken;
};
FreeItems freeOf(const QList<TransferItem> &items, const QSet<QString> &taken,
                 const QList<TransferItem> &queued);
