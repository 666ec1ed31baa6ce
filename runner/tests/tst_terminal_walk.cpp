/*
 * Plays two long sessions against test SSH servers, with the program as a process of its own,
 * judged by what it shows and what has the focus. The first makes an SSH profile behind a jump
 * host, works in its shell, loses the link and comes back. The second stores a database together
 * with a client that shares its route, then changes, moves and deletes with both in use. The steps
 * of a walk share one ProgramProcess and each goes on from the screen the last one left, so their
 * order counts.
 */
#include "connection_steps.h"
#include "place.h"
#include "program_process.h"
#include "testing/servers/ssh_servers.h"

#include <QTest>

// An hour with a server, in the real program with mouse and keyboard. What a terminal shows is read
// line by line.
class TestTerminalWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void worksOnAServerBehindAJumpHost();
    void sharesItsRouteWithADatabase();

private:
    static void makeClient(ProgramProcess &program);
    static void useFullScreenPrograms(ProgramProcess &program);
    static void copyAndPaste(ProgramProcess &program);
    static void loseTheLink(ProgramProcess &program);

    static void trust(ProgramProcess &program);
    static void choose(ProgramProcess &program, const QString &profile);
    static void changePassword(ProgramProcess &program, const QString &password);
    static void correctThePassword(ProgramProcess &program);
    static void workSideBySide(ProgramProcess &program);
    static void deleteTheClient(ProgramProcess &program);

    // Sends the line with its Return and waits for nothing, so the caller has to look for a
    // result. The keyboard must be in the terminal already. It serves whatever reads there, as
    // with :wq in vim.
    static void run(ProgramProcess &program, const QString &command)
    {
        program.type(command + '\n');
    }
};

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
    STEP(choose(program, "web"));
    QVERIFY(program.shows(prompt));
    // The sum is left to the shell: the typed line holds $((40+2)), so a line that reads 42 can
    // only be output.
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

    const auto visits = ssh.log(SshServers::Password).count("Connection from");
    program.press({"ctrl+t"});
    STEP(trust(program));
    QVERIFY(program.shows("Jump host 127.0.0.1:" + jumpPort + ": Access denied*"));
    // A refused login at the jump host must end the attempt there; one more visit in this log
    // would mean that the server behind it had been reached.
    QCOMPARE(ssh.log(SshServers::Password).count("Connection from"), visits);
    QVERIFY(program.focuses("OK"));
    program.press({"Return"});
    QVERIFY(program.focuses("Jump Password"));
    program.press({"ctrl+a"});
    program.type(SshServers::password());
    program.press({"ctrl+t"});
    // The first attempt stopped before the server behind, so it is that one's key which is asked
    // about now. The jump host's key was accepted above and brings no second question.
    STEP(trust(program));
    QVERIFY(program.shows("SSH Success"));
    QVERIFY(program.focuses("OK"));
    program.press({"Return"});
    QVERIFY(program.focuses("Jump Password"));

    // Saving opens the terminal as well, and with both keys known the prompt comes without a
    // question of trust.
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
    // With an empty configuration tmux keeps its defaults, on which the steps below rely: ctrl+b
    // as prefix and the window list at the bottom. The % splits the window side by side, so the
    // new prompt stands behind a border on the same line. The first exit ends that pane, the
    // second the session.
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
    // Were sleep still running, the shell would not answer in time. The typed line reads
    // a$((1+1))wake, so a2wake is its answer.
    run(program, "echo a$((1+1))wake");
    QVERIFY(program.shows("a2wake"));
}

