/*
 * Answers questions about databases, schemas, relations, columns, keys, routines and dependencies
 * by querying the server's catalogue. PostgresCatalog keeps no state: each method takes the
 * session, writes the names in as literals of its dialect, and turns the rows into the program's
 * types. Many of them go through readEitherWay(), which tries a full statement on pg_catalog and
 * falls back on a plainer one. The enums that name the columns of an answer follow the order of
 * the SELECT lists, so a statement and its enum must change together, and the grouping of key
 * columns in addKeys() depends on the order of the rows.
 */
#include "engines/postgres/postgres_catalog.h"

#include "engines/catalogue_row.h"
#include "engines/engine_ddl.h"
#include "engines/postgres/postgres_version.h"
#include "sql/names.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

// The first version whose catalogue can tell all that the statements below ask for.
static constexpr int oldestWhole = 905;

// The statements read pg_catalog, which answers up to a thousand times faster than the standard's
// information_schema, knows types as statements write them, and hides no key from a role that may
// only read. What a role has no right to is left out all the same, as the standard has it.
//
// Redshift and its like lack some of the functions. Where the server refuses a statement, the
// plainer one in its place still works.
template <typename Read, typename ReadPlainly>
static auto readEitherWay(EngineSession &session, Read read, ReadPlainly readPlainly)
{
    // An older server gets the plain statement at once, without a first attempt that it would
    // refuse.
    if (catalogueVersion(session) < oldestWhole)
        return readPlainly();
    // A refusal would fail the transaction, and the plainer statement with it.
    const bool isInside = session.state().transaction == TransactionState::Open;
    // Outside a transaction there is nothing to protect, and the server would refuse the savepoint
    // itself.
    if (isInside)
        session.execute(u"SAVEPOINT korvel_look"_s);
    // read() has to send its query before it returns, as only what happens inside this block is
    // covered by the savepoint and the catch.
    try {
        auto found = read();
        if (isInside)
            session.execute(u"RELEASE SAVEPOINT korvel_look"_s);
        return found;
    } catch (const EngineError &error) {
        // Only a refusal by the server leads to the plainer statement. An error of another kind
        // goes to the caller unchanged.
        if (error.kind != EngineError::Server)
            throw;
    }
    // Must come before readPlainly(): after the refusal the transaction accepts no other query
    // until it is rolled back to the savepoint.
    if (isInside)
        session.execute(u"ROLLBACK TO SAVEPOINT korvel_look"_s);
    return readPlainly();
}

// Made anew from the present state of the session at each call, so a change in how backslashes are
// read reaches the next literal.
static Dialect dialectOf(const EngineSession &session)
{
    return {EngineId::Postgres, session.state().backslashEscapes};
}

// The first column is cast to ObjectKind as it is. The statements below write 0 for a table, 1 for
// a view and 2 for a sequence, and these must stay the values of the enum.
static QList<SchemaObject> objectsIn(const ResultTable &table)
{
    QList<SchemaObject> objects;
    objects.reserve(table.rowCount());
    for (qint64 row = 0; row < table.rowCount(); ++row) {
        objects.append({.kind = ObjectKind(table.cell(row, 0).integer),
                        .schema = table.cell(row, 1).toText(),
                        .name = table.cell(row, 2).toText()});
    }
    return objects;
}

// The rights are looked at last and only for what stands in these schemas: with a join in place of
// the array the server asks for them for every table of the database.
static QString relationsStatement(const QString &schemas, const QList<ObjectKind> &kinds)
{
    // At least one of the three kinds has to be asked for, since an empty IN () is not valid SQL.
    // Partitioned tables, 'p', count as tables.
    QStringList letters;
    if (kinds.contains(ObjectKind::Table))
        letters << u"'r', 'p'"_s;
    if (kinds.contains(ObjectKind::View))
        letters << u"'v'"_s;
    if (kinds.contains(ObjectKind::Sequence))
        letters << u"'S'"_s;
    // A relation shows if the role owns it or has any of the listed rights on it or on one of its
    // columns. Left out are sequences with an internal dependency, 'i', which belong to an
    // identity column. The sequence of a serial column depends on it in another way and stays in
    // the list.
    return uR"(
        SELECT CASE c.relkind WHEN 'v' THEN 1 WHEN 'S' THEN 2 ELSE 0 END,
            (SELECT nspname FROM pg_catalog.pg_namespace WHERE oid = c.relnamespace), c.relname
        FROM pg_catalog.pg_class c
        WHERE c.relnamespace = ANY (ARRAY(
                SELECT oid FROM pg_catalog.pg_namespace WHERE nspname IN (%1)))
            AND c.relkind IN (%2)
            AND (pg_has_role(c.relowner, 'USAGE') OR CASE c.relkind
                WHEN 'S' THEN has_sequence_privilege(c.oid, 'SELECT, UPDATE, USAGE')
                ELSE has_table_privilege(c.oid,
                        'SELECT, INSERT, UPDATE, DELETE, TRUNCATE, REFERENCES, TRIGGER')
                    OR has_any_column_privilege(c.oid, 'SELECT, INSERT, UPDATE, REFERENCES') END)
            AND NOT (c.relkind = 'S' AND EXISTS (
                SELECT FROM pg_catalog.pg_depend
                WHERE classid = 'pg_catalog.pg_class'::regclass AND objid = c.oid
                    AND deptype = 'i'))
        ORDER BY c.relname)"_s.arg(schemas, letters.join(", "_L1));
}

