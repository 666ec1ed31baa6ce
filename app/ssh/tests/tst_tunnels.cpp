/*
 * Sends bytes through SSH tunnels, jump hosts and proxies to scripted servers on this machine, and
 * checks the answers, the error texts and what stays open afterwards. Most tests build a
 * RouteSpec, let the fixture's service open a tunnel for it, wait for opened(), which yields an
 * error or nothing, and then connect a client to the address from dial(). Two tests call
 * openSshRoute() directly to watch single steps or to run a job of their own. The test servers and
 * their logs are shared by the whole run, so tests compare logs with an earlier state, and
 * initTestCase() must have made the keys before other functions use them.
 */
#include "testing/fixtures/route_fixture.h"

#include "ssh/route/sftp_client.h"
#include "ssh/route/ssh_route.h"
#include "testing/servers/scripted_server.h"
#include "testing/servers/server_sandbox.h"

#include <QCoroTimer>
#include <QCryptographicHash>
#include <QRandomGenerator>
#include <QTest>

#include <semaphore>
#include <thread>

using namespace std::chrono_literals;
using Step = ScriptedServer::Step;

// QDir::System is needed because descriptors of sockets and pipes appear in /proc as links without
// a real target, which QDir lists only with that flag. The count includes "." and ".." and the
// descriptor that reads the folder, so only the difference between two counts has a meaning.
static int entries(const char *folder)
{
    return int(QDir(QString::fromLatin1(folder)).entryList(QDir::AllEntries | QDir::System).size());
}

// What a route could leave behind.
static int openThings()
{
    // Descriptors and threads go into one sum. Callers take it once before a route is opened and
    // wait afterwards until it is back at that value.
    return entries("/proc/self/fd") + entries("/proc/self/task");
}

// Makes a fresh connection per call, so dial() is tested each time as well. An empty question
// suits a server that speaks first, and an empty answer means that the connection brought nothing.
static QByteArray askedThrough(SshTunnel &tunnel, const QByteArray &question)
{
    const TunnelClient client(tunnel.dial());
    client.send(question);
    return client.receiveFirst();
}

