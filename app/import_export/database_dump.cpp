#include "import_export/database_dump.h"

#include "import_export/borrowed_session.h"
#include "import_export/transfer_meter.h"
#include "sql/names.h"

#include <QDateTime>

// One run on its way through the script.
class DatabaseDumpRun
{
public:
    DatabaseDumpRun(const DatabaseDump &dump, EngineSession &session)
        : m_dump(dump)
        , m_notes(*dump.notes)
        , m_session(session)
        , m_words(scriptWords(dump.row, session.state()))
        , m_file(dump.path)
    { }

    TransferEnd run();

private:
    Dialect dialect() const { return m_session.state().dialect(m_dump.row.dialect().engine); }
    bool isPostgres() const { return isWholePostgres(m_dump.row); }

    bool isSqlServer() const { return isSqlServerType(m_words.dialect); }
    bool isOracle() const { return isOracleType(m_words.dialect); }

    void askForSnapshot();
    void readObjects();
    void writeHead();
    void writeDrops();
    void writeStatements(const QList<DdlStatement> &statements);
    QList<ExportedTable> tables();
    QList<TableName> postgresTables(qint64 &rows);
    QList<TableName> mySqlTables(qint64 &rows);
    QList<TableName> sqliteTables(qint64 &rows);
    QList<TableName> oracleTables(qint64 &rows);
    QList<ExportedTable> parentsFirst(const QList<ExportedTable> &tables);
    void writeTables();
    qint64 writeRowsOf(const ExportedTable &rows, const RowFileOptions &options,
                       const std::function<void(qint64)> &tell);
    void switchForeignKeys(const QList<ExportedTable> &tables, bool on);
    void writeIdentity(const ExportedTable &rows, const QString &table, bool hasRows);
    void writeCounters();
    void writePostgresCounters();
    void writeSqliteCounters();
    bool writeSequence(const SchemaObject &sequence);

    const DatabaseDump &m_dump;
    TransferNotes &m_notes;
    EngineSession &m_session;
    const ScriptWords m_words;
    ExportFile m_file;
    DdlText m_ddl;
    QSet<QString> m_shadows; // tables of SQLite that come with a virtual one
    qint64 m_rows = 0;
};

// All tables at one moment, where the database allows it.
void DatabaseDumpRun::askForSnapshot()
{
    const auto allows = m_session.query(QStringLiteral(
        "SELECT snapshot_isolation_state FROM sys.databases WHERE name = DB_NAME()"));
    if (allows->rowCount() == 1 && allows->cell(0, 0).integer == 1) {
        m_session.execute(QStringLiteral("SET TRANSACTION ISOLATION LEVEL SNAPSHOT"));
        return;
    }
    m_notes.log(QStringLiteral("This database allows no snapshots: its tables are read one after "
                               "another, each as it is by then."));
}

void DatabaseDumpRun::readObjects()
{
    m_notes.log(QStringLiteral("Exporting schema (DDL)..."));
    const bool isWhole = m_dump.schema.isEmpty() || !m_words.namesSchemas;
    m_ddl = m_dump.ddl->read(m_session, {.schema = isWhole ? QString() : m_dump.schema});
}

void DatabaseDumpRun::writeHead()
{
    const QString what = m_dump.schema.isEmpty()
        ? QStringLiteral("Export of database: ") + m_dump.database
        : QStringLiteral("Export of schema: ") + m_dump.schema;
    m_file.writeLines({commentLine(what),
                       QStringLiteral("-- Generated at: ")
                           + QDateTime::currentDateTime().toString(Qt::ISODateWithMs),
                       QString()});
    if (const QString missing = m_ddl.missingText(); !missing.isEmpty())
        m_file.write(missing + QLatin1Char('\n'));
    m_file.writeLines(m_words.before);
    m_file.write(QStringLiteral("\n"));
}

