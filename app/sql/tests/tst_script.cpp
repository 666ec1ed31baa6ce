#include "sql/inserts.h"
#include "sql/lexer.h"
#include "sql/script.h"
#include "sql/sqlplus.h"
#include "sql/statement.h"
#include "sql/variant_select.h"

#include <QRandomGenerator>
#include <QRegularExpression>
#include <QSet>
#include <QTest>

static const Dialect postgres{EngineId::Postgres, false};
static const Dialect mySql{EngineId::MySql, true};
static const Dialect sqlite{EngineId::Sqlite, false};
static const Dialect sqlServer{EngineId::SqlServer, false};
static const Dialect oracle{EngineId::Oracle, false};

template <class Unit> static QString tokensOf(const Dialect &dialect, const QString &sql)
{
    std::basic_string<Unit> text;
    if constexpr (sizeof(Unit) == 1)
        text = sql.toStdString();
    else
        text = sql.toStdU16String();
    SqlLexer<Unit> lexer(dialect, text);
    QStringList tokens;
    SqlToken token;
    qsizetype end = 0;
    while (lexer.next(token)) {
        if (token.start != end || token.length == 0)
            return "a gap at " + QString::number(end);
        end += token.length;
        if (token.kind == TokenKind::Space)
            continue;
        const auto part = text.substr(token.start, token.length);
        const QString content = sizeof(Unit) == 1
            ? QString::fromUtf8(reinterpret_cast<const char *>(part.data()), part.size())
            : QString::fromUtf16(reinterpret_cast<const char16_t *>(part.data()), part.size());
        tokens << QString("WNTQMC L").at(int(token.kind)) + content;
    }
    return end == qsizetype(text.size()) ? tokens.join(" | ") : "an early end";
}

// One piece of a script: what it is, and its text.
struct Expected
{
    const char *what;
    const char *text;
};

struct ScriptRow
{
    const char *name;
    Dialect dialect;
    const char *script;
    QList<Expected> pieces;
};

static const ScriptRow scripts[] = {
#include "scripts.inc"
};

static QString asString(QStringView text)
{
    return text.toString();
}

static QString asString(QByteArrayView text)
{
    return QString::fromUtf8(text);
}

template <class Text> static QString described(const Dialect &dialect, PieceKind kind, Text text)
{
    static constexpr const char *kinds[] = {"", "Comment", "ClientCommand", "CopyFromStdin"};
    static constexpr const char *roles[]
        = {"PlainRead", "OtherRead", "Write", "Transaction", "Session", "Alone"};
    const StatementInfo info = statementInfo(dialect, text);
    const QString what = kind == PieceKind::Statement ? info.verb + ' ' + roles[int(info.role)]
                                                      : QString(kinds[int(kind)]);
    return QString("%1: %2").arg(what, asString(text));
}

// Each must come to an end, whatever it is given.
static void judge(const Dialect &dialect, QByteArrayView sql)
{
    const QString wide = asString(sql);
    statementInfo(dialect, sql);
    extractCreatedDatabaseName(dialect, sql);
    mergeInsertStatements(dialect, {sql, sql});
    countInsertRows(dialect, sql);
    stripLeadingComments(dialect, sql);
    explainSql(dialect, wide);
}

class TestScript : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void tokens_data();
    void tokens();
    void pieces_data();
    void pieces();
    void dataBehindCopy();
    void repeatedBatches();
    void effects_data();
    void effects();
    void leadingComments();
    void createdDatabases();
    void explanations();
    void variantsAsTexts();
    void textsForSqlPlus();
    void joinedInserts();
    void insertRows();
    void randomScripts_data();
    void randomScripts();
};

