#pragma once

#include "sql/dialect.h"

#include <QString>
#include <QStringList>

// One column as CREATE TABLE and ADD COLUMN define it.
struct ColumnClauses
{
    QString name;
    QString type; // with its parameter
    QString defaultValue; // an expression; empty: none
    QString check; // likewise
    bool autoIncrement = false;
    bool uuidDefault = false;
    bool notNull = false;
    bool unique = false;
    bool isPrimaryKey = false; // the whole key: one over several columns is no part of a column
};

// What the columns of one table have to match in another.
struct ForeignKey
{
    QString name;
    QStringList columns;
    QString toSchema; // empty: that of the table itself
    QString toTable;
    QStringList toColumns;
    QString onDelete = QStringLiteral("NO ACTION");
    QString onUpdate = QStringLiteral("NO ACTION");
    QString match; // "FULL"; empty: as the engine does it
    QString rest; // DEFERRABLE and what else stands behind the actions

    bool operator==(const ForeignKey &) const = default;
};

// "name" varchar(20) DEFAULT 'x' NOT NULL
QString buildColumnDefinition(const Dialect &dialect, const ColumnClauses &column);

// The default as the engine takes it for a column of the type: SQLite and MySQL want parentheses
// around an expression, and MySQL for long texts around each value.
QString defaultClause(const Dialect &dialect, const QString &expression, const QString &type);

// FOREIGN KEY (...) REFERENCES ..., for a table of this schema.
QString foreignKeyClause(const Dialect &dialect, const QString &schema, const ForeignKey &key);
// The second half of it, which can stand behind a column too.
QString referencesClause(const Dialect &dialect, const QString &schema, const ForeignKey &key);

// The expression that makes a UUID; empty where the engine has none.
QString uuidDefaultExpression(const Dialect &dialect);
bool canAutoIncrement(const Dialect &dialect, const QString &type);
bool canGenerateUuid(const Dialect &dialect, const QString &type);

// What can happen to a row when the one that it refers to is deleted.
QStringList onDeleteActions(const Dialect &dialect);
