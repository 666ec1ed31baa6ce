/*
 * Checks that formatSql lays out statements as expected and leaves their meaning alone. contentOf
 * is the measure for this: it reduces a text to its tokens without white space and with words in
 * upper case, so two texts with equal content differ only in space and case. The tests apply it to
 * fixed examples, to random SQL in five dialects and to a table of scripts. The examples also fix
 * which statements are not touched, and the scripts must still be cut into as many pieces as
 * before.
 */
#include "sql/format.h"
#include "sql/lexer.h"
#include "sql/script.h"

#include "random_sql.h"

#include <QTest>

using namespace Qt::StringLiterals;

// What may never change: every token but the white space between them, and of words only the case.
static QStringList contentOf(const Dialect &dialect, const QString &sql)
{
    const std::u16string text = sql.toStdU16String();
    SqlLexer<char16_t> lexer(dialect, text, true);
    QStringList content;
    SqlToken token;
    while (lexer.next(token)) {
        // The lexer's positions fit the QString, as both texts consist of the same UTF-16 units.
        const QString part = sql.sliced(token.start, token.length);
        // The number of the kind goes in front, so a token that keeps its letters but turns from a
        // word into something else is noticed.
        if (token.kind != TokenKind::Space)
            content += QString::number(int(token.kind))
                + (token.kind == TokenKind::Word ? part.toUpper() : part);
    }
    return content;
}

static const Dialect postgres{EngineId::Postgres, false};
static const Dialect mySql{EngineId::MySql, true};
static const Dialect sqlite{EngineId::Sqlite, false};
static const Dialect sqlServer{EngineId::SqlServer, false};
static const Dialect oracle{EngineId::Oracle, false};

struct ScriptRow
{
    const char *name;
    Dialect dialect;
    const char *script;
    struct Piece
    {
        const char *what, *text;
    };
    QList<Piece> pieces;
};

// The rows are pasted in at compile time and fill ScriptRow by position, so the order of its
// fields must match them.
static const ScriptRow scripts[] = {
#include "scripts.inc"
};

class TestFormat : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void formats_data();
    void formats();
    void changesOnlySpaceAndCase_data();
    void changesOnlySpaceAndCase();
    void keepsThePiecesOfScripts();
};

void TestFormat::formats_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QString>("sql");
    QTest::addColumn<QString>("expected");
    const auto row
        = [](const char *name, const char *engine, const QString &sql, const QString &expected) {
              QTest::newRow(name) << engine << sql << expected;
          };
    row("select", "postgres",
        u"select id, name from users u left join orders o on o.user_id = u.id where u.active = true order by name limit 10"_s,
        u"SELECT id, name\nFROM users u\nLEFT\nJOIN orders o ON o.user_id = u.id\nWHERE u.active = true\nORDER BY name\nLIMIT 10"_s);
    row("delete", "mysql", u"delete from t where a is not null"_s,
        u"DELETE\nFROM t\nWHERE a IS NOT NULL"_s);
    // A semicolon starts a new line, and the layout begins afresh behind it.
    row("statements", "postgres", u"select 1; delete from t; with n as (select 1) table n"_s,
        u"SELECT 1;\nDELETE\nFROM t;\nwith n AS (\nSELECT 1) TABLE n"_s);
    row("update", "postgres", u"update t set a = 1 where b like 'x%   y'"_s,
        u"UPDATE t\nSET a = 1\nWHERE b LIKE 'x%   y'"_s);
    row("insert", "mssql", u"insert\n into t (a) values (1)"_s, u"INSERT INTO t (a)\nVALUES (1)"_s);
    // FROM and UPDATE start no line where they belong to a longer phrase, as in extract(year FROM
    // day), IS distinct FROM and for UPDATE.
    row("words that go on", "postgres",
        u"select extract(year from day) from t where a is distinct from b for update of t"_s,
        u"SELECT extract(year FROM day)\nFROM t\nWHERE a IS distinct FROM b for UPDATE of t"_s);
    // The UPDATE SET of a conflict stays in its line, while the select in parentheses gets lines
    // of its own.
    row("a conflict", "postgres",
        u"insert into t values (1) on conflict (a) do update set a = (select 2 from u)"_s,
        u"INSERT INTO t\nVALUES (1) ON conflict (a) do UPDATE SET a = (\nSELECT 2\nFROM u)"_s);
    row("a duplicate", "mysql", u"insert into t values (1) on duplicate key update a = values(a)"_s,
        u"INSERT INTO t\nVALUES (1) ON duplicate KEY UPDATE a = VALUES(a)"_s);
    row("one word", "postgres", u" \n help "_s, u"help"_s);
    row("blank", "postgres", u" \n "_s, u" \n "_s);
    // Statements with these starts come back unchanged, double blanks included, and so does one
    // with a comment in front. The text serves as the name of its row too.
    for (const char *start :
         {"create\ttable t(a int)  ", "/* x */  select 1", "-- x\n  select 1", "truncate  t",
          "drop  table t", "alter  table t add a int", "grant  select, update on t to u",
          "revoke  insert on t from u", "comment  on table t is 'a'"})
        row(start, "postgres", QString(start), QString(start));

    row("a dump", "sqlite",
        u"pragma a=off;\ncreate  table t(key\n int);\ninsert into t values (1)"_s,
        u"pragma a=off;\ncreate  table t(key\n int);\nINSERT INTO t\nVALUES (1)"_s);
    row("a routine", "mysql",
        u"select  1;\ndelimiter //\ncreate procedure p()\nbegin\n  select  1;\nend //\ndelimiter ;"_s,
        u"SELECT 1;\ndelimiter //\ncreate procedure p()\nbegin\n  select  1;\nend //\ndelimiter ;"_s);
    // This mode changes what a backslash does, and so where a text ends. What follows the SET is
    // therefore left alone, down to its two blanks.
    row("quotes of another kind", "mysql",
        u"set  sql_mode = 'NO_BACKSLASH_ESCAPES';  select 'a\\', 'b  from  c'"_s,
        u"SET sql_mode = 'NO_BACKSLASH_ESCAPES';  select 'a\\', 'b  from  c'"_s);

    // The line end behind the comment has to stay, or the AND would become part of the comment.
    row("a comment ends with its line", "mysql",
        u"select a from t where year = 2020 # old ones\nand void = 1"_s,
        u"SELECT a\nFROM t\nWHERE year = 2020 # old ones\nAND void = 1"_s);
    // The empty lines shrink to one line end, but the comment is not pulled up behind the
    // semicolon. The statement it leads stays in lower case.
    row("a comment keeps its line", "postgres", u"update t set a = 1;  \n\n  -- new\nselect a"_s,
        u"UPDATE t\nSET a = 1;\n-- new\nselect a"_s);
    // Behind a dot, an @ or a # the words are names, so they neither change case nor start a line.
    row("names", "mssql", u"select t.from, t . set, @from, #set from #set"_s,
        u"SELECT t.from, t . set, @from, #set\nFROM #set"_s);
    row("parameters", "postgres", u"select :limit, $1"_s, u"SELECT :limit, $1"_s);
    row("bodies", "postgres", u"do  $$\n\n  select  1;\n$$"_s, u"do $$\n\n  select  1;\n$$"_s);
    row("escaped quotes", "mysql", u"select 'it\\'s  from me'"_s, u"SELECT 'it\\'s  from me'"_s);
    // PostgreSQL joins two texts only if a line end stands between them; on one line this would be
    // an error.
    row("joined texts", "postgres", u"select 'a'\n   'b'"_s, u"SELECT 'a'\n'b'"_s);
    row("executable comments", "mysql", u"select /*!40001  sql_no_cache\n */  a"_s,
        u"SELECT /*!40001  sql_no_cache\n */ a"_s);
    row("GO lines", "mssql", u"select 1\nGO\nselect 2"_s, u"SELECT 1\nGO\nSELECT 2"_s);
    // Here go is an alias at the start of a line. With FROM on a new line it would stand alone and
    // end the batch, so FROM stays beside it.
    row("no new GO line", "mssql", u"select 1 as -- one\ngo from t"_s,
        u"SELECT 1 AS -- one\ngo FROM t"_s);
    row("no new GO line with a comment", "mssql", u"select 1 as -- one\ngo /* two */ from t"_s,
        u"SELECT 1 AS -- one\ngo /* two */ FROM t"_s);
    // The same with a division: a slash alone in its line would run the statement, so SELECT is
    // not moved down.
    row("no new slash line", "oracle", u"select 9 -- nine\n/ select"_s,
        u"SELECT 9 -- nine\n/ SELECT"_s);
    row("delimiter lines", "mysql", u"delimiter //\nselect 1 //\ndelimiter ;"_s,
        u"delimiter //\nSELECT 1 //\ndelimiter ;"_s);
    // The lines up to the backslash and dot are data for COPY, where blanks and tabs count.
    row("data", "postgres", u"copy t from stdin;\n\t a  from b\n\\.\n"_s,
        u"copy t\nFROM stdin;\n\t a  from b\n\\.\n"_s);
}

