/*
 * These tests create tables on PostgreSQL, MariaDB and SQLite, read them through a session's
 * adapter and compare the resulting model as plain text. read() hands readErdModel to the adapter
 * as work, and tablesOf and linesOf turn the answer into strings. The last test swaps in a made-up
 * catalog whose foreign keys fail, to tell errors that cost only the relations from those that end
 * the whole reading.
 */
#include "designer/erd/erd_model.h"
#include "testing/fixtures/profile_fixture.h"
#include "testing/fixtures/sessions_fixture.h"

#include <QTest>

// What a diagram is drawn from, on real servers.
class TestErdModel : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Runs after every test and every data row, so no session is carried over into the next one.
    void cleanup() { m_fixture.sessions.sessions.closeAll(); }

    void readsPostgres_data();
    void readsPostgres();
    void readsMariadb();
    void readsSqlite();
    void keepsTablesWithoutTheirKeys();

private:
    ErdModel read(DatabaseSession *session, const ErdScope &scope)
    {
        // The scope is captured by value, so the work does not depend on the caller's object. The
        // catalog and the inner session are those the adapter passes in.
        const auto work = [scope](const EngineCatalog &catalog, EngineSession &session) {
            return readErdModel(catalog, session, scope);
        };
        return awaited(session->adapter()->readCatalog(scope.database, work));
    }

    SessionsFixture m_fixture;
};

// "sales.orders.customer > sales.customers.id"
static QStringList linesOf(const ErdModel &model)
{
    QStringList lines;
    const auto end = [&model](int table, int column) {
        const ErdTable &one = model.tables[table];
        return one.schema + '.' + one.name + '.' + one.columns[column].name;
    };
    for (const ErdRelation &relation : model.relations)
        lines.append(end(relation.fromTable, relation.fromColumn) + " > "
                     + end(relation.toTable, relation.toColumn));
    // Sorted, so the tests do not depend on the order in which a server lists its keys.
    lines.sort();
    return lines;
}

static QStringList tablesOf(const ErdModel &model)
{
    QStringList tables;
    // Not sorted, unlike linesOf: the order of tables and columns is part of what the tests check.
    for (const ErdTable &table : model.tables) {
        QStringList columns;
        for (const ColumnSummary &column : table.columns)
            columns.append(column.name);
        tables.append(table.schema + '.' + table.name + '(' + columns.join(',') + ')');
    }
    return tables;
}

void TestErdModel::readsPostgres_data()
{
    // Both rows expect the same model: a role that may only select has to see the same keys as the
    // owner.
    QTest::addColumn<bool>("mayOnlyRead");
    QTest::newRow("owner") << false;
    QTest::newRow("reader") << true;
}

void TestErdModel::readsPostgres()
{
    QFETCH(bool, mayOnlyRead);
    PostgresServer &server = PostgresServer::instance();
    ConnectionSettings profile = postgresProfile();
    profile.database = server.createDatabase();
    // Roles belong to the whole server, not to one database, so the name is built from that of the
    // new database to keep the rows apart.
    const QString reader = profile.database + "_reader";
    // Covers a key of two columns, a second constraint over the same columns, a table that refers
    // to itself, a key into another schema, and two names that differ only in case. A REFERENCES
    // without columns means the primary key.
    server.query(QString(R"(
        CREATE SCHEMA archive; CREATE SCHEMA sales;
        CREATE TABLE sales.orders (id int, part int, PRIMARY KEY (id, part));
        CREATE TABLE archive.orders (id int PRIMARY KEY, parent int REFERENCES archive.orders);
        CREATE TABLE sales."Orders" (old int REFERENCES archive.orders);
        CREATE TABLE sales.items (a int, b int, FOREIGN KEY (a, b) REFERENCES sales.orders,
            CONSTRAINT twin FOREIGN KEY (a, b) REFERENCES sales.orders);
        CREATE ROLE %1 LOGIN PASSWORD 'r'; GRANT USAGE ON SCHEMA archive, sales TO %1;
        GRANT SELECT ON ALL TABLES IN SCHEMA archive, sales TO %1)")
                     .arg(reader),
                 profile.database);
    if (mayOnlyRead) {
        profile.username = reader;
        profile.password = "r";
    }
    DatabaseSession *session = m_fixture.open(profile);
    awaited(session->adapter()->listDatabases()); // the service session stands
    // Logging starts after the setup and after the first session is in use, so the count below
    // covers the reading and not the connecting.
    server.logStatements(profile.database);
    const qsizetype before = server.loggedStatements(profile.database).size();
    const ErdModel model = read(session, {profile.database, {}});
    // A fixed limit for four tables in two schemas: asking separately for each table's columns and
    // keys would soon exceed it.
    QVERIFY(server.loggedStatements(profile.database).size() - before <= 4);
    // Case decides only between equal names: "items" comes before "Orders", though a plain
    // comparison puts the capital O first.
    QCOMPARE(tablesOf(model),
             QStringList({"archive.orders(id,parent)", "sales.items(a,b)", "sales.Orders(old)",
                          "sales.orders(id,part)"}));
    // The key over (a, b) gives one line, drawn from its first column, and its twin adds none.
    // Here "Orders" precedes "items" because linesOf sorts by plain comparison.
    QCOMPARE(
        linesOf(model),
        QStringList({"archive.orders.parent > archive.orders.id",
                     "sales.Orders.old > archive.orders.id", "sales.items.a > sales.orders.id"}));
    // With one schema in scope, the key of sales."Orders" drops out, since its target in archive
    // is not part of the model.
    const ErdModel one = read(session, {profile.database, "sales"});
    QCOMPARE(linesOf(one), QStringList("sales.items.a > sales.orders.id"));
}

