/*
 * Declares the list of SSH client profiles, whose list behaviour comes from the StoredRecords
 * base.
 */
#pragma once

#include "store/stored_list.h"

// The saved SSH servers.
class SshClientsNotifier : public StoredRecords<SshClientProfile>
{
    Q_OBJECT

public:
    SshClientsNotifier(ProfileRepositories &repositories, ProfileWriter &writer);

private:
    ProfileRepositories &m_repositories;
    ProfileWriter &m_writer;
};
