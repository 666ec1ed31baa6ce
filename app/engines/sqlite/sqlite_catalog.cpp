#include "engines/sqlite/sqlite_catalog.h"

#include "engines/catalogue_row.h"
#include "engines/engine_ddl.h"
#include "sql/table_text.h"

using namespace Qt::StringLiterals;

static constexpr Dialect dialect{EngineId::Sqlite};

// A table that does not exist gives no rows here, and so an empty list instead of an error.
static QList<ColumnSummary> columnsOf(EngineSession &session, const QString &table)
{
    const QString name = textLiteral(dialect, table);
    // Hidden are the columns of virtual tables (1) and the computed ones (2, 3).
    const auto rows = session.query(
        u"SELECT name, type, pk, \"notnull\", dflt_value, hidden, "
        "name COLLATE NOCASE IN (SELECT \"from\" FROM pragma_foreign_key_list(%1)), "
        "EXISTS (SELECT 1 FROM pragma_index_list(%1) WHERE origin = 'pk') "
        "FROM pragma_table_xinfo(%1) WHERE hidden <> 1 ORDER BY cid"_s.arg(name));
    enum { Name, Type, KeyPlace, IsNotNull, Default, Hidden, IsForeignKey, HasKeyIndex };
    QList<ColumnSummary> columns;
    // Indexes into columns, not names.
    QList<qsizetype> key;
    for (qint64 number = 0; number < rows->rowCount(); ++number) {
        const CatalogueRow row(*rows, number);
        ColumnSummary column;
        column.name = row.text(Name);
        column.fullType = row.text(Type);
        column.dataType = column.fullType;
        // pk is 0 outside the key, else the place in it: 1, 2 and so on.
        column.isPrimaryKey = row.is(KeyPlace);
        column.isForeignKey = row.is(IsForeignKey);
        column.isNullable = !row.is(IsNotNull);
        // The query has already dropped 1, so what is not 0 here is computed.
        column.isGenerated = row.is(Hidden);
        // NULL means that no DEFAULT was declared. An empty string as default arrives as two
        // quotes, so the two cases stay apart.
        if (!row.isNull(Default))
            column.defaultValue = row.text(Default);
        // Must run before the append: the size is still the index that this column is about to
        // get.
        if (column.isPrimaryKey)
            key.append(columns.size());
        columns.append(column);
    }
    // A key without an index is the number of the row itself.
    if (key.size() == 1 && !CatalogueRow(*rows, 0).is(HasKeyIndex)
        && columns[key.first()].fullType.compare("INTEGER"_L1, Qt::CaseInsensitive) == 0) {
        // Such a column is another name for the rowid, and SQLite fills it in when an insert
        // leaves it out. INT PRIMARY KEY and tables WITHOUT ROWID do not get here, as their key
        // has an index. Row 0 can answer for the whole table: HasKeyIndex is the same in each row,
        // and a key of one column proves that there is a row.
        columns[key.first()].isAutomatic = true;
        columns[key.first()].isNullable = false;
    }
    return columns;
}

static bool counts(const QString &key)
{
    return key.contains("AUTOINCREMENT"_L1, Qt::CaseInsensitive);
}

// What only the text tells: the words of keys and columns, where it says the same as the catalogue.
static void addFromText(TableDefinition &definition, EngineSession &session, const TableText &text)
{
    for (ColumnDefinition &column : definition.columns) {
        const TableTextColumn *written = text.column(column.name);
        // A column that the parser did not find keeps what the catalogue told.
        if (!written)
            continue;
        column.generatedAs = written->generatedAs();
        column.isAutoIncrement = counts(written->clause(ClauseKind::PrimaryKey));
        if (const auto key = written->reference())
            definition.foreignKeys.append(*key);
    }
    for (const TableTextConstraint &constraint : text.constraints) {
        if (constraint.kind == TableTextConstraint::PrimaryKey) {
            definition.primaryKeyName = constraint.name;
            for (ColumnDefinition &column : definition.columns) {
                // A table constraint such as PRIMARY KEY (id AUTOINCREMENT) names its column only
                // here. Comparing with the whole key marks id when the key is exactly [id], and no
                // column of a composite key.
                column.isAutoIncrement
                    = definition.primaryKey == QStringList{column.name} && counts(constraint.text);
            }
        }
        if (const auto key = constraint.reference())
            definition.foreignKeys.append(*key);
    }
    // A key may leave out the columns that it leads to: then they are the other's primary key.
    for (ForeignKey &key : definition.foreignKeys) {
        if (!key.toColumns.isEmpty())
            continue;
        // Ordered by pk, the names pair up with fromColumns by place. If the other table does not
        // exist, the list stays empty.
        key.toColumns = firstColumn(
            *session.query(u"SELECT name FROM pragma_table_info(%1) WHERE pk > 0 ORDER BY pk"_s.arg(
                textLiteral(dialect, key.toTable))));
    }
}

