#pragma once

#include "store/profiles/profile_list_page_state.h"
#include "ui/engine_objects.h"

class ConnectionsNotifier;
class WorkspaceSessionsNotifier;

// The list page of the database connections.
class ConnectionsPageState : public ProfileListPageState
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    ConnectionsPageState(ConnectionsNotifier &connections, FoldersNotifier &folders,
                         WorkspaceSessionsNotifier &sessions);
    static ConnectionsPageState *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<ConnectionsPageState>(engine);
    }

protected:
    // The profile's tab closes with it.
    WriteResult deleteProfile(const QString &id) override;

private:
    ConnectionsNotifier &m_connections;
};

// The two lines of a card that say where a stored connection leads.
QString connectionHostLabel(const QJsonObject &profile);
QString connectionDatabaseLabel(const QJsonObject &profile); // empty for a file
