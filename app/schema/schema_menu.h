#pragma once

#include "schema/node_key.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

// What the user can do with a node of the schema tree.
enum class SchemaAction {
    OpenQueryOptions,
    CreateDatabase,
    CreateSchema,
    CreateTable,
    ModifyTable,
    CreateColumn,
    ModifyColumn,
    DuplicateColumn,
    InsertRow,
    ModifyDatabase,
    DuplicateTable,
    Import,
    Export,
    GenerateDdl,
    ViewDiagram,
    Refresh,
    Disconnect,
    Truncate,
    Drop
};

// One entry of a node's menu. It holds the node, whose row may be another by the time it is chosen.
struct SchemaMenuEntry
{
    Q_GADGET
    QML_VALUE_TYPE(schemaMenuEntry)
    Q_PROPERTY(QString text MEMBER text)
    Q_PROPERTY(QString icon MEMBER icon)
    Q_PROPERTY(bool beginsPart MEMBER beginsPart)
    Q_PROPERTY(bool isDanger MEMBER isDanger)

public:
    NodeKey node;
    SchemaAction action = SchemaAction::Refresh;
    QString text;
    QString icon;
    bool beginsPart = false; // a line parts it from the entries before
    bool isDanger = false;

    bool operator==(const SchemaMenuEntry &) const = default;
};

// In their order; empty for a node without a menu.
QList<SchemaMenuEntry> schemaMenu(const NodeKey &node, const Dialect &dialect);

// Tables and views have rows to show.
bool canSelectAll(const NodeKey &node);
