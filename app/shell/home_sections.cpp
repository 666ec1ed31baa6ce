/*
 * Builds the fixed table of home screen sections and keeps the index of the one shown. The two
 * menu lists hold indexes into that table, and selectSection() moves the current one and tells the
 * listeners.
 */
#include "shell/home_sections.h"

#include "ui/module_file.h"

// The rows must stand in the order of the Index enum, because currentPage() uses the number as a
// position: KnownHosts is 7, so its row is the eighth. Fields left out at the end of a row stay
// empty, which is how Settings gets no add button.
static QList<HomeSection> makeSections()
{
    return {
        {HomeSections::Databases, "databases", "databases", "storage",
         moduleFile(u"Connections", u"ConnectionsPage"),
         moduleFile(u"Connections", u"ConnectionFormPage"), "add_connection"},
        {HomeSections::SshTerminals, "ssh_terminals", "ssh_terminals", "terminal",
         moduleFile(u"Ssh", u"SshTerminalsPage"), moduleFile(u"Ssh", u"SshClientFormPage"),
         "add_terminal"},
        {HomeSections::SshKeys, "ssh_keys", "ssh_keys", "vpn_key",
         moduleFile(u"Ssh", u"SshKeysPage"), moduleFile(u"Ssh", u"SshKeyForm"), "add_ssh_key"},
        {HomeSections::Storage, "storage", "storage", "cloud",
         moduleFile(u"Storage", u"StorageListPage"), moduleFile(u"Storage", u"StorageTypePicker"),
         "add_storage"},
        {HomeSections::Settings, "settings", "settings", "settings",
         moduleFile(u"Shell", u"SettingsScreen")},
        {HomeSections::Support, "", "support", "support_agent",
         moduleFile(u"Support", u"SupportCenterScreen")},
        {HomeSections::Account, "account_profile", "account_profile", "person",
         moduleFile(u"Account", u"AccountScreen")},
        {HomeSections::KnownHosts, "ssh_known_hosts", "ssh_known_hosts", "verified_user",
         moduleFile(u"Ssh", u"TrustedHostsPage")},
        {HomeSections::CloudSync, "cloud_sync", "cloud_sync", "sync",
         moduleFile(u"Sync", u"SyncScreen")},
    };
}

HomeSections::HomeSections(QObject *parent)
    : QObject(parent)
    , m_sections(makeSections())
{ }

QList<int> HomeSections::profileEntries() const
{
    return {Databases, SshTerminals, Storage, SshKeys, KnownHosts};
}

QList<int> HomeSections::fixedEntries() const
{
    return {CloudSync, Settings, Support};
}

void HomeSections::selectSection(int index)
{
    // Keeps m_current a valid position for currentPage(), which does not check it.
    if (index < 0 || index >= m_sections.size())
        return;
    // Stored before the signals, so their handlers already read the new index. Choosing 3 while 3
    // is shown emits only selected(3, 3).
    const int previous = std::exchange(m_current, index);
    if (previous != index)
        Q_EMIT currentChanged();
    Q_EMIT selected(index, previous);
}
