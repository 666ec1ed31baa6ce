/*
 * Shows the workspace in its many states, with real queries against a small SQLite file. openShop
 * creates the file, opens a session on it, fills the table and shows the workspace; the shots then
 * run SQL in the editor it returns. runAndWait brings a query to its end, successful or not, while
 * runEndlessly leaves one running. openEdits and openDocument build on this for the editing of
 * rows and of single values. Sessions that are connecting or have failed use local ports in place
 * of a PostgreSQL server.
 */
#include "shot.h"

#include "grid/result_models.h"
#include "testing/fixtures/sessions_fixture.h"
#include "ui/module_file.h"

#include <QTcpServer>

using namespace Qt::StringLiterals;

// Replaces the whole text of the current tab and runs it. The loop polls through stage.wait, so
// events are handled and the result can arrive. It also ends when the query fails, but it would
// never return for a query without an end.
static void runAndWait(ShotStage &stage, QueryEditorState &editor, const QString &sql)
{
    editor.currentTab()->document()->replaceText(sql);
    editor.runActiveTab();
    while (editor.results()->isRunning())
        stage.wait(20);
}

static DatabaseSession *open(ShotStage &stage, const ConnectionSettings &profile)
{
    return openSession(stage.program.store, stage.program.sessions, profile);
}

static ConnectionSettings ordersFile(ShotStage &stage)
{
    // QTemporaryDir deletes its folder when it is destroyed, so the stage keeps it for as long as
    // the database is in use.
    const QTemporaryDir &folder = stage.keep(std::make_shared<QTemporaryDir>());
    return newDatabaseFile(folder, u"Orders"_s);
}

// A small shop in a file, and the workspace that shows it.
static QueryEditorState &openShop(ShotStage &stage)
{
    QueryEditorState &editor = *stage.program.editors.editorOf(open(stage, ordersFile(stage)));
    // Every place is combined with every trade and the numbers 1 to 27, which makes 8 * 6 * 27 =
    // 1296 rows. The figures are computed, not random, so each run gives the same picture. For
    // "Harbour Bikes 1" the orders are 1 * 7 * 7 = 49 and the revenue is 7 * 5 * 977 / 1.3 =
    // 26303.85. The note is filled where the number times the length of the trade is divisible by
    // 5, as it is here.
    runAndWait(
        stage, editor,
        QString::fromLatin1(
            R"(CREATE TABLE customers (id INTEGER PRIMARY KEY, name TEXT, city TEXT, orders INTEGER,
    revenue NUMERIC, note TEXT);
WITH place(a) AS (VALUES ('Harbour'), ('Lime Street'), ('Hilltop'), ('Green Valley'), ('Old Mill'),
        ('Riverside'), ('Studio North'), ('Bluebird')),
    trade(b) AS (VALUES ('Bikes'), ('Books'), ('Bakery'), ('Farm'), ('Clinic'), ('Coffee')),
    branch(c) AS (SELECT 1 UNION ALL SELECT c + 1 FROM branch WHERE c < 27)
INSERT INTO customers (name, city, orders, revenue, note)
SELECT a || ' ' || b || ' ' || c, a, (c * length(a) * 7) % 215,
    round((c * length(a) * length(b) * 977) % 98431 / 1.3, 2),
    iif((c * length(b)) % 5, NULL, 'Asked for a call about the open invoices from last autumn')
FROM place, trade, branch)"));
    // Removes the tab with the long setup script, so that it does not appear in the shots.
    editor.closeTab(0);
    stage.showPage(moduleFile(u"Sessions", u"WorkspaceHostScreen"));
    return editor;
}

// Leaves out the id, the table's primary key, which matters for the shot of locked rows below.
static const QString bestCustomers
    = u"-- who buys most?\nSELECT name, city, orders, revenue, note\nFROM customers\n"
      "WHERE revenue >= 100\nORDER BY revenue DESC;"_s;

