#pragma once

#include "store/connections_notifier.h"
#include "store/encryption_service.h"
#include "store/folders_notifier.h"
#include "store/known_hosts_notifier.h"
#include "store/local_store.h"
#include "store/profile_sections.h"
#include "store/secure_store.h"
#include "store/security_vault_service.h"
#include "store/ssh_clients_notifier.h"
#include "store/ssh_keys_notifier.h"
#include "store/storage_hosts_notifier.h"
#include "store/store_status.h"
#include "store/unsynced_data_mark.h"
#include "store/vault_notifier.h"

// All objects of this room, in building order. The program owns one set; a test may make two on one
// folder.
struct StoreHolders
{
    // Without a key store the profiles stay closed, and the user learns why.
    StoreHolders(const QString &folder, SecretStore *secretStore, PreferencesStore &preferences);

    // Before the engine loads the first file.
    void giveTo(QJSEngine *engine);

    PreferencesStore &preferences;
    LocalStore store;
    SecureStore secrets;
    EncryptionService encryption;
    ProfileRepositories repositories;
    UnsyncedDataMark sync;
    ProfileWriter writer;
    ConnectionsNotifier connections;
    SshClientsNotifier sshClients;
    SshKeysNotifier sshKeys;
    StorageHostsNotifier storageHosts;
    FoldersNotifier folders;
    KnownHostsNotifier knownHosts;
    SecurityVaultService vaultService;
    VaultNotifier vault;
    ProfileSections sections;
    StoreStatus status;
};
