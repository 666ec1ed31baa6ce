#pragma once

#include "engines/catalog.h"

// One node of the schema tree, by its names as the server spells them. Engines without schemas have
// one that is called like the database and has no row.
struct NodeKey
{
    enum Kind { Database, Schema, Group, Object, Column };

    Kind kind = Database;
    QString database;
    QString schema;
    ObjectKind objects = ObjectKind::Table; // what a group holds, and what an object is
    QString name; // of the object
    QString detail; // a column's name; a routine's type, which tells apart two of one name

    // The key is read as a path: each function leads one step down.
    static NodeKey ofDatabase(const QString &name) { return {Database, name, {}, {}, {}, {}}; }
    NodeKey toSchema(const QString &name) const { return {Schema, database, name, {}, {}, {}}; }
    NodeKey toGroup(ObjectKind kind) const { return {Group, database, schema, kind, {}, {}}; }
    NodeKey toObject(const QString &name, const QString &routineType = {}) const
    {
        return {Object, database, schema, objects, name, routineType};
    }
    NodeKey toColumn(const QString &column) const
    {
        return {Column, database, schema, objects, name, column};
    }
    // One step up; a database is its own parent.
    NodeKey parent() const;
    // The same node, when its database has got another name.
    NodeKey inRenamed(const QString &before, const QString &now) const;
    // Whether the node is the other one or stands anywhere below it.
    bool isWithin(const NodeKey &other) const;

    bool operator==(const NodeKey &) const = default;
};

size_t qHash(const NodeKey &key, size_t seed = 0);
