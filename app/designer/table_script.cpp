/*
 * Compares a table with its edited draft and builds the SQL that leads from one to the other. The
 * constructor of TableChanges does the whole comparison: it sorts the columns into kept, removed
 * and added, and collects the keys that go and come. buildModifyTableScript hands the result to
 * the script writer of the dialect, which asks it for quoted names, clauses, renames and keys.
 * buildCreateTableSql compares nothing, but shares clausesOf and foreignKeyOf, so that a column
 * reads alike in both kinds of script.
 */
#include "designer/table_script.h"

#include "designer/table_changes.h"
#include "sql/names.h"
#include "sql/table_text.h"
#include "sql/types.h"

using namespace Qt::StringLiterals;

TableDraft newTableDraft(const DesignedServer &server, const QString &schema)
{
    // The Postgres engines leave the switch and share the last line, where the type depends on the
    // server: uuid if it can make them, else bigint.
    const auto idType = [&server]() -> QString {
        switch (server.dialect.engine) {
        case EngineId::Sqlite:
            return u"integer"_s;
        case EngineId::MySql:
        case EngineId::SqlServer:
            return u"int"_s;
        case EngineId::Oracle:
            return u"NUMBER"_s;
        case EngineId::Postgres:
        case EngineId::CockroachDb:
        case EngineId::YugabyteDb:
            break;
        }
        return server.makesUuids ? u"uuid"_s : u"bigint"_s;
    };
    ColumnDraft id{.name = u"id"_s, .type = idType()};
    id.isPrimaryKey = true;
    id.notNull = true;
    // Both flags are worked out from the type, which must be set before them.
    id.uuidDefault = server.canMakeUuid(id.type);
    // Redshift counts in its own way.
    id.autoIncrement = server.makesUuids && canAutoIncrement(server.dialect, id.type);
    TableDraft draft{.schema = schema};
    draft.columns.append(id);
    return draft;
}

ColumnDraft newColumnDraft(const Dialect &dialect)
{
    return {.type = isSqliteType(dialect) ? u"text"_s
                : isOracleType(dialect)   ? u"VARCHAR2(255)"_s
                                          : u"varchar(255)"_s};
}

QString noChanges()
{
    return u"-- No changes"_s;
}

bool KeptColumn::changesType() const
{
    // Another spelling is no change if typesEquivalent takes both for the same type, so no script
    // rewrites a column for it.
    return now.type != before.type && !typesEquivalent(now.type, before.type);
}

bool KeptColumn::changesDefault() const
{
    // DEFAULT NULL counts as no default, so going from one to the other writes nothing. The uuid
    // flag needs its own comparison: writtenDefault is empty for such a column, just as for one
    // without a default.
    const auto written = [](const ColumnDraft &column) {
        return column.defaultsToNull() ? QString() : column.writtenDefault();
    };
    return written(now) != written(before) || now.uuidDefault != before.uuidDefault;
}

// Builds the key that a column's form asks for. A key that the column alone already has is the
// starting point, so its name and its ON UPDATE action survive a new target.
static ForeignKey foreignKeyOf(const Dialect &dialect, const ColumnDraft &column,
                               const QString &table, const QList<ForeignKey> &present)
{
    ForeignKey key;
    const auto old = std::ranges::find_if(present, [&column](const ForeignKey &one) {
        return one.columns == QStringList{column.existingName};
    });
    if (old != present.end())
        key = *old; // with all that the form does not show
    const auto isTaken = [&present](const QString &name) {
        return std::ranges::any_of(present,
                                   [&name](const ForeignKey &one) { return one.name == name; });
    };
    // MySQL wants the names of one database to differ, but lets a table keep them that is renamed.
    // Those that it gives itself go along.
    if (old == present.end() && !isMySqlType(dialect)) {
        // For the column user_id of orders this gives fk_orders_user_id, and if the table has a
        // key of that name, fk_orders_user_id_2, then _3 and so on.
        const QString name = u"fk_"_s + table + QLatin1Char('_') + column.writtenName();
        key.name = name;
        for (int number = 2; isTaken(key.name); ++number)
            key.name = name + QLatin1Char('_') + QString::number(number);
    }
    // Set for a reused key too, since the column may have a new name and the target may have
    // changed.
    key.columns = {column.writtenName()};
    key.toSchema = column.referencedSchema;
    key.toTable = column.referencedTable;
    key.toColumns = {column.referencedColumn};
    key.onDelete = column.onDeleteAction;
    return key;
}

