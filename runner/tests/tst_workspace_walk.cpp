/*
 * Plays a user who types, clicks and drags in the running program, and compares what it shows with
 * what the database answers to witness(). initTestCase() fills a Shop for each of four engines and
 * saves its profile, which the program then offers by name. One walk goes through its steps in a
 * single program, closes it and looks in a second one for what was kept. The others follow a
 * connection whose database changes, and three sessions side by side. Steps build on the data that
 * earlier ones left, so their order counts.
 */
#include "database_steps.h"

#include <QStandardPaths>

// What the statements of this walk look like on one server.
struct Shop : Place
{
    QString slowDelete; // takes a minute
    QString running; // lists the statements that run, but for this one
    QString typingError; // what the server says to FORM in place of FROM
    int errorColumn = 10; // where it is shown
};

// A day in the workspace of the real program, with mouse and keyboard.
class TestWorkspaceWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    void runsStatementsAndKeepsThem_data();
    void runsStatementsAndKeepsThem();
    void runsWhereTheConnectionLeads();
    void keepsSessionsSideBySide();

private:
    static void runScript(ProgramProcess &program, const Shop &place);
    static void mistype(ProgramProcess &program, const Shop &place);
    static void cancelDelete(ProgramProcess &program, const Shop &place);
    static void endTransactions(ProgramProcess &program, const Shop &place);
    static void loadFromHistory(ProgramProcess &program, const Shop &place);

    QMap<QString, Shop> m_places;
};

static const QString editor("SQL EDITOR");

static QString formattedUpdate(int amount)
{
    return QString("UPDATE account\nSET balance = balance - %1").arg(amount);
}

static QString formattedScript(const Shop &place)
{
    // The text that runScript() expects once its script has run: the UPDATE in capitals and split
    // into lines, the select behind the comment just as it was typed. loadFromHistory() expects
    // the same text again.
    return QString("UPDATE item\nSET price = price + 1\nWHERE id = 1;\n"
                   "-- first; then read %1\nselect * from item order by id;")
        .arg(place.profile.name);
}

static Shop postgres()
{
    Shop place{placeOn(PostgresServer::instance(), "PostgreSQL")};
    // pg_sleep() is called for each row, so the three rows of item take 3 x 20 = 60 seconds. The
    // condition holds for all of them: a DELETE that is not stopped would empty the table.
    place.slowDelete = "DELETE FROM item WHERE pg_sleep(20) IS NOT NULL";
    // The pattern leaves this statement out, as it starts with SELECT. The state matters too,
    // because pg_stat_activity goes on showing the last query of a session that has become idle.
    place.running = "SELECT count(*) FROM pg_stat_activity WHERE query LIKE 'DELETE%' "
                    "AND state <> 'idle'";
    place.typingError = "syntax error at or near \"FORM\"";
    return place;
}

static Shop mariaDb()
{
    Shop place{placeOn(MariaDbServer::instance(), "MariaDB")};
    place.slowDelete = "DELETE FROM item WHERE sleep(20) = 0";
    place.running = "SELECT count(*) FROM information_schema.processlist "
                    "WHERE info LIKE 'DELETE%'";
    place.typingError = QString("You have an error in your SQL syntax; check the manual that "
                                "corresponds to your %1 server version for the right syntax to use "
                                "near 'FORM item' at line 3")
                            .arg(MariaDbServer::isMySql() ? "MySQL" : "MariaDB");
    return place;
}

static Shop sqliteFile()
{
    Shop place{placeInFile()};
    place.slowDelete = "DELETE FROM item WHERE (WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL "
                       "SELECT i + 1 FROM n WHERE i < 1000000000) SELECT count(*) FROM n) > id";
    // BEGIN IMMEDIATE asks for the write lock of the file and is refused while the DELETE of
    // another connection holds it. When nobody writes, the lock is given back at once and the
    // answer is 0, as from the counts of the other engines.
    place.running = "BEGIN IMMEDIATE; ROLLBACK; SELECT 0"; // only one may write at a time
    place.typingError = "near \"FORM\": syntax error";
    return place;
}