void TestScript::tokens_data()
{
    QTest::addColumn<Dialect>("dialect");
    QTest::addColumn<QString>("sql");
    QTest::addColumn<QString>("expected");

    const auto row
        = [](const char *name, const Dialect &dialect, const char *sql, const char *expected) {
              QTest::newRow(name) << dialect << QString(sql) << QString(expected);
          };
    row("an E of its own opens escapes", postgres, "x LIKE'C:\\' OR E'it\\'s'",
        "Wx | WLIKE | T'C:\\' | WOR | TE'it\\'s'");
    row("dollar texts and parameters", postgres, "a$b$ $1 $é$;$b$$é$ $$",
        "Wa$b$ | M$ | N1 | T$é$;$b$$é$ | T$$");
    row("comments nest", postgres, "/* a /* b */; */ 1 -- c\r2",
        "C/* a /* b */; */ | N1 | C-- c | N2");
    row("numbers", postgres, "1.5e-3 1..2 0x1e-3", "N1.5e-3 | N1 | M. | M. | N2 | N0x1e | M- | N3");
    row("executable comments are code", mySql, "/*!50003 DROP '*/;' /* x */ */ -- y\r\n--1 # z",
        "M/*!50003 | WDROP | T'*/;' | C/* x */ | M*/ | C-- y | M- | M- | N1 | C# z");
    row("delimiter lines", mySql, "DELIMITER $$ \nEND$$\ndelimiter ;\na;",
        "LDELIMITER $$  | WEND | M$$ | Ldelimiter ; | Wa | M;");
    row("names of SQLite", sqlite, "[a]]b] `c``d` \"e\"\"f\"",
        "Q[a] | M] | Wb | M] | Q`c``d` | Q\"e\"\"f\"");
    row("names of SQL Server", sqlServer, "[a]]b] @x N'é'\n go \r\nGO 5",
        "Q[a]]b] | M@ | Wx | TN'é' | Lgo | LGO 5");
    row("GO with comments", sqlServer,
        "GO -- once\nGO; /* a\n/* b */ */ -- c\r\nGO /* a */ b\nGO /*",
        "LGO -- once | LGO; /* a\n/* b */ */ -- c | WGO | C/* a */ | Wb | WGO | C/*");
    row("GO with counts", sqlServer,
        "GO 2147483647; -- a\nGO 2147483648 -- a\nGO 0\nGO 1 2\ngo 3a\nGO -1\nGO5",
        "LGO 2147483647; -- a | WGO | N2147483648 | C-- a | WGO | N0 | WGO | N1 | N2 | Wgo | N3a "
        "| WGO | M- | N1 | WGO5");
    row("texts of Oracle", oracle, "q'[it's]' nq'éaé' 'a\\' / 2\n/",
        "Tq'[it's]' | Tnq'éaé' | T'a\\' | M/ | N2 | L/");
    row("data behind a COPY", postgres, "COPY t FROM stdin;\n1\t'\n\\.\n",
        "WCOPY | Wt | WFROM | Wstdin | M; | L1\t'\n\\.\n");
}

void TestScript::tokens()
{
    QFETCH(Dialect, dialect);
    QFETCH(QString, sql);
    QFETCH(QString, expected);
    QCOMPARE(tokensOf<char16_t>(dialect, sql), expected);
    QCOMPARE(tokensOf<char>(dialect, sql), expected);
}

void TestScript::pieces_data()
{
    QTest::addColumn<const ScriptRow *>("row");
    for (const ScriptRow &row : scripts)
        QTest::newRow(row.name) << &row;
}

void TestScript::pieces()
{
    QFETCH(const ScriptRow *, row);
    QStringList expected;
    for (const Expected &piece : row->pieces)
        expected << QString("%1: %2").arg(piece.what, piece.text);

    const QString script(row->script);
    QStringList pieces;
    for (const SqlPiece &piece : splitScript(row->dialect, script)) {
        const QStringView text = QStringView(script).sliced(piece.start, piece.length);
        pieces << described(row->dialect, piece.kind, text);
    }
    QCOMPARE(pieces, expected);

    const QByteArray bytes(row->script);
    QStringList streamed;
    SqlScriptSplitter splitter(row->dialect);
    for (qsizetype i = 0; i <= bytes.size(); ++i) {
        const bool last = i == bytes.size();
        const QByteArrayView chunk = QByteArrayView(bytes).sliced(i, last ? 0 : 1);
        for (const SqlPiece &piece : splitter.split(chunk, last)) {
            if (piece.kind == PieceKind::CopyData)
                continue;
            streamed << described(row->dialect, piece.kind, splitter.text(piece));
            QCOMPARE(splitter.text(piece), QByteArrayView(bytes).sliced(piece.start, piece.length));
        }
    }
    QCOMPARE(streamed, expected);
}

