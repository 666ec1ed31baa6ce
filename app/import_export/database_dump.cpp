/*
 * Writes a database or one of its schemas as a script, with its objects, its rows or both. run()
 * sets the order: objects are read into m_ddl, then head, drops, statements, rows and counters are
 * written, and the file is committed last. Parts that cannot be exported are gathered in
 * m_ddl.missing, which both the reading of objects and that of rows extend; they are named in the
 * file and the log, and the end is then Incomplete. Other errors leave run() before the commit.
 */
#include "import_export/database_dump.h"

#include "import_export/borrowed_session.h"
#include "import_export/dump_reading.h"
#include "import_export/table_rows.h"
#include "import_export/transfer_meter.h"
#include "sql/names.h"
#include "ui/counted.h"

#include <QDateTime>

using namespace Qt::StringLiterals;

// One run on its way through the script.
class DatabaseDumpRun
{
public:
    DatabaseDumpRun(const DatabaseDump &dump, EngineSession &session)
        : m_dump(dump)
        , m_notes(*dump.notes)
        , m_session(session)
        , m_words(scriptWords(dump.row, session.state()))
        , m_reading(dump, m_words, session)
        , m_file(dump.path)
    { }

    TransferEnd run();

private:
    Dialect dialect() const { return m_session.state().dialect(m_dump.row.dialect().engine); }
    bool isPostgres() const { return isWholePostgres(m_dump.row); }

    bool isSqlServer() const { return isSqlServerType(m_words.dialect); }
    bool isOracle() const { return isOracleType(m_words.dialect); }

    void throwIfCancelled() const;
    void askForSnapshot();
    void readObjects();
    void writeHead();
    void writeDrops();
    void writeStatements(const QList<DdlStatement> &statements);
    void missRows(const ExportedTable &rows, const EngineError &error);
    QList<ExportedTable> tables();
    QList<ExportedTable> parentsFirst(const QList<ExportedTable> &tables);
    void writeTables();
    qint64 writeRowsOf(const ExportedTable &rows, const RowFileOptions &options,
                       const std::function<void(qint64)> &tell);

    const DatabaseDump &m_dump;
    TransferNotes &m_notes;
    EngineSession &m_session;
    // Has to stand before m_reading, whose constructor takes it: members are made in the order of
    // their declaration.
    const ScriptWords m_words;
    const DumpReading m_reading;
    ExportFile m_file;
    DdlText m_ddl;
    QString m_takenAlong; // by the drops of the file, of other schemas
    // Rows told as written so far, over all tables. Only the callback in writeTables() moves it
    // on, and writeRowsOf() judges by it whether a table has been begun.
    qint64 m_rows = 0;
};

// A session that takes back what it had begun forgets what has interrupted it.
void DatabaseDumpRun::throwIfCancelled() const
{
    if (m_dump.cancel.isCancelled())
        throw EngineError(EngineError::Cancelled);
}

// All tables at one moment, where the database allows it.
void DatabaseDumpRun::askForSnapshot()
{
    const auto allows = m_session.query(
        u"SELECT snapshot_isolation_state FROM sys.databases WHERE name = DB_NAME()"_s);
    // 1 means that snapshots are allowed. The states of a change that is still under way count as
    // no.
    if (allows->rowCount() == 1 && allows->cell(0, 0).integer == 1) {
        m_session.execute(u"SET TRANSACTION ISOLATION LEVEL SNAPSHOT"_s);
        return;
    }
    m_notes.log(u"This database allows no snapshots: its tables are read one after "
                "another, each as it is by then."_s);
}

void DatabaseDumpRun::readObjects()
{
    m_notes.log(u"Exporting schema (DDL)..."_s);
    // Where the script names no schemas, a chosen schema does not narrow what is read.
    const bool isWhole = m_dump.schema.isEmpty() || !m_words.namesSchemas;
    m_ddl = m_dump.ddl->read(m_session, {.schema = isWhole ? QString() : m_dump.schema});
    throwIfCancelled();
    for (const QString &line : std::as_const(m_ddl.missing))
        m_notes.log(u"Missing: "_s + line);
}

