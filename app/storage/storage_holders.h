#pragma once

#include "storage/browser/file_browsers.h"
#include "storage/profiles/storage_host_form_actions.h"
#include "storage/profiles/storage_list_page_state.h"
#include "storage/transfers/transfer_notices.h"
#include "storage/transfers/transfer_queue.h"
#include "storage/transfers/transfer_targets.h"

struct SessionHolders;

// All objects of this room, in building order. The program owns one set.
struct StorageHolders
{
    StorageHolders(StoreHolders &store, SshHolders &ssh, SessionHolders &sessions, UiHolders &ui,
                   UrlLauncher *launcher);

    // Before the engine loads the first file.
    void giveTo(QJSEngine *engine);

    StorageConnector connector;
    TransferQueue transfers;
    TransferNotices notices;
    TransferTargets targets;
    FileBrowsers browsers;
    StorageListPageState listPage;
    StorageHostFormActions form;
};
