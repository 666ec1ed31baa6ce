#include "import_export/table_export.h"

#include "import_export/borrowed_session.h"
#include "import_export/table_rows.h"
#include "import_export/transfer_meter.h"
#include "sql/names.h"

// Counting would take half as long as the export itself.
static qint64 estimatedRows(EngineSession &session, const Dialect &dialect, const TableName &table)
{
    const QString name = qualifyName(dialect, table.schema, table.name);
    QString statement = QStringLiteral("SELECT greatest(reltuples, 0)::bigint FROM "
                                       "pg_catalog.pg_class WHERE oid = %1::regclass")
                            .arg(textLiteral(dialect, name));
    if (isMySqlType(dialect)) {
        statement = QStringLiteral("SELECT TABLE_ROWS FROM information_schema.TABLES "
                                   "WHERE TABLE_SCHEMA = %1 AND TABLE_NAME = %2")
                        .arg(textLiteral(dialect, table.schema), textLiteral(dialect, table.name));
    } else if (isSqliteType(dialect)) {
        statement = QStringLiteral("SELECT max(rowid) FROM ") + name;
    } else if (isSqlServerType(dialect)) {
        statement = QStringLiteral("SELECT SUM(rows) FROM sys.partitions "
                                   "WHERE index_id IN (0, 1) AND object_id = OBJECT_ID(%1)")
                        .arg(textLiteral(dialect, name));
    } else if (isOracleType(dialect)) {
        statement = QStringLiteral("SELECT num_rows FROM all_tables WHERE owner = %1 "
                                   "AND table_name = %2")
                        .arg(textLiteral(dialect, table.schema), textLiteral(dialect, table.name));
    }
    try {
        const auto rows = session.query(statement);
        return rows->rowCount() > 0 ? rows->cell(0, 0).toText().toLongLong() : 0;
    } catch (const EngineError &error) {
        if (error.kind != EngineError::Server)
            throw;
        return 0; // a table without row numbers, a relative without such statistics
    }
}

// So that the server's own client, too, leaves a table that takes a next row.
static QStringList counterLines(const EngineRow &row, const ExportedTable &rows,
                                const QString &name)
{
    if (!isWholePostgres(row))
        return {};
    QStringList lines;
    for (const ColumnSummary &column : rows.columns) {
        if (!column.isAutomatic)
            continue;
        lines.append(QStringLiteral("SELECT setval(s, greatest(max(%1), nextval(s))) FROM %2, "
                                    "pg_get_serial_sequence(%3, %4) s GROUP BY s;")
                         .arg(quoteIdentifier(row.dialect(), column.name), name,
                              textLiteral(row.dialect(), name),
                              textLiteral(row.dialect(), column.name)));
    }
    return lines;
}

TransferEnd TableExport::operator()(EngineSession &session) const
{
    const BorrowedSession borrowed(row, session);
    ScriptWords words = scriptWords(row, session.state());
    // People read the times of a CSV file, and an import takes them for those of its session.
    if (!asSql) {
        words.reading.removeIf(
            [](const QString &setting) { return setting.contains(QLatin1String("time_zone")); });
    }
    const Dialect dialect = session.state().dialect(row.dialect().engine);
    notes->log(QStringLiteral("Fetching table metadata..."));
    notes->setTotal(estimatedRows(session, dialect, table));
    ExportedTable rows{.table = table};
    bool isWhole = true;
    try {
        rows.refuseHidden(session, dialect);
    } catch (const EngineError &error) {
        if (error.kind != EngineError::Server)
            throw;
        isWhole = false;
        notes->log(error.message);
    }
    beginReading(words, session);

    const QString name = qualifyName(dialect, table.schema, table.name);
    rows.columns = catalog->columns(session, {table}).value(0);
    const bool countsItself = !asSql && isSqlServerType(dialect);
    rows.columns.removeIf([&](const ColumnSummary &column) {
        return (asSql && column.isGenerated) || (countsItself && column.isAutomatic);
    });
    if (rows.columns.isEmpty()
        || session.query(buildLimitedSelect(dialect, u"1", 1, name))->rowCount() == 0) {
        throw EngineError(EngineError::NotSupported, QStringLiteral("Table has no data to export"));
    }

    ExportFile file(path);
    RowFileOptions options = rows.insertOptions(words);
    if (asSql) {
        rows.readNumbering(words, session, *catalog);
        file.writeLines(words.before + rows.takeNumbers(words, true));
    } else {
        options.format = RowFileFormat::Csv;
        options.delimiter = delimiter;
        options.hasHeaders = hasHeaders;
    }
    const auto tell = [&](qint64 count) {
        notes->setDone(count);
        notes->logUnder(name,
                        QStringLiteral("Exported %1 rows from %2...").arg(countText(count), name));
    };
    const qint64 count
        = writeRows(session, rows.select(dialect, false), file, options, *notes, cancel, tell);
    if (asSql)
        file.writeLines(rows.takeNumbers(words, false) + counterLines(row, rows, name)
                        + words.after);
    file.commit();
    return {.kind = isWhole ? TransferEnd::Success : TransferEnd::Incomplete,
            .key = QStringLiteral("table_exported_success"),
            .values = {{QStringLiteral("count"), count}, {QStringLiteral("path"), path}},
            .text = isWhole ? QString()
                            : QStringLiteral("Columns that this role may not read are missing.")};
}
