/*
 * Exports one table into a CSV file or a script of INSERTs. The call first estimates the rows for
 * the progress display and checks that the role may read all columns, then opens the reading
 * transaction, settles which columns to write and has writeRows stream them into an ExportFile. A
 * script also gets its settings and the lines that let the table take its own numbers, in front of
 * the rows and behind them. The file takes its place at the path only with the commit at the end.
 */
#include "import_export/table_export.h"

#include "import_export/borrowed_session.h"
#include "import_export/table_rows.h"
#include "import_export/transfer_meter.h"
#include "sql/names.h"

using namespace Qt::StringLiterals;

// Counting would take half as long as the export itself.
static qint64 estimatedRows(EngineSession &session, const Dialect &dialect, const TableName &table)
{
    const QString name = qualifyName(dialect, table.schema, table.name);
    // PostgreSQL's statement is the default, which the branches below replace for other engines.
    // reltuples may be -1 for a table without statistics, hence greatest.
    QString statement
        = u"SELECT greatest(reltuples, 0)::bigint FROM "
          "pg_catalog.pg_class WHERE oid = %1::regclass"_s.arg(textLiteral(dialect, name));
    if (isMySqlType(dialect)) {
        statement = u"SELECT TABLE_ROWS FROM information_schema.TABLES "
                    "WHERE TABLE_SCHEMA = %1 AND TABLE_NAME = %2"_s.arg(
                        textLiteral(dialect, table.schema), textLiteral(dialect, table.name));
    } else if (isSqliteType(dialect)) {
        // The highest rowid is quick to find but counts gaps too: rows 1, 2 and 900 give 900. That
        // will do for a progress total.
        statement = u"SELECT max(rowid) FROM "_s + name;
    } else if (isSqlServerType(dialect)) {
        // Index 0 is the heap and 1 the clustered index, of which a table has one or the other.
        // Further indexes would count the same rows again; SUM adds up the partitions.
        statement = u"SELECT SUM(rows) FROM sys.partitions "
                    "WHERE index_id IN (0, 1) AND object_id = OBJECT_ID(%1)"_s.arg(
                        textLiteral(dialect, name));
    } else if (isOracleType(dialect)) {
        statement = u"SELECT num_rows FROM all_tables WHERE owner = %1 "
                    "AND table_name = %2"_s.arg(textLiteral(dialect, table.schema),
                                                textLiteral(dialect, table.name));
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
        // With 40 as the highest number and a new sequence, nextval gives 1, so 40 is set and the
        // next row gets 41. If the sequence is ahead and nextval gives 90, it stays at 90. GROUP
        // BY makes an empty table yield no row, so that setval is not called with nothing to go
        // by.
        lines.append(u"SELECT setval(s, greatest(max(%1), nextval(s))) FROM %2, "
                     "pg_get_serial_sequence(%3, %4) s GROUP BY s;"_s.arg(
                         quoteIdentifier(row.dialect(), column.name), name,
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
            [](const QString &setting) { return setting.contains("time_zone"_L1); });
    }
    const Dialect dialect = session.state().dialect(row.dialect().engine);
    notes->log(u"Fetching table metadata..."_s);
    notes->setTotal(estimatedRows(session, dialect, table));
    ExportedTable rows{.table = table};
    // Asked before beginReading, because a refusal inside a transaction would make PostgreSQL
    // refuse all that follows in it. After a refusal the export goes on with the columns that the
    // catalogue shows, and ends as Incomplete.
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
    awaitTables(words, session, {name}, *notes, cancel);
    // Those rows belong to other tables, which keep them when this one is filled again.
    const bool only = isWholePostgres(row) && catalog->hasHeirs(session, table);
    if (only)
        notes->log(u"Left out: the rows of tables that inherit from this one."_s);
    rows.columns = catalog->columns(session, {table}).value(0);
    const bool countsItself = !asSql && isSqlServerType(dialect);
    // A server computes generated columns itself and takes no values for them from an INSERT. SQL
    // Server takes numbers for an identity column only after SET IDENTITY_INSERT, which a script
    // can hold and a CSV file cannot.
    rows.columns.removeIf([&](const ColumnSummary &column) {
        return (asSql && column.isGenerated) || (countsItself && column.isAutomatic);
    });
    // Fetches one row at most, and before the file is opened, so an empty table leaves nothing
    // behind on the disk.
    if (rows.columns.isEmpty()
        || session.query(buildLimitedSelect(dialect, u"1", 1, only ? u"ONLY "_s + name : name))
                ->rowCount()
            == 0) {
        throw EngineError(EngineError::NotSupported, u"Table has no data to export"_s);
    }

    ExportFile file(path);
    // Must follow the removal of columns above: the options hold positions in rows.columns.
    RowFileOptions options = rows.insertOptions(words);
    if (asSql) {
        // takeNumbers has no lines for Oracle until the numbering has been read.
        rows.readNumbering(words, session, *catalog);
        file.writeLines(words.head + words.before + rows.takeNumbers(words, true));
    } else {
        options.format = RowFileFormat::Csv;
        options.delimiter = delimiter;
        options.hasHeaders = hasHeaders;
    }
    const auto tell = [&](qint64 count) {
        notes->setDone(count);
        notes->logUnder(name, u"Exported %1 from %2..."_s.arg(rowsText(count), name));
    };
    const qint64 count
        = writeRows(session, rows.select(dialect, only), file, options, *notes, cancel, tell);
    if (asSql)
        file.writeLines(rows.takeNumbers(words, false) + counterLines(row, rows, name)
                        + words.after);
    file.commit();
    return {.kind = isWhole ? TransferEnd::Success : TransferEnd::Incomplete,
            .key = u"table_exported_success"_s,
            .values = {{u"count"_s, count}, {u"path"_s, path}},
            .text = isWhole ? QString() : u"Columns that this role may not read are missing."_s};
}
