#include "engines/oracle/oracle_adapter.h"

#include "engines/oracle/compiled_object.h"
#include "engines/oracle/oracle_catalog.h"
#include "engines/oracle/oracle_ddl.h"
#include "engines/oracle/select_source.h"

using namespace Qt::StringLiterals;

static constexpr Dialect dialect{.engine = EngineId::Oracle};

static QString currentSchema(EngineSession &session)
{
    return session.ask(u"SELECT SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA') FROM dual"_s).first();
}

// For each column of the result its name in the table; none when the text and the result disagree.
static std::optional<QStringList> shownColumns(const SelectSource &source, qsizetype count,
                                               const QStringList &names,
                                               const QStringList &everyColumn)
{
    QStringList shown;
    for (const SelectSource::Item &item : source.items) {
        if (item.isEveryColumn)
            shown += everyColumn;
        else
            shown.append(names.contains(item.column) ? item.column : QString());
    }
    return shown.size() == count ? std::optional(shown) : std::nullopt;
}

class OracleRules : public EngineRules
{
public:
    bool isUndoneWithTransaction(const StatementInfo &info) const override
    {
        return info.verb == "MERGE"_L1 || EngineRules::isUndoneWithTransaction(info);
    }

    // A plain name means another table after ALTER SESSION SET CURRENT_SCHEMA.
    bool readsSourcesInEditor() const override { return true; }

    std::optional<SourceTable> sourceTable(EngineSession &session, const ResultTable &result,
                                           QStringView statement) const override
    {
        const std::optional<SelectSource> source = SelectSource::fromText(statement);
        if (!source)
            return std::nullopt;
        SourceTable table{.database = session.state().database,
                          .schema
                          = source->schema.isEmpty() ? currentSchema(session) : source->schema,
                          .table = source->table};
        const auto found = session.query(
            u"SELECT table_name FROM all_tables WHERE owner = %1 AND table_name = %2"_s.arg(
                textLiteral(dialect, table.schema), textLiteral(dialect, table.table)));
        table.isTable = found->rowCount() > 0;
        if (!table.isTable)
            return table;
        // Invisible columns have no number, and "*" leaves them out.
        const auto columns
            = session.query(u"SELECT column_name, column_id FROM all_tab_cols WHERE owner = %1 "
                            "AND table_name = %2 AND %3 ORDER BY column_id NULLS LAST"_s.arg(
                                textLiteral(dialect, table.schema),
                                textLiteral(dialect, table.table), QLatin1String(ownColumns)));
        const QStringList names = firstColumn(*columns);
        qsizetype visible = 0;
        while (visible < names.size() && !columns->cell(visible, 1).isNull())
            ++visible;
        const auto shown
            = shownColumns(*source, result.columns().size(), names, names.first(visible));
        if (!shown)
            return std::nullopt;
        table.columns = *shown;
        TableDefinition definition{.schema = table.schema, .name = table.table};
        readOracleKeys(session, definition);
        if (!definition.primaryKey.isEmpty())
            table.keys.append({definition.primaryKey, true});
        for (const UniqueKey &key : definition.uniqueKeys)
            table.keys.append({key.columns, false});
        return table;
    }

    QString warning(EngineSession &session, QStringView statement,
                    const StatementInfo &info) const override
    {
        const auto object = info.changesSchema ? CompiledObject::fromText(statement) : std::nullopt;
        if (!object)
            return {};
        const QString owner = object->schema.isEmpty()
            ? u"SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA')"_s
            : textLiteral(dialect, object->schema);
        QStringList types{object->type};
        if (object->withBody)
            types.append(object->type + u" BODY"_s);
        const auto errors = session.query(
            u"SELECT line, position, text FROM all_errors WHERE owner = %1 "
            "AND name = %2 AND type IN (%3) AND attribute = 'ERROR' ORDER BY type, sequence"_s.arg(
                owner, textLiteral(dialect, object->name), textLiterals(dialect, types)));
        if (errors->rowCount() == 0)
            return {};
        QStringList lines{u"%1 %2 was compiled with errors:"_s.arg(object->type, object->name)};
        constexpr qint64 mostErrors = 20;
        for (qint64 row = 0; row < std::min(mostErrors, errors->rowCount()); ++row) {
            const auto text = [&](int column) { return errors->cell(row, column).toText(); };
            lines.append(u"Line %1, column %2: %3"_s.arg(text(0), text(1), text(2).trimmed()));
        }
        return lines.join(QLatin1Char('\n'));
    }
};

OracleAdapter::OracleAdapter(const EngineRow &row)
    : DatabaseAdapter(
        row, [&row] { return sessionFromPlugin("oracle", row); }, std::make_shared<OracleRules>(),
        oracleCatalog(), oracleDdl())
{ }
