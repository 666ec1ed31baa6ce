/*
 * Carries a new route of an SSH client over to the entries that are linked to it. The constructor
 * does all the reading: it compares the arriving clients with the stored ones and prepares a new
 * version of each linked entry whose route differs. So it has to run before the arriving clients
 * are written, or no difference would be left to find. areEdited() and write() then work on the
 * prepared versions, for one client at a time.
 */
#include "sync/linked_entries.h"

#include "store/file/store_error.h"
#include "store/profiles/linked_profiles.h"
#include "store/vault/encryption_service.h"

using namespace Qt::StringLiterals;

static constexpr auto detailsKey = "encrypted_details"_L1;
static constexpr auto fieldsKey = "encrypted_fields"_L1;
static constexpr auto linkKey = "linkedSshClientId"_L1;

struct NewRoute
{
    RouteSettings route;
    QString time; // of the client's version
};
using NewRoutes = QHash<QString, NewRoute>; // by the client's id

// Nothing for a client that does not open.
static std::optional<RouteSettings> routeOf(const SyncKind &clients, const StoredEntry &client,
                                            const EncryptionService &encryption)
{
    try {
        const QJsonObject content = clients.contentOf(client.values, encryption);
        return RouteSettings::fromClient(content[detailsKey].toObject());
    } catch (const StoreError &) {
        return std::nullopt;
    }
}

static NewRoutes findNewRoutes(SqliteDatabase &database, const DeletedQueries &deleted,
                               const SyncKind &clients, const QList<SettledEntry> &entries,
                               const EncryptionService &encryption)
{
    NewRoutes routes;
    for (const SettledEntry &entry : entries) {
        // Without written content there is no route to take over, and a client that is absent or
        // deleted here is passed over too.
        const auto stored
            = entry.written ? clients.find(database, deleted, entry.id) : std::nullopt;
        if (!stored || stored->state.isDeleted)
            continue;
        const auto route = routeOf(clients, *entry.written, encryption);
        // A stored client that does not open has no route to compare, which counts as a
        // difference, so the arriving route is taken. An arriving one that does not open changes
        // nothing.
        if (route && route != routeOf(clients, *stored, encryption))
            routes.insert(entry.id, {*route, entry.cloudTime});
    }
    return routes;
}

static void writeToFields(const RouteSettings &route, const QString &clientId, QJsonObject &fields)
{
    // linkSftpProfile() works on a StorageHost, so the fields are moved into one and back.
    StorageHost host;
    for (auto field = fields.constBegin(); field != fields.constEnd(); ++field)
        host.fields.insert(field.key(), field.value().toString());
    linkSftpProfile(host, route, clientId);
    // Emptied first, so that a field that the linking has removed does not stay behind.
    fields = {};
    for (const auto &[name, value] : host.fields.asKeyValueRange())
        fields[name] = value;
}

// Nothing for what is linked to none of these clients, or has the route already.
static std::optional<LinkedEntry> withNewRoute(const SyncKind &kind, StoredEntry entry,
                                               const NewRoutes &routes,
                                               const EncryptionService &encryption)
{
    QJsonObject content = kind.contentOf(entry.values, encryption);
    // Connections keep the link in their details, other entries in their fields. The content
    // itself shows which of the two it is.
    const bool isConnection = content.contains(detailsKey);
    const QLatin1StringView key = isConnection ? detailsKey : fieldsKey;
    const QJsonObject before = content[key].toObject();
    const QString clientId = before[linkKey].toString();
    const auto found = routes.constFind(clientId);
    if (found == routes.cend())
        return std::nullopt;
    QJsonObject after = before;
    if (isConnection)
        found->route.writeToConnection(after);
    else
        writeToFields(found->route, clientId, after);
    // Otherwise an entry that has the route already would be marked as changed and sent for
    // nothing.
    if (after == before)
        return std::nullopt;
    content[key] = after;
    entry.values = kind.valuesOf(content, encryption);
    entry.state.isDirty = true;
    // The time of the client's version and not the present one: devices that derive this change
    // from the same version give it the same time.
    entry.state.changedAt = found->time;
    return LinkedEntry{clientId, &kind, entry};
}

LinkedEntries::LinkedEntries(SqliteDatabase &database, const DeletedQueries &deleted,
                             const SyncKind &kind, const QList<SettledEntry> &entries,
                             const DeviceKey &deviceKey)
{
    if (!kind.list.testFlag(ProfileList::SshClients))
        return;
    EncryptionService encryption;
    encryption.setKeyMaterial(deviceKey);
    const NewRoutes routes = findNewRoutes(database, deleted, kind, entries, encryption);
    if (routes.isEmpty())
        return;
    for (const SyncKind *linked : SyncKind::all()) {
        if (!linked->list || !lists.testFlags(linked->list))
            continue;
        for (const EntryState &state : linked->states(database, deleted)) {
            // The states alone have no content, so the whole entry is fetched for its values.
            const auto entry = linked->find(database, deleted, state.id);
            if (!entry || state.isDeleted)
                continue;
            try {
                if (const auto version = withNewRoute(*linked, *entry, routes, encryption))
                    m_entries.append(*version);
            } catch (const StoreError &) {
                // One entry that fails does not keep the others from getting their route.
                continue; // what does not open keeps its route
            }
        }
    }
}

// One edited entry is enough: if a client has three linked entries and one of them is being
// edited, the answer is true for that client.
bool LinkedEntries::areEdited(const QString &clientId, const EditedEntries &edited) const
{
    return std::ranges::any_of(m_entries, [&](const LinkedEntry &entry) {
        return entry.clientId == clientId && edited.contains(entry.version.state.id);
    });
}

// Stores the versions as the constructor made them and does not ask areEdited() itself, so that is
// up to the caller. False means that nothing here is linked to this client or needed its route.
bool LinkedEntries::write(SqliteDatabase &database, const QString &clientId) const
{
    bool isWritten = false;
    for (const LinkedEntry &entry : m_entries) {
        if (entry.clientId != clientId)
            continue;
        entry.kind->write(database, entry.version);
        isWritten = true;
    }
    return isWritten;
}
