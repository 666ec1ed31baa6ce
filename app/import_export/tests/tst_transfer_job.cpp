/*
 * Drives imports and exports the way a user would, by menus, typing and key presses, against
 * PostgreSQL, SQLite and MariaDB. Outcomes are read from the snack bar, from the database itself
 * and from the written files. The last two tests go past the pages and call the job directly,
 * because they break or stall a connection at a chosen moment. The tests share one window, one set
 * of jobs and one temporary folder, so the pages must be registered before the first test and
 * sessions are closed after each.
 */
#include "import_export/transfer_jobs.h"
#include "testing/fixtures/tree_window.h"
#include "testing/servers/relay.h"
#include "ui/module_file.h"

#include <QTemporaryDir>

// Imports and exports from the tree's menus, in the program's own pages.
class TestTransferJob : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    // Qt Test runs this after a failed test too, so a check that returns early leaves no session
    // open for the next one.
    void cleanup() { m_workspace.sessions.sessions.closeAll(); }

    void importsAScript();
    void exportsADatabase();
    void fillsATableWholeOrNotAtAll();
    void keepsRunningUntilToldToStop();
    void tellsThatALostExportWroteNothing();
    void tellsWhatStaysOfAScriptThatHangs();

private:
    // Replaces a file of the same name and returns its full path. The file is closed by the time
    // the caller has the path, so the content is on disk for the import. A failure ends the whole
    // program, since QVERIFY cannot return from a function with a result.
    QString write(const QString &name, const QByteArray &content)
    {
        QFile file(m_folder.filePath(name));
        if (!file.open(QFile::WriteOnly) || file.write(content) != content.size())
            qFatal("The file cannot be written");
        return file.fileName();
    }

    // The order matters: the two references point into m_tree, and m_jobs is built from
    // m_workspace. Destruction runs backwards, so the jobs go before the workspace they use.
    TreeWindow m_tree;
    WorkspaceFixture &m_workspace = m_tree.workspace;
    ViewWindow &m_window = m_tree.window;
    TransferJobs m_jobs{m_workspace.sessions.parts, m_workspace.ui};
    QTemporaryDir m_folder;
};

void TestTransferJob::initTestCase()
{
    setEngineObject(m_window.view.engine(), &m_jobs);
    m_jobs.askBeforeClosing(m_workspace.sessions.closing);
    m_workspace.ui.pageRegistry.add("importExport.import",
                                    moduleFile(u"ImportExport", u"ImportDialog"));
    m_workspace.ui.pageRegistry.add("importExport.exportDatabase",
                                    moduleFile(u"ImportExport", u"ExportDatabaseDialog"));
    m_workspace.ui.pageRegistry.add("importExport.exportRows",
                                    moduleFile(u"ImportExport", u"ExportTableDataDialog"));
}

void TestTransferJob::importsAScript()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    m_tree.show();
    m_tree.choose(session, m_tree.profile.database, "Import Database...");
    QTRY_VERIFY(m_window.shown("Import Database"));
    m_window.key(Qt::Key_Return);
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Please select a file to import");
    // The third statement fails because x is no column, while the first two stay: a script is not
    // undone as a whole, unlike the rows of a data file.
    m_window.type(
        write("a.sql", "CREATE TABLE item (a int);\nINSERT INTO item VALUES (1);\nSELECT x;"));
    m_window.key(Qt::Key_Return);
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "1 of 3 statements failed.");
    QCOMPARE(m_tree.stored("SELECT a FROM item"), "1");
    const TransferJob *job = m_jobs.jobOf(session);
    QVERIFY(job); // a new one: the run is over
    m_window.key(Qt::Key_Escape);
    QTRY_VERIFY(!m_window.shown("Import Database"));
    m_tree.activate(session, "Tables");
    m_tree.rowOf(session, "item");
}