void TestErdModel::readsMariadb()
{
    MariaDbServer &server = MariaDbServer::instance();
    ConnectionSettings profile = mariaDbProfile();
    profile.database = server.createDatabase();
    // The second database has a table of the same name, item. The key on column c leads there and
    // must not be mistaken for one to the item in the database being read.
    const QString other = server.createDatabase();
    server.query("CREATE TABLE item (id int PRIMARY KEY)", other);
    server.query(
        "CREATE TABLE item (a int, b int, PRIMARY KEY (a, b));"
        "CREATE TABLE bill (a int, b int, c int, FOREIGN KEY (a, b) REFERENCES item (a, b),"
        "FOREIGN KEY (c) REFERENCES "
            + other + ".item (id))",
        profile.database);
    const ErdModel model = read(m_fixture.open(profile), {profile.database, {}});
    // In MariaDB a schema is a database, so the database name stands where the other tests have a
    // schema.
    const QString prefix = profile.database + '.';
    QCOMPARE(tablesOf(model), QStringList({prefix + "bill(a,b,c)", prefix + "item(a,b)"}));
    QCOMPARE(linesOf(model), QStringList(prefix + "bill.a > " + prefix + "item.a"));
}

void TestErdModel::readsSqlite()
{
    DatabaseSession *session = m_fixture.open(m_fixture.sqliteProfile("shop"));
    // SQLite compares names without regard to case, so USERS(ID) has to find users.id. It also
    // accepts a key to a table that does not exist: that column stays in the model, but gets no
    // line.
    awaited(session->adapter()->execute("CREATE TABLE users (id INTEGER PRIMARY KEY);"
                                        "CREATE TABLE notes (user INT REFERENCES USERS(ID),"
                                        "gone INT REFERENCES nowhere(id))"));
    const ErdModel model = read(session, {"main", {}});
    QCOMPARE(tablesOf(model), QStringList({"main.notes(user,gone)", "main.users(id)"}));
    QCOMPARE(linesOf(model), QStringList("main.notes.user > main.users.id"));
}

void TestErdModel::keepsTablesWithoutTheirKeys()
{
    // Answers with one table, s.t, and throws from foreignKeys with whatever kind is set at that
    // moment.
    struct Refusing : EngineCatalog
    {
        QStringList databases(EngineSession &) const override { return {}; }
        QStringList schemas(EngineSession &, const QString &) const override { return {"s"}; }
        QList<QList<ColumnSummary>> columns(EngineSession &,
                                            const QList<TableName> &tables) const override
        {
            // One list per table asked for, all empty, so that the answer still lines up with the
            // tables.
            return QList<QList<ColumnSummary>>(tables.size());
        }
        QList<ForeignKeyColumn> foreignKeys(EngineSession &, const QStringList &) const override
        {
            throw EngineError(kind, "permission denied");
        }
        QList<SchemaObject> relations(EngineSession &, const QStringList &,
                                      const QList<ObjectKind> &) const override
        {
            return {{.schema = "s", .name = "t"}};
        }
        TableDefinition readTable(EngineSession &, const TableName &) const override { return {}; }
        EngineError::Kind kind = EngineError::Server;
    } catalog;
    DatabaseSession *session = m_fixture.open(m_fixture.sqliteProfile("any"));
    // Captured by reference, so the change of kind below reaches the second reading. The adapter's
    // own catalog is ignored; the SQLite session only serves to run the work.
    const auto work = [&catalog](const EngineCatalog &, EngineSession &session) {
        return readErdModel(catalog, session, {});
    };
    const ErdModel model = awaited(session->adapter()->readCatalog({}, work));
    QCOMPARE(model.tables.size(), 1);
    // An error of the Server kind costs only the relations: the table stays, and the message is
    // kept beside it.
    QCOMPARE(model.relationsError, "permission denied");
    catalog.kind = EngineError::LinkLost; // then nothing is sure
    // A lost link has to come out as an exception instead of a model that merely lacks its
    // relations.
    QVERIFY_EXCEPTION_THROWN(awaited(session->adapter()->readCatalog({}, work)), EngineError);
}

QTEST_MAIN(TestErdModel)
#include "tst_erd_model.moc"
