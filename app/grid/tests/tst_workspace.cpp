/*
 * Each test opens a session through the workspace fixture, takes the session's editor, runs SQL in
 * its tabs and compares results, transaction state and snack bar messages with what a separate
 * connection reads. The tabs of an editor share one session, so many tests start work in one tab
 * and look at its effect on another. Runs are asynchronous: run() hands back a finished result,
 * while runActiveTab() and its like return at once and need a QTRY check. Tests of keys, focus and
 * buttons also load the workspace screen into a ViewWindow. The fixture lives as long as the test
 * object, so cleanup() closes the sessions between tests.
 */
#include "testing/fixtures/profile_fixture.h"
#include "testing/fixtures/run_in_tab.h"
#include "testing/fixtures/view_window.h"
#include "testing/fixtures/workspace_fixture.h"
#include "testing/servers/relay.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QProcess>
#include <QSignalSpy>
#include <QTest>

// Runs SQL in editor tabs against real servers; a second client tells what is really stored.
class TestWorkspace : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Qt Test calls this after each test function and each data row. Sessions left open would
    // spoil tests that count them, such as closesASessionByKeyboard(), which expects exactly one
    // to remain.
    void cleanup() { m_workspace.sessions.sessions.closeAll(); }

    void runsAndEndsTransactions_data()
    {
        // The statement must still be running when the test cancels it. The row's name doubles as
        // the engine's name for makeProfile(), so it has to be spelled as that function compares
        // it.
        QTest::addColumn<QString>("slow");
        QTest::newRow("PostgreSQL") << "SELECT pg_sleep(60)";
        // The sleep is evaluated for each row of account, so this one works only after the test
        // has created the table and put a row into it.
        QTest::newRow("MariaDB") << "SELECT 1 FROM account WHERE sleep(60) = 0";
        // SQLite gets a recursion without an end condition in place of a sleep. max() has to see
        // all rows first, so nothing comes back until the statement is interrupted.
        QTest::newRow("SQLite")
            << "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) "
               "SELECT max(i) FROM n";
    }

    void runsAndEndsTransactions()
    {
        QFETCH(QString, slow);
        const QString engine = QString::fromLatin1(QTest::currentDataTag());
        ConnectionSettings profile = makeProfile(engine);
        DatabaseSession *session = m_workspace.open(profile);
        QCOMPARE(session->errorText(), QString());
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);

        QVERIFY(!run(editor,
                     "CREATE TABLE account (id int PRIMARY KEY, balance int);\n"
                     "INSERT INTO account VALUES (1, 500)")
                     .failed());
        QCOMPARE(run(editor, "SELECT balance FROM account").count(), 1);
        // A text that holds nothing but a comment is no mistake: it gives an empty result without
        // an error.
        const QueryResultState nothing = run(editor, "-- SELECT 1;");
        QVERIFY(!nothing.failed() && nothing.hasRows());
        QCOMPARE(nothing.count(), 0);
        const QueryResultState mistake = run(editor, "SELECT 1;\nSELECT * FORM account");
        QVERIFY(mistake.failed());
        QVERIFY2(mistake.errorText().contains("Line 2"), qPrintable(mistake.errorText()));

        editor.setAutoCommit(false);
        // With auto-commit off the update opens a transaction. The second client goes on reading
        // 500 until the commit, and 400 after it.
        run(editor, "UPDATE account SET balance = balance - 100");
        QVERIFY(editor.isTransactionOpen() && editor.currentTab()->hasOpenChanges());
        QCOMPARE(stored(engine, profile), "500");
        editor.commitTransaction();
        // Both conditions are awaited, because the next run must find neither an open transaction
        // nor a commit still on its way.
        QTRY_VERIFY(!editor.isTransactionOpen() && !editor.results()->isRunning());
        QCOMPARE(stored(engine, profile), "400");
        QVERIFY(!editor.currentTab()->hasOpenChanges());

        // This would take 400 down to 300. After the rollback 400 must be stored, and a second run
        // of the update would show as 300.
        run(editor, "UPDATE account SET balance = balance - 100");
        editor.rollbackTransaction();
        QTRY_VERIFY(!editor.isTransactionOpen() && !editor.results()->isRunning());
        QTest::qWait(50); // nothing may run again behind the rollback
        QCOMPARE(stored(engine, profile), "400");

        // run() waits for the end, so it cannot be used for a statement that is to be cancelled
        // halfway.
        editor.currentTab()->document()->replaceText(slow);
        editor.runActiveTab();
        // Gives the statement time to reach the server, so that the cancel hits a running
        // statement and not one that still waits.
        QTest::qWait(100);
        editor.results()->cancel();
        QTRY_VERIFY(!editor.results()->isRunning());
        QVERIFY(editor.currentTab()->result().failed());
        // A function may write, so its SELECT had opened a transaction, which PostgreSQL now
        // refuses.
        if (editor.isTransactionOpen())
            awaited(editor.results()->rollback());
        QCOMPARE(run(editor, "SELECT balance FROM account").count(), 1);
    }

    void tabsAndHistoryOutlastTheSession()
    {
        const ConnectionSettings profile = m_workspace.sqliteProfile("notes");
        DatabaseSession *session = m_workspace.open(profile);
        QueryEditorState *editor = m_workspace.editors.editorOf(session);
        // The no-break space must come back as itself. If saving or loading turned it into a plain
        // blank, the user's SQL would have changed.
        run(*editor, "SELECT 'a\u00a0b'");
        editor->newTab();
        editor->currentTab()->document()->replaceText("-- typed last");
        // The profile is copied out before reopened() removes the session from the list. It
        // carries the id by which the session is found and opened again.
        const QJsonObject stored = m_workspace.sessions.sessions.sessions().last().profile;
        editor = reopened(stored);
        QCOMPARE(editor->count(), 2);
        QCOMPARE(editor->tab(0)->document()->text(), "SELECT 'a\u00a0b'");
        QCOMPARE(editor->tab(1)->document()->text(), "-- typed last");
        m_workspace.sessions.history.loadAll();
        QCOMPARE(m_workspace.sessions.history.entries().first().connectionName, "notes");
    }

    void showsNoOtherTabWhileTabsComeAndGo()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("tabs"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        // A new editor starts with one blank tab, and the first text takes its place. That is why
        // four texts make four tabs and not five.
        for (const char *text : {"b", "c", "d", "e"})
            editor.addTab(QString::fromLatin1(text), {});
        QCOMPARE(editor.count(), 4);
        editor.selectTab(1);
        QString shown;
        // Notes the current tab's text at the very moment the model reports a change. A current
        // index that is adjusted too late would show up here as a wrong letter, even if it were
        // right again afterwards.
        const auto look = [&] { shown += editor.currentTab()->document()->text(); };
        for (const auto signal :
             {&QAbstractItemModel::rowsRemoved, &QAbstractItemModel::rowsInserted})
            connect(&editor, signal, &editor, look);
        connect(&editor, &QAbstractItemModel::rowsMoved, &editor, look);
        // The tabs are b, c, d, e, and c is current. The two moves make them c, d, e, b and then
        // d, e, c, b; closing the first leaves e, c, b. The new tab is reported before it becomes
        // current, so each of the four signals still sees c.
        editor.moveTab(0, 3);
        editor.moveTab(0, 2);
        editor.closeTab(0);
        editor.newTab();
        editor.selectTab(1);
        QCOMPARE(std::exchange(shown, {}), "cccc");
        // The tabs are now e, c, b and a blank one. Closing c shows b, closing the blank one
        // leaves b, and closing b shows e, which makes "bbe".
        editor.closeTab(1); // the right neighbour follows, behind the last one the left
        editor.closeTab(2);
        editor.closeTab(1);
        QCOMPARE(shown, "bbe");
    }

    void bringsClosedTabsBack()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("closed"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        for (const char *text : {"a", "b", "c"})
            editor.addTab(QString::fromLatin1(text), {});
        const auto texts = [&editor] {
            QStringList all;
            for (int i = 0; i < editor.count(); ++i)
                all.append(editor.tab(i)->document()->text());
            return all.join(' ');
        };
        // The tab in the middle is closed on purpose: taking it back must restore its place
        // between the others, not append it, and make it current again.
        editor.closeTab(1);
        QCOMPARE(texts(), "a c");
        QVERIFY(m_ui.snackBar.text().startsWith("Closed \""));
        m_ui.snackBar.act();
        QCOMPARE(texts(), "a b c");
        QCOMPARE(editor.currentIndex(), 1);
        editor.closeAllTabs();
        QCOMPARE(texts(), "");
        QCOMPARE(m_ui.snackBar.text(), "Closed 3 tabs");
        // All three come back at once and in order. A blank tab left standing beside them would
        // add a space to the joined text and fail the comparison.
        m_ui.snackBar.act();
        QCOMPARE(texts(), "a b c");
    }

    void bringsClosedTabsBackAfterTheirSession()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("left"));
        QueryEditorState *editor = m_workspace.editors.editorOf(session);
        for (const char *text : {"a", "b"})
            editor->addTab(QString::fromLatin1(text), {});
        // The snack bar's action now holds the tab b, while the editor that it was closed in is
        // about to be deleted.
        editor->closeTab(1);
        const QJsonObject stored = m_workspace.sessions.sessions.sessions().last().profile;
        // reopened() deletes the old editor, so the pointer has to be replaced with the one it
        // returns.
        editor = reopened(stored);
        QCOMPARE(editor->count(), 1);
        // The action must work although its editor is gone. The tab is looked for only after the
        // session has been opened once more; the edit in between makes the open editor save, which
        // must not overwrite what was brought back.
        m_ui.snackBar.act();
        editor->currentTab()->document()->replaceText("c"); // takes nothing out of the store
        editor = reopened(stored);
        QCOMPARE(editor->count(), 2);
        QCOMPARE(editor->tab(0)->document()->text(), "c");
        QCOMPARE(editor->tab(1)->document()->text(), "b");
    }

    void keepsSavedTabsThatCannotBeRead()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("kept"));
        m_workspace.editors.editorOf(session)->currentTab()->document()->replaceText("-- old");
        const QJsonObject stored = m_workspace.sessions.sessions.sessions().last().profile;
        SqliteDatabase &store = m_workspace.store.store.database();
        // The session goes while the table still has its name, so "-- old" can be saved. Hiding
        // the table first would leave nothing for the later checks to find.
        m_workspace.sessions.sessions.removeSessionAt(m_workspace.sessions.sessions.count() - 1);
        // Objects marked with deleteLater() are deleted now. Otherwise the old editor would live
        // on into the next step and could still write to the store.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        // Renaming the table makes reads and saves fail while its rows stay whole, so that they
        // are there again once the name is back.
        store.run("ALTER TABLE query_tabs_table RENAME TO hidden");
        QueryEditorState *editor = reopened(stored);
        QVERIFY(m_ui.snackBar.text().startsWith("Your saved tabs could not be read."));
        editor->currentTab()->document()->replaceText("-- new");
        QTest::qWait(600); // a save that must fail
        QCOMPARE(editor->count(), 1);

        store.run("ALTER TABLE hidden RENAME TO query_tabs_table");
        // The first edit after the table's return has to bring in the saved tab and keep the typed
        // one. The count goes from 1 to 2, and the user stays in the tab being typed in.
        editor->currentTab()->document()->replaceText("-- newer");
        QTRY_COMPARE(editor->count(), 2);
        QCOMPARE(editor->currentTab()->document()->text(), "-- newer");
        // Opened once more, the older text comes first and the newer second, which proves that
        // both are in the store and not just in the open editor.
        editor = reopened(stored);
        QCOMPARE(editor->tab(0)->document()->text(), "-- old");
        QCOMPARE(editor->tab(1)->document()->text(), "-- newer");
    }

    void asksBeforeTextIsLostThatCannotBeSaved()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("full"));
        QueryEditorState *editor = m_workspace.editors.editorOf(session);
        ViewWindow window(m_ui);
        // The workspace's objects are handed to the QML engine before show() loads the screen,
        // which needs them as soon as it is created.
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        // Goes through the closing holder, as the question about text that cannot be saved is
        // asked there. The id is looked up on each call, since the lambda runs twice.
        const auto close = [this] {
            SessionHolders &holders = m_workspace.sessions;
            holders.closing.closeSession(holders.sessions.sessions().first().id);
        };
        SqliteDatabase &store = m_workspace.store.store.database();
        // With its table hidden, the store cannot take the text that is typed next, so closing has
        // something to ask about.
        store.run("ALTER TABLE query_tabs_table RENAME TO hidden");
        editor->currentTab()->document()->replaceText("-- typed");
        close();
        // Cancel must leave both the session and its text alone. Once the table is back, the
        // second close can save and goes through without a question.
        window.choose("Cancel", "Cancel");
        QCOMPARE(editor->currentTab()->document()->text(), "-- typed");
        store.run("ALTER TABLE hidden RENAME TO query_tabs_table");
        close();
        QTRY_COMPARE(m_workspace.sessions.sessions.count(), 0);
    }

    void allTabsShareOneTransaction()
    {
        const ConnectionSettings profile = makeProfile("PostgreSQL");
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        run(editor,
            "CREATE TABLE account (id int PRIMARY KEY, balance int);\n"
            "INSERT INTO account VALUES (1, 500)");
        editor.setAutoCommit(false);
        run(editor, "UPDATE account SET balance = 400");
        editor.newTab();
        // A new tab starts with auto-commit on, whatever the tab beside it is set to and although
        // a transaction is open.
        QVERIFY(editor.currentTab()->autoCommit());
        const auto flip = [&editor] { // the switch speaks for its own tab alone
            editor.setAutoCommit(false);
            editor.setAutoCommit(true);
            QVERIFY(!editor.results()->isRunning() && editor.isTransactionOpen());
        };
        flip();
        // The short sleep keeps this tab running while the other tab's switch is turned on. At
        // that moment the editor cannot tell whether a commit would take unfinished changes along.
        editor.currentTab()->document()->replaceText(
            "SELECT pg_sleep(0.1); INSERT INTO account VALUES (4, 7)");
        editor.runActiveTab();
        editor.selectTab(0);
        editor.setAutoCommit(true); // nobody knows yet what the other tab changes
        QTRY_VERIFY(editor.tab(1)->hasOpenChanges());
        // Lets events that are already queued run, so that a commit started by mistake would be
        // seen by the next check.
        QTest::qWait(0);
        QVERIFY(!editor.results()->isRunning() && editor.isTransactionOpen());
        editor.selectTab(1);
        QVERIFY(!run(editor, "INSERT INTO account VALUES (2, 7)").failed());
        // Both tabs now have open changes. Turning the switch on must not commit the other tab's
        // share along with this one's, so the snack bar says why the transaction stays open.
        flip();
        QVERIFY(m_ui.snackBar.text().contains("changes of another tab"));
        QVERIFY(editor.isTransactionOpen());
        QVERIFY(editor.tab(0)->hasOpenChanges() && editor.tab(1)->hasOpenChanges());
        editor.newTab();
        QVERIFY(!run(editor, "INSERT INTO account VALUES (3, 7)").failed());
        // The third tab stays, and the two that go have changed rows. Closing them neither commits
        // nor undoes their work, as it belongs to the session's transaction.
        editor.closeOtherTabs(2);
        QTRY_COMPARE(editor.count(), 1);
        flip(); // what a closed tab has changed is there, too
        editor.newTab();
        // Everything up to here is in one open transaction, so another client still reads the
        // single 500. The commit makes it four rows: the updated account 1 and the inserted 2, 3
        // and 4.
        QCOMPARE(stored("PostgreSQL", profile), "500");
        editor.commitTransaction();
        QTRY_VERIFY(!editor.isTransactionOpen() && !editor.results()->isRunning());
        QVERIFY(!editor.tab(0)->hasOpenChanges() && !editor.tab(1)->hasOpenChanges());
        QCOMPARE(stored("PostgreSQL", profile).split('\n').size(), 4);

        editor.setAutoCommit(false);
        // PostgreSQL aborts the transaction at the faulty statement behind this one and answers a
        // later COMMIT with a rollback. The editor has to report that as a failure, and the four
        // rows must still be there.
        run(editor, "DELETE FROM account");
        QVERIFY(run(editor, "SELECT * FORM account").failed());
        editor.commitTransaction();
        QTRY_VERIFY(m_ui.snackBar.text().startsWith("Commit failed: "));
        QVERIFY(!editor.isTransactionOpen());
        QCOMPARE(stored("PostgreSQL", profile).split('\n').size(), 4);
    }

    void readsNoRowsAgainInAnotherTab()
    {
        const ConnectionSettings profile = makeProfile("MariaDB");
        MariaDbServer &server = MariaDbServer::instance();
        const QString other = server.createDatabase();
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        run(editor, "CREATE TABLE account (balance int); INSERT INTO account VALUES (500)");
        run(editor, "SELECT balance FROM account");
        // Kept as a reference so that the first tab can be looked at while others are current and
        // without changing the selection.
        const QueryTab &shown = *editor.currentTab();
        editor.newTab();
        run(editor, "USE " + other);
        // With an empty name the tab has no database of its own and runs where the session stands,
        // which USE has just moved to the other one.
        editor.setActiveTabDatabase({});
        // The table is emptied by the second client, so the editor learns of it only through
        // noteEmptied(). The tab keeps its one old row and gets a note instead of being read again
        // at once.
        server.query("TRUNCATE TABLE account", profile.database);
        editor.noteEmptied(profile.database, "account");
        QCOMPARE(shown.changeNote(), "The rows may have changed since: account was emptied.");
        const auto place
            = [&] { return run(editor, "SELECT DATABASE()").table()->cell(0, 0).toText(); };
        QCOMPARE(place(), other);
        QCOMPARE(shown.result().count(), 1);
        // The read has to go to the first tab's database, where account exists, and must leave the
        // session in the other one. place() is asked before and after to prove that.
        QVERIFY(awaited(editor.readAgain(editor.tab(0)))); // as behind an edit there
        QCOMPARE(shown.result().count(), 0);
        QCOMPARE(shown.changeNote(), "");
        QCOMPARE(place(), other);
    }

    void callsNoCommitFailedThatMayHaveWorked()
    {
        ConnectionSettings profile = makeProfile("PostgreSQL");
        // The relay stands between the session and the server, so the profile gets the relay's
        // port. stored() asks the server directly and still works when the relay has cut the link.
        Relay relay(quint16(profile.port));
        profile.port = relay.port();
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        run(editor, "CREATE TABLE account (balance int)");
        editor.setAutoCommit(false);
        run(editor, "INSERT INTO account VALUES (500)");
        // The COMMIT reaches the server, and just its answer is lost. From the client's side this
        // looks the same as a commit that never arrived, so the message may claim neither success
        // nor failure. The last check shows that the row was stored in this case.
        relay.breakAfter(Relay::ToServer, "COMMIT", Relay::CutAnswer);
        editor.commitTransaction();
        QTRY_VERIFY(m_ui.snackBar.text().startsWith("The commit may have been carried out."));
        QCOMPARE(editor.currentTab()->undoneNote(), "May have been rolled back.");
        QCOMPARE(stored("PostgreSQL", profile), "500");
    }

    void saysWhatARollbackLeaves()
    {
        const ConnectionSettings profile = makeProfile("MariaDB");
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        // MyISAM knows no transactions: the insert is stored at once and a rollback cannot take it
        // back. The server answers the rollback with a warning, and the row is still there at the
        // end.
        run(editor, "CREATE TABLE account (balance int) ENGINE = MyISAM");
        editor.setAutoCommit(false);
        run(editor, "INSERT INTO account VALUES (500)");
        editor.rollbackTransaction();
        QTRY_VERIFY(window.shown("The transaction was rolled back, but the server warns: Some "
                                 "non-transactional changed tables couldn't be rolled back"));
        QCOMPARE(editor.currentTab()->undoneNote(), "May have been rolled back.");
        QCOMPARE(stored("MariaDB", profile), "500");
    }

    void aTypedCommitEndsTheTransactionForAllTabs()
    {
        const ConnectionSettings profile = makeProfile("PostgreSQL");
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        run(editor, "CREATE TABLE account (balance int); INSERT INTO account VALUES (500)");
        editor.setAutoCommit(false);
        run(editor, "UPDATE account SET balance = 400");
        editor.newTab();
        // The second tab has auto-commit on. Its typed COMMIT stores the first tab's 400, and the
        // update behind it is stored by itself, which makes 300.
        run(editor, "COMMIT; UPDATE account SET balance = balance - 100");
        QVERIFY(!editor.isTransactionOpen()); // as this tab's switch says
        QCOMPARE(stored("PostgreSQL", profile), "300");
        editor.selectTab(0);
        // The typed pair of BEGIN and ROLLBACK ends without a transaction, but this tab's switch
        // is off. The update must therefore open a new one, and the second client goes on reading
        // 300.
        run(editor, "BEGIN; ROLLBACK; UPDATE account SET balance = 0");
        QVERIFY(editor.isTransactionOpen());
        QCOMPARE(stored("PostgreSQL", profile), "300");
        editor.selectTab(1);
        // The COMMIT ends the first tab's transaction. The typed BEGIN then keeps one open even
        // though this tab commits by itself, but as nothing has been changed in it, neither tab
        // has open changes.
        run(editor, "COMMIT; BEGIN; SELECT 1");
        QVERIFY(editor.isTransactionOpen());
        QVERIFY(!editor.tab(0)->hasOpenChanges() && !editor.tab(1)->hasOpenChanges());
    }

    void runsWhatIsMarked()
    {
        DatabaseSession *session = m_workspace.open(makeProfile("PostgreSQL"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        run(editor, "CREATE TABLE item (id int); INSERT INTO item VALUES (1)");
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        // The third line must not run at any point: the last check still finds the row that it
        // would delete. The second line is indented so that a wrong count of columns shows.
        const QString script = "SELECT 7 AS a;\n  SELECT id FORM item;\nDELETE FROM item";
        editor.currentTab()->document()->replaceText(script);
        // The keys are pressed with Shift and so extend the selection from the cursor. The buttons
        // and the strip must name the selection before Ctrl+Return runs it.
        const auto runMarked = [&](const QList<int> &keys) {
            for (const int key : keys)
                QTest::keyClick(&window.view, Qt::Key(key), Qt::ShiftModifier);
            QVERIFY(window.shown("Execute Selection") && window.shown("Explain Selection"));
            QVERIFY(window.shown("Executing selection on: "));
            QTest::keyClick(&window.view, Qt::Key_Return, Qt::ControlModifier);
            QTRY_VERIFY(!editor.results()->isRunning());
        };
        runMarked({Qt::Key_End});
        QCOMPARE(editor.currentTab()->result().table()->cell(0, 0).toText(), "7");
        // Moves to the start of the second line, ahead of its two blanks, before that line is
        // marked.
        window.key(Qt::Key_Down);
        window.key(Qt::Key_Home);
        runMarked({Qt::Key_End});
        const QString failure = editor.currentTab()->result().errorText();
        QVERIFY2(failure.endsWith("Line 2, column 18"), qPrintable(failure));
        editor.explainActiveTab();
        // The statement is sent with EXPLAIN before it, which shifts the server's own count. The
        // error must still name the same line and column as the plain run did.
        QTRY_VERIFY(editor.currentTab()->result().sql().startsWith("EXPLAIN"));
        QCOMPARE(editor.currentTab()->result().errorText(), failure);
        QCOMPARE(editor.currentTab()->document()->text(), script); // as it stands
        // An arrow key without Shift drops the selection, and the button speaks of the whole text
        // again.
        window.key(Qt::Key_Left);
        QVERIFY(window.shown("Execute"));
        QCOMPARE(run(editor, "SELECT id FROM item").count(), 1);
    }

    void runsWhatIsAskedForDuringARun()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("busy"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        run(editor, "CREATE TABLE t (a)");
        editor.updateActiveTab("INSERT INTO t VALUES (1)", {}); // in a tab of its own
        // The same text in the same tab is refused while it runs, not queued. Otherwise the table
        // would get the row 1 twice and the count of 2 below would be 3.
        editor.runActiveTab(); // a second press
        QCOMPARE(m_ui.snackBar.text(), "This text is running already.");
        // Texts from other tabs do wait their turn and run in the order in which they were asked
        // for. The SELECT in the last tab therefore sees both rows.
        editor.updateActiveTab("INSERT INTO t VALUES (2)", {});
        editor.updateActiveTab("SELECT a FROM t", {});
        QTRY_COMPARE(editor.currentTab()->result().count(), 2);
        QCOMPARE(editor.tab(2)->result().count(), 1);
    }

    // "Copy the old rows, then delete them" must not become the second half alone.
    void sendsNothingBehindARunThatFailed()
    {
        PostgresServer &server = PostgresServer::instance();
        const ConnectionSettings profile = makeProfile("PostgreSQL");
        server.query("CREATE TABLE visit AS SELECT 1 AS id", profile.database);
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        const QString sleep = "SELECT pg_sleep(600)";
        // Ends the sleeping connection from outside. Before the sleep has begun the query finds no
        // such process and gives nothing, so qWaitFor() repeats it until it answers "t". The
        // condition on the database keeps it off the sleeps of others.
        const auto isCutOff = [&] {
            const QString cut = "SELECT pg_terminate_backend(pid) FROM pg_stat_activity "
                                "WHERE wait_event = 'PgSleep' AND datname = current_database()";
            return server.query(cut, profile.database).trimmed() == "t";
        };
        // Each case pairs a first statement with the way it is made to end and with the words that
        // the waiting tab must then use for it.
        const struct
        {
            QString before;
            std::function<void()> end;
            QString how;
        } cases[] = {
            {"SELECT 1 / 0", [] {}, "failed"},
            {sleep, [&] { editor.results()->cancel(); }, "was cancelled"},
            {sleep, [&] { QVERIFY(QTest::qWaitFor(isCutOff)); }, "lost its connection"},
        };
        // The second tab holds the DELETE that waits behind the first tab's statement.
        editor.newTab();
        for (const auto &[before, end, how] : cases) {
            QTRY_VERIFY(!editor.results()->isRunning());
            editor.selectTab(0);
            editor.currentTab()->document()->replaceText(before);
            editor.runActiveTab();
            editor.selectTab(1);
            editor.currentTab()->document()->replaceText("DELETE FROM visit");
            editor.runActiveTab();
            // Called once the DELETE has been queued, so that there is something waiting when the
            // first statement ends. For the division by zero there is nothing to do, as it fails
            // by itself.
            end();
            QTRY_COMPARE(editor.currentTab()->result().errorText(),
                         "Nothing was sent: the statement before it " + how + ".");
            // The result must say that nothing reached the server, and the text stays in the tab
            // to be run again by hand.
            QVERIFY(!editor.currentTab()->result().wasSent());
            QCOMPARE(editor.currentTab()->document()->text(), "DELETE FROM visit");
        }
        // The one row has outlasted all three cases. This run also has to connect anew, since the
        // last case has ended the connection.
        QCOMPARE(run(editor, "DELETE FROM visit").count(), 1);
    }

    void cancelEndsTheShownTextThatWaitsFirst()
    {
        const ConnectionSettings profile = makeProfile("PostgreSQL");
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        run(editor, "CREATE TABLE visit AS SELECT 1 AS id");
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        // Each text gets a tab of its own, from 1 to 4, behind the one that created the table. The
        // first sleeps, and the other three wait for it in this order.
        for (const char *text :
             {"SELECT pg_sleep(600)", "DELETE FROM visit", "DROP TABLE visit", "DROP TABLE visits"})
            editor.updateActiveTab(QString::fromLatin1(text), {});
        QTRY_VERIFY(window.shown("Cancel"));
        // The last tab is the one shown, so its waiting text is cancelled and not the sleep that
        // is running.
        window.click("Cancel");
        // If the focus were still on the button, or had moved on to another one, the blank would
        // press it.
        window.key(Qt::Key_Space); // meant for the text
        editor.selectTab(2);
        // The first event is a fresh press and cancels the waiting DELETE that is now shown. The
        // second is the repeat of a held key, which must not go on to cancel the sleep.
        for (const bool isHeld : {false, true})
            QTest::simulateEvent(&window.view, true, Qt::Key_Escape, {}, {}, isHeld);
        QTRY_COMPARE(editor.currentTab()->result().errorText(), "The statement was cancelled.");
        QVERIFY(editor.results()->isRunning() && !editor.results()->isCancelling());
        // The DROP behind the cancelled DELETE is not sent either, because it may have counted on
        // the statement before it.
        QTRY_VERIFY(editor.tab(3)->result().errorText().endsWith("before it was cancelled."));
        // A new press finds nothing waiting in the shown tab and ends the running sleep. The row
        // is still in visit afterwards, so neither the DELETE nor the DROP was carried out.
        window.key(Qt::Key_Escape);
        QTRY_VERIFY(!editor.results()->isRunning());
        QVERIFY(editor.tab(1)->result().failed());
        QCOMPARE(run(editor, "SELECT id FROM visit").count(), 1);
    }

    void aHeldKeyAndADoubleClickRunOnce()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("held"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        run(editor, "CREATE TABLE t (a)");
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        editor.currentTab()->document()->replaceText("INSERT INTO t VALUES (1)");
        // Sends one press and five repeats, as a held key does. Waiting for each run to end
        // matters: a repeat during a run would be turned down for that reason alone, and the test
        // would prove nothing.
        const auto hold = [&](Qt::KeyboardModifiers modifiers) {
            for (int i = 0; i < 6; ++i) {
                QTest::simulateEvent(&window.view, true, Qt::Key_Return, modifiers, "\r", i > 0);
                QTRY_VERIFY(!editor.results()->isRunning());
                QTest::qWait(10);
            }
        };
        // Counts every run of this editor from here on, after the one that created the table.
        const QSignalSpy runs(&editor, &QueryEditorState::ran);
        hold(Qt::ControlModifier);
        QCOMPARE(runs.count(), 1);
        window.shown("Execute")->forceActiveFocus(Qt::TabFocusReason);
        // The first press runs the statement by way of the button, after which the focus returns
        // to the text. The repeats arrive there and must not type line breaks.
        hold({}); // also while the text has the focus again
        QCOMPARE(runs.count(), 2);
        // The line break comes from the formatting that a run applies to the text, not from the
        // Return key. A repeat that got through would have added more.
        QCOMPARE(editor.currentTab()->document()->text(), "INSERT INTO t\nVALUES (1)");

        // From here on two clicks in a row act as one double click. The first one runs the text
        // and the second must be ignored although the run is over by then, so the count goes from
        // 2 to 3.
        window.setPressingTwice(true);
        for (int i = 0; i < 2; ++i) {
            window.click("Execute");
            QTRY_VERIFY(!editor.results()->isRunning());
        }
        // Makes three tabs. The double click on Close may take just one of them, which leaves two.
        editor.newTab();
        editor.newTab();
        for (int i = 0; i < 2; ++i) // the neighbour has moved beneath the mouse
            window.click("Close");
        QTRY_COMPARE(editor.count(), 2);
        window.setPressingTwice(false);
        // Compared before the next call, as run() would raise the count as well. The three rows
        // confirm the three runs.
        QCOMPARE(runs.count(), 3);
        QCOMPARE(run(editor, "SELECT a FROM t").count(), 3);
    }

    void keysTypedBehindARunCancelNothing()
    {
        DatabaseSession *session = m_workspace.open(makeProfile("PostgreSQL"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        // Types immediately behind Ctrl+Return. The blank is the telling key: if the run had moved
        // the focus to the Cancel button, it would press that button instead of reaching the text.
        const auto runAndType = [&](const char *sql) {
            editor.currentTab()->document()->replaceText(QString::fromLatin1(sql));
            QTest::keyClick(&window.view, Qt::Key_Return, Qt::ControlModifier);
            window.type("x ");
        };
        runAndType("SELECT 1");
        QTRY_VERIFY(!editor.results()->isRunning());
        QCOMPARE(editor.currentTab()->document()->text(), "x SELECT 1");
        // After Ctrl+F the typed keys belong to another field. A run must not pull the focus back
        // into the text, which therefore stays "SELECT 1" although "x " is typed twice.
        QTest::keyClick(&window.view, Qt::Key_F, Qt::ControlModifier);
        runAndType("SELECT 1");
        QTRY_VERIFY(!editor.results()->isRunning());
        window.type("x ");
        QCOMPARE(editor.currentTab()->document()->text(), "SELECT 1");
        window.key(Qt::Key_Escape);

        runAndType("SELECT pg_sleep(60)");
        // Waits until the run counts as long, since a short one may be over before anything on the
        // screen changes. Keys typed now must still reach the text and cancel nothing.
        QTRY_VERIFY(editor.results()->isRunningLong());
        window.type("y ");
        QVERIFY(!editor.results()->isCancelling());
        QCOMPARE(editor.currentTab()->document()->text(), "x y SELECT pg_sleep(60)");
        window.key(Qt::Key_Escape);
        QTRY_VERIFY(!editor.results()->isRunning());

        // Rows and results have nothing to do meanwhile.
        QMetaObject::invokeMethod(window.shownType("QueryResultsPanel"), "executeAgain");
        QTRY_VERIFY(window.shown("Run Again?")); // a function may write
        window.choose("Cancel", "Run Again");
        // Started from the results, the run leaves the focus on the running view and not on its
        // Cancel button, so a stray key does no harm. Tab then leads to the button.
        QTRY_COMPARE(window.focused(), "Executing SQL Query");
        window.key(Qt::Key_Tab);
        QCOMPARE(window.focused(), "Cancel");
        // Even with Cancel focused a letter goes to the text, behind the "x y " typed before, and
        // the statement runs on.
        window.type("z");
        QCOMPARE(editor.currentTab()->document()->text(), "x y zSELECT pg_sleep(60)");
        window.key(Qt::Key_Escape);
        QTRY_VERIFY(!editor.results()->isRunning());

        // The same has to hold for a run started with the mouse: the next letter lands behind the
        // z, and Escape still cancels.
        window.click("Execute");
        window.type("w");
        QCOMPARE(editor.currentTab()->document()->text(), "x y zwSELECT pg_sleep(60)");
        window.key(Qt::Key_Escape);
        // The cancel may already be through when this is checked, so either state is right.
        QVERIFY(editor.results()->isCancelling() || !editor.results()->isRunning());
        QTRY_VERIFY(!editor.results()->isRunning());
    }

    void tellsThatAStatementEndedTheTransaction()
    {
        const ConnectionSettings profile = makeProfile("MariaDB");
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        run(editor, "CREATE TABLE account (balance int); INSERT INTO account VALUES (500)");
        editor.setAutoCommit(false);
        run(editor, "UPDATE account SET balance = 400");
        // MariaDB commits an open transaction by itself before a CREATE TABLE. The user has not
        // asked for that, hence the message, and the second client finds 400 stored without a
        // commit.
        run(editor, "CREATE TABLE other (id int)");
        QCOMPARE(m_ui.snackBar.text(), "The statement ended the open transaction.");
        QVERIFY(!editor.isTransactionOpen() && !editor.currentTab()->hasOpenChanges());
        QCOMPARE(stored("MariaDB", profile), "400");
    }

    void runsInTheDatabaseThatIsShown()
    {
        MariaDbServer &server = MariaDbServer::instance();
        const ConnectionSettings profile = makeProfile("MariaDB");
        const QString shop = profile.database;
        const QString trial = server.createDatabase(); // the toolbar's list lacks it
        for (const QString &database : {shop, trial})
            server.query("CREATE TABLE item (id int); INSERT INTO item VALUES (1)", database);
        server.query("CREATE USER reader");
        // Rows in both databases, and where the reader may read.
        const auto stored = [&] {
            QString facts;
            for (const QString &database : {shop, trial})
                facts += server.query("SELECT count(*) FROM item", database).trimmed() + ' ';
            // The privilege's database is the third fact. It is empty until the GRANT step has
            // run, so the first two steps expect text that ends in a blank.
            return facts
                + server.query("SELECT Db FROM mysql.tables_priv WHERE User = 'reader'").trimmed();
        };

        DatabaseSession *session = m_workspace.open(profile);
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        // Opens a tab that is tied to the given database, unlike a plain new tab, which runs where
        // the session stands.
        const auto inNewTab = [&editor](const QString &database) {
            editor.newTab();
            editor.setActiveTabDatabase(database);
        };

        // A step prepares a tab with go, then compares the picker and the strip before its SQL
        // runs, and the facts of stored() after it. The steps build on each other: tabs and row
        // counts carry over, so they cannot be reordered.
        const struct
        {
            const char *name;
            std::function<void()> go;
            QString picker;
            QString strip;
            QString sql;
            QString stored;
        } steps[] = {
            {"first tab", [] {}, shop, shop, "SELECT id FROM item", "1 1 "},
            {"unlisted database", [&] { inNewTab(trial); }, trial, trial, "DELETE FROM item",
             "1 0 "},
            {"behind another tab's run", [&] { editor.selectTab(0); }, shop, shop,
             "GRANT SELECT ON item TO reader", "1 0 " + shop},
            {"new tab", [&] { editor.newTab(); }, "Server/DDL", "Server/DDL · " + shop,
             "INSERT INTO item VALUES (2)", "2 0 " + shop},
            {"behind USE",
             [&] {
                 // USE leads the first tab and the session from shop to trial. The insert that
                 // follows raises the second count, from "2 0" to "2 1".
                 editor.selectTab(0);
                 run(editor, "USE " + trial);
             },
             trial, trial, "INSERT INTO item VALUES (3)", "2 1 " + shop},
            {"new tab behind USE", [&] { editor.newTab(); }, "Server/DDL", "Server/DDL · " + trial,
             "INSERT INTO item VALUES (4)", "2 2 " + shop},
        };
        for (const auto &step : steps) {
            step.go();
            // The text beside the label is found as the second child of the label's parent, so
            // this depends on how the strip is built in QML.
            const QQuickItem *strip = window.shown("Executing on: ")->parentItem();
            QCOMPARE(strip->childItems().at(1)->property("text").toString(), step.strip);
            QCOMPARE(window.shownType("ExecutionTargetPicker")->property("target").toString(),
                     step.picker);
            const QueryResultState result = run(editor, step.sql);
            QVERIFY2(!result.failed(), step.name);
            // The last part behind the dot is the database itself: "Server/DDL · " and a name
            // gives the name, and a strip without a dot is taken whole.
            QCOMPARE(result.database(), step.strip.section(" · ", -1));
            QCOMPARE(stored(), step.stored);
        }

        // What still runs when it is asked for leads the session elsewhere.
        inNewTab(shop);
        // The short sleep in shop is still running when the tab from the last step is started.
        // That tab's query must run in trial, where the tab stood, and not in the database the
        // session has been led to meanwhile.
        editor.currentTab()->document()->replaceText("DO SLEEP(0.1)");
        editor.runActiveTab();
        editor.selectTab(3);
        editor.currentTab()->document()->replaceText("SELECT DATABASE()");
        editor.runActiveTab();
        QTRY_COMPARE(editor.currentTab()->result().sql(), "SELECT DATABASE()");
        QCOMPARE(editor.currentTab()->result().database(), trial);

        // The result says where it came from, wherever the session stands by now.
        editor.selectTab(2);
        // Repeats the third tab's INSERT, which first ran in shop. The counts go from "2 2" to "3
        // 2"; run where the session stands now, it would have made "2 3".
        editor.executeAgain();
        QTRY_VERIFY(!editor.results()->isRunning());
        QCOMPARE(editor.currentTab()->result().database(), shop);
        QCOMPARE(stored(), "3 2 " + shop);

        // A script begins again where it began, not where it led.
        inNewTab(shop);
        // The script deletes one row in shop and then moves to trial. Run twice from shop, it
        // takes the count from 3 to 1; a second run that started in trial would leave "2 1".
        run(editor, "DELETE FROM item LIMIT 1; USE " + trial);
        editor.executeAgain();
        QTRY_VERIFY(!editor.results()->isRunning());
        QCOMPARE(stored(), "1 2 " + shop);

        inNewTab(trial);
        // The insert stays open in trial. Another tab's statement for shop would need the session
        // to change its database in the middle of that transaction, so it is refused until the
        // user has decided.
        editor.setAutoCommit(false);
        QCOMPARE(run(editor, "INSERT INTO item VALUES (2)").database(), trial);
        inNewTab(shop);
        const QueryResultState refused = run(editor, "DELETE FROM item");
        QCOMPARE(refused.errorText(), "Commit or roll back first.");
        QCOMPARE(refused.database(), shop);
        editor.rollbackTransaction();
        // The rollback is confirmed in a dialog that has to be closed before the screen can be
        // used again. The counts are as before, since the insert is undone and the DELETE was
        // refused.
        QVERIFY(window.press("OK"));
        QTRY_VERIFY(!editor.isTransactionOpen() && !editor.results()->isRunning());
        QCOMPARE(stored(), "1 2 " + shop);
    }

    // All tabs share the session, which on MySQL never leaves a database for none.
    void runsInNoDatabaseThatOnlyAnotherTabHasChosen()
    {
        MariaDbServer &server = MariaDbServer::instance();
        ConnectionSettings profile = makeProfile("MariaDB");
        // Takes the name out of the profile and leaves it empty, so that the session starts
        // without a database while the test still knows the name of the first one.
        const QString shop = std::exchange(profile.database, {});
        const QString blog = server.createDatabase();
        for (const QString &database : {shop, blog})
            server.query("CREATE TABLE item (id int); INSERT INTO item VALUES (1)", database);
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        QCOMPARE(editor.currentTab()->database(), "");

        editor.newTab();
        editor.setActiveTabDatabase(shop);
        editor.currentTab()->document()->replaceText("DO SLEEP(0.1)");
        editor.runActiveTab();
        // The other tab's sleep is moving the session into shop at this time. The DELETE of the
        // first tab has chosen no database and must fail instead of emptying the table there.
        editor.selectTab(0);
        QCOMPARE(editor.sessionDatabase(), ""); // as the toolbar shows it
        editor.currentTab()->document()->replaceText("DELETE FROM item");
        editor.runActiveTab();
        QTRY_VERIFY(!editor.currentTab()->result().isEmpty());
        QVERIFY(editor.currentTab()->result().failed());

        // A USE that fails must not change what the tab has chosen. The one behind it succeeds and
        // ties the tab to blog.
        QVERIFY(run(editor, "USE none").failed());
        QCOMPARE(editor.currentTab()->database(), "");
        run(editor, "USE " + blog);
        editor.selectTab(1);
        // The two tabs take turns, and each must be led back to its own database. The last check
        // proves that the DELETE emptied item in blog and left the row in shop alone.
        QCOMPARE(run(editor, "SELECT id FROM item").database(), shop);
        editor.selectTab(0);
        QCOMPARE(run(editor, "DELETE FROM item").database(), blog);
        QCOMPARE(server.query("SELECT count(*) FROM item", shop).trimmed(), "1");
    }

    void listsCreatedDatabasesWhileTheyExist_data()
    {
        QTest::addColumn<QString>("engine");
        for (const char *engine : {"PostgreSQL", "MariaDB"})
            QTest::newRow(engine) << QString(engine);
    }

    void listsCreatedDatabasesWhileTheyExist()
    {
        QFETCH(QString, engine);
        const ConnectionSettings profile = makeProfile(engine);
        // The new name begins with the old one, so it is as unique as that and sorts directly
        // behind it in the list.
        const QString created = profile.database + "_new";
        DatabaseSession *session = m_workspace.open(profile);
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        const DatabaseNames *names = m_workspace.sessions.parts.databasesOf(session);
        QCOMPARE(names->names(), QStringList(profile.database));
        QCOMPARE(run(editor, "CREATE DATABASE " + created).database(), profile.database);
        QTRY_COMPARE(names->names(), QStringList({profile.database, created}));
        // PostgreSQL refuses to drop a database that a connection is using, so the tab is tied to
        // the first one before the DROP.
        editor.setActiveTabDatabase(profile.database);
        QCOMPARE(run(editor, "DROP DATABASE " + created).errorText(), QString());
        QTRY_COMPARE(names->names(), QStringList(profile.database));

        // Its tab brings it back, and runs nothing else anywhere else.
        editor.setActiveTabDatabase(created);
        // The tab's database is gone by now. A script that does not create it must fail as a
        // whole, or the table stray would end up in some other database.
        QVERIFY(run(editor, "DROP DATABASE IF EXISTS none; CREATE TABLE stray (a int)").failed());
        // This script begins by creating the missing database, so it may run, and its second
        // statement has to land in the new one.
        const QueryResultState back
            = run(editor, "CREATE DATABASE " + created + "; CREATE TABLE orders (a int)");
        QCOMPARE(back.errorText(), QString());
        QCOMPARE(back.database(), created);
    }

    void letsADatabaseBeChosenByKeyboard()
    {
        ConnectionSettings profile = makeProfile("MariaDB");
        // The list then holds more than the profile's own database, which gives the keys something
        // to choose from.
        profile.allDatabases = true;
        DatabaseSession *session = m_workspace.open(profile);
        const QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        const DatabaseNames *names = m_workspace.sessions.parts.databasesOf(session);
        QTRY_VERIFY(names->names().size() > 1);
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        // The second database is chosen first, then none. The entry for none comes at the top, so
        // Home alone reaches it, and two steps down from there lead to the second name.
        for (const QString &database : {names->names().at(1), QString()}) {
            window.shownType("ExecutionTargetPicker")->forceActiveFocus(Qt::TabFocusReason);
            window.key(Qt::Key_Return);
            window.key(Qt::Key_Home);
            for (int i = 0; !database.isEmpty() && i < 2; ++i)
                window.key(Qt::Key_Down);
            window.key(Qt::Key_Return);
            QCOMPARE(editor.currentTab()->database(), database);
        }
    }

    void keepsKeysFromTheTextBehindAFailure()
    {
        // The screen is up before the session fails, as for a user who watches it. The focus must
        // end on the button and not in an editor that cannot run anything.
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        ConnectionSettings profile = makeProfile("PostgreSQL");
        profile.password = "wrong";
        const DatabaseSession *session = m_workspace.open(profile);
        QCOMPARE(session->status(), DatabaseSession::Error);
        QTRY_COMPARE(window.focused(), "Try Again");
    }

    void connectsAgainForTheNextRun()
    {
        const ConnectionSettings profile = makeProfile("PostgreSQL");
        const QString other = PostgresServer::instance().createDatabase();
        DatabaseSession *session = m_workspace.open(profile);
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        // A PostgreSQL connection belongs to one database, so another choice needs another
        // connection. When that one cannot be made, nothing is sent, and the session still counts
        // as connected.
        editor.setActiveTabDatabase("gone");
        const QueryResultState refused = run(editor, "SELECT 1");
        QVERIFY2(refused.errorText().contains("\"gone\" does not exist"),
                 qPrintable(refused.errorText()));
        QVERIFY(!refused.wasSent());
        QCOMPARE(session->status(), DatabaseSession::Connected);
        editor.setActiveTabDatabase(other);
        QVERIFY(!run(editor, "\\d item").wasSent()); // refused here
        // The same client command is refused here as well, but the SELECT before it has already
        // gone to the server, so the result counts as sent.
        QVERIFY(run(editor, "SELECT 1; \n\\d item").wasSent());
        run(editor, "SELECT 1");
        // The tab gives up its own choice. From here on the session alone knows the database, and
        // it has to remember it beyond the loss of its connection.
        editor.setActiveTabDatabase({});
        const QueryResultState lost = run(editor, "SELECT pg_terminate_backend(pg_backend_pid())");
        QVERIFY(lost.failed());
        QCOMPARE(session->status(), DatabaseSession::Disconnected);
        QCOMPARE(editor.sessionDatabase(), other);

        // Running is enough to connect again, and it must lead back to the database used last, not
        // to the one in the profile.
        const QueryResultState next = run(editor, "SELECT 1");
        QCOMPARE(next.errorText(), QString());
        QCOMPARE(next.database(), other);
        QCOMPARE(session->status(), DatabaseSession::Connected);

        // The loss is all that is told of an open transaction, too.
        const QSignalSpy ended(editor.results(),
                               &QueryResultsNotifier::transactionEndedByStatement);
        editor.setAutoCommit(false);
        run(editor, "CREATE TABLE item (id int)");
        QVERIFY(editor.isTransactionOpen());
        const QueryResultState undone
            = run(editor, "SELECT pg_terminate_backend(pg_backend_pid())");
        QCOMPARE(undone.error()->message, "Connection lost. The open transaction was rolled back.");
        QVERIFY(!editor.isTransactionOpen());
        QCOMPARE(ended.count(), 0);
    }

    // Else a statement would find other tables than the user has chosen.
    void tellsOfLostSettingsBeforeAnythingRunsWithoutThem()
    {
        PostgresServer &server = PostgresServer::instance();
        ConnectionSettings profile = makeProfile("PostgreSQL");
        const QString home = profile.database;
        const QString other = server.createDatabase();
        // The table exists only in the schema sales, so the unqualified name is found just as long
        // as the session's search_path is set.
        server.query("CREATE SCHEMA sales; CREATE TABLE sales.item AS SELECT 1 AS id", home);
        Relay relay(quint16(profile.port));
        profile.port = relay.port();
        QueryEditorState &editor = *m_workspace.editors.editorOf(m_workspace.open(profile));
        const QString gone = marksLostNote();
        // Sets the path and proves that it works. It is called again before each kind of loss,
        // because a new connection does not know the setting.
        const auto choose = [&] {
            run(editor, "SET search_path TO sales");
            QCOMPARE(run(editor, "SELECT * FROM item").errorText(), QString());
        };
        // The first run after a loss is refused with the note, and the second goes through. The
        // user is thus told once and can then go on.
        const auto isTold = [&] {
            const bool isRefused = run(editor, "SELECT 1").errorText().contains(gone);
            return isRefused && !run(editor, "SELECT 1").failed();
        };

        choose();
        RowWrite write;
        // The source has to come from the result that is shown, so this follows choose(), whose
        // SELECT has just read the table. The change then names its row by the key value 1.
        write.source = awaited(editor.results()->editSource(editor.currentTab()->result()));
        const SqlValue one{.kind = ValueKind::Int, .integer = 1};
        write.changes = {{.kind = RowChange::Delete, .key = {one}}};
        // The link breaks at the DELETE of a row edit, not at a typed statement. The error must
        // speak of a lost transaction, and the next run still owes the note about the settings.
        relay.breakAfter(Relay::ToServer, "DELETE", Relay::Cut);
        const RowsOutcome lost = awaited(editor.results()->changeRows(write));
        QCOMPARE(lost.error->message, transactionLostError().message); // so nothing was saved
        QVERIFY(isTold());

        choose();
        // Here the link breaks while the tab is in another database. The setting made at home is
        // lost all the same, and that must be told on the way back.
        editor.setActiveTabDatabase(other);
        relay.breakAfter(Relay::ToServer, "SELECT 2", Relay::Cut);
        QVERIFY(run(editor, "SELECT 2").failed());
        editor.setActiveTabDatabase(home);
        QVERIFY(isTold());

        choose();
        run(editor, "BEGIN; DELETE FROM item");
        // The link is cut while the transaction is idle, so the loss is first noticed by the
        // commit, whose own failure has to carry the note.
        relay.cutAll();
        const QString failure = awaited(editor.results()->commit()).failure;
        QVERIFY2(failure.contains(gone), qPrintable(failure));
    }

    void runsNowhereElseAfterALostLink()
    {
        MariaDbServer &server = MariaDbServer::instance();
        ConnectionSettings profile = makeProfile("MariaDB");
        const QString home = profile.database;
        const QString other = server.createDatabase();
        server.query("CREATE TABLE item (id int); INSERT INTO item VALUES (1)", home);
        Relay relay(quint16(profile.port));
        profile.port = relay.port();
        DatabaseSession *session = m_workspace.open(profile);
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        // The session now stands in the other database, while the profile still names home. A
        // connection made from the profile alone would lead to the wrong place.
        run(editor, "USE " + other);
        editor.setActiveTabDatabase({});
        relay.cutAll();
        // Several attempts fail in a row, each one broken off by the relay. None of them may make
        // the session give up the database it stood in and fall back to home.
        for (int attempt = 0; attempt < 3; ++attempt) {
            relay.breakAfter(Relay::ToServer, 1, Relay::Cut);
            QVERIFY(run(editor, "SELECT 1").failed());
            QCOMPARE(editor.sessionDatabase(), other);
        }
        QCOMPARE(run(editor, "SELECT 1").database(), other);
        // Connecting by hand must lead to the same place as connecting for a run.
        awaited(session->connectToDatabase());
        QCOMPARE(editor.sessionDatabase(), other);

        server.query("DROP DATABASE " + other);
        relay.cutAll();
        // The database is really gone now, and the session may return to home at some point. Until
        // then each DELETE has to be refused in the name of the old database, and not one may run
        // at home, where a table of the same name has a row.
        while (editor.sessionDatabase() == other) {
            const QueryResultState refused = run(editor, "DELETE FROM item");
            QVERIFY2(refused.errorText().contains("Unknown database"),
                     qPrintable(refused.errorText()));
            QCOMPARE(refused.database(), other);
        }
        QCOMPARE(editor.sessionDatabase(), home);
        QCOMPARE(server.query("SELECT count(*) FROM item", home).trimmed(), "1");
    }

    // The server's own list of statements tells.
    void sendsOnlyWhatWasAskedFor()
    {
        PostgresServer &server = PostgresServer::instance();
        const ConnectionSettings profile = makeProfile("PostgreSQL");
        server.query("CREATE TABLE account (id int, balance int);"
                     "INSERT INTO account VALUES (1, 500)",
                     profile.database);
        // Logging starts after the tables have been set up and before the session opens, so the
        // list holds what the application sends from its first connection on.
        server.logStatements(profile.database);
        server.logStatements("postgres");
        // Without this, runs would reformat the text, and the statements in the log would not
        // match the ones below letter by letter. The setting is shared by the tests and therefore
        // turned on again at the end.
        m_ui.settings.setAutoFormat(false);

        ConnectionSettings everywhere = profile;
        everywhere.allDatabases = true;
        // Without a database of its own the session begins in the one named postgres, which is why
        // that one is logged too.
        everywhere.database.clear();
        DatabaseSession *session = m_workspace.open(everywhere);
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        const DatabaseNames *names = m_workspace.sessions.parts.databasesOf(session);
        QTRY_VERIFY(!names->names().isEmpty());
        editor.setActiveTabDatabase(profile.database);

        // Every new connection sends these two first. They are expected once in the tab's database
        // and twice in postgres.
        const QStringList newLink{"SET datestyle TO ISO", "SET extra_float_digits TO 3"};
        const QString change = "UPDATE account SET balance = balance - 100";
        // Divides by zero in each row, so it is sent and fails at the server, unlike a text that
        // is refused before it is sent.
        const QString mistake = "UPDATE account SET balance = 1 / (balance - balance)";
        const QString read = "SELECT balance FROM account";
        // A plain read goes out wrapped in an outer SELECT with a limit, while changes are sent as
        // typed.
        const QString limited = "SELECT * FROM (\n" + read + "\n) AS korvel_rows LIMIT 1000001";
        const auto explain = [&editor](const QString &sql) {
            editor.currentTab()->document()->replaceText(sql);
            editor.explainActiveTab();
        };
        // Each step lists what it adds to the log, and an empty list means that nothing at all may
        // be sent, as for opening or selecting a tab.
        const struct
        {
            const char *name;
            std::function<void()> act;
            QStringList sent;
        } steps[] = {
            {"read", [&] { run(editor, read); }, newLink + QStringList(limited)},
            {"new tab", [&] { editor.newTab(); }, {}},
            {"change",
             [&] {
                 editor.setAutoCommit(false);
                 run(editor, change);
             },
             {"BEGIN", change}},
            {"commit", [&] { editor.commitTransaction(); }, {"COMMIT"}},
            {"second change", [&] { run(editor, change); }, {"BEGIN", change}},
            {"another tab", [&] { editor.selectTab(0); }, {}},
            // Its rows may be those of before.
            {"rollback beside a plain read",
             [&] { editor.rollbackTransaction(); },
             {"ROLLBACK", limited}},
            {"failed change",
             [&] {
                 // The change and the mistake belong to the second tab. The first one is selected
                 // again so that the failed commit comes from a tab without changes, and its plain
                 // read must not be sent again.
                 editor.selectTab(1);
                 run(editor, change);
                 run(editor, mistake);
                 editor.selectTab(0);
             },
             {"BEGIN", change, mistake}},
            {"failed commit", [&] { editor.commitTransaction(); }, {"COMMIT"}},
            {"two statements explained", [&] { explain(read + ";" + change); }, {}},
            {"one explained", [&] { explain(change); }, {"EXPLAIN " + change}},
            {"last read", [&] { run(editor, read); }, {limited}},
        };
        QStringList sent;
        for (const auto &step : steps) {
            step.act();
            QTRY_VERIFY(!editor.results()->isRunning());
            // The expected list grows with the steps and is compared in full each time, so an
            // extra statement fails the step that caused it.
            sent += step.sent;
            QVERIFY2(server.loggedStatements(profile.database) == sent,
                     qPrintable(step.name
                                + (":\n" + server.loggedStatements(profile.database).join('\n'))));
        }
        // Of the three changes just the first was committed: the second was rolled back, and the
        // third fell with the failed commit. So 500 has become 400.
        QCOMPARE(server.query(read, profile.database).trimmed(), "400");
        // The session's first place, and the one that lists the databases.
        QCOMPARE(server.loggedStatements("postgres"),
                 newLink + newLink
                     + QStringList("SELECT datname FROM pg_database WHERE datistemplate = false "
                                   "ORDER BY datname"));
        m_ui.settings.setAutoFormat(true);
    }

    void showsWhatARunCameTo()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("layout"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        // Both buttons are pressed to end with the editor alone, so that the run itself has to
        // bring the results back into view.
        QVERIFY(window.press("Switch to Results Standalone"));
        QVERIFY(window.press("Switch to Editor Standalone"));
        QVERIFY(!window.shown("Results") && !window.shown("SQL Error"));
        // An error and rows must each open the results, even if the user had hidden them before
        // the run.
        run(editor, "SELECT * FORM item");
        QTRY_VERIFY(window.shown("SQL Error"));
        run(editor, "SELECT 1 AS one");
        QTRY_VERIFY(window.shown("one"));
        QVERIFY(window.press("Switch to Results Standalone"));
        QVERIFY(window.shown("Workspace Results"));
        // The line with host and engine is itself a button that opens the session's status.
        window.click(session->hostLine() + " · " + session->engineLine());
        QTRY_VERIFY(window.shown("Status"));
        QVERIFY(window.press("OK"));

        // Whoever connects anew goes on writing.
        QVERIFY(window.press("Switch to Editor Standalone"));
        // Closes the connection but leaves the session in the list, so that its screen offers to
        // reconnect. Afterwards the focus has to be back in the text.
        session->close();
        QVERIFY(window.press("Reconnect"));
        QTRY_COMPARE(session->status(), DatabaseSession::Connected);
        QTRY_VERIFY(window.view.activeFocusItem()->inherits("QQuickTextEdit"));
    }

    void closesASessionByKeyboard()
    {
        // The session opened last is the one shown, so Delete on the row of tabs closes "second"
        // and leaves "first".
        for (const char *name : {"first", "second"})
            m_workspace.open(m_workspace.sqliteProfile(name));
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        window.shownType("OverflowTabRow")->forceActiveFocus(Qt::TabFocusReason);
        window.key(Qt::Key_Delete);
        QTRY_COMPARE(m_workspace.sessions.sessions.count(), 1);
        QVERIFY(window.shown("first"));
    }

    void goesFromPaneToPaneAndFromTabToTabByKeyboard()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("panes"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        run(editor, "SELECT 1 AS one");
        QTRY_VERIFY(window.shown("one"));
        QVERIFY(window.view.activeFocusItem()->inherits("QQuickTextEdit"));
        // F6 leads from the text to the grid, and Shift+F6 leads back.
        window.key(Qt::Key_F6);
        QVERIFY(window.shownType("ResultGrid")->isAncestorOf(window.view.activeFocusItem()));
        QTest::keyClick(&window.view, Qt::Key_F6, Qt::ShiftModifier);
        QVERIFY(window.view.activeFocusItem()->inherits("QQuickTextEdit"));

        editor.newTab();
        // The second of two tabs is current, so both keys go round the end: Page Down from the
        // last tab to the first, and Page Up from the first to the last.
        for (const auto &[key, tab] : {std::pair(Qt::Key_PageDown, 0), {Qt::Key_PageUp, 1}}) {
            QTest::keyClick(&window.view, key, Qt::ControlModifier);
            QCOMPARE(editor.currentIndex(), tab);
            // A focus left in the tab that has just been hidden would swallow the next keys.
            QVERIFY(window.view.activeFocusItem()->isVisible());
        }
    }

    void copiesFromTheGrid()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("copies"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        // The second row holds a NULL, which must be copied as an empty field. The bytes are
        // copied in the form in which they are shown.
        run(editor, "SELECT 'a' AS name, x'89504E47' AS picture UNION ALL SELECT 'b', NULL");
        QTRY_VERIFY(window.shown("0x89504e47"));
        const auto copied = [&window] {
            // Emptied first, so that what an earlier copy left behind cannot pass for a new one.
            QGuiApplication::clipboard()->clear();
            QTest::keyClick(&window.view, Qt::Key_C, Qt::ControlModifier);
            if (!QTest::qWaitFor([] { return !QGuiApplication::clipboard()->text().isEmpty(); }))
                qWarning("Nothing was copied");
            return QGuiApplication::clipboard()->text();
        };
        // The text lies two levels below the item that takes the keys, so this depends on how a
        // cell is built in QML.
        window.shown("0x89504e47")->parentItem()->parentItem()->forceActiveFocus();
        window.key(Qt::Key_Right);
        QCOMPARE(copied(), "0x89504e47");
        // As long as no row is marked, copying takes the current cell. Space marks the row, and
        // copying then gives whole rows with tabs between the fields and a line break at the end.
        window.key(Qt::Key_Down);
        window.key(Qt::Key_Space);
        QCOMPARE(copied(), "b\t\n");
        // The first row is marked after the second, yet it is copied first: the order of the table
        // counts, not that of marking.
        window.key(Qt::Key_Up);
        window.key(Qt::Key_Space);
        QCOMPARE(copied(), "a\t0x89504e47\nb\t\n");
        // The button goes with the selection, and the keys are for the rows again.
        QVERIFY(window.press("Deselect"));
        QTRY_VERIFY(window.view.activeFocusItem()->isVisible());
        QCOMPARE(copied(), "0x89504e47");

        QVERIFY(window.shownType("ResultSearchField"));
        window.shownType("ResultSearchField")->forceActiveFocus();
        window.type("PNG");
        QTRY_VERIFY(window.shown("No matches"));
    }

    // Whatever a tab's own switch says, the session's transaction holds its changes.
    void saysWhatIsNotCommitted()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("transaction"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        // The card's notes are read from its property, so each use first needs a card to be there;
        // hence the waits for it after the runs.
        const auto facts
            = [&window] { return window.shownType("ResultCard")->property("facts").toString(); };
        run(editor, "CREATE TABLE t (a)");
        QTRY_VERIFY(window.shownType("ResultCard"));
        QVERIFY(!facts().contains("Not committed yet.") && !window.shown("Transaction open"));
        editor.setAutoCommit(false);
        run(editor, "INSERT INTO t VALUES (1)");
        // The new tab has auto-commit on but joins the transaction that the first one opened. Its
        // insert is therefore just as uncommitted, and the card has to say so.
        editor.newTab();
        QVERIFY(window.shown("Transaction open"));
        run(editor, "INSERT INTO t VALUES (2)");
        QTRY_VERIFY(window.shownType("ResultCard"));
        QVERIFY(facts().contains("Not committed yet."));
        editor.commitTransaction();
        QTRY_VERIFY(!facts().contains("Not committed yet."));
        QVERIFY(!window.shown("Transaction open"));
        editor.setAutoCommit(false);
        run(editor, "INSERT INTO t VALUES (3)");
        editor.rollbackTransaction();
        QTRY_VERIFY(facts().contains("Rolled back."));
        QVERIFY(window.press("OK"));
        // A new run in the same tab replaces the result, and the note about the rollback must go
        // with it.
        run(editor, "INSERT INTO t VALUES (3)");
        QVERIFY(!facts().contains("Rolled back."));

        run(editor, "SELECT * FROM t");
        // With the editor hidden, the open transaction must still be visible and the commit within
        // reach.
        QVERIFY(window.press("Switch to Results Standalone"));
        QTRY_VERIFY(window.shown("Transaction open"));
        QVERIFY(window.press("Commit"));
        QTRY_VERIFY(!editor.isTransactionOpen() && !window.shown("Transaction open"));
    }

    void asksBeforeARefreshWrites()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("refreshed"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        ViewWindow window(m_ui);
        m_workspace.giveTo(window.view.engine());
        window.show("Korvel.Sessions", "WorkspaceHostScreen");
        run(editor, "CREATE TABLE t (a)");
        run(editor, "INSERT INTO t VALUES (1); SELECT a FROM t");
        // The script inserts a row before it reads. Cancel leaves the count at 1, and agreeing
        // runs the insert a second time, which makes it 2.
        for (const auto &[answer, rows] : {std::pair("Cancel", 1), std::pair("Run Again", 2)}) {
            editor.refresh();
            QTRY_VERIFY(window.shown("Run Again?"));
            window.choose("Cancel", answer);
            QTRY_VERIFY(!window.shown("Run Again?"));
            QTRY_COMPARE(editor.currentTab()->result().count(), rows);
        }

        // Nor may it end the transaction that another tab has opened since.
        run(editor, "BEGIN; ROLLBACK; SELECT a FROM t");
        editor.newTab();
        // The first tab's script contains a ROLLBACK. Refreshed without a question, it would undo
        // this DELETE, which belongs to another tab.
        run(editor, "BEGIN; DELETE FROM t");
        editor.selectTab(0);
        editor.refresh();
        QTRY_VERIFY(window.shown("Run Again?"));
        window.choose("Cancel", "Cancel");
        QVERIFY(editor.isTransactionOpen());
    }

    void explainRunsNothingElse()
    {
        DatabaseSession *session = m_workspace.open(m_workspace.sqliteProfile("plans"));
        QueryEditorState &editor = *m_workspace.editors.editorOf(session);
        run(editor, "CREATE TABLE t (a); INSERT INTO t VALUES (1)");
        // An EXPLAIN put before this text would cover the SELECT alone, and the DELETE would
        // really run. The whole text must be refused, and the row is still there afterwards.
        editor.currentTab()->document()->replaceText("SELECT 1; DELETE FROM t");
        editor.explainActiveTab();
        QTRY_COMPARE(m_ui.snackBar.text(), "Explain failed: only one statement can be explained.");
        QCOMPARE(run(editor, "SELECT a FROM t").count(), 1);
    }

private:
    // Closes the last tab, if it is the profile's, and opens it anew.
    QueryEditorState *reopened(const QJsonObject &profile)
    {
        WorkspaceSessionsNotifier &sessions = m_workspace.sessions.sessions;
        sessions.removeSessionAt(sessions.indexOfProfile(profile["id"].toString()));
        // The old editor has to be gone before the session opens again, so its deferred deletion
        // is carried out here. Pointers to it are invalid from now on, and callers go on with the
        // one returned.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        const int index = sessions.openSession(profile, false);
        return m_workspace.editors.editorOf(sessions.sessions().at(index).database);
    }

    ConnectionSettings makeProfile(const QString &engine) const
    {
        if (engine == "SQLite")
            return m_workspace.sqliteProfile("bank");
        const bool isPostgres = engine == "PostgreSQL";
        ConnectionSettings profile = isPostgres ? postgresProfile() : mariaDbProfile();
        // Every call creates a fresh database, so tests can use the same table names without
        // meeting each other's rows.
        profile.database = isPostgres ? PostgresServer::instance().createDatabase()
                                      : MariaDbServer::instance().createDatabase();
        return profile;
    }

    // What a second client reads.
    static QString stored(const QString &engine, const ConnectionSettings &profile)
    {
        const QString sql = "SELECT balance FROM account";
        // Just the database's name is taken from the profile. The port is ignored, so this also
        // works in tests that put a relay into it. Several rows come back as lines, which
        // allTabsShareOneTransaction() counts.
        if (engine == "PostgreSQL")
            return PostgresServer::instance().query(sql, profile.database).trimmed();
        if (engine == "MariaDB")
            return MariaDbServer::instance().query(sql, profile.database).trimmed();
        // For SQLite the database is a file and the second client is the sqlite3 program, which
        // has to be installed. If it cannot be started, the result is empty and the comparison
        // fails.
        QProcess client;
        client.start("sqlite3", {profile.database, sql});
        client.waitForFinished();
        return QString::fromUtf8(client.readAllStandardOutput()).trimmed();
    }

    // Must stay above m_ui, which refers to a part of it: members are initialised in the order in
    // which they are declared.
    WorkspaceFixture m_workspace;
    UiHolders &m_ui = m_workspace.ui;
};

QTEST_MAIN(TestWorkspace)
#include "tst_workspace.moc"
