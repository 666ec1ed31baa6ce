/*
 * Holds what one editor tab shows and turns it into the record that is stored. Setters go through
 * change(), so changed() is emitted only when a value really differs. Results have a signal of
 * their own, and a new one clears the notes that spoke of the one before.
 */
#include "editor/query_tab.h"

#include "store/file/local_store.h"

using namespace Qt::StringLiterals;

QueryTab::QueryTab(const StoredQueryTab &stored, QObject *parent)
    : QObject(parent)
    , m_id(stored.id.isEmpty() ? generateUuidV4() : stored.id)
    , m_document(stored.text)
    , m_title(stored.title)
    , m_database(stored.database)
    , m_followsProfile(stored.followsProfile)
    , m_hasCustomTitle(stored.hasCustomTitle)
{ }

StoredQueryTab QueryTab::toStored(int index) const
{
    // While the tab follows the profile, its database is stored as empty; the flag tells that it
    // has to be found anew.
    return {.id = m_id,
            .title = m_title,
            .text = m_document.text(),
            .database = m_followsProfile ? QString() : m_database,
            .followsProfile = m_followsProfile,
            .index = index,
            .hasCustomTitle = m_hasCustomTitle};
}

template <typename Value> void QueryTab::change(Value &member, const Value &value)
{
    if (member == value)
        return;
    member = value;
    Q_EMIT changed();
}

void QueryTab::rename(const QString &title)
{
    m_hasCustomTitle = true;
    change(m_title, title);
}

void QueryTab::suggestTitle(const QString &title)
{
    if (!m_hasCustomTitle)
        change(m_title, title);
}

void QueryTab::setDatabase(const QString &database)
{
    // Each of the two calls may emit, and at the first signal the old database still stands.
    change(m_followsProfile, false);
    change(m_database, database);
}

void QueryTab::renameDatabase(const QString &before, const QString &now)
{
    if (m_database == before)
        change(m_database, now);
    // The result is adapted even if the tab itself runs elsewhere, since its rows may come from
    // the renamed database.
    if (!m_result.isEmpty()) {
        m_result = m_result.withDatabaseRenamed(before, now);
        Q_EMIT resultChanged();
    }
}

void QueryTab::followProfile(const QString &database)
{
    change(m_followsProfile, true);
    change(m_database, database);
}

void QueryTab::setAutoCommit(bool autoCommit)
{
    change(m_autoCommit, autoCommit);
}

void QueryTab::setHasOpenChanges(bool hasChanges)
{
    change(m_hasOpenChanges, hasChanges);
}

void QueryTab::setUnappliedRows(int count, const QString &table)
{
    // Emits nothing; readers have to ask for the count when they need it.
    m_unappliedRows = count;
    m_unappliedTable = table;
}

void QueryTab::setResult(const QueryResultState &result)
{
    m_result = result;
    Q_EMIT resultChanged();
    change(m_undoneNote, QString());
    change(m_changeNote, QString());
}

void QueryTab::noteUndone(const QString &note)
{
    change(m_undoneNote, note);
}

void QueryTab::noteChange(const QString &what)
{
    // A plan holds no table rows that could be outdated.
    if (m_result.hasRows() && !m_result.outcome().isPlan)
        change(m_changeNote, u"The rows may have changed since: %1."_s.arg(what));
}
