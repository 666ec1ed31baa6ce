/*
 * Registers the pictures of the import and export dialogs as static ShotSource objects, whose
 * functions run when their names are drawn. A scene recreates the database shop, opens a session
 * on it and shows a dialog; tables come after that, then typed paths and pressed buttons where the
 * picture needs them. Scenes end after fixed waits and not on a signal, so the amount of data and
 * the wait together decide whether work is seen under way or finished.
 */
#include "shot.h"

#include "testing/fixtures/sessions_fixture.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"
#include "ui/module_file.h"

#include <QTemporaryFile>

using namespace Qt::StringLiterals;

// Opens the page on a new database named shop.
static DatabaseSession &openPage(ShotStage &stage, const char *page, QVariantMap properties = {})
{
    PostgresServer &server = PostgresServer::instance();
    // FORCE ends sessions that an earlier scene still has on shop; PostgreSQL refuses to drop a
    // database in use.
    server.query(u"DROP DATABASE IF EXISTS shop WITH (FORCE)"_s);
    server.query(u"CREATE DATABASE shop"_s);
    auto profile = newDatabaseOn<ConnectionSettings>(server);
    profile.name = u"Orders"_s;
    // Replaces the database that the new profile came with, so that later queries of a scene can
    // name shop as a literal.
    profile.database = u"shop"_s;
    DatabaseSession *session = openSession(stage.program.store, stage.program.sessions, profile);
    properties.insert(u"session"_s, QVariant::fromValue(session));
    properties.insert(u"database"_s, profile.database);
    stage.showPage(moduleFile(u"ImportExport", QString::fromLatin1(page)), properties);
    return *session;
}

static DatabaseSession &openImport(ShotStage &stage)
{
    return openPage(stage, "ImportDialog", {{u"subtitle"_s, u"Target: shop"_s}});
}

// Ids run from 0 to count - 1. A row takes 234 bytes plus its digits, so rows(200'000) is about 48
// MB and rows(1200) about 285 KB.
static QByteArray rows(int count)
{
    QByteArray script = "CREATE TABLE orders (id int, note text);\n";
    for (int i = 0; i < count; ++i) {
        script += "INSERT INTO orders VALUES (" + QByteArray::number(i) + ", '"
            + QByteArray(200, 'x') + "');\n";
    }
    return script;
}

// Types the path of a file with this text.
static void typeFile(ShotStage &stage, const QByteArray &text)
{
    // The stage holds the file, because a QTemporaryFile deletes its file when destroyed and the
    // import reads it after this function has returned.
    auto &file = stage.keep(std::make_shared<QTemporaryFile>(u"/tmp/shop-XXXXXX.sql"_s));
    // Without the flush, the end of the text could still be in the buffer when the import opens
    // the path.
    if (!file.open() || file.write(text) != text.size() || !file.flush())
        qFatal("The file cannot be written");
    stage.type(file.fileName());
}

static const QVariantMap ordersTable{{u"subtitle"_s, u"Target: shop · public · orders"_s},
                                     {u"schema"_s, u"public"_s},
                                     {u"table"_s, u"orders"_s}};

// Call it after openPage, which drops shop together with the tables in it.
static void createOrders()
{
    PostgresServer::instance().query(
        u"CREATE TABLE orders (id serial PRIMARY KEY, name text, price numeric)"_s, u"shop"_s);
}

static const ShotSource importRows("import-rows", [](ShotStage &stage) {
    openPage(stage, "ImportDialog", ordersTable);
    createOrders();
    // The header leaves out id, which its serial default can fill. The second row reads as 7,5"
    // nail, with a comma and a doubled quote inside quotes, and "cheap" is no numeric value.
    typeFile(stage, "name,price\nbread,2.5\n\"7,5\"\" nail\",0.1\nmilk,cheap\n");
    stage.press(u"Import"_s);
    stage.wait(1500);
});

