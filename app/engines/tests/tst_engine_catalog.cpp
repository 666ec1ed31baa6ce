#include "engines/postgres/postgres_ddl.h"
#include "older_postgres.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/test_engine.h"
#include "testing/servers/mariadb_server.h"
#include "testing/servers/postgres_server.h"
#include "testing/sqlserver/tds_server.h"

#include <QTest>

using namespace Qt::StringLiterals;

// Holds what breaks careless quoting: both kinds of quote, a backslash before an n, a dot, a
// double colon, a real line break and a %1 that QString::arg would take for its own place marker.
// It serves as schema, table and column name at once.
static const QString oddName = u"o'd\"d\\n.a::b\nc%1"_s;

// The answer to one question as text, so that a table of cases shows what each server tells.
static QString told(const EngineCatalog &catalog, EngineSession &session,
                    const QStringList &question)
{
    static const QHash<QString, ObjectKind> kinds{
        {u"tables"_s, ObjectKind::Table},
        {u"views"_s, ObjectKind::View},
        {u"sequences"_s, ObjectKind::Sequence},
        {u"routines"_s, ObjectKind::Routine},
    };
    // A question needs two words here and three when it is about columns. The one-word question
    // about schemas is answered in tellsTheTruth and must not come this way, as question[1] would
    // be out of range.
    const QString &what = question[0];
    const QString &schema = question[1];
    QStringList answers;
    if (const auto kind = kinds.constFind(what); kind != kinds.constEnd()) {
        for (const SchemaObject &object : catalog.objects(session, {schema}, {*kind})) {
            // An object of another kind or schema turns the whole answer into a text that no case
            // expects, so a filter that the catalogue ignored cannot pass as a plain list of
            // names.
            if (object.kind != *kind || object.schema != schema)
                return u"not what was asked for"_s;
            // Only routines show their type in front. A function f gives "FUNCTION f", a table
            // orders just "orders".
            answers.append(object.routineType.isEmpty()
                               ? object.name
                               : object.routineType + QLatin1Char(' ') + object.name);
        }
        return answers.join(QLatin1Char('|'));
    }
    // One entry for each pair of columns, so a key over two columns gives two entries that differ
    // in position. A target in the schema asked about leaves the part before the first dot empty:
    // "fk 1: c2.a > .orders.id", but "fk 1: c1.b > other.p.a" across schemas. The seven values go
    // into a single arg call, which leaves a percent sign within a name alone.
    if (what == "keys"_L1) {
        for (const ForeignKeyColumn &key : catalog.foreignKeys(session, {schema})) {
            answers.append(u"%1 %2: %3.%4 > %5.%6.%7"_s.arg(
                key.constraint, QString::number(key.position), key.fromTable, key.fromColumn,
                key.toSchema == schema ? QString() : key.toSchema, key.toTable, key.toColumn));
        }
        return answers.join(QLatin1Char('|'));
    }
    // Any other first word ends up here as a question about columns. One table is asked for, and
    // first() needs one list back for it even when the table has no columns, as with "Orders" in
    // the PostgreSQL script.
    const auto lists = catalog.columns(session, {{schema, question[2]}});
    for (const ColumnSummary &column : lists.first()) {
        QStringList words{column.name, column.dataType};
        // The full type shows only where it says something else than the short one: "varchar(20)
        // <character varying(20)>", but plain "bigint".
        if (column.fullType != column.dataType)
            words.append(QLatin1Char('<') + column.fullType + QLatin1Char('>'));
        // The order of this table is the order of the words in the expected answers, as in "id
        // bigint PK set numbered". Note that "set" stands for a column that refuses NULL.
        const std::pair<bool, const char *> flags[] = {{column.isPrimaryKey, "PK"},
                                                       {column.isForeignKey, "FK"},
                                                       {!column.isNullable, "set"},
                                                       {column.isGenerated, "computed"},
                                                       {column.isAutomatic, "numbered"}};
        for (const auto &[isSet, word] : flags) {
            if (isSet)
                words.append(QString::fromLatin1(word));
        }
        // A column without a default adds nothing, whereas a default that is an empty text would
        // still leave a lone equals sign.
        if (column.defaultValue)
            words.append(QLatin1Char('=') + *column.defaultValue);
        answers.append(words.join(QLatin1Char(' ')));
    }
    return answers.join(QLatin1Char('|'));
}

