#pragma once

#include "store/file/local_store.h"
#include "store/file/store_status.h"
#include "store/local_erase.h"
#include "store/no_cloud.h"
#include "store/profiles/connections_notifier.h"
#include "store/profiles/folders_notifier.h"
#include "store/profiles/known_hosts_notifier.h"
#include "store/profiles/profile_sections.h"
#include "store/profiles/ssh_clients_notifier.h"
#include "store/profiles/ssh_keys_notifier.h"
#include "store/profiles/storage_hosts_notifier.h"
#include "store/vault/encryption_service.h"
#include "store/vault/secure_store.h"
#include "store/vault/security_vault_service.h"
#include "store/vault/vault_notifier.h"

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
    NoAccount noAccount;
    NoCloudVault noCloudVault;
    NoSync noSync;
    CloudServices cloud;
    ProfileWriter writer;
    ConnectionsNotifier connections;
    SshClientsNotifier sshClients;
    SshKeysNotifier sshKeys;
    StorageHostsNotifier storageHosts;
    FoldersNotifier folders;
    KnownHostsNotifier knownHosts;
    SecurityVaultService vaultService;
    LocalErase erase;
    VaultNotifier vault;
    ProfileSections sections;
    StoreStatus status;
};
