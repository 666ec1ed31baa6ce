#include "engines/sqlserver/sqlserver_adapter.h"

#include "engines/named_source.h"
#include "engines/sqlserver/sqlserver_catalog.h"
#include "engines/sqlserver/sqlserver_ddl.h"
#include "engines/table_readings.h"
#include "engines/way_back.h"
#include "sql/code_reader.h"
#include "sql/script.h"

using namespace Qt::StringLiterals;

static constexpr Dialect dialect{EngineId::SqlServer};
static constexpr int databaseExists = 1801;

// Which table column each result column comes from, as the server tells without running anything.
// The type of a value in a sql_variant is unknown here, so nobody writes one: its column has no
// name.
static QList<ResultColumn> describedColumns(EngineSession &session, QStringView statement)
{
    const auto rows = querySqlServerCatalogue(
        session,
        u"SELECT name, source_database, source_schema, source_table, source_column, "
        "system_type_name FROM "_s
            + describedStatement(statement));
    enum { Name, Database, Schema, Table, Column, Type };
    const TableReadings readings(dialect, statement);
    QList<ResultColumn> columns;
    for (qint64 number = 0; number < rows->rowCount(); ++number) {
        const CatalogueRow row(*rows, number);
        ResultColumn column;
        column.name = row.text(Name);
        if (!row.isNull(Column) && readings.isReadOnce(row.text(Table))) {
            // It need not name the one where the session stands.
            const QString database = row.text(Database);
            column.origin.database = database.isEmpty() ? session.state().database : database;
            column.origin.schema = row.text(Schema);
            column.origin.table = row.text(Table);
            if (row.text(Type) != "sql_variant"_L1)
                column.origin.column = row.text(Column);
        }
        columns.append(column);
    }
    return columns;
}

// The server names the table also for what a view or a synonym beside it reads there, in another
// row.
static bool readsByOtherNames(EngineSession &session, QStringView statement)
{
    const QStringList names = TableReadings(dialect, statement).names();
    if (names.size() < 2)
        return false;
    return querySqlServerCatalogue(session,
                                   u"SELECT name FROM sys.objects "
                                   "WHERE type IN ('V', 'IF', 'SN') "
                                   "AND LOWER(name) IN (%1)"_s.arg(textLiterals(dialect, names)))
               ->rowCount()
        > 0;
}

// The word by which a statement asks for plans in place of results; empty: it does not.
static QString askedPlanMode(QStringView statement)
{
    CodeReader<char16_t> code(dialect, unitsOf(statement));
    if (!code.next() || code.keyword() != "SET" || !code.next()
        || !code.keyword().starts_with("SHOWPLAN_"))
        return {};
    const QString mode = toString(code.text());
    return code.next() && code.keyword() == "ON" ? mode : QString();
}

// Some servers that speak the language take the setting and run what follows all the same.
static void requirePlans(EngineSession &session, const QString &mode)
{
    const WayBack wayBack(session, {u"SET %1 OFF"_s.arg(mode)});
    session.execute(u"SET %1 ON"_s.arg(mode));
    const QString column = u"korvel_has_run"_s;
    const auto answer = session.query(u"SELECT 1 AS "_s + column);
    if (answer->columns().isEmpty() || answer->columns().first().name == column) {
        throw EngineError(EngineError::NotSupported,
                          u"This server tells no plans: it would run the statement."_s);
    }
}

class SqlServerRules : public EngineRules
{
public:
    bool prepare(EngineSession &session, QStringView statement,
                 const StatementInfo &info) const override
    {
        if (info.role == StatementRole::Session) {
            if (const QString mode = askedPlanMode(statement); !mode.isEmpty())
                requirePlans(session, mode);
        }
        return true;
    }

    // No database is dropped or renamed that another session stands in. To let go for a word in a
    // comment costs nothing but a new connect.
    bool wantsFreeDatabases(QStringView script) const override
    {
        return script.contains("DATABASE"_L1, Qt::CaseInsensitive);
    }

    // With XACT_ABORT any statement that fails, or is cancelled, ends the whole transaction.
    QStringList prepareSparing(EngineSession &session) const override
    {
        if (session.state().transaction == TransactionState::None
            || session.query(u"SELECT @@OPTIONS & 16384"_s)->cell(0, 0).integer == 0)
            return {};
        session.execute(u"SET XACT_ABORT OFF"_s);
        return {u"SET XACT_ABORT ON"_s};
    }

    bool isUndoneWithTransaction(const StatementInfo &) const override { return true; }

    bool isReadBack(const Dialect &dialect, QStringView rest) const override
    {
        const QStringView text = nextStatement(dialect, rest);
        return text.contains("@@ROWCOUNT"_L1, Qt::CaseInsensitive)
            || text.contains("@@ERROR"_L1, Qt::CaseInsensitive);
    }

    bool hasDatabase(EngineSession &session, const QString &name) const override
    {
        return querySqlServerCatalogue(session,
                                       u"SELECT 1 FROM sys.databases WHERE name = "_s
                                           + textLiteral(dialect, name))
                   ->rowCount()
            > 0;
    }

    bool isDatabaseThere(EngineSession &, const QString &, const EngineError &error) const override
    {
        return error.number == databaseExists;
    }

    std::optional<SourceTable> sourceTable(EngineSession &session, const ResultTable &,
                                           QStringView statement) const override
    {
        const auto described = ResultTableBuilder(describedColumns(session, statement)).take();
        std::optional<SourceTable> table = namedSource(*described);
        if (!table || readsByOtherNames(session, statement))
            return std::nullopt;
        if (table->database != session.state().database)
            session.useDatabase(table->database);
        const auto keys = querySqlServerCatalogue(
            session,
            u"SELECT i.index_id, i.is_primary_key, c.name FROM sys.objects o "
            "JOIN sys.schemas s ON s.schema_id = o.schema_id "
            "LEFT JOIN sys.indexes i ON i.object_id = o.object_id AND i.is_unique = 1 "
            "AND i.has_filter = 0 AND i.is_disabled = 0 "
            "LEFT JOIN sys.index_columns k ON k.object_id = i.object_id "
            "AND k.index_id = i.index_id AND k.is_included_column = 0 "
            "LEFT JOIN sys.columns c ON c.object_id = k.object_id "
            "AND c.column_id = k.column_id "
            "WHERE s.name = %1 AND o.name = %2 AND o.type = 'U' "
            "ORDER BY i.is_primary_key DESC, i.index_id, k.key_ordinal"_s.arg(
                textLiteral(dialect, table->schema), textLiteral(dialect, table->table)));
        table->isTable = keys->rowCount() > 0; // else a temporary one, which has another name there
        std::optional<qint64> index;
        for (qint64 row = 0; row < keys->rowCount(); ++row) {
            if (keys->cell(row, 2).isNull())
                continue;
            if (const qint64 own = keys->cell(row, 0).integer; own != index) {
                index = own;
                table->keys.append(SourceTable::Key{.isPrimary = keys->cell(row, 1).integer != 0});
            }
            table->keys.last().columns.append(keys->cell(row, 2).toText());
        }
        return table;
    }
};

SqlServerAdapter::SqlServerAdapter(const EngineRow &row)
    : DatabaseAdapter(
        row, [&row] { return sessionFromPlugin("sqlserver", row); },
        std::make_shared<SqlServerRules>(), sqlServerCatalog(), sqlServerDdl())
{ }