void TestScript::dataBehindCopy()
{
    const QByteArray script = "COPY a FROM stdin;\n1\t\\.\n\\N\n\\.x\n\\.\n"
                              "SELECT ';'; copy b (x) from stdin;\r\n\\.\r\n\\c d\n"
                              "COPY c FROM STDIN ;\n2;\n";
    const QByteArrayList expected{"1 COPY a FROM stdin",
                                  "data 1\t\\.\n\\N\n\\.x\n",
                                  "6 SELECT ';'",
                                  "6 copy b (x) from stdin",
                                  "8 \\c d",
                                  "9 COPY c FROM STDIN",
                                  "data 2;\n"};
    for (const qsizetype chunk : {qsizetype(1), qsizetype(3), script.size()}) {
        QByteArrayList pieces;
        SqlScriptSplitter splitter(postgres);
        for (qsizetype i = 0; i < script.size(); i += chunk) {
            splitter.add(script.mid(i, chunk), i + chunk >= script.size());
            while (const auto piece = splitter.next(postgres)) {
                const QByteArray text = splitter.text(*piece).toByteArray();
                QVERIFY(piece->kind != PieceKind::CopyData || text.size() <= chunk + 3);
                if (piece->kind != PieceKind::CopyData)
                    pieces << QByteArray::number(splitter.line(*piece)) + ' ' + text;
                else if (!pieces.isEmpty() && pieces.last().startsWith("data "))
                    pieces.last() += text;
                else
                    pieces << "data " + text;
            }
        }
        QCOMPARE(pieces, expected);
    }

    // A statement may change how the next one is read.
    SqlScriptSplitter splitter(mySql);
    splitter.add("SET a; SELECT '\\'; SELECT 2", true);
    QCOMPARE(splitter.next(mySql)->length, 5);
    QCOMPARE(splitter.text(*splitter.next({EngineId::MySql})), "SELECT '\\'");
}

void TestScript::repeatedBatches()
{
    const QString script = "INSERT a; -- x\nINSERT b\nGO 3\n;WITH c AS (d) INSERT e\nGO 2";
    const auto textsOf = [&](int untilLeft) {
        SqlScriptReader reader(sqlServer, script);
        QStringList texts;
        while (const auto piece = reader.next(sqlServer)) {
            texts << script.mid(piece->start, piece->length).section(" ", -1);
            if (texts.size() == untilLeft)
                reader.leaveBatch();
        }
        return texts.join(" ");
    };
    QCOMPARE(textsOf(0), "a; b a; b a; b e e");
    QCOMPARE(textsOf(3), "a; b a; e e");
}

