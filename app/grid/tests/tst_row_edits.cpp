/*
 * Runs edits, deletions, copies and exports of rows against real SQLite files and PostgreSQL and
 * MariaDB servers, and compares what the grid shows with what is stored. Most tests begin with
 * openPeople(), which makes a table of five rows, a to e with the ids 1 to 5, and reads it.
 * editsOf() then waits until the key of the rows is known, since before that cells are locked.
 * names() reads the table past the grid. Tests of the keyboard and mouse open a window over the
 * same workspace. The workspace and the models are shared by the tests, so cleanup() closes the
 * sessions after each one.
 */
#include "grid/result_export.h"
#include "grid/result_models.h"
#include "testing/fixtures/full_disk.h"
#include "testing/fixtures/profile_fixture.h"
#include "testing/fixtures/run_in_tab.h"
#include "testing/fixtures/view_window.h"
#include "testing/fixtures/workspace_fixture.h"
#include "testing/servers/relay.h"

#include <QClipboard>
#include <QProcess>
#include <QSignalSpy>
#include <QTest>
#include <QThreadPool>

// Edits rows of real tables, as the grid does.
class TestRowEdits : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // The workspace outlives a single test, and so would sessions, with their tabs and open
    // transactions.
    void cleanup() { m_workspace.sessions.sessions.closeAll(); }

    void appliesAllRowsOrNone_data()
    {
        QTest::addColumn<bool>("isServer");
        QTest::newRow("SQLite") << false;
        QTest::newRow("PostgreSQL") << true;
    }

    void appliesAllRowsOrNone()
    {
        QFETCH(bool, isServer);
        ConnectionSettings profile
            = isServer ? postgresProfile() : m_workspace.sqliteProfile("people");
        // A server is shared by the tests, so each one gets a database of its own, where
        // openPeople() can create its tables.
        if (isServer)
            profile.database = PostgresServer::instance().createDatabase();
        QueryEditorState &editor = openPeople(profile);
        RowEdits &edits = editsOf(editor);
        // setCell answers with the reason for a refusal, so an empty text means that the value was
        // taken.
        for (int row = 0; row < 5; ++row)
            QCOMPARE(edits.setCell(edits.cellAt(row, 1), QString("new %1").arg(row)), QString());
        QCOMPARE(edits.summary(), "5 rows edited");
        QueryEditorState &other = *m_workspace.editors.editorOf(m_workspace.open(profile));
        // The row goes away behind the back of the grid, which still shows it with an edit on it.
        run(other, "DELETE FROM people WHERE id = 3");

        apply(edits);
        QCOMPARE(edits.errorText(),
                 "Apply changes failed: Row 3 (id = 3) was changed or deleted since it was read. "
                 "Nothing was saved.");
        // One missing row stops the whole lot: all five edits wait on, and the four rows that are
        // still there keep their old names.
        QCOMPARE(edits.count(), 5);
        QCOMPARE(names(other), "a b d e");
        QCOMPARE(editor.currentTab()->result().count(), 5); // nothing ran again

        // Row index 2 has the id 3, the one that is gone. Without its edit the other four go
        // through.
        edits.revertCell(edits.cellAt(2, 1));
        apply(edits);
        QCOMPARE(edits.errorText(), QString());
        QCOMPARE(edits.count(), 0);
        QCOMPARE(names(other), "new 0 new 1 new 3 new 4");
        // The result is read again after the write, and that comes later than the end of apply().
        QTRY_COMPARE(editor.currentTab()->result().count(), 4);
    }

    // The server has not read it yet.
    void keepsATypedNumberOnItsSide()
    {
        ConnectionSettings profile = postgresProfile();
        profile.database = PostgresServer::instance().createDatabase();
        QueryEditorState &editor = openPeople(profile);
        RowEdits &edits = editsOf(editor);
        QCOMPARE(edits.setCell(edits.cellAt(0, 0), "70"), QString());
        const GridValue typed = ResultModels::modelOf(editor.currentTab())->value(0, 0);
        QCOMPARE(typed.text, "70");
        // The edit is held as a text, yet the cell counts as a number because its column holds
        // numbers.
        QVERIFY(typed.isNumber);
    }

    void keepsEditsThroughOtherResults()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        RowEdits &edits = editsOf(editor);
        ResultModel &model = *ResultModels::modelOf(editor.currentTab());
        edits.setCell(edits.cellAt(0, 1), "z");
        edits.setCell(edits.cellAt(1, 1), "y");
        // An edit that comes back to the stored value is dropped, which leaves those of the ids 1,
        // 3 and 4.
        QCOMPARE(edits.setCell(edits.cellAt(1, 1), "b"), QString()); // back to what is stored
        edits.setCell(edits.cellAt(2, 1), "x");
        edits.setCellNull(edits.cellAt(3, 1));
        QCOMPARE(edits.count(), 3);

        model.setSearch("X"); // sees the edited text
        QTRY_COMPARE(model.shownCount(), 1);
        // The rows are now 5, 3, 2, 1. The edits follow their keys and not their places, so z
        // moves from row 0 to row 3, and the edit of id 4 has no row to stand on.
        run(editor, "SELECT id, name FROM people WHERE id <> 4 ORDER BY id DESC");
        QTRY_COMPARE(edits.summary(), "3 rows edited, 1 not in this result");
        QCOMPARE(shown(model, 3), "z");
        // This statement is meant to fail. Then there is no row to show an edit on, but none of
        // them is lost.
        run(editor, "SELECT * FORM people");
        QCOMPARE(edits.summary(), "3 rows edited, 3 not in this result");
        // Edits belong to one table at a time, so the cells of another one stay locked until those
        // of people are settled.
        run(editor, "SELECT * FROM orders");
        QTRY_COMPARE(lockOf(edits, 0, 0), "Apply or revert the edits in people first.");

        // This stores just what the edit of id 3 would write, so that edit has nothing left to do
        // and falls away when the rows are read.
        run(editor, "UPDATE people SET name = 'x' WHERE id = 3");
        run(editor, "SELECT * FROM people");
        QTRY_COMPARE(edits.summary(), "2 rows edited");
        QCOMPARE(shown(model, 0), "z");
        apply(edits);
        // The two spaces stand around the empty text of id 4, which was set to NULL.
        QCOMPARE(names(editor), "z b x  e");
    }

    // The query of another tab has the session.
    void givesUpBeforeItsTurn()
    {
        ConnectionSettings profile = postgresProfile();
        profile.database = PostgresServer::instance().createDatabase();
        QueryEditorState &editor = openPeople(profile);
        RowEdits &edits = editsOf(editor);
        edits.setCell(edits.cellAt(0, 1), "z");
        editor.newTab();
        // The tabs share one session, so this query keeps the edits waiting for their turn. It
        // sleeps far longer than the test waits, so the turn cannot come by itself.
        editor.currentTab()->document()->replaceText("SELECT pg_sleep(600)");
        // Not run(), which would wait for the end of the query.
        editor.runActiveTab();
        edits.apply();
        edits.cancelWriting();
        QTRY_VERIFY(!edits.isWriting());
        // Giving up the write must not stop the query of the other tab, which is cancelled
        // separately.
        QVERIFY(editor.results()->isRunning());
        editor.results()->cancel();
        QTRY_VERIFY(!editor.results()->isRunning());
        // The edit is kept for another try, and the table below has none of it.
        QCOMPARE(edits.count(), 1);
        QCOMPARE(names(editor), "a b c d e");
    }

    // New rows come while the dialog of a cell is open.
    void writesTheCellThatWasOpened()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        RowEdits &edits = editsOf(editor);
        // The cell is taken while id 2 stands in row 1. In the new order the same row stands in
        // row 3, and the value has to go there.
        GridCell opened = edits.cellAt(1, 1);
        run(editor, "SELECT * FROM people ORDER BY id DESC");
        QCOMPARE(edits.setCell(opened, "new"), QString());
        const ResultModel &model = *ResultModels::modelOf(editor.currentTab());
        QTRY_COMPARE(shown(model, 3), "new");
        apply(edits);
        QCOMPARE(names(editor), "a new c d e");

        QTRY_COMPARE(lockOf(edits, 0, 1), QString()); // read again
        // The rows still run from id 5 down, so this is the cell of e.
        opened = edits.cellAt(0, 1);
        run(editor, "SELECT * FROM orders");
        // Not even the table of the cell is on the screen now, but the edit still finds its row by
        // the key.
        QCOMPARE(edits.setCell(opened, "newer"), QString());
        QCOMPARE(edits.summary(), "1 row edited, 1 not in this result");
        apply(edits);
        QCOMPARE(names(editor), "a new c d newer");
    }

    void copiesOnceWhenPressedTwice()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        // Not editsOf(), which would wait for the key: here the copying has to ask for it, and the
        // second press comes while the first is still at work.
        RowEdits &edits = *m_models.editsOf(&editor, editor.currentTab());
        ResultModels::modelOf(editor.currentTab())->setRowSelected(0, true);
        edits.duplicateSelected();
        edits.duplicateSelected();
        QTRY_VERIFY(!edits.isWriting());
        // One new a at the end, under an id of its own. A second copy would stand behind it.
        QCOMPARE(names(editor), "a b c d e a");
    }

    // Another device has changed the profile of the open tab.
    void writesToTheServerOfTheRowsAlone()
    {
        const ConnectionSettings otherProfile = m_workspace.sqliteProfile("other");
        // This database has the same table with the same ids, so a write that went there would
        // find its row and raise no error.
        QueryEditorState &other = openPeople(otherProfile);
        const ConnectionSettings profile = m_workspace.sqliteProfile("people");
        QueryEditorState &editor = openPeople(profile);
        RowEdits &edits = editsOf(editor);
        edits.setCell(edits.cellAt(0, 1), "z");
        auto *session = qobject_cast<DatabaseSession *>(editor.parent());
        // The rows on the screen are from people, but from now on the session leads to the other
        // file.
        session->updateProfile(otherProfile);
        const QString elsewhere = "the connection leads elsewhere since these rows were read.";
        QCOMPARE(lockOf(edits, 1, 1), "Read-only: " + elsewhere);
        apply(edits);
        QCOMPARE(edits.errorText(), "Apply changes failed: " + elsewhere);
        // This reads the other database. The edit is still that of the first one, so it matches no
        // row here, though id 1 is there.
        run(editor, "SELECT * FROM people");
        QCOMPARE(lockOf(edits, 1, 1), "Apply or revert the edits in people first.");
        QCOMPARE(edits.summary(), "1 row edited, 1 not in this result");
        // The other table has to be as it was made, without a z.
        QCOMPARE(names(other), "a b c d e");

        run(editor, "DELETE FROM orders");
        session->updateProfile(profile);
        // A statement without rows leaves nothing to be locked, so no reason is given either.
        QCOMPARE(edits.readOnlyReason(), ""); // there are no rows
    }

    // Whichever tab is shown when the answer comes.
    void tellsOfAFailureWithoutAView()
    {
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        // Without id nothing tells one row from another, so the deletion below is refused.
        run(editor, "SELECT name FROM people");
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        ResultModels::modelOf(editor.currentTab())->setRowSelected(0, true);
        // The window has its own ResultModels in its QML engine. The test uses that one and not
        // m_models, since its messages are the ones the user would see.
        const int type = qmlTypeId("Korvel.Grid", 1, 0, "ResultModels"); // as the page has them
        auto *models = window.view.engine()->singletonInstance<ResultModels *>(type);
        models->editsOf(&editor, editor.currentTab())->deleteSelected();
        // The text is the prefix of a deletion with the reason why the result is read-only behind
        // it.
        QTRY_COMPARE(m_workspace.ui.snackBar.text(),
                     "Delete failed: Read-only: add the key to the query (id).");
    }

    void saysWhyACellIsLocked()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        // The first column can be written back to id, but the second belongs to no column of the
        // table.
        run(editor, "SELECT id, name || '!' FROM people");
        RowEdits &edits = editsOf(editor);
        QCOMPARE(lockOf(edits, 0, 0), QString());
        QCOMPARE(lockOf(edits, 0, 1), "This value is computed.");
        run(editor, "SELECT name FROM people");
        QCOMPARE(lockOf(edits, 0, 0), "Read-only: add the key to the query (id).");
    }

    // The script wrote, so no part of it may run again but the plain SELECT.
    void readsAgainWithoutWriting()
    {
        ConnectionSettings profile = mariaDbProfile();
        profile.database = MariaDbServer::instance().createDatabase();
        QueryEditorState &editor = openPeople(profile);
        // Running the INSERT again would fail on the id 6, so only the last statement can be used
        // to read the rows anew.
        run(editor, "INSERT INTO people VALUES (6, 'f'); SELECT * FROM people");
        RowEdits &edits = editsOf(editor);
        ResultModel &model = *ResultModels::modelOf(editor.currentTab());
        // Rows 1 and 3 are b and d, which leaves four of the six.
        model.setRowSelected(1, true);
        model.setRowSelected(3, true);
        edits.deleteSelected();
        QTRY_COMPARE(editor.currentTab()->result().count(), 4);
        QCOMPARE(names(editor), "a c e f");

        // Nothing may run: the grid shows what was sent, until a rollback.
        editor.setAutoCommit(false);
        // With the call of SLEEP the query is no longer one that runs again by itself, so the
        // value that was sent is laid over the old rows.
        run(editor, "SELECT *, SLEEP(0) FROM people");
        // The query brought a new result, so its key has to be waited for once more.
        edits.setCell(editsOf(editor).cellAt(0, 1), "sent");
        apply(edits);
        QCOMPARE(edits.count(), 0);
        QCOMPARE(shown(model, 0), "sent");
        // The stored row may differ from what was sent, so it takes no further edit until it is
        // read.
        QCOMPARE(lockOf(edits, 0, 1), "Saved. Run the query again to edit this row.");
        QVERIFY(editor.isTransactionOpen() && editor.currentTab()->hasOpenChanges());
        // The rollback takes back what was sent, and the grid has to show the old name though the
        // query did not run.
        editor.rollbackTransaction();
        QTRY_COMPARE(shown(model, 0), "a");
    }

    void tellsWhatBecameOfATransaction_data()
    {
        QTest::addColumn<QStringList>("ending"); // from another tab
        QTest::addColumn<QString>("name");
        QTest::newRow("typed ROLLBACK") << QStringList{"ROLLBACK"} << "a";
        QTest::newRow("typed COMMIT") << QStringList{"COMMIT"} << "new";
        // In PostgreSQL an error fails the transaction, and a COMMIT behind it rolls back, so the
        // old name has to stay.
        QTest::newRow("COMMIT behind an error") << QStringList{"SELECT 1/0", "COMMIT"} << "a";
        // The session ends its own server process, which undoes whatever was not committed.
        QTest::newRow("lost link")
            << QStringList{"SELECT pg_terminate_backend(pg_backend_pid())"} << "a";
        // An empty list sends the test into its own branch, where the link is cut from outside and
        // commitTransaction() finds it dead.
        QTest::newRow("lost link, then the button") << QStringList() << "a";
    }

    void tellsWhatBecameOfATransaction()
    {
        QFETCH(QStringList, ending);
        QFETCH(QString, name);
        ConnectionSettings profile = postgresProfile();
        profile.database = PostgresServer::instance().createDatabase();
        QueryEditorState &editor = openPeople(profile);
        run(editor, "SELECT * FROM people ORDER BY id");
        const ResultModel &model = *ResultModels::modelOf(editor.currentTab());
        RowEdits &edits = editsOf(editor);
        editor.setAutoCommit(false);
        edits.setCell(edits.cellAt(0, 1), "new");
        apply(edits);
        editor.newTab();
        // A second tab writes in the same transaction. It must be told when its work is undone,
        // though the end comes from a third tab.
        QVERIFY(!run(editor, "INSERT INTO orders VALUES (2)").failed());
        const QueryTab &writer = *editor.currentTab();
        editor.newTab();
        for (const QString &sql : std::as_const(ending))
            run(editor, sql);
        if (ending.isEmpty()) {
            // The second argument makes the server wait up to 5000 ms until the process is gone,
            // so that the commit cannot slip in before.
            PostgresServer::instance().query("SELECT pg_terminate_backend(pid, 5000) FROM "
                                             "pg_stat_activity WHERE datname = '"
                                             + profile.database + "'");
            editor.commitTransaction();
            QTRY_VERIFY(!editor.isTransactionOpen() && !editor.results()->isRunning());
        }
        // The name that is expected at the end tells which way the transaction went.
        const bool isUndone = name == "a";
        QCOMPARE(writer.undoneNote(), isUndone ? "Rolled back." : "");
        run(editor, "SELECT 1"); // on a new link, if need be
        // Nothing is read again before its user wants it.
        QCOMPARE(shown(model, 0), "new");
        // The tab only says that its rows may be old. It goes on showing the value that was sent
        // until it is refreshed below.
        QCOMPARE(editor.tab(0)->changeNote(),
                 isUndone ? "The rows may have changed since: the transaction was rolled back."
                          : "");
        editor.selectTab(0);
        editor.refresh();
        QTRY_COMPARE(shown(model, 0), name);
        QCOMPARE(editor.tab(0)->changeNote(), "");
        // Back to the third tab, so that what follows does not replace the rows of the first.
        editor.selectTab(2);
        // Asked over a link of the server's own, so that only what was committed counts.
        QCOMPARE(PostgresServer::instance()
                     .query("SELECT name FROM people WHERE id = 1", profile.database)
                     .trimmed(),
                 name);

        // What was committed stays on the screen when the next transaction goes.
        run(editor, "BEGIN; DELETE FROM orders");
        // This rollback belongs to a later transaction, so it must not take the name that was
        // committed before.
        run(editor, "ROLLBACK");
        QCOMPARE(shown(model, 0), name);
    }

    // All that stands in these rows is their key, so a rollback changes it.
    void findsRowsWithoutAKeyBehindARollback()
    {
        ConnectionSettings profile = postgresProfile();
        profile.database = PostgresServer::instance().createDatabase();
        QueryEditorState &editor = openPeople(profile);
        // With no key in the table, a row is told from others by all of its values.
        run(editor,
            "CREATE TABLE bare (price numeric(6, 2), name text);"
            "INSERT INTO bare VALUES (1, 'a'), (2, 'b'), (3, 'c')");
        editor.setAutoCommit(false);
        const QString all = "SELECT * FROM bare ORDER BY price";
        run(editor, all);
        const ResultModel &model = *ResultModels::modelOf(editor.currentTab());
        RowEdits &edits = editsOf(editor);
        // The price goes from 3 to 5 and then to 6, so the key of this row changes twice within
        // one transaction.
        for (const char *price : {"5", "6"}) {
            edits.setCell(edits.cellAt(2, 0), price);
            apply(edits);
            QTRY_COMPARE(lockOf(edits, 2, 0), QString()); // read again
        }
        // When this is typed, the row is known as price 6 with the name c. The rollback makes it 3
        // again, and the edit has to find it there.
        edits.setCell(edits.cellAt(2, 1), "typed");
        // An edit on a row that the transaction never touched, whose key stays the same.
        edits.setCell(edits.cellAt(0, 1), "too");
        awaited(editor.results()->rollback());
        run(editor, all);
        QTRY_COMPARE(edits.summary(), "2 rows edited");
        QCOMPARE(shown(model, 2), "typed");
        editor.setAutoCommit(true);
        apply(edits);
        QCOMPARE(edits.errorText(), QString());
        // The third row has its old price and the new name, which shows that the edit went back
        // over both changes of the key.
        QCOMPARE(PostgresServer::instance().query(all, profile.database).simplified(),
                 "1.00 too 2.00 b 3.00 typed");
    }

    // There any failed statement fails the whole transaction.
    void keepsAppliedRowsWhenReadingAgainFails()
    {
        ConnectionSettings profile = postgresProfile();
        profile.database = PostgresServer::instance().createDatabase();
        QueryEditorState &editor = openPeople(profile);
        editor.setAutoCommit(false);
        // This works for the ids 1 to 5, but an id of 0 makes the same query fail with a division
        // by zero.
        run(editor, "SELECT * FROM people WHERE 10 / id > 0 ORDER BY id");
        RowEdits &edits = editsOf(editor);
        edits.setCell(edits.cellAt(0, 0), "0");
        apply(edits);
        // The edit itself was written. Only reading the rows behind it failed, and the message
        // says just that.
        QTRY_COMPARE(m_workspace.ui.snackBar.text(),
                     "Reading the rows again failed: division by zero");
        // The failed query came after the edit in the same transaction, and yet the commit has to
        // go through and keep the 0.
        QCOMPARE(awaited(editor.results()->commit()).failure, QString());
        QCOMPARE(PostgresServer::instance()
                     .query("SELECT min(id) FROM people", profile.database)
                     .trimmed(),
                 "0");
    }

    // All tabs share the session, and so the schema that one of them has chosen.
    void readsNoOtherTableAgain()
    {
        ConnectionSettings profile = postgresProfile();
        profile.database = PostgresServer::instance().createDatabase();
        // This table has the same name and an id 1 too, so a query for plain people finds it as
        // soon as the search path leads there.
        PostgresServer::instance().query("CREATE SCHEMA other; CREATE TABLE other.people AS "
                                         "SELECT 1 AS id, 'theirs' AS name",
                                         profile.database);
        QueryEditorState &editor = openPeople(profile);
        RowEdits &edits = editsOf(editor);
        edits.setCell(edits.cellAt(0, 1), "mine");
        editor.newTab();
        // The path is set in another tab but holds for the whole session, and with it for the
        // first tab.
        run(editor, "SET search_path TO other");
        editor.selectTab(0);
        // The edit goes to the table that its row came from. The query would now read the other
        // one, so it is not run again and the tab shows a note instead.
        apply(edits);
        QTRY_COMPARE(editor.currentTab()->changeNote(),
                     "The rows may have changed since: edits were written.");
        // Had the query run again, theirs would stand here.
        QCOMPARE(shown(*ResultModels::modelOf(editor.currentTab()), 0), "mine");
    }

    void leavesTheVariablesOfItsQuery()
    {
        ConnectionSettings profile = mariaDbProfile();
        profile.database = MariaDbServer::instance().createDatabase();
        QueryEditorState &editor = openPeople(profile);
        // The query counts its rows in @n, so each run leaves a trace in the session.
        run(editor, "SET @n = 0; SELECT id, name, @n := @n + 1 FROM people");
        RowEdits &edits = editsOf(editor);
        QCOMPARE(edits.setCell(edits.cellAt(0, 1), "mine"), QString());
        apply(edits);
        QCOMPARE(edits.errorText(), QString());
        // Five rows make 5. Running the SELECT once more behind the write would have counted on to
        // 10.
        QCOMPARE(run(editor, "SELECT @n").table()->cell(0, 0).toText(), "5");
    }

    // The server's own list of statements tells.
    void runsNothingUnasked()
    {
        PostgresServer &server = PostgresServer::instance();
        ConnectionSettings profile = postgresProfile();
        profile.database = server.createDatabase();
        // The ids are given by the server, so that a copied row gets a new one. The tables are
        // made here, past the editor, before statements are logged.
        server.query("CREATE TABLE visit (id int);"
                     "CREATE TABLE people (id serial PRIMARY KEY, name text);"
                     "INSERT INTO people (name) VALUES ('a'), ('b'), ('c'), ('d')",
                     profile.database);
        server.logStatements(profile.database);
        // Asks the server directly, so that the session of the editor has no part in the answer.
        const auto stored = [&] {
            const QString names
                = server.query("SELECT name FROM people ORDER BY id", profile.database);
            return names.trimmed().replace('\n', ' ');
        };
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        // The rows are read again after each write below, but the INSERT in front of them must not
        // run a second time.
        run(editor, "INSERT INTO visit VALUES (1); SELECT * FROM people ORDER BY id");
        RowEdits &edits = editsOf(editor);
        ResultModel &model = *ResultModels::modelOf(editor.currentTab());
        edits.setCell(edits.cellAt(0, 1), "new");
        apply(edits);
        QTRY_COMPARE(lockOf(edits, 0, 1), QString()); // read again
        model.setRowSelected(1, true);
        edits.deleteSelected();
        QTRY_COMPARE(editor.currentTab()->result().count(), 3);
        // b is gone, so row 1 is now c, and its copy comes to the end.
        model.setRowSelected(1, true);
        edits.duplicateSelected();
        QTRY_COMPARE(editor.currentTab()->result().count(), 4);
        QCOMPARE(stored(), "new c d c");

        // A call of a function may do more than read, so this query is not run again unasked.
        run(editor, "SELECT *, txid_current() FROM people ORDER BY id");
        // Only the waiting for the key is wanted here, not the answer.
        lockOf(edits, 0, 0);
        edits.setCell(edits.cellAt(0, 1), "newer");
        apply(edits);
        // Row 1 is the first c. The query does not run again, so afterwards the grid still has
        // four rows, one of them gone from the table.
        model.setRowSelected(1, true);
        edits.deleteSelected();
        QTRY_COMPARE(stored(), "newer d c");
        // The selection is cleared at the end of the deletion. A row that was ticked earlier would
        // lose its mark again.
        QTRY_VERIFY(!edits.isWriting() && model.selectedCount() == 0);
        QSignalSpy noted(&edits, &RowEdits::noted);
        // Counted with the deleted row, row 2 is d. Its copy is not on the screen, which is what
        // the one note says.
        model.setRowSelected(2, true);
        edits.duplicateSelected();
        QTRY_COMPARE(noted.size(), 1);
        QCOMPARE(stored(), "newer d c d");

        const QStringList sent = server.loggedStatements(profile.database);
        // The log of the server has each of the two statements once, from the time when the test
        // itself ran them.
        for (const char *once : {"INTO visit", "txid_current"})
            QVERIFY2(sent.filter(once).size() == 1, qPrintable(sent.join('\n')));
    }

    void tellsANumberFromItsText()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("typeless"));
        // A column without a type in SQLite keeps the number 1 and the text '1' as two different
        // keys, so an edit has to remember the kind of its key as well.
        run(editor,
            "CREATE TABLE loose (k PRIMARY KEY, name); "
            "INSERT INTO loose VALUES (1, 'number'), ('1', 'text'), (2, 'number'), ('2', 'text')");
        const QString all = "SELECT * FROM loose ORDER BY k";
        run(editor, all);
        RowEdits &edits = editsOf(editor);
        edits.setCell(edits.cellAt(0, 1), "new");
        // SQLite sorts numbers before texts: 1, 2, '1', '2'. So row 0 is the number 1, and row 3
        // is the text '2'.
        edits.setCell(edits.cellAt(3, 1), "newer");
        run(editor, all);
        lockOf(edits, 0, 0);
        apply(edits);
        QCOMPARE(edits.errorText(), QString());
        const auto rows = awaited(adapterOf(editor)->queryIn(QString(), all));
        QStringList names;
        for (int row = 0; row < 4; ++row)
            names.append(rows->cell(row, 1).toText());
        // Only the two rows that were meant have changed. Their namesakes of the other kind have
        // not.
        QCOMPARE(names.join(' '), "new number text newer");

        run(editor, all);
        lockOf(edits, 0, 0);
        // If 1 and '1' were taken for one key, changesOf() would skip the second of them, and rows
        // would be left over.
        ResultModels::modelOf(editor.currentTab())->setAllSelected(true);
        edits.deleteSelected();
        QTRY_COMPARE(editor.currentTab()->result().count(), 0);
    }

    // The grid shows what was sent, since the query may not run again by itself.
    void deletesNoRowThatHasTakenItsKey()
    {
        ConnectionSettings profile = postgresProfile();
        profile.database = PostgresServer::instance().createDatabase();
        QueryEditorState &editor = openPeople(profile);
        run(editor, "SELECT *, txid_current() FROM people ORDER BY id");
        RowEdits &edits = editsOf(editor);
        // First e goes from 5 to 6, and only then is 5 free for d. The grid was read before both
        // changes, so its old key of e now belongs to d.
        for (const auto &[row, id] : {std::pair(4, "6"), std::pair(3, "5")}) {
            QCOMPARE(edits.setCell(edits.cellAt(row, 0), id), QString());
            apply(edits);
            QCOMPARE(edits.errorText(), QString());
        }
        ResultModels::modelOf(editor.currentTab())->setRowSelected(4, true); // 6 e
        QSignalSpy failed(&edits, &RowEdits::failed);
        // A deletion by the key that was read, 5, would hit d. It has to be refused, and so does
        // the copy.
        edits.deleteSelected();
        edits.duplicateSelected();
        QTRY_VERIFY(!edits.isWriting());
        QCOMPARE(names(editor), "a b c d e");
        QCOMPARE(failed.size(), 2);
        run(editor, "SELECT * FROM people ORDER BY id");
        // After a new reading the last row is e with its true key 6, and the deletion may go
        // ahead.
        ResultModels::modelOf(editor.currentTab())->setRowSelected(4, true);
        edits.deleteSelected();
        QTRY_COMPARE(names(editor), "a b c d");
    }

    void keepsEditsWhenTheLinkIsCutDuringCommit()
    {
        Relay relay(PostgresServer::instance().port());
        ConnectionSettings profile = postgresProfile();
        profile.database = PostgresServer::instance().createDatabase();
        // The session reaches the server through the relay, which can cut the link at a chosen
        // moment. The checks further down go to the server without it.
        profile.port = relay.port();
        QueryEditorState &editor = openPeople(profile);
        RowEdits &edits = editsOf(editor);
        edits.setCell(edits.cellAt(0, 1), "saved");
        // The COMMIT gets through, but its answer is lost, so the editor cannot know whether the
        // server carried it out.
        relay.breakAfter(Relay::ToServer, "COMMIT", Relay::CutAnswer);
        apply(edits);
        QVERIFY2(edits.errorText().endsWith("The changes may have been saved."),
                 qPrintable(edits.errorText()));
        // The edit is kept, as it might not have been saved.
        QCOMPARE(edits.count(), 1);
        QTRY_COMPARE(PostgresServer::instance()
                         .query("SELECT name FROM people WHERE id = 1", profile.database)
                         .trimmed(),
                     "saved");
        run(editor, "SELECT * FROM people");
        // The new rows already hold the value, so the edit has nothing left to change and goes.
        QTRY_COMPARE(edits.count(), 0);
    }

    void exportsWhatTheServersClientRuns_data()
    {
        QTest::addColumn<bool>("isPostgres");
        QTest::newRow("PostgreSQL") << true;
        QTest::newRow("MariaDB") << false;
    }

    void exportsWhatTheServersClientRuns()
    {
        QFETCH(bool, isPostgres);
        ConnectionSettings profile = isPostgres ? postgresProfile() : mariaDbProfile();
        profile.database = isPostgres ? PostgresServer::instance().createDatabase()
                                      : MariaDbServer::instance().createDatabase();
        // The database's own client makes the tables, runs the exported file and reads the result,
        // so a mistake of the editor cannot hide itself.
        const auto witness = [&](const QString &sql) {
            return isPostgres ? PostgresServer::instance().query(sql, profile.database)
                              : MariaDbServer::instance().query(sql, profile.database);
        };
        const QChar quote = isPostgres ? '"' : '`';
        // One column is named by a reserved word, and another by a text that would end the
        // statement and drop the table if it were not quoted.
        const QString columns = QString("(id INT PRIMARY KEY, %1order%1 VARCHAR(40), "
                                        "%1x) VALUES (1); DROP TABLE t; --%1 DECIMAL(30, 10), "
                                        "b %2)")
                                    .arg(quote)
                                    .arg(isPostgres ? "BYTEA" : "BLOB");
        const QString bytes = isPostgres ? "'\\x00ff27'" : "0x00ff27";
        // MariaDB takes a backslash in a text for an escape, so there it is doubled to store a
        // single one.
        const QString backslash = isPostgres ? "\\" : "\\\\";
        // The second table has the same columns and stays empty: the exported statements are to
        // fill it. The values hold a quote, a comment sign, a backslash, many digits, bytes and
        // NULL.
        witness("CREATE TABLE t " + columns + "; CREATE TABLE exported_table " + columns
                + "; INSERT INTO t VALUES (1, 'it''s; -- " + backslash
                + "', 12345678901234567890.0123456789, " + bytes + "), (2, NULL, NULL, NULL)");
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        run(editor, "SELECT * FROM t");
        ResultExport writer;
        // The properties are set by name, as QML does it.
        writer.setProperty("editor", QVariant::fromValue(&editor));
        writer.setProperty("rows", QVariant::fromValue(ResultModels::modelOf(editor.currentTab())));
        QSignalSpy finished(&writer, &ResultExport::finished);
        const QString path = m_workspace.folder.filePath("t.sql");
        writer.start(path, path, "sql", ",", true);
        QTRY_COMPARE(finished.size(), 1);
        QFile file(path);
        QVERIFY(file.open(QFile::ReadOnly));
        witness(QString::fromUtf8(file.readAll()));
        const QString stored = witness("SELECT * FROM t ORDER BY id");
        // These thirty digits are more than a double can hold. Without this check, two values that
        // were rounded alike would pass as equal.
        QVERIFY(stored.contains("12345678901234567890.0123456789"));
        QCOMPARE(witness("SELECT * FROM exported_table ORDER BY id"), stored);
    }

    void exportsWhatOthersRead_data()
    {
        QTest::addColumn<QString>("format");
        QTest::addColumn<QString>("reader");
        // The first line has the names of the columns, so the reader leaves it out.
        QTest::newRow("CSV") << "csv"
                             << "rows = list(csv.reader(file))[1:]";
        QTest::newRow("JSON") << "json"
                              << "rows = [list(row.values()) for row in json.load(file)]";
    }

    void exportsWhatOthersRead()
    {
        QFETCH(QString, format);
        QFETCH(QString, reader);
        QueryEditorState &editor
            = *m_workspace.editors.editorOf(m_workspace.open(m_workspace.sqliteProfile("people")));
        // The values hold what a format could trip over: separators, quotes, single and double
        // line ends, a backslash, a letter outside ASCII and an empty text. Two columns are both
        // named c.
        run(editor,
            "SELECT 'a,\"b\"' AS a, 'c' || char(13) || 'd' AS b, 'e' || char(13, 10) || 'f\\' AS "
            "c, "
            "'Zoë' AS c UNION ALL SELECT '', ';', char(9), char(39)");
        ResultExport writer;
        writer.setProperty("editor", QVariant::fromValue(&editor));
        writer.setProperty("rows", QVariant::fromValue(ResultModels::modelOf(editor.currentTab())));
        QSignalSpy finished(&writer, &ResultExport::finished);
        const QString path = m_workspace.folder.filePath("read." + format);
        writer.start(path, path, format, ",", true);
        QTRY_COMPARE(finished.size(), 1);
        QProcess python;
        // Python reads the file, so that it is judged by somebody else's reader. The empty newline
        // argument keeps it from changing the line ends within values.
        python.start("python3",
                     {"-c",
                      "import csv, json, sys\n"
                      "file = open(sys.argv[1], newline='', encoding='utf-8')\n"
                          + reader + "\nprint(json.dumps(sorted(rows)))",
                      path});
        QVERIFY(python.waitForFinished());
        // Each row has four values, so neither of the two columns named c has pushed out the
        // other. The reader sorts the rows, which puts the one with the empty text first.
        const QByteArray rows = "[[\"\", \";\", \"\\t\", \"'\"], [\"a,\\\"b\\\"\", \"c\\rd\", "
                                "\"e\\r\\nf\\\\\", \"Zo\\u00eb\"]]";
        QCOMPARE(python.readAllStandardOutput().trimmed(), rows);
    }

    void asksBeforeEditsAreLost()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        RowEdits &edits = editsOf(editor);
        edits.setCell(edits.cellAt(0, 1), "z");
        // Becomes null when the tab is deleted, so it tells whether the tab has outlived each
        // question.
        const QPointer<QueryTab> tab(editor.currentTab());
        editor.closeTab(0);
        QTRY_VERIFY(window.shown("1 edited row of people is not applied."));
        window.choose("Cancel", "Cancel");
        QTRY_VERIFY(!window.shown("Unapplied Edits"));
        QVERIFY(tab);
        // Closing the whole session would lose the edits as well, so it has to ask the same
        // question.
        m_workspace.sessions.closing.closeSession(
            m_workspace.sessions.sessions.sessions().last().id);
        QTRY_VERIFY(window.shown("Unapplied Edits"));
        QVERIFY(tab);
        window.choose("Cancel", "Discard");
        // Only after Discard may the tab go, and it goes somewhat later than the click.
        QTRY_VERIFY(!tab);
    }

    void exportsWholeFilesOrNone()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        RowEdits &edits = editsOf(editor);
        edits.setCell(edits.cellAt(0, 1), "edited");
        ResultExport writer;
        writer.setProperty("editor", QVariant::fromValue(&editor));
        writer.setProperty("rows", QVariant::fromValue(ResultModels::modelOf(editor.currentTab())));
        // The export takes the rows as they are shown, with edits that no server has seen, and
        // says so beforehand.
        QCOMPARE(writer.editsText(), "Includes 1 edited row that is not applied.");
        const QString path = m_workspace.folder.filePath("people.csv");
        const auto content = [&path] {
            QFile file(path);
            return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
        };
        QSignalSpy finished(&writer, &ResultExport::finished);
        writer.start(path, path, "csv", ",", true);
        QTRY_COMPARE(finished.size(), 1);
        QCOMPARE(content(), "id,name\n1,edited\n2,b\n3,c\n4,d\n5,e\n");
        const QString atHome = QDir::home().filePath("people.csv");
        writer.start("~/people.csv", atHome, "csv", ",", true);
        QTRY_COMPARE(finished.size(), 2);
        // Taking the last signal out leaves one behind. Together with the end of the next export
        // that makes the 2 that is waited for below.
        QCOMPARE(finished.takeLast().last(), atHome);
        QVERIFY(QFile::exists(atHome));

        QSignalSpy cancelled(&writer, &ResultExport::cancelled);
        writer.start(path, path, "json", ",", true);
        // The export to the same path has only just begun, so either end is possible and both are
        // allowed for.
        writer.cancel();
        // The file may have been whole already: then nobody says that it was cancelled.
        QTRY_COMPARE(cancelled.size() + finished.size(), 2);
        // A cancelled export leaves the old CSV file in place, and a finished one has put JSON
        // there. Nothing in between may be seen.
        QCOMPARE(content().startsWith("id,name\n"), !cancelled.isEmpty());

        QSignalSpy failed(&writer, &ResultExport::failed);
        // A path that leads through a file as if it were a folder, so the file cannot be created.
        const QString belowFile = path + "/people.csv";
        writer.start(belowFile, belowFile, "csv", ",", true);
        QTRY_COMPARE(failed.size(), 1);
        QVERIFY(failed.first().first().toString().startsWith("Export failed: "));

        // Read before the disk is made full, to compare with what is left after the failure.
        const QByteArray before = content();
        const FullDisk disk(10);
        writer.start(path, path, "sql", ",", true);
        QTRY_COMPARE(failed.size(), 2);
        QCOMPARE(failed.last().first().toString(), "Export failed: File too large");
        // The file that was there stays whole, though the new one broke off.
        QCOMPARE(content(), before);
    }

    void changesCellsByKeyboard()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        QTRY_VERIFY(window.shownType("GridValueCell"));
        // The click opens b. Down and F2 then lead to c and at last to d, where the dialog is only
        // looked at.
        window.click("b");
        for (const char *text : {"first", "second"}) {
            QTRY_VERIFY(window.shown("Edit name"));
            window.type(QString::fromLatin1(text));
            window.key(Qt::Key_Return);
            QTRY_VERIFY(!window.shown("Edit name"));
            window.key(Qt::Key_Down);
            window.key(Qt::Key_F2);
        }
        QTRY_VERIFY(window.shown("Edit name"));
        // The last argument marks the event as a repeat of a key held down. Such a Return must not
        // save or close the dialog.
        QKeyEvent held(QEvent::KeyPress, Qt::Key_Return, {}, "\r", true);
        QCoreApplication::sendEvent(&window.view, &held);
        window.key(Qt::Key_Escape);
        QTRY_VERIFY(!window.shown("Edit name"));
        // Only b and c were changed: the third dialog was left with Escape.
        QVERIFY(window.shown("2 rows edited"));
        QVERIFY(window.press("Apply Changes"));
        QTRY_VERIFY(window.shown("Apply"));
        window.key(Qt::Key_Return);
        QTRY_VERIFY(!window.shown("2 rows edited"));
        QCOMPARE(names(editor), "a first second d e");
        // When the dialog is gone, the keys have to reach the grid again without a click.
        QTRY_VERIFY(window.shownType("ResultGrid")->hasActiveFocus());

        // The rows of another tab begin at their top.
        editor.newTab();
        run(editor, "SELECT * FROM people");
        const ResultModel &model = *ResultModels::modelOf(editor.currentTab());
        QTRY_VERIFY(model.hasRows());
        window.shownType("ResultGrid")->forceActiveFocus();
        window.key(Qt::Key_Space);
        // The current row was further down in the first tab, but here Space ticks the topmost one.
        QCOMPARE(model.selectedRows(), QList<quint32>{0});
        ResultModels::modelOf(editor.currentTab())->setSearch("found nowhere");
        QTRY_VERIFY(window.shown("No matches"));
        // There is no row to go to. The key only has to be borne.
        window.key(Qt::Key_Down);
    }

    void putsWhatIsTypedOnACellIntoIt()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        RowEdits &edits = editsOf(editor);
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        QTRY_VERIFY(window.shownType("GridValueCell"));
        window.shownType("ResultGrid")->forceActiveFocus();
        // Kept to see that no letter meant for a cell has ended up in the query.
        const QString sql = editor.currentTab()->document()->text();
        window.key(Qt::Key_Right);
        // The first letter opens the dialog, and the others follow at once. All three have to
        // arrive in the field.
        window.type("a42");
        QTRY_VERIFY(window.shown("Edit name"));
        window.key(Qt::Key_Return);
        QTRY_VERIFY(window.shown("a42"));
        QCOMPARE(editor.currentTab()->document()->text(), sql);

        // The system offers to join a dead key with its letter only where that is taken.
        QInputMethodQueryEvent query(Qt::ImEnabled);
        QCoreApplication::sendEvent(window.view.activeFocusItem(), &query);
        QVERIFY(query.value(Qt::ImEnabled).toBool());
        // Stands for a letter that the input method has put together. It reaches the grid as an
        // event of its own and not as a key press.
        QInputMethodEvent composed;
        composed.setCommitString("Á");
        QCoreApplication::sendEvent(window.view.activeFocusItem(), &composed);
        window.type("gata");
        QTRY_VERIFY(window.shown("Edit name"));
        window.key(Qt::Key_Return);
        QTRY_VERIFY(window.shown("Ágata"));

        window.key(Qt::Key_F2);
        QTRY_VERIFY(window.shown("Edit name"));
        window.shown("Set to NULL")->forceActiveFocus();
        // Space presses the switch that has the focus, and Return saves the dialog from there.
        window.key(Qt::Key_Space);
        window.key(Qt::Key_Return);
        QTRY_VERIFY(!window.shown("Edit name"));
        // There is one statement for the row, with the last value. The texts typed before it have
        // left no trace.
        QCOMPARE(edits.statements(),
                 "UPDATE \"main\".\"people\" SET \"name\" = NULL WHERE \"id\" = 1;");
    }

    void breaksLinesOnlyWhereItIsSeen()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        editsOf(editor); // so that the dialogs open at once
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        QTRY_VERIFY(window.shown("b"));
        window.click("b");
        QTRY_VERIFY(window.shown("Return saves, Shift+Return breaks the line"));
        window.type("x");
        QTest::keyClick(&window.view, Qt::Key_Return, Qt::ShiftModifier);
        window.type("y");
        window.key(Qt::Key_Return);
        // A line end is shown as a sign in the cell, while the statement below has the true one.
        QTRY_VERIFY(window.shown("x¶y"));
        QCOMPARE(m_models.editsOf(&editor, editor.currentTab())->statements(),
                 "UPDATE \"main\".\"people\" SET \"name\" = 'x\ny' WHERE \"id\" = 2;");

        // The value now has two lines, so its dialog opens with the larger field, where Return
        // breaks the line and Ctrl+Return saves.
        window.key(Qt::Key_Return);
        QTRY_VERIFY(window.shown("Ctrl+Return saves"));
        window.type("1");
        window.key(Qt::Key_Return);
        window.type("2");
        // The text has been changed, so Escape asks before it is thrown away. Cancel leads back to
        // the text as it was typed.
        window.key(Qt::Key_Escape);
        QTRY_VERIFY(window.shown("Discard Changes?"));
        window.choose("Cancel", "Cancel");
        QTRY_VERIFY(!window.shown("Discard Changes?"));
        QVERIFY(window.shown("Edit name"));
        QTest::keyClick(&window.view, Qt::Key_Return, Qt::ControlModifier);
        QTRY_VERIFY(window.shown("1¶2"));

        window.key(Qt::Key_Left);
        window.key(Qt::Key_Return);
        QTRY_VERIFY(window.shown("Edit id"));
        QVERIFY(window.shown("Return saves"));
        window.type("77");
        // A number has no lines, so with Shift too Return saves and closes the dialog.
        QTest::keyClick(&window.view, Qt::Key_Return, Qt::ShiftModifier);
        QTRY_VERIFY(window.shown("77"));
        QTRY_VERIFY(!window.shown("Edit id"));
    }

    void leadsThroughTheResultByKeyboard()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        editsOf(editor);
        ResultModel &model = *ResultModels::modelOf(editor.currentTab());
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        QTRY_VERIFY(window.shownType("GridValueCell"));
        const auto press = [&window](Qt::Key key, Qt::KeyboardModifiers modifiers = {}) {
            QTest::keyClick(&window.view, key, modifiers);
        };
        const QQuickItem &values = *valuesOf(window);
        // Which item of the panel has the focus does not matter here, only that the keyboard has
        // not left it.
        const auto isInResult = [&window] {
            const QQuickItem *panel = window.shownType("QueryResultsPanel");
            return panel->isAncestorOf(window.view.activeFocusItem());
        };

        // A tick gives the rows the keyboard.
        const QQuickItem *mark = window.shownType("AppCheckBox");
        // The first box stands in the head. 30 further down lies that of the first row.
        QTest::mouseClick(&window.view, Qt::LeftButton, {},
                          mark->mapToScene({8, 8 + 30}).toPoint());
        QCOMPARE(model.selectedCount(), 1);
        QVERIFY(values.hasActiveFocus());

        press(Qt::Key_End, Qt::ControlModifier);
        // The point is column and row, both from 0: the last column and the last of five rows.
        QCOMPARE(values.property("at").toPoint(), QPoint(1, 4));
        press(Qt::Key_Home);
        QCOMPARE(values.property("at").toPoint(), QPoint(0, 4));
        press(Qt::Key_A, Qt::ControlModifier);
        QCOMPARE(model.selectedCount(), 5);
        press(Qt::Key_F, Qt::ControlModifier);
        window.type("b");
        // The key is remembered: the focus moves to the rows once the search has found some.
        press(Qt::Key_Down); // before the search has found anything
        QTRY_VERIFY(values.hasActiveFocus());
        QCOMPARE(model.shownCount(), 1);
        // All five rows are still selected though the search shows one. The question has to name
        // the four that nobody sees.
        press(Qt::Key_Delete);
        QTRY_VERIFY(window.shown("Are you sure you want to delete 5 selected row(s)? This will "
                                 "execute DELETE statements on the database.\n\n"
                                 "5 rows of the table people in the database people.db.\n\n"
                                 "The search hides 4 of them."));
        window.choose("Cancel", "Cancel");
        press(Qt::Key_F, Qt::ControlModifier);
        window.type("zz");
        press(Qt::Key_Down); // to no row
        QTRY_COMPARE(model.shownCount(), 0);
        // Without a row to go to, the focus stays in the search field with its text.
        QCOMPARE(window.focused(), "zz");
        // One Escape both empties the search and gives the keyboard back to the rows.
        press(Qt::Key_Escape);
        QTRY_COMPARE(model.shownCount(), 5);
        QVERIFY(values.hasActiveFocus());

        press(Qt::Key_Backtab, Qt::ShiftModifier); // one stop for all heads
        press(Qt::Key_Right);
        // The first Return sorts by name upwards and the second downwards, which puts e, row 4 of
        // the table, on top.
        press(Qt::Key_Return);
        press(Qt::Key_Return);
        QTRY_COMPARE(model.tableRow(0), 4);
        QVERIFY(isInResult());

        run(editor, "SELECT * FROM orders");
        model.setSearch({});
        // The keyboard must not stay with the button: after the run it belongs to the new rows.
        window.press("Re-execute query");
        QTRY_VERIFY(!editor.results()->isRunning());
        QTRY_VERIFY(values.hasActiveFocus());
        // The table is dropped past the editor, so that reading it again fails and an error takes
        // the place of the rows.
        awaited(adapterOf(editor)->queryIn(QString(), "DROP TABLE orders"));
        press(Qt::Key_F5);
        QTRY_VERIFY(window.shown("SQL Error"));
        QTRY_VERIFY(isInResult());
        // What is typed there is meant for the text.
        window.type("SELECT");
        // The text begins with the query's own SELECT, and what was typed stands right before it.
        QVERIFY(editor.currentTab()->document()->text().contains("SELECTSELECT"));
        // So it is behind a click on what stands above the text: a space would press it again.
        window.click("Auto Commit");
        window.type("a b");
        QVERIFY(editor.currentTab()->document()->text().contains("a bSELECT"));
        // The click has turned it off. If the space had pressed it again, it would be back on.
        QVERIFY(!editor.currentTab()->autoCommit());
        editor.executeAgain();
        press(Qt::Key_T, Qt::ControlModifier);
        // The shortcut for a new tab has to work while a query has only just been started.
        QCOMPARE(editor.count(), 2);
    }

    void staysOnItsRow()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        run(editor, "SELECT * FROM people ORDER BY name");
        RowEdits &edits = editsOf(editor);
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        QTRY_VERIFY(window.shownType("GridValueCell"));
        window.shownType("ResultGrid")->forceActiveFocus();
        // Opens the dialog and leaves it again, and tells whether it was that of the given row. It
        // waits for both, since dialogs come and go with a delay.
        const auto opens = [&window](const char *row) {
            window.key(Qt::Key_Return);
            const bool isOpen = QTest::qWaitFor([&] { return window.shown(row) != nullptr; });
            window.key(Qt::Key_Escape);
            return isOpen && QTest::qWaitFor([&] { return !window.shown(row); });
        };

        // A question that was answered with no marks nothing for the next one.
        for (const char *row : {"Row 1 (id = 1)", "Row 3 (id = 3)"}) {
            window.key(Qt::Key_Delete);
            QTRY_VERIFY(window.shown("Delete Rows?"));
            QTRY_VERIFY(window.shown(
                QString(
                    "Are you sure you want to delete 1 selected row(s)? This will execute DELETE "
                    "statements on the database.\n\n%1 of the table people in the database "
                    "people.db.")
                    .arg(row)));
            window.choose("Cancel", "Cancel");
            QTRY_VERIFY(!window.shown("Delete Rows?"));
            // Two steps lead from id 1 to id 3. If Cancel had left a mark on the first row, the
            // next question would speak of another number of rows.
            window.key(Qt::Key_Down);
            window.key(Qt::Key_Down);
        }

        window.key(Qt::Key_Home);
        // The loop ended on the fifth row, so two steps up lead to the third.
        window.key(Qt::Key_Up);
        window.key(Qt::Key_Up);
        QVERIFY(opens("Row 3 (id = 3)"));
        // The query sorts by name, so z sends this row from the third place to the fifth.
        edits.setCell(edits.cellAt(2, 1), "z");
        apply(edits);
        QTRY_COMPARE(shown(*ResultModels::modelOf(editor.currentTab()), 4), "z");
        // The current cell has gone along with its row. The number in the dialog changes, but the
        // id does not.
        QTRY_COMPARE(valuesOf(window)->property("at").toPoint(), QPoint(0, 4));
        QVERIFY(opens("Row 5 (id = 3)"));

        // Where the row is gone, the next key opens none that came in its place.
        run(editor, "DELETE FROM people WHERE id = 3");
        run(editor, "SELECT * FROM people ORDER BY name");
        QTRY_COMPARE(editor.currentTab()->result().count(), 4);
        // The row under the keyboard was deleted, so this key only settles on a row that is there.
        // Return may then open it.
        window.key(Qt::Key_Home);
        QVERIFY(opens("Row 1 (id = 1)"));
        // The current row goes away behind the back of the grid, and id 2 moves up into its place.
        awaited(adapterOf(editor)->queryIn(QString(), "DELETE FROM people WHERE id = 1"));
        editor.refresh();
        QTRY_COMPARE(editor.currentTab()->result().count(), 3);
        QTRY_VERIFY(valuesOf(window)->property("isAway").toBool());
        // This first Return only ends the state of being away. It must not open a row that the
        // user never chose.
        window.key(Qt::Key_Return);
        QVERIFY(!valuesOf(window)->property("isAway").toBool());
        QVERIFY(opens("Row 1 (id = 2)"));
    }

    // The key of new rows is read when somebody comes to them, which takes its time.
    void obeysWhoDoesNotWaitForTheKey()
    {
        ConnectionSettings profile = postgresProfile();
        profile.database = PostgresServer::instance().createDatabase();
        QueryEditorState &other = *m_workspace.editors.editorOf(m_workspace.open(profile));
        // Another session holds this lock, so that the same request below has to wait for as long
        // as the test wants.
        run(other, "SELECT pg_advisory_lock(1)");
        QueryEditorState &editor = openPeople(profile);
        RowEdits &edits = editsOf(editor);
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        QTRY_VERIFY(window.shownType("GridValueCell"));
        QQuickItem *grid = window.shownType("ResultGrid");
        grid->forceActiveFocus();
        // The new rows are to come while the keyboard is elsewhere, so that their key is not read
        // yet.
        window.shownType("SqlTextEditor")->forceActiveFocus();
        run(editor, "SELECT * FROM people");
        const QString sql = editor.currentTab()->document()->text();
        // This query waits for the lock and occupies the session of the grid, so the key cannot be
        // read until the lock is given back.
        auto busy = adapterOf(editor)->queryIn(QString(), "SELECT pg_advisory_lock(1)");
        grid->forceActiveFocus();

        window.type("a"); // only shows where it stands
        window.type("b"); // and is not meant for that row
        window.key(Qt::Key_Down);
        // Down and Right lead to the name of the second row while its key is still on the way.
        // What is typed from here on is meant for it.
        window.key(Qt::Key_Right);
        window.type("x 7");
        QTRY_VERIFY(window.shown("Read-only: the key has not been read yet."));
        // Another letter during the wait, which has to be put behind the first ones.
        window.type("8");
        run(other, "SELECT pg_advisory_unlock(1)");
        awaited(std::move(busy));
        QTRY_VERIFY(window.shown("Edit name"));
        window.key(Qt::Key_Return);
        // Nothing that was typed while waiting is lost or out of order.
        QTRY_VERIFY(window.shown("x 78"));
        QCOMPARE(editor.currentTab()->document()->text(), sql);
        QCOMPARE(valuesOf(window)->property("at").toPoint(), QPoint(1, 1));
        // The a and the b, typed before the keyboard moved on, have changed no row.
        QCOMPARE(edits.count(), 1);
    }

    void keepsEachMarkBesideItsRow()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("many"));
        run(editor,
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 100) "
            "SELECT i FROM n");
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        QTRY_VERIFY(window.shownType("GridValueCell"));
        QQuickItem *const values = valuesOf(window);
        // The boxes for marking rows are a list of their own next to the values, so the two have
        // to be scrolled together.
        const QList<QQuickItem *> beside = values->parentItem()->childItems();
        const QQuickItem *marks = *std::ranges::find_if(
            beside, [](const QQuickItem *item) { return item->inherits("QQuickListView"); });
        QVERIFY(marks != values);
        const double height = values->height();
        // A hundred rows of 30 and 48 more below them, less the part in sight, which is the lowest
        // place to scroll to.
        values->setProperty("contentY", 100 * 30 + 48 - height); // the end
        // A taller window shows more, so the end lies at a smaller contentY. The values move back,
        // and the marks have to follow.
        window.view.resize(800, 900);
        QTRY_VERIFY(values->height() > height);
        QTest::qWait(50);
        QCOMPARE(marks->property("contentY"), values->property("contentY"));
    }

    // Each value is the name of its column, so that a wrong place shows.
    void showsEachValueBeneathItsNameWhateverChanges()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("wide"));
        const auto select = [&editor](int columns, int rows) {
            QStringList values;
            for (int i = 0; i < columns; ++i) {
                // The first ten names are 30 letters long and the others six, as in 313131, so a
                // column's place does not follow from its number alone.
                const QString name = QString::number(i).repeated(i < 10 ? 30 : 3);
                values.append(QString("'%1' AS \"%1\"").arg(name));
            }
            run(editor,
                QString("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n "
                        "WHERE i < %1) SELECT %2 FROM n")
                    .arg(rows)
                    .arg(values.join(',')));
        };
        select(100, 100);
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        QTRY_VERIFY(window.shownType("GridValueCell"));
        QQuickItem *const values = valuesOf(window);
        const auto scrollTo = [values](double x, double y) {
            values->setProperty("contentX", x);
            values->setProperty("contentY", y);
        };

        // The steps build on one another: each starts from the scrolled place and the columns that
        // the one before has left.
        const struct
        {
            const char *name;
            std::function<void()> change;
            int first; // column in sight
        } steps[] = {
            {"far to the right", [&] { scrollTo(5000, 0); }, 31},
            {"a little back", [&] { scrollTo(3100, 0); }, 12},
            {"the end", [&] { scrollTo(11850 - values->width(), 2500); }, 95},
            {"the same again", [&] { editor.executeAgain(); }, 95},
            {"fewer rows", [&] { select(100, 3); }, 95},
            {"a wider window", [&] { window.view.resize(1200, 700); }, 91},
            {"fewer columns", [&] { select(12, 3); }, 0},
            {"few columns", [&] { scrollTo(1000, 0), select(2, 3); }, 0},
        };
        const QQuickItem &heads = *window.shownType("ResultColumnHeads");
        for (const auto &step : steps) {
            step.change();
            QTRY_VERIFY(!editor.results()->isRunning());
            // The cells are laid out somewhat after the result has arrived.
            QTest::qWait(50);
            QVERIFY2(window.shownType("GridValueCell"), step.name);
            const QMap<int, QString> row
                = textsInSight(*window.shownType("GridValueCell")->parentItem(), heads);
            // The heads have to begin at the same places with the same texts, as each value is the
            // name of its column.
            QCOMPARE(textsInSight(heads, heads), row);
            // The leftmost text begins at the left edge or before it, so there is no gap in front.
            QVERIFY2(!row.isEmpty() && row.firstKey() <= 0, step.name);
            // The number at its beginning tells which column is the first in sight.
            QVERIFY2(row.first().startsWith(QString::number(step.first)),
                     qPrintable(step.name + (": " + row.first())));
        }
    }

    void showsTheRangeOfALatePageWhole()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("many"));
        run(editor,
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 80000) "
            "SELECT i FROM n");
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        // With 500 rows to a page, 80,000 rows make 160 pages. This is the last of them, with the
        // longest numbers.
        ResultModels::modelOf(editor.currentTab())->setPage(159);
        QTRY_VERIFY(window.shown("79501-80000"));
        QVERIFY(!window.shown("79501-80000")->property("truncated").toBool());
    }

    void leavesTheKeyboardToTheDialogWhenNothingWasWritten()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("refused"));
        // Each UPDATE of the table is refused from here on, so the write fails without changing a
        // row.
        run(editor,
            "CREATE TRIGGER refusing BEFORE UPDATE ON people "
            "BEGIN SELECT RAISE(ABORT, 'refused'); END");
        run(editor, "SELECT * FROM people");
        RowEdits &edits = editsOf(editor);
        edits.setCell(edits.cellAt(0, 1), "x");
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        QVERIFY(window.press("Apply Changes"));
        QTRY_VERIFY(window.shown("Apply"));
        window.key(Qt::Key_Return);
        QTRY_VERIFY(!edits.errorText().isEmpty());
        window.key(Qt::Key_Escape);
        QTRY_VERIFY(!window.shown("Apply"));
        // The edit was not written, so the button is still there, and it gets the keyboard back
        // when the dialog closes.
        QTRY_COMPARE(window.focused(), "Apply Changes");
    }

    void copiesWhatWasChosenLast()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        run(editor,
            "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n "
            "WHERE i < 300000) SELECT * FROM n");
        ResultModel &model = *ResultModels::modelOf(editor.currentTab());
        model.setAllSelected(true);
        model.copySelectedRows(); // takes longer than the next one
        // The small copy is done first, while the large one is still being put together.
        model.copyValue(m_models.editsOf(&editor, editor.currentTab())->cellAt(4, 0));
        QThreadPool::globalInstance()->waitForDone();
        // The result of the worker comes back as an event. Without this the late text could not do
        // its damage before the check.
        QCoreApplication::processEvents();
        // The fifth row holds 5. The 300,000 rows that were finished later must not replace it.
        QCOMPARE(QGuiApplication::clipboard()->text(), "5");
    }

    // Something else lies beneath the mouse at the second click.
    void hearsTheFirstClickOfADoubleOne()
    {
        QueryEditorState &editor = openPeople(m_workspace.sqliteProfile("people"));
        run(editor, "UPDATE people SET name = 'two words' WHERE id = 2");
        run(editor, "SELECT name, id FROM people");
        editsOf(editor); // so that the dialog opens at once
        ViewWindow window(m_workspace.ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        window.click("Switch to Results Standalone");
        // The cell has to have moved up first, so that the second click meets what the first one
        // has opened above it.
        const auto isBeneathTheField = [&] {
            return window.shown("two words") && window.shown("two words")->mapToScene({}).y() < 300;
        };
        QTRY_VERIFY(isBeneathTheField());
        window.doubleClick("two words");
        // The first click opens the dialog. The second falls on the dialog and must neither close
        // it nor open another.
        QTRY_VERIFY(window.shown("Edit name"));
        window.type("new");
        QTest::keyClick(&window.view, Qt::Key_Return, Qt::ControlModifier);
        QTRY_VERIFY(window.shown("new"));

        window.click("new", Qt::RightButton);
        QTRY_VERIFY(window.shown("Copy"));
        // The menu closes at the first click, so the second one would go to the cell beneath it.
        window.doubleClick("Copy"); // above the cells of the next rows
        QTRY_VERIFY(!window.shown("Copy"));
    }

private:
    QueryEditorState &openPeople(const ConnectionSettings &profile)
    {
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        // The ids run from 1 to 5 in the order of the rows, so at first the row at index 2 has the
        // id 3.
        run(editor,
            "CREATE TABLE people (id INTEGER PRIMARY KEY, name VARCHAR(20));\n"
            "CREATE TABLE orders (id INTEGER PRIMARY KEY);\n"
            "INSERT INTO orders VALUES (1);\n"
            "INSERT INTO people VALUES (1, 'a'), (2, 'b'), (3, 'c'), (4, 'd'), (5, 'e')");
        run(editor, "SELECT * FROM people");
        return editor;
    }

    // Ready to take edits.
    RowEdits &editsOf(QueryEditorState &editor)
    {
        RowEdits &edits = *m_models.editsOf(&editor, editor.currentTab());
        lockOf(edits, 0, 0);
        return edits;
    }

    // Opens the cell, waits until the key of its row is known, and gives the reason why the cell
    // is locked, or an empty text. Tests also call it just for the waiting.
    static QString lockOf(RowEdits &edits, int row, int column)
    {
        // Listens before the cell is opened, because the signal may come within the call.
        QSignalSpy ready(&edits, &RowEdits::cellReady);
        edits.openCell(row, column);
        if (ready.isEmpty())
            ready.wait();
        const QString unknown = "Read-only: the key has not been read yet.";
        const auto isKnown = [&] { return edits.lockReason(edits.cellAt(row, column)) != unknown; };
        // On a failure QTRY_VERIFY returns without a value, which only a function returning void
        // allows. Hence the lambda around it.
        [&] { QTRY_VERIFY(isKnown()); }();
        return edits.lockReason(edits.cellAt(row, column));
    }

    static void apply(RowEdits &edits)
    {
        edits.apply();
        // This is the end of the write alone. The rows may be read again later, which tests wait
        // for on their own.
        QTRY_VERIFY(!edits.isWriting());
    }

    // By the places where they begin, from the left edge of the heads.
    static QMap<int, QString> textsInSight(const QQuickItem &line, const QQuickItem &heads)
    {
        QMap<int, QString> texts;
        for (const QQuickItem *item : line.childItems()) {
            const double start = item->mapToItem(&heads, QPointF()).x();
            // Items that are hidden or wholly beyond an edge do not count. One that is partly cut
            // off at the left does, with a negative place.
            if (!item->isVisible() || start + item->width() <= 0 || start >= heads.width())
                continue;
            const QVariant own = item->property("text");
            // Heads and values are built differently: either the item has the text itself, or its
            // first child has it.
            texts[int(start)]
                = (own.isValid() ? own : item->childItems().first()->property("text")).toString();
        }
        return texts;
    }

    static QQuickItem *valuesOf(const ViewWindow &window)
    {
        // From the cell up to its line, then to the content of the view, and then to the view
        // itself, which has the scroll position.
        return window.shownType("GridValueCell")->parentItem()->parentItem()->parentItem();
    }

    // Column 1 is the name in the table people.
    static QString shown(const ResultModel &model, int row) { return model.value(row, 1).text; }

    static DatabaseAdapter *adapterOf(QueryEditorState &editor)
    {
        // The session is the parent of its editor.
        return qobject_cast<DatabaseSession *>(editor.parent())->adapter();
    }

    // Reads the table past the grid but in the same session, so changes that are not committed yet
    // are seen as well. A NULL leaves an empty place between two spaces.
    static QString names(QueryEditorState &editor)
    {
        const auto table
            = awaited(adapterOf(editor)->queryIn(QString(), "SELECT name FROM people ORDER BY id"));
        QStringList names;
        for (qint64 row = 0; row < table->rowCount(); ++row)
            names.append(table->cell(row, 0).toText());
        return names.join(' ');
    }

    // Stands before m_models, which is given its snack bar: members are made in this order and
    // destroyed in the reverse one.
    WorkspaceFixture m_workspace;
    ResultModels m_models{m_workspace.ui.snackBar};
};

// The windows, the keyboard and the clipboard need a whole GUI application.
QTEST_MAIN(TestRowEdits)
#include "tst_row_edits.moc"