QString namedForeignKey(const Dialect &dialect, const QString &schema, const ForeignKey &key)
{
    const QString clause = foreignKeyClause(dialect, schema, key);
    return key.name.isEmpty()
        ? clause
        : u"CONSTRAINT "_s + quoteIdentifier(dialect, key.name) + QLatin1Char(' ') + clause;
}

static bool haveSameReference(const ColumnDraft &one, const ColumnDraft &other)
{
    // A reference without its table or column counts as none, so two unfinished ones are alike and
    // lead to no change.
    if (!one.hasReference() || !other.hasReference())
        return one.hasReference() == other.hasReference();
    return std::tie(one.referencedSchema, one.referencedTable, one.referencedColumn,
                    one.onDeleteAction)
        == std::tie(other.referencedSchema, other.referencedTable, other.referencedColumn,
                    other.onDeleteAction);
}

TableChanges::TableChanges(const DesignedServer &server, const TableDefinition &table,
                           const TableDraft &draft)
    : server(server)
    , dialect(server.dialect)
    , table(table)
{
    const TableDraft before = draftOf(dialect, table);
    // draftOf makes one row per column in the same order, so index i means the same column in both
    // lists.
    for (qsizetype i = 0; i < before.columns.size(); ++i)
        compareColumn(table.columns[i], before.columns[i], draft);
    for (const ColumnDraft &column : draft.columns) {
        // A new column that was taken back before Save leaves no trace. Existing ones were dealt
        // with in the loop above.
        if (column.isRemoved || !column.existingName.isEmpty())
            continue;
        // Its UNIQUE is part of the column's own definition and is not put into newUniqueColumns.
        added.append(column);
        if (column.hasReference())
            newForeignKeys.append(foreignKeyOf(dialect, column, table.name, table.foreignKeys));
    }
    comparePrimaryKey(draft);
    changesComment = draft.comment.trimmed() != table.comment.trimmed();
    comment = draft.comment.trimmed();
    // newName stays empty while the table keeps its name, and the script writers test for that.
    if (const QString name = draft.writtenName(); name != table.name)
        newName = name;
}

void TableChanges::compareColumn(const ColumnDefinition &definition, const ColumnDraft &before,
                                 const TableDraft &draft)
{
    const auto now
        = std::ranges::find(draft.columns, before.existingName, &ColumnDraft::existingName);
    if (now == draft.columns.end() || now->isRemoved) {
        removed.append(definition);
        return;
    }
    kept.append({definition, before, *now});
    const QStringList alone{before.existingName};
    if (before.unique && !now->unique) {
        // Several keys may cover the same single column. All of them must go, or it would stay
        // unique.
        for (const UniqueKey &key : std::as_const(table.uniqueKeys)) {
            if (key.columns == alone)
                lostUniqueKeys.append(key);
        }
    } else if (now->unique && !before.unique) {
        newUniqueColumns.append(now->writtenName());
    }
    if (haveSameReference(before, *now))
        return;
    // The form shows the first one. Others of the same column stay.
    const auto shown = std::ranges::find(table.foreignKeys, alone, &ForeignKey::columns);
    // A changed reference fills both lists: the shown key goes, and its successor comes with what
    // foreignKeyOf took over from it. Clearing the reference fills the first list alone.
    if (shown != table.foreignKeys.end())
        lostForeignKeys.append(*shown);
    if (now->hasReference())
        newForeignKeys.append(foreignKeyOf(dialect, *now, table.name, table.foreignKeys));
}

void TableChanges::comparePrimaryKey(const TableDraft &draft)
{
    // The old order counts: an index over (b, a) is not one over (a, b).
    for (const QString &column : std::as_const(table.primaryKey)) {
        // A key over (b, a) whose b leaves while c joins becomes (a, c): old members keep their
        // order and new ones follow in the draft's order. A mere rename puts the new name into the
        // list but does not count as a change of the key.
        const auto now = std::ranges::find(draft.columns, column, &ColumnDraft::existingName);
        if (now != draft.columns.end() && !now->isRemoved && now->isPrimaryKey)
            primaryKey.append(now->writtenName());
        else
            changesPrimaryKey = true;
    }
    for (const ColumnDraft &column : draft.columns) {
        if (!column.isRemoved && column.isPrimaryKey
            && !table.primaryKey.contains(column.existingName)) {
            primaryKey.append(column.writtenName());
            changesPrimaryKey = true;
        }
    }
    primaryKeyName = table.primaryKeyName;
    if (primaryKeyName.isEmpty()) {
        // A key without a name gets pk_orders_id if it has the one column id, and pk_orders if it
        // has several.
        primaryKeyName = u"pk_"_s + table.name;
        if (primaryKey.size() == 1)
            primaryKeyName += QLatin1Char('_') + primaryKey.first();
    }
}

