#include "shell/quick_switcher_state.h"

#include "sessions/workspace_sessions_notifier.h"
#include "store/profiles/connections_notifier.h"
#include "store/profiles/storage_hosts_notifier.h"
#include "ui/page_registry.h"

using namespace Qt::StringLiterals;

QuickSwitcherState::QuickSwitcherState(ConnectionsNotifier &connections,
                                       StorageHostsNotifier &storageHosts,
                                       WorkspaceSessionsNotifier &sessions,
                                       const PageRegistry &pages)
    : m_connections(connections)
    , m_storageHosts(storageHosts)
    , m_sessions(sessions)
    , m_pages(pages)
{
    connect(&connections, &StoredList::listChanged, this, &QuickSwitcherState::changed);
    connect(&storageHosts, &StoredList::listChanged, this, &QuickSwitcherState::changed);
    connect(&sessions, &WorkspaceSessionsNotifier::countChanged, this,
            &QuickSwitcherState::changed);
}

void QuickSwitcherState::setSearch(const QString &search)
{
    if (std::exchange(m_search, search) != search)
        Q_EMIT changed();
}

QVariantList QuickSwitcherState::groups() const
{
    QVariantList groups;
    const auto add
        = [&groups](const QString &title, const QString &type, const QVariantList &rows) {
              if (!rows.isEmpty())
                  groups << QVariantMap{{u"title"_s, title}, {u"type"_s, type}, {u"rows"_s, rows}};
          };
    add(u"DATABASES"_s, u"db"_s, databaseRows());
    add(u"STORAGE"_s, u"storage"_s, storageRows());
    return groups;
}

QVariantList QuickSwitcherState::creations() const
{
    return {QVariantMap{{u"text"_s, u"Database"_s},
                        {u"iconName"_s, u"storage"_s},
                        {u"type"_s, u"db"_s},
                        {u"page"_s, m_pages.file(u"connection.form"_s)}},
            QVariantMap{{u"text"_s, u"Storage"_s},
                        {u"iconName"_s, u"cloud"_s},
                        {u"type"_s, u"storage"_s},
                        {u"page"_s, m_pages.file(u"storage.picker"_s)}}};
}

// Where a connection leads: a file, or a host.
static QString addressOf(const ConnectionProfile &profile)
{
    const bool isFile = EngineType::fromText(profile.type).isFile();
    return profile.map()[isFile ? "host"_L1 : "dbHost"_L1].toString();
}

static QString orElse(const QString &text, const QString &otherwise)
{
    return text.isEmpty() ? otherwise : text;
}

QVariantList QuickSwitcherState::databaseRows() const
{
    const QString query = m_search.trimmed();
    QVariantList rows;
    for (const ConnectionProfile &profile : m_connections.list()) {
        const QString address = addressOf(profile);
        const QStringList texts{profile.name, address, profile.type};
        if (texts.filter(query, Qt::CaseInsensitive).isEmpty())
            continue;
        rows << QVariantMap{
            {u"id"_s, profile.id},
            {u"badge"_s, orElse(profile.type, u"DB"_s)},
            {u"title"_s, orElse(profile.name, u"Unnamed Connection"_s)},
            {u"subtitle"_s,
             orElse(profile.type, u"DB"_s) + u" • "_s + orElse(address, u"localhost"_s)},
            {u"isOpen"_s, m_sessions.indexOfProfile(profile.id) >= 0}};
    }
    return rows;
}

QVariantList QuickSwitcherState::storageRows() const
{
    const QString query = m_search.trimmed();
    QVariantList rows;
    for (const StorageHost &host : m_storageHosts.list()) {
        const QString address = host.displayAddress();
        const QStringList texts{host.displayName, address, host.protocol};
        if (texts.filter(query, Qt::CaseInsensitive).isEmpty())
            continue;
        rows << QVariantMap{
            {u"id"_s, host.id},
            {u"badge"_s, host.protocol},
            {u"title"_s, orElse(host.displayName, u"Unnamed Storage"_s)},
            {u"subtitle"_s, storageProtocolShortLabel(host.protocol) + u" • "_s + address},
            {u"isOpen"_s, false}};
    }
    return rows;
}
