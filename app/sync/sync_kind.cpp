/*
 * Defines the kinds of entries that are synced, and how a row of such a kind is sealed and opened.
 * The derived kinds translate between content and row; sealing, trying several passwords and
 * checking the proof are done here for all of them. all() is the one list of the kinds, whose
 * objects live as long as the program, so pointers to them may be kept.
 */
#include "sync/sync_kind.h"

#include "sync/fingerprints.h"
#include "sync/profile_kind.h"
#include "sync/saved_query_kind.h"

using namespace Qt::StringLiterals;

// Makes a state count as changed when it is settled. Without a noted fingerprint no content can
// equal it, so the dirty flag is believed, while what was sent remains known. The time given is
// the version that the next message replaces; null makes it an insert.
EntryState asChangeOf(EntryState state, const QString &earlierTime)
{
    Fingerprints seen(state.seen);
    seen.noted.clear();
    state.seen = seen.stored();
    state.notedTime = earlierTime;
    state.isDirty = true;
    return state;
}

std::span<const SyncKind *const> SyncKind::all()
{
    static const ProfileKind folders(
        {.table = "folders_table",
         .cloudTable = u"folders"_s,
         .list = ProfileList::Folders,
         .switchKey = u"sync_connections"_s,
         .columns = {{"name", SyncColumn::Text}, {"type", SyncColumn::FolderType}},
         .keepsOlderVersions = false,
         .isWanted = [](const AppSettings &settings) {
             // Folders go along as soon as one of these four is synced, although their switch is
             // that of the connections. With only the storage hosts on, their folder_id would
             // otherwise point to folders that the account lacks.
             return settings.syncConnections || settings.syncKeys || settings.syncSshClients
                 || settings.syncStorageHosts;
         }});
    static const ProfileKind connections(
        {.table = "connections_table",
         .cloudTable = u"connections"_s,
         .list = ProfileList::Connections,
         .switchKey = u"sync_connections"_s,
         .columns = {{"name", SyncColumn::Text},
                     {"type", SyncColumn::Text},
                     {"color_value", SyncColumn::Colour},
                     {"folder_id", SyncColumn::OptionalText},
                     {"encrypted_details", SyncColumn::Details}},
         .ownKeys = {"id"_L1, "name"_L1, "type"_L1, "color"_L1, "active"_L1, "folder_id"_L1,
                     "updated_at"_L1},
         .newRow = {{"is_active", "0"}},
         .isWanted = [](const AppSettings &settings) { return settings.syncConnections; }});
    static const ProfileKind sshClients(
        {.table = "ssh_clients_table",
         .cloudTable = u"ssh_clients"_s,
         .list = ProfileList::SshClients,
         .switchKey = u"sync_ssh_clients"_s,
         .columns = {{"name", SyncColumn::Text},
                     {"folder_id", SyncColumn::TextInDetails},
                     {"encrypted_details", SyncColumn::Details}},
         .ownKeys = {"id"_L1, "name"_L1, "created_at"_L1, "folder_id"_L1, "updated_at"_L1},
         .newRow = {{"created_at", nullptr}},
         .isWanted = [](const AppSettings &settings) { return settings.syncSshClients; }});
    static const ProfileKind storageHosts(
        {.table = "storage_hosts_table",
         .cloudTable = u"storage_hosts"_s,
         .list = ProfileList::StorageHosts,
         .switchKey = u"sync_storage_hosts"_s,
         .columns = {{"name", SyncColumn::Text},
                     {"protocol", SyncColumn::Text},
                     {"folder_id", SyncColumn::OptionalText},
                     {"encrypted_fields", SyncColumn::Fields}},
         .ownKeys = {"id"_L1},
         .newRow = {{"created_at", nullptr}},
         .isWanted = [](const AppSettings &settings) { return settings.syncStorageHosts; }});
    static const ProfileKind sshKeys(
        {.table = "ssh_keys_table",
         .cloudTable = u"ssh_keys"_s,
         .list = ProfileList::SshKeys,
         .switchKey = u"sync_keys"_s,
         .columns = {{"name", SyncColumn::Text},
                     {"key_type", SyncColumn::KeyType},
                     {"encrypted_private_key", SyncColumn::Secret},
                     {"encrypted_passphrase", SyncColumn::OptionalSecret},
                     {"public_key", SyncColumn::OptionalText}},
         .newRow = {{"created_at", nullptr}},
         .hasUpdateTime = false,
         .isWanted = [](const AppSettings &settings) { return settings.syncKeys; }});
    static const SavedQueryKind savedQueries;
    // The size has to grow with the list. A number larger than the list would leave null pointers
    // at its end.
    static const std::array<const SyncKind *, 6> all{&folders,    &connections, &storageHosts,
                                                     &sshClients, &sshKeys,     &savedQueries};
    return all;
}

QJsonObject SyncKind::seal(const QString &id, const QJsonObject &content, const SealingKey &key,
                           qint64 sealedAt) const
{
    // The proof covers the content, not the row made from it. So contentIn() must give back
    // exactly what rowOf() was given, or a row sealed here fails its own proof.
    return sealRow(rowOf(id, content), {cloudTable, id, content}, key, sealedAt);
}

std::optional<OpenedVersion> SyncKind::open(const QJsonObject &row, const SealingKey &key) const
{
    const std::optional<QJsonObject> opened = openRow(row, key);
    const std::optional<QJsonObject> content = opened ? contentIn(*opened) : std::nullopt;
    if (!content)
        return std::nullopt;
    const RowMeaning meaning{cloudTable, row["id"_L1].toString(), *content};
    // Takes the row as it came, since the opened one has lost its start vectors.
    return OpenedVersion{*content, proofOf(row, meaning, key)};
}

std::optional<OpenedVersion> SyncKind::open(const QJsonObject &row,
                                            const QList<SealingKey> &keys) const
{
    // A version with a proof ends the search. One without is kept only while nothing better is
    // found: if the first key fails, the second opens without a proof and the third with one, the
    // third counts.
    std::optional<OpenedVersion> found;
    for (const SealingKey &key : keys) {
        std::optional<OpenedVersion> version = open(row, key);
        // A wrong password may open a text as a garbled one.
        if (!version || (found && !version->proof.holds))
            continue;
        found = std::move(version);
        // Compares addresses, so the loop must go over references into the list. With copies, each
        // version would seem to be of an earlier password.
        found->isOfEarlierPassword = &key != &keys.first();
        if (found->proof.holds)
            break;
    }
    return found;
}

QString SyncKind::nameOf(const StoredEntry &entry) const
{
    // Relies on the name being the first column, as it is in the lists above. An entry without
    // values has an empty name.
    return QString::fromUtf8(entry.values.value(0));
}

QString SyncKind::nameOf(const QJsonObject &contentOrRow) const
{
    return contentOrRow.value("name"_L1).toString();
}

QString entryKey(const SyncKind &kind, const QString &id)
{
    // An id alone could occur in two tables: folders/7 and connections/7 stay apart.
    return kind.cloudTable + u'/' + id;
}
