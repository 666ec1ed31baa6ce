/*
 * Extends the editor fixture with schema explorers and the handling of database changes, and
 * registers the pages for editor, schema and results by name when it is constructed.
 */
#pragma once

#include "schema/database_changes.h"
#include "schema/schema_explorers.h"
#include "testing/editor_fixture.h"
#include "ui/module_file.h"

// The whole workspace of the program: open sessions with their schemas, editors and results.
struct WorkspaceFixture : EditorFixture
{
    WorkspaceFixture()
    {
        ui.pageRegistry.add(QStringLiteral("workspace.editor"),
                            moduleFile(u"Editor", u"QueryEditor"));
        ui.pageRegistry.add(QStringLiteral("workspace.schema"),
                            moduleFile(u"Schema", u"SchemaExplorer"));
        ui.pageRegistry.add(QStringLiteral("workspace.results"),
                            moduleFile(u"Grid", u"QueryResultsPanel"));
    }

    void giveTo(QJSEngine *engine)
    {
        EditorFixture::giveTo(engine);
        setEngineObject(engine, &explorers);
    }

    SchemaExplorers explorers{sessions.parts, editors, ui};
    // Must stay declared after explorers, which it is built from: members are constructed in order
    // of declaration and destroyed in reverse.
    DatabaseChanges databaseChanges{
        {sessions.parts, sessions.closing, editors, explorers, store.connections, ui}};
};