void DatabaseDumpRun::writeHead()
{
    const QString what = m_dump.schema.isEmpty() ? u"Export of database: "_s + m_dump.database
                                                 : u"Export of schema: "_s + m_dump.schema;
    m_file.writeLines(m_words.head);
    m_file.writeLines(
        {commentLine(what),
         u"-- Generated at: "_s + QDateTime::currentDateTime().toString(Qt::ISODateWithMs),
         QString()});
    // Holds what is known before the rows are read; run() puts what they add at the end of the
    // file.
    if (const QString missing = m_ddl.missingText(); !missing.isEmpty())
        m_file.write(missing + QLatin1Char('\n'));
    m_file.writeLines(m_words.before);
    m_file.write(u"\n"_s);
}

// In reverse order, but tables first: triggers, indexes and policies hold on to the functions that
// the script makes before them. On SQL Server views and functions can hold on to tables.
void DatabaseDumpRun::writeDrops()
{
    // Asked only for a single schema: in a dump of the whole database there is no other schema for
    // the drops to reach.
    if (!m_dump.schema.isEmpty()) {
        const SchemaObject tables{ObjectKind::Table, m_dump.schema};
        m_takenAlong = m_dump.catalog->takenAlong(m_session, tables).keys().join(", "_L1);
    }
    QStringList tables;
    QStringList others;
    // What was made last may need what was made before it, so the list is walked backwards. Made
    // as table a, function f, table b, view v, they are dropped as b, a, v, f, and on SQL Server,
    // where tables are not put first, as v, b, f, a.
    for (auto statement = m_ddl.create.crbegin(); statement != m_ddl.create.crend(); ++statement) {
        if (!statement->drop.isEmpty())
            (statement->object.kind == ObjectKind::Table && !isSqlServer() ? tables : others)
                .append(statement->drop);
    }
    if (isPostgres() && !m_dump.schema.isEmpty() && !tables.isEmpty()) {
        m_file.writeLines({u"-- Keys and views of other schemas go with the tables "
                           "that they need."_s});
    } else if (isOracle() && !m_dump.schema.isEmpty() && !tables.isEmpty()) {
        m_file.writeLines({u"-- Foreign keys of other schemas go with the tables "
                           "that they refer to."_s});
    }
    if (!m_takenAlong.isEmpty())
        m_file.writeLines({commentLine(u"When this was written: "_s + m_takenAlong)});
    m_file.writeLines(tables + others);
    m_file.write(u"\n"_s);
}

void DatabaseDumpRun::writeStatements(const QList<DdlStatement> &statements)
{
    for (const DdlStatement &statement : statements) {
        const bool isOfDatabase = statement.object.name.isEmpty() && m_words.makesItsDatabase;
        if (!isOfDatabase)
            m_file.write(statement.sql + u"\n\n"_s);
    }
}

// A table of MySQL whose file is gone or damaged: nobody can read it, and all others are fine.
void DatabaseDumpRun::missRows(const ExportedTable &rows, const EngineError &error)
{
    // Only these errors of MySQL turn a table into a missing part. Any other is thrown on and ends
    // the export, so a lost connection, say, does not pass for a damaged table.
    static const QList<int> broken{1034, 1168, 1194, 1195, 1812, 1814, 1932};
    if (!isMySqlType(dialect()) || !broken.contains(error.number))
        throw EngineError(error);
    m_ddl.missing.append(u"rows of table %1: %2"_s.arg(rows.table.name, error.message));
}