// An EngineError comes back as its message, so a refused question fails its comparison with the
// server's reason in view and does not end the test as an unexpected exception.
static QString ask(DatabaseAdapter &adapter, const QString &database, const QStringList &question)
{
    const auto read = [question](const EngineCatalog &catalog, EngineSession &session) {
        return told(catalog, session, question);
    };
    try {
        return awaited(adapter.readCatalog(database, read));
    } catch (const EngineError &error) {
        return error.message;
    }
}

// The class has no fields and no set-up slots. Each test builds its own TestEngine and runs its
// own script before it asks.
class TestEngineCatalog : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void tellsTheTruth_data();
    void tellsTheTruth();
    void hidesNoKeyFromAReader();
    void doesWithoutFunctionsThatOldServersLack();
    void readsTheCatalogueOfOlderServers();
    void namesTheDatabases();
    void answersForTheNamedDatabase();
    void raisesWhatTheServerRefuses();
};

// The question keeps the word order that told expects: kind, schema, table. The answer is compared
// as a whole, so the order of entries counts as well.
struct Case
{
    QStringList question;
    QString answer;
};

// Much of this is here for what must not be reported: the dropped column gone, the materialized
// view, the sequence behind the identity column, the aggregate, the functions of pgcrypto and
// those that the range type brings. Three tables name their constraint fk, which PostgreSQL allows
// because such names are unique only within a table, so keys have to be told apart by table too.
// The key of c1 lists its columns as (b, a) against (a, b), which catches a reader that pairs them
// by name or by place in the table.
static const char postgresScript[] = R"(
    CREATE SCHEMA pgboss; CREATE SCHEMA other; CREATE SCHEMA "Other"; CREATE SCHEMA empty;
    CREATE TYPE mood AS ENUM ('sad', 'happy');
    CREATE TABLE orders (
        id bigserial PRIMARY KEY, number int GENERATED ALWAYS AS IDENTITY, tags int[],
        name varchar(20) NOT NULL DEFAULT 'x', feeling mood, price numeric(10,2),
        twice numeric GENERATED ALWAYS AS (price * 2) STORED, letter char,
        at timestamp(3), until timestamptz(6), gone int);
    ALTER TABLE orders DROP COLUMN gone;
    CREATE TABLE "Orders" (); CREATE TABLE parted (a int PRIMARY KEY) PARTITION BY RANGE (a);
    CREATE TABLE part PARTITION OF parted FOR VALUES FROM (1) TO (9);
    CREATE VIEW shown AS SELECT id, name FROM orders; CREATE MATERIALIZED VIEW kept AS SELECT 1;
    CREATE TABLE other.p (a int, b int, PRIMARY KEY (a, b));
    CREATE TABLE c1 (a int, b int, CONSTRAINT fk FOREIGN KEY (b, a) REFERENCES other.p (a, b));
    CREATE TABLE c2 (a bigint UNIQUE, CONSTRAINT fk FOREIGN KEY (a) REFERENCES orders);
    CREATE TABLE c3 (a int, CONSTRAINT fk FOREIGN KEY (a) REFERENCES parted);
    CREATE SEQUENCE loose;
    CREATE FUNCTION f(int) RETURNS int LANGUAGE sql AS 'SELECT 1';
    CREATE FUNCTION f(text) RETURNS int LANGUAGE sql AS 'SELECT 1';
    CREATE PROCEDURE f() LANGUAGE sql AS ''; CREATE TYPE span AS RANGE (subtype = int);
    CREATE AGGREGATE total(int) (sfunc = int4pl, stype = int); CREATE EXTENSION pgcrypto;
)";

