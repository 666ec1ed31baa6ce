/*
 * Hands the base class a reader that loads the folders afresh each time, so the repositories must
 * outlive this object.
 */
#include "store/folders_notifier.h"

FoldersNotifier::FoldersNotifier(ProfileRepositories &repositories, ProfileWriter &writer)
    : StoredRecords(ProfileList::Folders, "Failed to load folders", writer,
                    [&repositories] { return repositories.folders.loadAll(); })
    , m_repositories(repositories)
    , m_writer(writer)
{ }
