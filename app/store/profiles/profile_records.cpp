/*
 * Turns stored records into the JSON maps that the rest of the program works with. Connections and
 * SSH clients lay their columns over the parsed details and keep the result, while keys and
 * folders have no details and build a new map at each call.
 */
#include "store/profiles/profile_records.h"

#include "store/file/record_maps.h"

#include <QJsonDocument>

using namespace Qt::StringLiterals;

// The columns win over details of the same name. Old details hold a folder too, which may be stale.

QJsonObject RecordDetails::parse() const
{
    // Text that is no JSON object gives an empty map, so the columns still show.
    QJsonObject map = QJsonDocument::fromJson(m_json).object();
    map.remove("folder_id"_L1);
    return map;
}

const QJsonObject &ConnectionProfile::map() const
{
    // Built once and kept: a field changed after the first call no longer shows in the map.
    if (m_map)
        return *m_map;
    QJsonObject &map = m_map.emplace(details.parse());
    map["id"_L1] = id;
    map["name"_L1] = name;
    map["type"_L1] = type;
    // Opaque black, 0xFF000000, is 4278190080 and would not fit a signed 32-bit int.
    map["color"_L1] = qint64(color);
    map["active"_L1] = active;
    map["folder_id"_L1] = textOrNull(folderId);
    map["updated_at"_L1] = textOrNull(updatedAt);
    sync.addTo(map);
    return map;
}

const QJsonObject &SshClientProfile::map() const
{
    if (m_map)
        return *m_map;
    QJsonObject &map = m_map.emplace(details.parse());
    map["id"_L1] = id;
    map["name"_L1] = name;
    map["created_at"_L1] = createdAt;
    map["folder_id"_L1] = textOrNull(folderId);
    map["updated_at"_L1] = textOrNull(updatedAt);
    sync.addTo(map);
    return map;
}

QJsonObject SshKeyRecord::map() const
{
    QJsonObject map{{"id"_L1, id},
                    {"name"_L1, name},
                    {"key_type"_L1, keyType},
                    {"private_key"_L1, privateKey},
                    {"passphrase"_L1, textOrNull(passphrase)},
                    {"public_key"_L1, textOrNull(publicKey)},
                    {"created_at"_L1, createdAt}};
    sync.addTo(map);
    return map;
}

QJsonObject FolderRecord::map() const
{
    QJsonObject map{{"id"_L1, id},
                    {"name"_L1, name},
                    {"type"_L1, type},
                    {"updated_at"_L1, textOrNull(updatedAt)}};
    sync.addTo(map);
    return map;
}
