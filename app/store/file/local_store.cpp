#include "store/file/local_store.h"

#include "store/file/sync_columns.h"
#include "store/vault/encrypted_columns.h"

#include <QDir>
#include <QStandardPaths>
#include <QUuid>

QString generateUuidV4()
{
    return QUuid::createUuid().toString(QUuid::WithoutBraces);
}

QString LocalStore::standardFolder()
{
#ifdef Q_OS_MACOS
    return QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
#else
    return QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation);
#endif
}

LocalStore::LocalStore(const QString &folder)
    : m_folder(folder)
{ }

LocalStore::~LocalStore() = default;

QString LocalStore::filePath() const
{
    return m_folder + QStringLiteral("/connections.db");
}

SqliteDatabase &LocalStore::database()
{
    if (m_database)
        return *m_database;
    if (m_folder.isEmpty())
        throw StoreOpenError(StoreOpenError::Unusable,
                             QStringLiteral("Unable to get application documents directory"));
    try {
        createFile();
        auto database = std::make_unique<SqliteDatabase>(filePath());
        database->execute("PRAGMA busy_timeout = 5000");
        // First of all, since a newer file must stay as it is.
        ensureSchema(*database);
        m_database = std::move(database);
    } catch (const StoreOpenError &) {
        throw;
    } catch (const StoreError &error) {
        throw StoreOpenError(StoreOpenError::Unusable, error.text());
    }
    return *m_database;
}

// The file holds SQL texts in the clear, so other accounts of the machine may not read it, not even
// in the moment after SQLite would have made it.
void LocalStore::createFile() const
{
    constexpr QFile::Permissions ownerOnly = QFile::ReadOwner | QFile::WriteOwner;
    const QFileInfo folder(m_folder);
    if (!folder.exists()) {
        QDir().mkpath(folder.path());
        QDir().mkdir(m_folder, ownerOnly | QFile::ExeOwner);
    }
    QFile file(filePath());
    if (!file.exists())
        file.open(QIODevice::WriteOnly | QIODevice::NewOnly, ownerOnly);
    else if (file.permissions() & (QFile::ReadGroup | QFile::ReadOther))
        file.setPermissions(ownerOnly);
}

void LocalStore::clearAllData(bool markForSync)
{
    transaction([this, markForSync] {
        for (const char *table : syncedTables()) {
            if (markForSync)
                markAllDeleted(*m_database, table);
            else
                m_database->run(QByteArray("DELETE FROM ") + table);
        }
        for (const char *table : {"query_tabs_table", "query_history", "known_hosts_table"})
            m_database->run(QByteArray("DELETE FROM ") + table);
    });
}

LocalStore::Transaction::Transaction(SqliteDatabase &database)
    : m_database(database)
    , m_nested(database.isInTransaction())
{
    // Taking the write lock at once waits for another copy of the program; taking it after a read
    // would fail instead.
    m_database.execute(m_nested ? "SAVEPOINT step" : "BEGIN IMMEDIATE");
}

LocalStore::Transaction::~Transaction()
{
    // SQLite itself rolls back after some failures, such as a full disk.
    if (!m_open || !m_database.isInTransaction())
        return;
    try {
        m_database.execute(m_nested ? "ROLLBACK TO step; RELEASE step" : "ROLLBACK");
    } catch (const StoreError &) {
        // The failure that led here is on its way to the caller.
    }
}

void LocalStore::Transaction::commit()
{
    m_database.execute(m_nested ? "RELEASE step" : "COMMIT");
    m_open = false;
}
