#pragma once

#include "engines/catalog.h"
#include "engines/engine_session.h"
#include "engines/table_definition.h"
#include "sql/literals.h"

// How one engine family reads its catalogue: blocking calls on a session that stands in the right
// database. Reach it through DatabaseAdapter::readCatalog(). Each function raises the EngineError
// of what the server refuses; what does not exist, or shows nothing to this role, is an empty list.
//
// A schema is what the tree calls so: the database itself on MySQL; on SQLite any name will do.
class EngineCatalog
{
public:
    virtual ~EngineCatalog() = default;

    // Whether a session has to stand in the database that it reads.
    virtual bool readsWhereItStands() const { return true; }
    virtual QStringList databases(EngineSession &session) const = 0;
    // Without the server's own.
    virtual QStringList schemas(EngineSession &session, const QString &database) const = 0;
    // Without those that the server's maker looks after: what scripts and diagrams are made of.
    virtual QStringList userSchemas(EngineSession &session, const QString &database) const
    {
        return schemas(session, database);
    }
    QList<SchemaObject> objects(EngineSession &session, const QStringList &schemas,
                                const QList<ObjectKind> &kinds) const;
    // A list for each table or view, in their order.
    virtual QList<QList<ColumnSummary>> columns(EngineSession &session,
                                                const QList<TableName> &tables) const = 0;
    // The keys of the tables in these schemas, wherever they lead; by table, key and position.
    virtual QList<ForeignKeyColumn> foreignKeys(EngineSession &session,
                                                const QStringList &schemas) const = 0;
    // All that the server has of one table. Its absence is an error.
    virtual TableDefinition readTable(EngineSession &session, const TableName &table) const = 0;
    // Whether other tables inherit from this one: they have rows of their own. A table in
    // partitions has no others than theirs.
    virtual bool hasHeirs(EngineSession &session, const TableName &table) const;
    // How statements write each routine of that name and type, where several may share them.
    virtual QStringList overloads(EngineSession &session, const SchemaObject &routine) const;
    // What a CASCADE drops with a table, without a name with all those of the schema, or as Other
    // with the schema itself: tables, views, columns and foreign keys, as texts for people. Each
    // leads to the table or view that goes or loses it.
    virtual QMap<QString, TableName> takenAlong(EngineSession &session,
                                                const SchemaObject &dropped) const;
    // Those that the user installed.
    virtual QStringList extensions(EngineSession &session) const;

protected:
    // Tables, views and sequences; the kinds are those that the engine has, and never none.
    virtual QList<SchemaObject> relations(EngineSession &session, const QStringList &schemas,
                                          const QList<ObjectKind> &kinds) const = 0;
    virtual QList<SchemaObject> routines(EngineSession &session, const QStringList &schemas) const;
};

// Ignores letter case, but neither accents nor the language of the system. Stable.
void sortByName(QStringList &names);
void sortByName(QList<SchemaObject> &objects);

QStringList firstColumn(const ResultTable &table);

// From rows of a text for people, a schema and a table.
QMap<QString, TableName> tablesByText(const ResultTable &rows);

// From rows of a key's name, the schema, table and column that it is in, those that it leads to,
// and the column's position; by table, key and position.
QList<ForeignKeyColumn> foreignKeyColumns(const ResultTable &rows);
