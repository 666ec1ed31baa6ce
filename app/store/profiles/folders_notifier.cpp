#include "store/profiles/folders_notifier.h"

#include "store/file/local_store.h"
#include "store/profiles/linked_profiles.h"

using namespace Qt::StringLiterals;

static constexpr ProfileLists listsWithFolders
    = ProfileLists(ProfileList::Folders | ProfileList::Connections | ProfileList::SshClients
                   | ProfileList::StorageHosts);

static ProfileLists listOf(const QString &type)
{
    if (type == "ssh"_L1)
        return ProfileList::SshClients;
    return type == "storage"_L1 ? ProfileList::StorageHosts : ProfileList::Connections;
}

FoldersNotifier::FoldersNotifier(ProfileRepositories &repositories, ProfileWriter &writer)
    : StoredRecords(ProfileList::Folders, "Failed to load folders", writer,
                    [&repositories] { return repositories.folders.loadAll(); })
    , m_repositories(repositories)
    , m_writer(writer)
{ }

static QJsonObject newFolder(const QString &id, const QString &name, const QString &type)
{
    return {{"id"_L1, id}, {"name"_L1, name}, {"type"_L1, type}};
}

FoldersNotifier::AddedFolder FoldersNotifier::addFolder(const QString &name, const QString &type)
{
    const QString id = generateUuidV4();
    const WriteResult result = m_writer.write(ProfileList::Folders, [&] {
        return m_repositories.folders.insertFolder(newFolder(id, name, type));
    });
    return {result, result.isOk() ? id : QString()};
}

FoldersNotifier::AddedFolder
FoldersNotifier::addFolderWith(const QString &name, const QString &type, const QString &profileId)
{
    const QString id = generateUuidV4();
    const WriteResult result = m_writer.write(ProfileList::Folders | listOf(type), [&] {
        m_repositories.folders.insertFolder(newFolder(id, name, type));
        return m_repositories.folders.moveProfile(type, profileId, id);
    });
    return {result, result.isOk() ? id : QString()};
}

WriteResult FoldersNotifier::moveProfile(const QString &type, const QString &profileId,
                                         const QString &folderId)
{
    return m_writer.write(listOf(type), [&] {
        return m_repositories.folders.moveProfile(type, profileId, folderId);
    });
}

WriteResult FoldersNotifier::renameFolder(const QString &id, const QString &name)
{
    return m_writer.write(ProfileList::Folders,
                          [&] { return m_repositories.folders.renameFolder(id, name); });
}

WriteResult FoldersNotifier::removeFolder(const QString &id)
{
    return m_writer.write(listsWithFolders,
                          [&] { return m_repositories.folders.deleteFolderRecord(id); });
}

static void deleteProfile(ProfileRepositories &repositories, const QString &type, const QString &id)
{
    if (type == "ssh"_L1)
        repositories.sshClients.softDelete(id);
    else if (type == "storage"_L1)
        repositories.storageHosts.softDeleteHost(id);
    else
        repositories.connections.softDelete(id);
}

WriteResult FoldersNotifier::removeFolderWithProfiles(const QString &id,
                                                      const QStringList &profileIds)
{
    return m_writer.write(listsWithFolders, [&] {
        FolderDao::Content content = m_repositories.folders.content(id);
        content.profileIds.removeIf(
            [&](const QString &profileId) { return !profileIds.contains(profileId); });
        if (content.type == "ssh"_L1)
            unlinkSshClients(m_repositories, content.profileIds);
        for (const QString &profileId : std::as_const(content.profileIds))
            deleteProfile(m_repositories, content.type, profileId);
        return m_repositories.folders.deleteFolderRecord(id);
    });
}
