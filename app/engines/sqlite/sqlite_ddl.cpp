/*
 * Reads the CREATE texts that the file stores in sqlite_master, in rowid order, and splits them in
 * two. Tables and views go to create, each with its DROP; indexes and triggers go to afterRows. A
 * scope with an object narrows this to that table or view and what hangs on it.
 */
#include "engines/sqlite/sqlite_ddl.h"

#include "engines/engine_catalog.h"
#include "sql/names.h"

using namespace Qt::StringLiterals;

static constexpr Dialect dialect{EngineId::Sqlite};

class SqliteDdl : public EngineDdl
{
public:
    DdlText read(EngineSession &session, const DdlScope &scope) const override
    {
        // Shadow tables come with their virtual table, and objects without a text with their table.
        const QString condition = scope.object
            ? u"tbl_name = %1 COLLATE NOCASE"_s.arg(textLiteral(dialect, scope.object->name))
            : u"name NOT IN (SELECT name FROM pragma_table_list "
              "WHERE schema = 'main' AND type = 'shadow')"_s;
        const auto rows = session.query(u"SELECT type, tbl_name, sql FROM sqlite_master "
                                        "WHERE sql IS NOT NULL "
                                        "AND lower(substr(name, 1, 7)) <> 'sqlite_' AND "_s
                                        + condition + u" ORDER BY rowid"_s);
        DdlText text;
        QSet<QString> views;
        for (qint64 row = 0; row < rows->rowCount(); ++row) {
            const QString type = rows->cell(row, 0).toText();
            SchemaObject object{.name = rows->cell(row, 1).toText()};
            if (type == "view"_L1)
                views.insert(object.name);
            // A trigger carries the name of its view in tbl_name. It is filed under the view too,
            // provided the view's row came first, which the rowid order provides.
            if (views.contains(object.name))
                object.kind = ObjectKind::View;
            const bool isPart = type == "index"_L1 || type == "trigger"_L1;
            DdlStatement statement{object,
                                   closedBehindComment(dialect, rows->cell(row, 2).toText())};
            if (!isPart) {
                // Indexes and triggers need no DROP of their own: SQLite removes them with their
                // table or view.
                statement.drop = u"DROP %1 IF EXISTS %2;"_s.arg(
                    type.toUpper(), quoteIdentifier(dialect, object.name));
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