static const ShotSource rows("workspace", [](ShotStage &stage) {
    QueryEditorState &editor = openShop(stage);
    runAndWait(stage, editor, bestCustomers);
    stage.press(u"Select row 1"_s);
    stage.press(u"Select row 3"_s);
});

static const ShotSource changedRows("workspace-changed-rows", [](ShotStage &stage) {
    QueryEditorState &editor = openShop(stage);
    runAndWait(stage, editor, bestCustomers);
    // No row is deleted. The editor is just told that the table was emptied, while its result
    // still shows the old rows.
    editor.noteEmptied({}, u"customers"_s);
});

static const ShotSource empty("workspace-empty", [](ShotStage &stage) {
    // Revenue is computed from positive numbers and is never below zero, so the query succeeds
    // without a row.
    runAndWait(stage, openShop(stage), u"SELECT name, revenue FROM customers WHERE revenue < 0"_s);
});

static const ShotSource success("workspace-success", [](ShotStage &stage) {
    runAndWait(stage, openShop(stage), u"UPDATE customers SET note = NULL WHERE orders < 20"_s);
});

static const ShotSource failure("workspace-error", [](ShotStage &stage) {
    // SQLite reads FORM as another name for the revenue column and then stumbles over the word
    // customers, so the statement fails before it runs.
    runAndWait(stage, openShop(stage),
               u"SELECT name, revenue\nFORM customers\nWHERE orders > 20"_s);
});

// The recursion has no limit, so max never gets its last row. The query is started directly
// because runAndWait would wait for it forever.
static void runEndlessly(ShotStage &stage)
{
    QueryEditorState &editor = openShop(stage);
    runAndWait(stage, editor, bestCustomers);
    editor.currentTab()->document()->replaceText(
        u"WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT max(i) FROM n"_s);
    editor.runActiveTab();
}

static const ShotSource running("workspace-running", runEndlessly);

static const ShotSource stopping("workspace-stop-query", [](ShotStage &stage) {
    runEndlessly(stage);
    SessionHolders &holders = stage.program.sessions;
    // Closing is asked for while the query is still running, which is what brings up the question
    // in this shot.
    holders.closing.closeSession(holders.sessions.sessions().first().id);
});

// Leaves a transaction open: the update has run in a second tab but is not committed.
static QueryEditorState &changeWithoutCommit(ShotStage &stage)
{
    QueryEditorState &editor = openShop(stage);
    runAndWait(stage, editor, bestCustomers);
    editor.newTab();
    // Must come before the update, which would otherwise be committed at once.
    editor.setAutoCommit(false);
    runAndWait(stage, editor, u"UPDATE customers SET revenue = revenue - 100 WHERE id = 7"_s);
    return editor;
}

static const ShotSource transaction("workspace-transaction",
                                    [](ShotStage &stage) { changeWithoutCommit(stage); });

static const ShotSource openTransaction("workspace-open-transaction", [](ShotStage &stage) {
    changeWithoutCommit(stage);
    stage.press(u"Connection Info"_s);
    stage.press(u"Close Connection"_s);
    // Confirms the closing. The update is still uncommitted at this point, so the app has to deal
    // with the open transaction next.
    stage.press(u"Yes"_s);
});

static const ShotSource find("workspace-find", [](ShotStage &stage) {
    runAndWait(stage, openShop(stage), bestCustomers);
    stage.press(u"Find & Replace (Ctrl+F)"_s);
    // The text goes to the search field that the press before has opened.
    stage.type(u"revenue"_s);
    stage.press(u"Toggle Replace"_s);
    stage.press(u"Next match"_s);
});

static const ShotSource history("workspace-history", [](ShotStage &stage) {
    QueryEditorState &editor = openShop(stage);
    runAndWait(stage, editor, bestCustomers);
    runAndWait(stage, editor, u"SELECT count(*) FROM customers"_s);
    // Fails because of the misspelt FROM, so the history holds a failed query next to the
    // successful ones.
    runAndWait(stage, editor, u"SELECT * FORM customers"_s);
    editor.showHistory();
});

