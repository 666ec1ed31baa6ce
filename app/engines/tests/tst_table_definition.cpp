/*
 * Creates one table by script on each of four engines, reads it back through the adapter's catalog
 * and compares it with an expected text. readTable() picks the schema and waits for the read;
 * told() turns the definition into lines, so that a difference shows as plain words. Scripts and
 * answers go in pairs: whoever changes one must change the other. The table is then read twice
 * more, before and after a change, to try the comparison of whole definitions. A second test reads
 * a MariaDB table under different SQL modes.
 */
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/test_engine.h"
#include "testing/servers/mariadb_server.h"

#include <QTest>

using namespace Qt::StringLiterals;

static TableDefinition readTable(const TestEngine &server, DatabaseAdapter &adapter,
                                 const QString &name)
{
    // The scripts create the table without naming a schema, so PostgreSQL and SQL Server put it
    // into their default ones. For the other engines the database name takes the schema's place.
    const QString schema = adapter.engineType() == "postgres"_L1 ? u"public"_s
        : adapter.engineType() == "mssql"_L1                     ? u"dbo"_s
                                                                 : server.database();
    const auto read = [name, schema](const EngineCatalog &catalog, EngineSession &session) {
        return catalog.readTable(session, {schema, name});
    };
    return awaited(adapter.readCatalog(server.database(), read));
}

// Every fact that is there, a line for each column and key.
static QString told(const TableDefinition &table)
{
    QStringList lines;
    const auto add = [&lines](QStringList words) {
        // QString() equals an empty string as well as a null one, so both go and no double spaces
        // remain: an unnamed key on t gives "unique t".
        words.removeAll(QString());
        lines.append(words.join(QLatin1Char(' ')));
    };
    const auto fact = [](const char *name, const QString &value) {
        return value.isEmpty() ? QString() : QLatin1String(name) + QLatin1Char('=') + value;
    };
    const auto list = [](const QStringList &names) { return names.join(QLatin1Char(',')); };
    add({fact("comment", table.comment)});
    for (const ColumnDefinition &column : table.columns) {
        // "set" stands for NOT NULL and "numbered" for a column that the server counts up. Thus n
        // numeric(12,4) NOT NULL DEFAULT 1.5 is told as "n numeric(12,4) set default=1.5".
        add({column.name, column.type, column.isNullable ? QString() : u"set"_s,
             column.isAutoIncrement ? u"numbered"_s : QString(),
             fact("default", column.defaultValue), fact("as", column.generatedAs),
             fact("identity", column.identity), fact("sequence", column.sequence),
             fact("collation", column.collation), fact("storage", column.storage),
             fact("compression", column.compression), fact("comment", column.comment)});
    }
    // Unlike the facts, this line does not vanish when there is nothing to tell: a table without a
    // primary key gives the bare word "key".
    add({u"key"_s, table.primaryKeyName, list(table.primaryKey)});
    for (const UniqueKey &key : table.uniqueKeys) {
        add({key.isConstraint ? u"unique"_s : u"index"_s, key.name, list(key.columns)});
    }
    for (const ForeignKey &key : table.foreignKeys) {
        add({u"foreign"_s, key.name, list(key.columns), u"to"_s, key.toSchema, key.toTable,
             list(key.toColumns), fact("delete", key.onDelete), fact("update", key.onUpdate),
             fact("match", key.match), fact("rest", key.rest)});
    }
    // A table without a comment has left an empty first line. It goes here, which is why the
    // answers for SQLite and SQL Server begin with the column id.
    lines.removeAll(QString());
    return lines.join(QLatin1Char('\n'));
}

// The dropped column leaves a gap in PostgreSQL's column numbers ahead of b, and the keys must
// still find b behind it. The primary key (n, id) runs against the order of the columns, so sorted
// key columns would show. The name holds braces, a space and quotes, which try the quoting.
static const char postgresScript[] = R"(
    CREATE SCHEMA other; CREATE TABLE other."o.p" (a int, b int, PRIMARY KEY (b, a));
    CREATE TABLE "{table} ""x""" (
        id serial, "by hand" bigint GENERATED ALWAYS AS IDENTITY,
        n numeric(12,4) NOT NULL DEFAULT 1.5, t text COMPRESSION pglz COLLATE "C" DEFAULT 'it''s',
        twice numeric GENERATED ALWAYS AS (n * 2) STORED, gone int,
        b int CHECK (b > 0), CONSTRAINT pk PRIMARY KEY (n, id), CONSTRAINT u1 UNIQUE (t),
        CONSTRAINT f FOREIGN KEY (b, id) REFERENCES other."o.p" (b, a) MATCH FULL
            ON UPDATE CASCADE ON DELETE SET NULL DEFERRABLE INITIALLY DEFERRED);
    ALTER TABLE "{table} ""x""" DROP COLUMN gone;
    ALTER TABLE "{table} ""x""" ALTER t SET STORAGE EXTERNAL;
    CREATE UNIQUE INDEX i2 ON "{table} ""x""" (b, n);
    CREATE UNIQUE INDEX part ON "{table} ""x""" (b) WHERE b > 5;
    CREATE UNIQUE INDEX expression ON "{table} ""x""" (lower(t));
    COMMENT ON TABLE "{table} ""x""" IS 'it''s \ here'; COMMENT ON COLUMN "{table} ""x""".b IS 'b''s';
)";