void TestScript::effects_data()
{
    QTest::addColumn<Dialect>("dialect");
    QTest::addColumn<QString>("sql");
    QTest::addColumn<QString>("expected");
    const auto row = [](const Dialect &dialect, const char *sql, const char *expected) {
        QTest::newRow(sql) << dialect << QString(sql) << QString(expected);
    };
    row(postgres, "SET search_path TO a", "marks");
    row(postgres, "SET LOCAL search_path TO a", "");
    row(postgres, "SELECT set_config('search_path', 'a', false)", "calls marks");
    row(postgres, "SELECT pg_try_advisory_lock(1)", "calls marks");
    row(postgres, "SELECT pg_advisory_xact_lock(1)", "calls");
    row(sqlite, "PRAGMA foreign_keys = ON", "marks");
    row(sqlite, "PRAGMA journal_mode = wal", "");
    row(mySql, "FLUSH TABLES WITH READ LOCK", "marks");
    row(mySql, "FLUSH PRIVILEGES", "");
    row(mySql, "SELECT max(id) INTO @last FROM t", "marks");
    row(mySql, "SELECT @last := 7", "marks");
    row(mySql, "CALL count_rows(@total)", "marks");
    row(mySql, "SELECT @@version, @last, 'a:b'", "");
    row(postgres, "SELECT * INTO TEMP copy FROM t", "marks");
    row(postgres, "SELECT temp, max(temp) FROM weather", "");
    row(postgres, "INSERT INTO temp VALUES (1)", "");
    row(mySql, "CREATE TEMPORARY TABLE t (a int)", "changes marks");
    row(sqlServer, "CREATE TABLE #t (a int)", "changes marks");
    row(sqlServer, "EXECUTE AS USER = 'reader'", "marks");
    row(sqlServer, "EXEC pay_out 7", "");
    row(oracle, "ALTER SESSION SET CURRENT_SCHEMA = a", "changes marks");
    row(postgres, "SELECT count(*), a.b FROM t WHERE lower(a) IN (1) AND (b)", "");
    row(postgres, "EXPLAIN (ANALYZE) SELECT 1", "");
    row(postgres, "SELECT transfer(1, 2)", "calls");
    row(postgres, "SELECT version(), current_database()", "");
    row(postgres, "SELECT app.count(1)", "calls");
    row(postgres, "SELECT json_agg(a) FROM jsonb_array_elements_text('[]') AS t (a)", "");
    row(postgres, "SELECT log('paid')", "calls"); // not the server's own, which takes numbers
    row(mySql, "SELECT log(2), curdate()", "");
    row(mySql, "SELECT json_agg(a) FROM t", "calls");
    row(oracle, "SELECT listagg(a, ',') FROM t", "");
    row(sqlite, "SELECT json_group_array(a) FROM t", "");
    row(postgres, "SELECT \"transfer\" (1)", "calls");
    row(postgres, "SELECT 'create table'", "");
    row(postgres, "/* x */ COMMENT ON TABLE t IS 'a'", "changes");
    row(postgres, "ALTER ROLE app PASSWORD 's3cret'", "changes password");
    row(postgres, "ALTER ROLE app PASSWORD NULL", "changes");
    row(postgres, "CREATE SUBSCRIPTION s CONNECTION 'password=x' PUBLICATION p",
        "changes password");
    row(postgres, "CREATE TABLE t (password text)", "changes");
    row(postgres, "COPY t FROM 's3://a/b' CREDENTIALS 'aws_secret_access_key=x'", "password");
    row(postgres, "UNLOAD ('SELECT 1') TO 's3://a' ACCESS_KEY_ID 'a' SECRET_ACCESS_KEY AS 'x'",
        "password");
    row(postgres, "COPY t (password, secret) FROM '/a.csv' DELIMITER ','", "");
    row(mySql, "/*!50001 CREATE VIEW v AS SELECT 1 */", "changes");
    row(mySql, "GRANT ALL ON a.* TO b IDENTIFIED BY \"x\"", "password");
    row(mySql, "CHANGE MASTER TO MASTER_PASSWORD = 'x'", "password");
    row(mySql, "START SLAVE USER = 'a' PASSWORD = 'x'", "password");
    row(mySql, "START GROUP_REPLICATION USER = 'a', PASSWORD = 'x'", "password");
    row(mySql, "SELECT 'x' AS password", "");
    row(sqlServer, "IF 1 = 1 DROP TABLE t", "changes");
    row(sqlServer, "SELECT * INTO copy FROM t", "changes");
    row(sqlServer, "SELECT dbo.total(1), getdate()", "");
    row(sqlServer, "SELECT * FROM OPENQUERY(other, 'DELETE FROM t')", "calls");
    row(sqlServer, "SELECT NEXT VALUE FOR counter, * FROM t", "calls");
    row(oracle, "SELECT counter.nextval, t.* FROM t", "calls");
    row(sqlServer, "EXEC sys.sp_rename 'a', 'b'", "changes");
    row(sqlServer, "IF 1 = 1 CREATE LOGIN a WITH PASSWORD = N'x'", "changes password");
    row(sqlServer, "CREATE DATABASE SCOPED CREDENTIAL a WITH IDENTITY = 'b', SECRET = 'x'",
        "changes password");
    row(sqlServer, "COPY INTO t FROM 'a' WITH (CREDENTIAL = (IDENTITY = 'b', SECRET = 'x'))",
        "password");
    row(sqlServer, "OPEN MASTER KEY DECRYPTION BY PASSWORD = 'x'", "password");
    row(oracle, "CREATE USER a IDENTIFIED BY tiger", "changes password");
}

