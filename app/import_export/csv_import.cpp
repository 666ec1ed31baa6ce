/*
 * Fills one table from a CSV file over a borrowed session. The call operator prepares the session
 * and has fillCountedTable() start a CsvImportRun, whose run() reads the table's columns and then
 * passes batches from CsvRows to write(). One batch is parsed on a second thread while the one
 * before it is inserted, so during that loop the session belongs to the calling thread and the
 * file to the parser. The table's counters are moved after the last row and defined once the whole
 * fill has succeeded.
 */
#include "import_export/csv_import.h"

#include "import_export/borrowed_session.h"
#include "import_export/clear_table.h"
#include "import_export/csv_rows.h"
#include "import_export/script_words.h"
#include "import_export/table_counters.h"
#include "import_export/transfer_meter.h"
#include "sql/names.h"

#include <future>

using namespace Qt::StringLiterals;

class CsvImportRun
{
public:
    CsvImportRun(const CsvImport &import, EngineSession &session, bool canRollBack)
        : m_import(import)
        , m_notes(*import.notes)
        , m_session(session)
        , m_dialect(session.state().dialect(import.row.dialect().engine))
        , m_name(qualifyName(m_dialect, import.table.schema, import.table.name))
        , m_file(import.path)
    {
        m_target.schema = import.table.schema;
        m_target.table = import.table.name;
        m_target.canRollBack = canRollBack;
        // Fail and Replace both append: with Fail a row in the way is left to the server to
        // refuse, with Replace write() has cleared the table before the first insert.
        m_target.mode = import.conflict == CsvImport::Ignore ? InsertMode::Ignore
            : import.conflict == CsvImport::Update           ? InsertMode::Update
                                                             : InsertMode::Append;
    }

    TransferEnd run();
    TableCounters counters() const; // of what was filled

private:
    QList<ColumnSummary> writtenTypes() const;
    void write(const CsvBatch &batch);

    const CsvImport &m_import;
    TransferNotes &m_notes;
    EngineSession &m_session;
    const Dialect m_dialect;
    const QString m_name;
    ImportFile m_file;
    QList<ColumnSummary> m_columns; // of the table
    InsertTarget m_target;
    qint64 m_written = 0;
    bool m_isCleared = false;
};

// The columns with the types below their domains: whether an empty text fits is a matter of those.
QList<ColumnSummary> CsvImportRun::writtenTypes() const
{
    if (!isWholePostgres(m_import.row))
        return m_columns;
    // typtype 'd' picks the columns whose type is a domain, and the NULL modifier gives the base
    // type without its length: a domain over varchar(20) comes back as character varying.
    const auto found
        = m_session.query(u"SELECT a.attname, pg_catalog.format_type(t.typbasetype, NULL) "
                          "FROM pg_catalog.pg_attribute a "
                          "JOIN pg_catalog.pg_type t ON t.oid = a.atttypid "
                          "WHERE a.attrelid = %1::regclass AND t.typtype = 'd'"_s.arg(
                              textLiteral(m_dialect, m_name)));
    QHash<QString, QString> domains;
    for (qint64 row = 0; row < found->rowCount(); ++row)
        domains.insert(found->cell(row, 0).toText(), found->cell(row, 1).toText());
    // Only this copy gets the base types; m_columns keeps the declared ones, which counters()
    // hands on.
    QList<ColumnSummary> columns = m_columns;
    for (ColumnSummary &column : columns)
        column.fullType = domains.value(column.name, column.fullType);
    return columns;
}

