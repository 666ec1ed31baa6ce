#pragma once

#include "sql/dialect.h"
#include "sql/value.h"

#include <QStringList>

#include <optional>

// What a SQL Server catalogue tells about the type of one column.
struct SqlServerColumnType
{
    QString dataType;
    std::optional<qint64> maximumLength; // characters or bytes, -1 for "max"
    std::optional<qint64> numericPrecision;
    std::optional<qint64> numericScale;
    std::optional<qint64> datetimePrecision;
};

// The type as a statement writes it: "nvarchar(max)", "decimal(10, 2)".
QString formatSqlServerColumnType(const SqlServerColumnType &column);

// The value as SQL that gives the same value back. The column type may be unknown (empty).
// Empty when the engine has no literal for the value: name the cell then, never write NULL for it.
QString sqlValueLiteral(const Dialect &dialect, const SqlValue &value, QStringView columnType = {});

// A text as the server reads it back, whatever it holds.
QString textLiteral(const Dialect &dialect, const QString &text);
// The same for several, with commas between.
QString textLiterals(const Dialect &dialect, const QStringList &texts);
// "owner IN ('A', 'B')", in as many lists as it takes: Oracle refuses longer ones.
QString isAnyOf(const Dialect &dialect, const QString &column, const QStringList &texts);

QString booleanLiteral(const Dialect &dialect, bool value);

// The NULL of SQL Server, which takes a bare NULL for an int in some places.
QString typedNullLiteral(QStringView columnType);
