/*
 * Asks the tree for the SQL text of objects and follows it into the viewer, the clipboard and an
 * editor tab. The window is set up once, while each test creates its own PostgreSQL database by
 * script, opens a session on it and works on the tree's rows. Opening also sets the session and
 * the database name that the other helpers and tests read, so it comes first.
 */
#include "testing/fixtures/profile_fixture.h"
#include "testing/fixtures/run_in_tab.h"
#include "testing/fixtures/view_window.h"
#include "testing/fixtures/workspace_fixture.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QTest>

// The texts of objects as the tree shows them, in the program's own window.
class TestDdlViewer : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase()
    {
        m_workspace.giveTo(m_window.view.engine());
        m_workspace.ui.pageRegistry.add("workspace.results", {}); // of a room above this one
        m_window.show("Korvel.Sessions", "WorkspaceHostScreen");
    }
    void cleanup() { m_workspace.sessions.sessions.closeAll(); }

    void showsCopiesAndOpens();
    void tellsWhyThereIsNoText();
    void showsTheBeginningOfALongText();
    void opensARoutineAtAClick();

private:
    // The script runs before the session connects, so the tree finds the objects at its first load
    // and needs no refresh.
    SchemaExplorerState &open(const QString &script)
    {
        ConnectionSettings profile = postgresProfile();
        PostgresServer &server = PostgresServer::instance();
        profile.database = m_database = server.createDatabase();
        server.query(script, m_database);
        m_session = m_workspace.open(profile);
        return *m_workspace.explorers.explorerOf(m_session);
    }
    // Gives the last row with that text, or -1 if the tree does not show it in time.
    static int rowOf(SchemaExplorerState &explorer, const QString &text)
    {
        const auto find = [&] {
            const QList<SchemaRow> &rows = explorer.rows()->rows();
            int row = int(rows.size()) - 1;
            while (row >= 0 && rows[row].text != text)
                --row;
            return row;
        };
        return QTest::qWaitFor([&] { return find() >= 0; }) ? find() : -1;
    }
    // Without such an entry nothing is chosen, and the test fails at its next look at the window.
    static void generate(SchemaExplorerState &explorer, const QString &node)
    {
        const int row = rowOf(explorer, node);
        for (const SchemaMenuEntry &entry : explorer.menu(row)) {
            if (entry.text == "Generate DDL...")
                explorer.choose(entry);
        }
    }
    QueryEditorState &editor() { return *m_workspace.editors.editorOf(m_session); }

    WorkspaceFixture m_workspace;
    ViewWindow m_window{m_workspace.ui};
    DatabaseSession *m_session = nullptr;
    QString m_database;
};

void TestDdlViewer::showsCopiesAndOpens()
{
    SchemaExplorerState &explorer = open("CREATE TABLE \"Item\" (id int PRIMARY KEY)");
    // Opens the group, as the table's row appears beneath it.
    explorer.activate(rowOf(explorer, "Tables"));
    generate(explorer, "Item");
    QVERIFY(m_window.press("Copy to Clipboard"));
    const QString text = QGuiApplication::clipboard()->text();
    // The capital letter makes the quotes necessary; without them PostgreSQL would read the name
    // as item.
    QVERIFY2(text.contains("CREATE TABLE public.\"Item\""), qPrintable(text));

    QVERIFY(m_window.press("Open in Editor"));
    QTRY_COMPARE(editor().currentTab()->document()->text(), text);
    QTRY_VERIFY(!m_window.shown("Copy to Clipboard"));
}

void TestDdlViewer::tellsWhyThereIsNoText()
{
    SchemaExplorerState &explorer = open("CREATE TABLE gone (id int)");
    explorer.activate(rowOf(explorer, "Tables"));
    // Waits until the tree shows the table. Renaming it afterwards through the other client leaves
    // the tree with a name the server no longer knows.
    rowOf(explorer, "gone");
    PostgresServer::instance().query("ALTER TABLE gone RENAME TO back", m_database);
    generate(explorer, "gone");
    QTRY_VERIFY(m_window.shown("Failed to load DDL"));
    QVERIFY(!m_window.shown("Copy to Clipboard"));
    // With the old name back, the same request can succeed on "Retry".
    PostgresServer::instance().query("ALTER TABLE back RENAME TO gone", m_database);
    QVERIFY(m_window.press("Retry"));
    QTRY_VERIFY(m_window.shown("Copy to Clipboard"));
    m_window.key(Qt::Key_Escape);
    QTRY_VERIFY(!m_window.shown("Copy to Clipboard"));
}

void TestDdlViewer::showsTheBeginningOfALongText()
{
    // Twelve comments of 100,000 characters make 1,200,000, and the statements around them push
    // the text over the limit checked below.
    SchemaExplorerState &explorer = open("DO $$ BEGIN FOR i IN 1..12 LOOP "
                                         "EXECUTE format('CREATE TABLE t%s (id int)', i); EXECUTE "
                                         "format('COMMENT ON TABLE t%s IS %L', i, "
                                         "repeat('x', 100000)); END LOOP; END $$");
    generate(explorer, m_database);
    QTRY_VERIFY(m_window.shown("Open in Editor"));
    // So long a text is not offered to the editor, but the clipboard must get the whole of it and
    // not just the part on show.
    QVERIFY(!m_window.shown("Open in Editor")->isEnabled());
    QVERIFY(m_window.press("Copy to Clipboard"));
    QVERIFY(QGuiApplication::clipboard()->text().size() > 1'200'000);
    m_window.key(Qt::Key_Escape);
    QTRY_VERIFY(!m_window.shown("Copy to Clipboard"));
}

void TestDdlViewer::opensARoutineAtAClick()
{
    SchemaExplorerState &explorer
        = open("CREATE FUNCTION twice(int) RETURNS int LANGUAGE sql AS 'SELECT $1 * 2'");
    explorer.activate(rowOf(explorer, "Routines"));
    const int row = rowOf(explorer, "twice");
    explorer.activate(row);
    explorer.activate(row); // the empty tab takes the first text; a second would need its own
    const auto text = [this] { return editor().currentTab()->document()->text(); };
    QTRY_VERIFY(text().contains("FUNCTION public.twice(integer)"));
    // Gives a second tab time to appear, since the count would be 1 right after the first text in
    // either case.
    QTest::qWait(100);
    QCOMPARE(editor().count(), 1);
}

QTEST_MAIN(TestDdlViewer)
#include "tst_ddl_viewer.moc"