// In reverse order, but tables first: triggers, indexes and policies hold on to the functions that
// the script makes before them. On SQL Server views and functions can hold on to tables.
void DatabaseDumpRun::writeDrops()
{
    QStringList tables;
    QStringList others;
    for (auto statement = m_ddl.create.crbegin(); statement != m_ddl.create.crend(); ++statement) {
        if (!statement->drop.isEmpty())
            (statement->object.kind == ObjectKind::Table && !isSqlServer() ? tables : others)
                .append(statement->drop);
    }
    if (isPostgres() && !m_dump.schema.isEmpty() && !tables.isEmpty()) {
        m_file.writeLines({QStringLiteral("-- Keys and views of other schemas go with the tables "
                                          "that they need.")});
    } else if (isOracle() && !m_dump.schema.isEmpty() && !tables.isEmpty()) {
        m_file.writeLines({QStringLiteral("-- Foreign keys of other schemas go with the tables "
                                          "that they refer to.")});
    }
    m_file.writeLines(tables + others);
    m_file.write(QStringLiteral("\n"));
}

void DatabaseDumpRun::writeStatements(const QList<DdlStatement> &statements)
{
    for (const DdlStatement &statement : statements) {
        const bool isOfDatabase = statement.object.name.isEmpty() && m_words.makesItsDatabase;
        if (!isOfDatabase)
            m_file.write(statement.sql + QStringLiteral("\n\n"));
    }
}

QList<TableName> DatabaseDumpRun::postgresTables(qint64 &rows)
{
    const QString spaces = m_dump.schema.isEmpty()
        ? QStringLiteral("n.nspname !~ '^pg_' AND n.nspname <> 'information_schema'")
        : QStringLiteral("n.nspname = ") + textLiteral(dialect(), m_dump.schema);
    if (!isPostgres()) {
        const QStringList schemas = m_dump.schema.isEmpty()
            ? m_dump.catalog->schemas(m_session, m_session.state().database)
            : QStringList(m_dump.schema);
        QList<TableName> tables;
        for (const SchemaObject &table :
             m_dump.catalog->objects(m_session, schemas, {ObjectKind::Table}))
            tables.append({table.schema, table.name});
        return tables;
    }
    // Whoever may not read one of them gets the server's refusal, and no file without it.
    const auto found = m_session.query(
        QStringLiteral("SELECT n.nspname, c.relname, greatest(c.reltuples, 0)::bigint "
                       "FROM pg_catalog.pg_class c "
                       "JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace "
                       "WHERE c.relkind = 'r' AND c.relpersistence <> 't' AND %1 "
                       "AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_depend d "
                       "WHERE d.classid = 'pg_catalog.pg_class'::regclass AND d.objid = c.oid "
                       "AND d.deptype = 'e') ORDER BY 1, 2")
            .arg(spaces));
    QList<TableName> tables;
    for (qint64 row = 0; row < found->rowCount(); ++row) {
        tables.append({found->cell(row, 0).toText(), found->cell(row, 1).toText()});
        rows += found->cell(row, 2).integer;
    }
    return tables;
}

// Without those that only show the rows of others.
QList<TableName> DatabaseDumpRun::mySqlTables(qint64 &rows)
{
    const auto found = m_session.query(
        QStringLiteral("SELECT TABLE_NAME, TABLE_ROWS FROM information_schema.TABLES "
                       "WHERE TABLE_SCHEMA = DATABASE() "
                       "AND TABLE_TYPE IN ('BASE TABLE', 'SYSTEM VERSIONED') "
                       "AND NOT coalesce(ENGINE, '') IN ('MRG_MyISAM', 'FEDERATED') ORDER BY 1"));
    QList<TableName> tables;
    for (qint64 row = 0; row < found->rowCount(); ++row) {
        tables.append({m_session.state().database, found->cell(row, 0).toText()});
        rows += found->cell(row, 1).integer;
    }
    return tables;
}

QList<TableName> DatabaseDumpRun::sqliteTables(qint64 &rows)
{
    const auto found = m_session.query(
        QStringLiteral("SELECT l.name, l.type, l.wr FROM pragma_table_list l "
                       "JOIN sqlite_master m ON m.name = l.name AND m.type = 'table' "
                       "WHERE l.schema = 'main' AND l.type IN ('table', 'shadow') "
                       "AND l.name NOT LIKE 'sqlite\\_%' ESCAPE '\\' ORDER BY m.rowid"));
    QList<TableName> tables;
    for (qint64 row = 0; row < found->rowCount(); ++row) {
        const QString name = found->cell(row, 0).toText();
        if (found->cell(row, 1).toText() == QLatin1String("shadow"))
            m_shadows.insert(name);
        if (found->cell(row, 2).integer == 0) {
            rows += m_session
                        .query(QStringLiteral("SELECT max(rowid) FROM ")
                               + quoteIdentifier(dialect(), name))
                        ->cell(0, 0)
                        .integer;
        }
        tables.append({QString(), name});
    }
    return tables;
}

