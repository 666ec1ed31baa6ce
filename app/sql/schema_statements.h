#pragma once

#include "sql/dialect.h"

#include <QList>
#include <QString>

// Statements that make and change databases, schemas and tables, as the forms of the schema tree
// show them. Names are quoted exactly as they were given.

// On Oracle a schema is a user. Its password is a placeholder, so that no text shows it:
// withPassword() fills it in on the way to the server, withoutPassword() brings it back for what is
// shown again.
QString buildCreateSchemaSql(const Dialect &dialect, QStringView name);

QString withPassword(QString sql, const QString &password);
QString withoutPassword(QString sql, const QString &password);

// The owner counts on engines whose databases have one; empty: who creates it.
QString buildCreateDatabaseSql(const Dialect &dialect, QStringView name, QStringView owner = {});

// The new name and the new owner, where they are given and differ; "-- No changes" else.
QString buildModifyDatabaseSql(const Dialect &dialect, QStringView database, QStringView newName,
                               QStringView owner);

// A column of a table that is copied.
struct CopiedColumn
{
    enum Kind {
        Plain,
        Generated, // computed by the server: nobody writes it
        Numbered, // by the server itself, when left out
        Serial // numbered by a sequence of its own
    };

    QString name;
    Kind kind = Plain;
    bool isKey = false; // of the primary key
};

// A table and what a copy in the same schema shall have of it.
struct TableCopy
{
    QString schema;
    QString table;
    QString newName;
    QList<CopiedColumn> columns; // in their order
    bool withRows = true;
    bool withIndexes
        = true; // and constraints, defaults, numbering, as far as the engine copies them
    bool likeOnly = false; // the engine's LIKE has no INCLUDING
    QString storedText; // the table's own CREATE statement; SQLite only
};

QString buildDuplicateTableSql(const Dialect &dialect, const TableCopy &copy);

// A text that SQL Server keeps beside a table, a view or another object, or beside a column of it.
struct SqlServerProperty
{
    QString name = QStringLiteral("MS_Description"); // a comment, for most programs
    QString value;
    QString schema;
    QString type = QStringLiteral("TABLE");
    QString object;
    QString column; // empty: of the object itself
};

// The way: "add", "update" or "drop".
QString buildPropertySql(const QString &way, const SqlServerProperty &property);

// Databases can be created, renamed and dropped; elsewhere they are files or users.
constexpr bool supportsDropDatabase(const Dialect &dialect)
{
    return !isSqliteType(dialect) && !isOracleType(dialect);
}

// The server needs it: it is neither dropped nor are its sessions ended.
bool isProtectedSystemDatabase(const Dialect &dialect, const QString &name);

// The engine would refuse the name, or cut it silently.
bool isNameTooLong(const Dialect &dialect, const QString &name);
