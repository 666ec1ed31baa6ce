/*
 * Asks the server of a dump for what the definitions of its objects leave open, and turns part of
 * the answers into script lines. Tables are listed with an estimate of their rows and a note of
 * what a SELECT would lose, while the state of sequences, counted columns and foreign keys comes
 * back as statements. The public methods branch by engine, and the private ones rely on that
 * choice, as their queries are in one engine's words. As a rule dialect() writes what is asked
 * here, and m_words.dialect what the script will say.
 */
#include "import_export/dump_reading.h"

#include "sql/names.h"

using namespace Qt::StringLiterals;

// Those of the dump, without what comes with an extension. For a FROM that has pg_class as c and
// its schema as n.
QString DumpReading::ownOfPostgres() const
{
    // The pattern drops pg_catalog, pg_toast and the temporary schemas, as PostgreSQL keeps names
    // that begin with pg_ for itself.
    const QString spaces = m_dump.schema.isEmpty()
        ? u"n.nspname !~ '^pg_' AND n.nspname <> 'information_schema'"_s
        : u"n.nspname = "_s + textLiteral(dialect(), m_dump.schema);
    // relpersistence 't' marks temporary relations. deptype 'e' marks the members of an extension,
    // which CREATE EXTENSION makes again.
    return spaces
        + u" AND c.relpersistence <> 't' "
          "AND NOT EXISTS (SELECT 1 FROM pg_catalog.pg_depend d "
          "WHERE d.classid = 'pg_catalog.pg_class'::regclass AND d.objid = c.oid "
          "AND d.deptype = 'e')"_s;
}

DumpReading::Tables DumpReading::postgresTables() const
{
    Tables tables;
    // tables() sends here every engine that it does not name, so pg_class may not be there to ask.
    // On this way estimatedRows stays 0, which then means unknown and not empty.
    if (!isWholePostgres(m_dump.row)) {
        const QStringList schemas = m_dump.schema.isEmpty()
            ? m_dump.catalog->schemas(m_session, m_session.state().database)
            : QStringList(m_dump.schema);
        for (const SchemaObject &table :
             m_dump.catalog->objects(m_session, schemas, {ObjectKind::Table}))
            tables.names.append({table.schema, table.name});
        return tables;
    }
    // Whoever may not read one of them gets the server's refusal, and no file without it.
    const auto found
        = m_session.query(u"SELECT n.nspname, c.relname, greatest(c.reltuples, 0)::bigint "
                          "FROM pg_catalog.pg_class c "
                          "JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace "
                          "WHERE c.relkind = 'r' AND "_s
                          + ownOfPostgres() + u" ORDER BY 1, 2"_s);
    // reltuples can be -1 for a table that was never analyzed. greatest makes that 0, so that
    // tables of 500 and -1 add up to 500 and not 499.
    for (qint64 row = 0; row < found->rowCount(); ++row) {
        tables.names.append({found->cell(row, 0).toText(), found->cell(row, 1).toText()});
        tables.estimatedRows += found->cell(row, 2).integer;
    }
    // Large objects belong to no schema, so they are looked for only when the whole database is
    // dumped.
    if (m_dump.schema.isEmpty()) {
        const auto objects
            = m_session.query(u"SELECT 1 FROM pg_catalog.pg_largeobject_metadata LIMIT 1"_s);
        if (objects->rowCount() > 0)
            tables.missing.append(u"large objects"_s);
    }
    return tables;
}

// Without those that only show the rows of others.
DumpReading::Tables DumpReading::mySqlTables() const
{
    // DATABASE() and the name taken from the session's state below must be the same database.
    // MRG_MyISAM and FEDERATED tables show rows that are kept elsewhere. Without coalesce a NULL
    // in ENGINE would make the condition NULL and drop the table unseen.
    const auto found = m_session.query(
        u"SELECT TABLE_NAME, TABLE_ROWS, TABLE_TYPE = 'SYSTEM VERSIONED' "
        "FROM information_schema.TABLES WHERE TABLE_SCHEMA = DATABASE() "
        "AND TABLE_TYPE IN ('BASE TABLE', 'SYSTEM VERSIONED') "
        "AND NOT coalesce(ENGINE, '') IN ('MRG_MyISAM', 'FEDERATED') ORDER BY 1"_s);
    Tables tables;
    for (qint64 row = 0; row < found->rowCount(); ++row) {
        const QString name = found->cell(row, 0).toText();
        tables.names.append({m_session.state().database, name});
        tables.estimatedRows += found->cell(row, 1).integer;
        // A plain SELECT gives the present rows only, so the table stays in the list and just its
        // older versions are noted as missing.
        if (found->cell(row, 2).integer != 0)
            tables.missing.append(u"the history of table %1"_s.arg(name));
    }
    return tables;
}