static Shop sqlServer()
{
    Shop place{placeOn(TdsServer::instance(), "MSSQL")};
    place.slowDelete = sqliteFile().slowDelete; // which is what the stand-in has behind it
    place.running = "SELECT count(*) FROM sys.dm_exec_requests WHERE command = 'DELETE'";
    place.typingError = "Incorrect syntax: near \"FORM\": syntax error.";
    place.errorColumn = 1; // the server tells the line alone
    return place;
}

void TestWorkspaceWalk::initTestCase()
{
    m_places = {{"PostgreSQL", postgres()},
                {"MariaDB", mariaDb()},
                {"SQLite", sqliteFile()},
                {"MSSQL", sqlServer()}};
    QStringList mails;
    // Both places of %1 take the same number, so id 7 becomes (7, 'mail 7'). The ids run from 1 to
    // 200 without a gap, which lets keepsSessionsSideBySide() work out its row counts.
    for (int id = 1; id <= 200; ++id)
        mails += QString("(%1, 'mail %1')").arg(id);
    for (const Shop &place : std::as_const(m_places)) {
        place.witness("CREATE TABLE item (id INT PRIMARY KEY, name VARCHAR(20), price INT);"
                      "INSERT INTO item VALUES (1, 'pen', 2), (2, 'ink', 7), (3, 'paper', 4);"
                      "CREATE TABLE account (id INT PRIMARY KEY, balance INT);"
                      "INSERT INTO account VALUES (1, 500);"
                      "CREATE TABLE mail (id INT PRIMARY KEY, subject VARCHAR(20));"
                      "INSERT INTO mail VALUES "
                      + mails.join(","));
        QVERIFY(saveProfile(place.profile));
    }
}

void TestWorkspaceWalk::runsStatementsAndKeepsThem_data()
{
    addRowsWithSqlServer();
}

void TestWorkspaceWalk::runsStatementsAndKeepsThem()
{
    QFETCH(QString, engine);
    const Shop place = m_places[engine];
    // The tab, the lower case and the two spaces at the end must come back unchanged. This text is
    // typed but not executed, so nothing has formatted it.
    const QString lastWords("-- to do\n\tselect 1  ");
    {
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.click(place.profile.name));
        QVERIFY(program.shows("CONNECTED"));
        QVERIFY(program.focuses(editor));
        // The steps share one editor and one database, and each starts from what the last one
        // left. A QVERIFY that fails inside a step returns from that step alone, so a bare call
        // would let the walk go on.
        STEP(runScript(program, place));
        STEP(mistype(program, place));
        STEP(cancelDelete(program, place));
        STEP(endTransactions(program, place));

        // The button beside the tab moves when the tab takes its title from the text.
        QVERIFY(program.shows("account"));
        QVERIFY(program.click("New query tab"));
        QVERIFY(program.focuses(editor));
        QVERIFY(program.openMenu("Query 2"));
        QVERIFY(program.click("Rename"));
        QVERIFY(program.focuses("Tab name"));
        program.type("Tomorrow");
        program.press({"Return"});
        QVERIFY(program.shows("Tomorrow"));
        QVERIFY(program.focuses(editor));
        program.type(lastWords);
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }
    // The first program is gone by now, as its block has ended. What this one shows of the tabs
    // must therefore have been kept outside the process.
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    QVERIFY(program.click(place.profile.name));
    QVERIFY(program.shows("CONNECTED"));
    // The last statement run in the first tab. Its effect was rolled back, but the text stays, in
    // the form it got when it was executed.
    QVERIFY(program.holds(editor, formattedUpdate(50)));
    QVERIFY(program.click("Tomorrow"));
    QVERIFY(program.holds(editor, lastWords));
    QVERIFY(program.focuses(editor));
    STEP(loadFromHistory(program, place));
    // Loading from the history replaced the whole text in one step, so a single undo brings the
    // unfinished words back.
    program.press({"ctrl+z"});
    QVERIFY(program.holds(editor, lastWords));
    QCOMPARE(place.witness("SELECT balance FROM account"), "400");
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

