#include "shell/quick_switcher_state.h"

#include "sessions/workspace_sessions_notifier.h"
#include "store/profiles/connections_notifier.h"
#include "ui/page_registry.h"

using namespace Qt::StringLiterals;

QuickSwitcherState::QuickSwitcherState(ConnectionsNotifier &connections,
                                       WorkspaceSessionsNotifier &sessions,
                                       const PageRegistry &pages)
    : m_connections(connections)
    , m_sessions(sessions)
    , m_pages(pages)
{
    connect(&connections, &StoredList::listChanged, this, &QuickSwitcherState::changed);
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
    const QVariantList databases = databaseRows();
    if (databases.isEmpty())
        return {};
    return {
        QVariantMap{{u"title"_s, u"DATABASES"_s}, {u"type"_s, u"db"_s}, {u"rows"_s, databases}}};
}

QVariantList QuickSwitcherState::creations() const
{
    return {QVariantMap{{u"text"_s, u"Database"_s},
                        {u"iconName"_s, u"storage"_s},
                        {u"type"_s, u"db"_s},
                        {u"page"_s, m_pages.file(u"connection.form"_s)}}};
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
        const QString host = profile.map()["dbHost"_L1].toString();
        const QStringList texts{profile.name, host, profile.type};
        if (texts.filter(query, Qt::CaseInsensitive).isEmpty())
            continue;
        rows << QVariantMap{
            {u"id"_s, profile.id},
            {u"badge"_s, orElse(profile.type, u"DB"_s)},
            {u"title"_s, orElse(profile.name, u"Unnamed Connection"_s)},
            {u"subtitle"_s,
             orElse(profile.type, u"DB"_s) + u" • "_s + orElse(host, u"localhost"_s)},
            {u"isOpen"_s, m_sessions.indexOfProfile(profile.id) >= 0}};
    }
    return rows;
}