QList<ExportedTable> DatabaseDumpRun::tables()
{
    const auto [names, shadows, estimatedRows, missing] = m_reading.tables();
    m_notes.setTotal(estimatedRows);
    m_ddl.missing += missing;
    if (names.isEmpty())
        return {};
    QStringList qualified;
    for (const auto &table : names)
        qualified.append(qualifyName(dialect(), table.schema, table.name));
    awaitTables(m_words, m_session, qualified, m_notes, m_dump.cancel);
    QList<ExportedTable> tables;
    // One list of columns for each name and in the same order, so that both are read with the same
    // index below.
    const auto columns = m_dump.catalog->columns(m_session, names);
    for (qsizetype i = 0; i < names.size(); ++i) {
        ExportedTable rows{.table = names[i], .columns = columns[i]};
        // The server computes these itself. The exceptions come from m_ddl, which is empty when no
        // objects are exported; then all generated columns are left out.
        rows.columns.removeIf([&](const ColumnSummary &column) {
            return column.isGenerated && !m_ddl.storedColumns.contains({names[i], column.name});
        });
        rows.shadowText = shadows.value(names[i].name);
        // These columns are still exported; only the loss of their types is told.
        for (const QString &column : rows.variants(dialect())) {
            m_ddl.missing.append(u"the types of the values in column %1 of table %2: "
                                 "they come back as text"_s.arg(column, names[i].name));
        }
        // A damaged table can show itself here already. missRows() then notes it and the loop goes
        // on with the next table, or it throws and the export ends.
        try {
            rows.refuseHidden(m_session, dialect());
        } catch (const EngineError &error) {
            missRows(rows, error);
            continue;
        }
        // Without columns there is nothing to select, so the table is told as missing instead of
        // being dropped in silence.
        if (rows.columns.isEmpty())
            m_ddl.missing.append(u"rows of table %1"_s.arg(names[i].name));
        else
            tables.append(rows);
    }
    return tables;
}

static QStringList schemasOf(const QList<ExportedTable> &tables)
{
    QStringList schemas;
    for (const ExportedTable &rows : tables) {
        if (!schemas.contains(rows.table.schema))
            schemas.append(rows.table.schema);
    }
    return schemas;
}

QList<ExportedTable> DatabaseDumpRun::parentsFirst(const QList<ExportedTable> &tables)
{
    QHash<QString, qsizetype> places;
    // The zero character keeps the two names apart: without it, schema a with table bc and schema
    // ab with table c would share one key.
    const auto keyOf
        = [](const QString &schema, const QString &table) { return schema + QChar(0) + table; };
    for (const ExportedTable &rows : tables)
        places.insert(keyOf(rows.table.schema, rows.table.name), places.size());
    // For each table, the places of those that it refers to. With orders at 0 and customers at 1,
    // a key from orders to customers makes needs[0] hold 1.
    QList<QList<qsizetype>> needs(tables.size());
    for (const ForeignKeyColumn &key : m_dump.catalog->foreignKeys(m_session, schemasOf(tables))) {
        const qsizetype from = places.value(keyOf(key.fromSchema, key.fromTable), -1);
        const qsizetype to = places.value(keyOf(key.toSchema, key.toTable), -1);
        // Tables outside the dump have no place, and a table that refers to itself would have to
        // come before itself.
        if (from >= 0 && to >= 0 && from != to)
            needs[from].append(to);
    }
    QList<ExportedTable> ordered;
    for (const qsizetype place : orderByNeed(needs))
        ordered.append(tables[place]);
    return ordered;
}

// A value that no file can hold is told by its row and column alone.
qint64 DatabaseDumpRun::writeRowsOf(const ExportedTable &rows, const RowFileOptions &options,
                                    const std::function<void(qint64)> &tell)
{
    const qint64 before = m_rows;
    try {
        return writeRows(m_session, rows.select(dialect(), isPostgres()), m_file, options, m_notes,
                         m_dump.cancel, tell);
    } catch (EngineError &error) {
        if (error.kind == EngineError::NotSupported)
            error.message.prepend(u"table %1: "_s.arg(rows.table.name));
        // Once rows have been told, part of the table is in the file and it can no longer pass as
        // missing. The error goes on with the changed message, as it was caught by reference.
        if (m_rows > before) // half a statement stands in the file
            throw;
        missRows(rows, error);
        // Zero tells writeTables() that no rows of this table follow.
        return 0;
    }
}