// Without those that hold the rows of a materialized view, note its changes or show a file.
QList<TableName> DatabaseDumpRun::oracleTables(qint64 &rows)
{
    const QString owners = isAnyOf(
        dialect(), QStringLiteral("owner"),
        m_dump.schema.isEmpty() ? m_dump.catalog->userSchemas(m_session, m_session.state().database)
                                : QStringList(m_dump.schema));
    const auto found = m_session.query(
        QStringLiteral("SELECT owner, table_name, num_rows FROM all_tables WHERE %1 "
                       "AND table_name NOT LIKE 'BIN$%' AND temporary = 'N' AND nested = 'NO' "
                       "AND secondary = 'N' AND (iot_type IS NULL OR iot_type = 'IOT') "
                       "AND SUBSTR(table_name, 1, 6) NOT IN ('MLOG$_', 'RUPD$_') "
                       "ORDER BY owner, table_name")
            .arg(owners));
    const auto views = m_session.query(
        QStringLiteral("SELECT owner, container_name FROM all_mviews WHERE %1 "
                       "UNION ALL SELECT owner, table_name FROM all_external_tables WHERE %1")
            .arg(owners));
    const auto nameIn = [](const ResultTable &table, qint64 row) {
        return TableName{table.cell(row, 0).toText(), table.cell(row, 1).toText()};
    };
    QList<TableName> others;
    for (qint64 row = 0; row < views->rowCount(); ++row)
        others.append(nameIn(*views, row));
    QList<TableName> tables;
    for (qint64 row = 0; row < found->rowCount(); ++row) {
        const TableName table = nameIn(*found, row);
        if (others.contains(table))
            continue;
        tables.append(table);
        rows += found->cell(row, 2).toText().toLongLong();
    }
    return tables;
}

QList<ExportedTable> DatabaseDumpRun::tables()
{
    qint64 estimate = 0;
    const QList<TableName> names = isMySqlType(dialect()) ? mySqlTables(estimate)
        : isSqliteType(dialect())                         ? sqliteTables(estimate)
        : isOracle()                                      ? oracleTables(estimate)
                                                          : postgresTables(estimate);
    m_notes.setTotal(estimate);
    if (names.isEmpty())
        return {};
    QList<ExportedTable> tables;
    const auto columns = m_dump.catalog->columns(m_session, names);
    for (qsizetype i = 0; i < names.size(); ++i) {
        ExportedTable rows{.table = names[i], .columns = columns[i]};
        rows.columns.removeIf([](const ColumnSummary &column) { return column.isGenerated; });
        rows.isEmptiedFirst = m_shadows.contains(names[i].name);
        for (const QString &column : rows.variants(dialect())) {
            m_ddl.missing.append(QStringLiteral("the types of the values in column %1 of table %2: "
                                                "they come back as text")
                                     .arg(column, names[i].name));
        }
        rows.refuseHidden(m_session, dialect());
        if (rows.columns.isEmpty())
            m_ddl.missing.append(QStringLiteral("rows of table %1").arg(names[i].name));
        else
            tables.append(rows);
    }
    return tables;
}

QList<ExportedTable> DatabaseDumpRun::parentsFirst(const QList<ExportedTable> &tables)
{
    QHash<QString, qsizetype> places;
    QStringList schemas;
    const auto keyOf
        = [](const QString &schema, const QString &table) { return schema + QChar(0) + table; };
    for (const ExportedTable &rows : tables) {
        places.insert(keyOf(rows.table.schema, rows.table.name), places.size());
        if (!schemas.contains(rows.table.schema))
            schemas.append(rows.table.schema);
    }
    QList<QList<qsizetype>> needs(tables.size());
    for (const ForeignKeyColumn &key : m_dump.catalog->foreignKeys(m_session, schemas)) {
        const qsizetype from = places.value(keyOf(key.fromSchema, key.fromTable), -1);
        const qsizetype to = places.value(keyOf(key.toSchema, key.toTable), -1);
        if (from >= 0 && to >= 0 && from != to)
            needs[from].append(to);
    }
    QList<ExportedTable> ordered;
    for (const qsizetype place : orderByNeed(needs))
        ordered.append(tables[place]);
    return ordered;
}