// Writes the statement for one kind at a time, because information_schema keeps sequences in a
// view of their own. The columns come in the same order as in relationsStatement(), so objectsIn()
// reads both.
static QString plainRelationsStatement(const QString &schemas, ObjectKind kind)
{
    if (kind == ObjectKind::Sequence) {
        return u"SELECT 2, sequence_schema, sequence_name "
               "FROM information_schema.sequences WHERE sequence_schema IN (%1) "
               "ORDER BY sequence_name"_s.arg(schemas);
    }
    const bool isView = kind == ObjectKind::View;
    return u"SELECT %2, table_schema, table_name FROM information_schema.tables "
           "WHERE table_schema IN (%1) AND table_type = '%3' ORDER BY table_name"_s.arg(
               schemas, isView ? u"1"_s : u"0"_s, isView ? u"VIEW"_s : u"BASE TABLE"_s);
}

// A missing type is read as FUNCTION. Upper case matters later: overloads() compares the word with
// 'PROCEDURE', and it goes into DROP statements as it stands.
static QList<SchemaObject> routinesIn(const ResultTable &table)
{
    QList<SchemaObject> routines;
    for (qint64 row = 0; row < table.rowCount(); ++row) {
        const CellView type = table.cell(row, 2);
        routines.append({.kind = ObjectKind::Routine,
                         .schema = table.cell(row, 0).toText(),
                         .name = table.cell(row, 1).toText(),
                         .routineType = type.isNull() ? u"FUNCTION"_s : type.toText().toUpper()});
    }
    return routines;
}

// Shortens the server's spelling of a type for display in dataType, while fullType keeps the long
// one. character varying(20) becomes varchar(20), character(3) becomes char(3), and numeric(10,2)
// gets a blank after its comma. A type that fits none of the patterns comes back unchanged.
static QString shortType(QString type)
{
    // The lookahead lets only a length, the brackets of an array or the end follow, so a longer
    // name that merely begins this way is left alone.
    static const QRegularExpression longForm(u"^character( varying)?(?=[(\\[]|$)"_s);
    static const QRegularExpression moment(
        u"^(time|timestamp)\\((\\d)\\) (with|without) time zone"_s);
    static const QRegularExpression decimal(u"^numeric\\((\\d+),(-?\\d+)\\)"_s);
    if (const auto match = longForm.match(type); match.hasMatch()) {
        return type.replace(0, match.capturedLength(),
                            match.hasCaptured(1) ? u"varchar"_s : u"char"_s);
    }
    if (const auto match = moment.match(type); match.hasMatch()) {
        // Six digits are the default precision and are dropped, but then the zone is written out:
        // timestamp(6) without time zone becomes timestamp without time zone. With other digits
        // "without" goes unsaid, so timestamp(3) without time zone becomes timestamp(3), and only
        // "with time zone" is kept.
        const QString digits
            = match.captured(2) == "6"_L1 ? QString() : u"(%1)"_s.arg(match.captured(2));
        const QString zone = digits.isEmpty() || match.captured(3) == "with"_L1
            ? u" %1 time zone"_s.arg(match.captured(3))
            : QString();
        return type.replace(0, match.capturedLength(), match.captured(1) + digits + zone);
    }
    return type.replace(decimal, u"numeric(\\1, \\2)"_s);
}

// Knows a counting column by the start of its default: nextval( of a sequence, unique_rowid() of
// CockroachDB, or "identity"( of Redshift. An empty default matches none of them.
static bool countsByItself(const QString &defaultValue)
{
    return defaultValue.startsWith("nextval("_L1) || defaultValue.startsWith("unique_rowid()"_L1)
        || defaultValue.startsWith("\"identity\"("_L1);
}

namespace {
// Of the answers in columnsOf() and plainColumnsOf().
struct Summary
{
    // Both SELECT lists have these columns in this order, which lets columnIn() read either
    // answer.
    enum {
        Place, // of the table among those that were asked for
        Name,
        Type,
        IsPrimaryKey,
        IsForeignKey,
        IsNullable,
        Default,
        IsIdentity,
        IsGenerated
    };
};
} // namespace

static ColumnSummary columnIn(const CatalogueRow &row)
{
    ColumnSummary column;
    column.name = row.text(Summary::Name);
    column.fullType = row.text(Summary::Type);
    column.dataType = shortType(column.fullType);
    column.isPrimaryKey = row.is(Summary::IsPrimaryKey);
    column.isForeignKey = row.is(Summary::IsForeignKey);
    column.isNullable = row.is(Summary::IsNullable);
    // The default stays unset on NULL, so that a column without one differs from a column whose
    // default is an empty text.
    if (!row.isNull(Summary::Default))
        column.defaultValue = row.text(Summary::Default);
    // The plain statement always says false for identity, so there the default alone can tell.
    column.isAutomatic
        = row.is(Summary::IsIdentity) || countsByItself(column.defaultValue.value_or(QString()));
    column.isGenerated = row.is(Summary::IsGenerated);
    return column;
}