static const ShotSource exportRows("export-rows", [](ShotStage &stage) {
    openPage(stage, "ExportTableDataDialog", ordersTable);
    createOrders();
});

static const ShotSource importRowsForm("import-rows-form", [](ShotStage &stage) {
    openPage(stage, "ImportDialog", ordersTable);
    createOrders();
});

// With rows enough for a look at the rate and the rest.
static const ShotSource exportRunning("export-running", [](ShotStage &stage) {
    openPage(stage, "ExportTableDataDialog", ordersTable);
    // 8,000,000 notes of 300 characters are 2.4 GB of text, far more than the wait below is meant
    // to cover. ANALYZE gives the new table a row estimate in the catalogue.
    PostgresServer::instance().query(
        u"CREATE TABLE orders AS SELECT n AS id, repeat('x', 300) AS note FROM "
        "generate_series(1, 8000000) n; ANALYZE orders"_s,
        u"shop"_s);
    const QTemporaryDir &folder = stage.keep(std::make_shared<QTemporaryDir>());
    stage.type(folder.filePath(u"orders.csv"_s));
    stage.press(u"Export"_s);
    stage.wait(3500);
});

static const ShotSource exportDatabase("export-database", [](ShotStage &stage) {
    openPage(stage, "ExportDatabaseDialog", {{u"subtitle"_s, u"Database: shop"_s}});
    PostgresServer::instance().query(
        u"CREATE TABLE orders AS SELECT n AS id, repeat('x', 90) AS note FROM "
        "generate_series(1, 40000) n; CREATE AGGREGATE total(int) (sfunc = int4pl, "
        "stype = int)"_s,
        u"shop"_s);
    const QTemporaryDir &folder = stage.keep(std::make_shared<QTemporaryDir>());
    stage.type(folder.filePath(u"shop.sql"_s));
    stage.press(u"Export"_s);
    stage.wait(2500);
});

static const ShotSource import("import", [](ShotStage &stage) { openImport(stage); });

static const ShotSource importRunning("import-running", [](ShotStage &stage) {
    openImport(stage);
    // The sleep holds the script back for longer than the wait of 9 seconds. The 20 MiB of dashes
    // behind it are one SQL comment that leaves about 30 percent of the file still to come.
    typeFile(stage, rows(200'000) + "SELECT pg_sleep(60);\n" + QByteArray(20 << 20, '-'));
    stage.press(u"Import"_s);
    stage.wait(9000);
});

// Each row takes its time, so that the rest can be guessed.
static const ShotSource importMoving("import-moving", [](ShotStage &stage) {
    openImport(stage);
    // Only the CREATE TABLE line contains "note text". With 0.1 ms a row, 200,000 rows sleep for
    // at least 20 seconds. pg_sleep returns void, and IS NOT NULL makes the boolean that CHECK
    // needs.
    typeFile(stage,
             QByteArray(rows(200'000))
                 .replace("note text", "note text CHECK (pg_sleep(0.0001) IS NOT NULL)"));
    stage.press(u"Import"_s);
    stage.wait(6000);
});

static const ShotSource importSuccess("import-success", [](ShotStage &stage) {
    openImport(stage);
    typeFile(stage, rows(1200) + "GRANT SELECT ON orders TO shop_owner;\n");
    stage.press(u"Import"_s);
    stage.wait(2500);
});

static const ShotSource importFailures("import-failures", [](ShotStage &stage) {
    openImport(stage);
    // The table payments does not exist and lower takes no integer, so these statements fail, with
    // a valid CREATE INDEX between them.
    typeFile(
        stage,
        rows(1200)
            + "ALTER TABLE orders OWNER TO shop_owner;\nINSERT INTO payments VALUES (1, 'a');\n"
              "INSERT INTO payments VALUES (2, 'b');\nCREATE INDEX orders_id ON orders (id);\n"
              "SELECT lower(id) FROM orders;\n");
    stage.press(u"Import"_s);
    stage.wait(2500);
});
