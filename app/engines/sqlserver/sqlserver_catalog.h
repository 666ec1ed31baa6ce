#pragma once

#include "engines/engine_catalog.h"

std::shared_ptr<const EngineCatalog> sqlServerCatalog();

// Reads the server's catalogue without waiting for tables that somebody has made or changed in an
// open transaction, perhaps the user himself in the editor.
std::shared_ptr<const ResultTable> querySqlServerCatalogue(EngineSession &session,
                                                           const QString &select);

// The type of a column as it is shown, and as a statement can use it. The row has, from that column
// on: name, is_user_defined and schema of the type, then max_length, precision and scale.
struct SqlServerType
{
    QString shown;
    QString full;
};
SqlServerType sqlServerTypeIn(const ResultTable &rows, qint64 row, int first);

// What happens to the rows of a foreign key, by the number that the catalogue has for it.
QString sqlServerAction(qint64 number);
