/*
 * Reads databases, schemas and single objects as DDL text through DatabaseAdapter::ddl, runs that
 * text and compares schema dumps from before and after. checkRoundTrip is the centre: it takes the
 * text with textOf, dumps with dumpOf, and rebuilds once through the adapter with runIn and once
 * through TestEngine::look. The same checks run on small scripts, on large foreign schemas and on
 * single tables. Other tests look at DdlText::missing, where the text has to admit what it cannot
 * bring back, and at roles with few rights and a cancelled read.
 */
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/ddl_sources.h"
#include "testing/fixtures/test_engine.h"
#include "testing/servers/client_tools.h"

#include <QRegularExpression>
#include <QTest>

using namespace Qt::StringLiterals;

// Texts are proven by running them: the server's own dump of the copy has to be that of the source.
class TestEngineDdl : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void bringsADatabaseBack_data();
    void bringsADatabaseBack();
    void bringsStrangeDatabasesBack();
    void bringsATableBack();
    void isTheSameForStrangers();
    void saysWhatItLacks();
    void doesWithoutFunctionsThatOldServersLack();
    void leavesNoTransactionBehindWhenCancelled();
};

// The pattern is tried on one line at a time, and a match anywhere drops the line unless it is
// anchored. "character_set|^ALTER DATABASE" removes lines with the first text at any place, but
// with the second only at the start.
static QString withoutLines(const QByteArray &text, const char *pattern)
{
    QStringList lines = QString::fromUtf8(text).split(QLatin1Char('\n'));
    const QRegularExpression unwanted(QString::fromLatin1(pattern));
    lines.removeIf([&unwanted](const QString &line) { return unwanted.match(line).hasMatch(); });
    return lines.join(QLatin1Char('\n'));
}

static QStringList addressOf(const ServerLogin &login)
{
    // The address is given in numbers because the client takes localhost to mean the Unix socket
    // and would then ignore the port.
    return {u"--host=127.0.0.1"_s, u"--port=%1"_s.arg(login.port), u"--user="_s + login.username};
}

static QString dumpOf(const TestEngine &server, const QString &database)
{
    const ServerLogin &login = server.login();
    if (server.isFile()) {
        // Rows are sorted by type and name, so the order of creation does not count. Line feeds,
        // blanks and tabs at the end of a statement are cut, as SQLite stores the text as it was
        // written.
        return server
            .look(u"SELECT type, name, tbl_name, rtrim(sql, char(10, 32, 9)) "
                  "FROM sqlite_master ORDER BY 1, 2"_s,
                  database)
            .trimmed();
    }
    // The port tells the server apart, so a login that is neither a file nor on the PostgreSQL
    // port is taken for MariaDB.
    if (login.port == PostgresServer::instance().port()) {
        return withoutLines(toolOutput(u"pg_dump"_s,
                                       {u"-sOx"_s, u"-h127.0.0.1"_s, u"-p%1"_s.arg(login.port),
                                        u"-U"_s, login.username, database}),
                            R"(^\\(un)?restrict )");
    }
    // What is left out sets the character set of the session that made an object.
    return withoutLines(toolOutput(u"mariadb-dump"_s,
                                   addressOf(login)
                                       + QStringList{u"--no-data"_s, u"--routines"_s,
                                                     u"--skip-comments"_s, database}),
                        "character_set|^ALTER DATABASE");
}

// An empty scope stands for the whole database, while a schema or an object narrows it. The token
// is a new one that nobody cancels.
static DdlText textOf(DatabaseAdapter &adapter, const QString &database, const DdlScope &scope)
{
    return awaited(adapter.ddl(database, scope, CancelToken()));
}

// Returns an empty string on success, so callers compare with QString() and a failure prints the
// message with up to 400 characters of the script from the failed statement on. The error is
// looked for in the last outcome, which counts on the run ending where a statement fails.
static QString runIn(DatabaseAdapter &adapter, const QString &database, const QString &script)
{
    const auto outcomes = awaited(adapter.runIn(database, script));
    if (outcomes.isEmpty() || !outcomes.last().error)
        return {};
    const StatementOutcome &last = outcomes.last();
    return last.error->message + QLatin1Char('\n') + script.mid(last.start, 400);
}

