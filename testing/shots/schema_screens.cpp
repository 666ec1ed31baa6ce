/*
 * Registers pictures of the schema tree, its menus and the dialogs opened from them, on
 * PostgreSQL, MariaDB, SQL Server and Oracle profiles. A scene builds a database, opens a session
 * with the workspace and gets the explorer state of that session; click then opens nodes and
 * choose picks menu entries, after which text and button presses go to the dialog through the
 * stage. The PostgreSQL scenes share one server and reuse fixed database names, which are dropped
 * and created again at the start. Nodes are found by text from the bottom of the tree, or by row
 * number where a scene knows the layout.
 */
#include "shot.h"

#include "testing/fixtures/sessions_fixture.h"
#include "testing/servers/mariadb_server.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"
#include "testing/sqlserver/tds_server.h"
#include "ui/module_file.h"

using namespace Qt::StringLiterals;

// Tables stand after those they refer to. Scenes rely on the names and on these links: order_items
// refers to orders, which blocks a plain drop of orders, and audit sorts before public, which
// shifts the row numbers.
static const char shop[] = R"(
    CREATE TABLE customers (id bigserial PRIMARY KEY, name varchar(80) NOT NULL, city text);
    CREATE TABLE orders (id bigserial PRIMARY KEY, placed_at timestamptz, total numeric(12,2),
        customer_id bigint REFERENCES customers);
    CREATE TABLE order_items (order_id bigint REFERENCES orders, position int,
        product_id bigint, amount int, PRIMARY KEY (order_id, position));
    CREATE TABLE products (id bigserial PRIMARY KEY, name text, price numeric(12,2));
    CREATE VIEW revenue_by_customer AS SELECT customer_id, sum(total) FROM orders GROUP BY 1;
    CREATE SCHEMA audit; CREATE SCHEMA reporting;
)";

// Computed from n instead of random, so that the picture stays the same. For n = 1 the remainder
// is 919: 10 * 0.919² = 8.45 rounds to 8, which makes customer 9, and the total is 79.19 + 12 =
// 91.19. Squaring favours the low ids, and a rounded 10 wraps around to customer 1. The 640 steps
// of 7 h 13 min reach back about 192 days, so the orders stay within 2026.
static const char shopRows[] = R"(
    INSERT INTO customers (name, city) VALUES ('Alder & Finch', 'Bristol'),
        ('Café Lumière', 'Lyon'), ('Nordhavn Cykler', 'København'), ('Old Mill Bakery', 'Leeds'),
        ('Papelería Sol', 'Sevilla'), ('Riverside Clinic', 'Cork'), ('Studio Kowalski', 'Gdańsk'),
        ('Tea House Hikari', 'Kyoto'), ('Van Dijk Bloemen', 'Utrecht'), ('Weingut Sommer', 'Mainz');
    INSERT INTO orders (customer_id, placed_at, total)
    SELECT 1 + (10 * power(n * 7919 % 1000 / 1000.0, 2))::int % 10,
        timestamptz '2026-12-28 17:40+00' - n * interval '7 hours 13 minutes',
        (n * 7919 % 48817) / 100.0 + 12
    FROM generate_series(1, 640) n;
)";

// Returns after a short wait, when the tree may still be loading. Callers that need a certain node
// go through click, which waits for it.
static SchemaExplorerState &open(ShotStage &stage, ConnectionSettings profile, bool all = false)
{
    profile.allDatabases = all;
    DatabaseSession *session = openSession(stage.program.store, stage.program.sessions, profile);
    stage.showPage(moduleFile(u"Sessions", u"WorkspaceHostScreen"));
    stage.wait(100);
    return *stage.program.schemaExplorers.explorerOf(session);
}

// Opens the last node of that name, and waits for what is in it.
static void click(ShotStage &stage, SchemaExplorerState &explorer, const char *text)
{
    // Looked up again on each call, because the rows change while the server answers. Counting
    // back from crend gives the normal index: with 6 rows and a match at index 4 the distance is
    // 5, less 1 is 4. Without a match it is 0 - 1 = -1, which the loop below takes as not there
    // yet.
    const auto row = [&] {
        const QList<SchemaRow> &rows = explorer.rows()->rows();
        const auto found = std::find_if(rows.crbegin(), rows.crend(), [text](const SchemaRow &row) {
            return row.text == QLatin1String(text);
        });
        return int(rows.crend() - found) - 1;
    };
    for (int tries = 0; tries < 100 && row() < 0; ++tries) // the server may be slow to answer
        stage.wait(30);
    explorer.activate(row());
    // The tree is a flat list, so a node has content when the row after it is deeper. Waiting for
    // this lets the next click find a child.
    const auto hasContent = [&] {
        const QList<SchemaRow> &rows = explorer.rows()->rows();
        const int place = row();
        return place + 1 < rows.size() && rows[place + 1].depth > rows[place].depth;
    };
    // Gives up after 100 waits of 30 ms, about 3 seconds, which is also what a node costs that
    // stays without a deeper row.
    for (int tries = 0; tries < 100 && !hasContent(); ++tries)
        stage.wait(30);
}

