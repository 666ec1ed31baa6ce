#pragma once

#include "store/stored_list.h"

// The folders of all three profile pages.
class FoldersNotifier : public StoredRecords<FolderRecord>
{
    Q_OBJECT

public:
    FoldersNotifier(ProfileRepositories &repositories, ProfileWriter &writer);

private:
    ProfileRepositories &m_repositories;
    ProfileWriter &m_writer;
};