void TestScript::effects()
{
    QFETCH(Dialect, dialect);
    QFETCH(QString, sql);
    QFETCH(QString, expected);
    const StatementInfo info = statementInfo(dialect, sql);
    QStringList effects;
    if (info.changesSchema)
        effects << "changes";
    if (info.callsFunction && info.role == StatementRole::PlainRead)
        effects << "calls";
    if (info.marksSession)
        effects << "marks";
    if (info.setsPassword)
        effects << "password";
    QCOMPARE(effects.join(' '), expected);
}

void TestScript::leadingComments()
{
    QVERIFY(isCommentOnly(mySql, u" -- a\n# b\n/* c */"));
    QVERIFY(!isCommentOnly(postgres, u"# b"));
    QVERIFY(!isCommentOnly(mySql, u"/*! SET a = 1 */"));
    QVERIFY(!isCommentOnly(postgres, u"/* a"));
    QCOMPARE(stripLeadingComments(postgres, u" -- a\n/* b */ SELECT 1 -- c"), u"SELECT 1 -- c");
    QCOMPARE(stripLeadingComments(postgres, u"-- a"), u"");
    QCOMPARE(stripLeadingComments(postgres, u"-- a\n/* b"), u"/* b");
}

void TestScript::createdDatabases()
{
    const auto name = [](const Dialect &dialect, const char *sql) {
        return extractCreatedDatabaseName(dialect, QByteArrayView(sql)).value_or("none");
    };
    QCOMPARE(name(postgres, "-- a\nCREATE DATABASE Shop OWNER x"), "shop");
    QCOMPARE(name(postgres, "create database \"My \"\"shop\""), "My \"shop");
    QCOMPARE(name(mySql, "CREATE DATABASE /*!32312 IF NOT EXISTS*/ `d``1` /*!40100 x */"), "d`1");
    QCOMPARE(name(mySql, "CREATE OR REPLACE DATABASE 2024_Sales"), "2024_Sales");
    QCOMPARE(name(sqlServer, "CREATE DATABASE [Sales-2024]"), "Sales-2024");
    QCOMPARE(name(mySql, "UPDATE help SET body = 'how to create database x'"), "none");
    QCOMPARE(name(mySql, "CREATE DATABASE"), "none");

    const auto copied = [](const Dialect &dialect, const char *sql) {
        return copiedDatabaseName(dialect, QString(sql)).value_or("none");
    };
    QCOMPARE(copied(postgres, "CREATE DATABASE a"), "none");
    QCOMPARE(copied(postgres, "CREATE DATABASE a WITH TEMPLATE = template0 OWNER b"), "none");
    QCOMPARE(copied(postgres, "CREATE DATABASE a OWNER b TEMPLATE /* ! */ Shop"), "shop");
    QCOMPARE(copied(postgres, "CREATE DATABASE a TEMPLATE = \"Shop\""), "Shop");
    QCOMPARE(copied(sqlServer, "CREATE DATABASE a AS COPY OF b"), "");
    QCOMPARE(copied(sqlServer, "CREATE DATABASE a ON (FILENAME = 'a.mdf') FOR ATTACH"), "");
    const QString copy = "CREATE DATABASE shop TEMPLATE old";
    QVERIFY(beginsAtServerLevel(postgres, copy, "shop"));
    QVERIFY(!beginsAtServerLevel(postgres, copy + "; DELETE FROM orders", "shop"));

    const auto left = [](const char *sql) { return databasesToLeave(postgres, QString(sql)); };
    QCOMPARE(left("CREATE DATABASE shop_2"), QStringList());
    QCOMPARE(left("CREATE DATABASE shop_2 TEMPLATE shop"), QStringList("shop"));
    QCOMPARE(left("DROP DATABASE IF EXISTS Shop"), QStringList("shop"));
    QCOMPARE(left("ALTER DATABASE \"Shop\" RENAME TO shop"), QStringList("Shop"));
    QCOMPARE(left("SELECT 'DROP DATABASE shop'"), QStringList());
}