void TestTerminalWalk::copyAndPaste(ProgramProcess &program)
{
    run(program, "clear");
    // 5 + 50 * 5 + 8 = 263 characters, more than one row holds, so the copy has to join rows that
    // the terminal wrapped.
    const QString command = "echo " + QString("word ").repeated(50) + "$((6*7))";
    program.type(command);
    QVERIFY(program.shows("*$((6*7))")); // on the second row
    QVERIFY(program.tripleClick("*$((6*7))"));
    // Copies the selection, then drops the typed command without running it.
    program.press({"ctrl+shift+c", "ctrl+c"});
    run(program, "clear");
    QVERIFY(program.hides("*$((6*7))"));
    program.press({"ctrl+shift+v"});
    QVERIFY(program.shows("*$((6*7))"));
    // One hit means that the paste stands there as a single unsent command. A line break at its
    // end would have sent it, and the output would hold "word 42".
    QCOMPARE(program.names().filter("$((6*7))").size(), 1);
    QVERIFY(program.names().filter("word 42").isEmpty());
    program.press({"ctrl+c"});
}

void TestTerminalWalk::loseTheLink(ProgramProcess &program)
{
    run(program, "clear; vim -u NONE");
    QVERIFY(program.shows("~"));
    program.type("i");
    // Below the lines that the notice of the lost link may push out of sight.
    program.press({"Return", "Return", "Return", "Return"});
    program.type("not saved yet");
    program.press({"Escape"});
    QVERIFY(program.shows("not saved yet"));
    SshServers::instance().endSessions(SshServers::Password);
    QVERIFY(program.shows("Connection lost: *"));
    QVERIFY(program.shows("not saved yet"));
    QVERIFY(program.click("Reconnect"));
    QVERIFY(program.shows(prompt));
    QVERIFY(program.hides("not saved yet"));
    // The new shell starts on a clear view with the old screen kept above it; Prior is the X name
    // of Page Up.
    program.press({"shift+Prior"});
    QVERIFY(program.shows("not saved yet"));
    run(program, "clear");
}

// Answers the question about an unknown host key. Cancel has the focus, so a careless Return
// refuses. Waiting until the question is gone keeps a following call from taking the same one for
// a new one.
void TestTerminalWalk::trust(ProgramProcess &program)
{
    QVERIFY(program.focuses("Cancel"));
    QVERIFY(program.shows("Trust & Connect"));
    QVERIFY(program.click("Trust & Connect"));
    QVERIFY(program.hides("Trust & Connect"));
}

// Goes through the search, which does not mind small letters: "web" finds "Web". "shop" has to
// lead to the database, though "Shop Tunnel" holds the word as well.
void TestTerminalWalk::choose(ProgramProcess &program, const QString &profile)
{
    QVERIFY(program.click("Open new connection"));
    QVERIFY(program.focuses("Search databases, SSH, storage..."));
    program.type(profile);
    program.press({"Return"});
    QVERIFY(program.hides("Search databases, SSH, storage..."));
}

// A database behind an SSH server, and the client that shares its route: "Shop" and "Shop Tunnel".
static bool saveLinkedDatabase()
{
    const SshServers &ssh = SshServers::instance();
    ConnectionSave save{.connection = placeOn(PostgresServer::instance(), "PostgreSQL").profile,
                        .createSshClient = true};
    save.connection.name = "Shop";
    save.connection.useSSH = true;
    SshLoginSettings &server = save.connection.route.server;
    server.host = "127.0.0.1";
    server.port = ssh.port(SshServers::Password);
    server.username = SshServers::user();
    server.password = SshServers::password();

    KeychainSecretStore secrets;
    StandInPreferences preferences;
    StoreHolders store(LocalStore::standardFolder(), &secrets, preferences);
    QCoro::waitFor(store.vault.refresh());
    // A key kept from the first walk would let the client connect unasked, and trust() would wait
    // for a question that never comes.
    store.repositories.knownHosts.clearAll(); // of the walk before
    return store.connections.saveConnection(save).result.isOk();
}

