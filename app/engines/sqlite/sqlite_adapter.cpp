#include "engines/sqlite/sqlite_adapter.h"

#include "engines/named_source.h"
#include "engines/sqlite/sqlite_catalog.h"
#include "engines/sqlite/sqlite_ddl.h"
#include "engines/sqlite/sqlite_session.h"
#include "sql/lexer.h"
#include "sql/literals.h"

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
    return words == QLatin1String("DROP DATABASE ") || words == QLatin1String("DROP SCHEMA ");
}

static QString textLiteral(const QString &text)
{
    return sqlValueLiteral(dialect, {.kind = ValueKind::Text, .bytes = text.toUtf8()});
}

class SqliteRules : public EngineRules
{
public:
    bool prepare(EngineSession &, QStringView statement, const StatementInfo &) const override
    {
        if (!dropsDatabase(statement))
            return true;
        throw EngineError(EngineError::NotSupported,
                          QStringLiteral("SQLite does not support DROP DATABASE or DROP SCHEMA. To "
                                         "delete an SQLite database, please delete the database "
                                         "file from your device storage."));
    }

    std::optional<EditSource> editSource(EngineSession &session,
                                         const ResultTable &table) const override
    {
        std::optional<EditSource> source = namedSource(table);
        if (!source)
            return std::nullopt;
        source->schema = std::exchange(source->database, session.state().database);
        const QString name = textLiteral(source->table);
        // Edits name the table alone, which must not mean the one of another attached file.
        const auto homes = session.query(
            QStringLiteral("SELECT type FROM pragma_table_list WHERE name = %1 COLLATE NOCASE")
                .arg(name));
        if (homes->rowCount() != 1 || homes->cell(0, 0).bytes == "view")
            return std::nullopt;
        const auto keys = session.query(
            QStringLiteral("SELECT name FROM pragma_table_info(%1, %2) WHERE pk > 0 ORDER BY pk")
                .arg(name, textLiteral(source->schema)));
        for (qint64 row = 0; row < keys->rowCount(); ++row)
            source->primaryKey.append(keys->cell(row, 0).toText());
        return source;
    }
};

SqliteAdapter::SqliteAdapter(const EngineRow &row)
    : DatabaseAdapter(
        row, [] { return std::make_shared<SqliteSession>(); }, std::make_shared<SqliteRules>(),
        sqliteCatalog(), sqliteDdl())
{ }