void TestScript::explanations()
{
    QCOMPARE(explainSql(postgres, u"-- a\n;SELECT 1;"), "EXPLAIN SELECT 1");
    QCOMPARE(explainSql(sqlServer, u"SELECT 1"),
             "SET SHOWPLAN_TEXT ON\nGO\nSELECT 1\nGO\nSET SHOWPLAN_TEXT OFF");
    QCOMPARE(explainSql(oracle, u"SELECT 1"),
             "EXPLAIN PLAN FOR SELECT 1\n;\nSELECT * FROM TABLE(DBMS_XPLAN.DISPLAY)");
    for (const char *refused : {"", "-- a", "SELECT 1; DELETE FROM b", "\\echo a\nSELECT 1",
                                "ANALYZE DELETE FROM b", "(VERBOSE, ANALYZE) DELETE FROM b"})
        QCOMPARE(explainSql(postgres, QString(refused)), QString());
    QCOMPARE(explainRefusal(postgres, u"-- a\nANALYZE DELETE FROM b"),
             "behind EXPLAIN, a text that begins with ANALYZE could run.");
}

void TestScript::variantsAsTexts()
{
    const auto select = [](const char *sql) {
        return selectVariantsAsTexts(QString(sql), {false, true})
            .replace(variantAsText("c2"), "TEXT");
    };
    const QString end = "\n) SELECT c1, TEXT FROM korvel_rows ";
    QCOMPARE(select("-- a\nSELECT a, b FROM t;"),
             "-- a\nWITH korvel_rows (c1, c2) AS (SELECT a, b FROM t" + end);
    QCOMPARE(select("WITH a AS (SELECT 1 x) SELECT * FROM a ORDER BY x OPTION (RECOMPILE)"),
             "WITH a AS (SELECT 1 x) , korvel_rows (c1, c2) AS (SELECT * FROM a ORDER BY x "
             "\nOFFSET 0 ROWS"
                 + end + "OPTION (RECOMPILE)");
    QCOMPARE(select("SELECT TOP 5 a, b FROM t ORDER BY a"),
             "WITH korvel_rows (c1, c2) AS (SELECT TOP 5 a, b FROM t ORDER BY a" + end);
    QCOMPARE(select("SELECT a, b FROM t FOR XML AUTO"), "");
    QCOMPARE(select("SELECT a, b FROM t; SELECT 1"), "");
}

void TestScript::textsForSqlPlus()
{
    const std::string cut = "' || CHR(10) ||\n'";
    for (const auto &[text, written] : std::initializer_list<std::pair<std::string, std::string>>{
             {"'a\n\n b/\n/'", "'a\n\n b/\n/'"},
             {"'a\n/ \n/b\n.\r\nc'", "'a" + cut + "/ \n/b" + cut + ".\r\nc'"},
             {"'a;\nb; c\nd -\r\n'", "'a;" + cut + "b; c\nd -\r" + cut + "'"},
             {"'#a\n #''b'", "'#a" + cut + " #''b'"}}) {
        std::string sql = "(1,\n/\n" + text;
        keepLinesFromSqlPlus(sql, sql.size() - text.size());
        QCOMPARE(sql, "(1,\n/\n" + written);
    }
}

