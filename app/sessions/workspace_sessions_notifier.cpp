/*
 * Keeps the open tabs as a flat list model, together with the index of the one shown.
 * openSession() builds an entry and addSession() makes its live session; removeSessionAt() takes
 * both away. A changed profile gets into its tab through updateSessionProfile(), which the two
 * follow methods call when the stored lists change. They share m_sessions and m_active, and
 * m_active must point at a tab whenever there is one, since activeDatabase() and moveSession()
 * index with it unchecked.
 */
#include "sessions/workspace_sessions_notifier.h"

#include "store/profiles/connections_notifier.h"
#include "store/profiles/ssh_clients_notifier.h"

#include <QDateTime>

using namespace Qt::StringLiterals;

QString WorkspaceSession::profileId() const
{
    return profile.value("id"_L1).toString();
}

WorkspaceSessionsNotifier::WorkspaceSessionsNotifier(ConnectionsNotifier &connections,
                                                     ConnectServices services,
                                                     TerminalServices terminalServices,
                                                     QObject *parent)
    : QAbstractListModel(parent)
    , m_connections(connections)
    , m_services(services)
    , m_terminalServices(terminalServices)
{
    connect(&connections, &StoredList::listChanged, this,
            &WorkspaceSessionsNotifier::followStoredConnections);
    connect(&terminalServices.clients, &StoredList::listChanged, this,
            &WorkspaceSessionsNotifier::followStoredSshClients);
}

WorkspaceSessionsNotifier::~WorkspaceSessionsNotifier() = default;

void WorkspaceSessionsNotifier::setActiveSessionIndex(int index)
{
    // In an empty list every index is refused, so m_active stays 0.
    if (index < 0 || index >= count() || index == m_active)
        return;
    m_active = index;
    Q_EMIT activeSessionIndexChanged();
}

DatabaseSession *WorkspaceSessionsNotifier::activeDatabase() const
{
    return m_sessions.isEmpty() ? nullptr : m_sessions[m_active].database;
}

static QString kindOf(const QJsonObject &profile, bool isSsh, bool isStorage)
{
    if (isStorage)
        return u"storage"_s;
    if (isSsh)
        return u"ssh"_s;
    return EngineType::fromText(profile.value("type"_L1).toString()).text();
}

int WorkspaceSessionsNotifier::openSession(const QJsonObject &profile, bool isSsh, bool isStorage)
{
    const QString profileId = profile.value("id"_L1).toString();
    const auto isTaken = [this](const QString &id) {
        return std::any_of(m_sessions.cbegin(), m_sessions.cend(),
                           [&id](const WorkspaceSession &session) { return session.id == id; });
    };
    // Two tabs without a profile id may open in the same millisecond.
    qint64 time = QDateTime::currentMSecsSinceEpoch();
    // With an empty profile id and a tab "_1000" open, a second one in that millisecond becomes
    // "_1001".
    while (isTaken(profileId + u'_' + QString::number(time)))
        ++time;

    const bool isNew = addSession({profileId + u'_' + QString::number(time), profile,
                                   kindOf(profile, isSsh, isStorage), isSsh, isStorage});
    // A refusal means that the profile id is not empty and has a tab, so the search finds one.
    return isNew ? count() - 1 : indexOfProfile(profileId);
}

bool WorkspaceSessionsNotifier::addSession(WorkspaceSession session)
{
    // Checked before a session object is made, as that of a refused tab would stay behind as a
    // child of this list.
    if (indexOfProfile(session.profileId()) >= 0)
        return false;
    if (session.isSsh) {
        session.terminal = new TerminalSession(session.profile, m_terminalServices, this);
    } else if (!session.isStorage) {
        session.database
            = new DatabaseSession(ConnectionSettings::fromMap(session.profile), m_services, this);
    }
    beginInsertRows({}, count(), count());
    m_sessions.append(session);
    endInsertRows();
    Q_EMIT countChanged();
    // The first tab is shown without a change of m_active, which is 0 already, but activeDatabase
    // may no longer be null.
    if (count() == 1)
        Q_EMIT activeSessionIndexChanged();
    return true;
}

int WorkspaceSessionsNotifier::indexOfProfile(const QString &profileId) const
{
    // Tabs without a profile id do not count as the same profile, so several of them can be open.
    if (profileId.isEmpty())
        return -1;
    for (int i = 0; i < count(); ++i) {
        if (m_sessions[i].profileId() == profileId)
            return i;
    }
    return -1;
}

void WorkspaceSessionsNotifier::updateSessionProfile(const QString &profileId,
                                                     const QJsonObject &profile)
{
    const int i = indexOfProfile(profileId);
    // An equal profile ends here, so a list change that left this one alone sends no dataChanged.
    if (i < 0 || m_sessions[i].profile == profile)
        return;
    m_sessions[i].profile = profile;
    // A terminal is not told: only the entry's profile changes, and with it the name that data()
    // answers.
    if (DatabaseSession *database = m_sessions[i].database)
        database->updateProfile(ConnectionSettings::fromMap(profile));
    Q_EMIT dataChanged(index(i), index(i));
}

