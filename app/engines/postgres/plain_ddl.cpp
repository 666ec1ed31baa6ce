/*
 * Builds CREATE statements for PostgreSQL's relatives out of catalogue queries, most of them with
 * the statement that drops the object beside them. readPlainDdl() makes one PlainDdlReading for
 * each call, whose read() fills m_text in an order that a script can run: schemas, enums,
 * sequences, tables, views, routines, with the foreign keys apart in afterRows. The tables of
 * CockroachDB come from its own SHOW CREATE TABLE, other tables are put together from the columns
 * that the catalogue tells. What such a text lacks, or what the server refuses while a whole
 * schema is read, is named in missing.
 */
#include "engines/postgres/plain_ddl.h"

#include "engines/catalogue_row.h"
#include "engines/postgres/postgres_catalog.h"
#include "engines/postgres/postgres_version.h"
#include "sql/names.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

// CASCADE at tables alone: at a type it would take columns of other tables.
QString dropStatement(const Dialect &dialect, const SchemaObject &object, const QString &signature)
{
    const QString name = qualifyName(dialect, object.schema, object.name);
    switch (object.kind) {
    case ObjectKind::Table:
        return u"DROP TABLE IF EXISTS %1 CASCADE;"_s.arg(name);
    case ObjectKind::View:
        return u"DROP VIEW IF EXISTS %1;"_s.arg(name);
    case ObjectKind::Sequence:
        return u"DROP SEQUENCE IF EXISTS %1;"_s.arg(name);
    case ObjectKind::Routine:
        // A name alone may fit several overloads, so the signature stands in its place. The word
        // after DROP comes from routineType, such as FUNCTION or PROCEDURE.
        return u"DROP %1 IF EXISTS %2;"_s.arg(object.routineType, signature);
    case ObjectKind::Other:
        break;
    }
    // Other kinds are dropped by the word in routineType: TYPE gives DROP TYPE IF EXISTS. For a
    // schema or an extension the answer is an empty text, which stands for no drop at all.
    const bool stays = object.routineType == "SCHEMA"_L1 || object.routineType == "EXTENSION"_L1;
    return stays ? QString() : u"DROP %1 IF EXISTS %2;"_s.arg(object.routineType, name);
}

// The text of CockroachDB without its foreign keys, which follow when all tables are there.
static QString stripForeignKeyLines(const QString &sql)
{
    // Both FOREIGN KEY and REFERENCES must stand in one line to match, since each line is tested
    // alone. Being static, the pattern is compiled once.
    static const QRegularExpression key(u"\\bFOREIGN\\s+KEY\\b.*\\bREFERENCES\\b"_s,
                                        QRegularExpression::CaseInsensitiveOption);
    QStringList lines;
    for (const QString &line : sql.split(QLatin1Char('\n'))) {
        if (!key.match(line).hasMatch())
            lines.append(line);
    }
    // Looks from the end for the line that closes the list of columns, because other clauses may
    // follow it. Without such a line, end becomes -1 and the loop below does nothing.
    qsizetype end = lines.size() - 1;
    while (end >= 0 && !lines[end].trimmed().startsWith(QLatin1Char(')')))
        --end;
    // When the last entry was a key, the one before it is left with a comma that the server would
    // refuse. Of the lines "a INT," and "FOREIGN KEY (a) REFERENCES u (a)" and ")" the second is
    // gone by now, and the comma after INT is cut here. The loop ends at the nearest line that is
    // not blank, as the commas further up still separate entries.
    for (qsizetype i = end - 1; i >= 0; --i) {
        if (lines[i].trimmed().isEmpty())
            continue;
        if (lines[i].trimmed().endsWith(QLatin1Char(',')))
            lines[i].truncate(lines[i].lastIndexOf(QLatin1Char(',')));
        break;
    }
    return lines.join(QLatin1Char('\n'));
}

// Good for one reading: read() moves m_text out, so each scope needs a new object. The session is
// held by reference and must outlive it.
class PlainDdlReading
{
public:
    PlainDdlReading(EngineSession &session, bool isCockroach)
        : m_session(session)
        , m_isCockroach(isCockroach)
        , m_dialect(session.state().dialect(EngineId::Postgres))
    { }

