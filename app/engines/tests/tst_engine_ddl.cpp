#include "test_engine.h"
#include "testing/awaited.h"
#include "testing/mariadb_server.h"
#include "testing/postgres_server.h"

#include <QProcess>
#include <QRegularExpression>
#include <QTest>

// Texts are proven by running them: the server's own dump of the copy has to be that of the source.
class EngineDdlTest : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void brings_a_database_back_data();
    void brings_a_database_back();
    void brings_strange_databases_back();
    void brings_a_table_back();
    void is_the_same_for_strangers();
    void says_what_it_lacks();
    void does_without_functions_that_old_servers_lack();
};

static QString outputOf(const QString &program, const QStringList &arguments,
                        const QString &password, const QString &input = {})
{
    QProcess process;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QStringLiteral("PGPASSWORD"), password);
    environment.insert(QStringLiteral("MYSQL_PWD"), password);
    process.setProcessEnvironment(environment);
    process.start(program, arguments);
    process.write(input.toUtf8());
    process.closeWriteChannel();
    if (!process.waitForFinished(120000) || process.exitCode() != 0)
        throw std::runtime_error(process.readAllStandardError().toStdString());
    return QString::fromUtf8(process.readAllStandardOutput());
}

static QString withoutLines(const QString &text, const char *pattern)
{
    QStringList lines = text.split(QLatin1Char('\n'));
    const QRegularExpression unwanted(QString::fromLatin1(pattern));
    lines.removeIf([&unwanted](const QString &line) { return unwanted.match(line).hasMatch(); });
    return lines.join(QLatin1Char('\n'));
}

static QStringList addressOf(const ServerLogin &login)
{
    return {QStringLiteral("--host=127.0.0.1"), QStringLiteral("--port=%1").arg(login.port),
            QStringLiteral("--user=") + login.username};
}

static QString dumpOf(const TestEngine &server, const QString &database)
{
    const ServerLogin &login = server.login();
    if (server.isFile()) {
        return server
            .look(QStringLiteral("SELECT type, name, tbl_name, rtrim(sql, char(10, 32, 9)) "
                                 "FROM sqlite_master ORDER BY 1, 2"),
                  database)
            .trimmed();
    }
    if (login.port == PostgresServer::instance().port()) {
        return withoutLines(outputOf(QStringLiteral("pg_dump"),
                                     {QStringLiteral("-sOx"), QStringLiteral("-h127.0.0.1"),
                                      QStringLiteral("-p%1").arg(login.port), QStringLiteral("-U"),
                                      login.username, database},
                                     login.password),
                            R"(^\\(un)?restrict )");
    }
    // What is left out sets the character set of the session that made a view.
    return withoutLines(
        outputOf(QStringLiteral("mariadb-dump"),
                 addressOf(login)
                     + QStringList{QStringLiteral("--no-data"), QStringLiteral("--routines"),
                                   QStringLiteral("--skip-comments"), database},
                 login.password),
        "character_set|collation_connection|^ALTER DATABASE");
}

// The lines that only one of two dumps has.
static QString difference(const QString &one, const QString &other)
{
    const QStringList lines = one.split(QLatin1Char('\n'));
    const QStringList otherLines = other.split(QLatin1Char('\n'));
    QString difference;
    for (const QString &line : lines) {
        if (!otherLines.contains(line))
            difference += QStringLiteral("\n< ") + line;
    }
    for (const QString &line : otherLines) {
        if (!lines.contains(line))
            difference += QStringLiteral("\n> ") + line;
    }
    return difference.isEmpty() && one != other ? QStringLiteral("other order") : difference;
}

static DdlText textOf(DatabaseAdapter &adapter, const QString &database, const DdlScope &scope)
{
    return awaited(adapter.ddl(database, scope, CancelToken()));
}

