/*
 * Runs whole terminal sessions, without a window, against test SSH servers on this machine. An
 * OpenTerminal saves a profile and starts a session with it; the tests then type into the session
 * and wait for text or a state to appear. They cover the way from connecting through a shell's
 * life to its end and the next connection. Where a link has to break or stall, a Relay stands
 * between session and server. The closing test counts descriptors and threads to see that
 * destroyed sessions give them all back.
 */
#include "terminal_waits.h"

#include "ssh/terminal/terminal_keys.h"
#include "testing/servers/relay.h"

#include <QDir>
#include <QKeyEvent>

using namespace Qt::StringLiterals;

static int entries(const char *folder)
{
    // Without QDir::System, links whose target is no real path, as those of sockets and pipes in
    // /proc/self/fd, would be left out. The entries . and .. are counted too, which does no harm
    // where two counts are compared.
    return int(QDir(QString::fromLatin1(folder)).entryList(QDir::AllEntries | QDir::System).size());
}

// What a terminal could leave behind.
static int openThings()
{
    // One entry for each open descriptor and one for each thread of this process.
    return entries("/proc/self/fd") + entries("/proc/self/task");
}

// Without the space the shell puts after it, so that it can be compared with the end of trimmed
// text.
static const QString prompt = u"tester:~$"_s;

// A terminal that has come as far as a test wants it.
struct OpenTerminal : TerminalFixture
{
    // The base class is built before the session and destroyed after it, so the store and services
    // the session was made with outlive it. The session begins to connect on its own: no test has
    // to ask for it.
    explicit OpenTerminal(const QJsonObject &more = {}, TerminalSize size = {})
        : session(save(profile(more)), services)
    {
        session.resize(size);
    }

    // Typing before the session knows of its shell would be lost.
    bool isReady() { return showsLine(session, prompt) && reaches(TerminalSession::Connected); }
    bool reaches(TerminalSession::State state)
    {
        return QTest::qWaitFor([&] { return session.state() == state; }, patience);
    }
    // Once the command has ended and the next prompt is there.
    bool run(const QString &command)
    {
        // Only a prompt at the start of a line counts. The shell must be waiting at its prompt
        // when run is called, and a true result says that the command ended, not that it
        // succeeded.
        const auto prompts = [this] { return wholeText(session).count("\n" + prompt); };
        const auto before = prompts();
        session.type(command.toUtf8() + '\r');
        return QTest::qWaitFor([&] { return prompts() > before; }, patience);
    }
    QString text() { return wholeText(session); }

    TerminalSession session;
};

