#pragma once

#include "store/file/stored_list.h"
#include "store/profiles/connection_save.h"

// The saved database connections. Each operation is stored before the list shows it.
class ConnectionsNotifier : public StoredRecords<ConnectionProfile>
{
    Q_OBJECT

public:
    ConnectionsNotifier(ProfileRepositories &repositories, ProfileWriter &writer);

    // With everything that belongs to it, or nothing at all.
    SavedConnection saveConnection(ConnectionSave save);

    WriteResult addConnection(const QJsonObject &profile);
    // Replaces the whole profile but for its folder.
    WriteResult updateConnection(const QString &id, const QJsonObject &profile);
    // Changes single keys of the newest stored profile, so that no old copy overwrites a newer one.
    WriteResult changeKeys(const QString &id, const QJsonObject &changes);
    WriteResult deleteConnection(const QString &id);

private:
    ProfileRepositories &m_repositories;
    ProfileWriter &m_writer;
};