static QString runIn(DatabaseAdapter &adapter, const QString &database, const QString &script)
{
    const auto outcomes = awaited(adapter.runIn(database, script));
    if (outcomes.isEmpty() || !outcomes.last().error)
        return {};
    const StatementOutcome &last = outcomes.last();
    return last.error->message + QLatin1Char('\n') + script.mid(last.start, 400);
}

static const char postgresScript[] = R"(
    CREATE SCHEMA "we""ird.%1 x"; COMMENT ON SCHEMA public IS 'ours';
    CREATE TYPE "we""ird.%1 x"."Mo'od" AS ENUM ('sad', 'o''k\');
    CREATE TYPE pair AS (a int, b text COLLATE "C"); CREATE TYPE span AS RANGE (subtype = int);
    CREATE DOMAIN zip AS varchar(5) DEFAULT 'x' NOT NULL CONSTRAINT five CHECK (length(VALUE) < 6);
    COMMENT ON CONSTRAINT five ON DOMAIN zip IS 'short';
    CREATE FUNCTION next_label(prefix text DEFAULT 'a;b') RETURNS text LANGUAGE plpgsql
        AS $$ BEGIN RETURN prefix || 1; END $$;
    CREATE FUNCTION next_label(n int) RETURNS text LANGUAGE sql AS 'SELECT $1::text';
    CREATE PROCEDURE work(INOUT a int) LANGUAGE plpgsql AS 'BEGIN a := a + 1; END';
    CREATE SEQUENCE loose AS smallint INCREMENT -2 CYCLE; CREATE UNLOGGED TABLE fleeting (a int);
    CREATE TABLE aaa (id serial PRIMARY KEY, label text DEFAULT next_label('z'), ext zip,
        feeling "we""ird.%1 x"."Mo'od", numbers int[] NOT NULL, price numeric(10,2),
        twice numeric GENERATED ALWAYS AS (price * 2) STORED, gone int, at timestamptz(3),
        number bigint GENERATED BY DEFAULT AS IDENTITY (START 7 INCREMENT 3), named text COLLATE "C",
        during span, two pair, CHECK (price > 0), UNIQUE (label, price) DEFERRABLE)
        WITH (fillfactor = 70, toast.autovacuum_enabled = false);
    ALTER TABLE aaa DROP gone; ALTER TABLE aaa ALTER label SET STORAGE external;
    ALTER TABLE aaa ALTER label SET STATISTICS 50; ALTER TABLE aaa ADD back int;
    ALTER TABLE aaa ADD CONSTRAINT late CHECK (back > 1) NOT VALID;
    CREATE TABLE zzz (a int, b int, PRIMARY KEY (b, a), aaa int REFERENCES aaa ON DELETE CASCADE);
    ALTER TABLE aaa ADD FOREIGN KEY (id, back) REFERENCES zzz (a, b) DEFERRABLE INITIALLY DEFERRED;
    CREATE TABLE "we""ird.%1 x"."T.a'b" ("c""1" int PRIMARY KEY REFERENCES aaa);
    CREATE TABLE heir (own int, price numeric(10,2) DEFAULT 3) INHERITS (zzz);
    ALTER TABLE heir ALTER aaa SET DEFAULT 4; ALTER TABLE heir ALTER aaa SET NOT NULL;
    CREATE TABLE "typed" OF pair;
    CREATE TABLE parted (a int NOT NULL, b text, c int DEFAULT 5, PRIMARY KEY (a, c), CHECK (a > 0))
        PARTITION BY RANGE (a);
    CREATE TABLE a_part (c int NOT NULL, b text, a int NOT NULL,
        CONSTRAINT parted_a_check CHECK (a > 0));
    ALTER TABLE parted ATTACH PARTITION a_part FOR VALUES FROM (1) TO (9);
    CREATE TABLE rest PARTITION OF parted DEFAULT PARTITION BY LIST (c);
    CREATE TABLE a_rest PARTITION OF rest FOR VALUES IN (3, 5);
    CREATE INDEX by_b ON parted (b); ALTER TABLE parted ADD FOREIGN KEY (c) REFERENCES aaa;
    CREATE INDEX lower_label ON aaa (lower(label) DESC) INCLUDE (id) WHERE id > 3;
    CREATE UNIQUE INDEX solid ON zzz (a); ALTER TABLE zzz CLUSTER ON solid;
    ALTER TABLE zzz REPLICA IDENTITY USING INDEX solid; ALTER TABLE heir REPLICA IDENTITY FULL;
    CREATE STATISTICS related (ndistinct) ON a, b FROM zzz;
    CREATE VIEW z_first AS SELECT id, label FROM aaa GROUP BY id; COMMENT ON COLUMN z_first.id IS 'i';
    CREATE VIEW a_second WITH (security_barrier) AS SELECT * FROM z_first WHERE id > 1
        WITH LOCAL CHECK OPTION;
    ALTER VIEW a_second ALTER id SET DEFAULT 3;
    CREATE MATERIALIZED VIEW kept AS SELECT count(*) AS n FROM a_second;
    CREATE MATERIALIZED VIEW a_kept AS SELECT n FROM kept; CREATE UNIQUE INDEX one ON kept (n);
    CREATE FUNCTION noted() RETURNS trigger LANGUAGE plpgsql AS 'BEGIN RETURN NEW; END';
    CREATE FUNCTION of_row(aaa) RETURNS int LANGUAGE sql AS 'SELECT $1.id';
    CREATE TRIGGER "b;" BEFORE UPDATE OF label ON aaa FOR EACH ROW WHEN (NEW.id > 1)
        EXECUTE FUNCTION noted('it''s');
    CREATE TRIGGER every AFTER INSERT ON parted FOR EACH ROW EXECUTE FUNCTION noted();
    CREATE TRIGGER instead INSTEAD OF INSERT ON a_second FOR EACH ROW EXECUTE FUNCTION noted();
    ALTER TABLE aaa DISABLE TRIGGER "b;"; COMMENT ON TRIGGER "b;" ON aaa IS 'tri';
    CREATE RULE quiet AS ON DELETE TO zzz DO INSTEAD NOTHING; ALTER TABLE zzz DISABLE RULE quiet;
    ALTER TABLE aaa ENABLE ROW LEVEL SECURITY;
    CREATE POLICY mine ON aaa AS RESTRICTIVE FOR UPDATE USING (id > 1) WITH CHECK (id > 2);
    CREATE POLICY yours ON aaa; COMMENT ON POLICY mine ON aaa IS 'pol';
    COMMENT ON TABLE aaa IS 'it''s\'; COMMENT ON COLUMN aaa.id IS E'two\nlines';
    COMMENT ON FUNCTION next_label(int) IS 'over'; COMMENT ON INDEX lower_label IS 'i';
    COMMENT ON TYPE pair IS 'p'; COMMENT ON CONSTRAINT late ON aaa IS 'c';
    CREATE EXTENSION pgcrypto SCHEMA "we""ird.%1 x";
    CREATE VIEW hashed AS SELECT "we""ird.%1 x".digest('a', 'md5') AS d;
)";