// The text starts right behind the bracket and ends right before it, since told() puts no line
// break at either end. Storage and collation appear only for t, where the script departs from the
// defaults. The indexes with a condition or an expression have no line, and neither has the CHECK.
static const char postgresTold[] = R"(comment=it's \ here
id integer set numbered default=nextval('"{table} ""x""_id_seq"'::regclass) sequence=public."{table} ""x""_id_seq"
by hand bigint set numbered identity=ALWAYS sequence=public."{table} ""x""_by hand_seq"
n numeric(12,4) set default=1.5
t text default='it''s'::text collation=pg_catalog."C" storage=EXTERNAL compression=pglz
twice numeric as=(n * (2)::numeric)
b integer comment=b's
key pk n,id
index i2 b,n
unique u1 t
foreign f b,id to other o.p b,a delete=SET NULL update=CASCADE match=FULL rest=DEFERRABLE INITIALLY DEFERRED)";

// The raw string passes both backslashes on, and the server reads them as one. The column comment
// contains the words of a table option, which must stay part of the comment. UNIQUE part covers
// only the first three characters of t, so it does not make t unique.
static const char mariaDbScript[] = R"(
    CREATE TABLE parent (a INT, b INT, PRIMARY KEY (b, a));
    CREATE TABLE `{table} "x"` (
        id INT UNSIGNED AUTO_INCREMENT, n DECIMAL(12,4) NOT NULL DEFAULT 1.5 CHECK (n > 0),
        t VARCHAR(20) CHARACTER SET latin1 DEFAULT 'it''s' COMMENT 'b''s \\ AUTO_INCREMENT=5',
        at TIMESTAMP NULL DEFAULT current_timestamp() ON UPDATE current_timestamp(),
        twice DECIMAL(12,4) AS (n * 2) STORED, b INT, a INT, PRIMARY KEY (id, n),
        UNIQUE u1 (t), UNIQUE u2 (b, n), UNIQUE part (t(3)), INDEX (a, b),
        CONSTRAINT f FOREIGN KEY (a, b) REFERENCES parent (b, a) ON DELETE SET NULL)
        COMMENT 'it''s \\ here';
)";

// The prefix key, the plain index, the CHECK and the ON UPDATE of the timestamp have no line. id
// is "set" without NOT NULL in the script, because the columns of a primary key cannot be null.
static const char mariaDbTold[] = R"(comment=it's \ here
id int(10) unsigned set numbered
n decimal(12,4) set default=1.5000
t varchar(20) default='it''s' comment=b's \ AUTO_INCREMENT=5
at timestamp default=current_timestamp()
twice decimal(12,4) as=`n` * 2
b int(11)
a int(11)
key PRIMARY id,n
index u1 t
index u2 b,n
foreign f a,b to parent b,a delete=SET NULL update=NO ACTION)";

// The foreign key names no columns of parent and so means its primary key (b, a): the answer has
// to spell out "to parent b,a".
static const char sqliteScript[] = R"(
    CREATE TABLE parent (a INT, b INT, PRIMARY KEY (b, a));
    CREATE TABLE "{table} ""x""" (
        id INTEGER PRIMARY KEY AUTOINCREMENT, n DECIMAL(12,4) NOT NULL DEFAULT 1.5 CHECK (n > 0),
        t TEXT UNIQUE DEFAULT 'it''s' COLLATE NOCASE, twice AS (n * 2), b INT, "a" INT,
        UNIQUE (b, n), CONSTRAINT f FOREIGN KEY (a, b) REFERENCES parent ON DELETE SET NULL);
    CREATE UNIQUE INDEX u3 ON "{table} ""x""" (b); CREATE INDEX plain ON "{table} ""x""" (n);
    CREATE UNIQUE INDEX part ON "{table} ""x""" (a) WHERE a > 5;
    CREATE UNIQUE INDEX expression ON "{table} ""x""" (lower(t));
)";

// Keys come without names here, even f's neighbours "unique t" and "unique b,n"; only CREATE
// UNIQUE INDEX gives "index u3 b". The type of twice is missing because the script declares none.
static const char sqliteTold[] = R"(id INTEGER numbered
n DECIMAL(12,4) set default=1.5
t TEXT default='it''s'
twice as=n * 2
b INT
a INT
key id
unique t
unique b,n
index u3 b
foreign f a,b to parent b,a delete=SET NULL update=NO ACTION)";

// The keys are left unnamed on purpose of the answer below, and [plain one] is not unique, so it
// must not be told.
static const char sqlServerScript[] = R"(
    CREATE TABLE parent (a int, b int, PRIMARY KEY (b, a));
    CREATE TABLE [{table} "x"] (
        id int IDENTITY(1,1) PRIMARY KEY, n decimal(12,4) NOT NULL DEFAULT 1.5, t nvarchar(20),
        b int, a int, UNIQUE (b, n), FOREIGN KEY (a, b) REFERENCES parent (b, a) ON DELETE SET NULL);
    CREATE UNIQUE INDEX u3 ON [{table} "x"] (b); CREATE INDEX [plain one] ON [{table} "x"] (n);
)";

