/*
 * Walks through the support pages of the real program, with a test backend for accounts and
 * tickets and a local S3 server for attachments. The first test signs in, files a ticket with a
 * picture, trades messages with an admin whose reply is written straight into the database, and
 * resolves the ticket. The second starts the program again on the session and ticket that the
 * first has left, so it can't run alone. A script named xdg-open, first in PATH, writes down the
 * addresses that the program hands to the browser.
 */
#include "program_process.h"
#include "testing/backend/test_backend.h"
#include "testing/servers/file_servers.h"

#include <QDir>
#include <QImage>
#include <QTemporaryDir>
#include <QTest>

// Steps check for themselves; a failed one ends the walk.
#define STEP(step) \
    do { \
        step; \
        if (QTest::currentTestFailed()) \
            return; \
    } while (false)

// A user gets help, in the real program: from the first ticket to the resolved one.
class TestSupportWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    void getsHelp();
    void keepsTicketsFromOthers();

private:
    void signIn(ProgramProcess &program, const QString &email);
    static void choose(ProgramProcess &program, const QString &file);
    QByteArray opened() const;

    TestBackend &backend = TestBackend::instance();
    // Holds the xdg-open script and the file it writes to; both go when the test object does.
    QTemporaryDir m_folder;
};

void TestSupportWalk::initTestCase()
{
    // The variables have to be in place before a test starts the program, which inherits them from
    // this process.
    QStringList settings = backend.environment();
    settings += {"KORVEL_SUPPORT_STORE_HOST=http://127.0.0.1:"
                     + QString::number(S3Server::instance().port()),
                 "KORVEL_SUPPORT_STORE_BUCKET=" + S3Server::bucket(),
                 "KORVEL_SUPPORT_STORE_REGION=us-east-1",
                 "KORVEL_SUPPORT_STORE_KEY_ID=" + S3Server::accessKey(),
                 "KORVEL_SUPPORT_STORE_SECRET=" + S3Server::secretKey()};
    // Splits at the first "=" only: "KEY=a=b" gives the name "KEY" and the value "a=b", so a
    // secret that contains the sign stays whole.
    for (const QString &setting : settings)
        qputenv(setting.section('=', 0, 0).toLatin1().constData(),
                setting.section('=', 1).toLatin1());
    // The roadmap shows this to visitors and to both users, which makes it a sign that the backend
    // answers.
    backend.query("INSERT INTO product_roadmap (title) VALUES ('Shorter waits')");

    QFile browser(m_folder.filePath("xdg-open"));
    QVERIFY(browser.open(QFile::WriteOnly));
    browser.write("#!/bin/sh\necho \"$@\" >> " + m_folder.filePath("opened").toLocal8Bit() + '\n');
    // Writes the buffered text out before anything can run the script.
    browser.close();
    // Without the right to execute, the search through PATH would pass over this file and reach
    // the system's xdg-open.
    browser.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    qputenv("PATH", m_folder.path().toLocal8Bit() + ':' + qgetenv("PATH"));

    QImage picture(60, 40, QImage::Format_RGB32);
    picture.fill(Qt::red);
    // The space in the name matters: getsHelp() checks that it's stored as an underscore.
    QVERIFY(picture.save(QDir::home().filePath("Shot 1.PNG"), "PNG"));
    QFile log(QDir::home().filePath("server.txt"));
    QVERIFY(log.open(QFile::WriteOnly) && log.write("no route") == 8);
}

QByteArray TestSupportWalk::opened() const
{
    QFile file(m_folder.filePath("opened"));
    // Gives an empty result until the script has run, so it can be polled. trimmed() takes off the
    // line end that echo adds.
    return file.open(QFile::ReadOnly) ? file.readAll().trimmed() : QByteArray();
}

void TestSupportWalk::signIn(ProgramProcess &program, const QString &email)
{
    QVERIFY(program.focuses("Email Address"));
    program.type(email);
    program.press({"Return"});
    QVERIFY(program.shows("Enter Verification Code"));
    // Read only once the program asks for the code: last() needs at least one entry, and the
    // newest code is the one just requested.
    program.type(backend.codes(email).last());
    // Syncing would need one.
    QVERIFY(program.focuses("Master Password"));
    program.press({"Escape"});
    QVERIFY(program.hides("Master Password"));
}

