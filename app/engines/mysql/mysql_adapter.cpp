#include "engines/mysql/mysql_adapter.h"

#include "engines/mysql/mysql_catalog.h"
#include "engines/mysql/mysql_ddl.h"
#include "engines/named_source.h"
#include "sql/literals.h"

static constexpr int databaseExists = 1007;

static QString textLiteral(const EngineSession &session, const QString &text)
{
    return sqlValueLiteral(session.state().dialect(EngineId::MySql),
                           {.kind = ValueKind::Text, .bytes = text.toUtf8()});
}

class MySqlRules : public EngineRules
{
public:
    bool hasDatabase(EngineSession &session, const QString &name) const override
    {
        // The server's files decide whether "Shop" and "shop" are one.
        return session
                   .query(QStringLiteral("SELECT 1 FROM information_schema.SCHEMATA "
                                         "WHERE IF(@@lower_case_table_names = 0, "
                                         "BINARY SCHEMA_NAME = %1, SCHEMA_NAME = %1)")
                              .arg(textLiteral(session, name)))
                   ->rowCount()
            > 0;
    }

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
        const auto keys = session.query(
            QStringLiteral("SELECT k.COLUMN_NAME FROM information_schema.TABLES t "
                           "LEFT JOIN information_schema.KEY_COLUMN_USAGE k "
                           "ON k.TABLE_SCHEMA = %1 AND k.TABLE_NAME = %2 "
                           "AND k.CONSTRAINT_NAME = 'PRIMARY' "
                           "WHERE t.TABLE_SCHEMA = %1 AND t.TABLE_NAME = %2 "
                           "AND t.TABLE_TYPE = 'BASE TABLE' ORDER BY k.ORDINAL_POSITION")
                .arg(textLiteral(session, source->database), textLiteral(session, source->table)));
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
        row, [&row] { return sessionFromPlugin("mysql", row); }, std::make_shared<MySqlRules>(),
        mySqlCatalog(), mySqlDdl())
{ }
