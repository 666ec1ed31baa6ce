/*
 * Registers pictures of the workspace, the connection info and the connection form with Oracle
 * profiles. Most scenes create a small schema on the test server, open a session, show the
 * workspace and then work through its editor, tree or buttons. Results that the schema cannot
 * supply are handed to OracleServer first, since the statement finds them there when it runs.
 */
#include "shot.h"

#include "connections/connection_form_state.h"
#include "testing/fixtures/sessions_fixture.h"
#include "testing/oracle/oracle_server.h"
#include "testing/servers/new_database.h"
#include "ui/module_file.h"

using namespace Qt::StringLiterals;

// Makes a new database on each call, so a scene should call it once and pass the profile on. The
// table customers comes first because orders refers to it.
static ConnectionSettings orders()
{
    OracleServer &server = OracleServer::instance();
    auto profile = newDatabaseOn<ConnectionSettings>(server);
    profile.engine = EngineType::Oracle;
    profile.name = u"Orders"_s;
    server.query(u"CREATE TABLE customers (id NUMBER(10) PRIMARY KEY, name VARCHAR2(80) NOT NULL, "
                 "city VARCHAR2(40), since DATE);"
                 "CREATE TABLE orders (id NUMBER(10) PRIMARY KEY, customer_id NUMBER(10) "
                 "REFERENCES customers, total NUMBER(12,2), placed_at TIMESTAMP WITH TIME ZONE);"
                 "CREATE VIEW best_customers AS SELECT name FROM customers"_s,
                 profile.database);
    return profile;
}

static DatabaseSession *open(ShotStage &stage, const ConnectionSettings &profile)
{
    DatabaseSession *session = openSession(stage.program.store, stage.program.sessions, profile);
    stage.showPage(moduleFile(u"Sessions", u"WorkspaceHostScreen"));
    stage.wait(300);
    return session;
}

static void run(ShotStage &stage, DatabaseSession *session, const QString &sql)
{
    QueryEditorState &editor = *stage.program.editors.editorOf(session);
    editor.currentTab()->document()->replaceText(sql);
    editor.runActiveTab();
    // The wait handles events, without which the result could not arrive. The loop has no time
    // limit, so the statement has to be one that ends.
    while (editor.results()->isRunning())
        stage.wait(20);
    stage.wait(300);
}

static void showLetters(ShotStage &stage)
{
    // No table letters is created; the rows come from this answer, which has to be set before the
    // statement runs. The last two rows leave values out, so that filled and empty CLOB and BLOB
    // cells stand below each other.
    OracleServer::instance().answer(
        u"letters"_s,
        {.columns = {{u"NUMBER"_s, u"ID"_s},
                     {u"VARCHAR2(80)"_s, u"SUBJECT"_s},
                     {u"CLOB"_s, u"BODY"_s},
                     {u"BLOB"_s, u"SCAN"_s},
                     {u"DATE"_s, u"SENT_ON"_s}},
         .rows = {{1, u"Open invoices"_s, u"Dear Ada"_s, u"x"_s, u"2024-05-17 09:30:00"_s},
                  {2, u"Delivery"_s, u"Dear Ben"_s, {}, u"2024-05-21 14:05:12"_s},
                  {3, u"Call back"_s, {}, {}, {}}}});
    run(stage, open(stage, orders()), u"SELECT * FROM letters"_s);
}

static const ShotSource unread("oracle-unread", showLetters);

static const ShotSource unreadValue("oracle-unread-value", [](ShotStage &stage) {
    showLetters(stage);
    stage.press(u"CLOB"_s);
    stage.wait(300);
});

static const ShotSource warning("oracle-warning", [](ShotStage &stage) {
    OracleServer &server = OracleServer::instance();
    server.answer(u"PROCEDURE close_year"_s, OracleAnswer());
    server.setCatalogueRows(
        u"INSERT INTO SYS.ALL_ERRORS VALUES ('TESTER', 'CLOSE_YEAR', 'PROCEDURE', 1, 4, 3, "
        "'PLS-00201: identifier ''ARCHIVE.MOVE_ORDERS'' must be declared', 'ERROR', 201), "
        "('TESTER', 'CLOSE_YEAR', 'PROCEDURE', 2, 4, 3, 'PL/SQL: Statement ignored', 'ERROR', 0)"_s);
    run(stage, open(stage, orders()),
        u"CREATE OR REPLACE PROCEDURE close_year AS\nBEGIN\n  UPDATE orders SET total = 0;\n"
        "  archive.move_orders(2024);\nEND;\n/"_s);
});

static const ShotSource failedLogin("oracle-failed-login", [](ShotStage &stage) {
    ConnectionSettings profile = orders();
    // Changed after orders() has created the tables, so that just the login of the session is
    // refused.
    profile.password = u"forgotten"_s;
    open(stage, profile);
});

// With a SID in the place of a service, nothing but the server names the connection.
static ConnectionSettings withDescriptor(ConnectionSettings profile)
{
    // The old database name becomes the SID. Giving arg both values at once fills the places in
    // one pass, so a percent sign in a value is not taken for a place.
    profile.database
        = u"(DESCRIPTION=(ADDRESS=(PROTOCOL=TCP)(HOST=127.0.0.1)(PORT=%1))(CONNECT_DATA=(SID=%2)))"_s
              .arg(QString::number(profile.port), profile.database);
    return profile;
}

static const ShotSource descriptor("oracle-descriptor", [](ShotStage &stage) {
    DatabaseSession *session = open(stage, withDescriptor(orders()));
    SchemaExplorerState &explorer = *stage.program.schemaExplorers.explorerOf(session);
    // Opens the tree level by level, since a name can be found only once its parent has loaded.
    // The wait after each step gives the server time for that.
    for (const QString &node : {u"TESTER"_s, u"Tables"_s, u"CUSTOMERS"_s}) {
        const QList<SchemaRow> &rows = explorer.rows()->rows();
        for (int row = 0; row < rows.size(); ++row) {
            if (rows[row].text == node) {
                // Leave the loop right after this, as activating may change the rows it walks
                // through.
                explorer.activate(row);
                break;
            }
        }
        stage.wait(500);
    }
    run(stage, session, u"SELECT 'Ada' AS name FROM dual"_s);
});

static const ShotSource information("connection-info-oracle", [](ShotStage &stage) {
    open(stage, withDescriptor(orders()));
    stage.press(u"Connection Info"_s);
});

static const ShotSource form("connection-form-oracle", [](ShotStage &stage) {
    stage.showPage(moduleFile(u"Connections", u"ConnectionFormPage"));
    // The form state is searched for below the shown page, so the page has to be on the stage
    // first.
    auto *form = stage.view.contentItem()->findChild<ConnectionFormState *>();
    ConnectionSettings saved = withDescriptor(orders());
    // The id has to be set before load, which reads it.
    saved.id = u"1"_s; // else the form fills in the usual port
    form->load(saved);
});

static const ShotSource diagram("oracle-diagram", [](ShotStage &stage) {
    DatabaseSession *session = open(stage, orders());
    SchemaExplorerState &explorer = *stage.program.schemaExplorers.explorerOf(session);
    const QList<SchemaRow> &rows = explorer.rows()->rows();
    for (int row = 0; row < rows.size(); ++row) {
        if (rows[row].text != u"TESTER"_s)
            continue;
        // Entries are found by their text. Once one is chosen the scene returns, and neither the
        // rows nor the menu are used again.
        for (const SchemaMenuEntry &entry : explorer.menu(row)) {
            if (entry.text == u"View Diagram..."_s) {
                explorer.choose(entry);
                stage.wait(1500);
                return;
            }
        }
    }
});
