#pragma once

#include "store/file/stored_list.h"
#include "store/profiles/ssh_client_save.h"

// The saved file stores.
class StorageHostsNotifier : public StoredRecords<StorageHost>
{
    Q_OBJECT

public:
    StorageHostsNotifier(ProfileRepositories &repositories, ProfileWriter &writer);

    // A host without an id gets a new one.
    WriteResult addHost(const StorageHost &host);
    // Replaces name, protocol and fields of the stored profile; its folder is changed by moves
    // only.
    WriteResult updateHost(const QString &id, const StorageHost &host);
    // Changes some fields of the newest stored profile.
    WriteResult changeFields(const QString &id, const QMap<QString, QString> &fields);
    WriteResult deleteHost(const QString &id);
    // With the SSH client that it is linked to, which keeps its own name; makes one where there is
    // none. Answers the id of the storage profile.
    SavedSshClient saveSftpProfile(const SftpProfileSave &save);

private:
    WriteResult replace(const QString &id, const std::function<void(StorageHost &)> &change);

    ProfileRepositories &m_repositories;
    ProfileWriter &m_writer;
};