void TestWorkspaceWalk::runScript(ProgramProcess &program, const Shop &place)
{
    const QString script = QString("update item set price = price + 1 where id = 1;\n"
                                   "-- first; then read %1\n"
                                   "select * from item order by id;")
                               .arg(place.profile.name);
    program.type(script);
    QVERIFY(program.holds(editor, script));
    QVERIFY(program.click("Execute"));
    QVERIFY(program.shows("3 rows"));
    QVERIFY(program.shows("paper"));
    // For SQLite the database is a path, of which the program shows the file name alone. The name
    // of a database on a server has no folder and passes through unchanged.
    QVERIFY(program.shows("· " + QFileInfo(place.profile.database).fileName()));
    QVERIFY(program.shows("· *ms"));
    // The pen cost 2 at first. A price of 3 shows that the UPDATE ran exactly once, although the
    // result on display belongs to the select.
    QCOMPARE(place.witness("SELECT price FROM item WHERE id = 1"), "3");
    QVERIFY(program.holds(editor, formattedScript(place)));
    QVERIFY(program.focuses(editor));
    program.type(" -- "); // goes on where it was left
    QVERIFY(program.holds(editor, formattedScript(place) + " -- "));
    // The first undo takes back the four signs just typed, the second the formatting, which leaves
    // the script as it was entered.
    program.press({"ctrl+z", "ctrl+z"});
    QVERIFY(program.holds(editor, script));
}

void TestWorkspaceWalk::mistype(ProgramProcess &program, const Shop &place)
{
    program.press({"ctrl+a"});
    program.type("-- all\n-- of it\nSELECT * FORM item");
    program.press({"ctrl+Return"});
    QVERIFY(program.holds(
        "SQL Error", place.typingError + QString("\nLine 3, column %1").arg(place.errorColumn)));
}

void TestWorkspaceWalk::cancelDelete(ProgramProcess &program, const Shop &place)
{
    QVERIFY(program.focuses(editor));
    program.press({"ctrl+a"});
    program.type(place.slowDelete);
    program.press({"ctrl+Return"});
    // Cancel may be pressed only when the server is really at work on the DELETE. Otherwise the
    // click could come before the statement and the step would prove nothing.
    QTRY_VERIFY(place.witness(place.running) != "0");
    QVERIFY(program.click("Cancel"));
    QVERIFY(program.hides("Executing SQL Query"));
    // Compared without waiting: once the dialog is gone, the statement must have ended on the
    // server too. The three rows below show that nothing of it was kept.
    QCOMPARE(place.witness(place.running), "0");
    QCOMPARE(place.witness("SELECT count(*) FROM item"), "3");
}

void TestWorkspaceWalk::endTransactions(ProgramProcess &program, const Shop &place)
{
    const QString balance("SELECT balance FROM account");
    QVERIFY(program.click("Auto Commit"));
    QVERIFY(program.focuses("Auto Commit"));
    // The click on the switch moved the focus there, so the editor has to be clicked before
    // anything is typed.
    QVERIFY(program.click(editor));
    program.press({"ctrl+a"});
    program.type("UPDATE account SET balance = balance - 100");
    program.press({"ctrl+Return"});
    QVERIFY(program.holds("SQL Success", formattedUpdate(100)));
    // The program already reports success, but witness() asks from outside its transaction and
    // still sees 500. Only the Commit below turns this into 500 - 100 = 400.
    QCOMPARE(place.witness(balance), "500");
    QVERIFY(program.click("Commit"));
    QVERIFY(program.shows("Transaction committed successfully"));
    QCOMPARE(place.witness(balance), "400");

    QVERIFY(program.focuses(editor));
    program.press({"ctrl+a"});
    program.type("UPDATE account SET balance = balance - 50");
    program.press({"ctrl+Return"});
    QVERIFY(program.holds("SQL Success", formattedUpdate(50)));
    QVERIFY(program.click("Rollback"));
    QVERIFY(program.shows("Transaction Rolled Back"));
    // The notice about the rollback has to be closed before the walk goes on with the tabs. The
    // balance stays at 400, not 350.
    program.press({"Return"});
    QVERIFY(program.hides("Transaction Rolled Back"));
    QCOMPARE(place.witness(balance), "400"); // and once more when the walk ends
}

