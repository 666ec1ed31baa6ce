#include "engines/sqlite/sqlite_catalog.h"

static constexpr Dialect dialect{EngineId::Sqlite};

static QList<ColumnSummary> columnsOf(EngineSession &session, const QString &table)
{
    const QString name = textLiteral(dialect, table);
    // Hidden are the columns of virtual tables (1) and the computed ones (2, 3).
    const auto rows = session.query(
        QStringLiteral("SELECT name, type, pk, \"notnull\", dflt_value, hidden, "
                       "name COLLATE NOCASE IN (SELECT \"from\" FROM pragma_foreign_key_list(%1)), "
                       "EXISTS (SELECT 1 FROM pragma_index_list(%1) WHERE origin = 'pk') "
                       "FROM pragma_table_xinfo(%1) WHERE hidden <> 1 ORDER BY cid")
            .arg(name));
    QList<ColumnSummary> columns;
    QList<qsizetype> key;
    for (qint64 row = 0; row < rows->rowCount(); ++row) {
        ColumnSummary column;
        column.name = rows->cell(row, 0).toText();
        column.fullType = rows->cell(row, 1).toText();
        column.dataType = column.fullType;
        column.isPrimaryKey = rows->cell(row, 2).integer != 0;
        column.isForeignKey = rows->cell(row, 6).integer != 0;
        column.isNullable = rows->cell(row, 3).integer == 0;
        column.isGenerated = rows->cell(row, 5).integer != 0;
        if (!rows->cell(row, 4).isNull())
            column.defaultValue = rows->cell(row, 4).toText();
        if (column.isPrimaryKey)
            key.append(columns.size());
        columns.append(column);
    }
    // A key without an index is the number of the row itself.
    if (key.size() == 1 && rows->cell(0, 7).integer == 0
        && columns[key.first()].fullType.compare(QLatin1String("INTEGER"), Qt::CaseInsensitive)
            == 0) {
        columns[key.first()].isAutomatic = true;
        columns[key.first()].isNullable = false;
    }
    return columns;
}

class SqliteCatalog : public EngineCatalog
{
public:
    bool readsWhereItStands() const override
    {
        return false;
    } // the session is its file, whatever the tree calls it

    QStringList databases(EngineSession &session) const override
    {
        return {session.state().database};
    }

    QStringList schemas(EngineSession &, const QString &database) const override
    {
        return {database};
    }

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
        const auto rows = session.query(QStringLiteral(R"(
        SELECT child.name, key.id, key.seq, key."from", coalesce(parent.name, key."table"),
            coalesce(key."to", (SELECT name FROM pragma_table_info(parent.name)
                WHERE pk = key.seq + 1))
        FROM sqlite_master child
        JOIN pragma_foreign_key_list(child.name) key
        LEFT JOIN sqlite_master parent ON parent.type = 'table' AND parent.rootpage > 0
            AND parent.name = key."table" COLLATE NOCASE
        WHERE child.type = 'table' AND child.rootpage > 0
        ORDER BY child.name, key.id DESC, key.seq)"));
        QList<ForeignKeyColumn> keys;
        QStringList names; // of the table at hand
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const auto text = [&](int column) { return rows->cell(row, column).toText(); };
            if (keys.isEmpty() || keys.last().fromTable != text(0))
                names.clear();
            const int position = int(rows->cell(row, 2).integer) + 1;
            // Keys of SQLite may have no name, and none is told. Two can begin with the same
            // column.
            if (position == 1) {
                const QString name = QStringLiteral("fk_") + text(0) + QLatin1Char('_') + text(3);
                const qsizetype twins = names.count(name);
                names.append(name);
                keys.append({twins == 0 ? name : QStringLiteral("%1_%2").arg(name).arg(twins + 1)});
            } else {
                keys.append({keys.last().constraint});
            }
            ForeignKeyColumn &key = keys.last();
            key.fromSchema = schemas.first();
            key.fromTable = text(0);
            key.fromColumn = text(3);
            key.toSchema = schemas.first();
            key.toTable = text(4);
            key.toColumn = text(5);
            key.position = position;
        }
        return keys;
    }

protected:
    QList<SchemaObject> relations(EngineSession &session, const QStringList &schemas,
                                  const QList<ObjectKind> &kinds) const override
    {
        // What the library itself keeps in the file, and Android's own table.
        const auto rows = session.query(QStringLiteral(
            "SELECT name, type = 'view' FROM sqlite_master "
            "WHERE type IN ('table', 'view') AND lower(substr(name, 1, 7)) <> 'sqlite_' "
            "AND NOT (type = 'table' AND name = 'android_metadata') ORDER BY name"));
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
