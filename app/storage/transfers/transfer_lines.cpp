/*
 * Filters and sorts the rows of a TransferQueue for one tab and turns each item into texts and
 * values for QML. Filter, order and data all read the items straight from the queue by source row,
 * not through its roles. A row moves between tabs when the queue reports that its status changed.
 */
#include "storage/transfers/transfer_lines.h"

#include "storage/transfers/transfer_texts.h"
#include "ui/one_line.h"

TransferLines::TransferLines(QObject *parent)
    : QSortFilterProxyModel(parent)
{
    // The count has no signal of its own in the base class, so whatever can change it is passed
    // on: rows that come, rows that go, and a reset.
    for (const auto signal : {&QAbstractItemModel::rowsInserted, &QAbstractItemModel::rowsRemoved})
        connect(this, signal, this, &TransferLines::countChanged);
    connect(this, &QAbstractItemModel::modelReset, this, &TransferLines::countChanged);
}

void TransferLines::setQueue(TransferQueue *queue)
{
    setSourceModel(queue);
    // Without a sort column the proxy keeps the order of the source and does not ask lessThan().
    sort(0);
    Q_EMIT queueChanged();
    Q_EMIT countChanged();
}

bool TransferLines::filterAcceptsRow(int row, const QModelIndex &) const
{
    const TransferItem &item = itemAt(row);
    if (item.status == TransferStatus::paused)
        return false;
    return item.isPending() != m_ended;
}

bool TransferLines::lessThan(const QModelIndex &left, const QModelIndex &right) const
{
    // Among thousands that arrived nobody would find the few that did not.
    const auto first = m_ended ? TransferStatus::failed : TransferStatus::active;
    const bool isLeftFirst = itemAt(left.row()).status == first;
    const bool isRightFirst = itemAt(right.row()).status == first;
    // The queue appends, so a higher row is newer. With row 3 active and rows 5 and 7 queued, the
    // tab shows 3, 7, 5.
    return isLeftFirst != isRightFirst ? isLeftFirst : left.row() > right.row();
}

QVariant TransferLines::data(const QModelIndex &index, int role) const
{
    // The index must be checked before it is mapped: itemAt() needs a row that exists.
    if (!checkIndex(index, CheckIndexOption::IndexIsValid))
        return {};
    const TransferItem &item = itemAt(mapToSource(index).row());
    switch (role) {
    case ItemId:
        return item.id;
    case SourceName:
        return onOneLine(item.sourceName);
    case DestPath:
        return item.destPath;
    case DestText:
        return onOneLine(item.destPath);
    case Status:
        return int(item.status);
    case StatusText:
        return transferStatusText(item);
    case SizeText:
        return transferSizeText(item);
    case SpeedText:
        return formatTransferSpeed(item.speedBytesPerSec);
    case ErrorText:
        return onOneLine(item.errorMessage);
    case Fraction:
        return item.progressFraction();
    case IsUpload:
        return item.isUpload();
    }
    return {};
}

QHash<int, QByteArray> TransferLines::roleNames() const
{
    return {{ItemId, "itemId"},     {SourceName, "sourceName"}, {DestPath, "destPath"},
            {DestText, "destText"}, {Status, "status"},         {StatusText, "statusText"},
            {SizeText, "sizeText"}, {SpeedText, "speedText"},   {ErrorText, "errorText"},
            {Fraction, "fraction"}, {IsUpload, "isUpload"}};
}