void TestWorkspaceWalk::loadFromHistory(ProgramProcess &program, const Shop &place)
{
    QVERIFY(program.click("History"));
    QVERIFY(program.focuses("Search queries..."));
    QVERIFY(program.shows("UPDATE account*"));
    // The script carries the name of its place in a comment, "then read PostgreSQL" for example,
    // so these words find it and leave the updates out. Waiting until those are hidden makes sure
    // that the buttons clicked next belong to the filtered list.
    program.type("read " + place.profile.name);
    QVERIFY(program.hides("UPDATE account*"));
    QVERIFY(program.click("Add Bookmark"));
    QVERIFY(program.shows("Remove Bookmark"));
    QVERIFY(program.click("Load to Editor"));
    QVERIFY(program.hides("Query History"));
    QVERIFY(program.holds(editor, formattedScript(place)));
    QVERIFY(program.focuses(editor));
}

// A database that is corrected or changed in the form is the one where the next run lands.
void TestWorkspaceWalk::runsWhereTheConnectionLeads()
{
    ConnectionSettings profile = m_places["PostgreSQL"].profile;
    // The first is the database that the profile should have named, the second a new one. The
    // first program corrects the name after a failed connection, the second changes it while
    // connected.
    const QStringList databases{profile.database, PostgresServer::instance().createDatabase()};
    profile.name = "Mistyped";
    profile.database = "nowhere";
    QVERIFY(saveProfile(profile));
    // Answers with a bool because QVERIFY returns without a value and does not fit in here. The
    // callers check the answer.
    const auto changeDatabase = [](ProgramProcess &program, const QString &name) {
        if (!program.click("Database Name") || !program.focuses("Database Name"))
            return false;
        program.press({"ctrl+a"});
        program.type(name);
        program.press({"ctrl+s"});
        return program.shows("CONNECTED") && program.focuses(editor);
    };
    {
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.click(profile.name));
        QVERIFY(program.shows("Connection Failed"));
        QVERIFY(program.click("Edit Settings"));
        QVERIFY(changeDatabase(program, databases[0]));
        // The server joins 'in ' to the name, so neither the statement in the editor nor the field
        // of the form can pass for the result.
        STEP(runInEditor(program, "SELECT 'in ' || current_database()"));
        QVERIFY(program.shows("in " + databases[0]));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    QVERIFY(program.click(profile.name));
    QVERIFY(program.shows("CONNECTED"));
    QVERIFY(program.click("Edit Connection"));
    QVERIFY(changeDatabase(program, databases[1]));
    STEP(runInEditor(program, "SELECT 'in ' || current_database()"));
    QVERIFY(program.shows("in " + databases[1]));
}

static QStringList shownMails(const ProgramProcess &program)
{
    QStringList mails;
    // Compares the rows now in sight with those of the call before and keeps the new ones. If the
    // view still moves, the lists differ and the wait goes on; two equal lists in a row end it.
    // They are sorted, so the order in which names arrive does not matter. When the view does not
    // settle in time, the answer is an empty list.
    const auto rest = [&] {
        QStringList now = program.names().filter("mail ");
        now.sort();
        return now == std::exchange(mails, now);
    };
    return QTest::qWaitFor(rest) ? mails : QStringList();
}