// By whatever names the keys have there. One that the rows break does not keep the others off, and
// those that are off here stay so.
static QString foreignKeyBlock(const QString &schema, const QStringList &keptOff, bool on)
{
    const Dialect oracle{EngineId::Oracle};
    const QString others = keptOff.isEmpty() || !on
        ? QString()
        : QStringLiteral(" AND constraint_name NOT IN (%1)").arg(textLiterals(oracle, keptOff));
    return QStringLiteral("DECLARE\n"
                          "  failures VARCHAR2(4000);\n"
                          "BEGIN\n"
                          "  FOR k IN (SELECT owner, table_name, constraint_name "
                          "FROM all_constraints\n"
                          "            WHERE owner = %1 AND constraint_type = 'R' "
                          "AND status = '%2'%3) LOOP\n"
                          "    BEGIN\n"
                          "      EXECUTE IMMEDIATE 'ALTER TABLE \"' || k.owner || '\".\"' || "
                          "k.table_name ||\n"
                          "        '\" %4 CONSTRAINT \"' || k.constraint_name || '\"';\n"
                          "    EXCEPTION\n"
                          "      WHEN OTHERS THEN failures := SUBSTRB(failures || SQLERRM || "
                          "CHR(10), 1, 2000);\n"
                          "    END;\n"
                          "  END LOOP;\n"
                          "  IF failures IS NOT NULL THEN RAISE_APPLICATION_ERROR(-20000, "
                          "failures); END IF;\n"
                          "END;\n"
                          "/")
        .arg(textLiteral(oracle, schema), QLatin1String(on ? "DISABLED" : "ENABLED"), others,
             QLatin1String(on ? "ENABLE" : "DISABLE"));
}

void DatabaseDumpRun::switchForeignKeys(const QList<ExportedTable> &tables, bool on)
{
    QStringList schemas;
    for (const ExportedTable &rows : tables) {
        if (!schemas.contains(rows.table.schema))
            schemas.append(rows.table.schema);
    }
    for (const QString &schema : std::as_const(schemas)) {
        const QStringList keptOff = firstColumn(*m_session.query(
            QStringLiteral("SELECT constraint_name FROM all_constraints WHERE owner = %1 "
                           "AND constraint_type = 'R' AND status = 'DISABLED' "
                           "ORDER BY constraint_name")
                .arg(textLiteral(dialect(), schema))));
        m_file.writeLines({foreignKeyBlock(schema, keptOff, on)});
    }
}

// A value that no file can hold is told by its row and column alone.
qint64 DatabaseDumpRun::writeRowsOf(const ExportedTable &rows, const RowFileOptions &options,
                                    const std::function<void(qint64)> &tell)
{
    try {
        return writeRows(m_session, rows.select(dialect(), isPostgres()), m_file, options, m_notes,
                         m_dump.cancel, tell);
    } catch (EngineError &error) {
        if (error.kind == EngineError::NotSupported)
            error.message.prepend(QStringLiteral("table %1: ").arg(rows.table.name));
        throw;
    }
}

void DatabaseDumpRun::writeTables()
{
    QList<ExportedTable> tables = this->tables();
    if (!m_dump.withObjects) {
        tables = parentsFirst(tables);
        m_file.writeLines(m_words.beforeRowsAlone);
        if (isOracle())
            switchForeignKeys(tables, false);
        for (ExportedTable &rows : tables)
            rows.readNumbering(m_words, m_session, *m_dump.catalog);
    }
    for (const ExportedTable &rows : std::as_const(tables)) {
        const RowFileOptions options = rows.insertOptions(m_words);
        if (rows.isEmptiedFirst)
            m_file.writeLines({QStringLiteral("DELETE FROM %1;").arg(options.table)});
        m_file.writeLines(rows.takeNumbers(m_words, true));
        const qint64 before = m_rows;
        const auto tell = [&](qint64 count) {
            m_rows = before + count;
            m_notes.setDone(m_rows);
            m_notes.logUnder(options.table,
                             QStringLiteral("Exporting data (DML) for %1: %2 rows...")
                                 .arg(options.table, countText(count)));
        };
        const qint64 count = writeRowsOf(rows, options, tell);
        m_file.writeLines(rows.takeNumbers(m_words, false));
        if (isSqlServer())
            writeIdentity(rows, options.table, count > 0);
        if (count > 0)
            m_file.write(QStringLiteral("\n"));
    }
    if (!m_dump.withObjects) {
        if (isOracle())
            switchForeignKeys(tables, true);
        m_file.writeLines(m_words.afterRowsAlone);
    }
}