class TestTunnels : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Qt Test runs this once before the other functions, the _data ones included, so m_keys is
    // filled when tellsWhatFailed_data() reads it.
    void initTestCase()
    {
        SshServers &servers = SshServers::instance();
        // The arguments are those of ssh-keygen: -t the type, -m the file format, -N the
        // passphrase. The passphrases must agree with the table in hop(), or the log-ins by key
        // fail.
        m_keys["rsa"] = servers.addKey({"-t", "rsa", "-m", "PEM", "-N", "rsa pass"});
        m_keys["ed25519"] = servers.addKey({"-t", "ed25519", "-N", "ed pass"});
        m_keys["ecdsa"] = servers.addKey({"-t", "ecdsa", "-N", ""});
        m_keys["pkcs8"] = servers.addKey({"-t", "rsa", "-m", "PKCS8", "-N", "p8 pass"});
    }

    // The rows mix proxy, jump host and way to log in, so that each kind of log-in occurs without
    // listing every combination.
    void leadsEveryWay_data()
    {
        QTest::addColumn<QString>("proxy");
        QTest::addColumn<QString>("jumpLogin"); // to the server that takes passwords
        QTest::addColumn<QString>(
            "login"); // to the other; the first one where there is no jump host

        QTest::newRow("password") << ""
                                  << ""
                                  << "password";
        QTest::newRow("ed25519 by SOCKS5") << "socks5"
                                           << ""
                                           << "ed25519";
        QTest::newRow("rsa by HTTP") << "http"
                                     << ""
                                     << "rsa";
        QTest::newRow("pkcs8") << ""
                               << ""
                               << "pkcs8";
        // Here jumpLogin is "password" and login is "keyboard": the route gets two hops, Password
        // and then Interactive, the user is asked about two host keys, and each server must log
        // its own kind of log-in.
        QTest::newRow("password, keyboard") << ""
                                            << "password"
                                            << "keyboard";
        QTest::newRow("rsa, ecdsa by SOCKS5") << "socks5"
                                              << "rsa"
                                              << "ecdsa";
        QTest::newRow("ecdsa, keyboard by HTTP") << "http"
                                                 << "ecdsa"
                                                 << "keyboard";
        QTest::newRow("pkcs8, ed25519") << ""
                                        << "pkcs8"
                                        << "ed25519";
    }

    // Success is judged from both ends: the echo shows that bytes pass, and the servers' logs show
    // which log-in was really used and on which server.
    void leadsEveryWay()
    {
        QFETCH(QString, proxy);
        QFETCH(QString, jumpLogin);
        QFETCH(QString, login);
        const bool jumps = !jumpLogin.isEmpty();
        RouteSpec route;
        if (!proxy.isEmpty())
            route.proxy = testProxy(proxy == "http" ? ProxySpec::Http : ProxySpec::Socks5);
        if (jumps)
            route.hops << hop(SshServers::Password, jumpLogin);
        route.hops << hop(jumps ? SshServers::Interactive : SshServers::Password, login);
        // The logs grow over the whole run. Their present sizes are the points from which mid()
        // cuts below, so that log-ins of earlier rows do not count.
        const QByteArray firstBefore = SshServers::instance().log(SshServers::Password);
        const QByteArray secondBefore = SshServers::instance().log(SshServers::Interactive);

        RouteFixture fixture;
        const ScriptedServer server(m_echo);
        const auto tunnel = open(fixture, route, server);
        QCOMPARE(askedThrough(*tunnel, "hello"), "hello");
        // One question about a host key for each hop; a proxy adds none.
        QCOMPARE(fixture.questions.size(), jumps ? 2 : 1);

        const QByteArray first
            = SshServers::instance().log(SshServers::Password).mid(firstBefore.size());
        const QByteArray second
            = SshServers::instance().log(SshServers::Interactive).mid(secondBefore.size());
        // The Password server is the first hop in both cases. It sees jumpLogin where there is a
        // jump host, otherwise login.
        QVERIFY2(first.contains(acceptedBy(jumps ? jumpLogin : login)), first.constData());
        // Works in both directions: with a jump host the second server must have accepted the
        // log-in, without one it must not have.
        QCOMPARE(second.contains(acceptedBy(login)), jumps);
    }

    // The route has no hops, so the forwarder reaches the target with nothing but the proxy in
    // between.
    void leadsThroughTheProxyAlone()
    {
        RouteFixture fixture;
        const ScriptedServer server(m_echo);
        for (const auto type : {ProxySpec::Socks5, ProxySpec::Http}) {
            RouteSpec route;
            route.proxy = testProxy(type);
            const auto tunnel
                = fixture.service.startProxyForwarder("p", route, "127.0.0.1", server.port());
            QVERIFY(!QCoro::waitFor(tunnel->opened()));
            QCOMPARE(askedThrough(*tunnel, "hello"), "hello");

            // The password is the only thing that differs from the route that has just worked, so
            // the refusal must come from it.
            route.proxy->password = "wrong";
            const auto refused
                = fixture.service.startProxyForwarder("p", route, "127.0.0.1", server.port());
            const auto error = QCoro::waitFor(refused->opened());
            QVERIFY(error && error->message.startsWith("Proxy preflight failed: "));
            // The error of opened() is a prefix followed by the same text that lastForwardError()
            // keeps; both must tell of the same cause.
            QVERIFY(error->message.endsWith(refused->lastForwardError()));
        }
    }

    // Through the server that renews its keys every 10 MB.
    void losesNoByte()
    {
        RouteFixture fixture;
        const ScriptedServer server(m_echo);
        const auto tunnel = open(fixture, passwordRoute(), server);
        const TunnelClient client(tunnel->dial());
        // 300 pieces of 1 MiB are 314,572,800 bytes, enough for about thirty key renewals in one
        // direction.
        constexpr int pieces = 300;
        constexpr qsizetype pieceSize = 1024 * 1024;
        QCryptographicHash sent(QCryptographicHash::Sha256);
        // Sending needs a thread of its own. The echo comes back while pieces still go out, and if
        // nobody read it, the buffers would fill and both directions would stall.
        std::thread sender([&] {
            QByteArray piece(pieceSize, Qt::Uninitialized);
            for (int i = 0; i < pieces; ++i) {
                // Fills the range between the two pointers. The piece size is a multiple of four,
                // so 262,144 numbers cover it exactly. Random content makes a lost, doubled or
                // swapped part change the hash.
                QRandomGenerator::global()->generate(
                    reinterpret_cast<quint32 *>(piece.data()),
                    reinterpret_cast<quint32 *>(piece.data() + piece.size()));
                sent.addData(piece);
                client.send(piece);
            }
            // Tells the echo server that no more will come. Its side then ends too, which gives
            // the receiving loop the empty piece it stops at.
            client.endSending();
        });
        QCryptographicHash received(QCryptographicHash::Sha256);
        qsizetype count = 0;
        for (QByteArray piece; !(piece = client.receive(pieceSize)).isEmpty();
             count += piece.size())
            received.addData(piece);
        // The sender's hash is written in the other thread, so it may be read only after the join.
        sender.join();
        // The count is compared first: it tells missing bytes from altered ones, which only the
        // hash shows.
        QCOMPARE(count, pieces * pieceSize);
        QCOMPARE(received.result(), sent.result());
    }

    // What one connection reads from the session may belong to another.
    void servesManyAtOnce()
    {
        RouteFixture fixture;
        const ScriptedServer server(m_echo);
        const auto tunnel = open(fixture, passwordRoute(), server);
        std::atomic_int answers = 0;
        std::vector<std::thread> threads;
        // Eight connections share one SSH session. With 200 rounds each, 1600 right answers are
        // expected.
        for (int i = 0; i < 8; ++i) {
            threads.emplace_back([&] {
                const TunnelClient client(tunnel->dial());
                for (int round = 0; round < 200; ++round) {
                    client.send("question");
                    // "question" has 8 bytes, so one receive(8) takes exactly one answer, and the
                    // comparison adds 1 or 0. Bytes that went to the wrong connection would leave
                    // the sum short.
                    answers += client.receive(8) == "question";
                }
            });
        }
        // The result is kept and checked only after the join. A QVERIFY here would return at once
        // on failure, and destroying threads that are not joined ends the program.
        const bool allAnswered = QTest::qWaitFor([&] { return answers == 8 * 200; }, 60'000);
        // Closing comes before the join, so that clients still waiting for an answer see their
        // connection end instead of holding up the join.
        tunnel->close();
        for (std::thread &thread : threads)
            thread.join();
        QVERIFY(allAnswered);
    }

    // The server closes right after its last Send, so the end of the connection follows closely on
    // data that the client has not read yet.
    void deliversLastWords()
    {
        RouteFixture fixture;
        const QByteArray words(200'000, 'w');
        const ScriptedServer server(
            QList<Step>{{Step::Expect, "log in"}, {Step::Send, words}, {Step::Close}});
        const auto tunnel = open(fixture, passwordRoute(), server);
        const TunnelClient client(tunnel->dial());
        client.send("log in");
        // Nothing is read during this pause, which gives the close time to arrive while the words
        // are still on their way.
        QTest::qWait(50);
        // One byte more than was sent is asked for, so the call has to reach the end of the
        // connection, and a surplus byte would show as well.
        QCOMPARE(client.receive(words.size() + 1), words);
    }

    void leavesNothingOfACancelledStep_data()
    {
        QTest::addColumn<int>("hop");
        QTest::addColumn<RouteStep::Kind>("kind");
        const std::pair<const char *, RouteStep::Kind> kinds[]{{"connect", RouteStep::Connect},
                                                               {"handshake", RouteStep::Handshake},
                                                               {"host key", RouteStep::HostKey},
                                                               {"log-in", RouteStep::Login}};
        // Four kinds for two hops make eight rows. The proxy step is reported with hop 0, and the
        // forwarding, which needs the whole route, with the last hop.
        for (const auto &[name, kind] : kinds) {
            QTest::addRow("%s of the jump host", name) << 0 << kind;
            QTest::addRow("%s of the server", name) << 1 << kind;
        }
        QTest::newRow("proxy") << 0 << RouteStep::Proxy;
        QTest::newRow("work") << 1 << RouteStep::Forward;
    }

    // Cancels the route in the middle of a chosen step and checks that it ends as cancelled and
    // gives back its threads and descriptors.
    void leavesNothingOfACancelledStep()
    {
        QFETCH(int, hop);
        QFETCH(RouteStep::Kind, kind);
        RouteFixture fixture;
        RouteSpec route;
        route.hops = {passwordHop(SshServers::Password), passwordHop(SshServers::Interactive)};
        route.proxy = testProxy(ProxySpec::Socks5);
        // Taken after the fixture exists and before the route is opened, so that only the route
        // can change the count.
        const int before = openThings();

        // The step begins before the close and goes on after it.
        std::atomic_bool begun = false;
        // Starts at zero, so acquire() holds the step until the main thread calls release(). The
        // watcher must therefore be called on another thread than this one.
        std::binary_semaphore closed(0);
        std::atomic_bool ended = false;
        std::atomic_bool cancelled = false;
        RouteWatcher watcher;
        watcher.stepBegun = [&](RouteStep step) {
            if (step.hop == hop && step.kind == kind) {
                begun = true;
                closed.acquire();
            }
        };
        // The flag for the end is set last. Whoever sees it set can rely on the value of
        // cancelled.
        watcher.ended = [&](const std::optional<RouteError> &error) {
            cancelled = error && error->kind == RouteError::Cancelled;
            ended = true;
        };
        // Has no work and only looks at the token. In the "work" row the route is held just before
        // this, so the cancellation has to be noticed here.
        class NoJob : public HopJob
        {
            void run(ssh_session_struct *, const CancelToken &cancel) override
            {
                if (cancel.isCancelled())
                    throw RouteFailure(RouteError::Cancelled, {});
            }
        };
        auto opened = openSshRoute(route, &fixture.verifier, std::make_unique<NoJob>(), watcher);
        QTRY_VERIFY_WITH_TIMEOUT(begun, 20'000);
        // Giving up the handle cancels the route. This must not wait for the route's thread, which
        // is still held in stepBegun and is released only by the next line.
        opened.reset();
        closed.release();
        // The callbacks refer to local variables of this function, so the route has to be over
        // before the function returns.
        QTRY_VERIFY(ended);
        QVERIFY(cancelled);
        // The last thread and its descriptors may go shortly after the callback, hence the
        // repeated comparison.
        QTRY_COMPARE(openThings(), before);
    }

    // It takes the request, and finds no program for it.
    void tellsOfAServerWithoutSftp()
    {
        // Does nothing but construct the client: a failure there leaves run() and arrives as the
        // route's error.
        class SftpJob : public HopJob
        {
            void run(ssh_session_struct *session, const CancelToken &) override
            {
                const SftpClient client(session, 20s);
            }
        };
        // A command tied to the key runs in place of whatever the client requests, SFTP included,
        // and 127 is the shell's status for a command that was not found. The key is made for this
        // test alone, so other log-ins keep their usual behaviour.
        const QString key
            = SshServers::instance().addKey({"-t", "ed25519", "-N", ""}, "command=\"exit 127\" ");
        RouteSpec route;
        route.hops = {keyHop(SshServers::Password, key)};
        RouteFixture fixture;
        std::atomic_bool ended = false;
        QString message;
        // The message is written before the atomic flag, so the main thread may read it once it
        // sees the flag.
        const auto note = [&](const std::optional<RouteError> &error) {
            message = error ? error->message : QString();
            ended = true;
        };
        // The result has to be kept in a variable, since dropping it would cancel the route.
        const auto opened = openSshRoute(route, &fixture.verifier, std::make_unique<SftpJob>(),
                                         RouteWatcher{{}, note});
        QTRY_VERIFY_WITH_TIMEOUT(ended, 20'000);
        QCOMPARE(message, "The server offers no SFTP");
    }

    void closesAnOpenQuestion()
    {
        RouteFixture fixture;
        bool questionClosed = false;
        // The answer is held back until the route cancels the question, like a dialog that the
        // user leaves open.
        fixture.think = [&](CancelToken cancel) { return untilCancelled(cancel, &questionClosed); };
        const ScriptedServer server(m_echo);
        const int before = openThings();
        auto tunnel
            = fixture.service.openSshTunnel("q", passwordRoute(), "127.0.0.1", server.port());
        // The question has to be open before the tunnel goes away; otherwise an earlier step would
        // be cancelled.
        QTRY_COMPARE(fixture.questions.size(), 1);
        // Taken while the tunnel still exists. The task must yield its error even though the
        // tunnel is destroyed before anyone waits for it.
        QCoro::Task<std::optional<RouteError>> opened = tunnel->opened();
        tunnel.reset();
        const auto error = QCoro::waitFor(std::move(opened));
        QVERIFY(error && error->kind == RouteError::Cancelled);
        // The coroutine writes to a local variable, so this wait also keeps the variable alive
        // until that has happened.
        QTRY_VERIFY(questionClosed);
        QTRY_COMPARE(openThings(), before);
    }

    // Rows take a copy of the route, so the one variable can be changed and reused. Only the start
    // of the message is compared, and several texts stop where a library's own words or other
    // details follow.
    void tellsWhatFailed_data()
    {
        QTest::addColumn<RouteSpec>("route");
        QTest::addColumn<QString>("error"); // %1: the hop's port

        RouteSpec route = passwordRoute();
        // Nothing listens on a free port, so the connection is refused before any SSH talk.
        route.hops[0].port = ServerSandbox::freePort();
        QTest::newRow("refused") << route << "SSH server 127.0.0.1:%1: Connection refused";
        route = passwordRoute();
        route.hops[0].login.password = "wrong";
        QTest::newRow("wrong password")
            << route << "SSH server 127.0.0.1:%1: Access denied for 'password'. ";
        route = passwordRoute();
        // The wrong hop comes first, so the error must name the jump host, and the second server
        // is never reached.
        route.hops
            = {passwordHop(SshServers::Interactive, "wrong"), passwordHop(SshServers::Password)};
        QTest::newRow("wrong answer at the jump host")
            << route << "Jump host 127.0.0.1:%1: Access denied for 'keyboard interactive'. ";
        // This server hangs up instead of just refusing. Its parting words must reach the user,
        // whether a password, another user or a key was wrong.
        const QString hungUp
            = "SSH server 127.0.0.1:%1: The server closed the connection. Too many "
              "authentication failures";
        route = passwordRoute();
        route.hops[0] = passwordHop(SshServers::Strict, "wrong");
        QTest::newRow("wrong password at a strict server") << route << hungUp;
        route.hops[0].user = "root";
        QTest::newRow("wrong answer at a strict server") << route << hungUp;
        route.hops[0] = keyHop(SshServers::Strict, m_keys["ecdsa"]);
        route.hops[0].user = "stranger";
        QTest::newRow("wrong key at a strict server") << route << hungUp;
        route = passwordRoute();
        route.hops[0] = keyHop(SshServers::Password, m_keys["rsa"], "wrong");
        QTest::newRow("wrong passphrase")
            << route << "SSH server 127.0.0.1:%1: The private key cannot be opened: ";
        route.hops[0] = keyHop(SshServers::Password, m_keys["rsa"]);
        QTest::newRow("no passphrase")
            << route << "SSH server 127.0.0.1:%1: The private key cannot be opened: ";
        route.hops[0].login.keyText = "some text\nthat is no key";
        QTest::newRow("other format")
            << route << "SSH server 127.0.0.1:%1: The private key has a format that is not ";
        route.hops[0] = keyHop(SshServers::Password, "/nowhere/id");
        QTest::newRow("no key file") << route << "SSH Private Key file not found at: /nowhere/id";

        const auto server = [this](const QList<Step> &script) {
            // The servers must live on after this function returns, because the rows run later and
            // connect to them. The test object therefore owns them.
            m_servers.push_back(std::make_unique<ScriptedServer>(script));
            RouteSpec toIt = passwordRoute();
            toIt.hops[0].port = m_servers.back()->port();
            // Keeps the row with the silent server short, and is the number that its message
            // quotes.
            toIt.stepLimit = 1s;
            return toIt;
        };
        // The server waits for 10,000 bytes that an SSH client does not send in its greeting, so
        // it never says anything and the step runs into its limit.
        QTest::newRow("silence") << server({{Step::Expect, QByteArray(10'000, 'x')}})
                                 << "SSH server 127.0.0.1:%1: No answer within 1 seconds";
        QTest::newRow("garbage") << server({{Step::Send, QByteArray(100'000, '\x07')}})
                                 << "SSH server 127.0.0.1:%1: ";
        QTest::newRow("other protocol")
            << server({{Step::Send, "HTTP/1.1 400 Bad Request\r\n\r\n"}})
            << "SSH server 127.0.0.1:%1: No SSH server answered there. ";
    }

    // The target port 1 does not matter, since each route fails before anything is forwarded.
    void tellsWhatFailed()
    {
        QFETCH(RouteSpec, route);
        QFETCH(QString, error);
        RouteFixture fixture;
        const int before = openThings();
        const auto tunnel = fixture.service.openSshTunnel("f", route, "127.0.0.1", 1);
        const auto failure = QCoro::waitFor(tunnel->opened());
        // Reads the expected kind off the expected text: a refused log-in is a kind of its own,
        // also when the server hung up over it, and the other rows are plain failures.
        const bool isLogin = error.contains("Access denied") || error.contains("Too many");
        QVERIFY(failure);
        QCOMPARE(failure->kind, isLogin ? RouteError::LoginRefused : RouteError::Failed);
        error.replace("%1", QString::number(route.hops[0].port));
        QVERIFY2(failure->message.startsWith(error), qPrintable(failure->message));
        QTRY_COMPARE(openThings(), before);
    }

    void refusesAKeyThatTheUserDoesNotTrust()
    {
        RouteFixture fixture;
        // The fixture gives this answer to the question about the host key, so the route ends
        // before the log-in.
        fixture.answer = SSHFingerprintResult::cancel;
        const auto tunnel = fixture.service.openSshTunnel("k", passwordRoute(), "127.0.0.1", 1);
        const auto error = QCoro::waitFor(tunnel->opened());
        QVERIFY(error && error->kind == RouteError::HostKeyRefused);
        QVERIFY(error->message.endsWith(": Host key not trusted"));
        // The prints are those that an administrator reads out.
        const SshServers &servers = SshServers::instance();
        const HostKey key = fixture.questions.value(0).key;
        QVERIFY(servers.hostKeyFingerprint(SshServers::Password, "ed25519", "sha256")
                    .contains(key.fingerprintSha256));
        // The prefix and the space after it make the print match as a whole field, not just as the
        // beginning of a longer one.
        QVERIFY(servers.hostKeyFingerprint(SshServers::Password, "ed25519", "md5")
                    .contains("MD5:" + key.fingerprint + ' '));
    }

    // A server with several keys looks changed when it shows another than the stored one.
    void asksForTheStoredKeyType()
    {
        RouteFixture fixture;
        KnownHostRecord known;
        known.host = "127.0.0.1";
        known.port = SshServers::instance().port(SshServers::Password);
        known.keyType = "ssh-rsa";
        // Takes the second field of a line such as "3072 SHA256:abc name (RSA)", which is
        // "SHA256:abc".
        known.fingerprintSha256 = SshServers::instance()
                                      .hostKeyFingerprint(SshServers::Password, "rsa", "sha256")
                                      .section(' ', 1, 1);
        fixture.knownHosts.insert(known);
        const ScriptedServer server(m_echo);
        open(fixture, passwordRoute(), server);
        // The test before shows that the server presents its ed25519 key by default. No question
        // means that the rsa key was asked for and matched the stored print.
        QVERIFY(fixture.questions.isEmpty());
    }

    // open() gives both tunnels the same id, yet each must lead to its own server, and closing one
    // must not touch the other.
    void keepsTunnelsOfOneIdApart()
    {
        RouteFixture fixture;
        const ScriptedServer one(QList<Step>{{Step::Send, "one"}});
        const ScriptedServer two(QList<Step>{{Step::Send, "two"}});
        auto toOne = open(fixture, passwordRoute(), one);
        const auto toTwo = open(fixture, passwordRoute(), two);
        QCOMPARE(askedThrough(*toOne, ""), "one");
        QCOMPARE(askedThrough(*toTwo, ""), "two");
        toOne->close();
        // A closed tunnel does not open its route again; dial() throws. Compare
        // opensALostRouteAnew(), where the connection was lost and not closed.
        QVERIFY_EXCEPTION_THROWN(toOne->dial(), std::runtime_error);
        QCOMPARE(askedThrough(*toTwo, ""), "two");
    }

    void opensALostRouteAnew()
    {
        RouteFixture fixture;
        const ScriptedServer server(m_echo);
        const auto tunnel = open(fixture, passwordRoute(), server);
        const DialAddress old = tunnel->dial();
        // Ends the sessions on the server's side, so the tunnel finds its route lost without
        // having been closed.
        SshServers::instance().endSessions(SshServers::Password);
        const auto oldPortIsClosed = [&] {
            try {
                const TunnelClient client(old);
                return false;
            } catch (const RouteFailure &) {
                return true;
            }
        };
        // Waits until the loss has been noticed. Before that, dial() could still hand out the old
        // address.
        QTRY_VERIFY(oldPortIsClosed());

        // Two sessions that dial at once share the new route.
        QList<quint16> ports(2);
        std::atomic_int dialled = 0;
        std::thread threads[2];
        for (int i = 0; i < 2; ++i) {
            // The pointer to the element is taken here on the main thread, so the threads do not
            // call the list's operator[] themselves, which could detach it.
            threads[i] = std::thread([&, i, port = &ports[i]] {
                *port = tunnel->dial().port;
                ++dialled;
            });
        }
        // Waits with the event loop running, which a join alone would block; the joins after it
        // are then short.
        QTRY_COMPARE(dialled, 2);
        for (std::thread &thread : threads)
            thread.join();
        // Equal ports show that one new route serves both callers and that the second did not open
        // another.
        QCOMPARE(ports[0], ports[1]);
        QCOMPARE(askedThrough(*tunnel, "again"), "again");
    }

    void keepsTheErrorOfItsOwnTarget()
    {
        RouteFixture fixture;
        const auto tunnel = fixture.service.openSshTunnel("e", passwordRoute(), "127.0.0.1",
                                                          ServerSandbox::freePort());
        // Opening succeeds although nothing listens at the target: the target is first contacted
        // when a client connects.
        QVERIFY(!QCoro::waitFor(tunnel->opened()));
        QCOMPARE(askedThrough(*tunnel, "hello"), "");
        // The client may see its connection end before the reason is stored, so the text is waited
        // for.
        QTRY_VERIFY(tunnel->lastForwardError().contains("Connection refused"));
    }

private:
    // "password" and "keyboard" give the same kind of hop, and the server decides which method is
    // used. Other names are looked up in m_keys.
    RouteHop hop(SshServers::Server server, const QString &login) const
    {
        if (login == "password" || login == "keyboard")
            return passwordHop(server);
        static const QMap<QString, QString> passphrases{
            {"rsa", "rsa pass"}, {"ed25519", "ed pass"}, {"pkcs8", "p8 pass"}};
        return keyHop(server, m_keys[login], passphrases.value(login));
    }

    // These are the lines that sshd writes to its log. Key log-ins share one text, so the log
    // proves the method but not the type of key.
    static QByteArray acceptedBy(const QString &login)
    {
        if (login == "password")
            return "Accepted password for tester";
        return login == "keyboard" ? "Accepted keyboard-interactive/pam for tester"
                                   : "Accepted publickey for tester";
    }

    static RouteSpec passwordRoute()
    {
        RouteSpec route;
        route.hops = {passwordHop(SshServers::Password)};
        return route;
    }

    // For tests that need a working tunnel. It stops the whole program on an error, since QVERIFY
    // can only return from a function without a result.
    static std::shared_ptr<SshTunnel> open(RouteFixture &fixture, const RouteSpec &route,
                                           const ScriptedServer &server)
    {
        auto tunnel = fixture.service.openSshTunnel("id", route, "127.0.0.1", server.port());
        if (const auto error = QCoro::waitFor(tunnel->opened()))
            qFatal("%s", qPrintable(error->message));
        return tunnel;
    }

    // The token is taken by value because the coroutine runs on after the call. What closed points
    // to must outlive it.
    static QCoro::Task<std::optional<SSHFingerprintResult>> untilCancelled(CancelToken cancel,
                                                                           bool *closed)
    {
        while (!cancel.isCancelled())
            co_await QCoro::sleepFor(1ms);
        *closed = true;
        co_return SSHFingerprintResult::cancel;
    }

    const QList<Step> m_echo{{Step::Echo}};
    QMap<QString, QString> m_keys;
    // Holds the scripted servers of tellsWhatFailed_data() until the test object is destroyed.
    std::vector<std::unique_ptr<ScriptedServer>> m_servers;
};

QTEST_GUILESS_MAIN(TestTunnels)
#include "tst_tunnels.moc"