class SqliteCatalog : public EngineCatalog
{
public:
    bool readsWhereItStands() const override
    {
        return false;
    } // the session is its file, whatever the tree calls it

    // The path that the session was opened with serves as the name of the database, and below as
    // that of its only schema.
    QStringList databases(EngineSession &session) const override
    {
        return {session.state().database};
    }

    QStringList schemas(EngineSession &, const QString &database) const override
    {
        return {database};
    }

    // The result has one list per table, in the order asked, so callers can match them by index.
    QList<QList<ColumnSummary>> columns(EngineSession &session,
                                        const QList<TableName> &tables) const override
    {
        QList<QList<ColumnSummary>> lists;
        for (const TableName &table : tables)
            lists.append(columnsOf(session, table.name));
        return lists;
    }

    QList<ForeignKeyColumn> foreignKeys(EngineSession &session,
                                        const QStringList &schemas) const override
    {
        if (schemas.isEmpty())
            return {};
        // A key may leave out the columns that it leads to: then they are the parent's primary key.
        // Virtual tables (without a root page) have no keys, and may need a module that is not
        // there.
        const auto rows = session.query(uR"(
        SELECT child.name, key.id, key.seq, key."from", coalesce(parent.name, key."table"),
            coalesce(key."to", (SELECT name FROM pragma_table_info(parent.name)
                WHERE pk = key.seq + 1))
        FROM sqlite_master child
        JOIN pragma_foreign_key_list(child.name) key
        LEFT JOIN sqlite_master parent ON parent.type = 'table' AND parent.rootpage > 0
            AND parent.name = key."table" COLLATE NOCASE
        WHERE child.type = 'table' AND child.rootpage > 0
        ORDER BY child.name, key.id DESC, key.seq)"_s);
        // SQLite numbers the keys of a table from the last declared one, so the descending id
        // restores the order of declaration. Rows of one key are adjacent, with seq rising from 0;
        // the loop relies on both.
        enum { FromTable, Key, Position, FromColumn, ToTable, ToColumn };
        QList<ForeignKeyColumn> keys;
        QStringList names; // of the table at hand
        for (qint64 number = 0; number < rows->rowCount(); ++number) {
            const CatalogueRow row(*rows, number);
            const QString table = row.text(FromTable);
            // Twins are counted within one table. This has to come before the append below, while
            // keys.last() is still the row before.
            if (keys.isEmpty() || keys.last().fromTable != table)
                names.clear();
            const int position = int(row.number(Position)) + 1;
            // Keys of SQLite may have no name, and none is told. Two can begin with the same
            // column.
            if (position == 1) {
                // Two keys of orders that both begin with customer_id become fk_orders_customer_id
                // and fk_orders_customer_id_2. The list takes the bare name each time, so a third
                // one counts two twins and ends in _3.
                const QString name = u"fk_"_s + table + QLatin1Char('_') + row.text(FromColumn);
                const qsizetype twins = names.count(name);
                names.append(name);
                keys.append({twins == 0 ? name : u"%1_%2"_s.arg(name, QString::number(twins + 1))});
            } else {
                // A further column of a composite key belongs to the key of the row before and
                // repeats its name.
                keys.append({keys.last().constraint});
            }
            ForeignKeyColumn &key = keys.last();
            key.fromSchema = schemas.first();
            key.fromTable = table;
            key.fromColumn = row.text(FromColumn);
            key.toSchema = schemas.first();
            key.toTable = row.text(ToTable);
            key.toColumn = row.text(ToColumn);
            key.position = position;
        }
        return keys;
    }

