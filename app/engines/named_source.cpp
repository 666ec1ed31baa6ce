/*
 * Finds the single table behind a result by comparing the origins of its columns, and gives up at
 * the first column that comes from another table.
 */
#include "engines/named_source.h"

std::optional<SourceTable> namedSource(const ResultTable &table)
{
    std::optional<SourceTable> source;
    QStringList columns;
    for (const ResultColumn &column : table.columns()) {
        const ColumnOrigin &origin = column.origin;
        // Appended before the check for an origin, so that entry n belongs to result column n even
        // behind columns without one.
        columns.append(origin.column);
        if (origin.isEmpty())
            continue;
        if (!source) {
            source = SourceTable{
                .database = origin.database, .schema = origin.schema, .table = origin.table};
        } else if (source->database != origin.database || source->schema != origin.schema
                   || source->table != origin.table) {
            return std::nullopt;
        }
    }
    if (source)
        source->columns = columns;
    return source;
}