    // With an object in the scope, just that object and its own foreign keys are read, and an
    // error goes straight to the caller. Otherwise the scope is one schema or, when its name is
    // empty, all schemas that the catalogue lists.
    DdlText read(const DdlScope &scope)
    {
        if (scope.object) {
            add(*scope.object);
            addForeignKeys(scope.object->schema, scope.object->name);
            // A plain return would copy m_text, as it is a member and not a local variable.
            return std::move(m_text);
        }
        const QStringList schemas = scope.schema.isEmpty() ? m_catalog->schemas(m_session, {})
                                                           : QStringList(scope.schema);
        for (const QString &schema : schemas) {
            // The name of the schema stands in the name field, and the schema field stays empty.
            // The entry carries no drop.
            m_text.create.append(
                {{ObjectKind::Other, {}, schema, u"SCHEMA"_s},
                 u"CREATE SCHEMA IF NOT EXISTS %1;"_s.arg(quoteIdentifier(m_dialect, schema))});
        }
        for (const QString &schema : schemas)
            addEnums(schema);
        // Sequences come before the tables, whose defaults may call nextval() on them, and views
        // after the tables that they read. Routines come last, when the relations that they name
        // are there.
        for (const ObjectKind kind :
             {ObjectKind::Sequence, ObjectKind::Table, ObjectKind::View, ObjectKind::Routine}) {
            QList<SchemaObject> objects = m_catalog->objects(m_session, schemas, {kind});
            if (kind == ObjectKind::View)
                sortByAge(objects);
            for (const SchemaObject &object : std::as_const(objects)) {
                // An object that the server refuses costs only its own text: it is listed in
                // missing with the server's message, and the loop goes on. Any other kind of error
                // ends the whole reading.
                try {
                    add(object);
                } catch (const EngineError &error) {
                    if (error.kind != EngineError::Server)
                        throw;
                    m_text.missing.append(titleOf(object) + u": "_s + error.message);
                }
            }
        }
        // The keys wait until all tables are read: two tables may refer to each other, and then no
        // order of creation would do with the keys inside. The empty name asks for every table of
        // the schema.
        for (const QString &schema : schemas)
            addForeignKeys(schema, {});
        return std::move(m_text);
    }

private:
    // The text is read before the entry is appended, so a query that throws leaves no half-filled
    // entry in m_text.create.
    void add(const SchemaObject &object)
    {
        const QString name = qualifyName(m_dialect, object.schema, object.name);
        // Functions are replaced by their own text.
        const QString drop
            = object.kind == ObjectKind::Routine ? QString() : dropStatement(m_dialect, object, {});
        switch (object.kind) {
        case ObjectKind::Sequence:
            m_text.create.append({object, sequence(object, name), drop});
            break;
        case ObjectKind::View:
            m_text.create.append({object, u"CREATE VIEW %1 AS\n"_s.arg(name) + view(object), drop});
            break;
        case ObjectKind::Routine:
            m_text.create.append({object, routine(object)});
            break;
        case ObjectKind::Table:
        case ObjectKind::Other:
            m_text.create.append(
                {object, m_isCockroach ? shownTable(name) : table(object, name), drop});
            break;
        }
    }

    // A view comes behind those that it reads, as it was made.
    void sortByAge(QList<SchemaObject> &views)
    {
        // Fewer than two views need no order, which saves the query.
        if (views.size() < 2)
            return;
        // The row number serves as the age: sorted by oid, a view made earlier has a lower one.
        // The views of all schemas are ranked together, because a view may read one in another
        // schema.
        const auto rows = m_session.query(u"SELECT n.nspname, c.relname FROM pg_class c "
                                          "JOIN pg_namespace n ON n.oid = c.relnamespace "
                                          "WHERE c.relkind = 'v' ORDER BY c.oid"_s);
        QHash<std::pair<QString, QString>, qint64> ages;
        for (qint64 row = 0; row < rows->rowCount(); ++row)
            ages.insert({rows->cell(row, 0).toText(), rows->cell(row, 1).toText()}, row);
        // A view that the hash does not know counts as 0 and goes to the front. The stable sort
        // leaves views of equal age in the order of the catalogue.
        std::stable_sort(
            views.begin(), views.end(),
            [&ages](const SchemaObject &one, const SchemaObject &other) {
                return ages.value({one.schema, one.name}) < ages.value({other.schema, other.name});
            });
    }