static const ShotSource information("workspace-info", [](ShotStage &stage) {
    runAndWait(stage, openShop(stage), bestCustomers);
    stage.press(u"Connection Info"_s);
});

static const ShotSource tabs("workspace-tabs", [](ShotStage &stage) {
    QueryEditorState &editor = openShop(stage);
    runAndWait(stage, editor, bestCustomers);
    // Adds nine tabs to the one with the result, enough to crowd the tab bar.
    for (int tab = 1; tab < 10; ++tab)
        editor.newTab();
});

// A profile for a server on this machine; the port decides whether the connection hangs or is
// refused.
static ConnectionSettings postgresProfile(const QString &name, int port)
{
    ConnectionSettings profile;
    profile.name = name;
    profile.host = u"127.0.0.1"_s;
    profile.port = port;
    profile.database = u"shop"_s;
    return profile;
}

static const ShotSource connecting("workspace-connecting", [](ShotStage &stage) {
    // Takes the call and never says a word.
    auto &server = stage.keep(std::make_shared<QTcpServer>());
    server.listen(QHostAddress::LocalHost);
    // The working session comes first, so the host shows a connecting session beside a connected
    // one.
    open(stage, ordersFile(stage));
    const ConnectionSettings profile = postgresProfile(u"Staging"_s, server.serverPort());
    WorkspaceSessionsNotifier &sessions = stage.program.sessions.sessions;
    // openSession returns the index of the new session, which is then made the active one so that
    // its page is in front.
    sessions.setActiveSessionIndex(sessions.openSession(
        stage.program.store.connections.saveConnection({profile}).connection.toMap(), false));
    stage.showPage(moduleFile(u"Sessions", u"WorkspaceHostScreen"));
});

static const ShotSource failed("workspace-failed", [](ShotStage &stage) {
    open(stage, ordersFile(stage));
    // Nothing is expected to listen on port 1, so the connection is refused quickly.
    open(stage, postgresProfile(u"Staging"_s, 1));
    stage.showPage(moduleFile(u"Sessions", u"WorkspaceHostScreen"));
});

static const ShotSource alone("workspace-results", [](ShotStage &stage) {
    runAndWait(stage, openShop(stage), bestCustomers);
    stage.press(u"Switch to Results Standalone"_s);
});

static const ShotSource bytes("workspace-value", [](ShotStage &stage) {
    runAndWait(stage, openShop(stage),
               u"SELECT 'Logo' AS name, x'89504E470D0A1A0A' AS picture, 1.5 AS size"_s);
    // The cell is found by the text it displays: 0x and lower-case digits, although the query has
    // them in upper case.
    stage.press(u"0x89504e470d0a1a0a"_s);
});

static const ShotSource noMatch("workspace-search", [](ShotStage &stage) {
    QueryEditorState &editor = openShop(stage);
    runAndWait(stage, editor, bestCustomers);
    // PNG occurs in no name, city or note of the shop, so the search leaves no match.
    ResultModels::modelOf(editor.currentTab())->setSearch(u"PNG"_s);
});

