#include "sessions/session_holders.h"

#include "store/store_holders.h"

SessionHolders::SessionHolders(UiHolders &ui, StoreHolders &store, SshTunnelService &tunnels)
    : sessions(store.connections, {store.repositories.sshKeys, tunnels})
    , openers(sessions, store.connections, ui)
{ }

void SessionHolders::giveTo(QJSEngine *engine)
{
    setEngineObject(engine, &sessions);
    setEngineObject(engine, &openers);
}