static const char mariaDbScript[] = R"(
    CREATE SEQUENCE counted START WITH 5 INCREMENT BY 3;
    CREATE TABLE a_child (x INT, y INT, id INT DEFAULT nextval(counted), PRIMARY KEY (x, y));
    CREATE TABLE z_parent (b INT, a INT, PRIMARY KEY (b, a), back INT UNIQUE, `we``ird.%1 ;x` INT,
        kind ENUM('a;','it''s') DEFAULT 'a;' COMMENT 'k''s', twice INT AS (a * 2) STORED,
        CHECK (a > 0)) COMMENT 'tab';
    ALTER TABLE a_child ADD CONSTRAINT up FOREIGN KEY (x, y) REFERENCES z_parent (b, a);
    CREATE TABLE m_child (a INT REFERENCES a_child (x)); CREATE TABLE m2 (a INT PRIMARY KEY);
    CREATE TABLE m1 (a INT PRIMARY KEY, FOREIGN KEY (a) REFERENCES m2 (a));
    ALTER TABLE m2 ADD FOREIGN KEY (a) REFERENCES m1 (a);
    CREATE TABLE `o'd``d\\n.a%1` (`c``1` INT);
    CREATE FUNCTION twice(n INT) RETURNS INT DETERMINISTIC RETURN n * 2;
    CREATE VIEW z_first AS SELECT a AS a_second, twice(b) AS t FROM z_parent;
    CREATE VIEW `b``x` AS SELECT 1 AS one; CREATE VIEW a_second AS SELECT z_first.* FROM z_first
        JOIN `b``x`;
    CREATE TRIGGER t2 BEFORE INSERT ON m1 FOR EACH ROW SET @a = 1;
    CREATE TRIGGER t1 BEFORE INSERT ON m1 FOR EACH ROW SET @a = 2;
    SET sql_mode = 'ANSI_QUOTES';
    DELIMITER //
    CREATE PROCEDURE work(IN a INT) BEGIN SELECT "a" AS ";;" FROM "m1"; SELECT 2; END//
    DELIMITER ;
    SET sql_mode = DEFAULT;
)";

