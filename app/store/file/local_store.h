#pragma once

#include "store/file/sqlite.h"
#include "store/file/store_error.h"
#include "store/file/store_worker.h"

#include <atomic>
#include <memory>
#include <optional>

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

class PreferencesStore;

// What was to be written belongs to data that were erased meanwhile, and their key with them.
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

    // A file of an earlier version takes over what that has noted among the preferences.
    explicit LocalStore(const QString &folder, PreferencesStore *preferences = nullptr);
    ~LocalStore();
    Q_DISABLE_COPY_MOVE(LocalStore)

    QString filePath() const;

    // Opens the file at the first call. A failed opening leaves nothing behind: the next call
    // starts afresh. Throws StoreOpenError.
    SqliteDatabase &database();

    // What tells the entries that this file has in the key store from those of another folder: the
    // homes of one login share the key store. It stands in the file and so goes where the file
    // goes. Empty for files of earlier versions. Opens the file where none was open yet.
    QString keyStoreName();
    bool hasOpened() const { return m_keyStoreName.has_value(); }

    // What is wrong with a file that opens: a bad copy may have swapped some of its pages, which
    // would only show as entries that are gone. Empty when it is whole.
    QCoro::Task<QString> findDamage();
    // The next call opens the file anew: a copy may have been put back.
    void close() { m_database.reset(); }

    // All that the function writes is stored or, when it throws, nothing. Nests.
    template <typename Work> auto transaction(Work &&work)
    {
        return inTransaction(database(), std::forward<Work>(work));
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

    // The same for a transaction, with which the writes of the UI thread take turns. Throws
    // StoreErasedException when an erase had its turn first.
    template <typename Work> auto transactionBeside(Work work)
    {
        const auto run
            = [erases = m_erases, known = m_erases->load(), work](SqliteDatabase &handle) {
                  return inTransaction(handle, [&] {
                      if (*erases != known)
                          throw StoreErasedException();
                      return work(handle);
                  });
              };
        return beside(run);
    }

    // A transaction behind which nothing comes that was on its way before.
    template <typename Work> void eraseTransaction(Work &&work)
    {
        ++*m_erases; // first, since whoever waits for its turn looks as soon as it has it
        transaction(std::forward<Work>(work));
    }

    // Deletes everything the user saved. With the mark, deleted profiles stay as marked rows, so
    // that cloud sync can pass their deletion on.
    void clearAllData(bool markForSync = false);
    // Deletes the vault as well. The file is half erased until what the machine has of the user
    // elsewhere is gone too.
    void eraseAll(bool isHalf);
    bool isHalfErased();

private:
    static std::unique_ptr<SqliteDatabase> open(const QString &path);
    void ensureSchema(SqliteDatabase &database) const;
    void createFile() const;

    QString m_folder;
    PreferencesStore *m_preferences;
    std::unique_ptr<SqliteDatabase> m_database;
    // Of the file that was open last.
    std::optional<QString> m_keyStoreName;
    bool m_isHalfErased = false;
    const std::shared_ptr<std::atomic_int> m_erases = std::make_shared<std::atomic_int>(0);
};
