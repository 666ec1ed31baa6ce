/*
 * Makes a session's editor at the first request and finds it again among the session's direct
 * children, which serve as the only register; an editor with another parent would be made twice.
 */
#include "editor/query_editors.h"

#include "sessions/session_closing.h"

static QueryEditorState *existingEditor(DatabaseSession *session)
{
    return session->findChild<QueryEditorState *>(QString(), Qt::FindDirectChildrenOnly);
}

static QCoro::Task<bool> nothingToForget()
{
    co_return true;
}

QueryEditors::QueryEditors(WorkspaceParts &parts, EditorServices services)
    : m_parts(parts)
    , m_services(services)
{ }

void QueryEditors::askBeforeClosing(SessionClosing &closing)
{
    closing.addQuestion(this, SessionClosing::Tab, [](DatabaseSession *session) {
        QueryEditorState *editor = existingEditor(session);
        // Asking creates no editor: a session that never had one agrees at once.
        return editor ? editor->mayForgetAll() : nothingToForget();
    });
}

QueryEditorState *QueryEditors::editorOf(DatabaseSession *session)
{
    if (!session)
        return nullptr;
    QueryEditorState *editor = existingEditor(session);
    return editor ? editor
                  : new QueryEditorState(*session, *m_parts.resultsOf(session), m_services);
}