static const char sqliteScript[] = R"(
    CREATE TABLE z (id INTEGER PRIMARY KEY AUTOINCREMENT, a INT REFERENCES a (x) -- last
        );
    CREATE TABLE "o'd""d%1 ;" (x INT UNIQUE, y INT AS (x + 1), CHECK (x > 0)) STRICT;
    CREATE VIEW v AS SELECT * FROM w -- end
        ;
    CREATE VIEW w AS SELECT id FROM z /* end */; CREATE INDEX by_a ON z (a) WHERE a > 1;
    CREATE TRIGGER t AFTER INSERT ON z BEGIN SELECT 1; SELECT 2; END;
    CREATE TRIGGER iv INSTEAD OF INSERT ON v BEGIN SELECT 1; END;
    CREATE VIRTUAL TABLE found USING fts5 (body);
)";

static void checkRoundTrip(TestEngine &server, DatabaseAdapter &adapter, const QString &database)
{
    const DdlText text = textOf(adapter, database, {});
    QCOMPARE(text.missing, QStringList());
    QString original = dumpOf(server, database);
    if (server.login().port == MariaDbServer::instance().port()) {
        // The script makes the database that it names.
        server.look(QStringLiteral("DROP DATABASE ") + database, QStringLiteral("mysql"));
        QCOMPARE(runIn(adapter, QStringLiteral("mysql"), text.text()), QString());
        QCOMPARE(difference(dumpOf(server, database), original), QString());
        server.look(QStringLiteral("DROP DATABASE ") + database, QStringLiteral("mysql"));
        server.look(text.text(), QStringLiteral("mysql"));
        QCOMPARE(difference(dumpOf(server, database), original), QString());
        return;
    }
    if (!server.isFile()) {
        // The server rewrites some expressions when it reads them back: a copy is compared with
        // another copy.
        const QString twin = server.anotherDatabase();
        server.look(original, twin);
        original = dumpOf(server, twin);
    }
    const QString copy = server.anotherDatabase();
    if (server.isFile()) {
        ServerLogin login = server.login();
        login.database = copy;
        QCOMPARE(runIn(*server.connect(login), copy, text.text()), QString());
    } else {
        QCOMPARE(runIn(adapter, copy, text.text()), QString());
    }
    QCOMPARE(difference(dumpOf(server, copy), original), QString());
    const QString byClient = server.anotherDatabase();
    server.look(QLatin1Char('\n') + text.text(), byClient);
    QCOMPARE(difference(dumpOf(server, byClient), original), QString());
}