// All pictures of one run share the server.
static void createDatabase(const char *name)
{
    PostgresServer &server = PostgresServer::instance();
    const QString database = QString::fromLatin1(name);
    // The name goes into the SQL unquoted, so it has to be a plain lower-case identifier. FORCE
    // ends the sessions of earlier pictures, which would block the drop.
    server.query(u"DROP DATABASE IF EXISTS %1 WITH (FORCE)"_s.arg(database));
    // Sent apart from the drop, since PostgreSQL allows neither statement inside a transaction
    // block, and statements in one string share a transaction.
    server.query(u"CREATE DATABASE %1"_s.arg(database));
}

// Fills in the profile by hand so that the database has a fixed name, which shows in the tree and
// which scenes search for. The engine is left at its default.
static ConnectionSettings profileOn(const char *database)
{
    createDatabase(database);
    const PostgresServer &server = PostgresServer::instance();
    ConnectionSettings profile;
    profile.name = u"Orders"_s;
    profile.host = u"127.0.0.1"_s;
    profile.port = server.port();
    profile.username = server.user();
    profile.password = server.password();
    profile.database = QString::fromLatin1(database);
    return profile;
}

static ConnectionSettings shopOnPostgres()
{
    // The database has the same name as the table orders. The table is the lower of the two in the
    // tree, so a search from the bottom finds it once Tables is open, and finds the database
    // before that.
    const ConnectionSettings profile = profileOn("orders");
    PostgresServer::instance().query(QString::fromLatin1(shop), profile.database);
    return profile;
}

static SchemaExplorerState &openTables(ShotStage &stage)
{
    SchemaExplorerState &explorer = open(stage, shopOnPostgres());
    // Has to be first: with Tables still closed, "orders" would match the database.
    click(stage, explorer, "Tables");
    click(stage, explorer, "order_items");
    click(stage, explorer, "orders");
    return explorer;
}

static const ShotSource connected("schema-connected",
                                  [](ShotStage &stage) { open(stage, shopOnPostgres()); });

static const ShotSource columns("schema", [](ShotStage &stage) { openTables(stage); });

// The picture in the readme.
static const ShotSource readme("readme", [](ShotStage &stage) {
    const ConnectionSettings profile = shopOnPostgres();
    // Read as UTF-8 for the accented names; the script shop is plain ASCII. The rows go in before
    // the session opens.
    PostgresServer::instance().query(QString::fromUtf8(shopRows), profile.database);
    SchemaExplorerState &explorer = open(stage, profile);
    click(stage, explorer, "Tables");
    click(stage, explorer, "customers");
    click(stage, explorer, "orders");
    // open returns the explorer, so the session is fetched as the active one.
    QueryEditorState &editor
        = *stage.program.editors.editorOf(stage.program.sessions.sessions.activeDatabase());
    // Grouping by the primary key c.id is enough for PostgreSQL to allow c.name and c.city in the
    // list without naming them in GROUP BY.
    editor.currentTab()->document()->replaceText(
        u"-- who bought most this year?\n"
        "SELECT c.name, c.city, count(*) AS orders, sum(o.total) AS revenue,\n"
        "       max(o.placed_at)::date AS last_order\n"
        "FROM customers c\n"
        "JOIN orders o ON o.customer_id = c.id\n"
        "WHERE o.placed_at >= '2026-01-01'\n"
        "GROUP BY c.id\n"
        "ORDER BY revenue DESC LIMIT 5;"_s);
    editor.runActiveTab();
    // Waits for the result itself and not for a fixed time; the stage has to handle events here or
    // the query would not end.
    while (editor.results()->isRunning())
        stage.wait(20);
});