DumpReading::Tables DumpReading::sqliteTables() const
{
    // The order of sqlite_master is as a rule that in which the tables were made. The escaped
    // underscore stands for itself, so a table named sqlitedata is kept.
    const auto found
        = m_session.query(u"SELECT l.name, l.type, l.wr, m.sql FROM pragma_table_list l "
                          "JOIN sqlite_master m ON m.name = l.name AND m.type = 'table' "
                          "WHERE l.schema = 'main' AND l.type IN ('table', 'shadow') "
                          "AND l.name NOT LIKE 'sqlite\\_%' ESCAPE '\\' ORDER BY m.rowid"_s);
    Tables tables;
    for (qint64 row = 0; row < found->rowCount(); ++row) {
        const QString name = found->cell(row, 0).toText();
        if (found->cell(row, 1).toText() == "shadow"_L1)
            tables.shadows.insert(name, found->cell(row, 3).toText());
        // A table WITHOUT ROWID has wr = 1 and no rowid to ask for, so it adds nothing to the
        // estimate. For the others the highest rowid is found without reading the whole table, but
        // it can be far too high: rows 1, 2 and 900 count as 900.
        if (found->cell(row, 2).integer == 0) {
            tables.estimatedRows
                += m_session.query(u"SELECT max(rowid) FROM "_s + quoteIdentifier(dialect(), name))
                       ->cell(0, 0)
                       .integer;
        }
        tables.names.append({QString(), name});
    }
    return tables;
}

// Without those that hold the rows of a materialized view, note its changes or show a file.
DumpReading::Tables DumpReading::oracleTables() const
{
    const QString owners = isAnyOf(
        dialect(), u"owner"_s,
        m_dump.schema.isEmpty() ? m_dump.catalog->userSchemas(m_session, m_session.state().database)
                                : QStringList(m_dump.schema));
    // Left out are the recycle bin (BIN$), temporary tables, the storage of nested tables, the
    // tables behind domain indexes and the overflow or mapping parts of index-organized ones.
    // SUBSTR compares the underscore of MLOG$_ as it is, where LIKE would take it for any
    // character.
    const auto found
        = m_session.query(u"SELECT owner, table_name, num_rows FROM all_tables WHERE %1 "
                          "AND table_name NOT LIKE 'BIN$%' AND temporary = 'N' AND nested = 'NO' "
                          "AND secondary = 'N' AND (iot_type IS NULL OR iot_type = 'IOT') "
                          "AND SUBSTR(table_name, 1, 6) NOT IN ('MLOG$_', 'RUPD$_') "
                          "ORDER BY owner, table_name"_s.arg(owners));
    // Containers of materialized views and external tables are listed in all_tables too, so they
    // are gathered here and skipped in the loop below. The one arg fills both places of %1.
    const auto views = m_session.query(
        u"SELECT owner, container_name FROM all_mviews WHERE %1 "
        "UNION ALL SELECT owner, table_name FROM all_external_tables WHERE %1"_s.arg(owners));
    const auto nameIn = [](const ResultTable &table, qint64 row) {
        return TableName{table.cell(row, 0).toText(), table.cell(row, 1).toText()};
    };
    QList<TableName> others;
    for (qint64 row = 0; row < views->rowCount(); ++row)
        others.append(nameIn(*views, row));
    Tables tables;
    for (qint64 row = 0; row < found->rowCount(); ++row) {
        const TableName table = nameIn(*found, row);
        if (others.contains(table))
            continue;
        tables.names.append(table);
        // num_rows is NULL until statistics are gathered. Text that is no number counts as 0.
        tables.estimatedRows += found->cell(row, 2).toText().toLongLong();
    }
    return tables;
}

DumpReading::Tables DumpReading::tables() const
{
    return isMySqlType(dialect()) ? mySqlTables()
        : isSqliteType(dialect()) ? sqliteTables()
        : isOracleType(dialect()) ? oracleTables()
                                  : postgresTables();
}