// Reads all tables with one query. Each gets its number in the list as place, and the rows are
// sorted into the lists by it. The result has as many lists as there were tables, in the same
// order: if the second of three is not found, the list at 1 stays empty and the third still stands
// at 2.
static QList<QList<ColumnSummary>> columnsOf(EngineSession &session, const QList<TableName> &tables)
{
    const Dialect dialect = dialectOf(session);
    QStringList wanted;
    for (const TableName &table : tables) {
        // The number is put in first and the two literals then by one arg(), so a %3 inside the
        // schema's name is not replaced. The casts give the literals the type of the catalogue's
        // name columns.
        wanted.append(
            u"(%1, %2::name, %3::name)"_s.arg(wanted.size())
                .arg(textLiteral(dialect, table.schema), textLiteral(dialect, table.name)));
    }
    // A column counts as nullable only if neither it nor the domain it is declared with forbids
    // NULL. The expression of a generated column is not reported as a default, although the server
    // keeps both in pg_attrdef.
    const QString statement = forServer(session, uR"(
        SELECT wanted.place, a.attname, pg_catalog.format_type(a.atttypid, a.atttypmod),
            EXISTS (SELECT FROM pg_catalog.pg_constraint
                WHERE conrelid = c.oid AND contype = 'p' AND a.attnum = ANY (conkey)),
            EXISTS (SELECT FROM pg_catalog.pg_constraint
                WHERE conrelid = c.oid AND contype = 'f' AND a.attnum = ANY (conkey)),
            NOT (a.attnotnull OR t.typnotnull),
            CASE WHEN a.attgenerated = '' THEN pg_catalog.pg_get_expr(d.adbin, d.adrelid) END,
            a.attidentity <> '', a.attgenerated <> ''
        FROM (VALUES %1) wanted(place, schema_name, table_name)
        JOIN pg_catalog.pg_namespace n ON n.nspname = wanted.schema_name
        JOIN pg_catalog.pg_class c ON c.relname = wanted.table_name AND c.relnamespace = n.oid
            AND c.relkind IN ('r', 'p', 'v', 'm', 'f')
        JOIN pg_catalog.pg_attribute a ON a.attrelid = c.oid AND a.attnum > 0
            AND NOT a.attisdropped
        JOIN pg_catalog.pg_type t ON t.oid = a.atttypid
        LEFT JOIN pg_catalog.pg_attrdef d ON d.adrelid = c.oid AND d.adnum = a.attnum
        WHERE pg_has_role(c.relowner, 'USAGE')
            OR has_column_privilege(c.oid, a.attnum, 'SELECT, INSERT, UPDATE, REFERENCES')
        ORDER BY wanted.place, a.attnum)"_s);
    // The names are filled in after forServer(), which therefore works on the statement alone and
    // never on a name.
    const auto rows = session.query(statement.arg(wanted.join(", "_L1)));
    QList<QList<ColumnSummary>> lists(tables.size());
    for (qint64 number = 0; number < rows->rowCount(); ++number) {
        const CatalogueRow row(*rows, number);
        lists[row.number(Summary::Place)].append(columnIn(row));
    }
    return lists;
}

// Reads a single table, so the place is always 0. The CASE puts length or precision back into the
// type, which information_schema keeps in separate columns: numeric with precision 10 and scale 2
// becomes numeric(10,2), the form that shortType() expects. Identity and generated are constants
// here, as this statement does not ask for them.
static QList<ColumnSummary> plainColumnsOf(EngineSession &session, const TableName &table)
{
    const Dialect dialect = dialectOf(session);
    const auto rows = session.query(uR"(
        SELECT 0, c.column_name,
            CASE WHEN c.character_maximum_length IS NOT NULL
                THEN c.data_type || '(' || c.character_maximum_length || ')'
                WHEN c.data_type = 'numeric' AND c.numeric_precision IS NOT NULL
                THEN 'numeric(' || c.numeric_precision || ',' || coalesce(c.numeric_scale, 0) || ')'
                ELSE c.data_type END,
            (SELECT 1 FROM information_schema.table_constraints tc
                JOIN information_schema.key_column_usage kcu
                    ON tc.constraint_name = kcu.constraint_name
                        AND tc.table_schema = kcu.table_schema AND tc.table_name = kcu.table_name
                WHERE tc.constraint_type = 'PRIMARY KEY' AND tc.table_schema = c.table_schema
                    AND tc.table_name = c.table_name AND kcu.column_name = c.column_name
                LIMIT 1) IS NOT NULL,
            (SELECT 1 FROM information_schema.table_constraints tc
                JOIN information_schema.key_column_usage kcu
                    ON tc.constraint_name = kcu.constraint_name
                        AND tc.table_schema = kcu.table_schema AND tc.table_name = kcu.table_name
                WHERE tc.constraint_type = 'FOREIGN KEY' AND tc.table_schema = c.table_schema
                    AND tc.table_name = c.table_name AND kcu.column_name = c.column_name
                LIMIT 1) IS NOT NULL,
            c.is_nullable <> 'NO', c.column_default, false, false
        FROM information_schema.columns c
        WHERE c.table_schema = %1 AND c.table_name = %2
        ORDER BY c.ordinal_position)"_s.arg(textLiteral(dialect, table.schema),
                                            textLiteral(dialect, table.name)));
    QList<ColumnSummary> columns;
    for (qint64 row = 0; row < rows->rowCount(); ++row)
        columns.append(columnIn({*rows, row}));
    return columns;
}