static const ShotSource databases("schema-databases", [](ShotStage &stage) {
    const ConnectionSettings profile = shopOnPostgres();
    // These are not dropped afterwards, so later pictures of the same server that show its
    // databases can include them.
    for (const char *name : {"billing", "billing_archive", "warehouse"})
        createDatabase(name);
    open(stage, profile, true);
});

static const ShotSource mySql("schema-mysql", [](ShotStage &stage) {
    MariaDbServer &server = MariaDbServer::instance();
    auto profile = newDatabaseOn<ConnectionSettings>(server);
    profile.engine = EngineType::MariaDb;
    profile.name = u"Shop"_s;
    // Both routines have a single statement as their body, so the semicolons here only separate
    // statements.
    server.query(u"CREATE TABLE customers (id INT UNSIGNED AUTO_INCREMENT PRIMARY "
                 "KEY, kind ENUM('private','company','public office') NOT NULL);"
                 "CREATE FUNCTION tax(price INT) RETURNS INT RETURN price / 5;"
                 "CREATE PROCEDURE close_year() SELECT 1"_s,
                 profile.database);
    SchemaExplorerState &explorer = open(stage, profile, true);
    explorer.activate(0); // information_schema
    // The name is new for each run, so it is taken from the profile. The temporary bytes live
    // until the call returns, which is as long as click needs them.
    click(stage, explorer, profile.database.toLatin1().constData());
    click(stage, explorer, "Routines");
    click(stage, explorer, "Tables");
    click(stage, explorer, "customers");
});

static SchemaExplorerState &openSqlServer(ShotStage &stage)
{
    TdsServer &server = TdsServer::instance();
    auto profile = newDatabaseOn<ConnectionSettings>(server);
    profile.engine = EngineType::SqlServer;
    profile.name = u"Stock"_s;
    server.query(u"CREATE TABLE items (id int IDENTITY(1,1) PRIMARY KEY, name "
                 "nvarchar(80) NOT NULL, price money, changed datetimeoffset(3), "
                 "version rowversion); CREATE VIEW cheap AS SELECT name FROM items"_s,
                 profile.database);
    SchemaExplorerState &explorer = open(stage, profile);
    // Opens one level after the other. This leaves the database in row 0, dbo in 1, Tables in 2,
    // items in 3 and its first column in 4, the numbers that openSqlServerMenu counts on.
    for (const char *node : {"dbo", "Tables", "items"})
        click(stage, explorer, node);
    return explorer;
}

static const ShotSource sqlServer("schema-mssql", [](ShotStage &stage) { openSqlServer(stage); });

static const ShotSource sqlServerInfo("connection-info-mssql", [](ShotStage &stage) {
    auto profile = newDatabaseOn<ConnectionSettings>(TdsServer::instance());
    profile.engine = EngineType::SqlServer;
    profile.name = u"Stock"_s;
    profile.useSSL = true;
    open(stage, profile);
    stage.press(u"Connection Info"_s);
});

static const ShotSource search("schema-search", [](ShotStage &stage) {
    // The word occurs in the table customers and in customer_id, a column of the opened table
    // orders.
    openTables(stage).setSearch(u"customer"_s);
});

static const ShotSource noMatches("schema-no-matches", [](ShotStage &stage) {
    // No name in the script shop contains this word.
    openTables(stage).setSearch(u"invoice"_s);
});

static const ShotSource failure("schema-error", [](ShotStage &stage) {
    const ConnectionSettings profile = shopOnPostgres();
    createDatabase("billing");
    // The server still lists the database but refuses sessions on it. The session of the profile
    // itself is on orders and can open.
    PostgresServer::instance().query(u"ALTER DATABASE billing ALLOW_CONNECTIONS false"_s);
    open(stage, profile, true); // billing is the first, and opens by itself
    stage.wait(1000);
});

static const ShotSource loading("schema-loading", [](ShotStage &stage) {
    SchemaExplorerState &explorer = open(stage, shopOnPostgres());
    // Row 3 has to exist before it can be activated below. The numbers hold for the schemas that
    // shop creates, and another one sorting before public would move them.
    while (explorer.rows()->rows().size() < 4)
        stage.wait(30);
    // The tree waits while the service session sleeps.
    stage.program.sessions.sessions.activeDatabase()->adapter()->runIn({},
                                                                       u"SELECT pg_sleep(60)"_s);
    explorer.activate(3); // "Tables" of "public"
    explorer.activate(5); // "Views"
    stage.wait(300);
});

