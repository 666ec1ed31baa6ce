#pragma once

#include "schema/node_key.h"

#include <QStringList>
#include <QVariantMap>

// What the menus of the schema tree take away, in the order of the tree.
enum class SchemaConfirmType {
    TruncateTable,
    DeleteTable,
    DropColumn,
    DeleteView,
    DeleteSequence,
    DeleteRoutine,
    DeleteSchema,
    DeleteDatabase
};

// One thing to take away, with the statement that does it.
struct DropRequest
{
    SchemaConfirmType kind = SchemaConfirmType::DeleteTable;
    NodeKey node;
    QString name; // as statements write it
    QString statement;
    QString successText;
    bool mustBeEmpty = false; // the engine drops no schema that holds anything
    QStringList overloads; // routines of that name, when there are several
    QStringList lostElsewhere; // in other schemas, by a CASCADE

    // What the user must type, as the tree shows it.
    QString bareName() const;
    // The texts and names that DropDatabaseDialog shows.
    QVariantMap dialogProperties() const;
};

// For the node itself: `kind` only tells the emptying of a table from its end.
DropRequest dropRequest(const Dialect &dialect, const NodeKey &node, bool truncates = false);
