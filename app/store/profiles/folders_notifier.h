#pragma once

#include "store/file/stored_list.h"

// The folders of all three profile pages. Each operation is stored before the list shows it.
class FoldersNotifier : public StoredRecords<FolderRecord>
{
    Q_OBJECT

public:
    FoldersNotifier(ProfileRepositories &repositories, ProfileWriter &writer);

    struct AddedFolder
    {
        WriteResult result;
        QString id;
    };

    // A type names the page: "connection", "ssh" or "storage". Profiles are of their page's kind.
    AddedFolder addFolder(const QString &name, const QString &type);
    AddedFolder addFolderWith(const QString &name, const QString &type, const QString &profileId);
    // Touches nothing else of the profile. An empty folder id takes it out of its folder.
    WriteResult moveProfile(const QString &type, const QString &profileId, const QString &folderId);
    WriteResult renameFolder(const QString &id, const QString &name);
    // Its profiles, of whatever kind, stay and are in no folder afterwards.
    WriteResult removeFolder(const QString &id);
    // Deletes these of its profiles along with it. What has come into it since somebody chose them
    // stays, as does what is of another kind than the page.
    WriteResult removeFolderWithProfiles(const QString &id, const QStringList &profileIds);

private:
    ProfileRepositories &m_repositories;
    ProfileWriter &m_writer;
};