// Old servers lack some columns of their catalogue, which to_jsonb() reads as NULL.
static const char columnDefinitions[] = R"(
    SELECT a.attname, format_type(a.atttypid, a.atttypmod), NOT a.attnotnull,
        pg_get_expr(d.adbin, d.adrelid), coalesce(to_jsonb(a) ->> 'attgenerated', '') <> '',
        CASE to_jsonb(a) ->> 'attidentity' WHEN 'a' THEN 'ALWAYS' WHEN 'd' THEN 'BY DEFAULT' END,
        pg_get_serial_sequence(format('%I.%I', n.nspname, c.relname), a.attname),
        (SELECT format('%I.%I', s.nspname, l.collname)
            FROM pg_collation l JOIN pg_namespace s ON s.oid = l.collnamespace
            WHERE l.oid = a.attcollation AND a.attcollation <> t.typcollation),
        CASE WHEN a.attstorage <> t.typstorage THEN CASE a.attstorage WHEN 'p' THEN 'PLAIN'
            WHEN 'e' THEN 'EXTERNAL' WHEN 'm' THEN 'MAIN' ELSE 'EXTENDED' END END,
        CASE to_jsonb(a) ->> 'attcompression' WHEN 'p' THEN 'pglz' WHEN 'l' THEN 'lz4' END,
        col_description(c.oid, a.attnum)
    FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace
    JOIN pg_attribute a ON a.attrelid = c.oid AND a.attnum > 0 AND NOT a.attisdropped
    JOIN pg_type t ON t.oid = a.atttypid
    LEFT JOIN pg_attrdef d ON d.adrelid = c.oid AND d.adnum = a.attnum
    WHERE n.nspname = {schema} AND c.relname = {table} AND c.relkind IN ('r', 'p', 'f')
    ORDER BY a.attnum)";

// The table's comment, and a row for each column of each key.
static const char keyDefinitions[] = R"(
    SELECT 'comment', obj_description(c.oid, 'pg_class'), '', '', '', '', '', '', '', '', 0 AS place
    FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace
    WHERE n.nspname = {schema} AND c.relname = {table} AND c.relkind IN ('r', 'p', 'f')
    UNION ALL
    SELECT k.contype::text, k.conname, a.attname, rn.nspname, rc.relname, ra.attname,
        ACTION_OF(k.confdeltype), ACTION_OF(k.confupdtype),
        CASE k.confmatchtype WHEN 'f' THEN 'FULL' ELSE '' END,
        {state}, place
    FROM pg_constraint k JOIN pg_class c ON c.oid = k.conrelid
    JOIN pg_namespace n ON n.oid = c.relnamespace
    JOIN generate_series(1, 32) place ON k.conkey[place] IS NOT NULL
    JOIN pg_attribute a ON a.attrelid = c.oid AND a.attnum = k.conkey[place]
    LEFT JOIN pg_class rc ON rc.oid = k.confrelid AND k.contype = 'f'
    LEFT JOIN pg_namespace rn ON rn.oid = rc.relnamespace
    LEFT JOIN pg_attribute ra ON ra.attrelid = rc.oid AND ra.attnum = k.confkey[place]
    WHERE n.nspname = {schema} AND c.relname = {table} AND k.contype IN ('p', 'u', 'f') {more}
    ORDER BY 1, 2, place)";

// Plain servers check no key, and so have nothing of this.
static const char keyState[] = R"(concat_ws(' ', CASE WHEN k.condeferrable THEN 'DEFERRABLE' END,
            CASE WHEN k.condeferred THEN 'INITIALLY DEFERRED' END,
            CASE WHEN NOT k.convalidated THEN 'NOT VALID' END))";

// What plain servers know nothing of: twins of keys for partitions, and unique indexes.
static const char moreKeys[] = R"(
        AND NOT EXISTS (SELECT FROM pg_constraint twin
            WHERE twin.oid::text = to_jsonb(k) ->> 'conparentid' AND twin.conrelid = k.conrelid)
    UNION ALL
    SELECT 'i', x.relname, a.attname, '', '', '', '', '', '', '', place
    FROM pg_index i JOIN pg_class c ON c.oid = i.indrelid JOIN pg_class x ON x.oid = i.indexrelid
    JOIN pg_namespace n ON n.oid = c.relnamespace
    JOIN generate_series(1, 32) place
        ON place <= coalesce((to_jsonb(i) ->> 'indnkeyatts')::int, i.indnatts)
    JOIN pg_attribute a ON a.attrelid = c.oid AND a.attnum = i.indkey[place - 1]
    WHERE n.nspname = {schema} AND c.relname = {table} AND i.indisunique AND i.indpred IS NULL
        AND i.indexprs IS NULL
        AND NOT EXISTS (SELECT FROM pg_constraint k
            WHERE k.conindid = i.indexrelid AND k.conrelid = c.oid AND k.contype IN ('p', 'u', 'x'))
)";

