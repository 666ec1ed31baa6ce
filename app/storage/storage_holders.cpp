/*
 * Builds the objects of the file stores and hands those that QML uses to its engine, where their
 * create() functions find them.
 */
#include "storage/storage_holders.h"

#include "sessions/session_holders.h"
#include "store/store_holders.h"
#include "ui/ui_holders.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

// The members are built in the order of their declaration: connector and transfers come first
// because later members take them as arguments.
StorageHolders::StorageHolders(StoreHolders &store, SshHolders &ssh, SessionHolders &sessions,
                               UiHolders &ui, UrlLauncher *launcher)
    : connector(store, ssh)
    , transfers(connector, QFileInfo(store.store.filePath()).path(), store.preferences,
                ui.closingSteps)
    , notices(transfers, ui)
    , targets(launcher, ui.snackBar)
    , browsers(sessions.sessions, connector, transfers, ui)
    , listPage(store.storageHosts, store.folders, sessions.sessions)
    , form(store, connector, sessions.openers, ui)
{ }

void StorageHolders::giveTo(QJSEngine *engine)
{
    setEngineObject(engine, &transfers);
    setEngineObject(engine, &notices);
    setEngineObject(engine, &targets);
    setEngineObject(engine, &browsers);
    setEngineObject(engine, &listPage);
    setEngineObject(engine, &form);
}
