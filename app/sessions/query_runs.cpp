/*
 * Looks for a notifier among the direct children of the session and creates one where none is
 * found, so no separate register is kept.
 */
#include "sessions/query_runs.h"

QueryRuns::QueryRuns(SettingsNotifier &settings, QueryHistoryNotifier &history)
    : m_settings(settings)
    , m_history(history)
{ }

QueryResultsNotifier *QueryRuns::resultsOf(DatabaseSession *session)
{
    if (!session)
        return nullptr;
    auto *results
        = session->findChild<QueryResultsNotifier *>(QString(), Qt::FindDirectChildrenOnly);
    return results ? results : new QueryResultsNotifier(*session, m_settings, m_history);
}