// Names are sorted without regard to case, and the capitalised one comes first when only case
// differs, as in "Other|other". The schema Other has no tables, so an answer for it that held p
// would show that other was read in its place. The two functions f(int) and f(text) give one
// entry, and the procedure f a second one.
static QList<Case> postgresCases()
{
    return {
        {{"schemas"}, "empty|Other|other|pgboss|public"},
        {{"tables", "public"}, "c1|c2|c3|Orders|orders|part|parted"},
        {{"views", "public"}, "shown"},
        {{"sequences", "public"}, "loose|orders_id_seq"},
        {{"routines", "public"}, "FUNCTION f|PROCEDURE f"},
        {{"tables", "empty"}, ""},
        {{"tables", "Other"}, ""},
        {{"columns", "public", "orders"},
         "id bigint PK set numbered =nextval('orders_id_seq'::regclass)|"
         "number integer set numbered|tags integer[]|"
         "name varchar(20) <character varying(20)> set ='x'::character varying|feeling mood|"
         "price numeric(10, 2) <numeric(10,2)>|twice numeric computed|"
         "letter char(1) <character(1)>|"
         "at timestamp(3) <timestamp(3) without time zone>|"
         "until timestamp with time zone <timestamp(6) with time zone>"},
        {{"columns", "public", "Orders"}, ""},
        {{"columns", "public", "shown"}, "id bigint|name varchar(20) <character varying(20)>"},
        {{"columns", "public", "c2"}, "a bigint FK"},
        {{"keys", "public"},
         "fk 1: c1.b > other.p.a|fk 2: c1.a > other.p.b|fk 1: c2.a > .orders.id|"
         "fk 1: c3.a > .parted.a"},
    };
}

// orders and Orders can exist together only on a server that tells table names apart by case. The
// table history is kept with system versioning, which the server lists under a table type of its
// own, and it still has to count as a table. The sequence loose, on the other hand, must not turn
// up among the tables.
static const char mariaDbScript[] = R"(
    CREATE TABLE parent (a INT, b INT, PRIMARY KEY (b, a));
    CREATE TABLE orders (
        id INT UNSIGNED AUTO_INCREMENT PRIMARY KEY, kind ENUM('a','b') NOT NULL DEFAULT 'a',
        plain INT, note TEXT, twice INT AS (plain * 2) STORED, INDEX (plain));
    CREATE TABLE Orders (a INT UNIQUE NOT NULL);
    CREATE TABLE child (x INT, y INT UNIQUE, CONSTRAINT fk FOREIGN KEY (y, x)
        REFERENCES parent (b, a));
    CREATE TABLE history (a INT) /*MariaDB*/ WITH SYSTEM VERSIONING /*all*/;
    CREATE VIEW shown AS SELECT id FROM orders; /*MariaDB*/ CREATE SEQUENCE loose; /*all*/
    CREATE FUNCTION f() RETURNS INT RETURN 1; CREATE PROCEDURE p() SELECT 1;
)";

// A schema and a database are the same thing here, so the name of the test's database takes the
// schema's place in the questions. The markers between slashes and stars in an expected answer are
// dealt with by MariaDbServer::adapted before the comparison.
static QList<Case> mariaDbCases(const QString &database)
{
    // Orders.a is unique and NOT NULL in a table without a primary key, which the server's column
    // list marks as if it were the primary key. The expected "a int(11) set" therefore has no PK.
    // The view's id does have a default of 0, which the server reports although the table has
    // none.
    return {
        {{"schemas"}, database},
        {{"tables", database}, "child|history|Orders|orders|parent"},
        {{"views", database}, "shown"},
        {{"sequences", database}, ""},
        {{"routines", database}, "FUNCTION f|PROCEDURE p"},
        {{"tables", "nothing"}, ""},
        {{"columns", database, "orders"},
         "id int(10) unsigned PK set numbered|kind enum('a','b') set "
         "=/*MariaDB*/'/*all*/a/*MariaDB*/'/*all*/|plain int(11)|note text|"
         "twice int(11) computed"},
        {{"columns", database, "Orders"}, "a int(11) set"},
        {{"columns", database, "child"}, "x int(11) FK|y int(11) FK"},
        {{"columns", database, "shown"}, "id int(10) unsigned set =0"},
        {{"keys", database}, "fk 1: child.y > .parent.b|fk 2: child.x > .parent.a"},
    };
}

// Run by a stand-in: sequences, routines and user-defined types are rows of its catalogue.
static const char sqlServerScript[] = R"(
    CREATE SCHEMA other;
    CREATE TABLE orders (id int IDENTITY(1,1) PRIMARY KEY, name nvarchar(20) NOT NULL DEFAULT 'x',
        price decimal(10, 2), note nvarchar(max), letter char, at datetime2(3), version rowversion);
    CREATE TABLE parent (a bigint, b varchar(9), PRIMARY KEY (b, a));
    CREATE TABLE child (x bigint, y varchar(9), FOREIGN KEY (y, x) REFERENCES parent (b, a));
    CREATE TABLE other.orders (a int);
    CREATE VIEW shown AS SELECT id, name FROM orders;
)";

