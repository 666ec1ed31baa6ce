/*
 * Writes the script that makes a database, a schema or one object again, from what the server's
 * sys views tell about it. Each request gets a reading of its own, which runs one query per kind
 * of thing and gathers the answers in shared lists. Tables, views, routines, sequences and
 * synonyms become nodes, found again by the server's object number, and are put in order by what
 * they need. Indexes, foreign keys, comments and triggers go into a second list for after the
 * rows. Tables have to be read first, because constraints and indexes add lines to them. What
 * cannot be written is named in a list of missing things.
 */
#include "engines/sqlserver/sqlserver_ddl.h"

#include "engines/sqlserver/sqlserver_catalog.h"
#include "sql/code_reader.h"
#include "sql/names.h"
#include "sql/schema_statements.h"

using namespace Qt::StringLiterals;

static constexpr Dialect dialect{EngineId::SqlServer};

static QString quoted(const QString &name)
{
    return quoteIdentifier(dialect, name);
}

static QString qualified(const SchemaObject &object)
{
    return qualifyName(dialect, object.schema, object.name);
}

// GO ends a batch for the tools that run scripts. Statements such as CREATE VIEW have to be alone
// in theirs, so each statement of the script is closed this way.
static QString batch(const QString &statement)
{
    return closed(statement) + u"\nGO"_s;
}

namespace {

// A half-open range in the units of the text: `end` is the first one behind it.
struct TextRange
{
    qsizetype start = 0;
    qsizetype end = 0;
};

// Reads "schema.name" behind the present token; the reader then stands behind it.
TextRange readName(CodeReader<char16_t> &code, bool &hasMore)
{
    TextRange range;
    hasMore = code.next();
    range.start = code.start();
    // Each turn takes one part of the name, and a dot leads to another. For "dbo.v AS" the range
    // grows from "dbo" to "dbo.v", and the reader stops at AS, which the caller may then look at.
    while (hasMore) {
        range.end = code.end();
        hasMore = code.next();
        if (!hasMore || !code.isMark('.'))
            break;
        hasMore = code.next();
    }
    return range;
}

// The stored text keeps the names that its object and table had when it was made.
QString withPresentNames(const QString &definition, const QString &name, const QString &table)
{
    // Goes past CREATE, or whatever else stands in front, to the word for the kind of object, as
    // the name follows that. A text without such a word is returned as it is.
    CodeReader<char16_t> code(dialect, unitsOf(definition));
    bool hasMore = true;
    do {
        hasMore = code.next();
    } while (hasMore
             && !isOneOf(code.keyword(), {"VIEW", "PROC", "PROCEDURE", "FUNCTION", "TRIGGER"}));
    if (!hasMore)
        return definition;
    const TextRange own = readName(code, hasMore);
    QString text = definition;
    // Only triggers are given a table, and theirs stands behind an ON that directly follows the
    // trigger's own name.
    if (!table.isEmpty() && hasMore && code.keyword() == "ON") {
        const TextRange parent = readName(code, hasMore);
        // The table is replaced before the name, as it stands further back. In "CREATE TRIGGER
        // dbo.old ON dbo.t" the ranges are 26 to 31 and 15 to 22; the other way round, a new name
        // of another length would move the first of them.
        text.replace(parent.start, parent.end - parent.start, table);
    }
    return text.replace(own.start, own.end - own.start, name);
}

QString onOff(bool on)
{
    return on ? u"ON"_s : u"OFF"_s;
}

// Quotes and comparisons with NULL mean what these two said when the text was made.
QString moduleText(const QString &definition, bool ansiNulls, bool quotedIdentifier)
{
    // The settings need a batch before the definition, since CREATE has to be the first statement
    // of its own. All three values go into one call of arg(), so that a %1 inside the definition,
    // perhaps in a LIKE, is not taken for a place to fill.
    QString text = u"SET ANSI_NULLS %1;\nSET QUOTED_IDENTIFIER %2;\nGO\n%3\nGO"_s.arg(
        onOff(ansiNulls), onOff(quotedIdentifier), definition.trimmed());
    // SET outlives the GO, so a module made with OFF would pass its setting on to the rest of the
    // script.
    if (!ansiNulls || !quotedIdentifier)
        text += u"\nSET ANSI_NULLS ON;\nSET QUOTED_IDENTIFIER ON;\nGO"_s;
    return text;
}

} // namespace

// One reading of what a scope holds.
class SqlServerDdlReading
{
public:
    // Both are kept as references, so the session and the scope have to outlive the reading.
    SqlServerDdlReading(EngineSession &session, const DdlScope &scope)
        : m_session(session)
        , m_scope(scope)
    { }

    // Can be called once, as it moves the result out at the end. The order of the steps matters:
    // nodes have to exist before they are looked up, and table lines have to be complete before
    // they are joined.
    DdlText read()
    {
        if (!m_scope.object)
            addSchemas();
        const bool wantsTables = !m_scope.object || m_scope.object->kind == ObjectKind::Table;
        if (!m_scope.object)
            addTypes();
        readSequences();
        if (wantsTables) {
            // The next two calls find their tables by what this one records. Without it they would
            // pass over every row.
            readTables();
            readChecks();
            readForeignKeys();
        }
        // The scope has an object whenever no tables are wanted, so it can be read here. Primary
        // keys and unique constraints come from this call as lines of their tables, which is why
        // it stands before the texts are put together.
        if (wantsTables || m_scope.object->kind == ObjectKind::View)
            readIndexes();
        // Runs for a single table too, because of its triggers.
        readModules();
        if (!m_scope.object)
            readSynonyms();
        // Until now the nodes of the tables had an empty text, which only kept their place.
        for (Table &table : m_tables)
            m_nodes[table.node].sql = textOf(table);
        // Needs the nodes of all kinds, as comments can belong to any of them.
        readProperties();
        addInOrder();
        // A single object that left nothing to create is reported as an error, not as an empty
        // script.
        if (m_scope.object && m_text.create.isEmpty())
            throwNotFound(*m_scope.object);
        nameWhatIsLeftOut();
        // Triggers are joined on last, so they do not fire for rows that are put in before this
        // part of the script runs.
        m_text.afterRows += m_late;
        return std::move(m_text);
    }

private:
    // Known by its index in m_nodes, which the code calls its place. The index stays right while
    // the list grows, where a pointer would not.
    struct Node
    {
        SchemaObject object;
        QString sql;
    };
    // The lines are what stands between the brackets of CREATE TABLE: first the columns, then the
    // constraints, in the order in which they are read.
    struct Table
    {
        qsizetype node = 0;
        QStringList lines;
    };

