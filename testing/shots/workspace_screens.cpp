#include "shot.h"

#include "testing/standins.h"
#include "testing/workspace_fixture.h"

#include <QQmlEngine>

static void runAndWait(ShotStage &stage, QueryEditorState &editor, const QString &sql)
{
    editor.currentTab()->document()->replaceText(sql);
    editor.runActiveTab();
    while (editor.results()->isRunning())
        stage.wait(20);
}

static WorkspaceFixture &makeWorkspace(ShotStage &stage)
{
    StandInPreferences &preferences = stage.keep(std::make_shared<StandInPreferences>());
    auto &workspace = stage.keep(std::make_shared<WorkspaceFixture>(stage.holders, preferences));
    workspace.giveTo(stage.view.engine());
    return workspace;
}

// A small shop in a file, and the workspace that shows it.
static QueryEditorState &openShop(ShotStage &stage)
{
    WorkspaceFixture &workspace = makeWorkspace(stage);
    DatabaseSession *session = workspace.open(workspace.sqliteProfile(QStringLiteral("Orders")));
    QueryEditorState &editor = *workspace.editors.editorOf(session);
    runAndWait(stage, editor,
               QStringLiteral("CREATE TABLE customers (id INTEGER PRIMARY KEY, name TEXT, city "
                              "TEXT, revenue NUMERIC, note TEXT);"
                              "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n "
                              "WHERE i < 1284) INSERT INTO customers SELECT i, 'Customer ' || i, "
                              "'Harbour', i * 12.5, iif(i % 3, NULL, 'asked for a call') FROM n"));
    stage.showPage(moduleFile(u"Sessions", u"WorkspaceHostScreen"));
    return editor;
}

static const ShotSource rows("workspace", [](ShotStage &stage) {
    QueryEditorState &editor = openShop(stage);
    runAndWait(
        stage, editor,
        QStringLiteral("-- who buys most?\nSELECT name, city, revenue, note\nFROM customers\n"
                       "WHERE revenue >= 100\nORDER BY revenue DESC;"));
});

static const ShotSource success("workspace-success", [](ShotStage &stage) {
    QueryEditorState &editor = openShop(stage);
    editor.newTab();
    editor.setAutoCommit(false);
    runAndWait(stage, editor, QStringLiteral("UPDATE customers SET city = 'Lime Street'"));
});

static const ShotSource failure("workspace-error", [](ShotStage &stage) {
    QueryEditorState &editor = openShop(stage);
    for (int tab = 0; tab < 10; ++tab)
        editor.newTab();
    runAndWait(stage, editor, QStringLiteral("SELECT *\nFORM customers"));
});

static const ShotSource running("workspace-running", [](ShotStage &stage) {
    QueryEditorState &editor = openShop(stage);
    editor.currentTab()->document()->replaceText(QStringLiteral(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT max(i) FROM n"));
    editor.runActiveTab();
});

static const ShotSource history("workspace-history", [](ShotStage &stage) {
    QueryEditorState &editor = openShop(stage);
    runAndWait(stage, editor, QStringLiteral("SELECT count(*) FROM customers"));
    runAndWait(stage, editor, QStringLiteral("SELECT * FORM customers"));
    editor.showHistory();
});

static const ShotSource failed("workspace-failed", [](ShotStage &stage) {
    WorkspaceFixture &workspace = makeWorkspace(stage);
    workspace.open(workspace.sqliteProfile(QStringLiteral("Orders")));
    ConnectionSettings profile;
    profile.name = QStringLiteral("Staging");
    profile.host = QStringLiteral("127.0.0.1");
    profile.port = 1;
    workspace.open(profile);
    stage.showPage(moduleFile(u"Sessions", u"WorkspaceHostScreen"));
});