static const char sqlServerCatalogue[] = R"(
    INSERT INTO sys.objects VALUES ('loose', 1, 1, 0, 'SO', 0), ('f', 2, 1, 0, 'IF', 0),
        ('f', 3, 2, 0, 'P ', 0), ('work', 4, 1, 0, 'P ', 0), ('hidden', 5, 1, 0, 'P ', 1);
)";

// The schema other exists, but OTHER must find nothing, so schema names are compared by case. A
// rowversion column comes back as timestamp and counts as computed, and the default keeps the
// brackets that the server puts around it. FK_child0 is the name that the unnamed key of child
// gets.
static QList<Case> sqlServerCases()
{
    return {
        {{"schemas"}, "dbo|other"},
        {{"tables", "dbo"}, "child|orders|parent"},
        {{"tables", "OTHER"}, ""},
        {{"views", "dbo"}, "shown"},
        {{"sequences", "dbo"}, "loose"},
        {{"routines", "dbo"}, "FUNCTION f|PROCEDURE work"},
        {{"columns", "dbo", "orders"},
         "id int PK set numbered|name nvarchar(20) set =('x')|price decimal(10, 2)|"
         "note nvarchar(max)|letter char(1)|at datetime2(3)|version timestamp computed"},
        {{"columns", "dbo", "parent"}, "a bigint PK set|b varchar(9) PK set"},
        {{"columns", "other", "orders"}, "a int"},
        {{"keys", "dbo"}, "FK_child0 1: child.y > .parent.b|FK_child0 2: child.x > .parent.a"},
    };
}

// The name sqlite2024 begins like SQLite's own tables but lacks their underscore. In a LIKE
// pattern an underscore matches any character, so an unescaped 'sqlite_%' would hide this table.
// The tables android_metadata and sqlite_sequence, which AUTOINCREMENT creates, have to stay
// hidden. The references are written as Orders and X to check that names are matched without
// regard to case and reported as they were declared.
static const char sqliteScript[] = R"(
    CREATE TABLE sqlite2024 (a); CREATE TABLE android_metadata (a);
    CREATE TABLE parent (a INT, b INT, PRIMARY KEY (b, a));
    CREATE TABLE orders (id INTEGER PRIMARY KEY AUTOINCREMENT, name VARCHAR(20) DEFAULT 'x',
        twice INT AS (id * 2));
    CREATE TABLE child (x INT, y INT NOT NULL, z INT REFERENCES Orders, Y2 INT REFERENCES orders(id),
        FOREIGN KEY (x, y) REFERENCES parent, FOREIGN KEY (X) REFERENCES orders);
    CREATE TABLE plain (id INTEGER PRIMARY KEY) WITHOUT ROWID;
    CREATE VIEW shown AS SELECT id FROM orders;
)";

// SQLite lets NULL into a primary key such as that of parent, so a and b are PK without "set",
// while an INTEGER PRIMARY KEY refuses it. WITHOUT ROWID takes away the automatic number, so
// plain.id is not "numbered".
static QList<Case> sqliteCases()
{
    // The keys have no names in the script, so they are called after the table and their first
    // column. Two of them start with x, and the second becomes fk_child_x_2. A reference that
    // names no columns means the primary key in its own order: parent has (b, a), so x points to b
    // and y to a.
    return {
        {{"schemas"}, "main"},
        {{"tables", "main"}, "child|orders|parent|plain|sqlite2024"},
        {{"views", "main"}, "shown"},
        {{"sequences", "main"}, ""},
        {{"routines", "main"}, ""},
        {{"columns", "main", "orders"},
         "id INTEGER PK set numbered|name VARCHAR(20) ='x'|twice INT computed"},
        {{"columns", "main", "parent"}, "a INT PK|b INT PK"},
        {{"columns", "main", "plain"}, "id INTEGER PK set"},
        {{"columns", "main", "child"}, "x INT FK|y INT FK set|z INT FK|Y2 INT FK"},
        {{"columns", "main", "shown"}, "id INTEGER"},
        {{"keys", "main"},
         "fk_child_z 1: child.z > .orders.id|fk_child_Y2 1: child.Y2 > .orders.id|"
         "fk_child_x 1: child.x > .parent.b|fk_child_x 2: child.y > .parent.a|"
         "fk_child_x_2 1: child.x > .orders.id"},
    };
}

