/*
 * Finds a session's tree state among its direct children, or makes one from that session's own
 * parts.
 */
#include "schema/schema_explorers.h"

#include "ui/ui_holders.h"

SchemaExplorers::SchemaExplorers(WorkspaceParts &parts, QueryEditors &editors, UiHolders &ui)
    : m_parts(parts)
    , m_editors(editors)
    , m_ui(ui)
    , m_actions(parts, ui)
{ }

SchemaExplorerState *SchemaExplorers::explorerOf(DatabaseSession *session)
{
    if (!session)
        return nullptr;
    // The new state must become a direct child of the session, or the next call would make
    // another.
    auto *explorer
        = session->findChild<SchemaExplorerState *>(QString(), Qt::FindDirectChildrenOnly);
    return explorer ? explorer
                    : new SchemaExplorerState(*session, *m_parts.databasesOf(session),
                                              *m_editors.editorOf(session), m_actions, m_ui);
}
