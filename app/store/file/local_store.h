#pragma once

#include "store/file/sqlite.h"
#include "store/file/store_error.h"
#include "store/file/store_worker.h"

#include <functional>
#include <memory>

// Why the file with the user's data could not be opened.
class StoreOpenError : public StoreError
{
public:
    enum Reason { Unusable, NewerFile, Damaged };
    StoreOpenError(Reason reason, const QString &text)
        : StoreError(text)
        , reason(reason)
    { }
    const Reason reason;
};

// Another copy of the program has erased what this one knows, and its key with it.
class StoreErasedException : public StoreError
{
public:
    StoreErasedException();
};

// A new version-4 UUID in lower case, the id of everything that is created on this device.
QString generateUuidV4();

// The one file that keeps what the user saves, and the handle on it of the UI thread.
class LocalStore
{
public:
    // Where the file lies on this platform.
    static QString standardFolder();

    explicit LocalStore(const QString &folder);
    ~LocalStore();
    Q_DISABLE_COPY_MOVE(LocalStore)

    QString filePath() const;

    // Opens the file at the first call. A failed opening leaves nothing behind: the next call
    // starts afresh. Throws StoreOpenError.
    SqliteDatabase &database();

    // What is wrong with a file that opens: a bad copy may have swapped some of its pages, which
    // would only show as entries that are gone. Empty when it is whole.
    QCoro::Task<QString> findDamage();
    // The next call opens the file anew: a copy may have been put back.
    void close() { m_database.reset(); }

    // All that the function writes is stored or, when it throws, nothing. Nests. Throws
    // StoreErasedException where nothing may be written any more.
    template <typename Work> auto transaction(Work &&work)
    {
        return inTransaction(database(), [this, &work] {
            requireKnownData();
            return work();
        });
    }

    // Runs the function beside the UI thread. It gets a handle of its own, and owns what else it
    // uses.
    template <typename Work> auto beside(Work work)
    {
        database(); // else there may be no file
        const auto run = [path = filePath(), work] {
            const std::unique_ptr<SqliteDatabase> handle = open(path);
            return work(*handle);
        };
        return onStoreWorker(run);
    }

    // The same for a transaction, with which the writes of the UI thread take turns.
    template <typename Work> auto transactionBeside(Work work)
    {
        database();
        const auto run = [mark = m_eraseMark, work](SqliteDatabase &handle) {
            return inTransaction(handle, [&handle, &work, mark] {
                if (eraseMark(handle) != mark)
                    throw StoreErasedException();
                return work(handle);
            });
        };
        return tellingErase(erasedElsewhere, beside(run));
    }

    // A transaction behind which other copies of the program write nothing any more, until they
    // have looked again.
    template <typename Work> void eraseTransaction(Work &&work)
    {
        followErase(); // whoever else has begun it, it is to be finished
        const qint64 mark = newEraseMark();
        transaction([this, &work, mark] {
            work();
            setEraseMark(mark);
        });
        m_eraseMark = mark;
    }

    // Looks whether another copy has erased the data. From then on the file counts as it is now.
    bool followErase();
    // Called when a transaction has found that out, on the UI thread, and perhaps when this store
    // is gone.
    std::function<void()> erasedElsewhere;

    // Deletes everything the user saved. With the mark, deleted profiles stay as marked rows, so
    // that cloud sync can pass their deletion on.
    void clearAllData(bool markForSync = false);

private:
    template <typename Value>
    static QCoro::Task<Value> tellingErase(std::function<void()> tell, QCoro::Task<Value> task)
    {
        try {
            Value value = co_await std::move(task);
            co_return value;
        } catch (const StoreErasedException &) {
            if (tell)
                tell();
            throw;
        }
    }

    static std::unique_ptr<SqliteDatabase> open(const QString &path);
    static qint64 eraseMark(SqliteDatabase &database);
    static qint64 newEraseMark();
    void setEraseMark(qint64 mark);
    void requireKnownData();
    static void ensureSchema(SqliteDatabase &database);
    void createFile() const;

    QString m_folder;
    std::unique_ptr<SqliteDatabase> m_database;
    qint64 m_eraseMark = 0;
};
