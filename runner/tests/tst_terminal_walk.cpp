#include "program_process.h"
#include "testing/ssh_servers.h"

#include <QCoreApplication>
#include <QTest>

// An hour with a server, in the real program with mouse and keyboard. What a terminal shows is read
// line by line.
class TestTerminalWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void worksOnAServerBehindAJumpHost();

private:
    static void makeClient(ProgramProcess &program);
    static void useFullScreenPrograms(ProgramProcess &program);
    static void copyAndPaste(ProgramProcess &program);
    static void loseTheLink(ProgramProcess &program);

    // Replaces what stands in a field further on.
    static bool fill(ProgramProcess &program, const QString &name, const QString &text)
    {
        if (!program.tabTo(name))
            return false;
        program.press({"ctrl+a"});
        program.type(text);
        return true;
    }
    static void run(ProgramProcess &program, const QString &command)
    {
        program.type(command + '\n');
    }
};

// Steps check for themselves; a failed one ends the walk.
#define STEP(step) \
    do { \
        step; \
        if (QTest::currentTestFailed()) \
            return; \
    } while (false)

static const QString prompt("tester:~$");

void TestTerminalWalk::worksOnAServerBehindAJumpHost()
{
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    STEP(makeClient(program));
    STEP(useFullScreenPrograms(program));
    STEP(copyAndPaste(program));
    STEP(loseTheLink(program));

    // Choosing the profile of an ended shell goes on in its tab.
    run(program, "exit");
    QVERIFY(program.shows("--- Session Closed ---"));
    QVERIFY(program.click("Open new connection"));
    QVERIFY(program.focuses("Search databases, SSH, storage..."));
    program.type("web");
    program.press({"Return"});
    QVERIFY(program.shows(prompt));
    run(program, "echo $((40+2))");
    QVERIFY(program.shows("42"));
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

void TestTerminalWalk::makeClient(ProgramProcess &program)
{
    const SshServers &ssh = SshServers::instance();
    const QString jumpPort = QString::number(ssh.port(SshServers::Interactive));
    QVERIFY(program.click("SSH Terminals"));
    QVERIFY(program.click("Add Terminal"));
    QVERIFY(program.focuses("Session Name"));
    program.type("Web");
    QVERIFY(fill(program, "SSH Host", "127.0.0.1"));
    QVERIFY(fill(program, "SSH Port", QString::number(ssh.port(SshServers::Password))));
    QVERIFY(fill(program, "SSH Username", SshServers::user()));
    QVERIFY(fill(program, "SSH Password", SshServers::password()));
    QVERIFY(program.tabTo("Use SSH Jump Host (Bastion)"));
    program.press({"space"});
    QVERIFY(fill(program, "Jump Host", "127.0.0.1"));
    QVERIFY(fill(program, "Jump Port", jumpPort));
    QVERIFY(fill(program, "Jump Username", SshServers::user()));
    QVERIFY(fill(program, "Jump Password", "wrong"));

    const auto trust = [&program] {
        QVERIFY(program.focuses("Cancel"));
        QVERIFY(program.shows("Trust & Connect"));
        QVERIFY(program.click("Trust & Connect"));
        QVERIFY(program.hides("Trust & Connect"));
    };
    const auto visits = ssh.log(SshServers::Password).count("Connection from");
    program.press({"ctrl+t"});
    STEP(trust());
    QVERIFY(program.shows("Jump host 127.0.0.1:" + jumpPort + ": Access denied*"));
    QCOMPARE(ssh.log(SshServers::Password).count("Connection from"), visits);
    QVERIFY(program.focuses("OK"));
    program.press({"Return"});
    QVERIFY(program.focuses("Jump Password"));
    program.press({"ctrl+a"});
    program.type(SshServers::password());
    program.press({"ctrl+t"});
    STEP(trust());
    QVERIFY(program.shows("SSH Success"));
    QVERIFY(program.focuses("OK"));
    program.press({"Return"});
    QVERIFY(program.focuses("Jump Password"));

    program.press({"ctrl+s"});
    QVERIFY(program.shows("Create Linked SFTP Storage?"));
    QVERIFY(program.focuses("Yes"));
    program.press({"Return"});
    QVERIFY(program.shows(prompt));
}

void TestTerminalWalk::useFullScreenPrograms(ProgramProcess &program)
{
    run(program, "vim -u NONE story.txt");
    QVERIFY(program.shows("~"));
    program.type("iwritten in vim");
    program.press({"Escape"});
    run(program, ":wq");
    QVERIFY(program.shows(prompt));
    run(program, "clear; cat story.txt");
    QVERIFY(program.shows("written in vim"));

    run(program, "top");
    QVERIFY(program.shows("top - *"));
    program.type("q");
    run(program, "clear; tmux -f /dev/null");
    QVERIFY(program.shows("[0] 0:bash*"));
    program.press({"ctrl+b"});
    program.type("%");
    QVERIFY(program.shows("*│" + prompt));
    run(program, "exit");
    QVERIFY(program.hides("*│" + prompt));
    run(program, "exit");
    QVERIFY(program.shows("[exited]"));

    run(program, "sleep 100");
    program.press({"ctrl+c"});
    run(program, "echo a$((1+1))wake");
    QVERIFY(program.shows("a2wake"));
}

void TestTerminalWalk::copyAndPaste(ProgramProcess &program)
{
    run(program, "clear");
    const QString command = "echo " + QString("word ").repeated(50) + "$((6*7))";
    program.type(command);
    QVERIFY(program.shows("*$((6*7))")); // on the second row
    QVERIFY(program.tripleClick("*$((6*7))"));
    program.press({"ctrl+shift+c", "ctrl+c"});
    run(program, "clear");
    QVERIFY(program.hides("*$((6*7))"));
    program.press({"ctrl+shift+v"});
    QVERIFY(program.shows("*$((6*7))"));
    QCOMPARE(program.names().filter("$((6*7))").size(), 1);
    QVERIFY(program.names().filter("word 42").isEmpty());
    program.press({"ctrl+c"});
}

void TestTerminalWalk::loseTheLink(ProgramProcess &program)
{
    run(program, "clear; vim -u NONE");
    QVERIFY(program.shows("~"));
    program.type("inot saved yet");
    program.press({"Escape"});
    QVERIFY(program.shows("not saved yet"));
    SshServers::instance().endSessions(SshServers::Password);
    QVERIFY(program.shows("Connection lost: *"));
    QVERIFY(program.shows("not saved yet"));
    QVERIFY(program.click("Reconnect"));
    QVERIFY(program.shows(prompt));
    QVERIFY(program.hides("not saved yet"));
    program.press({"shift+Prior"});
    QVERIFY(program.shows("not saved yet"));
    run(program, "clear");
}

int main(int argc, char *argv[])
{
    QCoreApplication::setApplicationName("korvel"); // the program's own folders
    QCoreApplication application(argc, argv);
    TestTerminalWalk test;
    return QTest::qExec(&test, argc, argv);
}
#include "tst_terminal_walk.moc"