// The sequences of identity columns are no objects of their own, but they count too.
QStringList DumpReading::postgresCounters() const
{
    const QStringList names = firstColumn(
        *m_session.query(u"SELECT format('%I.%I', n.nspname, c.relname) FROM pg_catalog.pg_class c "
                         "JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace "
                         "WHERE c.relkind = 'S' AND "_s
                         + ownOfPostgres() + u" ORDER BY 1"_s));
    QStringList lines;
    constexpr qsizetype atOnce = 200;
    // The state of a sequence is read from the sequence itself, one SELECT for each. Joined by
    // 200, 450 sequences take three queries. Every row carries its name, since UNION ALL promises
    // no order.
    for (qsizetype first = 0; first < names.size(); first += atOnce) {
        QStringList looks;
        for (const QString &name : names.mid(first, atOnce)) {
            looks.append(u"SELECT %1, last_value, is_called FROM %2"_s.arg(
                textLiteral(dialect(), name), name));
        }
        const auto values = m_session.query(looks.join(" UNION ALL "_L1));
        for (qint64 row = 0; row < values->rowCount(); ++row) {
            // The flag tells whether the number was given out. With an increment of 1, a
            // last_value of 7 is followed by 8 if it is true and by 7 if it is false.
            lines.append(u"SELECT pg_catalog.setval(%1, %2, %3);"_s.arg(
                textLiteral(m_words.dialect, values->cell(row, 0).toText()),
                QString::number(values->cell(row, 1).integer),
                QLatin1String(values->cell(row, 2).integer ? "true" : "false")));
        }
    }
    return lines;
}

// What ANALYZE has counted: without it the next reader may take another way through the tables.
QStringList DumpReading::sqliteStatistics() const
{
    // The table exists only after an ANALYZE, and to read it before would be an error.
    const auto table
        = m_session.query(u"SELECT 1 FROM sqlite_master WHERE name = 'sqlite_stat1'"_s);
    if (table->rowCount() == 0)
        return {};
    QStringList lines{u"ANALYZE sqlite_master;"_s}; // makes the table
    // What the reader's own ANALYZE has counted goes first, or the INSERTs would add second rows
    // for the same table. quote() writes a NULL in idx as NULL, which is what a table without an
    // index has.
    lines += firstColumn(*m_session.query(
        u"SELECT DISTINCT 'DELETE FROM sqlite_stat1 WHERE tbl = ' || quote(tbl) || ';' "
        "FROM sqlite_stat1"_s));
    lines += firstColumn(*m_session.query(
        u"SELECT 'INSERT INTO sqlite_stat1 VALUES (' || quote(tbl) || ', ' || quote(idx) || ', ' "
        "|| quote(stat) || ');' FROM sqlite_stat1"_s));
    return lines;
}

QStringList DumpReading::sqliteCounters() const
{
    // SQLite makes this table with the first AUTOINCREMENT column.
    const auto table
        = m_session.query(u"SELECT 1 FROM sqlite_master WHERE name = 'sqlite_sequence'"_s);
    if (table->rowCount() == 0)
        return {};
    const auto counters = m_session.query(u"SELECT name, seq FROM sqlite_sequence"_s);
    // Filling an AUTOINCREMENT table leaves an entry here, and no unique key stops a second one.
    // So these lines belong behind the rows: if those end at 3 and seq was 9, the entry of 3 is
    // replaced and the next row gets 10. All DELETEs come before the INSERTs, so none can take
    // away a new entry.
    QStringList deletes;
    QStringList inserts;
    for (qint64 row = 0; row < counters->rowCount(); ++row) {
        const QString name = textLiteral(m_words.dialect, counters->cell(row, 0).toText());
        deletes.append(u"DELETE FROM sqlite_sequence WHERE name = %1;"_s.arg(name));
        inserts.append(u"INSERT INTO sqlite_sequence VALUES (%1, %2);"_s.arg(
            name, QString::number(counters->cell(row, 1).integer)));
    }
    return deletes + inserts;
}

// Nothing where the server does not tell whether the present value was given out.
std::optional<QStringList> DumpReading::sqlServerSequence(const SchemaObject &sequence) const
{
    constexpr int tellsUse = 14;
    // No value means unknown, and counterLines then notes the sequence as missing. An empty list
    // means that nothing needs to be said.
    if (m_session.state().serverVersion.section(QLatin1Char('.'), 0, 0).toInt() < tellsUse)
        return std::nullopt;
    // Both columns are sql_variant and must be cast before they can be added. A last value of 40
    // with an increment of 5 gives RESTART WITH 45.
    const QStringList next = firstColumn(*m_session.query(
        u"SELECT CAST(TRY_CAST(q.last_used_value AS decimal(38, 0)) + "
        "TRY_CAST(q.increment AS decimal(38, 0)) AS nvarchar(40)) "
        "FROM sys.sequences q JOIN sys.schemas s ON s.schema_id = q.schema_id "
        "WHERE q.last_used_value IS NOT NULL AND s.name = %1 AND q.name = %2"_s.arg(
            textLiteral(dialect(), sequence.schema), textLiteral(dialect(), sequence.name))));
    // A sequence that was never used has no row here, and its CREATE alone decides the first
    // number.
    if (next.isEmpty())
        return QStringList();
    return QStringList{
        u"ALTER SEQUENCE %1 RESTART WITH %2;"_s.arg(
            qualifyName(m_words.dialect, sequence.schema, sequence.name), next.first()),
        u"GO"_s};
}

