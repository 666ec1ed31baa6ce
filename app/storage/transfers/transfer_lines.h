#pragma once

#include "storage/transfers/transfer_queue.h"

#include <QSortFilterProxyModel>

// One tab of the page of transfers: what is under way or waits, or what has ended. The newest come
// first, and those under way before those that wait.
class TransferLines : public QSortFilterProxyModel
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(TransferQueue *queue READ queue WRITE setQueue NOTIFY queueChanged)
    Q_PROPERTY(bool ended MEMBER m_ended NOTIFY queueChanged)
    Q_PROPERTY(int count READ count NOTIFY countChanged)

public:
    enum Role {
        ItemId = TransferQueue::Item + 1,
        SourceName,
        DestPath,
        DestText,
        Status,
        StatusText,
        SizeText,
        SpeedText,
        ErrorText,
        Fraction,
        IsUpload
    };

    explicit TransferLines(QObject *parent = nullptr);

    TransferQueue *queue() const { return static_cast<TransferQueue *>(sourceModel()); }
    void setQueue(TransferQueue *queue);
    int count() const { return rowCount(); }

    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override;

Q_SIGNALS:
    void queueChanged();
    void countChanged();

protected:
    bool filterAcceptsRow(int row, const QModelIndex &parent) const override;
    bool lessThan(const QModelIndex &left, const QModelIndex &right) const override;

private:
    const TransferItem &itemAt(int sourceRow) const { return queue()->items().at(sourceRow); }

    bool m_ended = false;
};