// Where the column goes on: a table that never had a row begins with this number, any other goes on
// behind it.
void DatabaseDumpRun::writeIdentity(const ExportedTable &rows, const QString &table, bool hasRows)
{
    const auto found = m_session.query(
        QStringLiteral("SELECT TRY_CAST(i.last_value AS bigint), "
                       "TRY_CAST(i.increment_value AS bigint) FROM sys.identity_columns i "
                       "JOIN sys.objects o ON o.object_id = i.object_id "
                       "JOIN sys.schemas s ON s.schema_id = o.schema_id "
                       "WHERE i.last_value IS NOT NULL AND s.name = %1 AND o.name = %2")
            .arg(textLiteral(dialect(), rows.table.schema),
                 textLiteral(dialect(), rows.table.name)));
    if (found->rowCount() == 0 || found->cell(0, 0).isNull())
        return;
    const qint64 number = found->cell(0, 0).integer + (hasRows ? 0 : found->cell(0, 1).integer);
    m_file.writeLines({QStringLiteral("DBCC CHECKIDENT (%1, RESEED, %2);")
                           .arg(textLiteral(m_words.dialect, table), QString::number(number)),
                       QStringLiteral("GO")});
}

// The sequences of identity columns are no objects of their own, but they count too.
void DatabaseDumpRun::writePostgresCounters()
{
    const QString spaces = m_dump.schema.isEmpty()
        ? QStringLiteral("n.nspname !~ '^pg_' AND n.nspname <> 'information_schema'")
        : QStringLiteral("n.nspname = ") + textLiteral(dialect(), m_dump.schema);
    const QStringList names = firstColumn(*m_session.query(
        QStringLiteral("SELECT format('%I.%I', n.nspname, c.relname) FROM pg_catalog.pg_class c "
                       "JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace "
                       "WHERE c.relkind = 'S' AND c.relpersistence <> 't' AND ")
        + spaces
        + QStringLiteral(" AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_depend d "
                         "WHERE d.classid = 'pg_catalog.pg_class'::regclass AND d.objid = c.oid "
                         "AND d.deptype = 'e') ORDER BY 1")));
    constexpr qsizetype atOnce = 200;
    for (qsizetype first = 0; first < names.size(); first += atOnce) {
        QStringList looks;
        for (const QString &name : names.mid(first, atOnce)) {
            looks.append(QStringLiteral("SELECT %1, last_value, is_called FROM %2")
                             .arg(textLiteral(dialect(), name), name));
        }
        const auto values = m_session.query(looks.join(QLatin1String(" UNION ALL ")));
        for (qint64 row = 0; row < values->rowCount(); ++row) {
            m_file.writeLines(
                {QStringLiteral("SELECT pg_catalog.setval(%1, %2, %3);")
                     .arg(textLiteral(m_words.dialect, values->cell(row, 0).toText()),
                          QString::number(values->cell(row, 1).integer),
                          QLatin1String(values->cell(row, 2).integer ? "true" : "false"))});
        }
    }
}

void DatabaseDumpRun::writeSqliteCounters()
{
    const auto table = m_session.query(
        QStringLiteral("SELECT 1 FROM sqlite_master WHERE name = 'sqlite_sequence'"));
    if (table->rowCount() == 0)
        return;
    const auto counters = m_session.query(QStringLiteral("SELECT name, seq FROM sqlite_sequence"));
    QStringList deletes;
    QStringList inserts;
    for (qint64 row = 0; row < counters->rowCount(); ++row) {
        const QString name = textLiteral(m_words.dialect, counters->cell(row, 0).toText());
        deletes.append(QStringLiteral("DELETE FROM sqlite_sequence WHERE name = %1;").arg(name));
        inserts.append(QStringLiteral("INSERT INTO sqlite_sequence VALUES (%1, %2);")
                           .arg(name, QString::number(counters->cell(row, 1).integer)));
    }
    m_file.writeLines(deletes + inserts);
}

