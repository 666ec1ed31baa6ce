#pragma once

#include "store/profiles/profile_folders.h"
#include "ui/engine_objects.h"

#include <QCoroTask>

class ConnectionsNotifier;
class FoldersNotifier;
class WorkspaceSessionsNotifier;

// What the list page of the database connections shows.
class ConnectionsPageState : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    // Entries with id, name, type, hostLine, databaseLine, color, folderId and isActive.
    Q_PROPERTY(QVariantList profiles READ profiles NOTIFY profilesChanged)
    Q_PROPERTY(ProfileFolders *folders READ folders CONSTANT)
    Q_PROPERTY(bool isRefreshing READ isRefreshing NOTIFY isRefreshingChanged)

public:
    ConnectionsPageState(ConnectionsNotifier &connections, FoldersNotifier &folders,
                         WorkspaceSessionsNotifier &sessions);
    static ConnectionsPageState *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<ConnectionsPageState>(engine);
    }

    QVariantList profiles() const;
    ProfileFolders *folders() { return &m_ownFolders; }
    bool isRefreshing() const { return m_isRefreshing; }

    // Reads connections and folders again.
    Q_INVOKABLE void refresh();
    // Answers why it failed, or an empty text. The profile's tab closes with it.
    Q_INVOKABLE QString remove(const QString &profileId);

Q_SIGNALS:
    void profilesChanged();
    void isRefreshingChanged();

private:
    void setRefreshing(bool isRefreshing);
    void reload();

    ConnectionsNotifier &m_connections;
    FoldersNotifier &m_folders;
    WorkspaceSessionsNotifier &m_sessions;
    ProfileFolders m_ownFolders;
    bool m_isRefreshing = false;
};

// The two lines of a card that say where a stored connection leads.
QString connectionHostLabel(const QJsonObject &profile);
QString connectionDatabaseLabel(const QJsonObject &profile); // empty for a file
