/*
 * Gives the shared list code a loader for decrypted keys; the captured repositories must outlive
 * it.
 */
#include "store/ssh_keys_notifier.h"

SshKeysNotifier::SshKeysNotifier(ProfileRepositories &repositories, ProfileWriter &writer)
    : StoredRecords(ProfileList::SshKeys, "Failed to load SSH keys from local SQLite", writer,
                    [&repositories] { return repositories.sshKeys.loadAllDecrypted(); })
    , m_repositories(repositories)
    , m_writer(writer)
{ }
