/*
 * Makes history entries by running statements in an editor or by adding them directly, then checks
 * what is left: in the list model, in the table query_history, in a second store on the same
 * folder, and in the panel as keys drive it. The tests share one workspace, so the table is
 * emptied before each. What the panel or a long search shows later is waited for with the QTRY
 * macros.
 */
#include "editor/history_model.h"
#include "testing/fixtures/editor_fixture.h"
#include "testing/fixtures/profile_fixture.h"
#include "testing/fixtures/run_in_tab.h"
#include "testing/fixtures/view_window.h"

#include <QClipboard>

// What runs leave in the history: in the store on disk, and in the panel that shows it.
class TestHistory : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Qt Test calls this before each test function and each data row, so that exact counts start
    // from nothing.
    void init() { m_store.run("DELETE FROM query_history"); }

    // Saved queries come first, then the newest 50 of the others, both newest first. 60 saved and
    // 60 plain runs make 110 rows: saved 59 to saved 0 at 0 to 59, run 59 to run 10 at 60 to 109.
    void listsSavedQueriesAndTheNewestRuns()
    {
        QueryEditorState &editor = open(m_workspace.sqliteProfile("many"));
        for (int i = 0; i < 60; ++i) {
            run(editor, QString("SELECT 'saved %1'").arg(i));
            // The i entries saved before fill the places 0 to i - 1, so the run just made stands
            // at i.
            m_history.setBookmarked(m_history.entries().at(i).id, true);
        }
        for (int i = 0; i < 60; ++i)
            run(editor, QString("SELECT 'run %1'").arg(i));

        HistoryModel list;
        list.setHistory(&m_history);
        QCOMPARE(list.rowCount(), 110);
        QCOMPARE(list.query(0), "SELECT 'saved 59'");
        QCOMPARE(list.query(60), "SELECT 'run 59'");
        QCOMPARE(list.query(109), "SELECT 'run 10'");
        list.setSearch("SAVED 0");
        QCOMPARE(list.rowCount(), 1);
        // Run 9 is the 51st newest plain run, and a search does not bring it back into the list.
        list.setSearch("run 9'");
        QCOMPARE(list.rowCount(), 0);
        list.setSearch({});
        QCOMPARE(list.query(109), "SELECT 'run 10'");

        m_history.clearUnbookmarkedHistory();
        QCOMPARE(list.rowCount(), 60);
        LocalStore onDisk(m_workspace.folder.path());
        QCOMPARE(QueryHistoryDao(onDisk).loadRecent().last().query, "SELECT 'saved 0'");
    }

    void searchesLongTextsBesideTheShortOnes()
    {
        open(m_workspace.sqliteProfile("long"));
        const QString script = QString(1'000'000, u' ');
        for (const QString &sql : {script + "SELECT 'one'", QString("SELECT 'one'"),
                                   script + "SELECT 'two'", QString("SELECT 'two'")})
            m_history.addEntry({.connectionName = "long", .query = sql});
        HistoryModel list;
        list.setHistory(&m_history);
        QCOMPARE(list.rowCount(), 4);
        list.setSearch("ONE");
        list.setSearch("TWO"); // while the first search is under way
        // The short text must be found at once. It is also the newer entry, so the long one joins
        // it later at row 1, below it.
        QCOMPARE(list.rowCount(), 1);
        QCOMPARE(list.query(0), "SELECT 'two'");
        QTRY_COMPARE(list.rowCount(), 2);
        QVERIFY(list.query(1).endsWith("SELECT 'two'"));
        list.deleteEntry(0);
        QCOMPARE(list.rowCount(), 1);
        // Replaced right away: a late answer to this search must not empty the list, which has
        // three of its four entries left.
        list.setSearch("neither");
        list.setSearch({});
        QCOMPARE(list.rowCount(), 3);
    }

    // A space in a row's name marks a script that must fail; the name of one that succeeds must
    // have none.
    void recordsNoPassword_data()
    {
        QTest::addColumn<ConnectionSettings>("profile");
        QTest::addColumn<QString>("sql");
        const ConnectionSettings postgres = postgresProfile();
        const ConnectionSettings mariaDb = mariaDbProfile();
        QTest::newRow("role") << postgres << "CREATE ROLE app; ALTER ROLE app PASSWORD 's3cret'";
        QTest::newRow("never sent")
            << postgres << "SELECT * FORM item; ALTER ROLE app PASSWORD 's3cret'";
        QTest::newRow("user") << mariaDb << "CREATE USER app IDENTIFIED BY 's3cret'";
        QTest::newRow("SET") << mariaDb
                             << (MariaDbServer::isMySql()
                                     ? "SET PASSWORD FOR app = 's3cret'"
                                     : "SET PASSWORD FOR app = PASSWORD('s3cret')");
        // The stray word makes a syntax error, and the server's message may repeat parts of the
        // statement. Hence the test looks at error_message too.
        QTest::newRow("quoted by the server")
            << mariaDb << "ALTER USER app IDENTIFIED BY 's3cret' oops";
    }

    void recordsNoPassword()
    {
        QFETCH(ConnectionSettings, profile);
        QFETCH(QString, sql);
        QueryEditorState &editor = open(profile);
        const bool fails = QString(QTest::currentDataTag()).contains(' ');
        QCOMPARE(run(editor, sql).failed(), fails);
        // A harmless run shows that recording works. As the sole row, without an error text, it
        // proves that the script before left nothing.
        run(editor, "SELECT 1");
        QCOMPARE(m_history.count(), 1);
        SqliteStatement rows = m_store.prepare("SELECT query, error_message FROM query_history");
        QVERIFY(rows.next());
        QCOMPARE(rows.text(0), "SELECT 1");
        QVERIFY(rows.isNull(1));
        QVERIFY(!rows.next());
    }

    void countsChangedRows()
    {
        QueryEditorState &editor = open(m_workspace.sqliteProfile("counts"));
        run(editor, "CREATE TABLE item (id int); INSERT INTO item VALUES (1), (2), (3)");
        run(editor, "DELETE FROM item WHERE id > 1");
        QCOMPARE(m_history.entries().first().rowCount, 2);
    }

    void searchesInAScrolledPanel()
    {
        QueryEditorState &editor = open(m_workspace.sqliteProfile("scrolled"));
        // Odd numbers select from a, even ones from b: 20 of each. The searched words stand on the
        // second line of the text.
        for (int i = 0; i < 40; ++i)
            m_history.addEntry(
                {.connectionName = "scrolled",
                 .query = QString("SELECT %1\nFROM %2").arg(i).arg(i % 2 ? "a" : "b")});
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("QtQuick", "Item");
        editor.showHistory();
        QTRY_VERIFY(window.shownType("AppListView"));
        const QQuickItem *list = window.shownType("AppListView");
        QTRY_VERIFY(window.view.activeFocusItem()->property("cursorPosition").isValid());
        window.key(Qt::Key_Down);
        // The list must have left its top first, else the last check would hold without the search
        // moving anything.
        window.key(Qt::Key_End);
        QTRY_VERIFY(!list->property("atYBeginning").toBool());
        window.shownType("AppTextField")->forceActiveFocus();
        window.type("from a");
        QTRY_COMPARE(list->property("count").toInt(), 20);
        QTRY_VERIFY(list->property("atYBeginning").toBool());
    }

    void panelByKeyboard()
    {
        QueryEditorState &editor = open(m_workspace.sqliteProfile("keys"));
        for (const char *sql : {"SELECT 2", "SELECT 3", "SELECT 1"})
            run(editor, sql);
        QCOMPARE(m_history.count(), 3);
        // Duration and time differ from run to run; fixed values make the row's caption
        // predictable.
        m_store.run("UPDATE query_history SET duration_ms = 5, executed_at = 'a spring day'"
                    " WHERE query = 'SELECT 1'");
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("QtQuick", "Item");
        editor.showHistory();
        QTRY_VERIFY(window.shown("5ms · 1 row · a spring day"));

        window.type("select");
        window.key(Qt::Key_Down); // into the list
        window.key(Qt::Key_Down);
        QTest::keyClick(&window.view, Qt::Key_D, Qt::ControlModifier);
        QCOMPARE(m_history.savedQueryCount(), 1);
        // Goes back up to SELECT 1, which Delete removes. The copy that follows yields SELECT 3,
        // so the focus has passed to a row that is left.
        window.key(Qt::Key_Up);
        window.key(Qt::Key_Delete);
        QCOMPARE(m_history.count(), 2);
        QTRY_VERIFY(!window.shown("SELECT 1"));
        QTest::keyClick(&window.view, Qt::Key_C, Qt::ControlModifier);
        QCOMPARE(QGuiApplication::clipboard()->text(), "SELECT 3");

        window.click("SELECT 2");
        for (int button = 0; button < 4; ++button)
            window.key(Qt::Key_Tab);
        // Reads the focus anew at each call. A button has a toolTip and a row has none, which
        // tells them apart below.
        const auto focused
            = [&window] { return window.view.activeFocusItem()->property("toolTip"); };
        QCOMPARE(focused(), "Delete");
        window.key(Qt::Key_Return);
        QCOMPARE(m_history.count(), 1);
        QTRY_VERIFY(!focused().isValid()); // the row that follows has the focus
        window.key(Qt::Key_Return);
        QTRY_VERIFY(!window.shown("Query History"));
        QCOMPARE(editor.currentTab()->document()->text(), "SELECT 3");
    }

private:
    QueryEditorState &open(const ConnectionSettings &profile)
    {
        return *m_workspace.editors.editorOf(m_workspace.open(profile));
    }

    // Must stay first: members are initialized in the order of their declaration, and the three
    // references below are bound to parts of this one.
    EditorFixture m_workspace;
    UiHolders &m_ui = m_workspace.ui;
    QueryHistoryNotifier &m_history = m_workspace.sessions.history;
    SqliteDatabase &m_store = m_workspace.store.store.database();
};

QTEST_MAIN(TestHistory)
#include "tst_history.moc"