void TestTerminalWalk::sharesItsRouteWithADatabase()
{
    QVERIFY(saveLinkedDatabase());
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    QVERIFY(program.click("SSH Terminals"));
    QVERIFY(program.click("Shop Tunnel"));
    STEP(trust(program));
    QVERIFY(program.shows(prompt));
    // No trust() here: the database goes through the same server, whose key has just been accepted
    // for the terminal.
    STEP(choose(program, "shop"));
    QVERIFY(program.shows("CONNECTED"));
    STEP(correctThePassword(program));
    STEP(workSideBySide(program));
    STEP(deleteTheClient(program));
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

// In the form of the database, whose route the client has too.
void TestTerminalWalk::changePassword(ProgramProcess &program, const QString &password)
{
    QVERIFY(program.click("Shop"));
    QVERIFY(program.click("Edit Connection"));
    QVERIFY(program.focuses("Database Type"));
    QVERIFY(fill(program, "SSH Password", password));
    program.press({"ctrl+s"});
    QVERIFY(program.hides("Connection Setup"));
}

void TestTerminalWalk::correctThePassword(ProgramProcess &program)
{
    QVERIFY(program.click("Shop Tunnel"));
    QVERIFY(program.click("Terminal"));
    run(program, "exit");
    QVERIFY(program.shows("--- Session Closed ---"));
    // Written in the form of "Shop", yet it is the next login of "Shop Tunnel" that fails by it,
    // as the two share one login.
    STEP(changePassword(program, "wrong"));
    STEP(choose(program, "shop tunnel"));
    QVERIFY(program.shows("Retry"));
    QVERIFY(program.shows("--- Session Closed ---")); // it is the same tab
    STEP(changePassword(program, SshServers::password()));
    QVERIFY(program.click("Shop Tunnel"));
    QVERIFY(program.click("Retry"));
    QVERIFY(program.hides("Retry"));
    run(program, "clear; echo $((40+2))");
    QVERIFY(program.shows("42"));
}

void TestTerminalWalk::workSideBySide(ProgramProcess &program)
{
    const QString editor("SQL EDITOR");
    STEP(choose(program, "shop"));
    QVERIFY(program.click(editor));
    STEP(choose(program, "shop")); // it is shown already
    QVERIFY(program.focuses(editor));
    program.type("select 6*7 as answer");
    program.press({"ctrl+Return"});
    QVERIFY(program.shows("answer"));

    // The terminal was opened first and so stands left; dragging the database onto it swaps the
    // two.
    QVERIFY(program.placeOf("Shop Tunnel").x() < program.placeOf("Shop").x());
    QVERIFY(program.drag("Shop", "Shop Tunnel"));
    QTRY_VERIFY(program.placeOf("Shop").x() < program.placeOf("Shop Tunnel").x());
    for (int times = 0; times < 2; ++times) {
        STEP(choose(program, "shop tunnel"));
        QVERIFY(program.focuses("Terminal"));
    }
    QVERIFY(program.shows("42"));
    QVERIFY(program.click("Close", "Shop"));
    QVERIFY(program.hides("Shop"));
    QVERIFY(program.click("Terminal"));
    // Another sum, as 42 is on the screen already. The shell must go on although the database
    // beside it was closed.
    run(program, "echo $((40+3))");
    QVERIFY(program.shows("43"));
}

// The database keeps its way.
void TestTerminalWalk::deleteTheClient(ProgramProcess &program)
{
    QVERIFY(program.click("Back to My Connections"));
    QVERIFY(program.focuses("No"));
    QVERIFY(program.tabTo("Yes, close"));
    program.press({"Return"});
    QVERIFY(program.click("More", "Shop Tunnel"));
    QVERIFY(program.click("Move to Folder"));
    QVERIFY(program.click("Create New Folder..."));
    QVERIFY(program.focuses("New Folder Name"));
    program.type("Production");
    program.press({"Return"});
    QVERIFY(program.hides("Shop Tunnel"));
    QVERIFY(program.click("Production"));
    QVERIFY(program.click("More", "Shop Tunnel"));
    QVERIFY(program.click("Delete"));
    QVERIFY(program.focuses("Cancel"));
    QVERIFY(program.tabTo("Delete"));
    program.press({"Return"});
    QVERIFY(program.hides("Shop Tunnel"));
    QVERIFY(program.click("Databases"));
    // The client is deleted, but the route it shared must still be there, as the database connects
    // through it.
    QVERIFY(program.click("Shop"));
    QVERIFY(program.shows("CONNECTED"));
}

WALK_MAIN(TestTerminalWalk)
#include "tst_terminal_walk.moc"
