#pragma once

#include "sql/dialect.h"
#include "sql/value.h"

#include <QHash>
#include <QList>
#include <QString>
#include <QStringList>

// The table that single rows are written to.
struct RowTarget
{
    struct KeyColumn
    {
        QString name;
        QString type; // as the catalogue gives it
    };

    QString schema;
    QString table;
    QList<KeyColumn> key; // tells one row from all others
    bool hasRealKey = false; // false: the key is all columns, of whatever type
    QStringList copied; // the columns that a copy takes from its row
    QHash<QString, QString> types; // of all columns
};

struct ColumnValue
{
    QString column;
    SqlValue value;

    bool operator==(const ColumnValue &) const = default;
};

// What happens to one row.
struct RowChange
{
    enum Kind { Update, Delete, Copy };

    Kind kind = Update;
    QList<SqlValue> key; // as it was received, in the order of the target's key
    QList<ColumnValue> values; // the new ones; of a copy those that differ from its row
};

// Finds a row by a column of the table's key; empty when the engine has no literal for the value.
QString keyCondition(const Dialect &dialect, const RowTarget::KeyColumn &column,
                     const SqlValue &value);

// One statement, without a ";". The text is empty when the engine has no literal for a value: then
// its column is named.
struct RowStatement
{
    QString sql;
    QString unwritableColumn;
};

// A statement that changes exactly the one row: whoever runs it checks that.
RowStatement rowChangeStatement(const Dialect &dialect, const RowTarget &target,
                                const RowChange &change);

// What to send for the statement where the server's own count of rows tells too little, because of
// triggers or the session's options: its last rows hold the count. Empty: the statement itself.
QString countingBatch(const Dialect &dialect, const RowTarget &target, const RowChange &change,
                      const QString &statement);
