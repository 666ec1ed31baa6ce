#pragma once

#include "sessions/session_closing.h"
#include "sessions/session_openers.h"
#include "sessions/workspace_parts.h"
#include "sessions/workspace_sessions_notifier.h"
#include "store/history/query_history_notifier.h"

struct SshHolders;
struct StoreHolders;

// The holders of this room, in building order. The program owns one set.
struct SessionHolders
{
    SessionHolders(UiHolders &ui, StoreHolders &store, SshHolders &ssh);

    // Before the engine loads the first file.
    void giveTo(QJSEngine *engine);

    WorkspaceSessionsNotifier sessions;
    SessionOpeners openers;
    QueryHistoryNotifier history;
    WorkspaceParts parts;
    SessionClosing closing;
};
