/*
 * Moves up the path of a node by emptying one level per step, so that a whole subtree can be found
 * by its keys alone.
 */
#include "schema/node_key.h"

#include <QHash>

NodeKey NodeKey::parent() const
{
    switch (kind) {
    case Column:
        return {Object, database, schema, objects, name, {}};
    case Object:
        return {Group, database, schema, objects, {}, {}};
    case Group:
        return {Schema, database, schema, {}, {}, {}};
    case Schema:
    case Database:
        break;
    }
    return ofDatabase(database);
}

NodeKey NodeKey::inRenamed(const QString &before, const QString &now) const
{
    NodeKey key = *this;
    if (key.database == before)
        key.database = now;
    return key;
}

bool NodeKey::isWithin(const NodeKey &other) const
{
    NodeKey key = *this;
    // Relies on the order of Kind: a column climbs two steps to be compared with a group, while a
    // database never climbs and so is within no group.
    while (key.kind > other.kind)
        key = key.parent();
    return key == other;
}

size_t qHash(const NodeKey &key, size_t seed)
{
    return qHashMulti(seed, int(key.kind), key.database, key.schema, int(key.objects), key.name,
                      key.detail);
}
