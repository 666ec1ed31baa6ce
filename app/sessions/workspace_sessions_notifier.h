#pragma once

#include "sessions/database_session.h"
#include "ssh/terminal/terminal_session.h"
#include "ui/engine_objects.h"

#include <QAbstractListModel>

class ConnectionsNotifier;

// One open tab of the workspace.
struct WorkspaceSession
{
    QString id; // of the tab; stays as long as it is open
    QJsonObject profile; // of a connection, an SSH client or a file store
    QString kind; // "storage", "ssh", or the engine type with which it was opened
    bool isSsh = false;
    bool isStorage = false;
    DatabaseSession *database = nullptr; // of a database tab; owned by the list
    TerminalSession *terminal = nullptr; // of an SSH tab; owned by the list
    bool isDeleted = false; // its profile is no longer stored

    QString profileId() const;
};

// The open tabs in their order, and which of them is shown. A profile has one tab at most.
// Database tabs follow the stored connections: an edited profile reaches its tab, and a deleted one
// closes its session, unless something runs or a transaction is open in it. Terminals follow only
// the name of their SSH client: what runs in them goes on.
class WorkspaceSessionsNotifier : public QAbstractListModel
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(int count READ count NOTIFY countChanged)
    Q_PROPERTY(int activeSessionIndex READ activeSessionIndex WRITE setActiveSessionIndex NOTIFY
                   activeSessionIndexChanged)
    // Null unless a database tab is shown.
    Q_PROPERTY(DatabaseSession *activeDatabase READ activeDatabase NOTIFY activeSessionIndexChanged)

public:
    enum Role { TabId = Qt::UserRole, ProfileId, Name, Type, IsSsh, IsStorage, Database, Terminal };

    WorkspaceSessionsNotifier(ConnectionsNotifier &connections, ConnectServices services,
                              TerminalServices terminalServices, QObject *parent = nullptr);
    ~WorkspaceSessionsNotifier() override;
    static WorkspaceSessionsNotifier *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<WorkspaceSessionsNotifier>(engine);
    }

    const QList<WorkspaceSession> &sessions() const { return m_sessions; }
    int count() const { return int(m_sessions.size()); }
    int activeSessionIndex() const { return m_active; } // 0 when no tab is open
    void setActiveSessionIndex(int index);
    DatabaseSession *activeDatabase() const;

    // The index of the profile's tab, which is a new one unless there was one. Does not show it.
    int openSession(const QJsonObject &profile, bool isSsh, bool isStorage = false);
    // False when the profile has a tab already.
    bool addSession(WorkspaceSession session);
    Q_INVOKABLE int indexOfProfile(const QString &profileId) const; // -1: it has no tab
    void updateSessionProfile(const QString &profileId, const QJsonObject &profile);
    // Closes the session. The tab that is shown stays shown; when it is the removed one, its right
    // neighbour follows, else the last tab. The removed tab's `database` or `terminal` is gone.
    std::optional<WorkspaceSession> removeSessionAt(int index);
    // The new index counts the tabs before the removal, as beginMoveRows() does.
    Q_INVOKABLE void moveSession(int oldIndex, int newIndex);
    Q_INVOKABLE void closeAll();

    int rowCount(const QModelIndex &parent = {}) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    QHash<int, QByteArray> roleNames() const override;

Q_SIGNALS:
    void countChanged();
    void activeSessionIndexChanged();
    // The session's profile is deleted, but what runs in it or is not committed is the user's to
    // end.
    void deletedWhileOpen(DatabaseSession *session);

private:
    void followStoredConnections();
    void followStoredSshClients();

    ConnectionsNotifier &m_connections;
    const ConnectServices m_services;
    const TerminalServices m_terminalServices;
    QList<WorkspaceSession> m_sessions;
    int m_active = 0;
};
