#include "sessions/workspace_parts.h"

template <typename Part> static Part *existing(const DatabaseSession *session)
{
    return session->findChild<Part *>(QString(), Qt::FindDirectChildrenOnly);
}

WorkspaceParts::WorkspaceParts(SettingsNotifier &settings, QueryHistoryNotifier &history)
    : m_settings(settings)
    , m_history(history)
{ }

QueryResultsNotifier *WorkspaceParts::resultsOf(DatabaseSession *session)
{
    if (!session)
        return nullptr;
    auto *results = existing<QueryResultsNotifier>(session);
    return results ? results : new QueryResultsNotifier(*session, m_settings, m_history);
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