    // Tables cannot do without their types.
    void addEnums(const QString &schema)
    {
        if (catalogueVersion(m_session) < 900) // Redshift has none
            return;
        // The labels have to keep the order of enumsortorder, since the values of an enum compare
        // in the order in which they are declared.
        const auto rows = m_session.query(
            u"SELECT t.typname, e.enumlabel FROM pg_type t "
            "JOIN pg_namespace n ON n.oid = t.typnamespace "
            "JOIN pg_enum e ON e.enumtypid = t.oid WHERE n.nspname = %1 "
            "ORDER BY t.typname, e.enumsortorder"_s.arg(textLiteral(m_dialect, schema)));
        QStringList labels;
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const QString name = rows->cell(row, 0).toText();
            labels.append(textLiteral(m_dialect, rows->cell(row, 1).toText()));
            // The rows of one type stand together, so it is complete when the next row has another
            // name or there is no next row. The rows mood/sad, mood/happy, size/small make mood
            // with 'sad', 'happy' at the second row and size with 'small' at the third.
            // std::exchange() empties the labels for the type that follows.
            if (row + 1 < rows->rowCount() && rows->cell(row + 1, 0).toText() == name)
                continue;
            const SchemaObject type{ObjectKind::Other, schema, name, u"TYPE"_s};
            m_text.create.append(
                {type,
                 u"CREATE TYPE %1 AS ENUM (%2);"_s.arg(qualifyName(m_dialect, schema, name),
                                                       std::exchange(labels, {}).join(", "_L1)),
                 dropStatement(m_dialect, type, {})});
        }
    }

    // Puts schema and name into %1 and %2 with a single arg(), so that a percent sign in a name is
    // not taken for another place. No row and NULL both count as not found: an aggregate such as
    // string_agg() over nothing still gives one row, with NULL in it.
    QString cellOf(const SchemaObject &object, const QString &statement)
    {
        const auto rows = m_session.query(statement.arg(textLiteral(m_dialect, object.schema),
                                                        textLiteral(m_dialect, object.name)));
        if (rows->rowCount() == 0 || rows->cell(0, 0).isNull())
            throwNotFound(object);
        return rows->cell(0, 0).toText();
    }

    QString sequence(const SchemaObject &object, const QString &name)
    {
        // Each option brings its own leading blank, which is why %2 follows the name directly
        // below: START WITH 1 INCREMENT BY 1 MINVALUE 1 MAXVALUE 100, and CYCLE only if the
        // sequence starts over.
        const QString options
            = cellOf(object,
                     u"SELECT ' START WITH ' || start_value || ' INCREMENT BY ' || increment "
                     "|| ' MINVALUE ' || minimum_value || ' MAXVALUE ' || maximum_value "
                     "|| CASE cycle_option WHEN 'YES' THEN ' CYCLE' ELSE '' END "
                     "FROM information_schema.sequences "
                     "WHERE sequence_schema = %1 AND sequence_name = %2"_s);
        return u"CREATE SEQUENCE %1%2;"_s.arg(name, options);
    }

    QString view(const SchemaObject &object)
    {
        return closed(cellOf(object,
                             u"SELECT view_definition FROM information_schema.views "
                             "WHERE table_schema = %1 AND table_name = %2"_s));
    }

    QString routine(const SchemaObject &object)
    {
        if (catalogueVersion(m_session) < 900)
            return routineOfRedshift(object);
        // All overloads come as one text. The separator ends each definition but the last, whose
        // end is left to closed(). Aggregates are kept out because pg_get_functiondef() raises an
        // error for them.
        const QString statement
            = forServer(m_session,
                        u"SELECT string_agg(pg_get_functiondef(p.oid), E';\\n') "
                        "FROM pg_proc p JOIN pg_namespace n ON n.oid = p.pronamespace "
                        "WHERE n.nspname = %1 AND p.proname = %2 AND p.prokind <> 'a'"_s);
        return closed(cellOf(object, statement));
    }

    // It has no function that writes such a text.
    QString routineOfRedshift(const SchemaObject &object)
    {
        QStringList texts;
        // SHOW PROCEDURE takes one signature, so each overload is asked for by itself. Functions
        // are composed from pg_proc instead, which has a row for each overload.
        if (object.routineType == "PROCEDURE"_L1) {
            for (const QString &signature : m_catalog->overloads(m_session, object)) {
                const auto shown = m_session.query(u"SHOW PROCEDURE "_s + signature);
                texts.append(closed(shown->cell(0, 0).toText()));
            }
        } else {
            const auto rows = m_session.query(
                u"SELECT oidvectortypes(p.proargtypes), array_to_string(p.proargnames, ','), "
                "format_type(p.prorettype, NULL), CASE p.provolatile WHEN 'i' THEN 'IMMUTABLE' "
                "WHEN 's' THEN 'STABLE' ELSE 'VOLATILE' END, l.lanname, p.prosrc "
                "FROM pg_proc p JOIN pg_namespace n ON n.oid = p.pronamespace "
                "JOIN pg_language l ON l.oid = p.prolang "
                "WHERE n.nspname = %1 AND p.proname = %2"_s.arg(
                    textLiteral(m_dialect, object.schema), textLiteral(m_dialect, object.name)));
            for (qint64 row = 0; row < rows->rowCount(); ++row)
                texts.append(functionText(object, {*rows, row}));
        }
        if (texts.isEmpty())
            throwNotFound(object);
        return texts.join(QLatin1Char('\n'));
    }

    QString functionText(const SchemaObject &object, const CatalogueRow &row) const
    {
        // In the order of the SELECT in routineOfRedshift(), so the two must change together.
        enum { Types, Names, Result, Volatility, Language, Source };
        const QStringList types = row.text(Types).split(", "_L1, Qt::SkipEmptyParts);
        const QStringList names = row.text(Names).split(QLatin1Char(','), Qt::SkipEmptyParts);
        QStringList arguments;
        // The types lead the loop, as an argument need not have a name: names.value() gives an
        // empty text past the end of its list, and the type then stands alone. The types "integer,
        // text" with the names "a,b" give a integer, b text.
        for (qsizetype i = 0; i < types.size(); ++i) {
            const QString name = names.value(i);
            arguments.append(name.isEmpty()
                                 ? types[i]
                                 : quoteIdentifier(m_dialect, name) + QLatin1Char(' ') + types[i]);
        }
        // The source is joined with + because arg() would replace a %1 that stands in it. Between
        // dollar quotes it keeps its own quotes as they are.
        return u"CREATE OR REPLACE FUNCTION %1(%2) RETURNS %3 %4 AS $korvel$"_s.arg(
                   qualifyName(m_dialect, object.schema, object.name), arguments.join(", "_L1),
                   row.text(Result), row.text(Volatility))
            + row.text(Source) + u"$korvel$ LANGUAGE %1;"_s.arg(row.text(Language));
    }

    QString shownTable(const QString &name)
    {
        const auto rows = m_session.query(u"SHOW CREATE TABLE "_s + name);
        // The text is looked up by the name of its column. A negative index is raised to 0, the
        // first column.
        const int column = std::max(0, rows->column(u"create_statement"));
        return closed(stripForeignKeyLines(rows->cell(0, column).toText()));
    }

    QString table(const SchemaObject &object, const QString &name)
    {
        // One table is asked for, so the answer holds one list. An empty list is taken for a table
        // that is not there.
        const auto columns = m_catalog->columns(m_session, {{object.schema, object.name}}).first();
        if (columns.isEmpty())
            throwNotFound(object);
        QStringList lines;
        QStringList key;
        for (const ColumnSummary &column : columns) {
            const QString quoted = quoteIdentifier(m_dialect, column.name);
            if (column.isPrimaryKey)
                key.append(quoted);
            lines.append(u"  "_s + quoted + QLatin1Char(' ') + column.fullType
                         + (column.defaultValue ? u" DEFAULT "_s + *column.defaultValue : QString())
                         + (column.isNullable ? QString() : u" NOT NULL"_s));
        }
        if (!key.isEmpty())
            lines.append(u"  PRIMARY KEY (%1)"_s.arg(key.join(", "_L1)));
        // The note is added for each table that is built this way, whether or not the table has
        // such parts: the columns alone cannot tell.
        m_text.missing.append(titleOf(object)
                              + u": identity and computed columns, UNIQUE, CHECK, "
                                "indexes, triggers, comments"_s);
        return u"CREATE TABLE %1 (\n"_s.arg(name) + lines.join(",\n"_L1) + u"\n);"_s;
    }

    // What a foreign key does with the rows that refer to a changed one, by table and name.
    QHash<std::pair<QString, QString>, QString> keyActions(const QString &schema)
    {
        // Writes the CASE that turns a letter of pg_constraint into a clause. With 'c' in
        // confdeltype and 'a' in confupdtype the two joined give ' ON DELETE CASCADE'. For 'a' the
        // ELSE leaves the clause out, because NO ACTION is what a key does without one.
        const auto action = [](const char *event, const char *column) {
            return u"CASE %2 WHEN 'r' THEN ' ON %1 RESTRICT' WHEN 'c' THEN ' ON %1 "
                   "CASCADE' WHEN 'n' THEN ' ON %1 SET NULL' WHEN 'd' THEN ' ON %1 "
                   "SET DEFAULT' ELSE '' END"_s.arg(QLatin1String(event), QLatin1String(column));
        };
        const auto rows = m_session.query(
            u"SELECT c.relname, k.conname, %1 || %2 FROM pg_constraint k "
            "JOIN pg_class c ON c.oid = k.conrelid "
            "JOIN pg_namespace n ON n.oid = c.relnamespace "
            "WHERE k.contype = 'f' AND n.nspname = %3"_s.arg(action("DELETE", "k.confdeltype"),
                                                             action("UPDATE", "k.confupdtype"),
                                                             textLiteral(m_dialect, schema)));
        // Both table and name make the key, since two tables of a schema may have constraints of
        // the same name.
        QHash<std::pair<QString, QString>, QString> actions;
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            actions.insert({rows->cell(row, 0).toText(), rows->cell(row, 1).toText()},
                           rows->cell(row, 2).toText());
        }
        return actions;
    }

    // Of one table, or of all in the schema.
    void addForeignKeys(const QString &schema, const QString &table)
    {
        const QList<ForeignKeyColumn> columns = m_catalog->foreignKeys(m_session, {schema});
        if (columns.isEmpty())
            return;
        const auto actions = keyActions(schema);
        // Relies on the rows of one key standing together. The inner loop carries i past all of
        // them, so the continue below moves on to the next key. A key from (a, b) to (x, y) comes
        // as two rows and leaves as one statement.
        for (qsizetype i = 0; i < columns.size();) {
            const ForeignKeyColumn &key = columns[i];
            QStringList from;
            QStringList to;
            for (; i < columns.size() && columns[i].fromTable == key.fromTable
                 && columns[i].constraint == key.constraint;
                 ++i) {
                from.append(quoteIdentifier(m_dialect, columns[i].fromColumn));
                to.append(quoteIdentifier(m_dialect, columns[i].toColumn));
            }
            if (!table.isEmpty() && key.fromTable != table)
                continue;
            // The action brings its own leading blank, so %6 follows the bracket directly. A key
            // that actions does not hold gets no clause.
            const QString sql
                = u"ALTER TABLE %1 ADD CONSTRAINT %2 FOREIGN KEY (%3) REFERENCES %4 (%5)%6;"_s.arg(
                    qualifyName(m_dialect, schema, key.fromTable),
                    quoteIdentifier(m_dialect, key.constraint), from.join(", "_L1),
                    qualifyName(m_dialect, key.toSchema, key.toTable), to.join(", "_L1),
                    actions.value({key.fromTable, key.constraint}));
            m_text.afterRows.append({{.schema = schema, .name = key.fromTable}, sql});
        }
    }

    EngineSession &m_session;
    const bool m_isCockroach;
    const Dialect m_dialect;
    const std::shared_ptr<const EngineCatalog> m_catalog = postgresCatalog();
    DdlText m_text;
};

DdlText readPlainDdl(EngineSession &session, const DdlScope &scope, bool isCockroach)
{
    return PlainDdlReading(session, isCockroach).read(scope);
}