void TestTransferJob::exportsADatabase()
{
    DatabaseSession *session = m_tree.open("SQLite");
    m_tree.stored("CREATE TABLE item (a int); INSERT INTO item VALUES (1)");
    m_tree.show();
    const QString database = m_workspace.explorers.explorerOf(session)->rows()->rows()[0].text;
    m_tree.choose(session, database, "Export Database...");
    QTRY_VERIFY(m_window.shown("Export Database"));
    m_window.key(Qt::Key_Return);
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Please choose an output path");
    // The old content only serves to make the path exist, so that the question about replacing it
    // comes up.
    const QString path = write("c.sql", "old");
    m_window.type(path);
    m_window.key(Qt::Key_Return);
    QTRY_VERIFY(m_window.shown("Replace")); // a typed path that exists
    // Refusing must leave the export page usable: the next Return asks the same question again.
    m_window.key(Qt::Key_Escape);
    QTRY_VERIFY(!m_window.shown("Replace"));
    m_window.key(Qt::Key_Return);
    QVERIFY(m_window.press("Replace"));
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Database exported to " + path);
    QFile file(path);
    QVERIFY(file.open(QFile::ReadOnly)
            && file.readAll().contains("INSERT INTO \"item\" (\"a\") VALUES (1);\n"));
    QVERIFY(m_window.press("Close"));
    QTRY_VERIFY(!m_window.shown("Export Database"));
}

void TestTransferJob::fillsATableWholeOrNotAtAll()
{
    DatabaseSession *session = m_tree.open("MariaDB");
    m_tree.stored("CREATE TABLE item (price INT, note TEXT)");
    m_tree.show();
    m_tree.activate(session, "Tables");
    m_tree.choose(session, "item", "Import Data...");
    QTRY_VERIFY(m_window.shown("Import Data"));
    QVERIFY(m_window.shown("If a row fails, nothing is imported."));
    const QString path = write("d.csv", "price\n1\n2\nthree\n");
    m_window.type(path);
    m_window.key(Qt::Key_Return);
    QTRY_VERIFY(m_workspace.ui.snackBar.text().startsWith("Import failed: line 4, column price: "));
    QVERIFY(m_workspace.ui.snackBar.text().endsWith("\nNothing was imported."));
    QCOMPARE(m_tree.stored("SELECT COUNT(*) FROM item"), "0");

    // The page still holds this path, so the corrected file needs no typing.
    write("d.csv", "price\n1\n2\n3\n");
    m_window.setPressingTwice(true);
    // Jobs are children of their session, so they can be looked up without asking for one. No job
    // at all counts as not running.
    const auto isRunning = [session] { // jobOf() would end that of the page
        return std::ranges::any_of(session->findChildren<TransferJob *>(), &TransferJob::isRunning);
    };
    // The second press comes after the run has ended and must not start another. Two passes of 3
    // rows make 6; a repeated run would show as a higher count.
    for (const bool byKey : {false, true}) {
        const auto press = [&] { byKey ? m_window.key(Qt::Key_Return) : m_window.click("Import"); };
        press();
        QTRY_VERIFY(!isRunning());
        press(); // of a double one
        QVERIFY(!isRunning());
    }
    m_window.setPressingTwice(false);
    QCOMPARE(m_tree.stored("SELECT COUNT(*) FROM item"), "6");
    QTRY_COMPARE(m_workspace.editors.editorOf(session)->currentTab()->result().count(), 6);
    QVERIFY(m_window.press("Close"));
    QTRY_VERIFY(!m_window.shown("Import Data"));

    m_tree.choose(session, "item", "Export Data...");
    QTRY_VERIFY(m_window.shown("Export Data"));
    const QString output = m_folder.filePath("e.csv");
    m_window.type(output);
    m_window.key(Qt::Key_Return);
    QTRY_COMPARE(m_workspace.ui.snackBar.text(), "Exported 6 rows to " + output);
    QFile file(output);
    QVERIFY(file.open(QFile::ReadOnly));
    // The import named only price, so note is null and comes out as nothing after the comma.
    QCOMPARE(file.readAll(), "price,note\n1,\n2,\n3,\n1,\n2,\n3,\n");
    QVERIFY(m_window.press("Close"));
}

