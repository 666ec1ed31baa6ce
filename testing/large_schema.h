/*
 * Makes up a database schema as an ErdModel and turns such a model into SQL. largeModel() first
 * creates the tables and then draws relations from the same seeded generator, adding a key column
 * to the referring table for each. scriptOf() writes all tables before the first foreign key, so
 * that references may point forwards or in circles.
 */
#pragma once

#include "designer/erd/erd_model.h"

#include <random>
#include <set>

// A schema as they grow over the years: parts with their own tables, and a few tables that many
// refer to. The same one at every call.
struct LargeSchema
{
    int tables = 50;
    // An upper bound: fewer come out when the tries run out.
    int relations = 80;
    int seed = 1;
};

inline ErdModel largeModel(const LargeSchema &size)
{
    static const QStringList parts{
        QStringLiteral("auth"),      QStringLiteral("billing"), QStringLiteral("catalog"),
        QStringLiteral("content"),   QStringLiteral("crm"),     QStringLiteral("hr"),
        QStringLiteral("logistics"), QStringLiteral("media"),   QStringLiteral("reporting"),
        QStringLiteral("sales"),     QStringLiteral("support"), QStringLiteral("warehouse")};
    static const QStringList things{
        QStringLiteral("entries"), QStringLiteral("accounts"), QStringLiteral("items"),
        QStringLiteral("lines"),   QStringLiteral("tags"),     QStringLiteral("groups"),
        QStringLiteral("prices"),  QStringLiteral("events"),   QStringLiteral("files"),
        QStringLiteral("notes"),   QStringLiteral("limits"),   QStringLiteral("members")};
    static const QStringList columns{
        QStringLiteral("name"),         QStringLiteral("amount"),   QStringLiteral("created_at"),
        QStringLiteral("status"),       QStringLiteral("language"), QStringLiteral("email"),
        QStringLiteral("is_active"),    QStringLiteral("comment"),  QStringLiteral("valid_from"),
        QStringLiteral("external_ref"), QStringLiteral("weight"),   QStringLiteral("phone")};
    static const QStringList types{QStringLiteral("text"), QStringLiteral("numeric(12,2)"),
                                   QStringLiteral("timestamp with time zone"),
                                   QStringLiteral("varchar(40)"), QStringLiteral("boolean")};
    std::mt19937 random(quint32(size.seed));
    // A plain remainder gives the same numbers with every standard library, unlike the standard
    // distributions. The count must be above zero, so relations need at least one table.
    const auto below = [&random](int count) { return int(random() % quint32(count)); };
    // One part for ten tables, from 1 to 12: 50 tables give 5 parts, 5 tables give 1.
    const int partCount = std::clamp(size.tables / 10, 1, int(parts.size()));
    ErdModel model;
    for (int i = 0; i < size.tables; ++i) {
        // Tables go round the parts in turn. With 5 parts, table 7 is the second of part 2:
        // catalog_accounts.
        const int inPart = i / partCount;
        ErdTable table;
        table.schema = QStringLiteral("public");
        table.name = parts[i % partCount] + u'_' + things[inPart % things.size()];
        // The names of a part repeat after twelve tables, so later rounds get a number. With 12
        // parts, table 150 becomes logistics_entries_2.
        if (inPart >= things.size())
            table.name += QStringLiteral("_%1").arg(inPart / things.size() + 1);
        table.columns.append({.name = QStringLiteral("id"),
                              .dataType = QStringLiteral("bigint"),
                              .isPrimaryKey = true});
        // From 4 to 11 columns, fewer than the 12 names, so none occurs twice in a table.
        const int more = 4 + below(8);
        for (int column = 0; column < more; ++column)
            table.columns.append({.name = columns[(i + column) % columns.size()],
                                  .dataType = types[below(int(types.size()))]});
        model.tables.append(table);
    }
    // Two thirds lead to the first table of a part.
    std::set<std::pair<int, int>> known;
    // Only tables × tables different pairs exist. With 2 tables there are 4, and a wish for 80
    // relations ends after 8000 tries.
    for (int tries = 0; int(known.size()) < size.relations && tries < 100 * size.relations;
         ++tries) {
        const int from = below(size.tables);
        // The first partCount tables are the first ones of their parts. With 5 parts, table 17
        // leads to table 2, and in one draw of four to a part chosen at random.
        const int hub = (from % partCount + (below(4) == 0 ? below(partCount) : 0)) % partCount;
        // The table itself or one up to three places further in its part: 17, 22, 27 or 32 with 5
        // parts and 50 tables.
        const int near = (from + partCount * below(4)) % size.tables;
        const int to = below(3) < 2 ? hub : near;
        // A second relation between the same two tables would add a column of the same name.
        if (!known.insert({from, to}).second)
            continue;
        QList<ColumnSummary> &keys = model.tables[from].columns;
        keys.append({.name = model.tables[to].name + QStringLiteral("_id"),
                     .dataType = QStringLiteral("bigint"),
                     .isForeignKey = true});
        // Points from the key just appended to column 0 of the other table, its id.
        model.relations.append({from, int(keys.size()) - 1, to, 0});
    }
    return model;
}

// The statements that make these tables.
inline QString scriptOf(const ErdModel &model)
{
    QStringList statements;
    for (const ErdTable &table : model.tables) {
        QStringList columns;
        for (const ColumnSummary &column : table.columns)
            columns.append(column.name + u' ' + column.dataType
                           + (column.isPrimaryKey ? QStringLiteral(" PRIMARY KEY") : QString()));
        statements.append(
            QStringLiteral("CREATE TABLE %1 (%2);").arg(table.name, columns.join(u',')));
    }
    for (const ErdRelation &relation : model.relations) {
        const ErdTable &from = model.tables[relation.fromTable];
        // Without a column list, REFERENCES means the primary key of the other table.
        statements.append(QStringLiteral("ALTER TABLE %1 ADD FOREIGN KEY (%2) REFERENCES %3;")
                              .arg(from.name, from.columns[relation.fromColumn].name,
                                   model.tables[relation.toTable].name));
    }
    return statements.join(u'\n');
}
