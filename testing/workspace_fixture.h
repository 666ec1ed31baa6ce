#pragma once

#include "editor/query_editors.h"
#include "testing/sessions_fixture.h"
#include "ui/module_file.h"

// The whole workspace of the program: open sessions with their editors and results.
struct WorkspaceFixture : SessionsFixture
{
    WorkspaceFixture()
    {
        ui.pageRegistry.add(QStringLiteral("workspace.editor"),
                            moduleFile(u"Editor", u"QueryEditor"));
        ui.pageRegistry.add(QStringLiteral("workspace.results"),
                            moduleFile(u"Grid", u"QueryResultsPanel"));
    }

    void giveTo(QJSEngine *engine)
    {
        SessionsFixture::giveTo(engine);
        setEngineObject(engine, &editors);
    }

    QueryEditors editors{sessions.parts,
                         {store.store, ui.settings, ui.snackBar, ui.dialogs, ui.closingSteps}};
};