void TestWorkspaceWalk::keepsSessionsSideBySide()
{
    // This changes the map that all tests share. It does no harm here, as Qt Test runs the slots
    // in the order of their declaration and this is the last.
    m_places.remove("MSSQL"); // three are enough
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    struct Tab
    {
        QString name;
        QString text;
        QStringList rows; // of its result, as far as they are in sight
    };
    QList<Tab> tabs;
    for (const Shop &place : std::as_const(m_places)) {
        // Each tab gets a result of its own size: with no tab yet, id < 200 gives 199 rows, then
        // id < 199 gives 198 and id < 198 gives 197. A mix-up of tabs would show in the text and
        // in the count.
        Tab tab{place.profile.name,
                QString("SELECT *\nFROM mail\nWHERE id < %1").arg(200 - tabs.size()),
                {}};
        if (tabs.isEmpty()) {
            QVERIFY(program.click(tab.name));
        } else {
            QVERIFY(program.click("Open new connection"));
            QVERIFY(program.focuses("Search databases, SSH, storage..."));
            program.type(tab.name);
            program.press({"Return"});
        }
        QVERIFY(program.shows(place.address() + " · *"));
        QVERIFY(program.focuses(editor));
        program.press({"ctrl+a"});
        program.type(tab.text);
        program.press({"ctrl+Return"});
        QVERIFY(program.shows(QString("%1 rows").arg(199 - tabs.size())));
        // The distance grows from 3 to 4 and 5, so the tabs rest at different places. That "mail
        // 1" is out of sight below proves that the list has moved.
        QVERIFY(program.scrollDown("mail 2", 3 + int(tabs.size())));
        // Heard behind the wheel, so that all of it has been heard.
        for (const QString &field : {QString("Search results..."), editor})
            QVERIFY(program.click(field) && program.focuses(field));
        tab.rows = shownMails(program);
        QVERIFY(!tab.rows.contains("mail 1") && tab.rows.size() > 2);
        tabs.append(tab);
    }
    const auto isAsLeft = [&](const Tab &tab) {
        if (!program.click(tab.name) || !program.holds(editor, tab.text)
            || !program.focuses(editor))
            return false;
        const QStringList rows = shownMails(program);
        if (rows != tab.rows)
            qInfo() << rows << "in place of" << tab.rows;
        return rows == tab.rows;
    };
    for (const Tab &tab : tabs)
        QVERIFY2(isAsLeft(tab), qPrintable(tab.name));

    QVERIFY(program.drag(tabs[0].name, tabs[2].name));
    // Only the order on the screen changes. The list here keeps the order of opening, and the tabs
    // are found by name.
    QTRY_VERIFY(program.placeOf(tabs[0].name).x() > program.placeOf(tabs[2].name).x());

    // What runs in one never holds up the others, and ends with its tab, if the user says so.
    const Shop &busy = m_places.last();
    // The map is sorted by key, so with MSSQL removed its last place is SQLite, which was also
    // opened last as tabs[2]. The two must stay the same place for the checks below.
    QVERIFY(isAsLeft(tabs[2]));
    program.press({"ctrl+a"});
    program.type(busy.slowDelete);
    program.press({"ctrl+Return"});
    QVERIFY(program.shows("Executing SQL Query"));
    QVERIFY(isAsLeft(tabs[0]));
    QVERIFY(program.click("Close", tabs[2].name));
    QVERIFY(program.shows("Query Running"));
    QVERIFY(program.click("Stop"));
    QVERIFY(program.hides(tabs[2].name));
    QVERIFY(isAsLeft(tabs[1]));
    QVERIFY(isAsLeft(tabs[0]));
    // Here the end of the DELETE is waited for, since the tab may vanish before the database has
    // let go of the statement.
    QTRY_COMPARE(busy.witness(busy.running), "0");
}

WALK_MAIN(TestWorkspaceWalk)
#include "tst_workspace_walk.moc"
