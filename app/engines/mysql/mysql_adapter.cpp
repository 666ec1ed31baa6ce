#include "engines/mysql/mysql_adapter.h"

#include "engines/mysql/mysql_catalog.h"
#include "engines/mysql/mysql_session.h"
#include "engines/named_source.h"
#include "sql/literals.h"

static constexpr int databaseExists = 1007;

class MySqlRules : public EngineRules
{
public:
    bool isDatabaseThere(const EngineError &error) const override
    {
        return error.number == databaseExists;
    }

    std::optional<EditSource> editSource(EngineSession &session,
                                         const ResultTable &table) const override
    {
        std::optional<EditSource> source = namedSource(table);
        if (!source)
            return std::nullopt;
        const Dialect dialect{EngineId::MySql, session.state().backslashEscapes};
        const auto literal = [&dialect](const QString &name) {
            return sqlValueLiteral(dialect, {.kind = ValueKind::Text, .bytes = name.toUtf8()});
        };
        const auto keys = session.query(
            QStringLiteral("SELECT k.COLUMN_NAME FROM information_schema.TABLES t "
                           "LEFT JOIN information_schema.KEY_COLUMN_USAGE k "
                           "ON k.TABLE_SCHEMA = %1 AND k.TABLE_NAME = %2 "
                           "AND k.CONSTRAINT_NAME = 'PRIMARY' "
                           "WHERE t.TABLE_SCHEMA = %1 AND t.TABLE_NAME = %2 "
                           "AND t.TABLE_TYPE = 'BASE TABLE' ORDER BY k.ORDINAL_POSITION")
                .arg(literal(source->database), literal(source->table)));
        if (keys->rowCount() == 0)
            return std::nullopt; // a view, or a temporary table that only the editor's session sees
        for (qint64 row = 0; row < keys->rowCount(); ++row) {
            if (!keys->cell(row, 0).isNull())
                source->primaryKey.append(keys->cell(row, 0).toText());
        }
        return source;
    }
};

MySqlAdapter::MySqlAdapter(const EngineRow &row)
    : DatabaseAdapter(
        row, [] { return std::make_shared<MySqlSession>(); }, std::make_shared<MySqlRules>(),
        mySqlCatalog())
{ }