// Fills a statement template for one table. ACTION_OF(k.confdeltype) first becomes a CASE over
// that column, while no name is in the text yet. Then the text is cut at {schema}, the table's
// name goes into the pieces, and the schema's name joins them. A table called {schema} thus stays
// as it is, where two replacements one after the other would change it.
static QString aboutTable(QString statement, const Dialect &dialect, const TableName &table)
{
    static const QRegularExpression action(u"ACTION_OF\\((\\S+)\\)"_s);
    statement.replace(action,
                      u"CASE \\1 WHEN 'r' THEN 'RESTRICT' WHEN 'c' THEN 'CASCADE' "
                      "WHEN 'n' THEN 'SET NULL' WHEN 'd' THEN 'SET DEFAULT' "
                      "ELSE 'NO ACTION' END"_s);
    // Part by part: one name may hold the other's place.
    QStringList parts;
    for (const QString &part : statement.split("{schema}"_L1))
        parts.append(part.split("{table}"_L1).join(textLiteral(dialect, table.name)));
    return parts.join(textLiteral(dialect, table.schema));
}

static QList<ColumnDefinition> definitionsIn(const ResultTable &rows)
{
    // In the order of the SELECT in columnDefinitions.
    enum {
        Name,
        Type,
        IsNullable,
        Expression, // the default, or what computes the value
        IsGenerated,
        Identity,
        Sequence,
        Collation,
        Storage,
        Compression,
        Comment
    };
    QList<ColumnDefinition> columns;
    for (qint64 number = 0; number < rows.rowCount(); ++number) {
        const CatalogueRow row(rows, number);
        ColumnDefinition column{.name = row.text(Name),
                                .type = row.text(Type),
                                .isNullable = row.is(IsNullable),
                                .comment = row.text(Comment),
                                .identity = row.text(Identity),
                                .sequence = row.text(Sequence),
                                .collation = row.text(Collation),
                                .storage = row.text(Storage),
                                .compression = row.text(Compression)};
        (row.is(IsGenerated) ? column.generatedAs : column.defaultValue) = row.text(Expression);
        // The default of a generated column is empty at this point, so such a column does not
        // count by itself.
        column.isAutoIncrement = !column.identity.isEmpty() || countsByItself(column.defaultValue);
        columns.append(column);
    }
    return columns;
}

// Needs the rows sorted by kind, name and place, as keyDefinitions does it. The columns of a key
// then follow one another in their order in the key, and a new entry begins where kind or name
// changes. Two rows f/fk1/a and f/fk1/b make one foreign key with the columns a and b.
static void addKeys(TableDefinition &definition, const ResultTable &rows)
{
    enum { Kind, Name, Column, ToSchema, ToTable, ToColumn, OnDelete, OnUpdate, Match, Rest };
    for (qint64 number = 0; number < rows.rowCount(); ++number) {
        const CatalogueRow row(rows, number);
        const QString kind = row.text(Kind);
        const QString name = row.text(Name);
        // The kind belongs to the comparison because a foreign key and a unique index of a table
        // may bear the same name.
        const auto isSameKey = [&kind, &name](const CatalogueRow &other) {
            return other.text(Kind) == kind && other.text(Name) == name;
        };
        const bool isNext = number > 0 && isSameKey({rows, number - 1});
        // In this one row the second column holds the comment of the table and not the name of a
        // key.
        if (kind == "comment"_L1) {
            definition.comment = name;
        } else if (kind == "p"_L1) {
            definition.primaryKeyName = name;
            definition.primaryKey.append(row.text(Column));
        } else if (kind == "f"_L1) {
            // Where a key leads and what it does are the same in all its rows, so they are taken
            // from the first. Each row then adds one pair of columns, which keeps both lists
            // equally long.
            if (!isNext) {
                definition.foreignKeys.append(ForeignKey{.name = name,
                                                         .toSchema = row.text(ToSchema),
                                                         .toTable = row.text(ToTable),
                                                         .onDelete = row.text(OnDelete),
                                                         .onUpdate = row.text(OnUpdate),
                                                         .match = row.text(Match),
                                                         .rest = row.text(Rest)});
            }
            definition.foreignKeys.last().columns.append(row.text(Column));
            definition.foreignKeys.last().toColumns.append(row.text(ToColumn));
        } else {
            // What is left are unique constraints, 'u', and unique indexes without a constraint,
            // 'i'. Both are kept in one list, told apart by isConstraint.
            if (!isNext) {
                definition.uniqueKeys.append(
                    UniqueKey{.name = name, .isConstraint = kind == "u"_L1});
            }
            definition.uniqueKeys.last().columns.append(row.text(Column));
        }
    }
}

// Has no fields, so one object can serve any number of sessions. relations() and routines() are
// protected and are reached through the base class.
class PostgresCatalog : public EngineCatalog
{
public:
    QStringList databases(EngineSession &session) const override
    {
        QStringList names = firstColumn(*session.query(
            u"SELECT datname FROM pg_database WHERE datistemplate = false ORDER BY datname"_s));
        sortByName(names);
        return names;
    }

