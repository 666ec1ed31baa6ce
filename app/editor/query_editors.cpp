#include "editor/query_editors.h"

QueryEditors::QueryEditors(WorkspaceParts &parts, EditorServices services)
    : m_parts(parts)
    , m_services(services)
{ }

QueryEditorState *QueryEditors::editorOf(DatabaseSession *session)
{
    if (!session)
        return nullptr;
    auto *editor = session->findChild<QueryEditorState *>(QString(), Qt::FindDirectChildrenOnly);
    return editor ? editor
                  : new QueryEditorState(*session, *m_parts.resultsOf(session), m_services);
}