static void checkRoundTrip(TestEngine &server, DatabaseAdapter &adapter, const QString &database)
{
    const DdlText text = textOf(adapter, database, {});
    // Checked first, since a text that admits gaps cannot give an equal dump.
    QCOMPARE(text.missing, QStringList());
    // The dump has to be taken before the MariaDB branch drops the database.
    QString original = dumpOf(server, database);
    if (server.login().port == MariaDbServer::instance().port()) {
        // The script makes the database that it names.
        server.look(u"DROP DATABASE "_s + database, u"mysql"_s);
        // Both runs start from the database mysql, because the one under test does not exist at
        // that moment. The second drop clears what the first run made, so that look starts from
        // nothing as well.
        QCOMPARE(runIn(adapter, u"mysql"_s, text.text()), QString());
        QCOMPARE(difference(dumpOf(server, database), original), QString());
        server.look(u"DROP DATABASE "_s + database, u"mysql"_s);
        server.look(text.text(), u"mysql"_s);
        QCOMPARE(difference(dumpOf(server, database), original), QString());
        return;
    }
    if (!server.isFile()) {
        // The server rewrites some expressions when it reads them back: a copy is compared with
        // another copy.
        const QString twin = server.anotherDatabase();
        // The first dump is run into the twin and the twin is dumped in turn. Thus both sides of
        // the comparison have been through the server's rewriting once.
        server.look(original, twin);
        original = dumpOf(server, twin);
    }
    const QString copy = server.anotherDatabase();
    // A file is its own database, so the copy needs a connection whose login names it. On a server
    // the same adapter can run the text in another database.
    if (server.isFile()) {
        ServerLogin login = server.login();
        login.database = copy;
        QCOMPARE(runIn(*server.connect(login), copy, text.text()), QString());
    } else {
        QCOMPARE(runIn(adapter, copy, text.text()), QString());
    }
    QCOMPARE(difference(dumpOf(server, copy), original), QString());
    // A third database, so that nothing made by the run through the adapter can hide a gap in the
    // run through look.
    const QString byClient = server.anotherDatabase();
    server.look(QLatin1Char('\n') + text.text(), byClient);
    QCOMPARE(difference(dumpOf(server, byClient), original), QString());
}

void TestEngineDdl::bringsADatabaseBack_data()
{
    QTest::addColumn<QString>("type");
    QTest::addColumn<QString>("script");
    QTest::newRow("postgresql") << "postgresql" << QString::fromUtf8(postgresScript);
    // The script is adapted before it is stored, so the test can run each row's text as it finds
    // it.
    QTest::newRow("mariadb") << "mariadb"
                             << MariaDbServer::adapted(QString::fromUtf8(mariaDbScript));
    QTest::newRow("sqlite") << "sqlite" << QString::fromUtf8(sqliteScript);
}

void TestEngineDdl::bringsADatabaseBack()
{
    QFETCH(QString, type);
    QFETCH(QString, script);
    TestEngine server(type);
    const auto adapter = server.connect();
    // Comparing with an empty string makes a script that fails show as such, and not later as a
    // difference between dumps.
    QCOMPARE(runIn(*adapter, server.database(), script), QString());
    checkRoundTrip(server, *adapter, server.database());
}

