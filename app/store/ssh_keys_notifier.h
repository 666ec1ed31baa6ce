/*
 * Declares the list of SSH key records, with its list behaviour taken from StoredRecords.
 */
#pragma once

#include "store/stored_list.h"

// The saved SSH keys.
class SshKeysNotifier : public StoredRecords<SshKeyRecord>
{
    Q_OBJECT

public:
    SshKeysNotifier(ProfileRepositories &repositories, ProfileWriter &writer);

private:
    ProfileRepositories &m_repositories;
    ProfileWriter &m_writer;
};
