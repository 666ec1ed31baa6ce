#pragma once

#include "sql/dialect.h"

#include <QList>
#include <QString>

// What the catalogue of a server tells, as values. Lists come from EngineCatalog and are sorted by
// name, but for columns, which keep the order of their table.

// Other is for types and the like, which no list has.
enum class ObjectKind { Table, View, Sequence, Routine, Other };

struct SchemaObject
{
    ObjectKind kind = ObjectKind::Table;
    QString schema; // as it was asked for
    QString name;
    QString routineType; // "FUNCTION" or "PROCEDURE"; of Other what it is: "TYPE"

    bool operator==(const SchemaObject &) const = default;
};

// A table or view of one database.
struct TableName
{
    QString schema;
    QString name;

    bool operator==(const TableName &) const = default;
};

struct ColumnSummary
{
    QString name;
    QString dataType; // for the eye: "varchar(255)"
    QString fullType; // as a statement can use it
    bool isPrimaryKey = false;
    bool isForeignKey = false;
    bool isNullable = true;
    bool isGenerated = false; // computed by the server: nobody writes it
    bool isHidden = false; // SELECT * leaves it out
    bool isAutomatic = false; // numbered by it when left out: identity, serial and their like
    std::optional<QString> defaultValue; // the expression as the server gives it

    bool operator==(const ColumnSummary &) const = default;
};

// One pair of columns; a key over two columns has two.
struct ForeignKeyColumn
{
    QString constraint; // unique within fromTable
    QString fromSchema;
    QString fromTable;
    QString fromColumn;
    QString toSchema;
    QString toTable;
    QString toColumn;
    int position = 1; // within the key

    bool operator==(const ForeignKeyColumn &) const = default;
};

// Whether databases hold schemas. Elsewhere each has one, which is the database itself.
bool hasSchemas(const Dialect &dialect);
// The kinds of objects that the engine's schemas list, in the order of the tree.
QList<ObjectKind> objectKinds(const Dialect &dialect);