void EngineDdlTest::brings_a_database_back_data()
{
    QTest::addColumn<QString>("type");
    QTest::addColumn<QString>("script");
    QTest::newRow("postgresql") << "postgresql" << QString::fromUtf8(postgresScript);
    QTest::newRow("mariadb") << "mariadb" << QString::fromUtf8(mariaDbScript);
    QTest::newRow("sqlite") << "sqlite" << QString::fromUtf8(sqliteScript);
}

void EngineDdlTest::brings_a_database_back()
{
    QFETCH(QString, type);
    QFETCH(QString, script);
    TestEngine server(type);
    const auto adapter = server.connect();
    QCOMPARE(runIn(*adapter, server.database(), script), QString());
    checkRoundTrip(server, *adapter, server.database());
}

static QString contentOf(const QString &path)
{
    QFile file(path);
    return file.open(QFile::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
}

// What others have written for their own needs.
void EngineDdlTest::brings_strange_databases_back()
{
    TestEngine postgres(QStringLiteral("postgresql"));
    const auto adapter = postgres.connect();
    QString script = contentOf(QStringLiteral("/usr/share/postgresql/15/information_schema.sql"));
    QVERIFY(!script.isEmpty());
    script.replace(QLatin1String("information_schema"), QLatin1String("standard"));
    postgres.look(script);
    checkRoundTrip(postgres, *adapter, postgres.database());
    const QString kea = postgres.anotherDatabase();
    script = contentOf(QStringLiteral("/usr/share/kea/scripts/pgsql/dhcpdb_create.pgsql"));
    QVERIFY(!script.isEmpty());
    postgres.look(script, kea);
    checkRoundTrip(postgres, *adapter, kea);

    TestEngine mariaDb(QStringLiteral("mariadb"));
    checkRoundTrip(mariaDb, *mariaDb.connect(), QStringLiteral("sys"));
    script = contentOf(QStringLiteral("/usr/share/kea/scripts/mysql/dhcpdb_create.mysql"));
    QVERIFY(!script.isEmpty());
    mariaDb.look(script);
    checkRoundTrip(mariaDb, *mariaDb.connect(), mariaDb.database());
}

void EngineDdlTest::brings_a_table_back()
{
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
        const SchemaObject table{.schema
                                 = isPostgres ? QStringLiteral("public") : server.database(),
                                 .name = QStringLiteral("Report")};
        const DdlText text = textOf(*adapter, server.database(), {.object = table});
        const QString drop = QStringLiteral("DROP TABLE %1")
                                 .arg(QByteArray(type) == "mariadb" ? QStringLiteral("`Report`")
                                                                    : QStringLiteral("\"Report\""));
        const QString original = dumpOf(server, server.database());
        server.look(drop);
        QCOMPARE(runIn(*adapter, server.database(), text.text()), QString());
        QCOMPARE(difference(dumpOf(server, server.database()), original), QString());

        server.look(drop);
        QVERIFY_EXCEPTION_THROWN(textOf(*adapter, server.database(), {.object = table}),
                                 EngineError);
    }
}

void EngineDdlTest::is_the_same_for_strangers()
{
    const TestEngine server(QStringLiteral("postgresql"));
    const auto adapter = server.connect();
    const QString role = QStringLiteral("stranger_to_") + server.database();
    QCOMPARE(runIn(*adapter, server.database(), QString::fromUtf8(postgresScript)), QString());
    server.look(QStringLiteral("CREATE ROLE %1 LOGIN PASSWORD 's'").arg(role));
    ServerLogin login = server.login();
    login.username = role;
    login.password = QStringLiteral("s");
    const QString own = textOf(*adapter, server.database(), {}).text();
    QCOMPARE(textOf(*server.connect(login), server.database(), {}).text(), own);
}

