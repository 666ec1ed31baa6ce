#pragma once

#include "store/file/stored_list.h"

#include <QSet>

// The saved SSH keys, and the CA certificates that connections use.
class SshKeysNotifier : public StoredRecords<SshKeyRecord>
{
    Q_OBJECT

public:
    SshKeysNotifier(ProfileRepositories &repositories, ProfileWriter &writer);

    // None while some keys cannot be read: then nobody knows which are missing.
    std::optional<QSet<QString>> savedIds() const;

    // Maps as SshKeyDao takes them.
    WriteResult addKey(const QJsonObject &key);
    // Lays the map over the newest stored key: missing keys keep their values.
    WriteResult updateKey(const QString &id, const QJsonObject &key);
    WriteResult deleteKey(const QString &id);

private:
    ProfileRepositories &m_repositories;
    ProfileWriter &m_writer;
};
