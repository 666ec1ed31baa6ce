#pragma once

#include "store/file/stored_list.h"

// The saved file stores.
class StorageHostsNotifier : public StoredRecords<StorageHost>
{
    Q_OBJECT

public:
    StorageHostsNotifier(ProfileRepositories &repositories, ProfileWriter &writer);

private:
    ProfileRepositories &m_repositories;
    ProfileWriter &m_writer;
};
