/*
 * Follows one user over several starts of the program: the introduction and the tours, then a
 * start without them, and finally the offers of a newer version. The tests build on each other in
 * the order of their declaration: the first leaves the connection that the second opens, and the
 * version skipped in the fourth is the one the fifth asks about. A small web server in the test
 * object plays the update service. The fourth test puts its address into the environment, where
 * the later programs find it too.
 */
#include "connection_steps.h"
#include "testing/servers/web_answer.h"

#include <QTemporaryDir>
#include <QTest>

// Somebody new in front of the real program, with the keyboard: its introduction, its tours, and
// later a newer version.
class TestNewUser : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void isLedThroughTheProgram()
    {
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start(ProgramProcess::New));
        for (const char *button : {"Continue", "Get Started", "Get Started"}) {
            QVERIFY(program.focuses(button));
            program.press({"Return"});
        }

        QVERIFY(program.shows("Step 1 of 2"));
        QVERIFY(program.focuses("Next"));
        program.press({"Return"});
        QVERIFY(program.focuses("Finish"));
        program.press({"Return"});
        QVERIFY(program.hides("Skip Tutorial"));

        QVERIFY(openNewDatabaseFile(program, "Notes"));
        // The tour of an open session has six steps. The loop leaves steps 1 to 5 with Next; the
        // sixth has Finish in its place and is handled below.
        for (int step = 1; step < 6; ++step) {
            QVERIFY(program.shows(QString("Step %1 of 6").arg(step)));
            QVERIFY(program.focuses("Next"));
            program.press({"Return"});
        }
        QVERIFY(program.focuses("Finish"));
        program.press({"Return"});
        QVERIFY(program.focuses("SQL EDITOR"));
        QVERIFY(!program.usesNetwork());
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    void seesNoTourAgain()
    {
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.shows("Notes"));
        QVERIFY(program.tabTo("Notes"));
        program.press({"Return"});
        QVERIFY(program.shows("CONNECTED"));
        QVERIFY(program.focuses("SQL EDITOR"));
        // Something that should not come cannot be waited for. A late tour gets a second to
        // appear; it would then take the focus, and the typed text would not arrive in the editor.
        QTest::qWait(1000);
        program.type("SELECT 1");
        QVERIFY(program.holds("SQL EDITOR", "SELECT 1"));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    void readsWhatThisCopyDoesNot()
    {
        // This has to run before KORVEL_UPDATE_CONFIG_URL is set below: qputenv holds for the rest
        // of this process, and for the programs it starts.
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(openUpdateRow(program, "Show Details"));
        program.press({"Tab"}); // to the same button below the row
        QVERIFY(program.shows("This copy does not look for updates."));
        QVERIFY(program.click("Support"));
        QVERIFY(program.shows("No support service"));
        QVERIFY(!program.usesNetwork());
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    void letsTheBrowserFetchANewVersion()
    {
        const QTemporaryDir folder;
        const QString opened = folder.filePath("opened");
        QFile browser(folder.filePath("xdg-open"));
        QVERIFY(browser.open(QFile::WriteOnly));
        // Takes the place of the browser and appends its arguments to a file as one line. Opening
        // the address twice would give two lines, and the comparison below would fail.
        browser.write("#!/bin/sh\necho \"$@\" >> " + opened.toLocal8Bit() + '\n');
        browser.close();
        // A script must be readable as well as executable, since the shell opens it to read its
        // text.
        browser.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
        // Placed first, the folder wins over the system's own xdg-open. The entry stays in PATH
        // after the folder is gone, and later searches simply pass over it.
        qputenv("PATH", folder.path().toLocal8Bit() + ':' + qgetenv("PATH"));
        qputenv("KORVEL_UPDATE_CONFIG_URL", m_web.address().toLatin1());
        offer("");

        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.shows("Update Available!"));
        QVERIFY(program.shows("Your browser opens download.example.com."));
        QVERIFY(program.tabTo("Update"));
        program.press({"Return"});
        // Reads the file anew on each call. Until the script has run there is no file, and the
        // empty result keeps QTRY_COMPARE trying.
        const auto addresses = [&opened] {
            QFile file(opened);
            return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
        };
        QTRY_COMPARE(addresses(), "https://download.example.com/korvel?from=app\n");
        QVERIFY(program.tabTo("Skip This Version"));
        program.press({"Return"});
        QVERIFY(program.hides("Update Available!"));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    void offersASkippedVersionWhenAsked()
    {
        const int before = m_web.answers();
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        // The program asks once by itself at the start. Waiting for that answer keeps it apart
        // from the one that the button brings.
        QTRY_COMPARE(m_web.answers(), before + 1);
        QVERIFY(openUpdateRow(program, "Check"));
        QVERIFY(program.shows("Version 9.1 skipped"));
        // The focus is still on the button. Asked for by hand, a skipped version is offered again.
        program.press({"Return"});
        QVERIFY(program.shows("Update Available!"));
        program.press({"Escape"});
        QVERIFY(program.hides("Update Available!"));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    void closesBelowAForcedUpdate()
    {
        offer(", \"force_update\": true");
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.shows("Forced Update!"));
        // None of these keys may get rid of the offer. The half second gives a wrong reaction time
        // to show, and after it the window itself must still close.
        program.press({"Escape", "Return", "Escape"});
        QTest::qWait(500);
        QVERIFY(program.shows("Forced Update!"));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

private:
    void offer(const QByteArray &more)
    {
        // The addition goes in just before the closing brace, so it must be empty or begin with a
        // comma, as the one for the forced update does.
        m_web.answer("{\"latest_version\": \"9.1\", \"urls\": {\"linux\": "
                     "\"https://download.example.com/korvel?from=app\"}"
                     + more + '}');
    }

    // To the end of the settings, at a button of the row or beside it.
    static bool openUpdateRow(ProgramProcess &program, const QString &button)
    {
        // The chain stops at the first step that fails. Waiting for the focus on the menu first
        // means that the click meets a window that is ready.
        return program.focuses("Databases") && program.click("Settings")
            && program.shows("Dark Mode") && program.tabTo(button);
    }

    // Lives as long as the test object, so its address stays good from test to test and its count
    // of answers runs on. That is why the count is compared with an earlier one and not with 1.
    WebAnswer m_web;
};

QTEST_MAIN(TestNewUser)
#include "tst_new_user.moc"