// Answers the system's file dialog.
void TestSupportWalk::choose(ProgramProcess &program, const QString &file)
{
    QVERIFY(program.shows("Attachment"));
    // Typed as a full path, while the program then shows the bare name; so the argument has to be
    // the name of a file right in the home folder.
    program.type(QDir::home().filePath(file));
    program.press({"Return"});
    QVERIFY(program.shows(file));
}

void TestSupportWalk::getsHelp()
{
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    // Starts signed out: the roadmap is open to visitors, but the tickets lead to a sign-in.
    QVERIFY(program.click("Support"));
    QVERIFY(program.shows("Shorter waits"));
    QVERIFY(program.click("Support Tickets"));
    QVERIFY(program.click("Sign In"));
    STEP(signIn(program, "ann@example.com"));
    QVERIFY(program.shows("No tickets found"));

    QVERIFY(program.click("Create Ticket"));
    QVERIFY(program.focuses("Subject / Title"));
    program.type("No tunnel");
    program.press({"Tab"});
    program.type("It ends at once.");
    QVERIFY(program.click("Upload Attachment File"));
    STEP(choose(program, "Shot 1.PNG"));
    QVERIFY(program.click("Submit Ticket"));
    QVERIFY(program.shows("Waiting for Response"));
    QVERIFY(backend.query("SELECT attachment_url FROM support_tickets").contains("/Shot_1.PNG"));

    QVERIFY(program.click("No tunnel"));
    QVERIFY(program.shows("No replies yet. Type a message below to start."));
    // The admin's side has no window here, so the reply goes in by SQL, for every ticket in the
    // table. The open page gets it through Refresh.
    backend.query("INSERT INTO support_ticket_messages (ticket_id, message, is_admin)"
                  " SELECT id, 'What does the server say?', true FROM support_tickets");
    QVERIFY(program.click("Refresh"));
    QVERIFY(program.shows("What does the server say?"));
    QVERIFY(program.click("Attach file"));
    STEP(choose(program, "server.txt"));
    QVERIFY(program.click("Type your message..."));
    program.type("This:");
    program.press({"Return"});
    QVERIFY(program.shows("This:"));
    // Sending has to clear the attachment, or the next message would carry it again.
    QVERIFY(program.hides("Remove attachment"));
    QVERIFY(program.click("server.txt"));
    // The script runs in a process of its own, some time after the click.
    QTRY_VERIFY(opened().endsWith("/server.txt"));
    QProcess browser;
    // Fetches the address as a browser would, without the program's session. With -f an HTTP error
    // gives no body, so an error page can't pass for the file.
    browser.start("curl", {"-sSf", QString::fromLatin1(opened())});
    QVERIFY(browser.waitForFinished());
    QCOMPARE(browser.readAllStandardOutput(), "no route");

    QVERIFY(program.click("Resolve"));
    QVERIFY(program.shows("Resolve Ticket"));
    // Here the focus is on the confirming button, so Return alone is enough.
    QVERIFY(program.focuses("Resolve"));
    program.press({"Return"});
    QVERIFY(program.shows("STATUS: RESOLVED"));
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

void TestSupportWalk::keepsTicketsFromOthers()
{
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    QVERIFY(program.click("Support"));
    QVERIFY(program.click("Support Tickets"));
    // The session of the first test still holds. Seeing ann's ticket first gives the empty list
    // for the second user its meaning.
    QVERIFY(program.shows("No tunnel"));
    QVERIFY(program.click("ann"));
    QVERIFY(program.click("Manage Active Devices"));
    QVERIFY(program.click("Sign Out of App"));
    QVERIFY(program.shows("Sign Out of App?"));
    QVERIFY(program.click("Sign Out"));
    QVERIFY(program.click("Sign In / Register"));
    STEP(signIn(program, "eve@example.com"));
    QVERIFY(program.shows("Account Security"));
    QVERIFY(program.click("Support"));
    QVERIFY(program.shows("No tickets found"));
    QVERIFY(program.click("Roadmap & Features"));
    // The shared roadmap still loads, so the empty ticket list doesn't come from a lost
    // connection.
    QVERIFY(program.shows("Shorter waits"));
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

QTEST_MAIN(TestSupportWalk)
#include "tst_support_walk.moc"