QString TableChanges::qualifiedTable() const
{
    return qualifyName(dialect, table.schema, table.name);
}

QString TableChanges::quoted(const QString &name) const
{
    return quoteIdentifier(dialect, name);
}

QString TableChanges::quotedList(const QStringList &names) const
{
    return quoteIdentifiers(dialect, names);
}

static ColumnClauses clausesOf(const ColumnDraft &column)
{
    // The column's definition as the draft has it, for new tables and added columns. NOT NULL
    // gives way to an explicit DEFAULT NULL, as the two contradict each other.
    return {.name = column.writtenName(),
            .type = column.type,
            .defaultValue = column.writtenDefault(),
            .check = column.hasCheck ? column.checkExpression : QString(),
            .autoIncrement = column.autoIncrement,
            .uuidDefault = column.uuidDefault,
            .notNull = column.notNull && !column.defaultsToNull(),
            .unique = column.unique};
}

QString TableChanges::definitionOf(const ColumnDraft &column) const
{
    return buildColumnDefinition(dialect, clausesOf(column));
}

QString TableChanges::defaultOf(const ColumnDraft &column) const
{
    if (column.uuidDefault)
        return u"DEFAULT "_s + uuidDefaultExpression(dialect);
    // Empty for no default and for DEFAULT NULL alike; a caller then leaves the clause out.
    const QString text = column.defaultsToNull() ? QString() : column.writtenDefault();
    return text.isEmpty() ? QString() : defaultClause(dialect, text, column.type);
}

// Puts the renames into an order in which each new name is free when its turn comes. With a to b
// and b to c, the first has to wait because b is still in use, so b to c is done first.
QList<std::pair<QString, QString>> TableChanges::renames() const
{
    using Step = std::pair<QString, QString>;
    QList<Step> waiting;
    for (const KeptColumn &column : kept) {
        if (column.isRenamed())
            waiting.append({column.definition.name, column.now.writtenName()});
    }
    // A name that a column keeps, or that two want, is for the server to refuse.
    const auto isFree = [&waiting](const Step &step) {
        return std::ranges::none_of(waiting, [&step](const Step &other) {
            return other.first != step.first // some engines do not tell "A" from "a"
                && other.first.compare(step.second, Qt::CaseInsensitive) == 0;
        });
    };
    QList<Step> steps;
    QList<Step> stepsBack;
    while (!waiting.isEmpty()) {
        // find_if stops at the end if every waiting step needs a name that another one still
        // holds, which makes the index equal to the size.
        const qsizetype next = std::ranges::find_if(waiting, isFree) - waiting.begin();
        const bool isCircle = next == waiting.size();
        const auto [before, now] = waiting.takeAt(isCircle ? 0 : next);
        if (!isCircle) {
            steps.append({before, now});
            continue;
        }
        // One stands aside until all others have their names.
        const QString aside = u"_temp_"_s + before;
        steps.append({before, aside});
        stepsBack.append({aside, now});
    }
    return steps + stepsBack;
}

QString TableChanges::alter(const QString &action) const
{
    return u"ALTER TABLE "_s + qualifiedTable() + QLatin1Char(' ') + action + QLatin1Char(';');
}

QStringList TableChanges::addedKeys() const
{
    QStringList statements;
    const auto add = [&](const QString &name, const QString &key) {
        const QString constraint = name.isEmpty() ? name : u"CONSTRAINT "_s + quoted(name) + u' ';
        statements.append(alter(u"ADD "_s + constraint + key));
    };
    // The primary and unique keys come before the foreign keys, because a reference to this same
    // table may need one of them. An empty primaryKey means that the old key goes without a
    // successor.
    if (changesPrimaryKey && !primaryKey.isEmpty()) {
        // Oracle gets the stored name or none at all, never the made-up one.
        add(isOracleType(dialect) ? table.primaryKeyName : primaryKeyName,
            u"PRIMARY KEY ("_s + quotedList(primaryKey) + QLatin1Char(')'));
    }
    for (const QString &column : newUniqueColumns) {
        add(u"uq_"_s + table.name + QLatin1Char('_') + column,
            u"UNIQUE ("_s + quoted(column) + QLatin1Char(')'));
    }
    for (const ForeignKey &key : newForeignKeys)
        add(key.name, foreignKeyClause(dialect, table.schema, key));
    return statements;
}