void CsvImportRun::write(const CsvBatch &batch)
{
    // Not before there is something in its place: some tables cannot take that back.
    if (m_import.conflict == CsvImport::Replace && !std::exchange(m_isCleared, true)) {
        m_notes.log(u"Clearing existing data from %1..."_s.arg(m_name));
        clearTable(m_import.row, *m_import.catalog, m_session, m_import.table);
    }
    try {
        const qint64 count = m_session.insertRows(m_target, *batch.rows);
        m_written += count;
        m_notes.addRows(count);
    } catch (EngineError &error) {
        if (error.kind == EngineError::Server) {
            const bool isOne = error.row >= 0 || batch.lines.size() == 1;
            const QString place = isOne
                ? u"line %1"_s.arg(batch.lines.value(std::max(qint64(0), error.row)))
                : u"lines %1 to %2"_s.arg(batch.lines.first()).arg(batch.lines.last());
            const QString column
                = error.column.isEmpty() ? QString() : u", column "_s + error.column;
            error.message = place + column + u": "_s + error.message;
        }
        throw;
    }
    // The position comes with the batch, since the other thread may be moving m_file on at this
    // moment.
    m_notes.setDone(batch.position);
    m_notes.logUnder(u"rows"_s, u"Importing %1 to %2..."_s.arg(rowsText(m_written), m_name));
}

TableCounters CsvImportRun::counters() const
{
    QList<ColumnSummary> filled = m_columns;
    filled.removeIf(
        [this](const ColumnSummary &column) { return !m_target.columns.contains(column.name); });
    return {m_import.row, m_import.table, filled};
}

TransferEnd CsvImportRun::run()
{
    m_notes.setTotal(m_file.size());
    m_notes.log(u"Fetching target table columns..."_s);
    m_columns = m_import.catalog->columns(m_session, {m_import.table}).value(0);
    if (m_columns.isEmpty())
        throw refusal(u"%1 is not there."_s.arg(m_name));
    for (const ColumnSummary &column : std::as_const(m_columns)) {
        if (column.isPrimaryKey)
            m_target.key.append(column.name);
    }
    const QList<ColumnSummary> types = writtenTypes();
    m_notes.log(u"Parsing and importing CSV file..."_s);
    CsvRows rows(m_dialect, m_name, types, m_file, m_import.hasHeader, m_notes, m_import.cancel);
    // The first batch is read before the loop because rows.columns() is known only after it, and
    // write() needs those names in m_target.
    std::optional<CsvBatch> batch = rows.next();
    m_target.columns = rows.columns();
    // If write() throws, the future's destructor waits for the reading thread, so rows and m_file
    // outlive its work. What the reader throws is kept in the future and comes out of get(), after
    // the batch before it has been written.
    while (batch) {
        // Else the server would rest while the next rows are read.
        auto next = std::async(std::launch::async, [&rows] { return rows.next(); });
        write(*batch);
        batch = next.get();
    }
    if (rows.emptyLinesAtEnd() > 0) {
        m_notes.log(u"%1 empty lines at the end are left out."_s.arg(rows.emptyLinesAtEnd()));
    }
    // A file with a header alone ends here without a call of write(), so even Replace has not
    // cleared the table.
    if (m_written == 0)
        throw refusal(u"No data rows found or imported"_s);
    counters().move(m_session, m_notes);
    return {.key = u"imported_rows_success"_s, .values = {{u"count"_s, m_written}}};
}

TransferEnd CsvImport::operator()(EngineSession &session) const
{
    const BorrowedSession borrowed(row, session);
    const Dialect dialect = session.state().dialect(row.dialect().engine);
    notes->log(u"Checking file: %1..."_s.arg(path));
    const bool rollsBack = canRollBack(session, dialect, table);
    // Else values are cut in silence, and the number 0 becomes the next one.
    if (isMySqlType(dialect))
        session.execute(u"SET sql_mode = 'STRICT_ALL_TABLES,NO_AUTO_VALUE_ON_ZERO'"_s);
    // The run is kept outside the lambda because its columns are needed once more after
    // fillCountedTable() has returned.
    std::optional<CsvImportRun> run;
    const TransferEnd end = fillCountedTable(
        row, session, *catalog, table, *notes,
        [&] { return run.emplace(*this, session, rollsBack).run(); }, rollsBack);
    if (end.kind == TransferEnd::Success)
        run->counters().define(session, *catalog, *notes);
    return end;
}