// SQL Server puts a changing part into the key names it makes up. The names expected here are
// built from the table name instead, so they are the same on each run.
static const char sqlServerTold[] = R"(id int set numbered
n decimal(12, 4) set default=(1.5)
t nvarchar(20)
b int
a int
key PK_{table} "x" id
index u3 b
unique UQ_{table} "x"2 b,n
foreign FK_{table} "x"0 a,b to parent b,a delete=SET NULL update=NO ACTION)";

class TestTableDefinition : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void tellsAllOfATable_data()
    {
        QTest::addColumn<QString>("script");
        QTest::addColumn<QString>("answer");
        QTest::addColumn<QString>("change"); // by somebody else
        const auto row
            = [](const char *type, const char *script, const char *answer, const char *change) {
                  // The row name also chooses the server, since the test hands its tag to
                  // TestEngine.
                  QTest::newRow(type) << QString::fromUtf8(script) << QString::fromUtf8(answer)
                                      << QString::fromUtf8(change);
              };
        row("postgresql", postgresScript, postgresTold,
            "ALTER TABLE \"{table} \"\"x\"\"\" ADD c int");
        row("mariadb", mariaDbScript, mariaDbTold,
            "ALTER TABLE `{table} \"x\"` MODIFY a INT COMMENT 'new'");
        row("mssql", sqlServerScript, sqlServerTold, "ALTER TABLE [{table} \"x\"] ADD c int");
        // told() prints no triggers, so its text would stay the same here. The definitions must
        // differ in something that it leaves out.
        row("sqlite", sqliteScript, sqliteTold,
            "CREATE TRIGGER g AFTER INSERT ON \"{table} \"\"x\"\"\" BEGIN SELECT 1; END");
    }

    void tellsAllOfATable()
    {
        QFETCH(QString, script);
        QFETCH(QString, answer);
        QFETCH(QString, change);
        const TestEngine server(QString::fromLatin1(QTest::currentDataTag()));
        const auto adapter = server.connect();
        const QString name = u"{table} \"x\""_s;
        server.look(script);
        const TableDefinition table = readTable(server, *adapter, name);
        // The engine type alone does not tell MySQL from MariaDB, so the server is asked as well.
        // MySQL writes some expressions differently: default=1.5000 becomes default='1.5000', and
        // `n` * 2 gets brackets.
        if (adapter->engineType() == "mysql"_L1 && MariaDbServer::isMySql()) {
            answer = MariaDbServer::adapted(answer)
                         .replace("1.5000"_L1, "'1.5000'"_L1)
                         .replace("current_timestamp()"_L1, "CURRENT_TIMESTAMP"_L1)
                         .replace("`n` * 2"_L1, "(`n` * 2)"_L1);
        }
        QCOMPARE(told(table), answer);
        // Only these engines are expected to fill texts; for PostgreSQL and SQL Server it must
        // stay empty.
        const bool hasTexts = server.isFile() || adapter->engineType() == "mysql"_L1;
        QCOMPARE(table.texts.isEmpty(), !hasTexts);
        // Two reads of an unchanged table must be equal, or the inequality after the change would
        // prove nothing.
        QVERIFY(table == readTable(server, *adapter, name));
        server.look(change);
        QVERIFY(table != readTable(server, *adapter, name));
        // No table has this name: the read must end in an EngineError, not in an empty definition.
        QVERIFY_THROWS_EXCEPTION(EngineError, readTable(server, *adapter, u"x'); --`\""_s));
    }

    void readsPastTheSessionSOwnQuotes()
    {
        const TestEngine server(u"mariadb"_s);
        const auto adapter = server.connect();
        // C++ halves the four backslashes and the server halves them again, so the stored comment
        // is x\y.
        server.look(u"CREATE TABLE t (a INT COMMENT 'x\\\\y') COMMENT 'a''b'"_s);
        const TableDefinition usual = readTable(server, *adapter, u"t"_s);
        const QString modes = u"ANSI_QUOTES,NO_BACKSLASH_ESCAPES"_s;
        // ANSI_QUOTES makes the server quote names with double quotes instead of backticks, and
        // NO_BACKSLASH_ESCAPES makes a backslash an ordinary character. The definition must not
        // depend on either.
        awaited(adapter->executeIn({}, u"SET sql_mode = '%1'"_s.arg(modes)));
        QVERIFY(usual == readTable(server, *adapter, u"t"_s));
        // Reading must also leave the modes as it found them. The server lists modes in an order
        // of its own, which the string above already follows.
        const auto left = awaited(adapter->queryIn({}, u"SELECT @@sql_mode"_s));
        QCOMPARE(left->cell(0, 0).toText(), modes);
    }
};

QTEST_GUILESS_MAIN(TestTableDefinition)
#include "tst_table_definition.moc"
