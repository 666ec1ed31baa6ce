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

Q_SIGNALS:
    void busyChanged();
    void unreadableChanged();

private:
    VaultNotifier &m_vault;
    const QList<StoredList *> m_lists;
    const StoredList &m_sshKeys;
    const StoredList &m_folders;
};
