#pragma once

#include "sql/column_definition.h"

#include <QList>
#include <QMultiMap>

// One column as the server has it, in the server's own words.
struct ColumnDefinition
{
    QString name;
    QString type; // as a statement can use it: "int(10) unsigned"
    bool isNullable = true;
    QString defaultValue; // the expression; empty: none
    bool isAutoIncrement = false; // numbered: AUTO_INCREMENT, AUTOINCREMENT, identity, serial
    QString generatedAs; // the expression that computes it: nobody writes the column
    QString comment;

    // PostgreSQL only; the last three where they differ from those of the type.
    QString identity; // "ALWAYS" or "BY DEFAULT"
    QString sequence; // that numbers it, as a statement names it
    QString collation; // likewise; on SQL Server where it differs from that of the database
    QString storage;
    QString compression;

    QString defaultName; // of the constraint that holds the default; SQL Server only

    bool operator==(const ColumnDefinition &) const = default;
};

// Whole columns that no two rows share. Partial indexes and those over expressions are none.
struct UniqueKey
{
    QString name; // empty for a constraint of SQLite without one
    QStringList columns;
    bool isConstraint = true; // or an index

    bool operator==(const UniqueKey &) const = default;
};

// All that a server has of one table, as EngineCatalog::readTable() reads it. Two readings are
// equal as long as nobody has changed the table.
struct TableDefinition
{
    QString schema;
    QString name;
    QString comment;
    QList<ColumnDefinition> columns; // in table order
    QStringList primaryKey; // in key order
    QString primaryKeyName;
    QList<UniqueKey> uniqueKeys;
    QList<ForeignKey> foreignKeys;
    QMultiMap<QString, QString> indexesOfColumns; // SQLite only: those that have a name
    // MySQL family and SQLite: the server's own statements, the table's first. Without the number
    // that the next row gets.
    QStringList texts;

    // SQL Server and Oracle only, there as a statement names them: those that an UPDATE fires.
    QStringList activeTriggers;

    bool operator==(const TableDefinition &) const = default;
};
