#pragma once

#include "engines/catalog.h"
#include "sql/row_changes.h"

// The one table that the rows of a result come from, and how a row of it is found again.
struct EditSource
{
    QString database;
    QString schema;
    QString table;
    QStringList columns; // for each result column its name in the table; empty: computed
    QStringList key; // tells one row from all others
    bool hasRealKey = false; // false: the key is all columns
    bool canRollBack = true; // false for MyISAM and its like
    QList<ColumnSummary> tableColumns;
    QString readOnlyReason; // one line; empty when rows can be written

    bool isReadOnly() const { return !readOnlyReason.isEmpty(); }
    bool isSameTable(const EditSource &other) const;
    const ColumnSummary *tableColumn(const QString &name) const; // none: the table has no such
    RowTarget rowTarget() const;

    bool operator==(const EditSource &) const = default;
};

// What an engine's catalogue tells of the table behind a result.
struct SourceTable
{
    struct Key
    {
        QStringList columns;
        bool isPrimary = false;
    };

    QString database;
    QString schema;
    QString table;
    QStringList columns; // as in EditSource
    QList<Key> keys; // unique ones, in the order in which they are wanted
    bool canRollBack = true;
    bool isTable = true; // false: a view, or nothing that the catalogue knows
};

EditSource editSourceOf(const SourceTable &table, const QList<ColumnSummary> &tableColumns);
EditSource readOnlySource(const QString &reason);
QString noSingleTableReason();
QString noPlainReadReason();