    using Rows = std::shared_ptr<const ResultTable>;

    Rows query(const QString &select) { return querySqlServerCatalogue(m_session, select); }

    // For a FROM that has sys.objects as o and its schema as s.
    QString inScope() const
    {
        // Leaves out the objects that come with the server. The schema of a single object goes
        // before that of the scope, and with neither the condition covers the whole database.
        // Names go in as literals, so a quote in one cannot end the text.
        QString condition = u"o.is_ms_shipped = 0"_s;
        const QString schema = m_scope.object ? m_scope.object->schema : m_scope.schema;
        if (!schema.isEmpty())
            condition += u" AND s.name = "_s + textLiteral(dialect, schema);
        if (m_scope.object)
            condition += u" AND o.name = "_s + textLiteral(dialect, m_scope.object->name);
        return condition;
    }

    bool isNewerThan(int version) const
    {
        // Compares the part before the first dot: 13.0.1000 is newer than 12, and 12.0.1000 is
        // not. A version that is not known counts as 0, so it is newer than nothing.
        return m_session.state().serverVersion.section(QLatin1Char('.'), 0, 0).toInt() > version;
    }

    void addSchemas()
    {
        // Only a script for the whole database makes the database itself; one for a schema runs in
        // a database that is already there.
        if (m_scope.schema.isEmpty()) {
            const QString name = quoted(m_session.state().database);
            // The property comes as sql_variant, hence the cast to plain text.
            const auto made = query(u"SELECT CAST(DATABASEPROPERTYEX(DB_NAME(), 'Collation') "
                                    "AS nvarchar(128))"_s);
            // Kept for columnLine(), which then leaves out the collation of columns that have the
            // same one.
            m_collation = made->cell(0, 0).toText();
            const QString collation
                = m_collation.isEmpty() ? QString() : u" COLLATE "_s + m_collation;
            m_text.create.append({{}, batch(u"CREATE DATABASE "_s + name + collation)});
            // USE is in a batch of its own, as the database has to exist before a batch that names
            // it is compiled. What follows then lands in the new database.
            m_text.create.append({{}, batch(u"USE "_s + name)});
        }
        const QStringList schemas = m_scope.schema.isEmpty()
            ? sqlServerCatalog()->schemas(m_session, {})
            : QStringList(m_scope.schema);
        for (const QString &schema : schemas) {
            // Every database has dbo from the start, so it is not made.
            if (schema.compare("dbo"_L1, Qt::CaseInsensitive) != 0)
                m_text.create.append(schemaStatement(schema));
        }
    }

    // It has to be a batch of its own, and other schemas may be where the script is run.
    static DdlStatement schemaStatement(const QString &schema)
    {
        // The name is quoted twice: as an identifier in this statement, and then with the whole
        // statement as a literal for EXEC. EXEC is what gives CREATE SCHEMA its own batch behind
        // the IF.
        const QString create = u"CREATE SCHEMA "_s + quoted(schema);
        return {{ObjectKind::Other, {}, schema, u"SCHEMA"_s},
                batch(u"IF SCHEMA_ID(%1) IS NULL EXEC(%2)"_s.arg(textLiteral(dialect, schema),
                                                                 textLiteral(dialect, create)))};
    }