    QStringList schemas(EngineSession &session, const QString &) const override
    {
        // Once, information_schema showed their owner alone what there is.
        const QString schemas = catalogueVersion(session) < oldestWhole
            ? u"(SELECT nspname AS schema_name FROM pg_catalog.pg_namespace "
              "WHERE has_schema_privilege(nspname, 'USAGE')) s"_s
            : u"information_schema.schemata"_s;
        // substr() compares the underscore as a plain character, where LIKE would let it match
        // any: a schema called pgdata stays in the list, and pg_toast does not.
        QStringList names = firstColumn(*session.query(
            u"SELECT schema_name FROM %1 WHERE substr(schema_name, 1, 3) <> 'pg_' "
            "AND schema_name <> 'information_schema' ORDER BY schema_name"_s.arg(schemas)));
        if (names.isEmpty())
            return {u"public"_s}; // to begin with
        sortByName(names);
        return names;
    }

    QList<QList<ColumnSummary>> columns(EngineSession &session,
                                        const QList<TableName> &tables) const override
    {
        // Without a table the VALUES list in columnsOf() would be empty, which is not valid SQL.
        if (tables.isEmpty())
            return {};
        return readEitherWay(
            session, [&] { return columnsOf(session, tables); },
            [&] {
                // One query for each table, appended in the order asked for, so both ways answer
                // with one list per table.
                QList<QList<ColumnSummary>> lists;
                for (const TableName &table : tables)
                    lists.append(plainColumnsOf(session, table));
                return lists;
            });
    }

    QList<ForeignKeyColumn> foreignKeys(EngineSession &session,
                                        const QStringList &schemas) const override
    {
        // An empty IN () would be refused by the server.
        if (schemas.isEmpty())
            return {};
        // Both ways share this statement and differ in the conditions alone. The names are
        // captured as finished literals.
        const auto read = [&session, names = textLiterals(dialectOf(session), schemas)](
                              const QString &conditions) {
            // place pairs the two arrays of a key: for a key from (a, b) to (x, y) it gives a with
            // x at 1 and b with y at 2. Places where conkey has no entry are NULL and drop out.
            // The names and the conditions go in by one arg().
            return session.query(uR"(
        SELECT k.conname, n.nspname, c.relname, a.attname, rn.nspname, rc.relname, ra.attname,
            place
        FROM pg_catalog.pg_constraint k
        JOIN generate_series(1, 32) place ON k.conkey[place] IS NOT NULL
        JOIN pg_catalog.pg_class c ON c.oid = k.conrelid
        JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace
        JOIN pg_catalog.pg_attribute a ON a.attrelid = c.oid AND a.attnum = k.conkey[place]
        JOIN pg_catalog.pg_class rc ON rc.oid = k.confrelid
        JOIN pg_catalog.pg_namespace rn ON rn.oid = rc.relnamespace
        JOIN pg_catalog.pg_attribute ra ON ra.attrelid = rc.oid AND ra.attnum = k.confkey[place]
        WHERE k.contype = 'f' AND n.nspname IN (%1) %2)"_s.arg(names, conditions));
        };
        // A key that leads to a partitioned table has a twin for each of its partitions.
        const QString conditions = forServer(session, uR"(
            AND (pg_has_role(c.relowner, 'USAGE')
                OR has_table_privilege(c.oid,
                    'SELECT, INSERT, UPDATE, DELETE, TRUNCATE, REFERENCES, TRIGGER')
                OR has_any_column_privilege(c.oid, 'SELECT, INSERT, UPDATE, REFERENCES'))
            AND NOT EXISTS (SELECT FROM pg_catalog.pg_constraint twin
                WHERE twin.oid = k.conparentid AND twin.conrelid = k.conrelid))"_s);
        // The second way leaves the conditions out altogether, since a server may lack the
        // functions for rights or the column conparentid that they use.
        const auto rows = readEitherWay(
            session, [&] { return read(conditions); }, [&] { return read({}); });
        return foreignKeyColumns(*rows);
    }

    // Reads the columns and then the keys within one readEitherWay(), so a refusal of either
    // statement sends both to the plain way and the definition is never a mixture of the two.
    TableDefinition readTable(EngineSession &session, const TableName &table) const override
    {
        const auto read = [&](const QString &statement) {
            return session.query(aboutTable(statement, dialectOf(session), table));
        };
        const QString keyStatement = QString::fromLatin1(keyDefinitions);
        TableDefinition definition{.schema = table.schema, .name = table.name};
        const auto keys = readEitherWay(
            session,
            [&] {
                definition.columns = definitionsIn(*read(QString::fromLatin1(columnDefinitions)));
                // The pieces are set in before aboutTable() runs, because moreKeys has its own
                // {schema} and {table} to be filled. It adds the unique indexes that no constraint
                // of the table uses. There the place is lowered by one, as indkey counts from 0
                // and conkey from 1.
                return read(QString(keyStatement)
                                .replace("{state}"_L1, QLatin1String(keyState))
                                .replace("{more}"_L1, QLatin1String(moreKeys)));
            },
            [&] {
                // The first way may have filled the columns before its second statement was
                // refused, and they would otherwise stand here twice.
                definition.columns.clear();
                // columns() chooses its own way again, so the columns may still come from the full
                // statement when only the one for the keys was refused. What ColumnSummary does
                // not hold, such as collation or storage, stays empty.
                for (const ColumnSummary &column : columns(session, {table}).value(0)) {
                    definition.columns.append(
                        {.name = column.name,
                         .type = column.fullType,
                         .isNullable = column.isNullable,
                         .defaultValue = column.defaultValue.value_or(QString()),
                         .isAutoIncrement = column.isAutomatic});
                }
                // The empty literal in place of {state} keeps the number of columns equal on both
                // sides of the UNION and for the enum in addKeys().
                return read(
                    QString(keyStatement).replace("{state}"_L1, "''"_L1).remove("{more}"_L1));
            });
        // The comment row comes for each table that exists, even one without a comment or a key,
        // so no row at all means that there is no such table.
        if (keys->rowCount() == 0)
            throwNotFound({.schema = table.schema, .name = table.name});
        addKeys(definition, *keys);
        return definition;
    }