static const ShotSource empty("schema-empty", [](ShotStage &stage) {
    // A database without tables, so the groups have nothing to list.
    SchemaExplorerState &explorer = open(stage, profileOn("fresh"));
    for (const char *group : {"Tables", "Views", "Sequences", "Routines"})
        click(stage, explorer, group);
});

static const ShotSource menu("schema-menu", [](ShotStage &stage) {
    openTables(stage);
    stage.press(u"More"_s);
});

// Of the database, the schema, the table and a column of SQL Server.
static void openSqlServerMenu(ShotStage &stage, int row)
{
    openSqlServer(stage).select(row);
    stage.press(u"More"_s);
}

// The constructor of each element registers its screen, just as for single objects. Row 2 is the
// group Tables and is left out.
static const ShotSource sqlServerMenus[] = {
    {"schema-menu-mssql-database", [](ShotStage &stage) { openSqlServerMenu(stage, 0); }},
    {"schema-menu-mssql-schema", [](ShotStage &stage) { openSqlServerMenu(stage, 1); }},
    {"schema-menu-mssql-table", [](ShotStage &stage) { openSqlServerMenu(stage, 3); }},
    {"schema-menu-mssql-column", [](ShotStage &stage) { openSqlServerMenu(stage, 4); }},
};

// Chooses an entry in the menu of the last node of that name.
static void choose(ShotStage &stage, SchemaExplorerState &explorer, const char *node,
                   const char *entry)
{
    // Does not wait for the node, so the caller has to open its parents with click first. A node
    // or entry that is not found is passed over without marking the stage as failed, and the
    // picture then lacks the dialog.
    const QList<SchemaRow> &rows = explorer.rows()->rows();
    for (int row = int(rows.size()) - 1; row >= 0; --row) {
        if (rows[row].text != QLatin1String(node))
            continue;
        for (const SchemaMenuEntry &offered : explorer.menu(row)) {
            if (offered.text == QLatin1String(entry))
                explorer.choose(offered);
        }
        // Rows further up with the same name are left alone, such as the database orders above the
        // table.
        break;
    }
    stage.wait(500);
}

static const ShotSource queryOptions("schema-query-options", [](ShotStage &stage) {
    choose(stage, openTables(stage), "orders", "SELECT * ...");
});

static const ShotSource createSchema("schema-create-schema", [](ShotStage &stage) {
    SchemaExplorerState &explorer = openTables(stage);
    // Row 0 is the database, and its entry at place 1 opens the form for a schema.
    explorer.choose(explorer.menu(0).at(1));
    stage.wait(300);
});

// On Oracle a schema is a user. The form needs no server until it is sent.
static const ShotSource createUser("schema-create-user", [](ShotStage &stage) {
    ConnectionSettings profile;
    profile.name = u"Orders"_s;
    profile.engine = EngineType::Oracle;
    profile.database = u"orcl"_s;
    DatabaseSession *session = openSession(stage.program.store, stage.program.sessions, profile);
    // Shows the dialog directly, without the workspace and its tree, so the properties a menu
    // would supply are given here.
    stage.showPage(moduleFile(u"Schema", u"CreateSchemaDialog"),
                   {{u"session"_s, QVariant::fromValue(session)},
                    {u"database"_s, profile.database},
                    {u"subtitle"_s, u"Database: orcl"_s}});
    stage.type(u"sales"_s);
    stage.wait(300);
});

static const ShotSource duplicate("schema-duplicate", [](ShotStage &stage) {
    choose(stage, openTables(stage), "orders", "Duplicate Table...");
});

// With all that the server has to say.
static const ShotSource failedForm("schema-failed", [](ShotStage &stage) {
    const ConnectionSettings profile = shopOnPostgres();
    // Added after the tables of shop exist, because from then on the trigger refuses CREATE TABLE
    // in this database. It goes away with the database when the next scene recreates orders. The
    // repeated sentences make detail and hint long: the hint ends in 12 * 29 = 348 characters of
    // them.
    PostgresServer::instance().query(
        uR"(CREATE FUNCTION refuse() RETURNS event_trigger LANGUAGE plpgsql AS $$
            BEGIN RAISE EXCEPTION 'new tables are not allowed between 8:00 and 18:00' USING
                DETAIL = 'CREATE TABLE was called by tester in the schema public, which belongs to '
                    'the warehouse. ' || repeat('It has 41 subscribers that copy its tables. ', 4),
                HINT = 'Create the table in a schema of your own, or ask the people who look after '
                    'the warehouse to open it for you. ' || repeat('They are there from 9:00 on. ', 12);
            END $$; CREATE EVENT TRIGGER quiet_hours ON ddl_command_start
                WHEN TAG IN ('CREATE TABLE') EXECUTE FUNCTION refuse())"_s,
        profile.database);
    SchemaExplorerState &explorer = open(stage, profile);
    click(stage, explorer, "Tables");
    choose(stage, explorer, "orders", "Duplicate Table...");
    stage.wait(500);
    stage.press(u"Duplicate"_s);
    // The refusal has to come back from the server before the picture is taken.
    stage.wait(700);
});

