#include "ssh/profiles/ssh_terminals_page_state.h"

#include "store/store_holders.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

// The names of the first profiles that are linked to the client; null where there is none.
struct LinkedNames
{
    QString connection;
    QString storage;
};

static LinkedNames linkedWith(const QString &clientId, const StoreHolders &store)
{
    LinkedNames names;
    for (const ConnectionProfile &connection : store.connections.list()) {
        if (names.connection.isNull()
            && connection.map()["linkedSshClientId"_L1].toString() == clientId)
            names.connection = connection.name + u""_s;
    }
    for (const StorageHost &host : store.storageHosts.list()) {
        if (names.storage.isNull() && host.fields.value(u"linkedSshClientId"_s) == clientId)
            names.storage = host.displayName + u""_s;
    }
    return names;
}

// With id, name, address, usesKey, hasTunnel, hasStorage and, where something is linked, the
// warning for those who delete the client.
static QVariantMap cardOf(const SshClientProfile &client, const StoreHolders &store)
{
    const QJsonObject &map = client.map();
    const QString port = map["port"_L1].toVariant().toString();
    const LinkedNames linked = linkedWith(client.id, store);
    QString warning;
    if (!linked.connection.isNull())
        warning += u"\n- Database Connection: "_s + linked.connection;
    if (!linked.storage.isNull())
        warning += u"\n- SFTP Storage: "_s + linked.storage;
    if (!warning.isEmpty()) {
        warning = u"\n\nWarning: This SSH profile is linked to:"_s + warning
            + u"\n\nDeleting this profile will unlink it, but the credentials will remain intact "
              "in those configs."_s;
    }
    return {{u"id"_s, client.id},
            {u"name"_s, client.name},
            {u"address"_s,
             map["username"_L1].toString() + u'@' + map["host"_L1].toString() + u':'
                 + (port.isEmpty() ? u"22"_s : port)},
            {u"usesKey"_s, map["authMethod"_L1].toString() == "privateKey"_L1},
            {u"hasTunnel"_s, !linked.connection.isNull()},
            {u"hasStorage"_s, !linked.storage.isNull()},
            {u"warning"_s, warning}};
}

SshTerminalsPageState::SshTerminalsPageState(StoreHolders &store, OpenTerminal openTerminal,
                                             UiHolders &ui)
    : ProfileListPageState(store.sshClients, store.folders, u"ssh"_s,
                           cardsInFoldersOf(store.sshClients,
                                            [&store](const SshClientProfile &client) {
                                                return cardOf(client, store);
                                            }),
                           {&store.connections, &store.storageHosts})
    , m_store(store)
    , m_openTerminal(std::move(openTerminal))
    , m_ui(ui)
{ }

WriteResult SshTerminalsPageState::deleteProfile(const QString &id)
{
    const SshClientProfile *client = m_store.sshClients.find(id);
    const QString name = client ? client->name : QString();
    const WriteResult result = m_store.sshClients.deleteClient(id);
    if (result.isOk())
        m_ui.snackBar.show(u"SSH Client \"%1\" deleted."_s.arg(name), SnackBar::Danger);
    return result;
}
