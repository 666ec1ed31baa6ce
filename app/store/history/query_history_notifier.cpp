/*
 * Holds the query history for views and passes their edits on to the stored rows. Reading is lazy:
 * readAgain() marks the entries old and emits changed(), and the next entries() reads them. New
 * runs wait in m_unwritten while writeBeside() stores them, and writeNow() stores them on the spot
 * where a reader cannot wait. Deleted or unsaved queries are noted in the preferences before their
 * rows change.
 */
#include "store/history/query_history_notifier.h"

#include "flow/flow.h"
#include "platform/preferences_store.h"
#include "store/cloud_services.h"
#include "store/file/local_store.h"
#include "store/file/store_log.h"
#include "ui/settings_notifier.h"

#include <algorithm>

using namespace Qt::StringLiterals;

static const QString deletedQueriesKey = u"sync_deleted_saved_query_ids"_s;

QueryHistoryNotifier::QueryHistoryNotifier(LocalStore &store, PreferencesStore &preferences,
                                           SettingsNotifier &settings, const CloudServices &cloud)
    : m_rows(store)
    , m_preferences(preferences)
    , m_settings(settings)
    , m_cloud(cloud)
{ }

QueryHistoryNotifier::~QueryHistoryNotifier()
{
    // The last chance to store runs that still wait; without a write under way it does nothing.
    writeNow();
}

const QList<HistoryEntry> &QueryHistoryNotifier::entries()
{
    if (!m_isOld)
        return m_entries;
    // Cleared before the read, so a failing store is not asked again at each call; the former
    // entries stay until the next change.
    m_isOld = false;
    // Runs still waiting go in first, else the list would lack the newest ones.
    writeNow();
    try {
        m_entries = m_connectionName.isEmpty() ? m_rows.loadRecent()
                                               : m_rows.loadRecentForConnection(m_connectionName);
        m_savedQueryCount = m_rows.countBookmarked();
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Failed to load query history: %s", error.what());
    }
    return m_entries;
}

int QueryHistoryNotifier::savedQueryCount()
{
    // Called for its effect: it brings the count up to date if the entries are old.
    entries();
    return m_savedQueryCount;
}

void QueryHistoryNotifier::loadAll()
{
    loadForConnection({});
}

void QueryHistoryNotifier::forgetAll()
{
    // Waiting runs must go first, else the reading that loadAll() brings about would write them
    // into the store again.
    m_unwritten->takeAll();
    loadAll();
}

void QueryHistoryNotifier::loadForConnection(const QString &connectionName)
{
    m_connectionName = connectionName;
    readAgain();
}

// Whoever shows the entries asks for them now; else they are read when somebody does.
void QueryHistoryNotifier::readAgain()
{
    m_isOld = true;
    Q_EMIT changed();
}

void QueryHistoryNotifier::addEntry(const HistoryEntry &entry)
{
    if (!m_settings.saveHistory() || entry.connectionName.isEmpty())
        return;
    // No signal yet: views hear of the run when writing has ended, while whoever asks earlier gets
    // it through writeNow().
    m_isOld = true;
    // add() stamps the run before the coroutine starts, so its time does not depend on how long
    // writing takes.
    startFlow("Failed to add history entry", writeBeside(m_unwritten->add(entry)));
}

QCoro::Task<void> QueryHistoryNotifier::writeBeside(QString uuid)
{
    // Counted from before the wait until the run is forgotten, so that writeNow() knows when there
    // may be something to write.
    ++m_writing;
    try {
        // The whole waiting list is passed, not one run: of three quick runs the first write may
        // take all, and the other two then find nothing.
        co_await whileAlive(this, m_rows.insertBeside(m_unwritten));
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Failed to add history entry: %s", error.what());
    }
    // A stored run has left the list already. One that failed before it was taken is dropped here,
    // so no later write picks it up.
    m_unwritten->forget(uuid);
    // With three writes under way only the last to end, when the count falls from 1 to 0, makes
    // views read again.
    if (--m_writing == 0)
        readAgain();
}