static const ShotSource insertRow("schema-insert-row", [](ShotStage &stage) {
    choose(stage, openTables(stage), "orders", "Insert Data...");
});

static const ShotSource databaseMenu("schema-database-menu", [](ShotStage &stage) {
    open(stage, shopOnPostgres()).select(0);
    stage.press(u"More"_s);
});

// Takes the entry by its place in the menu of row 0: the scenes use 0 for creating a database and
// 2 for modifying it. An entry added further up shifts these numbers, and the one in
// schema-create-schema too.
static void chooseOnDatabase(ShotStage &stage, const ConnectionSettings &profile, int entry)
{
    SchemaExplorerState &explorer = open(stage, profile);
    explorer.choose(explorer.menu(0).at(entry));
}

static const ShotSource createDatabaseForm("schema-create-database", [](ShotStage &stage) {
    chooseOnDatabase(stage, shopOnPostgres(), 0);
    // The dialog needs the focus before keys are sent; until then they would go to the workspace.
    stage.wait(300);
    // The space and the capital letter make this a name that SQL accepts only in quotes.
    stage.type(u"Archive 2026"_s);
});

static const ShotSource createdDatabase("schema-created-database", [](ShotStage &stage) {
    const ConnectionSettings profile = shopOnPostgres();
    // The form creates this database and nothing drops it afterwards, so one left from an earlier
    // run would make the creation fail.
    PostgresServer::instance().query(u"DROP DATABASE IF EXISTS archive"_s);
    chooseOnDatabase(stage, profile, 0);
    stage.wait(300);
    stage.type(u"archive"_s);
    stage.press(u"Create"_s);
    stage.wait(1500);
});

static const ShotSource modifyDatabase("schema-modify-database", [](ShotStage &stage) {
    chooseOnDatabase(stage, shopOnPostgres(), 2);
    stage.wait(300);
    stage.type(u"Orders of 2026"_s);
});

static const ShotSource modifyOnMySql("schema-modify-mysql", [](ShotStage &stage) {
    auto profile = newDatabaseOn<ConnectionSettings>(MariaDbServer::instance());
    profile.engine = EngineType::MariaDb;
    profile.name = u"Shop"_s;
    // Counts on the MariaDB menu having the same entry at place 2 as the PostgreSQL one.
    chooseOnDatabase(stage, profile, 2);
});

static const ShotSource disconnect("schema-disconnect", [](ShotStage &stage) {
    // Tables is not open here, so the one node named orders is the database.
    choose(stage, open(stage, shopOnPostgres()), "orders", "Disconnect");
});

static const ShotSource dropDatabase("schema-drop-database", [](ShotStage &stage) {
    choose(stage, open(stage, shopOnPostgres()), "orders", "Drop Database");
});

static const ShotSource dropWaits("schema-drop-waits", [](ShotStage &stage) {
    SchemaExplorerState &explorer = openTables(stage);
    DatabaseSession *session = stage.program.sessions.sessions.activeDatabase();
    // The SELECT inside an open transaction keeps a shared lock on customers. TRUNCATE needs an
    // exclusive one and has to wait until that transaction ends, which does not happen in this
    // scene.
    session->adapter()->run(u"BEGIN; SELECT * FROM customers"_s);
    choose(stage, explorer, "customers", "Truncate");
    // The dialog asks for the name of the table, typed in, before its button is pressed.
    stage.type(u"customers"_s);
    stage.press(u"Truncate Table"_s);
    stage.wait(500);
});

static const ShotSource dropTable("schema-drop-table", [](ShotStage &stage) {
    choose(stage, openTables(stage), "orders", "Drop Table");
});

static const ShotSource dropColumn("schema-drop-column", [](ShotStage &stage) {
    // The column can be found because openTables has opened orders; no other table of shop has a
    // placed_at.
    choose(stage, openTables(stage), "placed_at", "Drop Column");
});