// The first rows of the shop, some of them edited and two selected.
static RowEdits &openEdits(ShotStage &stage)
{
    QueryEditorState &editor = openShop(stage);
    // Selects all columns, and with them the primary key, so that each row can be traced back to
    // the table.
    runAndWait(stage, editor, u"SELECT * FROM customers WHERE revenue > 100 ORDER BY id"_s);
    RowEdits &edits = *ResultModels(stage.holders.snackBar).editsOf(&editor, editor.currentTab());
    edits.prepare();
    // Edits are possible once the lock reason of a cell is empty. Until then the loop lets events
    // run; it would not end for a result that stays locked.
    while (!edits.lockReason(edits.cellAt(0, 0)).isEmpty())
        stage.wait(20);
    // Cells are given by row and column, both from zero: column 1 is the name, 2 the city and 5
    // the note.
    edits.setCell(edits.cellAt(1, 1), u"Ada"_s);
    edits.setCell(edits.cellAt(3, 2), u"Lime Street"_s);
    edits.setCellNull(edits.cellAt(4, 5));
    ResultModel &model = *ResultModels::modelOf(editor.currentTab());
    model.toggleRow(2);
    // Row 3 also has an edited city, so the shot shows a row that is both edited and selected.
    model.toggleRow(3);
    stage.wait(100);
    return edits;
}

static const ShotSource edited("rows-edited", [](ShotStage &stage) { openEdits(stage); });

static const ShotSource cell("rows-cell", [](ShotStage &stage) {
    openEdits(stage);
    stage.press(u"Ada"_s);
    stage.wait(200);
});

// Stores one value in a table of its own and opens it. The content is an SQL expression and is put
// into the statement without quotes. The column has no type, so SQLite keeps text as text and
// bytes as bytes.
static void openDocument(ShotStage &stage, const char *content)
{
    QueryEditorState &editor = openShop(stage);
    runAndWait(stage, editor,
               u"CREATE TABLE documents (id INTEGER PRIMARY KEY, content);"
               "INSERT INTO documents VALUES (1, %1);"
               "SELECT * FROM documents"_s.arg(QLatin1String(content)));
    ResultModels(stage.holders.snackBar).editsOf(&editor, editor.currentTab())->openCell(0, 1);
    stage.wait(500);
}

static const ShotSource longText("rows-long-text", [](ShotStage &stage) {
    // The hex form of 1500 zero bytes is "00" 1500 times, and each pair is replaced by the
    // sentence. With 32 characters each that makes 48000 characters in one line.
    openDocument(stage, "replace(hex(zeroblob(1500)), '00', 'Called again about the invoice. ')");
});

// The same trick with a line break after each sentence, which gives 900 short lines.
static const ShotSource lines("rows-lines", [](ShotStage &stage) {
    openDocument(stage,
                 "replace(hex(zeroblob(900)), '00', 'Called about the invoice.' || char(10))");
});

static const ShotSource someBytes("rows-bytes",
                                  [](ShotStage &stage) { openDocument(stage, "randomblob(600)"); });

static const ShotSource manyBytes("rows-many-bytes", [](ShotStage &stage) {
    openDocument(stage, "zeroblob(200000)");
});

static const ShotSource refused("rows-refused", [](ShotStage &stage) {
    RowEdits &edits = openEdits(stage);
    // The rows are sorted by id, so row 2 cannot have the id 1 itself. Another row of the table
    // has it, and the primary key makes the database refuse the change.
    edits.setCell(edits.cellAt(2, 0), u"1"_s);
    stage.press(u"Apply Changes"_s);
    stage.wait(200);
    stage.press(u"Apply"_s);
    stage.wait(500);
});

static const ShotSource failedRow("rows-failed", [](ShotStage &stage) {
    RowEdits &edits = openEdits(stage);
    edits.setCell(edits.cellAt(2, 0), u"1"_s);
    // Applies the same clash directly, without the button and the confirmation of the shot before.
    edits.apply();
    stage.wait(500);
});

static const ShotSource locked("rows-locked", [](ShotStage &stage) {
    runAndWait(stage, openShop(stage), bestCustomers);
    // Presses a cell of a result without the primary key, in contrast to the editable rows of
    // openEdits.
    stage.press(u"Harbour"_s);
    stage.wait(300);
});

static const ShotSource exported("rows-export", [](ShotStage &stage) {
    // The export opens while there are edits not yet applied and two rows selected.
    openEdits(stage);
    stage.press(u"Export"_s);
    stage.wait(200);
});