void QueryHistoryNotifier::writeNow()
{
    if (m_writing == 0)
        return;
    try {
        m_rows.insertRuns(*m_unwritten);
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Failed to add history entries: %s", error.what());
    }
}

void QueryHistoryNotifier::tellChange()
{
    m_savedQueryCount = m_rows.countBookmarked();
    Q_EMIT changed();
}

HistoryEntry *QueryHistoryNotifier::entry(qint64 id)
{
    entries();
    const auto found = std::find_if(m_entries.begin(), m_entries.end(),
                                    [id](const HistoryEntry &entry) { return entry.id == id; });
    // Points into m_entries, so it holds only until the entries are read again or one is removed.
    return found == m_entries.end() ? nullptr : &*found;
}

void QueryHistoryNotifier::deleteEntry(qint64 id)
{
    const HistoryEntry *known = entry(id);
    if (!known)
        return;
    try {
        // Comes first because it throws when the note cannot be saved: then the row stays, rather
        // than vanish without the sync knowing.
        recordDeletions({known->uuid});
        m_rows.deleteById(id);
        // From here on known no longer points to this entry.
        m_entries.removeIf([id](const HistoryEntry &entry) { return entry.id == id; });
        tellChange();
        m_cloud.sync->notifyLocalChange();
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Failed to delete history entry: %s", error.what());
    }
}

void QueryHistoryNotifier::setBookmarked(qint64 id, bool bookmarked)
{
    HistoryEntry *known = entry(id);
    if (!known)
        return;
    try {
        // To the sync, a query that is no longer saved counts as deleted, although its row stays
        // in the local history.
        if (bookmarked)
            takeBackDeletion(known->uuid);
        else
            recordDeletions({known->uuid});
        if (m_rows.setBookmarked(id, bookmarked) == 0)
            return readAgain(); // the sync has just deleted it
        known->bookmarked = bookmarked;
        tellChange();
        m_cloud.sync->notifyLocalChange();
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Failed to toggle bookmark: %s", error.what());
    }
}

void QueryHistoryNotifier::clearUnbookmarkedHistory()
{
    // Runs still waiting are stored first so that they are cleared too, and do not turn up
    // afterwards.
    writeNow();
    try {
        m_rows.clearUnbookmarked();
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Failed to clear the query history: %s", error.what());
    }
    // Also drops the limit to one connection, and runs after a failure as well, so views show what
    // is really left.
    loadAll();
}

// Else the next sync would delete what was just saved.
void QueryHistoryNotifier::takeBackDeletion(const QString &uuid)
{
    QStringList deleted = m_preferences.value(deletedQueriesKey).toStringList();
    if (deleted.removeAll(uuid) == 0)
        return;
    const QString failure = m_preferences.store(deletedQueriesKey, deleted);
    // Only logged, unlike in recordDeletions(), so saving the query goes on.
    if (!failure.isEmpty())
        qCWarning(storeLog, "Failed to take back a deletion: %s", qPrintable(failure));
}

void QueryHistoryNotifier::recordSavedQueryDeletions()
{
    // The uuids come from the rows, so this has to run while the saved queries are still stored.
    recordDeletions(m_rows.bookmarkedIds());
}

void QueryHistoryNotifier::recordDeletions(const QStringList &uuids)
{
    const QStringList known = m_preferences.value(deletedQueriesKey).toStringList();
    QStringList deleted = known;
    for (const QString &uuid : uuids) {
        // With "a" noted, the uuids "a", "" and "b" leave "a" and "b": a row without a uuid adds
        // nothing, and none is noted twice.
        if (!uuid.isEmpty() && !deleted.contains(uuid))
            deleted.append(uuid);
    }
    if (deleted == known)
        return;
    // Throwing stops deleteEntry() and setBookmarked() before they touch the row.
    if (const QString failure = m_preferences.store(deletedQueriesKey, deleted); !failure.isEmpty())
        throw StoreError(failure);
}