void TestScript::joinedInserts()
{
    const auto join = [](const Dialect &dialect, const QList<QByteArrayView> &statements) {
        QStringList texts;
        for (const MergedStatement &merged : mergeInsertStatements(dialect, statements))
            texts << QString("%1+%2 %3").arg(merged.first).arg(merged.count).arg(merged.sql);
        return texts;
    };
    QCOMPARE(join(postgres,
                  {"INSERT INTO t (a) VALUES (1, 'a)', -1.5)",
                   "-- c\nINSERT INTO t (a) VALUES "
                   "('\\x00'::bytea), (NULL, .5) -- d",
                   "INSERT INTO T (a) VALUES (3)"}),
             (QStringList{"0+2 INSERT INTO t (a) VALUES\n(1, 'a)', -1.5),\n"
                          "('\\x00'::bytea), (NULL, .5)",
                          "2+1 INSERT INTO T (a) VALUES (3)"}));
    // The last one stays alone: LAST_INSERT_ID() may follow.
    QCOMPARE(join(mySql,
                  {"INSERT INTO t VALUES (1)", "INSERT INTO t VALUES (_binary 'a')",
                   "INSERT INTO t VALUES (3)"}),
             (QStringList{"0+2 INSERT INTO t VALUES\n(1),\n(_binary 'a')",
                          "2+1 INSERT INTO t VALUES (3)"}));
    const char *alone[] = {"INSERT INTO t VALUES (1) ON CONFLICT (a) DO UPDATE SET b = lower('x')",
                           "INSERT INTO t VALUES (1, currval('s'))", "INSERT INTO t DEFAULT VALUES",
                           "INSERT INTO t SELECT 1 UNION VALUES (1)", "UPDATE t SET a = 1"};
    for (const char *sql : alone)
        QCOMPARE(join(postgres, {sql, sql}).size(), 2);
    for (const Dialect &dialect : {oracle, sqlServer})
        QCOMPARE(join(dialect, {"INSERT INTO t VALUES (1)", "INSERT INTO t VALUES (1)"}).size(), 2);

    const QByteArray wide = "INSERT INTO t VALUES ('" + QByteArray(400'000, 'a') + "')";
    QList<qsizetype> counts;
    for (const MergedStatement &merged :
         mergeInsertStatements(sqlite,
                               QList<QByteArrayView>(2500, "INSERT INTO t VALUES (1)")
                                   + QList<QByteArrayView>(3, wide)))
        counts << merged.count;
    QCOMPARE(counts, (QList<qsizetype>{1000, 1000, 502, 1}));
}

void TestScript::insertRows()
{
    const auto rows = [](const Dialect &dialect, const char *sql) {
        return countInsertRows(dialect, QByteArrayView(sql));
    };
    QCOMPARE(rows(postgres,
                  "INSERT INTO t (a) VALUES (1, f(2)), (')', '('), (3) "
                  "ON CONFLICT (a) DO NOTHING"),
             3);
    QCOMPARE(rows(mySql, "INSERT INTO t VALUES ROW(1), ROW(2)"), 2);
    QCOMPARE(rows(oracle, "INSERT ALL INTO t VALUES (1) INTO t VALUES (2) SELECT 1 FROM dual"), 2);
    QCOMPARE(rows(sqlite, "INSERT INTO t SELECT (1), (2)"), 1);
}

void TestScript::randomScripts_data()
{
    QTest::addColumn<Dialect>("dialect");
    QTest::addColumn<QString>("between"); // what may stand between two pieces
    QTest::newRow("postgres") << postgres << ";";
    QTest::newRow("postgres with escapes") << Dialect{EngineId::Postgres, true} << ";";
    QTest::newRow("mysql") << mySql << "delimiter[ \\t\\v\\f]*([^\\s][^\\r\\n]*)?|;|\\$\\$|go";
    QTest::newRow("sqlite") << sqlite << ";";
    QTest::newRow("mssql") << sqlServer << ";|go|--[^\\n]*|/\\*.*?\\*/";
    QTest::newRow("oracle") << oracle << ";|/";
}

