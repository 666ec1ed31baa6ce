#pragma once

#include "storage/storage_connector.h"
#include "storage/transfers/transfer_item.h"

#include <QObject>

// The way of one item: connects, moves its file, and leaves no half of it anywhere.
class TransferRun : public QObject
{
    Q_OBJECT

public:
    // An open connection to the same store, with the settings that it was opened with.
    struct Connection
    {
        StorageHost host;
        std::unique_ptr<StorageThread> thread;
    };

    TransferRun(const TransferItem &item, const StorageConnector &connector, QObject *parent);

    // A connection is used when the profile has not changed since.
    void start(Connection connection);
    // Ends the transfer soon, and by force when the server does not answer.
    void stop();

    const TransferItem &item() const { return m_item; }
    const TransferProgress &progress() const { return *m_progress; }
    bool isConnected() const { return m_isConnected; }
    // It failed since one side does not trust the other: no further try ends better.
    bool wasRefused() const { return m_wasRefused; }
    // The end was told, but a part file on the server still has to go.
    bool isCleaningUp() const { return m_isCleaningUp; }
    // What a run leaves to the next one: many servers take few connections, and one that is being
    // closed still counts.
    Connection takeConnection()
    {
        return m_leavesConnection ? std::move(m_connection) : Connection();
    }

Q_SIGNALS:
    // `error` is empty when the file is whole at its destination.
    void ended(TransferStatus status, const QString &error);
    // The last signal: nothing of this run touches the destination any more.
    void left();

private:
    QCoro::Task<void> run();
    QCoro::Task<void> move();
    QCoro::Task<void> cleanUp();

    const TransferItem m_item;
    const StorageConnector &m_connector;
    const std::optional<StorageHost> m_host; // as it was when the queue chose this item
    const std::shared_ptr<AcceptedHostKeys> m_acceptedKeys;
    const std::shared_ptr<TransferProgress> m_progress = std::make_shared<TransferProgress>();
    Connection m_connection;
    bool m_isConnected = false;
    bool m_wasForced = false;
    bool m_wasRefused = false;
    bool m_leavesConnection = false;
    bool m_isCleaningUp = false;
};
