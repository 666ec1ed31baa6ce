/*
 * Makes the query results and the database names of a session on demand and finds them again among
 * the session's direct children, so no separate map has to be kept. Asking for the names makes the
 * results too, because the names refresh on the results' schemaChanged. A null session gets null.
 */
#include "sessions/workspace_parts.h"

#include "ui/ui_holders.h"

// Finds only a Part that is parented directly to the session; with another parent, each call would
// make a new one.
template <typename Part> static Part *existing(const DatabaseSession *session)
{
    return session->findChild<Part *>(QString(), Qt::FindDirectChildrenOnly);
}

WorkspaceParts::WorkspaceParts(UiHolders &ui, QueryHistoryNotifier &history)
    : m_ui(ui)
    , m_history(history)
{ }

QueryResultsNotifier *WorkspaceParts::resultsOf(DatabaseSession *session)
{
    if (!session)
        return nullptr;
    auto *results = existing<QueryResultsNotifier>(session);
    if (!results) {
        results = new QueryResultsNotifier(*session, m_ui.settings, m_history);
        connect(
            results, &QueryResultsNotifier::databaseCreated, this,
            [this, session](const QString &name) { Q_EMIT databaseChanged(session, {}, name); });
    }
    return results;
}

DatabaseNames *WorkspaceParts::databasesOf(DatabaseSession *session)
{
    if (!session)
        return nullptr;
    auto *names = existing<DatabaseNames>(session);
    if (!names) {
        names = new DatabaseNames(*session);
        connect(resultsOf(session), &QueryResultsNotifier::schemaChanged, names,
                &DatabaseNames::refreshSchema);
    }
    return names;
}
