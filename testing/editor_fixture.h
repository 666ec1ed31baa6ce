/*
 * Builds query editors on top of the sessions fixture, ties them into its closing of sessions and
 * hands them to a script engine.
 */
#pragma once

#include "editor/query_editors.h"
#include "testing/sessions_fixture.h"

// Open sessions and their editors.
struct EditorFixture : SessionsFixture
{
    // The members are complete before this body runs.
    EditorFixture() { editors.askBeforeClosing(sessions.closing); }

    void giveTo(QJSEngine *engine)
    {
        SessionsFixture::giveTo(engine);
        setEngineObject(engine, &editors);
    }

    QueryEditors editors{sessions.parts,
                         {store.store, ui.settings, ui.snackBar, ui.dialogs, ui.closingSteps}};
};
