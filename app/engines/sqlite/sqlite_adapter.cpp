#include "engines/sqlite/sqlite_adapter.h"

#include "engines/named_source.h"
#include "engines/sqlite/sqlite_catalog.h"
#include "engines/sqlite/sqlite_ddl.h"
#include "engines/sqlite/sqlite_session.h"
#include "engines/table_readings.h"
#include "sql/lexer.h"
#include "sql/literals.h"

using namespace Qt::StringLiterals;

static constexpr Dialect dialect{EngineId::Sqlite};

static bool dropsDatabase(QStringView sql)
{
    SqlLexer<char16_t> lexer(dialect, {sql.utf16(), size_t(sql.size())});
    SqlToken token;
    QString words;
    while (words.count(QLatin1Char(' ')) < 2 && lexer.next(token)) {
        if (token.kind != TokenKind::Space && token.kind != TokenKind::Comment)
            words += sql.mid(token.start, token.length).toString().toUpper() + QLatin1Char(' ');
    }
    return words == "DROP DATABASE "_L1 || words == "DROP SCHEMA "_L1;
}

class SqliteRules : public EngineRules
{
public:
    bool prepare(EngineSession &, QStringView statement, const StatementInfo &) const override
    {
        if (!dropsDatabase(statement))
            return true;
        throw EngineError(EngineError::NotSupported,
                          u"SQLite does not support DROP DATABASE or DROP SCHEMA. To "
                          "delete an SQLite database, please delete the database "
                          "file from your device storage."_s);
    }

    // A rebuild turns both off and, when it fails, does not come to the end.
    QStringList prepareDefinition(EngineSession &session) const override
    {
        // The present value is read and written into the statement, so a session that had the keys
        // switched off gets 0 back, not 1.
        const auto keys = session.query(u"PRAGMA foreign_keys"_s);
        return {u"PRAGMA legacy_alter_table = OFF"_s,
                u"PRAGMA foreign_keys = %1"_s.arg(keys->cell(0, 0).integer)};
    }

    std::optional<SourceTable> sourceTable(EngineSession &session, const ResultTable &result,
                                           QStringView statement) const override
    {
        std::optional<SourceTable> table = namedSource(result);
        if (!table || readsView(session, statement))
            return std::nullopt;
        // The name found as database moves to the schema, and the session's current database takes
        // its place.
        table->schema = std::exchange(table->database, session.state().database);
        const QString name = textLiteral(dialect, table->table);
        // The catalogue is asked for the name alone, which must not mean the table of another
        // attached file.
        const auto homes = session.query(
            u"SELECT type FROM pragma_table_list WHERE name = %1 COLLATE NOCASE"_s.arg(name));
        // No match or several, such as the same name in two attached files, count as no table,
        // just as a view does; keys are then not looked up.
        table->isTable = homes->rowCount() == 1 && homes->cell(0, 0).bytes != "view";
        if (!table->isTable)
            return table;
        // Gives one row per key column, the primary key first. Partial indexes are left out
        // because they keep only some rows unique, and those of origin 'pk' because the first half
        // already has their columns.
        const auto keys = session.query(uR"(
            SELECT '', 1, name FROM (
                SELECT name FROM pragma_table_info(%1) WHERE pk > 0 ORDER BY pk)
            UNION ALL SELECT i.name, 0, c.name FROM (
                SELECT name FROM pragma_index_list(%1)
                WHERE "unique" AND NOT partial AND origin <> 'pk' ORDER BY seq DESC) i,
                pragma_index_info(i.name) c)"_s.arg(name));
        QString index;
        for (qint64 row = 0; row < keys->rowCount(); ++row) {
            const QString own = keys->cell(row, 0).toText();
            // A new name starts a new key: ('', a), ('', b), (u, c) become the keys (a, b) and
            // (c). The primary key's name is empty like the initial `index`, so the first row
            // needs its own test, or last() would meet an empty list.
            if (row == 0 || own != index)
                table->keys.append(SourceTable::Key{.isPrimary = keys->cell(row, 1).integer != 0});
            index = own;
            table->keys.last().columns.append(keys->cell(row, 2).toText()); // "": an expression
        }
        return table;
    }

private:
    // The library names the table also for what a view beside it reads there, in another row.
    static bool readsView(EngineSession &session, QStringView statement)
    {
        const QStringList names = TableReadings(dialect, statement).names();
        // A single name leaves no room for a view beside the table, which also saves the query.
        if (names.size() < 2)
            return false;
        const QStringList views = firstColumn(
            *session.query(u"SELECT name FROM pragma_table_list WHERE type = 'view'"_s));
        return std::ranges::any_of(
            views, [&names](const QString &view) { return names.contains(view.toLower()); });
    }
};

SqliteAdapter::SqliteAdapter(const EngineRow &row)
    : DatabaseAdapter(
        row, [] { return std::make_shared<SqliteSession>(); }, std::make_shared<SqliteRules>(),
        sqliteCatalog(), sqliteDdl())
{ }
