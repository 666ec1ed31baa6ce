/*
 * Builds the session objects from the user interface, store and SSH holders and hands them to the
 * QML engine; openers, parts and closing are built from members declared before them, so the
 * struct's order matters.
 */
#include "sessions/session_holders.h"

#include "ssh/ssh_holders.h"
#include "store/store_holders.h"
#include "ui/ui_holders.h"

SessionHolders::SessionHolders(UiHolders &ui, StoreHolders &store, SshHolders &ssh)
    : sessions(store.connections, {store.repositories.sshKeys, ssh.tunnels}, ssh.terminals)
    , openers(sessions, store, ui)
    , history(store.store, store.preferences, ui.settings, store.cloud)
    , parts(ui, history)
    , closing(sessions, parts, ui.dialogs, ui.snackBar, ui.closingSteps)
{
    // Nothing is awaited here: the write has returned before the task does.
    ui.closingSteps.add(&history, [this]() -> QCoro::Task<void> {
        history.writeNow();
        co_return;
    });
}

void SessionHolders::giveTo(QJSEngine *engine)
{
    setEngineObject(engine, &sessions);
    setEngineObject(engine, &openers);
    setEngineObject(engine, &history);
    setEngineObject(engine, &parts);
    setEngineObject(engine, &closing);
}