bool TableChanges::losesOneOf(const QStringList &columns) const
{
    return std::ranges::any_of(removed, [&columns](const ColumnDefinition &column) {
        return columns.contains(column.name);
    });
}

const ColumnDefinition *TableChanges::sourceOf(const ColumnDraft &column) const
{
    const auto source
        = std::ranges::find(table.columns, column.sourceName, &ColumnDefinition::name);
    // Points into table.columns, so it holds no longer than that list stays as it is. Null if no
    // column has the name.
    return source == table.columns.end() ? nullptr : &*source;
}

QString buildModifyTableScript(const DesignedServer &server, const TableDefinition &table,
                               const TableDraft &draft)
{
    const TableChanges changes(server, table, draft);
    const QString script = isSqliteType(server.dialect) ? sqliteScript(changes)
        : isMySqlType(server.dialect)                   ? mySqlScript(changes)
        : isSqlServerType(server.dialect)               ? sqlServerScript(changes)
        : isOracleType(server.dialect)                  ? oracleScript(changes)
                                                        : postgresScript(changes);
    // Without any change the writer returns an empty text, and the reader gets a comment in its
    // place.
    return script.isEmpty() ? noChanges() : script;
}

bool canModifyTable(const Dialect &dialect, const TableDefinition &table)
{
    // The scripts for SQLite and MySQL work from the stored text of the table, so without one they
    // cannot be written. The other engines do without.
    if (table.texts.isEmpty())
        return !isSqliteType(dialect) && !isMySqlType(dialect);
    const TableText text(dialect, table.texts.first());
    // The text must also give the same columns in the same order as the definition, or a change
    // could hit the wrong line.
    return text.isUnderstood()
        && std::ranges::equal(text.columns, table.columns, {}, &TableTextColumn::name,
                              &ColumnDefinition::name);
}

QString buildCreateTableSql(const DesignedServer &server, const TableDraft &draft)
{
    const Dialect &dialect = server.dialect;
    const QString name = draft.writtenName();
    QStringList key;
    QStringList lines;
    // The key's columns are counted before any line is written: a key of one column stands in that
    // column's line, a longer one gets a line of its own behind all columns.
    for (const ColumnDraft &column : draft.columns) {
        if (column.isPrimaryKey)
            key.append(quoteIdentifier(dialect, column.writtenName()));
    }
    for (const ColumnDraft &column : draft.columns) {
        ColumnClauses clauses = clausesOf(column);
        clauses.isPrimaryKey = column.isPrimaryKey && key.size() == 1;
        lines.append(buildColumnDefinition(dialect, clauses));
    }
    if (key.size() > 1) {
        const bool isNamed = isPostgresFamilyType(dialect) || isSqlServerType(dialect);
        const QString constraint = isNamed
            ? u"CONSTRAINT %1 "_s.arg(quoteIdentifier(dialect, u"pk_"_s + name))
            : QString();
        lines.append(constraint + u"PRIMARY KEY ("_s + key.join(", "_L1) + QLatin1Char(')'));
    }
    for (const ColumnDraft &column : draft.columns) {
        if (!column.hasReference())
            continue;
        // A new table has no keys yet, so nothing is reused and the first name is free.
        const ForeignKey foreignKey = foreignKeyOf(dialect, column, name, {});
        lines.append(namedForeignKey(dialect, draft.schema, foreignKey));
    }
    // A draft without a schema is written to public on the Postgres family; elsewhere the name
    // stays without one.
    const QString schema
        = draft.schema.isEmpty() && isPostgresFamilyType(dialect) ? u"public"_s : draft.schema;
    return u"CREATE TABLE "_s + qualifyName(dialect, schema, name) + u" (\n  "_s
        + lines.join(",\n  "_L1) + u"\n);"_s;
}
