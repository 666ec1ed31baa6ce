#pragma once

#include "sql/dialect.h"

#include <QStringList>

// The name in the engine's quotes, exactly as the catalogue gave it.
QString quoteIdentifier(const Dialect &dialect, QStringView name);
// The same for several, with commas between.
QString quoteIdentifiers(const Dialect &dialect, const QStringList &names);

// What the engine calls a name that is written so, in whatever quotes; without quotes as it is.
QString unquotedName(QStringView written);

// "schema"."name"; the name alone on SQLite and when the schema is empty.
QString qualifyName(const Dialect &dialect, QStringView schema, QStringView name);

// A SELECT of at most `limit` rows, without a ";". The column list and the qualified table are
// inserted as they are.
QString buildLimitedSelect(const Dialect &dialect, QStringView columns, qint64 limit,
                           QStringView table, bool distinct = false);

// A comment that ends with its line, whatever the text holds.
QString commentLine(QStringView text);

// "decimal" of "decimal(10,2)".
QString baseTypeName(QStringView type);
