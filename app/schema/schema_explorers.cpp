#include "schema/schema_explorers.h"

SchemaExplorers::SchemaExplorers(WorkspaceParts &parts, QueryEditors &editors, SnackBar &snackBar)
    : m_parts(parts)
    , m_editors(editors)
    , m_snackBar(snackBar)
{ }

SchemaExplorerState *SchemaExplorers::explorerOf(DatabaseSession *session)
{
    if (!session)
        return nullptr;
    auto *explorer
        = session->findChild<SchemaExplorerState *>(QString(), Qt::FindDirectChildrenOnly);
    return explorer ? explorer
                    : new SchemaExplorerState(*session, *m_parts.databasesOf(session),
                                              *m_editors.editorOf(session), m_snackBar);
}
