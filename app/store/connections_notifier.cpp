/*
 * Gives the base class a loader that decrypts all connections; it holds the repositories by
 * reference, so they must outlive it.
 */
#include "store/connections_notifier.h"

ConnectionsNotifier::ConnectionsNotifier(ProfileRepositories &repositories, ProfileWriter &writer)
    : StoredRecords(ProfileList::Connections, "Failed to load connections", writer,
                    [&repositories] { return repositories.connections.loadAllDecrypted(); })
    , m_repositories(repositories)
    , m_writer(writer)
{ }
