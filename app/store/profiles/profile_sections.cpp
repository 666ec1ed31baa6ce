/*
 * Tells the home's pages which sections are loading and how many rows stay closed. Both answers
 * are put together from the vault and the lists at each read, so the signals only say that it is
 * time to read again. The position in m_lists is the section's number, and both answers follow
 * that order.
 */
#include "store/profiles/profile_sections.h"

#include "store/file/stored_list.h"
#include "store/vault/vault_notifier.h"

#include <utility>

ProfileSections::ProfileSections(VaultNotifier &vault, StoredList &connections,
                                 StoredList &sshClients, StoredList &sshKeys,
                                 StoredList &storageHosts, StoredList &folders)
    : m_vault(vault)
    , m_lists({&connections, &sshClients, &sshKeys, &storageHosts})
    , m_sshKeys(sshKeys)
    , m_folders(folders)
{
    connect(&vault, &VaultNotifier::stateChanged, this, &ProfileSections::busyChanged);
    connect(&vault, &VaultNotifier::isPreloadingChanged, this, &ProfileSections::busyChanged);
    // Folders have no section of their own, but their loading keeps others busy.
    for (const StoredList *list : m_lists + QList<StoredList *>{&folders})
        connect(list, &StoredList::isLoadingChanged, this, &ProfileSections::busyChanged);
    for (const StoredList *list : m_lists)
        connect(list, &StoredList::unreadableCountChanged, this,
                &ProfileSections::unreadableChanged);
}

QList<bool> ProfileSections::busy() const
{
    QList<bool> sections;
    for (int section = 0; section < m_lists.size(); ++section)
        sections.append(isBusy(section));
    return sections;
}

bool ProfileSections::isBusy(int section) const
{
    if (m_vault.state().status == VaultStatus::Loading || m_vault.isPreloading())
        return true;
    // Comes after the vault check, so even an unknown section is busy while the vault loads.
    if (section < 0 || section >= m_lists.size())
        return false;
    // While only the folders load, busy() answers true, true, false, true.
    const StoredList *list = m_lists[section];
    // Keys lie in no folders.
    return list->isLoading() || (list != &m_sshKeys && m_folders.isLoading());
}

QList<int> ProfileSections::unreadable() const
{
    QList<int> counts;
    for (const StoredList *list : m_lists)
        counts.append(list->unreadableCount());
    return counts;
}

void ProfileSections::setSynced(bool isSynced)
{
    // The new value is in place before the signal, so a handler that reads isSynced gets it.
    if (std::exchange(m_isSynced, isSynced) != isSynced)
        Q_EMIT isSyncedChanged();
}
