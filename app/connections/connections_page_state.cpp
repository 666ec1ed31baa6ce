#include "connections/connections_page_state.h"

#include "sessions/workspace_sessions_notifier.h"
#include "sql/connect_descriptor.h"
#include "store/profiles/connections_notifier.h"
#include "store/profiles/folders_notifier.h"

#include <QColor>

using namespace Qt::StringLiterals;

static EngineType engineOf(const QJsonObject &profile)
{
    return EngineType::fromText(profile["type"_L1].toString());
}

static bool hasOracleDescriptor(const QJsonObject &profile)
{
    return engineOf(profile).row().namesService
        && (profile["useOracleConnectionString"_L1].toBool()
            || ConnectDescriptor::fromText(profile["dbName"_L1].toString()));
}

QString connectionHostLabel(const QJsonObject &profile)
{
    if (!hasOracleDescriptor(profile))
        return profile["host"_L1].toString();
    const auto descriptor = ConnectDescriptor::partsOf(profile["dbName"_L1].toString());
    return descriptor.host.isEmpty() ? u"TNS Connection"_s
                                     : descriptor.host + u':' + descriptor.portOrUsual();
}

QString connectionDatabaseLabel(const QJsonObject &profile)
{
    const EngineType engine = engineOf(profile);
    const QString database = profile["dbName"_L1].toString();
    if (engine.isFile())
        return {};
    if (hasOracleDescriptor(profile))
        return u"TNS Connection"_s;
    if (engine.row().namesService)
        return u"SID: "_s + database;
    return profile["allDatabases"_L1].toBool() ? u"All Databases"_s : u"Database: "_s + database;
}

// With id, name, type, hostLine, databaseLine, color and isActive.
static QVariantMap cardOf(const ConnectionProfile &profile,
                          const WorkspaceSessionsNotifier &sessions)
{
    return {{u"id"_s, profile.id},
            {u"name"_s, profile.name},
            {u"type"_s, profile.type},
            {u"hostLine"_s, connectionHostLabel(profile.map())},
            {u"databaseLine"_s, connectionDatabaseLabel(profile.map())},
            {u"color"_s, QColor::fromRgba(profile.color)},
            {u"isActive"_s, sessions.indexOfProfile(profile.id) >= 0}};
}

ConnectionsPageState::ConnectionsPageState(ConnectionsNotifier &connections,
                                           FoldersNotifier &folders,
                                           WorkspaceSessionsNotifier &sessions)
    : ProfileListPageState(connections, folders, u"connection"_s,
                           cardsInFoldersOf(connections,
                                            [&sessions](const ConnectionProfile &profile) {
                                                return cardOf(profile, sessions);
                                            }))
    , m_connections(connections)
{
    connect(&sessions, &WorkspaceSessionsNotifier::countChanged, lines(),
            &ProfileLines::updateCards);
}

WriteResult ConnectionsPageState::deleteProfile(const QString &id)
{
    return m_connections.deleteConnection(id);
}
