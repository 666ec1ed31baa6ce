#pragma once

#include "editor/query_editor_state.h"
#include "sessions/workspace_parts.h"
#include "ui/engine_objects.h"

class SessionClosing;

// Gives each database session its editor: made at the first call, gone with the session.
class QueryEditors : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    QueryEditors(WorkspaceParts &parts, EditorServices services);
    static QueryEditors *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<QueryEditors>(engine);
    }

    // No session ends before its user has agreed to lose the edited rows.
    void askBeforeClosing(SessionClosing &closing);

    Q_INVOKABLE QueryEditorState *editorOf(DatabaseSession *session);

private:
    WorkspaceParts &m_parts;
    const EditorServices m_services;
};