    void addTypes()
    {
        const QString schema = m_scope.schema.isEmpty()
            ? QString()
            : u" AND s.name = "_s + textLiteral(dialect, m_scope.schema);
        // The 0 and the '' take the places of "is user-defined" and "schema" in the fields that
        // sqlServerTypeIn() expects. It thereby reads the base as a type of the system, with the
        // length, precision and scale of the user's type.
        const auto rows
            = query(u"SELECT s.name, t.name, b.name, 0, '', t.max_length, t.precision, "
                    "t.scale, t.is_nullable, t.is_table_type, t.is_assembly_type "
                    "FROM sys.types t JOIN sys.schemas s ON s.schema_id = t.schema_id "
                    "LEFT JOIN sys.types b ON b.user_type_id = t.system_type_id "
                    "WHERE t.is_user_defined = 1%1 ORDER BY s.name, t.name"_s.arg(schema));
        // From Base on, sqlServerTypeIn() reads six columns: three for the type, then length,
        // precision and scale. They are columns 2 to 7 here, so IsNullable is 8.
        enum { Schema, Name, Base, IsNullable = Base + 6, IsTable, IsAssembly };
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            const SchemaObject type{ObjectKind::Other, row.text(Schema), row.text(Name), u"TYPE"_s};
            // Table types and those from assemblies are more than another name for a base type, so
            // they are only named as missing.
            if (row.is(IsTable) || row.is(IsAssembly)) {
                m_text.missing.append(titleOf(type));
                continue;
            }
            // Types go straight into the script and not among the nodes, so they stand before the
            // tables that use them. OBJECT_ID does not find types, so the drop asks TYPE_ID.
            m_text.create.append({type,
                                  batch(u"CREATE TYPE %1 FROM %2 %3"_s.arg(
                                      qualified(type), sqlServerTypeIn(row, Base).full,
                                      row.is(IsNullable) ? u"NULL"_s : u"NOT NULL"_s)),
                                  dropOf(type, "TYPE_ID")});
        }
    }

    void readSequences()
    {
        // The 0 stands for max_length, which a sequence does not have but sqlServerTypeIn()
        // expects. The limits are sql_variant on the server and are read as text, which keeps the
        // digits of a large decimal.
        const auto rows
            = query(u"SELECT o.object_id, s.name, o.name, %2, "
                    "0, q.precision, q.scale, CAST(q.start_value AS nvarchar(40)), "
                    "CAST(q.increment AS nvarchar(40)), CAST(q.minimum_value AS nvarchar(40)), "
                    "CAST(q.maximum_value AS nvarchar(40)), q.is_cycling, q.is_cached, "
                    "q.cache_size FROM sys.sequences q "
                    "JOIN sys.objects o ON o.object_id = q.object_id "
                    "JOIN sys.schemas s ON s.schema_id = o.schema_id %3"
                    "WHERE %1 ORDER BY s.name, o.name"_s.arg(inScope(), sqlServerTypeFields,
                                                             sqlServerTypeJoins("q"_L1)));
        enum {
            Id,
            Schema,
            Name,
            Type,
            Start = Type + 6,
            Increment,
            Minimum,
            Maximum,
            Cycles,
            IsCached,
            CacheSize
        };
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            const SchemaObject object{ObjectKind::Sequence, row.text(Schema), row.text(Name), {}};
            // Three cases: no cache, a cache of a given size, and a cache whose size is left to
            // the server, for which CACHE stands without a number.
            const QString cache = !row.is(IsCached) ? u"NO CACHE"_s
                : row.number(CacheSize) > 0         ? u"CACHE "_s + row.text(CacheSize)
                                                    : u"CACHE"_s;
            addNode(row.number(Id), object,
                    batch(u"CREATE SEQUENCE %1 AS %2\n  START WITH %3\n  INCREMENT BY "
                          "%4\n  MINVALUE %5\n  MAXVALUE %6\n  %7\n  %8"_s.arg(
                              qualified(object), sqlServerTypeIn(row, Type).full, row.text(Start),
                              row.text(Increment), row.text(Minimum), row.text(Maximum),
                              row.is(Cycles) ? u"CYCLE"_s : u"NO CYCLE"_s, cache)));
        }
    }

    qsizetype addNode(qint64 id, const SchemaObject &object, const QString &sql)
    {
        // The place is the size before the append, so this line has to come first.
        m_places.insert(id, m_nodes.size());
        m_nodes.append({object, sql});
        return m_nodes.size() - 1;
    }

    void readTables()
    {
        // One row for each column. The outer joins keep a column whose type, default, formula or
        // identity this user may not see; the empty fields then tell columnLine() what is hidden.
        const auto rows = query(
            u"SELECT o.object_id, s.name, o.name, c.name, %2, "
            "c.max_length, c.precision, c.scale, CASE WHEN t.name IS NULL THEN 1 ELSE 0 END, "
            "c.is_nullable, c.collation_name, c.is_rowguidcol, c.is_sparse, "
            "c.default_object_id, d.name, d.is_system_named, d.definition, "
            "c.is_computed, k.definition, k.is_persisted, c.is_identity, "
            "CAST(i.seed_value AS nvarchar(40)), CAST(i.increment_value AS nvarchar(40)) "
            "FROM sys.objects o JOIN sys.schemas s ON s.schema_id = o.schema_id "
            "JOIN sys.columns c ON c.object_id = o.object_id %3"
            "LEFT JOIN sys.default_constraints d ON d.object_id = c.default_object_id "
            "LEFT JOIN sys.computed_columns k ON k.object_id = c.object_id "
            "AND k.column_id = c.column_id "
            "LEFT JOIN sys.identity_columns i ON i.object_id = c.object_id "
            "AND i.column_id = c.column_id "
            "WHERE o.type = 'U' AND %1 ORDER BY s.name, o.name, c.column_id"_s.arg(
                inScope(), sqlServerTypeFields, sqlServerTypeJoins("c"_L1)));
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            const qint64 id = row.number(Column::TableId);
            // The first row of a table makes both its node and its entry, and the further rows
            // only add lines. The node's text stays empty until read() has all lines.
            if (!m_tableOf.contains(id)) {
                const SchemaObject object{
                    ObjectKind::Table, row.text(Column::Schema), row.text(Column::Table), {}};
                m_tableOf.insert(id, m_tables.size());
                m_tables.append(Table{.node = addNode(id, object, {}), .lines = {}});
            }
            // Lets addInOrder() count what a default uses, such as a function or a sequence, as a
            // need of this table.
            if (row.is(Column::DefaultId))
                m_parents.insert(row.number(Column::DefaultId), id);
            m_tables[m_tableOf.value(id)].lines.append(columnLine(row));
        }
    }

    // Of the answer in readTables().
    struct Column
    {
        // Follows the SELECT column by column, so a change there has to be made here as well. Type
        // takes six columns, 4 to 9, as the length, precision and scale follow the three type
        // fields; HidesType is therefore 10.
        enum {
            TableId,
            Schema,
            Table,
            Name,
            Type,
            HidesType = Type + 6,
            IsNullable,
            Collation,
            IsRowGuid,
            IsSparse,
            DefaultId, // 0: there is none
            DefaultName,
            HasOwnDefaultName, // of the server's
            Default,
            IsComputed,
            Computed,
            IsPersisted,
            IsIdentity,
            Seed,
            Increment
        };
    };

    QString columnLine(const CatalogueRow &row)
    {
        const QString name = row.text(Column::Name);
        // The %1 in the given text is the place for the column's name.
        const auto missPart = [&](const char *what) {
            miss(row.number(Column::TableId), QString::fromLatin1(what).arg(name));
        };
        QString line = quoted(name);
        const QString null = row.is(Column::IsNullable) ? u" NULL"_s : u" NOT NULL"_s;
        // A computed column has no type in the statement, since it follows from the formula. NOT
        // NULL is allowed there only behind PERSISTED, and NULL is not allowed at all, so a
        // nullable one gets neither: "AS (a + b) PERSISTED NOT NULL" or just "AS (a + b)
        // PERSISTED".
        if (!row.isNull(Column::Computed)) {
            line += u" AS "_s + row.text(Column::Computed);
            if (row.is(Column::IsPersisted))
                line += u" PERSISTED"_s + (row.is(Column::IsNullable) ? QString() : null);
            return line;
        }
        // Without its formula the column goes on as an ordinary one with a type. It is also listed
        // with its table in storedColumns, because its values are now data of their own.
        if (row.is(Column::IsComputed)) {
            missPart("the formula of column %1 is hidden from this user, its values stay");
            m_text.storedColumns.append(
                {{row.text(Column::Schema), row.text(Column::Table)}, name});
        }
        if (row.is(Column::HidesType))
            missPart(
                "the type of column %1 is hidden from this user, the one below it stands there");
        line += QLatin1Char(' ') + sqlServerTypeIn(row, Column::Type).full;
        const QString collation = row.text(Column::Collation);
        // The second of the type fields tells whether the type is the user's own. The server
        // refuses COLLATE on a column of such a type.
        const bool isOwnType = row.is(Column::Type + 1);
        // Columns that are not text have no collation. In a script for a schema or an object
        // m_collation is empty, so each text column of a system type names its own, whatever the
        // database where the script runs has.
        if (!collation.isEmpty() && collation != m_collation && !isOwnType)
            line += u" COLLATE "_s + collation;
        if (row.is(Column::IsSparse))
            line += u" SPARSE"_s;
        line += null;
        if (row.is(Column::IsIdentity)) {
            // A seed or increment that cannot be read becomes 1, which is also what the server
            // takes for an IDENTITY without numbers.
            const auto orOne
                = [&](int column) { return row.isNull(column) ? u"1"_s : row.text(column); };
            line += u" IDENTITY(%1,%2)"_s.arg(orOne(Column::Seed), orOne(Column::Increment));
        }
        if (row.is(Column::IsRowGuid))
            line += u" ROWGUIDCOL"_s;
        if (!row.isNull(Column::Default)) {
            line += constraintName(row.text(Column::DefaultName), row.is(Column::HasOwnDefaultName))
                + u" DEFAULT "_s + row.text(Column::Default);
        } else if (row.is(Column::DefaultId)) {
            missPart("the default of column %1 is hidden from this user");
        }
        return line;
    }

    // A name that the server made up would be taken by the original.
    static QString constraintName(const QString &name, bool isSystemNamed)
    {
        // Begins with a space so that it can follow a column. Callers that start a line with it
        // trim the result, which also covers an empty name.
        return isSystemNamed ? QString() : u" CONSTRAINT "_s + quoted(name);
    }

    // Null for what is not among the tables read, such as a view. The pointer is into m_tables and
    // holds until something is appended there, which only readTables() does.
    Table *tableOf(qint64 id)
    {
        const auto found = m_tableOf.constFind(id);
        return found == m_tableOf.constEnd() ? nullptr : &m_tables[*found];
    }

    const SchemaObject &objectOf(const Table &table) const { return m_nodes[table.node].object; }

    void addLate(const SchemaObject &object, const QString &sql)
    {
        m_text.afterRows.append({object, batch(sql)});
    }

    // The columns of one index while its rows are being gathered. Key columns already have their
    // DESC.
    struct Index
    {
        QStringList columns;
        QStringList included;
    };

    void readIndexes()
    {
        // One row for each column of an index, with the key columns in their order and the
        // included ones behind them. Types above 2 are let through even without key columns, so
        // that addIndex() can name them as missing. The outer join is for plain indexes, which
        // belong to no constraint.
        const auto rows
            = query(u"SELECT i.object_id, i.index_id, i.name, i.type, i.is_unique, "
                    "i.is_primary_key, i.is_unique_constraint, i.has_filter, i.filter_definition, "
                    "i.is_disabled, i.fill_factor, i.ignore_dup_key, p.is_system_named, "
                    "c.name, k.is_descending_key, k.is_included_column, "
                    "s.name, o.name, o.type FROM sys.indexes i "
                    "JOIN sys.objects o ON o.object_id = i.object_id "
                    "JOIN sys.schemas s ON s.schema_id = o.schema_id "
                    "JOIN sys.index_columns k ON k.object_id = i.object_id "
                    "AND k.index_id = i.index_id "
                    "JOIN sys.columns c ON c.object_id = k.object_id "
                    "AND c.column_id = k.column_id "
                    "LEFT JOIN sys.key_constraints p ON p.parent_object_id = i.object_id "
                    "AND p.unique_index_id = i.index_id WHERE o.type IN ('U', 'V') "
                    // A column may stand there for the partitions alone.
                    "AND (i.type > 2 OR k.key_ordinal > 0 OR k.is_included_column = 1) "
                    "AND %1 ORDER BY i.object_id, i.index_id, k.is_included_column, k.key_ordinal, "
                    "k.index_column_id"_s.arg(inScope()));
        Index index;
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            // Stands behind the end at the last row, so it is read only after the test for that
            // row.
            const CatalogueRow next(*rows, number + 1);
            const QString column = quoted(row.text(IndexColumn::Name));
            if (row.is(IndexColumn::IsIncluded))
                index.included.append(column);
            else
                index.columns.append(row.is(IndexColumn::Descends) ? column + u" DESC"_s : column);
            // Both numbers are compared, because the server counts indexes anew for each table:
            // two tables in a row may each have just an index 1.
            const bool isLast = number + 1 == rows->rowCount()
                || row.number(IndexColumn::OwnerId) != next.number(IndexColumn::OwnerId)
                || row.number(IndexColumn::Number) != next.number(IndexColumn::Number);
            // The fields of the index itself are the same in all its rows, so the last one will
            // do. The exchange leaves an empty list for the next index.
            if (isLast)
                addIndex(row, std::exchange(index, {}));
        }
    }

    // Of the answer in readIndexes().
    struct IndexColumn
    {
        // In the order of the SELECT, and to be changed together with it.
        enum {
            OwnerId,
            Number,
            Index,
            Type,
            IsUnique,
            IsPrimaryKey,
            IsUniqueConstraint,
            HasFilter,
            Filter,
            IsDisabled,
            FillFactor,
            IgnoresDuplicates,
            IsSystemNamed,
            Name,
            Descends,
            IsIncluded,
            Schema,
            Owner,
            OwnerType
        };
    };

    void addIndex(const CatalogueRow &row, const Index &index)
    {
        // The server pads this type to two letters, "V ", hence the trimming.
        const bool isOfView = row.text(IndexColumn::OwnerType).trimmed() == "V"_L1;
        const SchemaObject owner{isOfView ? ObjectKind::View : ObjectKind::Table,
                                 row.text(IndexColumn::Schema),
                                 row.text(IndexColumn::Owner),
                                 {}};
        const QString name = row.text(IndexColumn::Index);
        const qint64 type = row.number(IndexColumn::Type);
        if (type != 1 && type != 2) { // XML, spatial, columnstore, hash
            m_text.missing.append(titleOf(owner) + u": its index "_s + name);
            return;
        }
        // Without its condition it would be a different index: a unique one could refuse rows that
        // the original lets in.
        if (row.is(IndexColumn::HasFilter) && row.isNull(IndexColumn::Filter)) {
            m_text.missing.append(
                titleOf(owner)
                + u": its index %1, whose condition is hidden from this user"_s.arg(name));
            return;
        }
        const QString clustered = type == 1 ? u"CLUSTERED"_s : u"NONCLUSTERED"_s;
        QStringList options;
        // 0 means that the index has no fill factor of its own, so nothing is written.
        if (row.is(IndexColumn::FillFactor))
            options.append(u"FILLFACTOR = "_s + row.text(IndexColumn::FillFactor));
        if (row.is(IndexColumn::IgnoresDuplicates))
            options.append(u"IGNORE_DUP_KEY = ON"_s);
        const QString with
            = options.isEmpty() ? QString() : u" WITH (%1)"_s.arg(options.join(", "_L1));
        const QString columns = index.columns.join(", "_L1);
        Table *const table = tableOf(row.number(IndexColumn::OwnerId));
        const bool isPrimaryKey = row.is(IndexColumn::IsPrimaryKey);
        // These become lines of CREATE TABLE, for instance "CONSTRAINT PK_t PRIMARY KEY CLUSTERED
        // (id) WITH (FILLFACTOR = 80)". An index of a view finds no table and goes on below.
        if (table && (isPrimaryKey || row.is(IndexColumn::IsUniqueConstraint))) {
            const QString kind = isPrimaryKey ? u"PRIMARY KEY"_s : u"UNIQUE"_s;
            table->lines.append((constraintName(name, row.is(IndexColumn::IsSystemNamed))
                                 + u" %1 %2 (%3)"_s.arg(kind, clustered, columns) + with)
                                    .trimmed());
            return;
        }
        const QString target = qualified(owner);
        QString sql = u"CREATE %1%2 INDEX %3 ON %4 (%5)"_s.arg(
            row.is(IndexColumn::IsUnique) ? u"UNIQUE "_s : QString(), clustered, quoted(name),
            target, columns);
        // The server wants this order: INCLUDE, then WHERE, then WITH.
        if (!index.included.isEmpty())
            sql += u" INCLUDE (%1)"_s.arg(index.included.join(", "_L1));
        if (!row.isNull(IndexColumn::Filter))
            sql += u" WHERE "_s + row.text(IndexColumn::Filter);
        // The rows come by index number, and a clustered index has number 1, so it is added before
        // the others of its owner. On a view the server demands that.
        addLate(owner, sql + with);
        // CREATE INDEX cannot make a disabled index, so it is made first and switched off
        // afterwards.
        if (row.is(IndexColumn::IsDisabled))
            addLate(owner, u"ALTER INDEX %1 ON %2 DISABLE"_s.arg(quoted(name), target));
    }

    void readChecks()
    {
        const auto rows = query(u"SELECT k.parent_object_id, k.object_id, k.name, "
                                "k.is_system_named, k.definition, k.is_disabled, k.is_not_trusted "
                                "FROM sys.check_constraints k "
                                "JOIN sys.objects o ON o.object_id = k.parent_object_id "
                                "JOIN sys.schemas s ON s.schema_id = o.schema_id "
                                "WHERE %1 ORDER BY k.parent_object_id, k.name"_s.arg(inScope()));
        enum { TableId, Id, Name, IsSystemNamed, Definition, IsDisabled, IsNotTrusted };
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            Table *const table = tableOf(row.number(TableId));
            if (!table)
                continue;
            const QString name = row.text(Name);
            // The check exists but its text cannot be read, so it is named as missing and nothing
            // is written for it.
            if (row.isNull(Definition)) {
                miss(row.number(TableId),
                     u"its check %1, whose text is hidden from this user"_s.arg(name));
                continue;
            }
            // Lets addInOrder() count what the check uses as a need of its table.
            m_parents.insert(row.number(Id), row.number(TableId));
            // A disabled check keeps even a name that the server made up, because the statement
            // that switches it off has to name it.
            const bool isDisabled = row.is(IsDisabled);
            const QString clause = (constraintName(name, row.is(IsSystemNamed) && !isDisabled)
                                    + u" CHECK "_s + row.text(Definition))
                                       .trimmed();
            // Only a check that is on and holds for all rows may stand in CREATE TABLE. There it
            // would be tested against each row that is put in.
            if (!isDisabled && !row.is(IsNotTrusted)) {
                table->lines.append(clause);
                continue;
            }
            addUnchecked(*table, clause, isDisabled ? name : QString());
        }
    }

    // Rows that were there before may break it.
    void addUnchecked(const Table &table, const QString &clause, const QString &disabled)
    {
        const QString alter = u"ALTER TABLE "_s + qualified(objectOf(table));
        // WITH NOCHECK leaves the rows that are there untested, while new ones are tested. The
        // second statement, for a disabled constraint, ends that too. An empty name means that the
        // constraint stays on.
        addLate(objectOf(table), alter + u" WITH NOCHECK ADD "_s + clause);
        if (!disabled.isEmpty())
            addLate(objectOf(table), alter + u" NOCHECK CONSTRAINT "_s + quoted(disabled));
    }

    void readForeignKeys()
    {
        // One row for each pair of columns, in the order of the key. The referenced side is joined
        // with LEFT JOIN, so a key to a hidden table still gives rows and can be named as missing.
        const auto rows = query(
            u"SELECT f.parent_object_id, f.object_id, f.name, f.is_system_named, "
            "f.is_disabled, f.is_not_trusted, f.delete_referential_action, "
            "f.update_referential_action, rs.name, r.name, c.name, rc.name "
            "FROM sys.foreign_keys f "
            "JOIN sys.objects o ON o.object_id = f.parent_object_id "
            "JOIN sys.schemas s ON s.schema_id = o.schema_id "
            "JOIN sys.foreign_key_columns k ON k.constraint_object_id = f.object_id "
            "JOIN sys.columns c ON c.object_id = k.parent_object_id "
            "AND c.column_id = k.parent_column_id "
            "LEFT JOIN sys.objects r ON r.object_id = k.referenced_object_id "
            "LEFT JOIN sys.schemas rs ON rs.schema_id = r.schema_id "
            "LEFT JOIN sys.columns rc ON rc.object_id = k.referenced_object_id "
            "AND rc.column_id = k.referenced_column_id WHERE %1 "
            "ORDER BY f.parent_object_id, f.name, f.object_id, k.constraint_column_id"_s.arg(
                inScope()));
        enum {
            TableId,
            Id,
            Name,
            IsSystemNamed,
            IsDisabled,
            IsNotTrusted,
            OnDelete,
            OnUpdate,
            ToSchema,
            ToTable,
            From,
            To
        };
        QStringList from;
        QStringList to;
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            from.append(quoted(row.text(From)));
            to.append(quoted(row.text(To)));
            // Keys are told apart by number. The next row is made only when there is one.
            const bool isLast = number + 1 == rows->rowCount()
                || row.number(Id) != CatalogueRow(*rows, number + 1).number(Id);
            if (!isLast)
                continue;
            // Both lists are emptied before the checks below can skip this key; otherwise its
            // columns would turn up in the next one.
            const QString columns = std::exchange(from, {}).join(", "_L1);
            const QString referenced = std::exchange(to, {}).join(", "_L1);
            const Table *const table = tableOf(row.number(TableId));
            if (!table)
                continue;
            const QString name = row.text(Name);
            if (row.isNull(ToTable) || row.isNull(To)) {
                miss(row.number(TableId),
                     u"its foreign key %1 to a table that is hidden from this user"_s.arg(name));
                continue;
            }
            // A name that the server made up is left out only in a script for one object. A script
            // for more has the drops of dropsOfKeys(), which go by name, and a disabled key is
            // switched off by name.
            const bool isDisabled = row.is(IsDisabled);
            const QString clause
                // By its name it is dropped before the script runs again.
                = (constraintName(name, row.is(IsSystemNamed) && !isDisabled && m_scope.object)
                   + u" FOREIGN KEY (%1) REFERENCES %2 (%3)%4%5"_s.arg(
                       columns, qualifyName(dialect, row.text(ToSchema), row.text(ToTable)),
                       referenced, action("DELETE", row.number(OnDelete)),
                       action("UPDATE", row.number(OnUpdate))))
                      .trimmed();
            if (isDisabled || row.is(IsNotTrusted)) {
                addUnchecked(*table, clause, isDisabled ? name : QString());
            } else {
                // Foreign keys come after all tables, so two tables can refer to each other and
                // neither has to be made or filled first.
                addLate(objectOf(*table),
                        u"ALTER TABLE %1 ADD %2"_s.arg(qualified(objectOf(*table)), clause));
            }
        }
    }

    static QString action(const char *event, qint64 number)
    {
        // 0 is no action, which the server assumes by itself.
        return number == 0 ? QString()
                           : u" ON %1 %2"_s.arg(QLatin1String(event), sqlServerAction(number));
    }

    void readModules()
    {
        // With a table or view come its triggers.
        const QString condition = m_scope.object ? u"(%1 OR (ps.name = %2 AND p.name = %3))"_s.arg(
                                      inScope(), textLiteral(dialect, m_scope.object->schema),
                                      textLiteral(dialect, m_scope.object->name))
                                                 : inScope();
        // The outer joins keep modules that have no readable text, such as those from assemblies
        // or encrypted ones, so that they can be named as missing. Only triggers have a parent.
        const auto rows
            = query(u"SELECT o.object_id, s.name, o.name, o.type, m.definition, "
                    "m.uses_ansi_nulls, m.uses_quoted_identifier, ps.name, p.name, "
                    "t.is_disabled, p.type FROM sys.objects o "
                    "JOIN sys.schemas s ON s.schema_id = o.schema_id "
                    "LEFT JOIN sys.sql_modules m ON m.object_id = o.object_id "
                    "LEFT JOIN sys.triggers t ON t.object_id = o.object_id "
                    "LEFT JOIN sys.objects p ON p.object_id = t.parent_id "
                    "LEFT JOIN sys.schemas ps ON ps.schema_id = p.schema_id "
                    "WHERE o.type IN ('V', 'P', 'FN', 'IF', 'TF', 'TR', 'PC', 'FS', 'FT', "
                    "'AF', 'TA') AND %1 ORDER BY s.name, o.name"_s.arg(condition));
        enum {
            Id,
            Schema,
            Name,
            Type,
            Definition,
            AnsiNulls,
            QuotedIdentifier,
            ParentSchema,
            Parent,
            IsDisabled,
            ParentType
        };
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            const QString type = row.text(Type).trimmed();
            // Starts as a function, which holds for what no test below catches. P and PC are
            // procedures by their first letter. Triggers are compared in full, because TF, a
            // function that returns a table, also begins with T.
            SchemaObject object{ObjectKind::Routine, row.text(Schema), row.text(Name),
                                u"FUNCTION"_s};
            if (type == "V"_L1)
                object = {ObjectKind::View, row.text(Schema), row.text(Name), {}};
            else if (type.startsWith(QLatin1Char('P')))
                object.routineType = u"PROCEDURE"_s;
            else if (type == "TR"_L1 || type == "TA"_L1)
                object = {ObjectKind::Other, row.text(Schema), row.text(Name), u"TRIGGER"_s};
            if (row.isNull(Definition)) {
                m_text.missing.append(titleOf(object) + u": its text is hidden from this user"_s);
                continue;
            }
            const bool isOfView = row.text(ParentType).trimmed() == "V"_L1;
            const SchemaObject parent{isOfView ? ObjectKind::View : ObjectKind::Table,
                                      row.text(ParentSchema),
                                      row.text(Parent),
                                      {}};
            const bool isTrigger = object.kind == ObjectKind::Other;
            // Other modules get an empty table name, so that only their own name is replaced.
            const QString sql
                = moduleText(withPresentNames(row.text(Definition), qualified(object),
                                              isTrigger ? qualified(parent) : QString()),
                             row.is(AnsiNulls), row.is(QuotedIdentifier));
            if (!isTrigger) {
                // Views and routines may use each other and the tables, so they take part in the
                // ordering.
                addNode(row.number(Id), object, sql);
                continue;
            }
            // A trigger is listed under its table or view. It has no node and so no DROP of its
            // own: it goes when its parent is dropped.
            m_late.append({parent, sql});
            // CREATE TRIGGER makes it active, so it is switched off right afterwards.
            if (row.is(IsDisabled)) {
                m_late.append({parent,
                               batch(u"DISABLE TRIGGER %1 ON %2"_s.arg(qualified(object),
                                                                       qualified(parent)))});
            }
        }
    }

    void readSynonyms()
    {
        const auto rows = query(u"SELECT o.object_id, s.name, o.name, y.base_object_name "
                                "FROM sys.synonyms y "
                                "JOIN sys.objects o ON o.object_id = y.object_id "
                                "JOIN sys.schemas s ON s.schema_id = o.schema_id "
                                "WHERE %1 ORDER BY s.name, o.name"_s.arg(inScope()));
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const SchemaObject object{ObjectKind::Other, rows->cell(row, 1).toText(),
                                      rows->cell(row, 2).toText(), u"SYNONYM"_s};
            // The server keeps the target as a whole name that is already quoted where needed, so
            // it goes in as it is; quoting it again would turn it into one long name.
            addNode(rows->cell(row, 0).integer, object,
                    batch(u"CREATE SYNONYM %1 FOR %2"_s.arg(qualified(object),
                                                            rows->cell(row, 3).toText())));
        }
    }

    // Comments are properties by the name of MS_Description.
    void readProperties()
    {
        // Class 1 is for objects and their columns. With minor_id 0 the property belongs to the
        // object itself, and the column's name stays empty.
        const auto rows = query(u"SELECT e.major_id, e.name, CAST(e.value AS nvarchar(max)), "
                                "c.name FROM sys.extended_properties e "
                                "JOIN sys.objects o ON o.object_id = e.major_id "
                                "JOIN sys.schemas s ON s.schema_id = o.schema_id "
                                "LEFT JOIN sys.columns c ON c.object_id = e.major_id "
                                "AND c.column_id = e.minor_id "
                                "WHERE e.class = 1 AND (e.minor_id = 0 OR c.name IS NOT NULL) "
                                "AND %1 ORDER BY e.major_id, e.minor_id, e.name"_s.arg(inScope()));
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            // Properties of constraints and triggers come in the same answer, but these have no
            // node and are passed over.
            const qsizetype place = m_places.value(rows->cell(row, 0).integer, -1);
            if (place < 0)
                continue;
            const SchemaObject &object = m_nodes[place].object;
            // The kinds without a case here, routines and synonyms, have the word for the
            // statement in routineType.
            const QString type = object.kind == ObjectKind::Table ? u"TABLE"_s
                : object.kind == ObjectKind::View                 ? u"VIEW"_s
                : object.kind == ObjectKind::Sequence             ? u"SEQUENCE"_s
                                                                  : object.routineType;
            addLate(object,
                    buildPropertySql(u"add"_s,
                                     {.name = rows->cell(row, 1).toText(),
                                      .value = rows->cell(row, 2).toText(),
                                      .schema = object.schema,
                                      .type = type,
                                      .object = object.name,
                                      .column = rows->cell(row, 3).toText()}));
        }
    }

    QString textOf(const Table &table) const
    {
        // Gives "CREATE TABLE t (", one indented line for each column or constraint, and ")".
        return batch(u"CREATE TABLE %1 (\n  %2\n)"_s.arg(qualified(objectOf(table)),
                                                         table.lines.join(",\n  "_L1)));
    }

    // Only the owner of a database may read the first list. The second one lacks what was made
    // before the objects that it needs.
    Rows readDependencies()
    {
        try {
            // referenced_id is empty where the server knows only a name, for example for something
            // in another database. Such a need cannot be placed.
            return query(u"SELECT DISTINCT referencing_id, referenced_id "
                         "FROM sys.sql_expression_dependencies "
                         "WHERE referenced_id IS NOT NULL ORDER BY 1, 2"_s);
        } catch (const EngineError &error) {
            // The number of the server's error for a missing permission. Other errors go on to the
            // caller, and only this one leads to the second list, which has the same two columns.
            constexpr int denied = 229;
            if (error.number != denied)
                throw;
        }
        return query(u"SELECT DISTINCT object_id, referenced_major_id FROM sys.sql_dependencies "
                     "WHERE class IN (0, 1) ORDER BY 1, 2"_s);
    }

    void addInOrder()
    {
        // For each place, the places of the nodes that have to be made before it.
        QList<QList<qsizetype>> needs(m_nodes.size());
        // A single node has no order, which saves the query.
        if (m_nodes.size() > 1) {
            const Rows rows = readDependencies();
            for (qint64 row = 0; row < rows->rowCount(); ++row) {
                // Defaults and checks are part of their table's text.
                const qint64 from = rows->cell(row, 0).integer;
                // With a check 700 of table 500, m_parents turns 700 into 500, and the need is
                // noted for the table. Other numbers are not in m_parents and stand for
                // themselves.
                const qsizetype place = m_places.value(m_parents.value(from, from), -1);
                const qsizetype need = m_places.value(rows->cell(row, 1).integer, -1);
                // What lies outside the scope has no place. A node that uses itself, such as a
                // recursive function, would otherwise wait for itself.
                if (place >= 0 && need >= 0 && place != need)
                    needs[place].append(need);
            }
        }
        // A script for one object does not touch the foreign keys of other tables.
        const QHash<qsizetype, QStringList> keys
            = m_scope.object ? QHash<qsizetype, QStringList>() : dropsOfKeys();
        for (const qsizetype place : orderByNeed(needs)) {
            const SchemaObject &object = m_nodes[place].object;
            // The drops of the foreign keys stand before that of the table, which the server would
            // refuse while a key still leads to it.
            m_text.create.append(
                {object, m_nodes[place].sql,
                 (keys.value(place) << dropOf(object, "OBJECT_ID")).join(QLatin1Char('\n'))});
        }
    }

    static QString dropOf(const SchemaObject &object, const char *find)
    {
        const QString type = object.kind == ObjectKind::Table ? u"TABLE"_s
            : object.kind == ObjectKind::View                 ? u"VIEW"_s
            : object.kind == ObjectKind::Sequence             ? u"SEQUENCE"_s
                                                              : object.routineType;
        // `find` is the server's function that gives a number for the name, or NULL if there is
        // nothing by it. The drop therefore also runs where the object does not exist yet.
        return batch(u"IF %1(%2) IS NOT NULL DROP %3 %4"_s.arg(
            QLatin1String(find), textLiteral(dialect, qualified(object)), type, qualified(object)));
    }

    // No table goes while the foreign keys of others lead to it.
    QHash<qsizetype, QStringList> dropsOfKeys()
    {
        // Here o is the referenced table and not the owner of the key, so keys from tables in
        // other schemas are found as well.
        const auto rows
            = query(u"SELECT f.referenced_object_id, ps.name, p.name, f.name "
                    "FROM sys.foreign_keys f "
                    "JOIN sys.objects p ON p.object_id = f.parent_object_id "
                    "JOIN sys.schemas ps ON ps.schema_id = p.schema_id "
                    "JOIN sys.objects o ON o.object_id = f.referenced_object_id "
                    "JOIN sys.schemas s ON s.schema_id = o.schema_id "
                    "WHERE %1 ORDER BY f.referenced_object_id, ps.name, f.name"_s.arg(inScope()));
        QHash<qsizetype, QStringList> drops;
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const auto text = [&](int column) { return rows->cell(row, column).toText(); };
            // A constraint has the schema of its table, so OBJECT_ID finds it under that schema
            // and its own name.
            const QString key = qualifyName(dialect, text(1), text(3));
            // What has no node is gathered under -1, which is no node's place.
            drops[m_places.value(rows->cell(row, 0).integer, -1)].append(
                batch(u"IF OBJECT_ID(%1) IS NOT NULL ALTER TABLE %2 DROP CONSTRAINT "
                      "%3"_s.arg(textLiteral(dialect, key), qualifyName(dialect, text(1), text(2)),
                                 quoted(text(3)))));
        }
        return drops;
    }

    void nameWhatIsLeftOut()
    {
        // Triggers on the database itself have no schema and are not in sys.objects, so
        // readModules() does not come across them.
        if (!m_scope.object && m_scope.schema.isEmpty()) {
            const QStringList triggers = firstColumn(
                *query(u"SELECT name FROM sys.triggers WHERE parent_class = 0 ORDER BY name"_s));
            for (const QString &name : triggers)
                m_text.missing.append(u"Trigger %1 of the database"_s.arg(name));
        }
        // What follows is about tables alone.
        if (m_tables.isEmpty())
            return;
        // Data spaces of type PS are partition schemes. Several indexes of a table may lie on one,
        // hence the DISTINCT.
        const auto rows = query(u"SELECT DISTINCT o.object_id FROM sys.indexes i "
                                "JOIN sys.objects o ON o.object_id = i.object_id "
                                "JOIN sys.schemas s ON s.schema_id = o.schema_id "
                                "JOIN sys.data_spaces d ON d.data_space_id = i.data_space_id "
                                "WHERE d.type = 'PS' AND %1"_s.arg(inScope()));
        for (qint64 row = 0; row < rows->rowCount(); ++row)
            miss(rows->cell(row, 0).integer, u"its partitions"_s);
        constexpr int withoutHistory = 12;
        // Server versions up to 12 have no temporal_type, and a query that names it would fail
        // there.
        if (!isNewerThan(withoutHistory))
            return;
        const auto tables = query(
            u"SELECT t.object_id, t.temporal_type, t.is_memory_optimized "
            "FROM sys.tables t JOIN sys.objects o ON o.object_id = t.object_id "
            "JOIN sys.schemas s ON s.schema_id = o.schema_id "
            "WHERE (t.temporal_type <> 0 OR t.is_memory_optimized = 1) AND %1"_s.arg(inScope()));
        for (qint64 row = 0; row < tables->rowCount(); ++row) {
            // Names one thing for each table; one that has both is listed with its history.
            miss(tables->cell(row, 0).integer,
                 tables->cell(row, 1).integer != 0 ? u"its history"_s : u"its place in memory"_s);
        }
    }

    void miss(qint64 id, const QString &what)
    {
        // A number that is not of a table read here, such as that of an indexed view, adds
        // nothing.
        if (const Table *const table = tableOf(id))
            m_text.missing.append(titleOf(objectOf(*table)) + ": "_L1 + what);
    }

    EngineSession &m_session;
    const DdlScope &m_scope;
    QString m_collation; // of the database
    // Only grows, so the places in the two tables of numbers stay right.
    QList<Node> m_nodes; // all that has a place in the order
    QHash<qint64, qsizetype> m_places; // by their numbers on the server
    QHash<qint64, qint64> m_parents; // the table of a default or check
    QList<Table> m_tables;
    // From the server's number to the index in m_tables, which differs from the place in m_nodes.
    QHash<qint64, qsizetype> m_tableOf;
    QList<DdlStatement> m_late; // triggers, behind all that they may use
    DdlText m_text;
};

// Keeps nothing between calls, as the state of a request lives in its own SqlServerDdlReading.
class SqlServerDdl : public EngineDdl
{
public:
    DdlText read(EngineSession &session, const DdlScope &scope) const override
    {
        return SqlServerDdlReading(session, scope).read();
    }
};

std::shared_ptr<const EngineDdl> sqlServerDdl()
{
    return std::make_shared<SqlServerDdl>();
}