void TestTransferJob::keepsRunningUntilToldToStop()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    m_tree.show();
    m_tree.choose(session, m_tree.profile.database, "Import Database...");
    QTRY_VERIFY(m_window.shown("Import Database"));
    m_window.type(write("b.sql", "CREATE TABLE item (a int);\nSELECT pg_sleep(60);"));
    m_window.key(Qt::Key_Return);
    // The pattern is tied to the start of the query, so this counting query, which starts with
    // "SELECT count", does not count itself. The database name keeps out sleepers elsewhere on the
    // server.
    const QString sleepers = "SELECT count(*) FROM pg_stat_activity WHERE query LIKE "
                             "'SELECT pg_sleep%' AND state = 'active' AND datname = "
                             "current_database()";
    QTRY_COMPARE(m_tree.stored(sleepers), "1");
    m_window.key(Qt::Key_Escape);
    QTRY_COMPARE(m_workspace.ui.snackBar.text(),
                 "Import process is running. Please do not close this page.");

    m_workspace.sessions.closing.closeSession(m_workspace.sessions.sessions.sessions()[0].id);
    QTRY_VERIFY(m_window.shown("Import Running"));
    QVERIFY(m_window.shown("Closing stops the import into " + m_tree.profile.database + "."));
    // Return must land on the harmless answer; the count after it shows that the statement
    // survived both Escape and this question.
    QTRY_COMPARE(m_window.focused(), "Keep Running");
    m_window.key(Qt::Key_Return);
    QTRY_VERIFY(!m_window.shown("Import Running"));
    QCOMPARE(m_tree.stored(sleepers), "1");

    QVERIFY(m_window.press("Cancel"));
    QTRY_COMPARE(m_workspace.ui.snackBar.text(),
                 "Cancelled at line 2. What ran before it stays done.");
    // The server itself must have stopped the statement, long before its 60 seconds are over.
    QTRY_COMPARE(m_tree.stored(sleepers), "0");
    QVERIFY(m_window.press("Close"));
    QTRY_VERIFY(!m_window.shown("Import Database"));
}

void TestTransferJob::tellsThatALostExportWroteNothing()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    // Creating the view does not sleep; reading it does, which holds the export open long enough
    // to be cut off.
    m_tree.stored("CREATE VIEW slow AS SELECT 1 AS a FROM pg_sleep(60)");
    TransferJob *job = m_jobs.jobOf(session);
    job->exportRows(m_folder.filePath("lost.csv"), {}, m_tree.profile.database, "public", "slow",
                    "csv", ",", true);
    // Begins at FROM so that counting and terminating pick the same backends. Neither query
    // sleeps, so neither picks itself.
    const QString sleeper = " FROM pg_stat_activity WHERE wait_event = 'PgSleep' "
                            "AND datname = current_database()";
    QTRY_COMPARE(m_tree.stored("SELECT count(*)" + sleeper), "1");
    m_tree.stored("SELECT pg_terminate_backend(pid)" + sleeper);
    QTRY_COMPARE(job->endText(), "Export failed: Connection lost. No file was written.");
}

void TestTransferJob::tellsWhatStaysOfAScriptThatHangs()
{
    m_tree.open("PostgreSQL");
    const QString other = PostgresServer::instance().createDatabase();
    const auto port = quint16(m_tree.profile.port);
    // Runs a script through a relay that stalls once the other database's name goes to the server,
    // which is in the middle of \connect. The stall is set up after the session has opened, and
    // the cancel waits for it. Gives the job's closing text, or "still running" if the job does
    // not end in time.
    const auto cancelWhileEntering = [&](const QByteArray &begin) {
        Relay relay(port);
        m_tree.profile.port = relay.port();
        TransferJob *job = m_jobs.jobOf(m_tree.open());
        relay.breakAfter(Relay::ToServer, other.toUtf8(), Relay::Stall);
        job->importScript(write("entering.sql", begin + "\\connect " + other.toUtf8() + "\n"),
                          m_tree.profile.database, {});
        if (QTest::qWaitFor([&relay] { return relay.isStalled(); }))
            job->cancel();
        return QTest::qWaitFor([job] { return !job->isRunning(); }) ? job->endText()
                                                                    : QString("still running");
    };
    // A comment alone runs nothing before \connect, so nothing can stay; the CREATE TABLE below is
    // already committed by then.
    QCOMPARE(cancelWhileEntering("-- \n"), "Cancelled. Nothing was imported.");
    QCOMPARE(cancelWhileEntering("CREATE TABLE item (a int);\n"),
             "Cancelled. What was committed before it stays done.");
    // The profile still names the port of a relay that is gone. The count of 0 then proves that
    // the table exists, empty.
    m_tree.profile.port = port;
    QCOMPARE(m_tree.stored("SELECT count(*) FROM item"), "0");
}

QTEST_MAIN(TestTransferJob)
#include "tst_transfer_job.moc"
