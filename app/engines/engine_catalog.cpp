/*
 * Holds the parts of catalogue reading that engines share. objects() gathers relations and
 * routines from an engine's overrides and sorts them as one list; the virtual functions here
 * answer "nothing" for engines that do not override them. The free functions turn result rows into
 * lists and maps, reading the cells by position, so a query must return its columns in the
 * expected order.
 */
#include "engines/engine_catalog.h"

#include "engines/catalogue_row.h"

QList<SchemaObject> EngineCatalog::objects(EngineSession &session, const QStringList &schemas,
                                           const QList<ObjectKind> &kinds) const
{
    QList<SchemaObject> objects;
    if (schemas.isEmpty())
        return objects;
    QList<ObjectKind> relationKinds = kinds;
    // Routines have a reader of their own. Taking them out can leave no kind at all, and
    // relations() must not be called with an empty list: asking for routines alone skips it.
    const bool wantsRoutines = relationKinds.removeAll(ObjectKind::Routine) > 0;
    if (!relationKinds.isEmpty())
        objects = relations(session, schemas, relationKinds);
    if (wantsRoutines)
        objects += routines(session, schemas);
    sortByName(objects);
    return objects;
}

bool EngineCatalog::hasHeirs(EngineSession &, const TableName &) const
{
    return false;
}

QMap<QString, TableName> EngineCatalog::takenAlong(EngineSession &, const SchemaObject &) const
{
    return {};
}

QStringList EngineCatalog::overloads(EngineSession &, const SchemaObject &) const
{
    return {};
}

QStringList EngineCatalog::extensions(EngineSession &) const
{
    return {};
}

QList<SchemaObject> EngineCatalog::routines(EngineSession &, const QStringList &) const
{
    return {};
}

// Folds each name once, not at every comparison.
template <typename Entry, typename KeyOf> static void sortByKey(QList<Entry> &entries, KeyOf keyOf)
{
    std::vector<std::pair<QString, Entry>> keyed;
    keyed.reserve(size_t(entries.size()));
    for (Entry &entry : entries) {
        // The key has to be made first: the next line moves the entry's contents away.
        QString key = keyOf(entry);
        keyed.emplace_back(std::move(key), std::move(entry));
    }
    std::stable_sort(keyed.begin(), keyed.end(),
                     [](const auto &one, const auto &other) { return one.first < other.first; });
    // The list kept its size while its entries were moved out, so the sorted ones go back into the
    // same places.
    std::transform(keyed.begin(), keyed.end(), entries.begin(),
                   [](auto &pair) { return std::move(pair.second); });
}

// Names that differ only in letter case keep one order at every reading.
void sortByName(QStringList &names)
{
    // The exact name behind the folded one breaks ties: "Users" and "users" both fold to "users",
    // then "U" sorts before "u". The null character sorts below all others, so "a" stays ahead of
    // "ab" whatever follows it.
    sortByKey(names, [](const QString &name) { return name.toLower() + QChar::Null + name; });
}

void sortByName(QList<SchemaObject> &objects)
{
    // The type tells a function from a procedure of the same name.
    sortByKey(objects, [](const SchemaObject &object) {
        // The type comes before the exact spelling, so routines of one type stay together under a
        // folded name. An object without a type precedes them.
        return object.name.toLower() + QChar::Null + object.routineType + QChar::Null + object.name;
    });
}

QStringList firstColumn(const ResultTable &table)
{
    QStringList texts;
    for (qint64 row = 0; row < table.rowCount(); ++row)
        texts.append(table.cell(row, 0).toText());
    return texts;
}

QMap<QString, TableName> tablesByText(const ResultTable &rows)
{
    QMap<QString, TableName> tables;
    for (qint64 row = 0; row < rows.rowCount(); ++row) {
        // When a text comes twice, the later row replaces the earlier one.
        tables.insert(rows.cell(row, 0).toText(),
                      {rows.cell(row, 1).toText(), rows.cell(row, 2).toText()});
    }
    return tables;
}

QList<ForeignKeyColumn> foreignKeyColumns(const ResultTable &rows)
{
    // The order of these names is the order of the query's columns; change both together.
    enum { Constraint, FromSchema, FromTable, FromColumn, ToSchema, ToTable, ToColumn, Position };
    QList<ForeignKeyColumn> keys;
    for (qint64 number = 0; number < rows.rowCount(); ++number) {
        const CatalogueRow row(rows, number);
        keys.append({.constraint = row.text(Constraint),
                     .fromSchema = row.text(FromSchema),
                     .fromTable = row.text(FromTable),
                     .fromColumn = row.text(FromColumn),
                     .toSchema = row.text(ToSchema),
                     .toTable = row.text(ToTable),
                     .toColumn = row.text(ToColumn),
                     .position = row.text(Position).toInt()});
    }
    // Brings the columns of a composite key next to each other. The position is compared as a
    // number, so 10 comes after 9.
    std::stable_sort(keys.begin(), keys.end(), [](const auto &one, const auto &other) {
        return std::tie(one.fromSchema, one.fromTable, one.constraint, one.position)
            < std::tie(other.fromSchema, other.fromTable, other.constraint, other.position);
    });
    return keys;
}