// A file that cannot be opened gives an empty text. The callers check for that, so a missing
// script fails the test and does not pass as an empty database.
static QString contentOf(const QString &path)
{
    QFile file(path);
    return file.open(QFile::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

// What others have written for their own needs.
void TestEngineDdl::bringsStrangeDatabasesBack()
{
    TestEngine postgres(u"postgresql"_s);
    const auto adapter = postgres.connect();
    // The script is read from the server's own share folder, which works only when server and test
    // run on the same machine.
    const QString folder
        = postgres.look(u"SELECT setting FROM pg_config WHERE name = 'SHAREDIR'"_s).trimmed();
    QString script = contentOf(folder + u"/information_schema.sql"_s);
    QVERIFY(!script.isEmpty());
    // Each PostgreSQL database already has an information_schema, so its definition is made a
    // second time under another name. Granted rights would be listed as missing, which
    // checkRoundTrip does not accept.
    script.replace("information_schema"_L1, "standard"_L1);
    postgres.look(withoutLines(script.toUtf8(), "^GRANT ")); // rights do not come back
    checkRoundTrip(postgres, *adapter, postgres.database());
    const QString kea = postgres.anotherDatabase();
    script = contentOf(u"/usr/share/kea/scripts/pgsql/dhcpdb_create.pgsql"_s);
    QVERIFY(!script.isEmpty());
    postgres.look(script, kea);
    checkRoundTrip(postgres, *adapter, kea);

    TestEngine mariaDb(u"mariadb"_s);
    // checkRoundTrip drops and remakes the server's own sys database here, twice.
    checkRoundTrip(mariaDb, *mariaDb.connect(), u"sys"_s);
    script = contentOf(u"/usr/share/kea/scripts/mysql/dhcpdb_create.mysql"_s);
    QVERIFY(!script.isEmpty());
    mariaDb.look(script);
    checkRoundTrip(mariaDb, *mariaDb.connect(), mariaDb.database());
}

void TestEngineDdl::bringsATableBack()
{
    // The table has to bring along what hangs on it: the sequence of the serial column, the
    // comment, the index, the trigger. PostgreSQL also has a second table called report, which a
    // name without quotes would hit. In SQLite the index is declared on report but belongs to
    // "Report", so the two spellings must be matched.
    const std::pair<const char *, const char *> cases[] = {
        {"postgresql",
         "CREATE TABLE \"Report\" (id serial PRIMARY KEY, a int UNIQUE); COMMENT ON TABLE "
         "\"Report\" "
         "IS 'x'; CREATE INDEX i ON \"Report\" (a); CREATE TABLE report (b int)"},
        {"mariadb",
         "CREATE TABLE `Report` (id INT AUTO_INCREMENT PRIMARY KEY, a INT UNIQUE);"
         "CREATE TRIGGER t BEFORE INSERT ON `Report` FOR EACH ROW SET @a = 1"},
        {"sqlite",
         "CREATE TABLE \"Report\" (id INTEGER PRIMARY KEY, a UNIQUE); CREATE INDEX i ON report "
         "(a)"},
    };
    for (const auto &[type, script] : cases) {
        TestEngine server(QString::fromLatin1(type));
        const auto adapter = server.connect();
        server.look(QString::fromLatin1(script));
        const bool isPostgres = QByteArray(type) == "postgresql";
        const SchemaObject table{.schema = isPostgres ? u"public"_s : server.database(),
                                 .name = u"Report"_s};
        const DdlText text = textOf(*adapter, server.database(), {.object = table});
        const QString drop = u"DROP TABLE %1"_s.arg(
            QByteArray(type) == "mariadb" ? u"`Report`"_s : u"\"Report\""_s);
        // Text and dump are both taken before the drop. The text then runs in the same database,
        // next to whatever the drop left standing.
        const QString original = dumpOf(server, server.database());
        server.look(drop);
        QCOMPARE(runIn(*adapter, server.database(), text.text()), QString());
        QCOMPARE(difference(dumpOf(server, server.database()), original), QString());

        // With the table gone, asking for it must raise an error and not give an empty text. In
        // PostgreSQL the table report still exists and must not be taken for it.
        server.look(drop);
        QVERIFY_EXCEPTION_THROWN(textOf(*adapter, server.database(), {.object = table}),
                                 EngineError);
    }
}

void TestEngineDdl::isTheSameForStrangers()
{
    const TestEngine server(u"postgresql"_s);
    const auto adapter = server.connect();
    const QString role = u"stranger_to_"_s + server.database();
    QCOMPARE(runIn(*adapter, server.database(), QString::fromUtf8(postgresScript)), QString());
    server.look(u"CREATE ROLE %1 LOGIN PASSWORD 's'"_s.arg(role));
    ServerLogin login = server.login();
    login.username = role;
    login.password = u"s"_s;
    const QString own = textOf(*adapter, server.database(), {}).text();
    // The role has been granted nothing, yet it must get the same text to the letter, so the
    // reading may not filter by the rights of whoever asks.
    QCOMPARE(textOf(*server.connect(login), server.database(), {}).text(), own);
}

void TestEngineDdl::saysWhatItLacks()
{
    const TestEngine postgres(u"postgresql"_s);
    // Aggregates and foreign tables are not written out but named, each with its kind and schema.
    postgres.look(u"CREATE AGGREGATE total(int) (sfunc = int4pl, stype = int);"
                  "CREATE FOREIGN DATA WRAPPER w; CREATE SERVER s FOREIGN DATA WRAPPER w;"
                  "CREATE FOREIGN TABLE far (a int) SERVER s"_s);
    QCOMPARE(textOf(*postgres.connect(), postgres.database(), {.schema = u"public"_s}).missing,
             QStringList({"aggregate public.total(integer)", "foreign table public.far"}));
    // A schema of its own keeps the aggregate and the foreign table in public out of this answer.
    postgres.look(u"CREATE SCHEMA paid; CREATE FUNCTION paid.pay() RETURNS int RETURN 1;"
                  "REVOKE ALL ON FUNCTION paid.pay() FROM PUBLIC"_s);
    QCOMPARE(textOf(*postgres.connect(), postgres.database(), {.schema = u"paid"_s}).missing,
             QStringList("the rights that roles were given or denied"));
    postgres.look(u"CREATE TABLE counted (id serial)"_s);
    // Asked for alone, the sequence cannot name its owning column, as the table is not part of the
    // text. The link is reported in place of being dropped silently.
    const SchemaObject counter{ObjectKind::Sequence, u"public"_s, u"counted_id_seq"_s, {}};
    QCOMPARE(textOf(*postgres.connect(), postgres.database(), {.object = counter}).missing,
             QStringList("OWNED BY public.counted.id"));
    // The table's text keeps its USING clause, so it can run only where the access method exists,
    // and that is why the method is named as missing.
    postgres.look(u"CREATE ACCESS METHOD pile TYPE TABLE HANDLER heap_tableam_handler;"
                  "CREATE TABLE piled (a int) USING pile"_s);
    const DdlText piled = textOf(*postgres.connect(), postgres.database(), {});
    QVERIFY(piled.missing.contains("access method pile"_L1));
    QVERIFY(piled.text().contains(") USING pile;"_L1));

    const TestEngine mariaDb(u"mariadb"_s);
    // Dropping gone breaks both views, since a_left reads z_left. The column is named a`b, with
    // the backtick doubled in quotes, and fits writes it with a capital A, which means the same
    // column and must not count as lost. The trigger late still names b after that column is
    // dropped.
    mariaDb.look(u"CREATE TABLE gone (a INT); CREATE VIEW z_left AS SELECT a FROM gone;"
                 "CREATE VIEW a_left AS SELECT a FROM z_left; DROP TABLE gone;"
                 "CREATE TABLE kept (`a``b` INT, b INT);"
                 "CREATE TRIGGER fits BEFORE INSERT ON kept FOR EACH ROW SET new.`A``b` = 1;"
                 "CREATE TRIGGER late BEFORE UPDATE ON kept FOR EACH ROW SET NEW.b = OLD.`a``b`;"
                 "ALTER TABLE kept DROP b"_s);
    const DdlText left = textOf(*mariaDb.connect(), mariaDb.database(), {});
    // Three entries: the two views and the trigger late. The working trigger stays in the text
    // exactly as written, while what is reported as missing must not be in it too.
    QCOMPARE(left.missing.size(), 3);
    QCOMPARE(left.missing[2],
             u"Trigger %1.late: table kept has no column b"_s.arg(mariaDb.database()));
    QVERIFY(left.text().contains("SET new.`A``b` = 1"_L1));
    QVERIFY(!left.text().contains("SET NEW.b = "_L1));
    QVERIFY2(left.missing[0].contains("a_left"_L1), qPrintable(left.missing[0]));
    QVERIFY(!left.text().contains("VIEW `a_left`"_L1));
    // Cleared away so that the reader below finds only the two gaps that come from its rights.
    mariaDb.look(u"DROP VIEW a_left, z_left; DROP TABLE kept"_s);

    // Keeps the name to 21 characters at most, as user names have a length limit.
    const QString role = u"r"_s + mariaDb.database().right(20);
    // The reader may use the function and the event but does not get to see their definitions, so
    // each has to be reported.
    mariaDb.look(u"CREATE EVENT e ON SCHEDULE EVERY 1 DAY DO SELECT 1;"
                 "CREATE FUNCTION hidden() RETURNS INT RETURN 1;"
                 "CREATE USER %1 IDENTIFIED BY 'r';"
                 "GRANT SELECT, EXECUTE, EVENT ON %2.* TO %1"_s.arg(role, mariaDb.database()));
    ServerLogin login = mariaDb.login();
    login.username = role;
    login.password = u"r"_s;
    const auto reader = mariaDb.connect(login);
    const QStringList missing = textOf(*reader, mariaDb.database(), {}).missing;
    QCOMPARE(missing.size(), 2);
    QVERIFY(missing[0].startsWith("Function "_L1));
    QVERIFY(missing[1].startsWith("Event "_L1));
    const SchemaObject hidden{ObjectKind::Routine, mariaDb.database(), u"hidden"_s, u"FUNCTION"_s};
    // Within a whole database a hidden definition is one gap among other content. Asked for alone
    // there is nothing to return, so this must raise an error.
    QVERIFY_EXCEPTION_THROWN(textOf(*reader, mariaDb.database(), {.object = hidden}), EngineError);
}

void TestEngineDdl::doesWithoutFunctionsThatOldServersLack()
{
    TestEngine server(u"postgresql"_s);
    // The view a_second sorts before v but reads from it, so the text has to follow dependencies
    // and not names. The REVOKE makes the catalogue of extended statistics unreadable, as if the
    // server had none.
    server.look(
        u"CREATE TABLE p (a int, b int, PRIMARY KEY (a, b)); CREATE SEQUENCE s;"
        "CREATE TYPE mood AS ENUM ('sad', 'o''k'); CREATE TYPE \"A\" AS ENUM ('a');"
        "CREATE TABLE \"C\" (x varchar(9) DEFAULT 'q' NOT NULL, a int, b int, feeling mood,"
        "CONSTRAINT fk FOREIGN KEY (a, b) REFERENCES p ON DELETE CASCADE ON UPDATE SET NULL);"
        "CREATE VIEW v AS SELECT a FROM p; CREATE VIEW a_second AS SELECT a FROM v;"
        "REVOKE SELECT ON pg_catalog.pg_statistic_ext FROM PUBLIC;"_s);
    const QString role = u"old_"_s + server.database();
    // Ownership moves to the role that reads. The dumps leave owners out, so this does not show in
    // the comparison.
    server.look(u"CREATE ROLE %1 LOGIN PASSWORD 'o'; ALTER TABLE p OWNER TO %1;"
                "ALTER TABLE \"C\" OWNER TO %1; ALTER SEQUENCE s OWNER TO %1;"
                "ALTER VIEW v OWNER TO %1; ALTER VIEW a_second OWNER TO %1"_s.arg(role));
    ServerLogin login = server.login();
    login.username = role;
    login.password = u"o"_s;
    const DdlText text = textOf(*server.connect(login), server.database(), {});
    QCOMPARE(text.missing.size(), 2); // a line for each table
    const QString original = dumpOf(server, server.database());
    const QString copy = server.anotherDatabase();
    // Despite the two reported gaps the text must still rebuild the whole database, as none of the
    // tables has extended statistics.
    server.look(text.text(), copy);
    QCOMPARE(difference(dumpOf(server, copy), original), QString());
}

void TestEngineDdl::leavesNoTransactionBehindWhenCancelled()
{
    const TestEngine server(u"postgresql"_s);
    server.look(u"CREATE TABLE t (a int)"_s);
    const auto holder = server.connect();
    // This lock keeps even plain reads of the catalogue of comments waiting, so the DDL reading is
    // stuck for certain when the cancel comes.
    awaited(
        holder->execute(u"BEGIN; LOCK TABLE pg_catalog.pg_description IN ACCESS EXCLUSIVE MODE"_s));
    const auto adapter = server.connect();
    const CancelToken cancel;
    auto reading = adapter->ddl(server.database(), {}, cancel);
    // The timer fires while awaited is waiting. The token is captured by copy and still has to
    // reach the reading that was given the other one.
    QTimer::singleShot(300, [cancel] { cancel.cancel(); });
    QVERIFY_EXCEPTION_THROWN(awaited(std::move(reading)), EngineError);
    // The lock has to go first, or the next question could wait for it. That question uses the
    // cancelled adapter again: a transaction left open after the failure would make PostgreSQL
    // refuse it.
    awaited(holder->execute(u"ROLLBACK"_s));
    QCOMPARE(awaited(adapter->listTables(server.database(), u"public"_s)), QStringList("t"));
}

QTEST_GUILESS_MAIN(TestEngineDdl)
#include "tst_engine_ddl.moc"
