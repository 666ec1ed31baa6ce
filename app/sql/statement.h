#pragma once

#include "sql/dialect.h"

#include <QByteArrayView>
#include <QStringList>

enum class StatementRole {
    PlainRead, // SELECT, VALUES, TABLE, WITH that write nothing: no INTO, no FOR UPDATE or SHARE
    OtherRead, // SHOW, DESCRIBE, EXPLAIN (with ANALYZE: as what it explains)
    Write, // everything else, and whatever is in doubt
    Transaction, // BEGIN, COMMIT, ROLLBACK, ABORT, SAVEPOINT ...
    Session, // USE, SET, RESET, PRAGMA
    Alone, // refused in a transaction: CREATE and DROP DATABASE, VACUUM, ... CONCURRENTLY
};

// What one statement is, judged by its code alone: never by words in quotes or comments.
struct StatementInfo
{
    QString verb; // first word in upper case, behind comments and parentheses
    StatementRole role = StatementRole::Write;
    bool changesSchema = false; // CREATE, ALTER, DROP, TRUNCATE, RENAME, COMMENT, EXEC of sp_rename
    bool callsFunction = false; // not a plain function of every engine: a SELECT may then write
    bool marksSession = false; // by a setting, a temporary table or a lock that another one lacks
    bool setsPassword = false; // keeps a statement out of histories and logs; in doubt true
    bool needsTransaction = false; // without one it has no effect, or another
};

StatementInfo statementInfo(const Dialect &dialect, QStringView statement);
StatementInfo statementInfo(const Dialect &dialect, QByteArrayView statement);

// Whether it may change what the server keeps: a SELECT can by a function.
bool mayWrite(const StatementInfo &info);

// The name of the database that this one statement creates, as the server will call it.
std::optional<QString> extractCreatedDatabaseName(const Dialect &dialect, QStringView statement);
std::optional<QString> extractCreatedDatabaseName(const Dialect &dialect, QByteArrayView statement);

// Whether the text writes a database in front of something that is in it.
bool namesDatabase(const Dialect &dialect, QStringView script, const QString &database);

// What a CREATE DATABASE fills the new one with: the name of another, or "" for files and the like.
// None when it begins empty.
std::optional<QString> copiedDatabaseName(const Dialect &dialect, QStringView statement);

// The databases that the statement drops, changes or copies: no session may stand in them.
QStringList databasesToLeave(const Dialect &dialect, QStringView statement);

// Whether the script can begin in any database: it drops and makes whole ones, and what follows
// runs inside a new one. The missing one is known not to be there.
bool beginsAtServerLevel(const Dialect &dialect, QStringView script, const QString &missing);

// The script for DatabaseAdapter::explain() that tells the plan of another one; empty unless that
// holds exactly one statement. On SQL Server its last piece switches the plan mode off again.
QString explainSql(const Dialect &dialect, QStringView script);
// The part of the script that the other one explains.
QStringView explainedStatement(const Dialect &dialect, QStringView script);
// Why there is none, for people.
QString explainRefusal(const Dialect &dialect, QStringView script);