std::optional<WorkspaceSession> WorkspaceSessionsNotifier::removeSessionAt(int index)
{
    if (index < 0 || index >= count())
        return std::nullopt;
    beginRemoveRows({}, index, index);
    WorkspaceSession removed = m_sessions.takeAt(index);
    // Taken before m_active moves. With tabs A, B, C and B shown (1), removing A gives 0, still B;
    // removing B leaves 1, now C; removing C changes nothing. With C shown (2), removing C makes
    // count() 2 and m_active 1. The signal is sent even where the number stays, because
    // activeDatabase depends on the tab behind it.
    const bool activeMoves = index <= m_active;
    if (index < m_active || m_active == count())
        m_active = std::max(0, m_active - 1);
    endRemoveRows();
    Q_EMIT countChanged();
    if (activeMoves)
        Q_EMIT activeSessionIndexChanged();

    // The exchange clears the pointer in the returned entry, which outlives the object. The
    // session ends only after the signals above, whose direct listeners already see the list
    // without it.
    if (DatabaseSession *database = std::exchange(removed.database, nullptr)) {
        database->close();
        database->deleteLater();
    }
    if (TerminalSession *terminal = std::exchange(removed.terminal, nullptr))
        terminal->deleteLater();
    return removed;
}

void WorkspaceSessionsNotifier::moveSession(int oldIndex, int newIndex)
{
    // beginMoveRows() refuses a move that changes nothing, so a newIndex of oldIndex or oldIndex +
    // 1 ends here.
    if (oldIndex < 0 || oldIndex >= count() || newIndex < 0 || newIndex > count()
        || !beginMoveRows({}, oldIndex, oldIndex, {}, newIndex))
        return;
    const QString shown = m_sessions[m_active].id;
    // QList::move() wants the final index, which is one less for a move to the right: taking A of
    // A, B, C to 2 calls move(0, 1) and gives B, A, C.
    m_sessions.move(oldIndex, newIndex > oldIndex ? newIndex - 1 : newIndex);
    const int before = m_active;
    // Searches for the shown tab by its id, going round from its old place; this ends because the
    // tab is still in the list.
    while (m_sessions[m_active].id != shown)
        m_active = (m_active + 1) % count();
    endMoveRows();
    if (m_active != before)
        Q_EMIT activeSessionIndexChanged();
}

void WorkspaceSessionsNotifier::closeAll()
{
    // From the end, so that no remaining tab changes its index.
    while (count() > 0)
        removeSessionAt(count() - 1);
}

// A profile that cannot be read at the moment is missing from the list too: then a session lives
// on.
void WorkspaceSessionsNotifier::followStoredConnections()
{
    for (int i = 0; i < count(); ++i) {
        const WorkspaceSession session = m_sessions[i];
        if (!session.database || session.profileId().isEmpty())
            continue;
        if (const ConnectionProfile *stored = m_connections.find(session.profileId())) {
            m_sessions[i].isDeleted = false;
            updateSessionProfile(session.profileId(), stored->map());
        } else if (m_connections.unreadableCount() == 0 && !session.isDeleted) {
            // Marks the deletion as handled, so the next list change neither closes the session
            // nor signals again; finding the profile again resets it. This method leaves the tab
            // in the list either way.
            m_sessions[i].isDeleted = true;
            if (session.database->hasOpenTransaction() || session.database->isBusy())
                Q_EMIT deletedWhileOpen(session.database);
            else
                session.database->close();
        }
    }
}

void WorkspaceSessionsNotifier::followStoredSshClients()
{
    // Goes through the stored clients, not the tabs: a deleted client is not met here, and its tab
    // stays as it is.
    for (const SshClientProfile &client : m_terminalServices.clients.list()) {
        const int i = indexOfProfile(client.id);
        if (i >= 0 && m_sessions[i].terminal)
            updateSessionProfile(client.id, client.map());
    }
}

int WorkspaceSessionsNotifier::rowCount(const QModelIndex &parent) const
{
    // A valid parent is a tab, and tabs have no children.
    return parent.isValid() ? 0 : count();
}

QVariant WorkspaceSessionsNotifier::data(const QModelIndex &index, int role) const
{
    // Also refuses an index of another model or a row past the end, which keeps the access below
    // in range.
    if (!checkIndex(index, CheckIndexOption::IndexIsValid))
        return {};
    const WorkspaceSession &session = m_sessions[index.row()];
    switch (role) {
    case TabId:
        return session.id;
    case ProfileId:
        return session.profileId();
    case Name:
        return session.profile.value("name"_L1).toString();
    case Type:
        // The kind stands in where the profile has no text under "protocol".
        if (session.isStorage)
            return session.profile.value("protocol"_L1).toString(session.kind);
        return session.database ? session.database->engineName() : session.kind;
    case IsSsh:
        return session.isSsh;
    case IsStorage:
        return session.isStorage;
    case Database:
        return QVariant::fromValue(session.database);
    case Terminal:
        return QVariant::fromValue(session.terminal);
    }
    return {};
}

QHash<int, QByteArray> WorkspaceSessionsNotifier::roleNames() const
{
    return {{TabId, "tabId"},       {ProfileId, "profileId"}, {Name, "name"},
            {Type, "type"},         {IsSsh, "isSsh"},         {IsStorage, "isStorage"},
            {Database, "database"}, {Terminal, "terminal"}};
}
