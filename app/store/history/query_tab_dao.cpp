/*
 * Keeps the editor tabs of each connection in query_tabs_table and encrypts those texts that may
 * hold a secret. Both saves end in the same writing function, one on the calling thread and one
 * beside it, and each runs it as a transaction of the store. On the way in a text passes a word
 * check that decides between plain and sealed bytes; on the way out the mark at the start of the
 * bytes alone decides whether they are decrypted. A tab is written only while its connection
 * exists and is not marked as deleted.
 */
#include "store/history/query_tab_dao.h"

#include "store/file/local_store.h"
#include "store/file/store_log.h"
#include "store/vault/encryption_service.h"

#include <QDateTime>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

// How the text of a tab stands in its row. Works on any thread, with a copy of the key.
class TabTexts
{
public:
    explicit TabTexts(const EncryptionService &encryption)
        : TabTexts(encryption.deviceKey())
    { }
    explicit TabTexts(const DeviceKey &key)
    {
        // Without a key the object can still be made: plain texts never reach m_encryption, only
        // sealed ones do.
        if (!key.key.isEmpty())
            m_encryption.setKeyMaterial(key);
    }

    static bool isSealed(QByteArrayView value) { return value.startsWith(mark); }

    // Half a statement may hold a password too, so the words alone decide.
    static bool wantsSeal(QByteArrayView text)
    {
        // Parts of words count too, so "connection_id" is enough to have a text sealed.
        static const QRegularExpression words(u"password|identified|connection|secret|credential"_s,
                                              QRegularExpression::CaseInsensitiveOption);
        // A text that the user began with the mark has to be sealed as well, or read() would take
        // it for a sealed one and try to decrypt it.
        return isSealed(text) || words.match(QString::fromUtf8(text)).hasMatch();
    }

    QByteArray write(const QString &text) const
    {
        const QByteArray plain = text.isEmpty() ? QByteArray("") : text.toUtf8(); // never NULL
        // "select 1" is stored as it is, while "alter user a identified by b" becomes the mark
        // followed by the encrypted bytes.
        return wantsSeal(plain) ? mark.toByteArray() + m_encryption.encrypt(plain) : plain;
    }

    QByteArray read(QByteArrayView value) const
    {
        return isSealed(value) ? m_encryption.decrypt(value.sliced(mark.size()))
                               : value.toByteArray();
    }

private:
    // An earlier version shows such a text as a comment.
    static constexpr QByteArrayView mark = "-- sealed ";

    EncryptionService m_encryption;
};

QueryTabDao::QueryTabDao(LocalStore &store, const EncryptionService &encryption)
    : m_store(store)
    , m_encryption(encryption)
{ }

QList<StoredQueryTab> QueryTabDao::loadTabs(const QString &connectionId)
{
    SqliteStatement select = m_store.database().prepare(
        "SELECT id, title, query_text, database, tab_index, is_custom_title FROM query_tabs_table"
        " WHERE connection_id = ? ORDER BY tab_index");
    select.bind(connectionId);
    const TabTexts texts(m_encryption);
    QList<StoredQueryTab> tabs;
    while (select.next()) {
        // The view owns no bytes, so it has to be used up before the statement steps to the next
        // row.
        const QByteArrayView text = select.bytes(2);
        // NULL and an empty database both read as an empty text, so followsProfile keeps them
        // apart: only the empty one that is not NULL sets it.
        StoredQueryTab tab{.id = select.text(0),
                           .title = select.text(1),
                           .database = select.text(3),
                           .followsProfile = !select.isNull(3) && select.bytes(3).isEmpty(),
                           .index = int(select.integer(4)),
                           .hasCustomTitle = select.integer(5) == 1,
                           .standsOpen = !TabTexts::isSealed(text) && TabTexts::wantsSeal(text)};
        try {
            tab.text = QString::fromUtf8(texts.read(text));
        } catch (const VaultLockedException &) {
            // A locked vault ends the whole load. Skipping here would return a list that lacks the
            // sealed tabs as if they did not exist.
            throw;
        } catch (const StoreError &error) {
            // One unreadable text costs only its own tab; the row is not touched and the others
            // still load.
            qCWarning(storeLog, "A tab stays in the store: %s", error.what());
            continue;
        }
        // Earlier versions marked tabs without a database in this way.
        if (tab.database == "__server__"_L1)
            tab.database.clear();
        tabs.append(tab);
    }
    return tabs;
}

static bool writeTabs(SqliteDatabase &database, const TabTexts &texts, const QString &connectionId,
                      const TabChanges &changes)
{
    // Removal comes first, so an id that stands in both lists ends up stored.
    for (const QString &id : changes.removedIds)
        database.run("DELETE FROM query_tabs_table WHERE id = ?", id);
    const QString now = QDateTime::currentDateTime().toString(Qt::ISODateWithMs);
    // A null text would be stored as NULL.
    const auto notNull = [](const QString &text) { return text.isNull() ? u""_s : text; };
    // One tab that was not written makes the answer false, though the loop still goes through the
    // rest.
    bool areKept = true;
    for (const StoredQueryTab &tab : changes.changed) {
        // Three cases share the column: a tab that follows its profile gets an empty text, one
        // without a database gets NULL, and "sales" is stored as "sales". loadTabs() relies on
        // this difference.
        const QString place = tab.database.isEmpty() ? QString() : tab.database;
        // An editor that is still open may not bring back what was deleted with its connection.
        const int written
            = database.run("INSERT OR REPLACE INTO query_tabs_table (id, connection_id, title,"
                           " query_text, database, tab_index, created_at, is_custom_title)"
                           " SELECT ?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8 WHERE EXISTS"
                           " (SELECT 1 FROM connections_table WHERE id = ?2 AND sync_deleted = 0)",
                           tab.id, connectionId, notNull(tab.title), texts.write(tab.text),
                           tab.followsProfile ? u""_s : place, tab.index, now, tab.hasCustomTitle);
        areKept = areKept && written > 0;
    }
    return areKept;
}

bool QueryTabDao::saveTabs(const QString &connectionId, const TabChanges &changes)
{
    const TabTexts texts(m_encryption);
    return m_store.transaction(
        [&] { return writeTabs(m_store.database(), texts, connectionId, changes); });
}

QCoro::Task<bool> QueryTabDao::saveBeside(const QString &connectionId, const TabChanges &changes,
                                          const std::shared_ptr<std::atomic_bool> &isOutdated)
{
    // Everything is captured by value, since the references of the caller may be gone when the
    // write gets its turn. The flag is shared instead of copied, so that the caller can still set
    // it while the write waits.
    const auto write = [connectionId, changes, isOutdated,
                        key = m_encryption.deviceKey()](SqliteDatabase &database) {
        // The flag is looked at once, before the first statement. Setting it later does not stop a
        // write that has begun.
        return !*isOutdated && writeTabs(database, TabTexts(key), connectionId, changes);
    };
    return m_store.transactionBeside(write);
}
