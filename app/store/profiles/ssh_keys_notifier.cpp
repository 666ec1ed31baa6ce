/*
 * Offers the saved SSH keys as a list and passes each change to SshKeyDao inside a ProfileWriter
 * write that names the key list as changed.
 */
#include "store/profiles/ssh_keys_notifier.h"

#include "store/file/record_maps.h"

SshKeysNotifier::SshKeysNotifier(ProfileRepositories &repositories, ProfileWriter &writer)
    : StoredRecords(ProfileList::SshKeys, "Failed to load SSH keys from local SQLite", writer,
                    [&repositories] { return repositories.sshKeys.loadAllDecrypted(); })
    , m_repositories(repositories)
    , m_writer(writer)
{ }

std::optional<QSet<QString>> SshKeysNotifier::savedIds() const
{
    // A set made from the readable keys alone would make an unreadable key look deleted, so one
    // such key is enough to give no answer. An empty set, in contrast, says that the list holds no
    // keys.
    if (unreadableCount() > 0)
        return std::nullopt;
    QSet<QString> ids;
    for (const SshKeyRecord &key : list())
        ids.insert(key.id);
    return ids;
}

WriteResult SshKeysNotifier::addKey(const QJsonObject &key)
{
    return m_writer.write(ProfileList::SshKeys,
                          [&] { return m_repositories.sshKeys.insertKey(key); });
}

WriteResult SshKeysNotifier::updateKey(const QString &id, const QJsonObject &key)
{
    return m_writer.write(ProfileList::SshKeys, [&] {
        // Reading inside the write gives the newest stored key. The overlay matters because the
        // DAO writes every column: a map with only "name" would otherwise lack the required
        // private key. An id that is not among the loaded rows gives 0.
        for (const SshKeyRecord &stored : m_repositories.sshKeys.loadAllDecrypted().rows) {
            if (stored.id == id)
                return m_repositories.sshKeys.updateKey(id, overlaid(stored.map(), key));
        }
        return 0;
    });
}

WriteResult SshKeysNotifier::deleteKey(const QString &id)
{
    return m_writer.write(ProfileList::SshKeys,
                          [&] { return m_repositories.sshKeys.softDelete(id); });
}
