/*
 * Creates, opens and empties the SQLite file with the user's data. The first call of database()
 * makes the file, ensures its schema and reads its state into members; later calls return the same
 * handle until close(). Clearing and erasing run as transactions on that handle.
 */
#include "store/file/local_store.h"

#include "store/file/sync_columns.h"
#include "store/vault/encrypted_columns.h"

#include <QDir>
#include <QStandardPaths>
#include <QUuid>

using namespace Qt::StringLiterals;

QString generateUuidV4()
{
    return QUuid::createUuid().toString(QUuid::WithoutBraces);
}

QString LocalStore::standardFolder()
{
    return QStandardPaths::writableLocation(QStandardPaths::AppLocalDataLocation);
}

StoreErasedException::StoreErasedException()
    : StoreError(u"The saved data were erased meanwhile"_s)
{ }

LocalStore::LocalStore(const QString &folder, PreferencesStore *preferences)
    : m_folder(folder)
    , m_preferences(preferences)
{ }

LocalStore::~LocalStore() = default;

QString LocalStore::filePath() const
{
    return m_folder + u"/connections.db"_s;
}

SqliteDatabase &LocalStore::database()
{
    if (m_database)
        return *m_database;
    if (m_folder.isEmpty())
        throw StoreOpenError(StoreOpenError::Unusable,
                             u"Unable to get application documents directory"_s);
    try {
        createFile();
        std::unique_ptr<SqliteDatabase> database = open(filePath());
        // First of all, since a newer file must stay as it is.
        ensureSchema(*database);
        SqliteStatement state
            = database->prepare("SELECT key_store_name, is_half_erased FROM file_state");
        state.next();
        m_keyStoreName = state.text(0);
        m_isHalfErased = state.integer(1) != 0;
        // Set last, so that a throw before this leaves no handle and the next call tries again.
        m_database = std::move(database);
    } catch (const StoreOpenError &) {
        // Keeps the reason, such as NewerFile, which the handler below would turn into Unusable.
        throw;
    } catch (const StoreError &error) {
        throw StoreOpenError(StoreOpenError::Unusable, error.text());
    }
    return *m_database;
}

QString LocalStore::keyStoreName()
{
    // The name outlives close(), so a file that was open once is not opened again for it.
    if (!hasOpened())
        database();
    return *m_keyStoreName;
}

std::unique_ptr<SqliteDatabase> LocalStore::open(const QString &path)
{
    // A handle waits up to 5000 ms for the lock of another one, such as those that beside() opens.
    auto database = std::make_unique<SqliteDatabase>(path);
    // Nothing deleted may be left in free pages.
    database->execute("PRAGMA busy_timeout = 5000; PRAGMA secure_delete = ON");
    return database;
}

QCoro::Task<QString> LocalStore::findDamage()
{
    return beside([](SqliteDatabase &handle) { return handle.findDamage(); });
}

// The file holds SQL texts in the clear, so other accounts of the machine may not read it, not even
// in the moment after SQLite would have made it.
void LocalStore::createFile() const
{
    constexpr QFile::Permissions ownerOnly = QFile::ReadOwner | QFile::WriteOwner;
    const QFileInfo folder(m_folder);
    if (!folder.exists()) {
        // Parent folders get the usual permissions; only the last one is narrowed, with the
        // execute bit that entering it needs.
        QDir().mkpath(folder.path());
        QDir().mkdir(m_folder, ownerOnly | QFile::ExeOwner);
    }
    QFile file(filePath());
    // NewOnly keeps a file that another process has made since the check from being emptied.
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
        // These have no mark for sync, so their rows go at once in either case.
        for (const char *table : {"query_tabs_table", "query_history", "known_hosts_table"})
            m_database->run(QByteArray("DELETE FROM ") + table);
    });
}

void LocalStore::eraseAll(bool isHalf)
{
    // The transaction inside clearAllData() nests in this one, so the data, the vault and the mark
    // change together or not at all.
    eraseTransaction([this, isHalf] {
        clearAllData();
        m_database->run("DELETE FROM security_vault");
        m_database->run("UPDATE file_state SET is_half_erased = ?", isHalf);
    });
    // Follows the commit: after a throw the member still agrees with the file.
    m_isHalfErased = isHalf;
}

bool LocalStore::isHalfErased()
{
    database();
    return m_isHalfErased;
}