void EngineDdlTest::says_what_it_lacks()
{
    const TestEngine postgres(QStringLiteral("postgresql"));
    postgres.look(
        QStringLiteral("CREATE AGGREGATE total(int) (sfunc = int4pl, stype = int);"
                       "CREATE FOREIGN DATA WRAPPER w; CREATE SERVER s FOREIGN DATA WRAPPER w;"
                       "CREATE FOREIGN TABLE far (a int) SERVER s"));
    QCOMPARE(textOf(*postgres.connect(), postgres.database(), {.schema = QStringLiteral("public")})
                 .missing,
             QStringList({"aggregate public.total(integer)", "foreign table public.far"}));
    postgres.look(QStringLiteral("CREATE TABLE counted (id serial)"));
    const SchemaObject counter{
        ObjectKind::Sequence, QStringLiteral("public"), QStringLiteral("counted_id_seq"), {}};
    QCOMPARE(textOf(*postgres.connect(), postgres.database(), {.object = counter}).missing,
             QStringList("OWNED BY public.counted.id"));

    const TestEngine mariaDb(QStringLiteral("mariadb"));
    const QString role = QStringLiteral("r") + mariaDb.database().right(20);
    mariaDb.look(QStringLiteral("CREATE EVENT e ON SCHEDULE EVERY 1 DAY DO SELECT 1;"
                                "CREATE FUNCTION hidden() RETURNS INT RETURN 1;"
                                "CREATE USER %1 IDENTIFIED BY 'r';"
                                "GRANT SELECT, EXECUTE, EVENT ON %2.* TO %1")
                     .arg(role, mariaDb.database()));
    ServerLogin login = mariaDb.login();
    login.username = role;
    login.password = QStringLiteral("r");
    const auto reader = mariaDb.connect(login);
    const QStringList missing = textOf(*reader, mariaDb.database(), {}).missing;
    QCOMPARE(missing.size(), 2);
    QVERIFY(missing[0].startsWith(QLatin1String("Function ")));
    QVERIFY(missing[1].startsWith(QLatin1String("Event ")));
    const SchemaObject hidden{ObjectKind::Routine, mariaDb.database(), QStringLiteral("hidden"),
                              QStringLiteral("FUNCTION")};
    QVERIFY_EXCEPTION_THROWN(textOf(*reader, mariaDb.database(), {.object = hidden}), EngineError);
}

void EngineDdlTest::does_without_functions_that_old_servers_lack()
{
    TestEngine server(QStringLiteral("postgresql"));
    server.look(QStringLiteral(
        "CREATE TABLE p (a int, b int, PRIMARY KEY (a, b)); CREATE SEQUENCE s;"
        "CREATE TABLE \"C\" (x varchar(9) DEFAULT 'q' NOT NULL, a int, b int,"
        "CONSTRAINT fk FOREIGN KEY (a, b) REFERENCES p); CREATE VIEW v AS SELECT a FROM p;"
        "REVOKE SELECT ON pg_catalog.pg_statistic_ext FROM PUBLIC;"));
    const QString role = QStringLiteral("old_") + server.database();
    server.look(QStringLiteral("CREATE ROLE %1 LOGIN PASSWORD 'o'; ALTER TABLE p OWNER TO %1;"
                               "ALTER TABLE \"C\" OWNER TO %1; ALTER SEQUENCE s OWNER TO %1;"
                               "ALTER VIEW v OWNER TO %1")
                    .arg(role));
    ServerLogin login = server.login();
    login.username = role;
    login.password = QStringLiteral("o");
    const DdlText text = textOf(*server.connect(login), server.database(), {});
    QCOMPARE(text.missing.size(), 2); // a line for each table
    const QString original = dumpOf(server, server.database());
    const QString copy = server.anotherDatabase();
    server.look(text.text(), copy);
    QCOMPARE(difference(dumpOf(server, copy), original), QString());
}

QTEST_GUILESS_MAIN(EngineDdlTest)
#include "tst_engine_ddl.moc"