    // Tells whether other tables inherit from this one. Only an ordinary table, 'r', is asked
    // about, so the partitions of a partitioned table do not count as heirs.
    bool hasHeirs(EngineSession &session, const TableName &table) const override
    {
        const Dialect dialect = dialectOf(session);
        const auto heirs = session.query(
            u"SELECT 1 FROM pg_catalog.pg_inherits i "
            "JOIN pg_catalog.pg_class c ON c.oid = i.inhparent "
            "JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace "
            "WHERE c.relkind = 'r' AND n.nspname = %1 AND c.relname = %2 "
            "LIMIT 1"_s.arg(textLiteral(dialect, table.schema), textLiteral(dialect, table.name)));
        return heirs->rowCount() > 0;
    }

    QStringList overloads(EngineSession &session, const SchemaObject &routine) const override
    {
        const Dialect dialect = dialectOf(session);
        const auto read = [&](const char *statement) {
            return firstColumn(*session.query(forServer(session, QString::fromLatin1(statement))
                                                  .arg(textLiteral(dialect, routine.schema),
                                                       textLiteral(dialect, routine.name),
                                                       textLiteral(dialect, routine.routineType))));
        };
        return readEitherWay(
            session,
            [&] {
                // Functions and procedures are kept apart: both sides of the comparison with %3
                // are true for a procedure and both false for a function. What an extension
                // brought or what belongs to another object is left out.
                return read(R"(
        SELECT format('%I.%I(%s)', n.nspname, p.proname,
            pg_catalog.pg_get_function_identity_arguments(p.oid))
        FROM pg_catalog.pg_proc p JOIN pg_catalog.pg_namespace n ON n.oid = p.pronamespace
        WHERE n.nspname = %1 AND p.proname = %2 AND p.prokind <> 'a'
            AND (p.prokind = 'p') = (%3 = 'PROCEDURE') AND NOT EXISTS (
                SELECT FROM pg_catalog.pg_depend d
                WHERE d.classid = 'pg_catalog.pg_proc'::regclass AND d.objid = p.oid
                    AND d.deptype IN ('e', 'i'))
        ORDER BY 1)");
            },
            [&] {
                // This way does not tell functions from procedures. The condition on %3 only uses
                // up the third argument and holds for any type that is not empty.
                return read(R"(
        SELECT quote_ident(n.nspname) || '.' || quote_ident(p.proname)
            || '(' || oidvectortypes(p.proargtypes) || ')'
        FROM pg_catalog.pg_proc p JOIN pg_catalog.pg_namespace n ON n.oid = p.pronamespace
        WHERE n.nspname = %1 AND p.proname = %2 AND %3 <> '' ORDER BY 1)");
            });
    }

