#pragma once

#include <QObject>

class StoredList;
class VaultNotifier;

// Tells each profile page of the home whether to show placeholders, by the number of its section:
// databases, SSH clients, SSH keys, storage.
class ProfileSections : public QObject
{
    Q_OBJECT
    Q_PROPERTY(QList<bool> busy READ busy NOTIFY busyChanged)

public:
    ProfileSections(VaultNotifier &vault, StoredList &connections, StoredList &sshClients,
                    StoredList &sshKeys, StoredList &storageHosts, StoredList &folders);

    QList<bool> busy() const;
    bool isBusy(int section) const;

Q_SIGNALS:
    void busyChanged();

private:
    VaultNotifier &m_vault;
    const QList<StoredList *> m_lists;
    const StoredList &m_sshKeys;
    const StoredList &m_folders;
};
