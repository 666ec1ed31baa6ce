#pragma once

#include "schema/loaded_schema.h"

// One line of the tree as it is drawn.
struct SchemaRow
{
    enum Type { Node, Empty, Loading, Failed };

    Type type = Node;
    NodeKey key; // for all but nodes the one whose list the row stands for
    int depth = 0;
    QString text;
    QString detail; // at the end of the row: a number, a data type, a routine's type
    bool canOpen = false;
    bool isOpen = false;
    bool isPrimaryKey = false;
    bool isForeignKey = false;

    // The same thing, whatever is said of it now.
    bool standsFor(const SchemaRow &other) const { return type == other.type && key == other.key; }
    bool operator==(const SchemaRow &) const = default;
};

// All that decides which rows there are.
struct SchemaSight
{
    const LoadedSchema &loaded;
    Dialect dialect;
    bool isConnected = false;
    QStringList databases;
    QString databasesError;
    bool databasesAreSlow = false;
    const QSet<NodeKey> &open;
    QString search; // in lower case; empty: none
    const QHash<NodeKey, bool> &openInSearch; // what the user opened and closed in it
};

struct SchemaRows
{
    QList<SchemaRow> rows;
    int databases = 0;
    int tables = 0; // loaded ones that match
};

// The search reads only what was loaded. It shows what matches with all that leads there; a node
// that matches by its name, but has nothing below that does, shows everything.
SchemaRows rowsInSight(const SchemaSight &sight);
