/*
 * Reads the tables of a schema or of a whole database, then their columns and foreign keys,
 * through an engine catalog, and turns the keys into relations. A relation holds places, not
 * names: indexes into the list of tables and into the columns of each. So the tables must be in
 * their final order before the relations are built, and sorting or removing tables afterwards
 * would make the relations point elsewhere.
 */
#include "designer/erd/erd_model.h"

#include <set>

// Only schema and name are compared, letter case included, so a table whose columns have changed
// is still found.
int ErdModel::placeOf(const ErdTable &table) const
{
    const auto found = std::find_if(tables.begin(), tables.end(), [&table](const ErdTable &one) {
        return one.name == table.name && one.schema == table.schema;
    });
    return found == tables.end() ? -1 : int(found - tables.begin());
}

// Finds names as they are written and, where there is none, without regard to letter case: SQLite
// answers them as the REFERENCES clause has them.
class PlacesByName
{
public:
    void add(const QString &schema, const QString &name, int place)
    {
        m_exact.insert({schema, name}, place);
        const Key folded{schema.toCaseFolded(), name.toCaseFolded()};
        // The first table keeps the folded name. With "Orders" at place 0 and "ORDERS" at 1, a
        // search for "orders" gives 0, while "ORDERS" still gives 1 by its exact name.
        if (!m_folded.contains(folded))
            m_folded.insert(folded, place);
    }
    int find(const QString &schema, const QString &name) const
    {
        const auto exact = m_exact.constFind({schema, name});
        if (exact != m_exact.constEnd())
            return *exact;
        return m_folded.value({schema.toCaseFolded(), name.toCaseFolded()}, -1);
    }

private:
    using Key = std::pair<QString, QString>;
    QHash<Key, int> m_exact;
    QHash<Key, int> m_folded;
};

static int columnCalled(const QList<ColumnSummary> &columns, const QString &name)
{
    // The exact pass goes through all columns before case is ignored, so "ID" finds the column
    // "ID" even if "id" stands before it.
    for (const Qt::CaseSensitivity sensitivity : {Qt::CaseSensitive, Qt::CaseInsensitive}) {
        for (int i = 0; i < columns.size(); ++i) {
            if (columns[i].name.compare(name, sensitivity) == 0)
                return i;
        }
    }
    return -1;
}

// Keys over several columns count with their first pair. What leads out of the tables is left out.
static QList<ErdRelation> erdRelations(const QList<ErdTable> &tables,
                                       const QList<ForeignKeyColumn> &keys)
{
    PlacesByName places;
    for (int i = 0; i < tables.size(); ++i)
        places.add(tables[i].schema, tables[i].name, i);
    QList<ErdRelation> relations;
    std::set<ErdRelation> known;
    for (const ForeignKeyColumn &key : keys) {
        if (key.position != 1)
            continue;
        const int from = places.find(key.fromSchema, key.fromTable);
        const int to = places.find(key.toSchema, key.toTable);
        if (from < 0 || to < 0)
            continue;
        const ErdRelation relation{from, columnCalled(tables[from].columns, key.fromColumn), to,
                                   columnCalled(tables[to].columns, key.toColumn)};
        // The set only tells repeated relations; the list keeps the order of the keys. Two foreign
        // keys over the same pair of columns give one relation.
        if (relation.fromColumn >= 0 && relation.toColumn >= 0 && known.insert(relation).second)
            relations.append(relation);
    }
    return relations;
}

ErdModel readErdModel(const EngineCatalog &catalog, EngineSession &session, const ErdScope &scope)
{
    const QStringList schemas = scope.schema.isEmpty()
        ? catalog.userSchemas(session, scope.database)
        : QStringList{scope.schema};
    QList<SchemaObject> objects = catalog.objects(session, schemas, {ObjectKind::Table});
    // Puts the tables in the order of the schemas; being stable, the sort keeps the catalog's
    // order within each schema.
    std::stable_sort(objects.begin(), objects.end(), [&](const auto &one, const auto &other) {
        return schemas.indexOf(one.schema) < schemas.indexOf(other.schema);
    });
    QList<TableName> names;
    for (const SchemaObject &object : std::as_const(objects))
        names.append({object.schema, object.name});

    ErdModel model;
    // The lists are matched to the names by place alone, so the catalog has to answer with one
    // list for each name, in the same order.
    QList<QList<ColumnSummary>> columns = catalog.columns(session, names);
    for (qsizetype i = 0; i < names.size(); ++i)
        model.tables.append({names[i].schema, names[i].name, std::move(columns[i])});
    try {
        // The assignment comes after both calls have succeeded, so an error leaves the relations
        // empty and the tables as they were read.
        model.relations = erdRelations(model.tables, catalog.foreignKeys(session, schemas));
    } catch (const EngineError &error) {
        if (error.kind != EngineError::Server && error.kind != EngineError::NotSupported)
            throw;
        model.relationsError = error.message;
    }
    return model;
}