void TestFormat::formats()
{
    QFETCH(QString, engine);
    QFETCH(QString, sql);
    QFETCH(QString, expected);
    // value() throws for an unknown engine, so a misspelt row fails instead of running with
    // another dialect.
    const Dialect dialect = dialectFor(engine).value();
    QCOMPARE(formatSql(dialect, sql), expected);
    // Tests the row itself: an expected text that loses or adds a token fails even if the
    // formatter agrees with it.
    QCOMPARE(contentOf(dialect, expected), contentOf(dialect, sql));
}

void TestFormat::changesOnlySpaceAndCase_data()
{
    QTest::addColumn<QString>("engine");
    for (const char *engine : {"postgres", "mysql", "mssql", "oracle", "sqlite"})
        QTest::newRow(engine) << engine;
}

void TestFormat::changesOnlySpaceAndCase()
{
    QFETCH(QString, engine);
    const Dialect dialect = dialectFor(engine).value();
    // The fixed seed gives the same texts in each run and for each engine, so a failure can be
    // repeated.
    QRandomGenerator random(8);
    for (int i = 0; i < 5'000; ++i) {
        const QString sql = randomSql(random);
        const QString formatted = formatSql(dialect, sql);
        QCOMPARE(contentOf(dialect, formatted), contentOf(dialect, sql));
        // Formatting twice must change nothing more, or a text would shift each time it is
        // formatted.
        QCOMPARE(formatSql(dialect, formatted), formatted);
    }
}

void TestFormat::keepsThePiecesOfScripts()
{
    for (const ScriptRow &row : scripts) {
        // In front of a statement that would stay as it is.
        const QString sql = u"select  1;\n"_s + row.script;
        const QString formatted = formatSql(row.dialect, sql);
        // Shows that the formatter did work on this script; had it returned the text untouched,
        // the comparisons below would pass without testing anything.
        QVERIFY(formatted.startsWith(u"SELECT 1;"));
        QCOMPARE(contentOf(row.dialect, formatted), contentOf(row.dialect, sql));
        // Equal tokens are not enough: a line end lost or added around a GO or delimiter line
        // would change where the script is cut.
        QCOMPARE(splitScript(row.dialect, formatted).size(), splitScript(row.dialect, sql).size());
    }
}

QTEST_APPLESS_MAIN(TestFormat)
#include "tst_format.moc"