// False where SQL Server does not tell whether the present value was given out.
bool DatabaseDumpRun::writeSequence(const SchemaObject &sequence)
{
    constexpr int tellsUse = 14;
    if (m_session.state().serverVersion.section(QLatin1Char('.'), 0, 0).toInt() < tellsUse)
        return false;
    const QStringList next = firstColumn(*m_session.query(
        QStringLiteral("SELECT CAST(TRY_CAST(q.last_used_value AS decimal(38, 0)) + "
                       "TRY_CAST(q.increment AS decimal(38, 0)) AS nvarchar(40)) "
                       "FROM sys.sequences q JOIN sys.schemas s ON s.schema_id = q.schema_id "
                       "WHERE q.last_used_value IS NOT NULL AND s.name = %1 AND q.name = %2")
            .arg(textLiteral(dialect(), sequence.schema), textLiteral(dialect(), sequence.name))));
    if (!next.isEmpty()) {
        m_file.writeLines(
            {QStringLiteral("ALTER SEQUENCE %1 RESTART WITH %2;")
                 .arg(qualifyName(m_words.dialect, sequence.schema, sequence.name), next.first()),
             QStringLiteral("GO")});
    }
    return true;
}

// So that the next row gets the number that it would have got at home.
void DatabaseDumpRun::writeCounters()
{
    if (isPostgres()) {
        writePostgresCounters();
    } else if (isSqliteType(dialect())) {
        writeSqliteCounters();
    } else {
        for (const DdlStatement &statement : std::as_const(m_ddl.create)) {
            if (statement.object.kind != ObjectKind::Sequence)
                continue;
            // Oracle's own text begins with it.
            if (isOracle() || (isSqlServer() && writeSequence(statement.object)))
                continue;
            const QString name = quoteIdentifier(m_words.dialect, statement.object.name);
            if (!isMySqlType(dialect())) {
                m_ddl.missing.append(QStringLiteral("the present value of sequence %1").arg(name));
                continue;
            }
            const auto next
                = m_session.query(QStringLiteral("SELECT next_not_cached_value FROM ") + name);
            m_file.writeLines({QStringLiteral("DO SETVAL(%1, %2, 0);")
                                   .arg(name, QString::number(next->cell(0, 0).integer))});
        }
    }
    m_file.write(QStringLiteral("\n"));
}

TransferEnd DatabaseDumpRun::run()
{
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
    const qsizetype known = m_ddl.missing.size();
    if (m_dump.withRows) {
        writeTables();
        writeCounters();
    }
    writeStatements(m_ddl.afterRows);
    m_file.writeLines(m_words.after);
    // What only the rows have shown stands at the end.
    for (const QString &line : m_ddl.missing.mid(known))
        m_file.writeLines({commentLine(QStringLiteral("Missing: ") + line)});
    m_notes.log(QStringLiteral("Writing export to file..."));
    m_file.commit();

    if (!m_ddl.missing.isEmpty()) {
        for (const QString &line : std::as_const(m_ddl.missing))
            m_notes.log(QStringLiteral("Missing: ") + line);
        return {.kind = TransferEnd::Incomplete,
                .text = QStringLiteral("Exported with %1 missing, see the log")
                            .arg(m_ddl.missing.size() == 1
                                     ? QStringLiteral("1 part")
                                     : QStringLiteral("%1 parts").arg(m_ddl.missing.size()))};
    }
    if (m_dump.schema.isEmpty()) {
        return {.key = QStringLiteral("database_exported_success"),
                .values = {{QStringLiteral("path"), m_dump.path}}};
    }
    return {.key = QStringLiteral("schema_exported_success"),
            .values
            = {{QStringLiteral("path"), m_dump.path}, {QStringLiteral("schema"), m_dump.schema}}};
}

TransferEnd DatabaseDump::operator()(EngineSession &session) const
{
    const BorrowedSession borrowed(row, session);
    return DatabaseDumpRun(*this, session).run();
}
