#pragma once

#include "editor/query_editors.h"
#include "schema/object_actions.h"
#include "schema/schema_explorer_state.h"

// Gives each database session its schema tree: made at the first call, gone with the session.
class SchemaExplorers : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    SchemaExplorers(WorkspaceParts &parts, QueryEditors &editors, UiHolders &ui);
    static SchemaExplorers *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SchemaExplorers>(engine);
    }

    Q_INVOKABLE SchemaExplorerState *explorerOf(DatabaseSession *session);

private:
    WorkspaceParts &m_parts;
    QueryEditors &m_editors;
    UiHolders &m_ui;
    ObjectActions m_actions;
};
