#pragma once

#include "ui/engine_objects.h"

#include <QtQml/qqmlregistration.h>

class StoredList;
class VaultNotifier;

// What the profile pages of the home show beside their entries, by the number of the section:
// databases, SSH clients, SSH keys, storage.
class ProfileSections : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(QList<bool> busy READ busy NOTIFY busyChanged)
    Q_PROPERTY(QList<int> unreadable READ unreadable NOTIFY unreadableChanged)
    Q_PROPERTY(bool isSynced READ isSynced NOTIFY isSyncedChanged)

public:
    ProfileSections(VaultNotifier &vault, StoredList &connections, StoredList &sshClients,
                    StoredList &sshKeys, StoredList &storageHosts, StoredList &folders);

    static ProfileSections *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<ProfileSections>(engine);
    }

    // Whether to show placeholders.
    QList<bool> busy() const;
    bool isBusy(int section) const;
    // How many rows do not open with this device's key.
    QList<int> unreadable() const;
    // Refreshing a list also brings what the user's other devices have.
    bool isSynced() const { return m_isSynced; }
    void setSynced(bool isSynced);

Q_SIGNALS:
    void busyChanged();
    void unreadableChanged();
    void isSyncedChanged();

private:
    VaultNotifier &m_vault;
    const QList<StoredList *> m_lists;
    const StoredList &m_sshKeys;
    const StoredList &m_folders;
    bool m_isSynced = false;
};