    // Finds what a drop with CASCADE would take along besides the things named in dropped. The
    // recursion follows pg_depend from each lost object to those that depend on it. Part 0 is a
    // whole object, which takes all its dependents, while a column takes only those that refer to
    // that column. UNION removes repeated rows, so circles in the dependencies come to an end.
    QMap<QString, TableName> takenAlong(EngineSession &session,
                                        const SchemaObject &dropped) const override
    {
        const Dialect dialect = dialectOf(session);
        // Without further limits everything in the schema counts as dropped. The kind Table limits
        // it to relations, and a name to a single one. to_regclass() gives NULL for a name that
        // does not exist, and then nothing is found.
        QString condition = u"true"_s;
        if (dropped.kind == ObjectKind::Table)
            condition = u"d.classid = 'pg_catalog.pg_class'::regclass"_s;
        if (!dropped.name.isEmpty()) {
            condition += u" AND d.objid = to_regclass(%1)"_s.arg(
                textLiteral(dialect, qualifyName(dialect, dropped.schema, dropped.name)));
        }
        // What is part of another object, as a rule is of its view, takes that one along.
        const QString statement = forServer(session, uR"(
        WITH RECURSIVE dropped AS (
            SELECT d.classid, d.objid, 0 AS part FROM pg_catalog.pg_namespace n
            JOIN pg_catalog.pg_depend d ON d.refclassid = n.tableoid AND d.refobjid = n.oid
            WHERE n.nspname = %1 AND %2
        ), gone AS (
            TABLE dropped
            UNION SELECT x.classid, x.objid, x.objsubid FROM gone g CROSS JOIN LATERAL (
                SELECT d.classid, d.objid, d.objsubid FROM pg_catalog.pg_depend d
                WHERE d.refclassid = g.classid AND d.refobjid = g.objid
                    AND g.part IN (0, d.refobjsubid)
                UNION ALL SELECT d.refclassid, d.refobjid, d.refobjsubid
                FROM pg_catalog.pg_depend d WHERE d.classid = g.classid AND d.objid = g.objid
                    AND d.objsubid = g.part AND d.deptype IN ('e', 'i')) x
        )
        SELECT CASE WHEN k.oid IS NOT NULL THEN 'foreign key ' WHEN g.part > 0 THEN 'column '
                WHEN c.relkind IN ('v', 'm') THEN 'view ' ELSE 'table ' END
            || coalesce(quote_ident(coalesce(k.conname, a.attname)) || ' of ', '')
            || format('%I.%I', n.nspname, c.relname), n.nspname, c.relname
        FROM (TABLE gone EXCEPT TABLE dropped) g
        LEFT JOIN pg_catalog.pg_constraint k ON k.tableoid = g.classid AND k.oid = g.objid
            AND k.contype = 'f' AND k.conparentid = 0
        LEFT JOIN pg_catalog.pg_attribute a ON a.attrelid = g.objid AND a.attnum = g.part
            AND g.part > 0
        JOIN pg_catalog.pg_class c ON c.oid = coalesce(k.conrelid, g.objid)
            AND (k.oid IS NOT NULL OR c.tableoid = g.classid)
            AND c.relkind IN ('r', 'p', 'f', 'v', 'm')
        JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace
        WHERE k.oid IS NULL AND g.part = 0 OR (c.tableoid, c.oid, 0) NOT IN (TABLE gone))"_s)
                                      .arg(textLiteral(dialect, dropped.schema), condition);
        // The text describes the loss: when a type goes that column c of a table t uses, it reads
        // column c of public.t. A column or key is listed only if its table is not lost as a
        // whole. On the plain way the map is empty, which there means that the dependencies were
        // not read.
        return readEitherWay(
            session, [&] { return tablesByText(*session.query(statement)); },
            [] { return QMap<QString, TableName>(); });
    }

    QStringList extensions(EngineSession &session) const override
    {
        // plpgsql is left out because a PostgreSQL database has it from the start.
        return firstColumn(*session.query(
            u"SELECT extname FROM pg_extension WHERE extname <> 'plpgsql' ORDER BY extname"_s));
    }

protected:
    QList<SchemaObject> relations(EngineSession &session, const QStringList &schemas,
                                  const QList<ObjectKind> &kinds) const override
    {
        const QString names = textLiterals(dialectOf(session), schemas);
        // The full statement covers all kinds at once, sorted by name across them. The plain way
        // asks for one kind after the other, so its objects come grouped in the order of kinds.
        return readEitherWay(
            session, [&] { return objectsIn(*session.query(relationsStatement(names, kinds))); },
            [&] {
                QList<SchemaObject> objects;
                for (const ObjectKind kind : kinds) {
                    // Redshift has none, and no place where it could tell.
                    if (kind == ObjectKind::Sequence && catalogueVersion(session) < 900)
                        continue;
                    objects += objectsIn(*session.query(plainRelationsStatement(names, kind)));
                }
                return objects;
            });
    }

    QList<SchemaObject> routines(EngineSession &session, const QStringList &schemas) const override
    {
        const QString names = textLiterals(dialectOf(session), schemas);
        // forServer() gets the statement before the names are in it. Both statements give schema,
        // name and type in this order, as routinesIn() reads them.
        const auto read = [&](const char *statement) {
            return routinesIn(
                *session.query(forServer(session, QString::fromLatin1(statement)).arg(names)));
        };
        // Overloads show once. Left out is what an extension brought, and what comes with another
        // object, such as the constructors of a range type.
        return readEitherWay(
            session,
            [&] {
                // DISTINCT makes one row of all overloads, though a function and a procedure of
                // the same name stay two. Aggregates, 'a', are not among the kinds asked for.
                return read(R"(
        SELECT DISTINCT n.nspname, p.proname,
            CASE p.prokind WHEN 'p' THEN 'PROCEDURE' ELSE 'FUNCTION' END AS kind
        FROM pg_catalog.pg_proc p JOIN pg_catalog.pg_namespace n ON n.oid = p.pronamespace
        WHERE n.nspname IN (%1) AND p.prokind IN ('f', 'p', 'w') AND NOT EXISTS (
            SELECT FROM pg_catalog.pg_depend d
            WHERE d.classid = 'pg_catalog.pg_proc'::regclass AND d.objid = p.oid
                AND d.deptype IN ('e', 'i'))
        ORDER BY p.proname, kind)");
            },
            [&] {
                // Here GROUP BY brings the overloads together, and min() picks one type for them:
                // of FUNCTION and PROCEDURE under one name, FUNCTION comes first in the alphabet.
                return read("SELECT routine_schema, routine_name, min(routine_type) "
                            "FROM information_schema.routines WHERE routine_schema IN (%1) "
                            "GROUP BY routine_schema, routine_name ORDER BY routine_name");
            });
    }
};

// Each call makes a new object, which costs little and shares nothing, as the catalogue has no
// state.
std::shared_ptr<const EngineCatalog> postgresCatalog()
{
    return std::make_shared<PostgresCatalog>();
}
