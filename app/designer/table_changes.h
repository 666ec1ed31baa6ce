#pragma once

#include "designer/table_script.h"

// A column that stays, whether something about it changes or not.
struct KeptColumn
{
    ColumnDefinition definition;
    ColumnDraft before;
    ColumnDraft now;

    bool isTouched() const { return now != before; }
    bool isRenamed() const { return now.writtenName() != definition.name; }
    bool changesType() const;
    bool changesDefault() const;
    bool changesNullability() const { return now.notNull != before.notNull; }
    bool changesNumbering() const { return now.autoIncrement != before.autoIncrement; }
    // A copy that stands, but is not finished.
    bool isUnfinishedCopy() const { return !now.sourceName.isEmpty(); }
};

// How a table differs from its draft, as the scripts of all engines need it. Columns have their new
// names, but in what goes.
struct TableChanges
{
    TableChanges(const DesignedServer &server, const TableDefinition &table,
                 const TableDraft &draft);

    DesignedServer server;
    Dialect dialect;
    TableDefinition table;

    QList<KeptColumn> kept;
    QList<ColumnDefinition> removed;
    QList<ColumnDraft> added;

    bool changesPrimaryKey = false;
    QStringList primaryKey;
    QString primaryKeyName;
    // Of columns that stay.
    QList<UniqueKey> lostUniqueKeys;
    QStringList newUniqueColumns; // but of new columns
    QList<ForeignKey> lostForeignKeys;
    QList<ForeignKey> newForeignKeys;

    bool changesComment = false;
    QString comment;
    QString newName; // empty: it keeps its own

    QString qualifiedTable() const;
    QString quoted(const QString &name) const;
    QString quotedList(const QStringList &names) const;
    QString
    definitionOf(const ColumnDraft &column) const; // of a new one, without keys of the table
    QString defaultOf(const ColumnDraft &column) const; // "DEFAULT ..."; empty: none
    // Old and new names in an order in which each new one is free.
    QList<std::pair<QString, QString>> renames() const;

    // Statements, where one of ALTER TABLE makes one change.
    QString alter(const QString &action) const;
    QStringList addedKeys() const;
    // Whether a key over these columns has to go before one of them can.
    bool losesOneOf(const QStringList &columns) const;
    // The column that a new one copies; none when it is gone.
    const ColumnDefinition *sourceOf(const ColumnDraft &column) const;

private:
    void compareColumn(const ColumnDefinition &definition, const ColumnDraft &before,
                       const TableDraft &draft);
    void comparePrimaryKey(const TableDraft &draft);
};

// CONSTRAINT ... FOREIGN KEY ...; without a name the server gives it one.
QString namedForeignKey(const Dialect &dialect, const QString &schema, const ForeignKey &key);

QString postgresScript(const TableChanges &changes);
QString mySqlScript(const TableChanges &changes);
QString sqliteScript(const TableChanges &changes);
QString sqlServerScript(const TableChanges &changes);
QString oracleScript(const TableChanges &changes);
