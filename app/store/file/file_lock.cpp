#include "store/file/file_lock.h"

#include "flow/on_worker.h"
#include "store/file/local_store.h"

#include <QCoroTimer>
#include <QDateTime>
#include <QFileInfo>

using namespace Qt::StringLiterals;

// Whoever is killed between making the file and writing its name into it leaves an empty one, which
// nobody would ever give back.
static bool isLeftEmpty(const QLockFile &lock)
{
    constexpr qint64 patience = 2;
    const QFileInfo file(lock.fileName());
    return file.exists() && file.size() == 0
        && file.lastModified().secsTo(QDateTime::currentDateTime()) > patience;
}

bool takeLock(QLockFile &lock)
{
    return lock.tryLock(0) || (isLeftEmpty(lock) && lock.removeStaleLockFile() && lock.tryLock(0));
}

QCoro::Task<void> waitForLock(std::shared_ptr<QLockFile> lock)
{
    // The other copy may be waiting for the user to type the keyring's password: only the end of
    // its process makes the lock void, no time does.
    lock->setStaleLockTime(0);
    const auto tryLock = [lock] { return takeLock(*lock); }; // waits for the disk
    for (;;) {
        const bool isLocked = co_await onWorker(tryLock);
        if (isLocked)
            co_return;
        if (lock->error() != QLockFile::LockFailedError)
            throw StoreOpenError(StoreOpenError::Unusable,
                                 u"The lock file beside the database cannot be written"_s);
        co_await QCoro::sleepFor(std::chrono::milliseconds(100));
    }
}
