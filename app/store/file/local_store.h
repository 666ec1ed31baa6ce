#pragma once

#include "store/file/sqlite.h"
#include "store/file/store_error.h"

#include <memory>
#include <type_traits>

// Why the file with the user's data could not be opened.
class StoreOpenError : public StoreError
{
public:
    enum Reason { Unusable, NewerFile };
    StoreOpenError(Reason reason, const QString &text)
        : StoreError(text)
        , reason(reason)
    { }
    const Reason reason;
};

// A new version-4 UUID in lower case, the id of everything that is created on this device.
QString generateUuidV4();

// The one file that keeps what the user saves, and the only handle on it. Used by the UI thread.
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

    // All that the function writes is stored or, when it throws, nothing. Nests.
    template <typename Work> auto transaction(Work &&work)
    {
        Transaction transaction(database());
        if constexpr (std::is_void_v<std::invoke_result_t<Work>>) {
            work();
            transaction.commit();
        } else {
            auto result = work();
            transaction.commit();
            return result;
        }
    }

    // Deletes everything the user saved. With the mark, deleted profiles stay as marked rows, so
    // that cloud sync can pass their deletion on.
    void clearAllData(bool markForSync = false);

private:
    class Transaction
    {
    public:
        explicit Transaction(SqliteDatabase &database);
        ~Transaction();
        Q_DISABLE_COPY_MOVE(Transaction)
        void commit();

    private:
        SqliteDatabase &m_database;
        const bool m_nested;
        bool m_open = true;
    };

    static void ensureSchema(SqliteDatabase &database);
    void createFile() const;

    QString m_folder;
    std::unique_ptr<SqliteDatabase> m_database;
};
