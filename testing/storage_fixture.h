#pragma once

#include "storage/storage_holders.h"
#include "testing/memory_storage.h"
#include "testing/sessions_fixture.h"

// The file stores of the program, with files in memory until a test gives it a real server.
struct StorageFixture : SessionsFixture
{
    StorageFixture() { storage.connector.replaceStores(memory.maker()); }

    void giveTo(QJSEngine *engine)
    {
        SessionsFixture::giveTo(engine);
        storage.giveTo(engine);
    }

    void useRealStores(const StoragePatience &patience = {})
    {
        storage.connector.replaceStores({});
        storage.connector.setPatience(patience);
    }

    StorageHost addHost(const QString &protocol = StorageHost::sftp)
    {
        const StorageHost host{.id = generateUuidV4(), .protocol = protocol, .displayName = "Web"};
        store.storageHosts.addHost(host);
        return host;
    }

    MemoryStorage memory;
    StorageHolders storage{store, ssh, sessions, ui, &urlLauncher};
};