class TestTerminals : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void opensAShellBehindAJumpHost()
    {
        const SshServers &servers = SshServers::instance();
        // The way leads through the SOCKS proxy to the interactive server as jump host, and from
        // there to the password server, the target. The text checked below has to name the hops in
        // that order.
        OpenTerminal terminal({{"useJumpHost", true},
                               {"jumpHost", "127.0.0.1"},
                               {"jumpPort", servers.port(SshServers::Interactive)},
                               {"jumpUsername", servers.user()},
                               {"jumpPassword", servers.password()},
                               {"useProxy", true},
                               {"proxyHost", "127.0.0.1"},
                               {"proxyPort", servers.socksPort()},
                               {"proxyUsername", servers.user()},
                               {"proxyPassword", servers.password()}},
                              {100, 30});
        QVERIFY(terminal.isReady());
        const QString target = "127.0.0.1:" + QString::number(servers.port(SshServers::Password));
        const QString jump = "127.0.0.1:" + QString::number(servers.port(SshServers::Interactive));
        QVERIFY(terminal.text().startsWith(
            "Connecting to first hop " + jump + " via Proxy...\nAuthenticating to Jump Host " + jump
            + " as tester...\nAuthenticated to Jump Host. Forwarding port to target " + target
            + "...\nConnecting to target host " + target
            + " as tester...\nAuthenticating to target...\nAuthenticated! Opening shell...\n\n"));
        QVERIFY(terminal.run("stty size; echo $TERM é漢"));
        // stty prints rows before columns, so the size {100, 30} reads 30 100. The letters show
        // that UTF-8 survives both directions.
        QVERIFY(terminal.text().contains("\n30 100\nxterm-256color é漢\n"));
        terminal.session.type("sleep 100\r");
        QTest::qWait(200);
        // The sleep has to be ended by this interrupt before the shell can run the echo.
        terminal.session.type("\003");
        QVERIFY(terminal.run("echo still here"));
    }

    void sendsWhatProgramsExpect()
    {
        OpenTerminal terminal;
        QVERIFY(terminal.isReady());
        // Asks the emulator for its mode at each key, since the program may have changed it since
        // the last one.
        const auto press = [&](int key, Qt::KeyboardModifiers modifiers = {}) {
            const bool isApplication
                = terminal.session.terminal().use([](const TerminalEmulator &emulator) {
                      return emulator.hasApplicationCursorKeys();
                  });
            terminal.session.type(
                mapTerminalKey(QKeyEvent(QEvent::KeyPress, key, modifiers), isApplication));
        };
        // The first command leaves the cursor keys as they are, the second switches them to
        // application mode. Only Up differs between the two; Control+Right and F5 must stay the
        // same.
        for (const auto &[command, up] : {std::pair("true", "^[[A"), {"tput smkx", "^[OA"}}) {
            terminal.session.type(QByteArray(command) + "; cat -v\r");
            QVERIFY(showsLine(terminal.session, prompt + ' ' + command + "; cat -v"));
            // The line on the screen shows only that the command was typed. cat needs a moment to
            // start, and until then the shell would take the keys for itself.
            QTest::qWait(200);
            press(Qt::Key_Up);
            press(Qt::Key_Right, Qt::ControlModifier);
            press(Qt::Key_F5);
            press(Qt::Key_Return);
            QVERIFY2(showsLine(terminal.session, QString(up) + "^[[1;5C^[[15~"),
                     qPrintable(terminal.text()));
            terminal.session.type("\003");
            // Puts the cursor keys back, or the switch made by smkx would last beyond the loop's
            // command.
            QVERIFY(terminal.run("tput rmkx"));
        }
    }

    void pastingRunsNothing()
    {
        OpenTerminal terminal;
        QVERIFY(terminal.isReady());
        const bool isBracketed = terminal.session.terminal().use(
            [](const TerminalEmulator &emulator) { return emulator.hasBracketedPaste(); });
        QVERIFY(isBracketed);
        // The end marker in the middle must not close the paste, or the line break after it would
        // act as Enter.
        terminal.session.type(pastedText("echo $((1+1))\n\033[201~\necho $((2+2))\n", isBracketed));
        QTRY_VERIFY_WITH_TIMEOUT(terminal.text().contains("echo $((2+2))"), patience);
        QTest::qWait(300);
        const QStringList lines = terminal.text().split('\n');
        // These are the results of the two sums. Whole lines are compared, so the digits within
        // the pasted commands do not count.
        QVERIFY(!lines.contains("2") && !lines.contains("4"));
    }

    void followsEverySize()
    {
        OpenTerminal terminal;
        QVERIFY(terminal.isReady());
        // 5 + 199 = 204 characters, more than the widest size below, so the command and its output
        // wrap at each width.
        const QString long1 = "echo " + QString("long ").repeated(40).trimmed();
        QVERIFY(terminal.run(long1));
        const QByteArray typed = "echo a half-typed command that covers more than one row, so that "
                                 "it is drawn again and again";
        terminal.session.type(typed);
        // Neither line may be lost, doubled or broken by a change of width. The words after echo
        // appear twice, once in the command and once in its output.
        const auto isWhole = [&] {
            const QString text = terminal.text();
            return text.count(long1) == 1 && text.count(QString::fromUtf8(typed)) == 1
                && text.count(long1.mid(5)) == 2;
        };
        QTRY_VERIFY_WITH_TIMEOUT(isWhole(), patience);
        // With its prompt the half-typed line is 102 characters long: three rows at 50 columns,
        // four at 33, one at 120 and two at 80. The shell redraws it after each change, which must
        // not leave parts of the older drawing behind.
        for (const int columns : {50, 33, 120, 80}) {
            terminal.session.resize({columns, 20});
            QTest::qWait(300); // the shell draws its line again
            QVERIFY2(isWhole(), qPrintable(terminal.text()));
        }
        terminal.session.type("\003");
        QTRY_VERIFY_WITH_TIMEOUT(terminal.text().trimmed().endsWith(prompt), patience);
        terminal.session.type("stty size\r");
        QVERIFY(showsLine(terminal.session, "20 80"));

        // The same with a full-screen program in front: the text behind it has to come through
        // these sizes as well, as the last check of this test shows.
        terminal.session.type("seq 100 | less\r");
        QTRY_COMPARE_WITH_TIMEOUT(screenLines(terminal.session).first(), "1", patience);
        for (const int columns : {50, 120}) {
            terminal.session.resize({columns, 20});
            QTest::qWait(300);
        }
        // The q ends less, and the rest is read by the shell.
        terminal.session.type("qstty size\r");
        QVERIFY(showsLine(terminal.session, "20 120"));
        QCOMPARE(terminal.text().count(long1), 1);
    }

    void tellsHowItEnded_data()
    {
        // For the two closed cases this is the command to type. The names session and cut are not
        // typed: they choose a branch in the test.
        QTest::addColumn<QString>("way");
        QTest::addColumn<TerminalSession::State>("state");
        QTest::newRow("exit") << "exit" << TerminalSession::Closed;
        QTest::newRow("killed shell") << "kill -9 $$" << TerminalSession::Closed;
        QTest::newRow("killed session") << "session" << TerminalSession::Lost;
        QTest::newRow("cut link") << "cut" << TerminalSession::Lost;
    }
    void tellsHowItEnded()
    {
        QFETCH(QString, way);
        QFETCH(TerminalSession::State, state);
        // Lets the link be cut without touching the server. Declared before the terminal, it also
        // outlives the terminal.
        Relay relay(SshServers::instance().port(SshServers::Password));
        OpenTerminal terminal({{"port", relay.port()}});
        QVERIFY(terminal.isReady());
        terminal.session.type("vim -u NONE\r");
        QTRY_VERIFY_WITH_TIMEOUT(screenLines(terminal.session).contains("~"), patience);
        // Leaves text in vim that exists nowhere but on the screen: i begins to insert and ESC
        // ends it.
        terminal.session.type("inot saved\033");
        QTRY_COMPARE_WITH_TIMEOUT(screenLines(terminal.session).first(), "not saved", patience);
        // Here the shell has to end by itself, so vim is left first. In the other cases the
        // connection goes while vim is still open.
        if (state == TerminalSession::Closed) {
            terminal.session.type(":q!\r");
            QVERIFY(terminal.run("true"));
            terminal.session.type(way.toUtf8() + '\r');
        } else if (way == "cut") {
            relay.cutAll();
        } else {
            SshServers::instance().endSessions(SshServers::Password);
        }
        QVERIFY(terminal.reaches(state));
        QCOMPARE(terminal.text().trimmed().endsWith("--- Session Closed ---"),
                 state == TerminalSession::Closed);
        QCOMPARE(terminal.session.errorText().isEmpty(), state == TerminalSession::Closed);
        // The last picture of the program stays in view, since the user may still want to read
        // what was not saved.
        if (state == TerminalSession::Lost)
            QCOMPARE(screenLines(terminal.session).first(), "not saved");

        terminal.session.revive();
        QVERIFY(showsLine(terminal.session, "--- Reconnecting ---"));
        QVERIFY(terminal.reaches(TerminalSession::Connected));
        QTRY_VERIFY_WITH_TIMEOUT(terminal.text().trimmed().endsWith(prompt), patience);
        // After a loss, the picture vim left is kept among the lines above the new shell. When vim
        // was closed in the ordinary way, its screen went with it.
        QCOMPARE(terminal.text().contains("\nnot saved\n"), state == TerminalSession::Lost);
        QVERIFY(terminal.run("echo again"));
    }

    void connectsWithTheNewestProfile()
    {
        OpenTerminal terminal({{"password", "wrong"}});
        QVERIFY(terminal.reaches(TerminalSession::Failed));
        QVERIFY(terminal.session.errorText().contains("Access denied"));
        QVERIFY(terminal.text().contains("\nConnection failed: " + terminal.session.errorText()));

        SshClientsNotifier &clients = terminal.store.sshClients;
        const QString id = clients.list().first().id;
        clients.updateClient(id, {{"password", SshServers::password()}});
        // The session is the same, yet it must connect with the password just stored and not with
        // the one it began with.
        terminal.session.reconnect();
        QVERIFY(terminal.isReady());

        clients.deleteClient(id);
        QVERIFY(terminal.run("echo a deleted profile leaves its shell alone"));
        terminal.session.type("exit\r");
        QVERIFY(terminal.reaches(TerminalSession::Closed));
        // The deleted profile is noticed only now, when it is needed again. The state is compared
        // without waiting, so the refusal has to come within the call itself.
        terminal.session.reconnect();
        QCOMPARE(terminal.session.state(), TerminalSession::Failed);
        QCOMPARE(terminal.session.errorText(), "This SSH profile was deleted");
    }

    void refusesBrokenProfiles_data()
    {
        QTest::addColumn<QJsonObject>("profile");
        QTest::addColumn<QString>("error");
        QTest::newRow("no host") << QJsonObject{{"host", ""}}
                                 << "SSH host and username are required";
        QTest::newRow("port") << QJsonObject{{"port", "abc"}} << "Invalid port number (1-65535)";
        QTest::newRow("deleted key")
            << QJsonObject{{"authMethod", "privateKey"}, {"privateKeyId", "gone"}}
            << "Selected SSH key not found";
    }
    void refusesBrokenProfiles()
    {
        QFETCH(QJsonObject, profile);
        QFETCH(QString, error);
        OpenTerminal terminal(profile);
        // No waiting here either: such a profile has to be refused while the session is being
        // made, before anything is sent.
        QCOMPARE(terminal.session.state(), TerminalSession::Failed);
        QCOMPARE(terminal.session.errorText(), error);
        QCOMPARE(terminal.text().trimmed(), "Connection failed: " + error);
    }

    void leavesNothingBehind()
    {
        Relay relay(SshServers::instance().port(SshServers::Password));
        {
            // A first session brings up what is made once and then stays for the life of the
            // process, which must not count as left behind.
            OpenTerminal warmUp({{"port", relay.port()}});
            QVERIFY(warmUp.isReady());
        }
        int before = 0;
        while (std::exchange(before, openThings()) != before)
            QTest::qWait(500);
        const auto closeAt = [&](const QByteArray &text, Relay::Fault fault) {
            relay.breakAfter(Relay::ToClient, text, fault);
        };
        // At some moment of the connect.
        for (const int milliseconds : {0, 5, 20, 50, 80, 120}) {
            OpenTerminal terminal({{"port", relay.port()}});
            QTest::qWait(milliseconds);
        }
        {
            OpenTerminal flood({{"port", relay.port()}});
            QVERIFY(flood.isReady());
            // yes prints without end, so the session is destroyed while output is still coming in.
            flood.session.type("yes\r");
            QTest::qWait(300);
        }
        {
            OpenTerminal stalled({{"port", relay.port()}});
            QVERIFY(stalled.isReady());
            // Set only once the shell is ready, or the connect itself would meet the fault.
            closeAt({}, Relay::Stall);
            stalled.session.type("yes\r");
            QTest::qWait(300);
        }
        relay.cutAll();
        // Threads and descriptors may take a moment to go, hence the repeated count. Fewer than
        // before is fine too, as something counted then may have ended since.
        QTRY_VERIFY_WITH_TIMEOUT(openThings() <= before, patience);
    }
};

QTEST_MAIN(TestTerminals)
#include "tst_terminals.moc"
