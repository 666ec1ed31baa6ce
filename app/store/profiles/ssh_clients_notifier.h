#pragma once

#include "store/file/stored_list.h"
#include "store/profiles/ssh_client_save.h"

// The saved SSH servers. What is linked to one follows its changes: each operation is one
// transaction over all of them.
class SshClientsNotifier : public StoredRecords<SshClientProfile>
{
    Q_OBJECT

public:
    SshClientsNotifier(ProfileRepositories &repositories, ProfileWriter &writer);

    // With everything that belongs to it, or nothing at all. Names of linked profiles stay.
    SavedSshClient saveClient(const SshClientSave &save);

    // A map without "id" gets a new one.
    WriteResult addClient(const QJsonObject &profile);
    // Lays the map over the newest stored profile: missing keys keep their values.
    WriteResult updateClient(const QString &id, const QJsonObject &profile);
    // What was linked keeps its copy of the route.
    WriteResult deleteClient(const QString &id);

private:
    ProfileRepositories &m_repositories;
    ProfileWriter &m_writer;
};
