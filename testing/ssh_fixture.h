#pragma once

#include "ssh/ssh_holders.h"
#include "store/store_holders.h"
#include "testing/awaited.h"
#include "testing/memory_secret_store.h"
#include "testing/standins.h"
#include "ui/ui_holders.h"

#include <QTemporaryDir>

// The lower half of the program on a store of its own and with stand-ins for the machine. The
// fixtures of higher rooms stand on this one: what a holder is made of is written here once.
struct SshFixture
{
    SshFixture() { awaited(store.vault.refresh()); }

    void giveTo(QJSEngine *engine)
    {
        store.giveTo(engine);
        ssh.giveTo(engine);
    }

    QTemporaryDir folder;
    StandInPreferences preferences;
    StandInFileDialogs fileDialogs;
    StandInUrlLauncher urlLauncher;
    MemorySecretStore secrets;
    UiHolders ui{preferences, &fileDialogs, &urlLauncher};
    StoreHolders store{folder.path(), &secrets, preferences};
    SshHolders ssh{store, ui};
};
