/*
 * Gives the shared list code a loader that captures the repositories by reference, so they must
 * outlive the list.
 */
#include "store/ssh_clients_notifier.h"

SshClientsNotifier::SshClientsNotifier(ProfileRepositories &repositories, ProfileWriter &writer)
    : StoredRecords(ProfileList::SshClients, "Failed to load SSH clients from local SQLite", writer,
                    [&repositories] { return repositories.sshClients.loadAllDecrypted(); })
    , m_repositories(repositories)
    , m_writer(writer)
{ }
