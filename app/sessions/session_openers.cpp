/*
 * Turns the id of a saved profile into a workspace tab: the profile is looked up in its store,
 * handed to the sessions notifier, and the index that comes back is made active. The workspace
 * page is shown last, and not at all when the id is no longer stored. Choosing and editing are
 * coroutines, which wait for a dialog or form and look things up again afterwards, because tabs
 * and profiles can change meanwhile.
 */
#include "sessions/session_openers.h"

#include "flow/flow.h"
#include "sessions/workspace_sessions_notifier.h"
#include "store/store_holders.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

SessionOpeners::SessionOpeners(WorkspaceSessionsNotifier &sessions, StoreHolders &store,
                               UiHolders &ui)
    : m_sessions(sessions)
    , m_store(store)
    , m_ui(ui)
{
    connect(&store.storageHosts, &StoredList::listChanged, this,
            &SessionOpeners::followStorageHosts);
}

void SessionOpeners::openConnectionSession(const QString &profileId)
{
    if (const ConnectionProfile *profile = m_store.connections.find(profileId))
        openSavedConnectionSession(profile->map());
}

void SessionOpeners::openSavedConnectionSession(const QJsonObject &profile)
{
    m_sessions.setActiveSessionIndex(m_sessions.openSession(profile, false));
    showWorkspace();
}

// Opening a tab and following a changed host both use this map, so the title comes out the same
// either way.
static QJsonObject tabProfile(const StorageHost &host)
{
    QJsonObject profile = host.toMap();
    profile["name"_L1] = host.displayName; // the title of the tab
    return profile;
}

void SessionOpeners::followStorageHosts()
{
    // Goes over all stored hosts, whether they have a tab or not. A deleted host is no longer in
    // the list, so its tab gets no update from here.
    for (const StorageHost &host : m_store.storageHosts.list())
        m_sessions.updateSessionProfile(host.id, tabProfile(host));
}

// False when the profile was deleted.
bool SessionOpeners::openStorageTab(const QString &profileId)
{
    const StorageHost *host = m_store.storageHosts.find(profileId);
    if (!host)
        return false;
    m_sessions.setActiveSessionIndex(m_sessions.openSession(tabProfile(*host), false, true));
    return true;
}

void SessionOpeners::openStorageSession(const QString &profileId)
{
    if (openStorageTab(profileId))
        showWorkspace();
}

void SessionOpeners::openSshTerminalTab(const QString &clientId)
{
    if (showSshTerminal(clientId))
        showWorkspace();
}

// False when no such client is stored.
bool SessionOpeners::showSshTerminal(const QString &clientId)
{
    const SshClientProfile *client = m_store.sshClients.find(clientId);
    if (!client)
        return false;
    const int index = m_sessions.openSession(client->map(), true);
    m_sessions.setActiveSessionIndex(index);
    // The tab may have been there before with its connection ended, so the terminal is revived
    // after each opening.
    if (TerminalSession *terminal = m_sessions.sessions().at(index).terminal)
        terminal->revive();
    return true;
}

void SessionOpeners::openNewSession()
{
    startFlow("Opening a profile failed", chooseSession());
}

QCoro::Task<void> SessionOpeners::chooseSession()
{
    const QUrl switcher = m_ui.pageRegistry.file(u"quickSwitcher"_s);
    if (switcher.isEmpty())
        co_return;
    const QVariant answer = co_await whileAlive(this, m_ui.dialogs.open(switcher));
    const QString id = answer.toMap().value(u"id"_s).toString();
    // The id does not tell its kind, so the stores are asked in turn: connections, SSH clients,
    // file stores. When none of them knows it, no tab opens and no signal is sent.
    if (const ConnectionProfile *profile = m_store.connections.find(id))
        m_sessions.setActiveSessionIndex(m_sessions.openSession(profile->map(), false));
    else if (!showSshTerminal(id) && !openStorageTab(id))
        co_return;
    Q_EMIT sessionChosen();
}

void SessionOpeners::editConnection(const QString &profileId)
{
    startFlow("Editing a connection failed", edit(profileId));
}

static DatabaseSession *sessionOf(const WorkspaceSessionsNotifier &sessions,
                                  const QString &profileId)
{
    const int index = sessions.indexOfProfile(profileId);
    return index < 0 ? nullptr : sessions.sessions().at(index).database;
}

// The id is taken by value, since the coroutine goes on after its caller's string may be gone.
QCoro::Task<void> SessionOpeners::edit(QString profileId)
{
    if (!m_store.connections.find(profileId)) { // the form would be that of a new connection
        m_ui.snackBar.show(u"This connection was deleted or cannot be read."_s, SnackBar::Danger);
        co_return;
    }
    const DatabaseSession *edited = sessionOf(m_sessions, profileId);
    // A copy, because saving the form may change the session's own profile while this waits.
    const ConnectionSettings before = edited ? edited->profile() : ConnectionSettings();
    const QUrl form = m_ui.pageRegistry.file(u"connection.form"_s);
    const QVariantMap properties{{u"profileId"_s, profileId}};
    co_await whileAlive(this, m_ui.pages.push(form, properties));
    // Looked up anew: the tab may have been closed or opened while the form was shown, and the
    // earlier pointer may dangle.
    DatabaseSession *session = sessionOf(m_sessions, profileId);
    if (!session || session->status() == DatabaseSession::Connected)
        co_return;
    const ConnectionSettings &now = session->profile();
    // The database and the choice of all databases are compared on their own, so a change from one
    // database to another reconnects too.
    if (!now.connectsLike(before) || now.database != before.database
        || now.allDatabases != before.allDatabases)
        session->reconnect();
}

void SessionOpeners::showWorkspace()
{
    m_ui.pages.show(moduleFile(u"Sessions", u"WorkspaceHostScreen"));
}