// The tag of a row is also the engine type that the test reads back with currentDataTag, so
// renaming a row changes which server is started.
void TestEngineCatalog::tellsTheTruth_data()
{
    QTest::addColumn<QString>("script");
    for (const auto &[type, script] :
         {std::pair("postgresql", postgresScript), std::pair("mariadb", mariaDbScript),
          std::pair("sqlite", sqliteScript), std::pair("mssql", sqlServerScript)})
        QTest::newRow(type) << QString::fromUtf8(script);
}

void TestEngineCatalog::tellsTheTruth()
{
    QFETCH(QString, script);
    const QString type = QString::fromLatin1(QTest::currentDataTag());
    const TestEngine server(type);
    const auto adapter = server.connect();
    const bool isSqlServer = type == "mssql"_L1;
    const bool isPostgres = type == "postgresql"_L1;
    const bool hasSchemas = isPostgres || isSqlServer;
    const QChar quote = QLatin1Char(type == "mariadb"_L1 ? '`' : '"');
    // A quote within the name is doubled, then the whole is wrapped: o'd"d becomes "o'd""d" in
    // double quotes. With backticks nothing needs doubling, as the name has none.
    const QString quoted = quote + QString(oddName).replace(quote, QString(2, quote)) + quote;
    if (isSqlServer)
        TdsServer::instance().setCatalogueRows(QString::fromLatin1(sqlServerCatalogue));
    // Where schemas can be made, the odd table goes into a schema with the same odd name. SQLite
    // has its fixed main, and MariaDB uses the database itself.
    const QString oddSchema = hasSchemas ? oddName
        : type == "sqlite"_L1            ? u"main"_s
                                         : server.database();
    server.look(script);
    if (hasSchemas)
        server.look(u"CREATE SCHEMA %1"_s.arg(quoted));
    // Both values must go into one arg call. With two chained calls the second would replace the
    // %1 inside the odd name, as that is the lowest marker left, and leave %2 in the statement.
    server.look(u"CREATE TABLE %1 (%2 INT)"_s.arg(
        hasSchemas ? quoted + QLatin1Char('.') + quoted : quoted, quoted));

    QList<Case> cases = isPostgres ? postgresCases()
        : isSqlServer              ? sqlServerCases()
        : server.isFile()          ? sqliteCases()
                                   : mariaDbCases(server.database());
    for (const Case &one : cases) {
        QString answer;
        if (one.question[0] == "schemas"_L1) {
            // For a file the expected answer, main, also serves as the name of the database to ask
            // about.
            const QString database = server.isFile() ? one.answer : server.database();
            answer = awaited(adapter->listSchemas(database)).join(QLatin1Char('|'));
        } else {
            answer = ask(*adapter, server.database(), one.question);
        }
        // The odd name is an extra entry that the case lists leave out. It is cut together with
        // the bar after it, which works because it never sorts last: it comes before Other,
        // Orders, orders or other.
        answer.remove(oddName + QLatin1Char('|'));
        const QString expected
            = type == "mariadb"_L1 ? MariaDbServer::adapted(one.answer) : one.answer;
        QVERIFY2(answer == expected,
                 qPrintable(one.question.join(QLatin1Char(' ')) + u":\n"_s + answer + u"\n"_s
                            + expected));
    }
    // The odd name must come back whole and unquoted from one call and then work as the schema and
    // table of the next.
    QVERIFY(awaited(adapter->listTables(server.database(), oddSchema)).contains(oddName));
    const auto columns = awaited(adapter->listColumns(server.database(), oddSchema, oddName));
    QCOMPARE(columns.size(), 1);
    QCOMPARE(columns.first().name, oddName);
}

// A role that may only read some of what the script makes.
static std::unique_ptr<DatabaseAdapter> connectReader(const TestEngine &server)
{
    // Roles belong to the whole PostgreSQL server and not to one database, so the name is built
    // from that of the database to keep runs apart.
    const QString role = u"reader_of_"_s + server.database();
    // The call to arg binds to the second text alone, so the script before it is not searched for
    // markers. The role may enter the schema other but not read p in it, and on orders it gets two
    // columns only.
    server.look(QString::fromUtf8(postgresScript) + uR"(
        CREATE ROLE %1 LOGIN PASSWORD 'r'; GRANT USAGE ON SCHEMA other TO %1;
        GRANT SELECT ON c1, c2, part TO %1; GRANT SELECT (id, name) ON orders TO %1;)"_s.arg(role));
    ServerLogin login = server.login();
    login.username = role;
    login.password = u"r"_s;
    return server.connect(login);
}