QString DumpReading::mySqlSequence(const QString &name) const
{
    // This is the first number behind those in the server's cache, and the 0 tells SETVAL that it
    // is still unused. With 1 to 1000 cached the script goes on at 1001, even if few of them were
    // given out.
    const auto next = m_session.query(u"SELECT next_not_cached_value FROM "_s + name);
    return u"DO SETVAL(%1, %2, 0);"_s.arg(name, QString::number(next->cell(0, 0).integer));
}

QStringList DumpReading::counterLines(DdlText &ddl) const
{
    if (isWholePostgres(m_dump.row))
        return postgresCounters();
    if (isSqliteType(dialect()))
        return sqliteCounters() + sqliteStatistics();
    if (isOracleType(dialect())) // whose own text of a sequence begins with the next number
        return {};
    QStringList lines;
    for (const DdlStatement &statement : std::as_const(ddl.create)) {
        if (statement.object.kind != ObjectKind::Sequence)
            continue;
        const QString name = quoteIdentifier(m_words.dialect, statement.object.name);
        if (isMySqlType(dialect())) {
            lines.append(mySqlSequence(name));
            continue;
        }
        // Engines other than SQL Server that come this far have no query of their own, so their
        // sequences are noted as missing.
        const auto told
            = isSqlServerType(dialect()) ? sqlServerSequence(statement.object) : std::nullopt;
        if (told)
            lines.append(*told);
        else
            ddl.missing.append(u"the present value of sequence %1"_s.arg(name));
    }
    return lines;
}

// By whatever names the keys have there. One that the rows break does not keep the others off, and
// those that are off here stay so.
static QString foreignKeyBlock(const QString &schema, const QStringList &keptOff, bool on)
{
    const Dialect oracle{EngineId::Oracle};
    // Only the block that enables needs the exceptions, as a key that is to stay off may well be
    // switched off again.
    const QString others = keptOff.isEmpty() || !on
        ? QString()
        : u" AND constraint_name NOT IN (%1)"_s.arg(textLiterals(oracle, keptOff));
    // Each ALTER has its own handler, and the errors are raised together after the loop. They are
    // cut to 2000 bytes because RAISE_APPLICATION_ERROR takes no more than 2048. All four places
    // are filled by one arg, so a percent sign in a name is not taken for another place.
    return u"DECLARE\n"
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
           "/"_s.arg(textLiteral(oracle, schema), QLatin1String(on ? "DISABLED" : "ENABLED"),
                     others, QLatin1String(on ? "ENABLE" : "DISABLE"));
}

QStringList DumpReading::foreignKeyLines(const QStringList &schemas, bool on) const
{
    if (!isOracleType(dialect()))
        return {};
    QStringList lines;
    for (const QString &schema : schemas) {
        // Asked while dumping, because the server that runs the script could not tell these keys
        // from those that the first block has switched off.
        const QStringList keptOff = firstColumn(
            *m_session.query(u"SELECT constraint_name FROM all_constraints WHERE owner = %1 "
                             "AND constraint_type = 'R' AND status = 'DISABLED' "
                             "ORDER BY constraint_name"_s.arg(textLiteral(dialect(), schema))));
        lines.append(foreignKeyBlock(schema, keptOff, on));
    }
    return lines;
}

QStringList DumpReading::identityLines(const TableName &table, const QString &name,
                                       bool hasRows) const
{
    if (!isSqlServerType(dialect()))
        return {};
    const auto found = m_session.query(
        u"SELECT TRY_CAST(i.last_value AS bigint), "
        "TRY_CAST(i.increment_value AS bigint) FROM sys.identity_columns i "
        "JOIN sys.objects o ON o.object_id = i.object_id "
        "JOIN sys.schemas s ON s.schema_id = o.schema_id "
        "WHERE i.last_value IS NOT NULL AND s.name = %1 AND o.name = %2"_s.arg(
            textLiteral(dialect(), table.schema), textLiteral(dialect(), table.name)));
    // No row means that the column has not counted yet. The NULL comes from TRY_CAST, for a number
    // beyond bigint.
    if (found->rowCount() == 0 || found->cell(0, 0).isNull())
        return {};
    // After RESEED a table that never had a row uses the number itself, any other adds the
    // increment first. With a last value of 10 and an increment of 5, 10 is written for a table
    // with rows and 15 for one without, and both go on at 15.
    const qint64 number = found->cell(0, 0).integer + (hasRows ? 0 : found->cell(0, 1).integer);
    return {u"DBCC CHECKIDENT (%1, RESEED, %2);"_s.arg(textLiteral(m_words.dialect, name),
                                                       QString::number(number)),
            u"GO"_s};
}
