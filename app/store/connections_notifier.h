/*
 * Binds the general list of stored records to connection profiles; repositories and writer are
 * referenced, not owned.
 */
#pragma once

#include "store/stored_list.h"

// The saved database connections.
class ConnectionsNotifier : public StoredRecords<ConnectionProfile>
{
    Q_OBJECT

public:
    ConnectionsNotifier(ProfileRepositories &repositories, ProfileWriter &writer);

private:
    ProfileRepositories &m_repositories;
    ProfileWriter &m_writer;
};