// Keys have to show even where their target may not be read: c1 refers to other.p, which stays out
// of the list of tables. The key of c3 is missing because c3 itself was not granted. On orders a
// right to two columns is enough for the table to be listed, with just those columns and the PK
// mark intact.
void TestEngineCatalog::hidesNoKeyFromAReader()
{
    const TestEngine server(u"postgresql"_s);
    const auto adapter = connectReader(server);
    const Case cases[] = {
        {{"tables", "public"}, "c1|c2|orders|part"},
        {{"views", "public"}, ""},
        {{"sequences", "public"}, ""},
        {{"tables", "other"}, ""},
        {{"columns", "public", "orders"},
         "id bigint PK set numbered =nextval('orders_id_seq'::regclass)|"
         "name varchar(20) <character varying(20)> set ='x'::character varying"},
        {{"columns", "public", "c1"}, "a integer FK|b integer FK"},
        {{"keys", "public"},
         "fk 1: c1.b > other.p.a|fk 2: c1.a > other.p.b|fk 1: c2.a > .orders.id"},
    };
    for (const Case &one : cases)
        QCOMPARE(ask(*adapter, server.database(), one.question), one.answer);
}

void TestEngineCatalog::doesWithoutFunctionsThatOldServersLack()
{
    const TestEngine server(u"postgresql"_s);
    const auto adapter = connectReader(server);
    const auto answer
        = [&](const QStringList &question) { return ask(*adapter, server.database(), question); };
    // What a role may not use is refused as what the server does not have.
    server.look(
        u"REVOKE EXECUTE ON FUNCTION pg_catalog.has_sequence_privilege(oid, text) FROM PUBLIC;"
        "REVOKE SELECT ON pg_catalog.pg_constraint FROM PUBLIC"_s);
    // Tables must still come when the check for sequences is refused, so one denied function may
    // not spoil the whole list.
    QCOMPARE(answer({"tables", "public"}), u"c1|c2|orders|part"_s);
    // Without pg_constraint only the PK mark is lost: "id bigint set numbered" where the other
    // reader test has "id bigint PK set numbered". The rest of the column stays.
    QCOMPARE(answer({"columns", "public", "orders"}),
             u"id bigint set numbered =nextval('orders_id_seq'::regclass)|"
             "name varchar(20) <character varying(20)> set "
             "='x'::character varying"_s);
    // The constraints have to be readable again before the keys are asked for, so that only the
    // check of table rights is refused this time.
    server.look(
        u"GRANT SELECT ON pg_catalog.pg_constraint TO PUBLIC;"
        "REVOKE EXECUTE ON FUNCTION pg_catalog.has_table_privilege(oid, text) FROM PUBLIC"_s);
    // Only the beginning is compared, which leaves open what follows the key of c1.
    QVERIFY(
        answer({"keys", "public"}).startsWith("fk 1: c1.b > other.p.a|fk 2: c1.a > other.p.b|"_L1));
}

