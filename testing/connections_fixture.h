/*
 * Adds the form and page objects for connections to the sessions fixture, and hands them to a
 * script engine after the base's own objects.
 */
#pragma once

#include "connections/connection_form_actions.h"
#include "connections/connections_page_state.h"
#include "platform/app_environment.h"
#include "testing/sessions_fixture.h"

// The saved connections of the program, with their page and their form.
struct ConnectionsFixture : SessionsFixture
{
    void giveTo(QJSEngine *engine)
    {
        SessionsFixture::giveTo(engine);
        setEngineObject(engine, &formActions);
        setEngineObject(engine, &pageState);
    }

    // Must stay above formActions, which is built from it: members are initialized in the order of
    // their declaration.
    AppEnvironment environment;
    ConnectionFormActions formActions{{store, ssh.tunnels, sessions.openers, environment, ui}};
    ConnectionsPageState pageState{store.connections, store.folders, sessions.sessions};
};
