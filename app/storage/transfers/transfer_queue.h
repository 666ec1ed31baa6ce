#pragma once

#include "flow/answer.h"
#include "storage/transfers/stored_transfers.h"
#include "storage/transfers/transfer_run.h"
#include "ui/engine_objects.h"

#include <QAbstractListModel>
#include <QTimer>

class ClosingSteps;

// All uploads and downloads of the program, in the order in which they were added: five run at a
// time, and the list is there again after a restart.
class TransferQueue : public QAbstractListModel
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(int count READ count NOTIFY countChanged)
    // Something is under way or waits for its turn.
    Q_PROPERTY(bool hasPending READ hasPending NOTIFY hasPendingChanged)
    // Of the transfers that the user has not seen in the list since they failed.
    Q_PROPERTY(int newFailures READ newFailures NOTIFY newFailuresChanged)

public:
    enum Role { Item = Qt::UserRole };

    TransferQueue(const StorageConnector &connector, const QString &folder,
                  PreferencesStore &preferences, ClosingSteps &closingSteps);
    ~TransferQueue() override;
    static TransferQueue *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<TransferQueue>(engine);
    }

    const QList<TransferItem> &items() const { return m_items; }
    int count() const { return int(m_items.size()); }
    bool hasPending() const { return m_pendingCount > 0; }
    int pendingCount() const { return m_pendingCount; }
    // Also by a transfer that is not listed any more.
    bool isMoving() const;
    int newFailures() const { return int(m_newFailures.size()); }
    Q_INVOKABLE void noteFailuresSeen();

    void enqueue(const TransferItem &item) { enqueueAll({item}); }
    // Without those that equal one that still waits. Answers how many were added.
    int enqueueAll(const QList<TransferItem> &items);

    Q_INVOKABLE void cancel(const QString &id);
    Q_INVOKABLE void retry(const QString &id);
    Q_INVOKABLE void clearCompleted();
    // What runs goes on to its end.
    void clearAll();
    // Ends all runs, and forgets the list here and on the disk.
    QCoro::Task<void> wipe();

    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override { return {{Item, "item"}}; }

Q_SIGNALS:
    void countChanged();
    void hasPendingChanged();
    void newFailuresChanged();
    // A transfer has left its file, whether it is listed or not.
    void runEnded();

private:
    static constexpr int mostRuns = 5;

    QCoro::Task<void> restore();
    QCoro::Task<void> stopAll();
    QCoro::Task<void> close();
    void pump();
    int nextRow();
    bool wasMeantForAnother(const TransferItem &item) const; // server than the profile's now
    void startRun(int row);
    void endRun(TransferRun *run, TransferStatus status, const QString &error);
    void dropRun(TransferRun *run);
    bool yieldsToOthers(const TransferRun &run) const;
    void failQueued(const TransferItem &like, const QString &error);
    int runsOf(const QString &hostId) const;
    void showProgress();

    int rowOf(const QString &id) const { return m_rows.value(id, -1); }
    void setItems(const QList<TransferItem> &items);
    void setStatus(int row, TransferStatus status, const QString &error = {});
    void countPending();

    const StorageConnector &m_connector;
    StoredTransfers m_stored;
    QList<TransferItem> m_items;
    QHash<QString, int> m_rows; // by id
    QSet<QString> m_newFailures; // ids
    int m_pendingCount = 0;
    int m_firstQueued = 0; // no row before it waits

    struct Running
    {
        TransferRun *run;
        qint64 shownBytes = 0;
        std::chrono::steady_clock::time_point shownAt;
    };
    QList<Running> m_runs;
    QHash<QString, const TransferRun *> m_runOfItem; // a retried item belongs to no run
    QHash<QString, int> m_mostRunsOf; // by host: servers that take few connections
    // By host: items whose run was refused, with the reason, while others were under way.
    QHash<QString, QHash<QString, QString>> m_refused;
    std::vector<TransferRun::Connection> m_spareConnections;
    QTimer m_progressTimer;
    const Answer<bool> m_restored;
    QList<Answer<bool>> m_waitingForEnd; // of all runs
    bool m_isClosing = false;
};