void DatabaseDumpRun::writeTables()
{
    QList<ExportedTable> tables = this->tables();
    // Rows alone go into tables that exist already, with their foreign keys in force. So the
    // tables referred to come first, and the lines for the foreign keys frame all the rows, false
    // before and true after them.
    if (!m_dump.withObjects) {
        tables = parentsFirst(tables);
        m_file.writeLines(m_words.beforeRowsAlone);
        m_file.writeLines(m_reading.foreignKeyLines(schemasOf(tables), false));
        for (ExportedTable &rows : tables)
            rows.readNumbering(m_words, m_session, *m_dump.catalog);
    }
    for (const ExportedTable &rows : std::as_const(tables)) {
        const RowFileOptions options = rows.insertOptions(m_words);
        m_file.writeLines(rows.makeRoom(options.table));
        // The same call with false follows the rows; the two have to stay a pair around them.
        m_file.writeLines(rows.takeNumbers(m_words, true));
        // The callback gets the count within this table. If the first table had 300 rows and the
        // second tells 50, m_rows becomes 350.
        const qint64 before = m_rows;
        const auto tell = [&](qint64 count) {
            m_rows = before + count;
            m_notes.setDone(m_rows);
            m_notes.logUnder(
                options.table,
                u"Exporting data (DML) for %1: %2..."_s.arg(options.table, rowsText(count)));
        };
        const qint64 count = writeRowsOf(rows, options, tell);
        m_file.writeLines(rows.takeNumbers(m_words, false));
        m_file.writeLines(m_reading.identityLines(rows.table, options.table, count > 0));
        if (count > 0)
            m_file.write(u"\n"_s);
    }
    if (!m_dump.withObjects) {
        m_file.writeLines(m_reading.foreignKeyLines(schemasOf(tables), true));
        m_file.writeLines(m_words.afterRowsAlone);
    }
}

TransferEnd DatabaseDumpRun::run()
{
    // Before beginReading(), since SQL Server does not let a transaction change to snapshot
    // isolation once it has begun.
    if (isSqlServer())
        askForSnapshot();
    // Oracle's own texts cannot be had within a transaction that only reads.
    if (m_dump.withObjects && isOracle())
        readObjects();
    beginReading(m_words, m_session);
    if (m_dump.withObjects && !isOracle())
        readObjects();
    writeHead();
    if (m_dump.withObjects) {
        writeDrops();
        writeStatements(m_ddl.create);
    }
    // The missing parts up to here stand in the head and the log already; those behind this mark
    // come from the rows.
    const qsizetype known = m_ddl.missing.size();
    if (m_dump.withRows) {
        writeTables();
        // After the rows, so that the counters are written with all tables behind them; the empty
        // string adds a blank line.
        m_file.writeLines(m_reading.counterLines(m_ddl) << QString());
    }
    writeStatements(m_ddl.afterRows);
    m_file.writeLines(m_words.after);
    // What only the rows have shown stands at the end.
    for (const QString &line : m_ddl.missing.mid(known))
        m_file.writeLines({commentLine(u"Missing: "_s + line)});
    // The last chance to stop: after the commit the file counts as written.
    throwIfCancelled();
    m_notes.log(u"Writing export to file..."_s);
    m_file.commit();

    const QString takenAlong = m_takenAlong.isEmpty()
        ? QString()
        : u"Restored over the same tables, it also drops: "_s + m_takenAlong;
    // The file has been committed all the same; Incomplete only says that parts are lacking in it.
    if (!m_ddl.missing.isEmpty()) {
        // The text of this end is taken by the number of missing parts, so the other message goes
        // to the log.
        if (!takenAlong.isEmpty())
            m_notes.log(takenAlong);
        for (const QString &line : m_ddl.missing.mid(known))
            m_notes.log(u"Missing: "_s + line);
        // Counts all missing parts, not just those logged here: with three from the objects and
        // one from the rows, four.
        return {.kind = TransferEnd::Incomplete,
                .text = u"Exported with %1 missing, see the log"_s.arg(
                    counted(m_ddl.missing.size(), u"part"_s))};
    }
    // No text about other schemas is needed here, as writeDrops() looks for them only when one
    // schema is exported.
    if (m_dump.schema.isEmpty()) {
        return {.key = u"database_exported_success"_s, .values = {{u"path"_s, m_dump.path}}};
    }
    return {.key = u"schema_exported_success"_s,
            .values = {{u"path"_s, m_dump.path}, {u"schema"_s, m_dump.schema}},
            .text = takenAlong};
}

TransferEnd DatabaseDump::operator()(EngineSession &session) const
{
    // Declared before the run, so that the session stays borrowed until the run is gone, also when
    // it throws.
    const BorrowedSession borrowed(row, session);
    return DatabaseDumpRun(*this, session).run();
}