    TableDefinition readTable(EngineSession &session, const TableName &table) const override
    {
        const QString name = textLiteral(dialect, table.name);
        // The comparison yields 0 for the table and 1 for the rest, which puts the CREATE TABLE
        // text first.
        const auto texts = session.query(u"SELECT sql, type = 'table', name FROM sqlite_master "
                                         "WHERE tbl_name = %1 COLLATE NOCASE AND sql IS NOT NULL "
                                         "AND type IN ('table', 'index', 'trigger') "
                                         "ORDER BY type <> 'table', rowid"_s.arg(name));
        // The name of a view finds at most its triggers, so the first row is then no table.
        if (texts->rowCount() == 0 || texts->cell(0, 1).integer == 0)
            throwNotFound({.name = table.name});
        // The name as the file spells it, since the search ignores case.
        TableDefinition definition{.schema = table.schema, .name = texts->cell(0, 2).toText()};
        definition.texts = firstColumn(*texts);

        const auto columns = session.query(
            u"SELECT name, type, \"notnull\", dflt_value, pk "
            "FROM pragma_table_xinfo(%1) WHERE hidden <> 1 ORDER BY cid"_s.arg(name));
        enum { Name, Type, IsNotNull, Default, KeyPlace };
        // Columns arrive in table order, but the map sorts by place in the key: for a table (a, b)
        // with PRIMARY KEY (b, a), values() gives b, a.
        QMap<qint64, QString> key;
        for (qint64 number = 0; number < columns->rowCount(); ++number) {
            const CatalogueRow row(*columns, number);
            definition.columns.append({.name = row.text(Name),
                                       .type = row.text(Type),
                                       .isNullable = !row.is(IsNotNull),
                                       .defaultValue = row.text(Default)});
            // DEFAULT NULL does the same as no default, so both are told alike.
            if (row.text(Default).compare("NULL"_L1, Qt::CaseInsensitive) == 0)
                definition.columns.last().defaultValue.clear();
            if (const qint64 place = row.number(KeyPlace); place > 0)
                key.insert(place, row.text(Name));
        }
        definition.primaryKey = key.values();

        // Only indexes that make plain columns unique across the whole table count: partial ones
        // and those over expressions or the rowid (cid below 0) are left out.
        const auto indexes = session.query(uR"(
        SELECT i.name, i.origin = 'u', c.name FROM pragma_index_list(%1) i
        JOIN pragma_index_xinfo(i.name) c ON c.key
        WHERE i."unique" AND NOT i.partial AND i.origin <> 'pk' AND NOT EXISTS (
            SELECT 1 FROM pragma_index_xinfo(i.name) WHERE key AND cid < 0)
        ORDER BY i.seq DESC, c.seqno)"_s.arg(name));
        for (qint64 row = 0; row < indexes->rowCount(); ++row) {
            const bool isConstraint = indexes->cell(row, 1).integer != 0;
            const auto nameAt
                = [&indexes](qint64 place) { return indexes->cell(place, 0).toText(); };
            // There is one row per index column, so a new key starts where the index name changes.
            // The names must come from the rows, as a constraint's key is stored without one.
            if (row == 0 || nameAt(row) != nameAt(row - 1)) {
                definition.uniqueKeys.append(UniqueKey{
                    .name = isConstraint ? QString() : nameAt(row), .isConstraint = isConstraint});
            }
            definition.uniqueKeys.last().columns.append(indexes->cell(row, 2).toText());
        }
        // Unlike above, this takes only what CREATE INDEX made, be it unique, partial or neither.
        // Expressions have no column name and are skipped.
        const auto named = session.query(
            u"SELECT DISTINCT c.name, i.name FROM pragma_index_list(%1) i "
            "JOIN pragma_index_xinfo(i.name) c ON c.key AND c.cid >= 0 WHERE i.origin = 'c'"_s.arg(
                name));
        for (qint64 row = 0; row < named->rowCount(); ++row)
            definition.indexesOfColumns.insert(named->cell(row, 0).toText(),
                                               named->cell(row, 1).toText());
        // Must come last, as it looks up the columns and compares the primary key gathered above.
        addFromText(definition, session, TableText(dialect, definition.texts.first()));
        return definition;
    }

protected:
    // The schema is only a label taken from the first entry, so schemas must not be empty once an
    // object of a wanted kind is found.
    QList<SchemaObject> relations(EngineSession &session, const QStringList &schemas,
                                  const QList<ObjectKind> &kinds) const override
    {
        // What the library itself keeps in the file, and Android's own table.
        const auto rows = session.query(
            u"SELECT name, type = 'view' FROM sqlite_master "
            "WHERE type IN ('table', 'view') AND lower(substr(name, 1, 7)) <> 'sqlite_' "
            "AND NOT (type = 'table' AND name = 'android_metadata') ORDER BY name"_s);
        QList<SchemaObject> objects;
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const ObjectKind kind
                = rows->cell(row, 1).integer != 0 ? ObjectKind::View : ObjectKind::Table;
            if (kinds.contains(kind)) {
                objects.append(
                    {.kind = kind, .schema = schemas.first(), .name = rows->cell(row, 0).toText()});
            }
        }
        return objects;
    }
};

std::shared_ptr<const EngineCatalog> sqliteCatalog()
{
    return std::make_shared<SqliteCatalog>();
}
