/*
 * Draws diagrams of real PostgreSQL databases. showDiagram() makes a new database, runs a script
 * in it, opens a session and then shows the diagram page for its public schema. Most sources
 * differ in the script, generated by size or written by hand; others go on to search or press a
 * button. A Prepare function steps in between session and page, to hold up or prevent the reading
 * of the schema.
 */
#include "shot.h"

#include "testing/fixtures/large_schema.h"
#include "testing/fixtures/sessions_fixture.h"
#include "testing/servers/new_database.h"
#include "testing/servers/postgres_server.h"
#include "ui/module_file.h"

using namespace Qt::StringLiterals;

using Prepare = void (*)(const ConnectionSettings &profile, DatabaseSession &session);

static void showDiagram(ShotStage &stage, const QString &script, Prepare prepare = nullptr)
{
    PostgresServer &server = PostgresServer::instance();
    // A database of its own for each diagram, so tables from another one cannot appear.
    auto profile = newDatabaseOn<ConnectionSettings>(server);
    profile.name = u"Orders"_s;
    // Runs before the session opens, so the tables are there when the page reads them.
    server.query(script, profile.database);
    DatabaseSession *session = openSession(stage.program.store, stage.program.sessions, profile);
    // The session is connected by now, but the page has not asked for anything yet. Prepare is a
    // plain function pointer, so a lambda passed here cannot capture.
    if (prepare)
        prepare(profile, *session);
    stage.showPage(moduleFile(u"Designer", u"ErDiagramScreen"),
                   {{u"session"_s, QVariant::fromValue(session)},
                    {u"database"_s, profile.database},
                    {u"schema"_s, u"public"_s}});
    stage.wait(1500);
}

static void showLarge(ShotStage &stage, int tables, int relations)
{
    // The model is turned into SQL and read back from the server, so large diagrams take the same
    // way as real ones.
    showDiagram(stage, scriptOf(largeModel({.tables = tables, .relations = relations})));
}

static void search(ShotStage &stage, const char *text)
{
    // Ctrl+F opens the search, which then receives the typed text. Qt's ControlModifier is the
    // Command key on macOS.
    QKeyEvent event(QEvent::KeyPress, Qt::Key_F, Qt::ControlModifier);
    QCoreApplication::sendEvent(&stage.view, &event);
    stage.type(QString::fromLatin1(text));
    stage.wait(500);
}

static const ShotSource five("diagram-5", [](ShotStage &stage) { showLarge(stage, 5, 6); });
static const ShotSource twenty("diagram-20", [](ShotStage &stage) { showLarge(stage, 20, 25); });
static const ShotSource fifty("diagram-50", [](ShotStage &stage) { showLarge(stage, 50, 80); });
static const ShotSource alone("diagram-50-alone",
                              [](ShotStage &stage) { showLarge(stage, 50, 0); });
static const ShotSource many("diagram-300", [](ShotStage &stage) { showLarge(stage, 300, 600); });

static const ShotSource closeBy("diagram-300-close", [](ShotStage &stage) {
    showLarge(stage, 300, 600);
    stage.press(u"Hide"_s);
    // The \r is typed as Enter and takes the search to its match; diagram-search leaves it out and
    // stays at the list of finds.
    search(stage, "sales_accounts\r");
});

static const ShotSource found("diagram-search", [](ShotStage &stage) {
    showLarge(stage, 50, 80);
    search(stage, "prices");
});

static const ShotSource empty("diagram-empty", [](ShotStage &stage) { showDiagram(stage, {}); });

static const ShotSource appearance("diagram-appearance", [](ShotStage &stage) {
    showLarge(stage, 5, 6);
    stage.press(u"Appearance Settings"_s);
});

static const ShotSource exportOptions("diagram-export", [](ShotStage &stage) {
    showLarge(stage, 50, 80);
    stage.press(u"Export Diagram"_s);
});

static const ShotSource names("diagram-names", [](ShotStage &stage) {
    // Awkward names: long, with markup, with a line break inside the quotes, in other scripts and
    // with "&". The longest has 55 bytes, within PostgreSQL's limit of 63, so none is cut. The
    // first table must come first, as the second refers to it. The last one refers to itself
    // twice, once by its primary key and once by a unique column.
    showDiagram(stage, uR"(
        CREATE TABLE "warehouse_stock_movements_of_all_branches_since_opening" (
            "number_of_the_pallet_on_which_the_goods_arrived" bigint PRIMARY KEY,
            kind character varying(255)[], moment timestamp with time zone);
        CREATE TABLE "<b>bold</b> &amp; more" ("two
lines" int REFERENCES "warehouse_stock_movements_of_all_branches_since_opening",
            "価格の一覧" int, "&File" int);
        CREATE TABLE "Rechnungsempfängerin" (id int PRIMARY KEY, parent int
            REFERENCES "Rechnungsempfängerin", same int UNIQUE REFERENCES
            "Rechnungsempfängerin" (same)))"_s);
});

static const ShotSource loading("diagram-loading", [](ShotStage &stage) {
    showDiagram(stage, {}, [](const ConnectionSettings &, DatabaseSession &session) {
        // Not awaited: the query keeps the session's connection busy for 60 seconds, far beyond
        // the 1.5 that showDiagram() waits, so the page is still loading.
        session.adapter()->runIn({}, u"SELECT pg_sleep(60)"_s);
    });
});

static const ShotSource failed("diagram-error", [](ShotStage &stage) {
    showDiagram(stage, {}, [](const ConnectionSettings &profile, DatabaseSession &) {
        // PostgreSQL then refuses new connections to the database but leaves open ones alone, so
        // the session stays while a further connection fails. A database cannot do this to itself,
        // so the statement goes through the server and not the session.
        PostgresServer::instance().query(
            u"ALTER DATABASE %1 ALLOW_CONNECTIONS false"_s.arg(profile.database));
    });
});