static const ShotSource dropFailed("schema-drop-failed", [](ShotStage &stage) {
    // The server refuses this drop without CASCADE, since a foreign key of order_items and the
    // view revenue_by_customer depend on orders.
    choose(stage, openTables(stage), "orders", "Drop Table");
    stage.type(u"orders"_s);
    stage.press(u"Delete Table"_s);
    stage.wait(500);
});

static SchemaExplorerState &openRoutines(ShotStage &stage)
{
    const ConnectionSettings profile = shopOnPostgres();
    // Two functions share one name and differ by argument type, so dropping one has to state its
    // arguments. A search for tax takes the lower one in the tree.
    PostgresServer::instance().query(
        u"CREATE FUNCTION tax(a int) RETURNS int RETURN a / 5;"
        "CREATE FUNCTION tax(a numeric) RETURNS numeric RETURN a / 5"_s,
        profile.database);
    SchemaExplorerState &explorer = open(stage, profile);
    click(stage, explorer, "Routines");
    return explorer;
}

static const ShotSource dropRoutine("schema-drop-routine", [](ShotStage &stage) {
    choose(stage, openRoutines(stage), "tax", "Drop FUNCTION");
});

static const ShotSource serverBusy("schema-server-busy", [](ShotStage &stage) {
    SchemaExplorerState &explorer = openRoutines(stage);
    DatabaseSession *session = stage.program.sessions.sessions.activeDatabase();
    // Sleeps far longer than the scene lasts, so work that has to wait for this session stays
    // waiting. Routines has to be opened before it, as loading the tree needs the server too.
    session->adapter()->queryIn({}, u"SELECT pg_sleep(600)"_s);
    choose(stage, explorer, "tax", "Drop FUNCTION");
    stage.wait(2000);
});

static const ShotSource longNames("schema-long-names", [](ShotStage &stage) {
    const ConnectionSettings profile = shopOnPostgres();
    // The table name has 55 characters, below the 63 at which PostgreSQL cuts names; a cut one
    // would not be found by click. One column looks like markup and has to appear letter by
    // letter. Another contains a real line break, so the line after it starts at the margin:
    // spaces there would become part of the name.
    PostgresServer::instance().query(
        uR"(CREATE TABLE "warehouse_stock_movements_of_all_branches_since_opening" (
            "number_of_the_pallet_on_which_the_goods_arrived" bigint PRIMARY KEY
                REFERENCES customers,
            moment timestamp with time zone, "<b>bold</b> &amp; more" int, "two
lines" int, kind character varying(255)[]))"_s,
        profile.database);
    SchemaExplorerState &explorer = open(stage, profile);
    click(stage, explorer, "Tables");
    click(stage, explorer, "warehouse_stock_movements_of_all_branches_since_opening");
});

static const ShotSource ddl("schema-ddl", [](ShotStage &stage) {
    SchemaExplorerState &explorer = openTables(stage);
    choose(stage, explorer, "orders", "Generate DDL...");
});

// With lines for what the script does not bring back.
static const ShotSource ddlWithGaps("schema-ddl-missing", [](ShotStage &stage) {
    const ConnectionSettings profile = shopOnPostgres();
    // A wrapper without a handler is enough, as the foreign table is described here but not read.
    // Wrapper, server and table have to be created in this order.
    PostgresServer::instance().query(
        u"CREATE AGGREGATE total(int) (sfunc = int4pl, stype = int);"
        "CREATE FOREIGN DATA WRAPPER files; CREATE SERVER archive FOREIGN DATA "
        "WRAPPER files; CREATE FOREIGN TABLE old_orders (id int) SERVER archive"_s,
        profile.database);
    SchemaExplorerState &explorer = open(stage, profile);
    click(stage, explorer, "Tables");
    // Chosen on the schema, so that the script covers what is in public and not just one table.
    choose(stage, explorer, "public", "Generate DDL...");
});

static const ShotSource ddlFailure("schema-ddl-error", [](ShotStage &stage) {
    SchemaExplorerState &explorer = openTables(stage);
    // Dropped over another connection after the tree has loaded, so the node is still there while
    // its table is gone. No table of shop refers to order_items, so the drop needs no CASCADE.
    PostgresServer::instance().query(u"DROP TABLE order_items"_s, u"orders"_s);
    choose(stage, explorer, "order_items", "Generate DDL...");
});
