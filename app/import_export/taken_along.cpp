/*
 * Lists the objects that depend on a table, or on a whole schema if the table's name is empty, and
 * lie outside of it. For PostgreSQL these are heirs, views and foreign keys, found step by step
 * through views on views; for Oracle, foreign keys alone. Both queries return schema, name and a
 * text to read, in this order, which takenAlongWith puts into TakenAlong and textOf joins into one
 * line.
 */
#include "import_export/taken_along.h"

#include "import_export/script_words.h"
#include "sql/literals.h"

using namespace Qt::StringLiterals;

// Views need tables and other views; tables may inherit. %1: the schema, %2: the table
static const char postgresQuery[] = R"(
WITH RECURSIVE gone(oid) AS (
    SELECT c.oid FROM pg_catalog.pg_class c
    JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace
    WHERE n.nspname = %1 AND %2 AND c.relkind IN ('r', 'p', 'f', 'v', 'm')
    UNION
    SELECT x.other FROM gone CROSS JOIN LATERAL (
        SELECT i.inhrelid AS other FROM pg_catalog.pg_inherits i WHERE i.inhparent = gone.oid
        UNION ALL
        SELECT r.ev_class FROM pg_catalog.pg_depend d
        JOIN pg_catalog.pg_rewrite r ON r.oid = d.objid
        WHERE d.classid = 'pg_catalog.pg_rewrite'::pg_catalog.regclass
        AND d.refclassid = 'pg_catalog.pg_class'::pg_catalog.regclass
        AND d.refobjid = gone.oid) x)
SELECT n.nspname, c.relname,
    CASE WHEN c.relkind IN ('r', 'p', 'f') THEN 'table ' ELSE 'view ' END
    || pg_catalog.format('%I.%I', n.nspname, c.relname)
FROM gone JOIN pg_catalog.pg_class c USING (oid)
JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace WHERE NOT (n.nspname = %1 AND %2)
UNION
SELECT n.nspname, c.relname,
    pg_catalog.format('foreign key %I of %I.%I', k.conname, n.nspname, c.relname)
FROM gone JOIN pg_catalog.pg_constraint k ON k.confrelid = gone.oid AND k.contype = 'f'
JOIN pg_catalog.pg_class c ON c.oid = k.conrelid
JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace WHERE NOT (n.nspname = %1 AND %2)
ORDER BY 1, 2, 3)";

// c is the foreign key and p the key that it points to. %1 is the schema, %2 the condition on p's
// table and %3 the same on c's, so that a key from the table to itself is left out.
static const char oracleQuery[] = R"(
SELECT c.owner, c.table_name,
    'foreign key ' || c.constraint_name || ' of ' || c.owner || '.' || c.table_name
FROM all_constraints c JOIN all_constraints p
ON p.owner = c.r_owner AND p.constraint_name = c.r_constraint_name
WHERE c.constraint_type = 'R' AND p.owner = %1 AND %2
AND NOT (c.owner = %1 AND %3) ORDER BY 1, 2, 3)";

QList<TakenAlong> takenAlongWith(EngineSession &session, const EngineRow &row,
                                 const TableName &table)
{
    const bool isOracle = isOracleType(row.dialect());
    if (!isOracle && !isWholePostgres(row))
        return {};
    const Dialect dialect = session.state().dialect(row.dialect().engine);
    // Without a name the condition holds for all tables, and the queries leave out the whole
    // schema. With one, they leave out that table alone, and list others of the same schema.
    const auto isNamed = [&](const char *column) {
        return table.name.isEmpty()
            ? u"1 = 1"_s
            : QLatin1String(column) + u" = "_s + textLiteral(dialect, table.name);
    };
    const QString schema = textLiteral(dialect, table.schema);
    const auto found = session.query(
        isOracle ? QString::fromLatin1(oracleQuery)
                       .arg(schema, isNamed("p.table_name"), isNamed("c.table_name"))
                 : QString::fromLatin1(postgresQuery).arg(schema, isNamed("c.relname")));
    QList<TakenAlong> objects;
    for (qint64 i = 0; i < found->rowCount(); ++i) {
        objects.append(
            {{found->cell(i, 0).toText(), found->cell(i, 1).toText()}, found->cell(i, 2).toText()});
    }
    return objects;
}

QString textOf(const QList<TakenAlong> &objects)
{
    QStringList texts;
    for (const TakenAlong &object : objects)
        texts.append(object.text);
    return texts.join(", "_L1);
}
