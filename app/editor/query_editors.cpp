#include "editor/query_editors.h"

QueryEditors::QueryEditors(QueryRuns &runs, EditorServices services)
    : m_runs(runs)
    , m_services(services)
{ }

QueryEditorState *QueryEditors::editorOf(DatabaseSession *session)
{
    if (!session)
        return nullptr;
    auto *editor = session->findChild<QueryEditorState *>(QString(), Qt::FindDirectChildrenOnly);
    return editor ? editor : new QueryEditorState(*session, *m_runs.resultsOf(session), m_services);
}