// Whatever comes in: each call ends, pieces are whole, and chunks change nothing.
void TestScript::randomScripts()
{
    QFETCH(Dialect, dialect);
    QFETCH(QString, between);
    static const QByteArrayList parts = {"'",
                                         "'",
                                         "\"",
                                         "`",
                                         "[",
                                         "]",
                                         "\\",
                                         "$$",
                                         "$",
                                         "$a$",
                                         "E'",
                                         "q'[",
                                         "nq'",
                                         "/*",
                                         "*/",
                                         "/*!50003 ",
                                         "/*M!",
                                         "--",
                                         "-- ",
                                         "#",
                                         "/",
                                         "/",
                                         "-",
                                         "*",
                                         ";",
                                         ";",
                                         ";",
                                         "(",
                                         ")",
                                         ",",
                                         ".",
                                         "@",
                                         ":",
                                         "<",
                                         " ",
                                         " ",
                                         " ",
                                         "\n",
                                         "\n",
                                         "\r\n",
                                         "\r",
                                         "\t",
                                         "\v",
                                         "1",
                                         "2.5",
                                         "1e",
                                         "0x",
                                         "a",
                                         "_b",
                                         "\xc2\xa0",
                                         "\xef\xbb\xbf",
                                         "\xe3\x80\x80",
                                         "\xf0\x9f\x98\x80",
                                         "\xc3",
                                         "\xff",
                                         "\x80",
                                         "BEGIN",
                                         "END",
                                         "CASE",
                                         "ATOMIC",
                                         "IF",
                                         "ELSE",
                                         "THEN",
                                         "CREATE",
                                         "OR",
                                         "REPLACE",
                                         "PROCEDURE",
                                         "TRIGGER",
                                         "FUNCTION",
                                         "TYPE",
                                         "BODY",
                                         "DECLARE",
                                         "RETURN",
                                         "COPY",
                                         "FROM",
                                         "STDIN",
                                         "SELECT",
                                         "INSERT",
                                         "INTO",
                                         "VALUES",
                                         "DATABASE",
                                         "EXPLAIN",
                                         "\nGO\n",
                                         "\n/\n",
                                         "\n\\connect x\n",
                                         "\nDELIMITER $$\n",
                                         "\nDELIMITER ;\n",
                                         "\ndelimiter go\n"};
    const QRegularExpression gap(QString("\\A(\\s|\ufeff|%1)*\\z").arg(between),
                                 QRegularExpression::CaseInsensitiveOption
                                     | QRegularExpression::UseUnicodePropertiesOption);
    for (quint32 seed = 0; seed < 4000; ++seed) {
        QRandomGenerator random(seed);
        QByteArray script;
        for (int i = random.bounded(1, 40); i > 0; --i)
            script += parts[random.bounded(parts.size())] + (random.bounded(2) ? " " : "");
        const QByteArray context
            = "seed " + QByteArray::number(seed) + ": " + script.toPercentEncoding();

        SqlScriptSplitter whole(dialect);
        const QList<SqlPiece> pieces = whole.split(script, true);
        QList<SqlPiece> streamed;
        SqlScriptSplitter splitter(dialect);
        for (qsizetype at = 0; at <= script.size();) {
            const qsizetype length = random.bounded(1, 12);
            const QByteArray chunk = script.mid(at, length);
            at += length;
            streamed += splitter.split(chunk, at > script.size());
        }
        QVERIFY2(streamed == pieces, context.constData());

        QSet<qsizetype> tokenStarts;
        const std::string text = script.toStdString();
        SqlLexer<char> tokens(dialect, text, true);
        SqlToken token;
        qsizetype tokenEnd = 0;
        while (tokens.next(token)) {
            QVERIFY2(token.start == tokenEnd && token.length > 0, context.constData());
            tokenStarts << token.start;
            tokenEnd += token.length;
        }
        QVERIFY2(tokenEnd == script.size(), context.constData());

        qsizetype end = 0;
        for (const SqlPiece &piece : pieces) {
            QVERIFY2(piece.start >= end && piece.length > 0, context.constData());
            QVERIFY2(tokenStarts.contains(piece.start), context.constData());
            const QByteArray before = script.mid(end, piece.start - end);
            QVERIFY2(gap.match(QString::fromUtf8(before)).hasMatch(), context.constData());
            end = piece.start + piece.length;
            judge(dialect, QByteArrayView(script).sliced(piece.start, piece.length));
        }
        const bool dataFollows
            = !pieces.isEmpty() && pieces.last().kind == PieceKind::CopyFromStdin;
        QVERIFY2(dataFollows || gap.match(QString::fromUtf8(script.mid(end))).hasMatch(),
                 context.constData());
        judge(dialect, script);

        if (!script.isValidUtf8())
            continue;
        const QString wide = QString::fromUtf8(script);
        QStringList texts;
        for (const SqlPiece &piece : splitScript(dialect, wide))
            texts << wide.mid(piece.start, piece.length);
        QStringList expected;
        for (const SqlPiece &piece : pieces)
            expected << QString::fromUtf8(whole.text(piece));
        QVERIFY2(texts == expected, context.constData());
    }
}

QTEST_APPLESS_MAIN(TestScript)
#include "tst_script.moc"
