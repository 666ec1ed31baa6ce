#include "store/store_holders.h"

StoreHolders::StoreHolders(const QString &folder, SecretStore *secretStore,
                           PreferencesStore &preferences)
    : store(folder)
    , secrets(secretStore)
    , repositories(store, encryption)
    , sync(preferences)
    , writer(store, encryption, sync)
    , connections(repositories, writer)
    , sshClients(repositories, writer)
    , sshKeys(repositories, writer)
    , storageHosts(repositories, writer)
    , folders(repositories, writer)
    , vaultService(store, secrets, encryption, preferences)
    , vault(store, encryption, vaultService,
            {&connections, &folders, &sshKeys, &sshClients, &storageHosts})
    , sections(vault, connections, sshClients, sshKeys, storageHosts, folders)
{ }
