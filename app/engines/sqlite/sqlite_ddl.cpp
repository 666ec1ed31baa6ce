#include "engines/sqlite/sqlite_ddl.h"

#include "engines/engine_catalog.h"
#include "sql/names.h"

static constexpr Dialect dialect{EngineId::Sqlite};

class SqliteDdl : public EngineDdl
{
public:
    DdlText read(EngineSession &session, const DdlScope &scope) const override
    {
        // Shadow tables come with their virtual table, and objects without a text with their table.
        const QString condition = scope.object
            ? QStringLiteral("tbl_name = %1 COLLATE NOCASE")
                  .arg(textLiteral(dialect, scope.object->name))
            : QStringLiteral("name NOT IN (SELECT name FROM pragma_table_list "
                             "WHERE schema = 'main' AND type = 'shadow')");
        const auto rows
            = session.query(QStringLiteral("SELECT type, tbl_name, sql FROM sqlite_master "
                                           "WHERE sql IS NOT NULL "
                                           "AND lower(substr(name, 1, 7)) <> 'sqlite_' AND ")
                            + condition + QStringLiteral(" ORDER BY rowid"));
        DdlText text;
        QSet<QString> views;
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const QString type = rows->cell(row, 0).toText();
            SchemaObject object{.name = rows->cell(row, 1).toText()};
            if (type == QLatin1String("view"))
                views.insert(object.name);
            if (views.contains(object.name))
                object.kind = ObjectKind::View;
            const bool isPart = type == QLatin1String("index") || type == QLatin1String("trigger");
            DdlStatement statement{object,
                                   closedBehindComment(dialect, rows->cell(row, 2).toText())};
            if (!isPart) {
                statement.drop = QStringLiteral("DROP %1 IF EXISTS %2;")
                                     .arg(type.toUpper(), quoteIdentifier(dialect, object.name));
            }
            (isPart ? text.afterRows : text.create).append(statement);
        }
        if (scope.object && text.create.isEmpty())
            throwNotFound(*scope.object);
        return text;
    }
};

std::shared_ptr<const EngineDdl> sqliteDdl()
{
    return std::make_shared<SqliteDdl>();
}
