#pragma once

#include "store/store_holders.h"
#include "sync/sync_report.h"
#include "sync/sync_wait.h"

// Thrown by what finds out that the rest of a pass would lead to nothing. Done: another one may do
// better, since something has changed meanwhile.
struct PassEnded
{
    SyncReport::End end;
};

// How all parts of a pass wait and write: only as long as somebody wants to hear of it.
class PassWork : public QObject
{
    Q_OBJECT

public:
    PassWork(StoreHolders &store, const CancelToken &token)
        : store(store)
        , token(token)
    { }

    template <typename Value> QCoro::Task<Value> wait(QCoro::Task<Value> task)
    {
        Value value = co_await whileAlive(this, unlessStopped(token, std::move(task)));
        // The vault may have been closed meanwhile.
        if (!store.encryption.isLoaded())
            throw SyncStopped();
        co_return value;
    }

    // Runs one transaction beside the UI thread and waits for its end, whatever happens: a pass
    // that has ended writes nothing any more.
    template <typename Work> auto write(Work work)
    {
        const auto unlessCancelled = [token = token, work](SqliteDatabase &database) {
            if (token.isCancelled())
                throw SyncStopped();
            return work(database);
        };
        return whileAlive(this, store.store.transactionBeside(unlessCancelled));
    }

    StoreHolders &store;
    const CancelToken token;
};
