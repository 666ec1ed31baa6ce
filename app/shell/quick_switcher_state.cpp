/*
 * Turns the stored connections, SSH clients and storage hosts into rows for QML, filtered by one
 * search text. groups() builds the rows anew at each call from the stores and the open sessions,
 * and nothing is cached. So the single signal changed() is what tells a view to read them again,
 * after a new search, a changed list or another number of sessions. creations() depends on none of
 * these and takes its pages from the registry.
 */
#include "shell/quick_switcher_state.h"

#include "sessions/workspace_sessions_notifier.h"
#include "store/store_holders.h"
#include "ui/page_registry.h"

using namespace Qt::StringLiterals;

QuickSwitcherState::QuickSwitcherState(StoreHolders &store, WorkspaceSessionsNotifier &sessions,
                                       const PageRegistry &pages)
    : m_store(store)
    , m_sessions(sessions)
    , m_pages(pages)
{
    // The connections matter to two groups: their own rows, and the tunnel note in the SSH rows.
    // The sessions matter only to isOpen.
    for (const StoredList *list : std::initializer_list<StoredList *>{
             &store.connections, &store.sshClients, &store.storageHosts})
        connect(list, &StoredList::listChanged, this, &QuickSwitcherState::changed);
    connect(&sessions, &WorkspaceSessionsNotifier::countChanged, this,
            &QuickSwitcherState::changed);
}

void QuickSwitcherState::setSearch(const QString &search)
{
    // The exchange stores the new text and returns the old one, so whoever reads groups() on the
    // signal gets rows for the new search. Setting the same text twice emits nothing.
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
    // The order of these calls is the order of the groups on offer. The type words are the same
    // ones that creations() uses, so change both together.
    add(u"DATABASES"_s, u"db"_s, databaseRows());
    add(u"SSH TERMINALS"_s, u"ssh"_s, sshRows());
    add(u"STORAGE"_s, u"storage"_s, storageRows());
    return groups;
}

QVariantList QuickSwitcherState::creations() const
{
    // The property is declared CONSTANT and has no signal that QML could follow, so nothing here
    // may come to depend on the search or the stores.
    return {QVariantMap{{u"text"_s, u"Database"_s},
                        {u"iconName"_s, u"storage"_s},
                        {u"type"_s, u"db"_s},
                        {u"page"_s, m_pages.file(u"connection.form"_s)}},
            QVariantMap{{u"text"_s, u"SSH"_s},
                        {u"iconName"_s, u"terminal"_s},
                        {u"type"_s, u"ssh"_s},
                        {u"page"_s, m_pages.file(u"sshClient.form"_s)}},
            QVariantMap{{u"text"_s, u"Storage"_s},
                        {u"iconName"_s, u"cloud"_s},
                        {u"type"_s, u"storage"_s},
                        {u"page"_s, m_pages.file(u"storage.picker"_s)}}};
}

// Where a connection leads: a file, or a host.
static QString addressOf(const ConnectionProfile &profile)
{
    // A file's path is kept whole, since cutting at the colon would turn "C:/data/shop.db" into
    // "C". For a server without dbHost, a host of "db.internal:5432" gives "db.internal". The
    // fallback counts only when dbHost is absent or no string; an empty dbHost stays empty.
    const QJsonObject map = profile.map();
    const QString host = map["host"_L1].toString();
    // Old profiles have the host only there, in front of the port.
    return EngineType::fromText(profile.type).isFile()
        ? host
        : map["dbHost"_L1].toString(host.section(u':', 0, 0));
}

static QString orElse(const QString &text, const QString &otherwise)
{
    return text.isEmpty() ? otherwise : text;
}

QVariantList QuickSwitcherState::databaseRows() const
{
    const QString query = m_search.trimmed();
    QVariantList rows;
    for (const ConnectionProfile &profile : m_store.connections.list()) {
        const QString address = addressOf(profile);
        const QStringList texts{profile.name, address, profile.type};
        // One matching text is enough: "sql" finds a profile named "Shop" by its type "MySQL". An
        // empty query is contained in every text, so it keeps all rows. The search sees the stored
        // texts, not the substitutes below, so "unnamed" does not find a profile for lacking a
        // name.
        if (texts.filter(query, Qt::CaseInsensitive).isEmpty())
            continue;
        rows << QVariantMap{
            {u"id"_s, profile.id},
            {u"badge"_s, orElse(profile.type, u"DB"_s)},
            {u"title"_s, orElse(profile.name, u"Unnamed Connection"_s)},
            {u"subtitle"_s,
             orElse(profile.type, u"DB"_s) + u" • "_s + orElse(address, u"localhost"_s)},
            {u"isOpen"_s, isOpen(profile.id, false)}};
    }
    return rows;
}

QVariantList QuickSwitcherState::storageRows() const
{
    const QString query = m_search.trimmed();
    QVariantList rows;
    for (const StorageHost &host : m_store.storageHosts.list()) {
        const QString address = host.displayAddress();
        const QStringList texts{host.displayName, address, host.protocol};
        if (texts.filter(query, Qt::CaseInsensitive).isEmpty())
            continue;
        // Storage hosts are not looked up among the sessions, so their rows are never marked as
        // open.
        rows << QVariantMap{
            {u"id"_s, host.id},
            {u"badge"_s, host.protocol},
            {u"title"_s, orElse(host.displayName, u"Unnamed Storage"_s)},
            {u"subtitle"_s, storageProtocolShortLabel(host.protocol) + u" • "_s + address},
            {u"isOpen"_s, false}};
    }
    return rows;
}

QVariantList QuickSwitcherState::sshRows() const
{
    const QString query = m_search.trimmed();
    QSet<QString> tunnelled; // clients through which a database is reached
    // Collected once, so that each client below costs one lookup instead of a walk through the
    // connections. A connection without a link adds an empty string, which does no harm as long as
    // clients have ids.
    for (const ConnectionProfile &connection : m_store.connections.list())
        tunnelled.insert(connection.map()["linkedSshClientId"_L1].toString());
    QVariantList rows;
    for (const SshClientProfile &client : m_store.sshClients.list()) {
        const QString host = client.map()["host"_L1].toString();
        if (QStringList{client.name, host}.filter(query, Qt::CaseInsensitive).isEmpty())
            continue;
        rows << QVariantMap{{u"id"_s, client.id},
                            {u"badge"_s, u"ssh"_s},
                            {u"title"_s, orElse(client.name, u"Unnamed SSH"_s)},
                            {u"subtitle"_s,
                             client.map()["username"_L1].toString() + u'@' + host
                                 + (tunnelled.contains(client.id) ? u" • DB Tunnel"_s : QString())},
                            {u"isOpen"_s, isOpen(client.id, true)}};
    }
    return rows;
}

bool QuickSwitcherState::isOpen(const QString &profileId, bool isSsh) const
{
    const int index = m_sessions.indexOfProfile(profileId);
    // The index is tested first because at() must not get a negative one. The kind has to fit too:
    // an SSH session found under this id does not make a database row open.
    return index >= 0 && m_sessions.sessions().at(index).isSsh == isSsh;
}
