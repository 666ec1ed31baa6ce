#pragma once

#include "flow/flow.h"
#include "storage/storage_connector.h"

#include <QObject>

#include <functional>

struct UiHolders;

// The connection of one browser. It opens at the first step, and again after it was lost: what only
// reads is then tried once more, a change never, since nobody knows whether it was done.
class BrowserConnection : public QObject
{
    Q_OBJECT

public:
    BrowserConnection(const QString &hostId, const StorageConnector &connector, UiHolders &ui);

    QCoro::Task<FolderListing> list(QString path);

    // One change.
    template <typename Step>
    auto run(Step step) -> QCoro::Task<std::invoke_result_t<Step, StorageAdapter &>>
    {
        co_await connectIfNeeded();
        auto running = m_thread->run(std::move(step));
        co_return co_await whileAlive(this, std::move(running));
    }

    // A walk through many folders, which ends as soon as the token is cancelled on the UI thread.
    // It may run twice, and changes nothing that a second walk would not change alike.
    template <typename Step>
    auto run(Step step, CancelToken stop)
        -> QCoro::Task<std::invoke_result_t<Step, StorageAdapter &>>
    {
        using Result = std::invoke_result_t<Step, StorageAdapter &>;
        throwIfCancelled(stop);
        const auto watch = stop.onCancel([self = QPointer(this)] {
            if (self)
                self->cancel();
        });
        // The last answer may have come just before.
        if constexpr (std::is_void_v<Result>) {
            co_await read(std::move(step), stop);
            throwIfCancelled(stop);
        } else {
            Result result = co_await read(std::move(step), stop);
            throwIfCancelled(stop);
            co_return result;
        }
    }

    QString server() const { return m_connector.serverOf(m_hostId); }
    // Ends what runs, and the connection with it: the server may take a minute for its answer, and
    // the next step would wait behind it.
    void cancel();
    // Cancelled by the next cancel(). For work of several steps, which would otherwise connect
    // again and go on.
    CancelToken stop() const { return m_stop; }

Q_SIGNALS:
    // The profile leads to another place now: what was listed may not be there.
    void storeChanged();

private:
    void followProfile();

    // Servers hang up on whoever rests, which shows only when the next step is sent.
    template <typename Step>
    auto read(Step step, CancelToken stop)
        -> QCoro::Task<std::invoke_result_t<Step, StorageAdapter &>>
    {
        for (;;) {
            const bool isNew = co_await connectIfNeeded();
            const int number = m_number;
            auto reading = m_thread->run(step);
            try {
                co_return co_await whileAlive(this, std::move(reading));
            } catch (const StorageError &error) {
                if (error.kind != StorageError::Lost || isNew || stop.isCancelled())
                    throw;
            }
            drop(number);
        }
    }

    // True when the connection is a new one.
    QCoro::Task<bool> connectIfNeeded();
    QCoro::Task<void> connectTo(StorageHost host);
    // Lets go of a lost connection, unless another one has taken its place.
    void drop(int number);

    const QString m_hostId;
    const StorageConnector &m_connector;
    UiHolders &m_ui;
    const std::shared_ptr<AcceptedHostKeys> m_acceptedKeys;
    std::optional<StorageHost> m_host; // as it was at the last connect
    std::unique_ptr<StorageThread> m_thread;
    CancelToken m_stop;
    int m_number = 0; // of the connection: several steps may hear of the end of an older one
};
