#pragma once

#include "engines/catalogue_row.h"
#include "engines/engine_catalog.h"

std::shared_ptr<const EngineCatalog> sqlServerCatalog();

// Reads the server's catalogue without waiting for tables that somebody has made or changed in an
// open transaction, perhaps the user himself in the editor.
std::shared_ptr<const ResultTable> querySqlServerCatalogue(EngineSession &session,
                                                           const QString &select);

// The type of a column as it is shown, and as a statement can use it. The row has, from that column
// on, what `sqlServerTypeFields` selects, then max_length, precision and scale.
struct SqlServerType
{
    QString shown;
    QString full;
};
SqlServerType sqlServerTypeIn(const CatalogueRow &row, int first);

// A type of the user's own has rights of its own: where a reader of the table may not see it, the
// system's type below takes its place.
constexpr QLatin1String sqlServerTypeFields
    = QLatin1String("COALESCE(t.name, b.name, 'varbinary'), COALESCE(t.is_user_defined, 0), "
                    "ts.name");
// For a FROM that has what is of the type under that name.
QString sqlServerTypeJoins(QLatin1String typed);

// A FROM that lists the result columns of a statement, which the server does not run for that.
QString describedStatement(QStringView statement);

// What happens to the rows of a foreign key, by the number that the catalogue has for it.
QString sqlServerAction(qint64 number);
