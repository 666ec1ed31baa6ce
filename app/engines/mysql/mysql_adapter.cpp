#include "engines/mysql/mysql_adapter.h"

#include "engines/mysql/mysql_catalog.h"
#include "engines/mysql/mysql_ddl.h"
#include "engines/mysql/mysql_diagnostics.h"
#include "engines/named_source.h"
#include "sql/literals.h"
#include "sql/script.h"
#include "sql/statement.h"

using namespace Qt::StringLiterals;

static constexpr int databaseExists = 1007;

static QString textLiteral(const EngineSession &session, const QString &text)
{
    return textLiteral(session.state().dialect(EngineId::MySql), text);
}

static QString modeOf(EngineSession &session)
{
    return session.ask(u"SELECT @@sql_mode LIMIT 1"_s).first();
}

static QStringList wayBackTo(const QString &mode)
{
    return {u"SET sql_mode = '%1'"_s.arg(mode)};
}

class MySqlRules : public EngineRules
{
public:
    bool isReadBack(const Dialect &dialect, QStringView rest) const override
    {
        return diagnosticsReadBy(dialect, nextStatement(dialect, rest)) != Diagnostics::None;
    }

    // Without the strict mode a value that does not fit is cut, and the statement succeeds.
    QString warning(EngineSession &session, QStringView, const StatementInfo &info) const override
    {
        const int count = session.state().warnings;
        if (count == 0 || info.role == StatementRole::PlainRead)
            return {};
        QStringList texts;
        const auto warnings = session.query(u"SHOW WARNINGS"_s);
        for (qint64 row = 0; row < warnings->rowCount(); ++row) {
            if (warnings->cell(row, 0).toText() != "Note"_L1)
                texts.append(warnings->cell(row, 2).toText());
        }
        if (texts.isEmpty())
            return {};
        // The server counts all, and keeps the first of them (max_error_count).
        const qint64 more = texts.size() - 1 + std::max(qint64(0), count - warnings->rowCount());
        return more == 0 ? texts.first()
                         : u"%1 (and %2 more)"_s.arg(texts.first(), QString::number(more));
    }

    bool hasDatabase(EngineSession &session, const QString &name) const override
    {
        // The server's files decide whether "Shop" and "shop" are one.
        return session
                   .query(u"SELECT 1 FROM information_schema.SCHEMATA "
                          "WHERE IF(@@lower_case_table_names = 0, "
                          "BINARY SCHEMA_NAME = %1, SCHEMA_NAME = %1)"_s.arg(
                              textLiteral(session, name)))
                   ->rowCount()
            > 0;
    }

    // Without the strict mode a shorter type cuts the values, without a word.
    QStringList prepareDefinition(EngineSession &session) const override
    {
        const QString mode = modeOf(session);
        session.execute(u"SET sql_mode = 'STRICT_ALL_TABLES,NO_AUTO_VALUE_ON_ZERO'"_s);
        return wayBackTo(mode);
    }

    // Likewise a long text would be cut, and a word in a number's place become 0.
    QStringList prepareRows(EngineSession &session) const override
    {
        const QString mode = modeOf(session);
        if (mode.contains("STRICT_"_L1))
            return {};
        session.execute(u"SET sql_mode = CONCAT(@@sql_mode, ',STRICT_ALL_TABLES')"_s);
        return wayBackTo(mode);
    }

    // To plan a query the server works out the tables that it makes itself, functions and all.
    QStringList prepareExplain(EngineSession &session, QStringView script) const override
    {
        if (session.state().transaction != TransactionState::None) {
            session.execute(u"SAVEPOINT korvel_plan"_s);
            return {u"ROLLBACK TO SAVEPOINT korvel_plan"_s, u"RELEASE SAVEPOINT korvel_plan"_s};
        }
        // There the server refuses to plan what writes.
        const QStringView explained = script.sliced("EXPLAIN "_L1.size());
        const Dialect dialect = session.state().dialect(EngineId::MySql);
        const bool writes = statementInfo(dialect, explained).role == StatementRole::Write;
        session.beginTransaction(writes ? u"START TRANSACTION"_s
                                        : u"START TRANSACTION /*!50605 READ ONLY */"_s);
        return {u"ROLLBACK"_s};
    }

    bool isDatabaseThere(EngineSession &, const QString &, const EngineError &error) const override
    {
        return error.number == databaseExists;
    }

    std::optional<SourceTable> sourceTable(EngineSession &session, const ResultTable &result,
                                           QStringView) const override
    {
        std::optional<SourceTable> table = namedSource(result);
        if (!table)
            return std::nullopt;
        table->schema = table->database; // so that a statement names it, wherever the session is
        const QString place = u"TABLE_SCHEMA = %1 AND TABLE_NAME = %2"_s.arg(
            textLiteral(session, table->database), textLiteral(session, table->table));
        const auto engines = session.query(
            u"SELECT e.TRANSACTIONS = 'YES', t.TABLE_TYPE = 'SYSTEM VERSIONED' "
            "FROM information_schema.TABLES t "
            "LEFT JOIN information_schema.ENGINES e ON e.ENGINE = t.ENGINE "
            "WHERE %1 AND t.TABLE_TYPE IN ('BASE TABLE', 'SYSTEM VERSIONED')"_s.arg(place));
        // A view, or a temporary table that only the editor's session sees.
        table->isTable = engines->rowCount() > 0;
        if (!table->isTable)
            return table;
        table->canRollBack = engines->cell(0, 0).integer != 0;

        // The server adds the end of a row's time to each key. All rows that are shown have the
        // same.
        const QString rowEnd = engines->cell(0, 1).integer == 0
            ? QString()
            : firstColumn(
                  *session.query(u"SELECT COLUMN_NAME FROM information_schema.COLUMNS "
                                 "WHERE %1 AND GENERATION_EXPRESSION = 'ROW END'"_s.arg(place)))
                  .value(0);
        const auto keys = session.query(
            u"SELECT INDEX_NAME, COLUMN_NAME FROM information_schema.STATISTICS "
            "WHERE %1 AND NON_UNIQUE = 0 "
            "ORDER BY INDEX_NAME <> 'PRIMARY', INDEX_NAME, SEQ_IN_INDEX"_s.arg(place));
        QString index;
        for (qint64 row = 0; row < keys->rowCount(); ++row) {
            if (const QString own = keys->cell(row, 0).toText(); own != index) {
                index = own;
                table->keys.append(SourceTable::Key{.isPrimary = own == "PRIMARY"_L1});
            }
            const QString column = keys->cell(row, 1).toText(); // "": an expression
            if (rowEnd.isEmpty() || column != rowEnd)
                table->keys.last().columns.append(column);
        }
        return table;
    }
};

MySqlAdapter::MySqlAdapter(const EngineRow &row)
    : DatabaseAdapter(
        row, [&row] { return sessionFromPlugin("mysql", row); }, std::make_shared<MySqlRules>(),
        mySqlCatalog(), mySqlDdl())
{ }
