/*
 * Builds the whole store in one initializer list, where later parts take references to earlier
 * ones; the order of the members in the header therefore decides what exists when. The known hosts
 * are loaded from a vault signal. Two of the objects are then handed to the QML engine, which
 * needs them before it loads its first file.
 */
#include "store/store_holders.h"

StoreHolders::StoreHolders(const QString &folder, SecretStore *secretStore,
                           PreferencesStore &preferences)
    : preferences(preferences)
    , store(folder, &preferences)
    , secrets(secretStore, [this] { return store.keyStoreName(); })
    , repositories(store, encryption, &preferences)
    , cloud{&noAccount, &noCloudVault, &noSync}
    , writer(store, encryption, cloud)
    , connections(repositories, writer)
    , sshClients(repositories, writer)
    , sshKeys(repositories, writer)
    , storageHosts(repositories, writer)
    , folders(repositories, writer)
    , knownHosts(repositories.knownHosts)
    , vaultService(store, secrets, encryption, preferences)
    , erase(store, secrets, encryption, preferences)
    , vault({store, secrets, encryption, vaultService, erase, cloud, preferences},
            {&connections, &folders, &sshKeys, &sshClients, &storageHosts})
    , sections(vault, connections, sshClients, sshKeys, storageHosts, folders)
    , status(store, vault)
{
    // Each signal that finds the vault unlocked loads the hosts again; other states leave the list
    // alone.
    QObject::connect(&vault, &VaultNotifier::stateChanged, &knownHosts, [this] {
        if (vault.state().status == VaultStatus::Unlocked)
            knownHosts.load();
    });
}

void StoreHolders::giveTo(QJSEngine *engine)
{
    setEngineObject(engine, &sections);
    setEngineObject(engine, &status);
}