void TestEngineCatalog::readsTheCatalogueOfOlderServers()
{
    const TestEngine server(u"postgresql"_s);
    server.look(u"CREATE TYPE mood AS ENUM ('sad'); CREATE TABLE p (a int PRIMARY KEY, b mood[]);"
                "CREATE TABLE c (a int REFERENCES p); CREATE VIEW v AS SELECT a FROM p;"
                "CREATE FUNCTION f(int) RETURNS int LANGUAGE sql AS 'SELECT 1';"
                "CREATE AGGREGATE f(text) (sfunc = textcat, stype = text)"_s);
    const auto adapter = server.connect();
    const auto read = [](const EngineCatalog &catalog, EngineSession &session,
                         const QString &version) {
        // The wrapper takes the real session and the version to appear as. The questions below go
        // through it and not through the session itself.
        OlderPostgres older(session, version);
        // Once a statement fails inside a transaction, PostgreSQL refuses the following ones until
        // it is rolled back. A catalogue that tried a newer query first and fell back on an error
        // would therefore fail here; it has to choose by version beforehand.
        older.execute(u"BEGIN"_s); // where no refusal may come
        QStringList answers;
        for (const QStringList &question :
             {QStringList{"columns", "public", "p"}, {"keys", "public"}, {"routines", "public"}})
            answers.append(told(catalog, older, question));
        // From here on the answers are single entries in the order of the expected list: the
        // overloads of f, the primary key of p, what would go along with p, what the DDL text
        // lacks, and last the number of its statements. The function f is expected once, although
        // an aggregate has the same name.
        answers += catalog.overloads(older, {ObjectKind::Routine, "public", "f", u"FUNCTION"_s});
        answers.append(catalog.readTable(older, {"public", "p"}).primaryKey);
        answers += catalog.takenAlong(older, {ObjectKind::Table, "public", "p"}).keys();
        const auto text = postgresDdl(false)->read(older, {.schema = u"public"_s});
        answers.append(text.missing);
        answers.append(QString::number(text.create.size() + text.afterRows.size()));
        older.execute(u"ROLLBACK"_s);
        return answers;
    };
    // A plain version and one with further text after the number must lead to the same answers.
    for (const char *version : {"10.23", "11.2-YB-2.20"}) {
        // The version is captured by reference, which holds because awaited returns before the
        // loop moves on.
        const auto readAsThen = [&](const EngineCatalog &catalog, EngineSession &session) {
            return read(catalog, session, QString::fromLatin1(version));
        };
        QCOMPARE(awaited(adapter->readCatalog(server.database(), readAsThen)),
                 QStringList({"a integer PK set|b mood[]", "c_a_fkey 1: c.a > .p.a", "FUNCTION f",
                              "public.f(integer)", "a", "foreign key c_a_fkey of public.c",
                              "view public.v", "aggregate public.f(pg_catalog.text)", "9"}));
    }
}

void TestEngineCatalog::namesTheDatabases()
{
    for (const char *type : {"postgresql", "mariadb", "sqlite"}) {
        const TestEngine server(QString::fromLatin1(type));
        // The adapter is a temporary that lives until the end of this statement, and thus until
        // awaited has the names.
        const QStringList names = awaited(server.connect()->listDatabases());
        QVERIFY(names.contains(server.database()));
        QVERIFY(!names.contains(u"template1"_s));
        // The maintenance database postgres is listed like any other, but the template must not
        // be. On the other engines neither name may appear.
        QCOMPARE(names.contains(u"postgres"_s), type == QByteArray("postgresql"));
    }
}

void TestEngineCatalog::answersForTheNamedDatabase()
{
    for (const char *type : {"postgresql", "mariadb", "mssql"}) {
        TestEngine server(QString::fromLatin1(type));
        const QString other = server.anotherDatabase();
        server.look(u"CREATE TABLE here (a INT)"_s);
        server.look(u"CREATE TABLE there (a INT)"_s, other);
        const auto adapter = server.connect();
        // Only the database changes between the two calls. In MariaDB it is the schema as well.
        const auto tables = [&](const QString &database) {
            const QString schema = type == QByteArray("postgresql") ? u"public"_s
                : type == QByteArray("mssql")                       ? u"dbo"_s
                                                                    : database;
            return adapter->listTables(database, schema);
        };
        // Both wait for the same session.
        auto first = tables(other);
        // This is asked before the first answer is awaited, so two requests for different
        // databases are pending together. If the second switched the session too early, "there"
        // and "here" would be mixed up.
        auto second = tables(server.database());
        QCOMPARE(awaited(std::move(first)), QStringList(u"there"_s));
        QCOMPARE(awaited(std::move(second)), QStringList(u"here"_s));
        // Reading from the other database must not change which one the adapter counts as current.
        QCOMPARE(adapter->currentDatabase(), server.database());
    }
}

void TestEngineCatalog::raisesWhatTheServerRefuses()
{
    TestEngine server(u"sqlite"_s);
    // SQLite drops a table without minding the views on it, so v stays behind and can no longer be
    // resolved.
    server.look(u"CREATE TABLE t (a); CREATE VIEW v AS SELECT a FROM t; DROP TABLE t"_s);
    const auto adapter = server.connect();
    // The columns of v depend on the lost table, so the error has to reach the caller and not end
    // as an empty list. Listing the view itself needs only its name and still works on the same
    // adapter.
    QVERIFY_THROWS_EXCEPTION(EngineError, awaited(adapter->listColumns({}, {}, u"v"_s)));
    QCOMPARE(ask(*adapter, {}, {"views", "main"}), u"v"_s);
}

QTEST_GUILESS_MAIN(TestEngineCatalog)
#include "tst_engine_catalog.moc"
