#pragma once

#include "editor/query_editors.h"
#include "schema/schema_explorer_state.h"

// Gives each database session its schema tree: made at the first call, gone with the session.
class SchemaExplorers : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    SchemaExplorers(WorkspaceParts &parts, QueryEditors &editors, SnackBar &snackBar);
    static SchemaExplorers *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SchemaExplorers>(engine);
    }

    Q_INVOKABLE SchemaExplorerState *explorerOf(DatabaseSession *session);

private:
    WorkspaceParts &m_parts;
    QueryEditors &m_editors;
    SnackBar &m_snackBar;
};
