/*
 * Checks connecting a profile against real database, SSH and proxy servers. An Attempt runs one
 * whole connection in its constructor and keeps the reported steps and the outcome, which the
 * tests then compare with what a table row expects. Rows change a working profile through a
 * function, so each shows just what differs from the working case. Other tests cancel against a
 * server that stays silent, hold a live transaction while further attempts fail, and ask the
 * server itself whether the link is encrypted.
 */
#include "testing/fixtures/profile_fixture.h"

#include "testing/servers/test_certificates.h"

#include <QTcpServer>
#include <QTest>
#include <QTimer>

using Change = void (*)(ConnectionSettings &);
// Lets a function pointer be a column of test data. The lambdas in the rows convert to it because
// they capture nothing.
Q_DECLARE_METATYPE(Change)

// "route, database" for the steps that succeeded, and "failed: …" for the one that did not.
struct Attempt
{
    // Returns when the attempt has ended, well or badly. The callback writes to steps while
    // outcome is still being initialised.
    Attempt(const ProfileFixture &fixture, const ConnectionSettings &profile,
            CancelToken cancel = {})
        : outcome(awaited(connectProfile(
            profile, fixture.services, [this](const ConnectProgress &progress) { note(progress); },
            std::move(cancel))))
    { }

    void note(const ConnectProgress &progress)
    {
        // States other than Done and Failed leave no entry, so the list holds finished steps in
        // the order in which they ended.
        const QString step = progress.step == ConnectProgress::Route ? "route" : "database";
        if (progress.state == ConnectProgress::Done)
            steps.append(step);
        else if (progress.state == ConnectProgress::Failed)
            steps.append(step + " failed: " + progress.text);
    }

    // Null after a success, as adapter() is null after a failure; a test checks one of them before
    // it looks further.
    const ConnectFailure *failure() const { return std::get_if<ConnectFailure>(&outcome); }
    DatabaseAdapter *adapter() const
    {
        const auto *connected = std::get_if<ConnectedProfile>(&outcome);
        return connected ? connected->adapter.get() : nullptr;
    }

    // Must stay declared before outcome: members are built in this order, and connecting, which
    // initialises outcome, already appends here.
    QStringList steps;
    ConnectOutcome outcome;
};

// How many sockets to a port of this machine somebody holds, connected or not.
static int socketsTo(quint16 port)
{
    // Linux lists the IPv4 TCP sockets of the whole network namespace here, not just those of this
    // process.
    QFile table("/proc/self/net/tcp");
    if (!table.open(QFile::ReadOnly))
        return 0;
    // The table writes ports as four upper-case hex digits: 5432 becomes ":1538" and 80 becomes
    // ":0050".
    const QByteArray server = ':' + QByteArray::number(port, 16).toUpper().rightJustified(4, '0');
    int count = 0;
    for (const QByteArray &line : table.readAll().split('\n')) {
        // Field 2 is the remote address, so the client ends count and the listening socket does
        // not. Field 9 is the inode, which is 0 once no process holds the socket, as in TIME_WAIT.
        // For the header and the empty last line, value() yields text that does not match.
        const QList<QByteArray> fields = line.simplified().split(' ');
        if (fields.value(2).endsWith(server) && fields.value(9) != "0")
            ++count;
    }
    return count;
}

class TestConnectProfile : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void tellsEachStep_data()
    {
        QTest::addColumn<Change>("change");
        QTest::addColumn<QString>("steps");
        // Takes the change as a Change, so that a lambda converts before it is streamed; QTest
        // stores the C string as the QString that the column wants.
        const auto row = [](const char *name, Change change, const char *steps) {
            QTest::newRow(name) << change << steps;
        };
        // Without a tunnel or proxy no route is reported, not even an empty one.
        row(
            "direct", [](ConnectionSettings &) {}, "database");
        row("tunnel", useTunnel, "route, database");
        // However many hops it has, the way to the database counts as one route step.
        row(
            "jump host and proxy",
            [](ConnectionSettings &profile) {
                useTunnel(profile);
                profile.route.useJumpHost = profile.route.useProxy = true;
                profile.route.jump = sshLogin(SshServers::Interactive);
                useProxy(profile, "socks5");
            },
            "route, database");
        // A proxy makes a route of its own, without any SSH server.
        row(
            "SOCKS5 proxy alone", [](ConnectionSettings &profile) { useProxy(profile, "socks5"); },
            "route, database");
        row(
            "HTTP proxy alone", [](ConnectionSettings &profile) { useProxy(profile, "http"); },
            "route, database");
        row(
            "tunnel behind an HTTP proxy",
            [](ConnectionSettings &profile) {
                useTunnel(profile);
                useProxy(profile, "http");
            },
            "route, database");
        row(
            "wrong password at the proxy",
            [](ConnectionSettings &profile) {
                useTunnel(profile);
                useProxy(profile, "socks5");
                profile.route.proxy.password = "wrong";
            },
            "route failed: *");
        row(
            "wrong password at the jump host",
            [](ConnectionSettings &profile) {
                useTunnel(profile);
                profile.route.useJumpHost = true;
                profile.route.jump = sshLogin(SshServers::Interactive);
                profile.route.jump.password = "wrong";
            },
            "route failed: *");
        row(
            "wrong password at the SSH server",
            [](ConnectionSettings &profile) {
                useTunnel(profile);
                profile.route.server.password = "wrong";
            },
            "route failed: *");
        // The id names no stored key, so the route fails with a fixed text, which is compared
        // whole.
        row(
            "no saved key",
            [](ConnectionSettings &profile) {
                useTunnel(profile);
                profile.route.server.authMethod = "privateKey";
                profile.route.server.privateKeySource = "saved";
                profile.route.server.privateKeyId = "gone";
            },
            "route failed: Selected SSH key not found");
        row(
            "wrong password at the database",
            [](ConnectionSettings &profile) {
                useTunnel(profile);
                profile.password = "wrong";
            },
            "route, database failed: *password authentication failed*");
        // The SSH login succeeds, so the route is done; the fault shows when the database is
        // reached through it. The text then carries the database's error, a blank line and the
        // tunnel's reason.
        row(
            "no database behind the tunnel",
            [](ConnectionSettings &profile) {
                useTunnel(profile);
                profile.port = 1;
            },
            "route, database failed: *\n\nSSH Forwarding Error: *");
        row(
            "no port", [](ConnectionSettings &profile) { profile.port = 0; },
            "database failed: Invalid port number (1-65535)");
        row(
            "no certificate",
            [](ConnectionSettings &profile) {
                profile.useSSL = true;
                profile.caCertSource = "saved";
                profile.caCertId = "gone";
            },
            "database failed: Selected certificate not found");
        // The tunnel stays switched on in the profile, yet no route may be reported for a database
        // that is opened locally.
        row(
            "SQLite knows no tunnel",
            [](ConnectionSettings &profile) {
                useTunnel(profile);
                profile.engine = EngineType::Sqlite;
                profile.database = ":memory:";
            },
            "database");
        row(
            "no such engine",
            [](ConnectionSettings &profile) { profile.engine = EngineType::Redis; },
            "database failed: Redis connections are not supported.");
    }
    void tellsEachStep()
    {
        QFETCH(Change, change);
        QFETCH(QString, steps);
        ProfileFixture fixture;
        ConnectionSettings profile = postgresProfile();
        change(profile);
        const Attempt attempt(fixture, profile);
        const QString told = attempt.steps.join(", ");
        // The expected text is taken literally except for "*", which escape() turns into "\*" and
        // this turns into ".*". The anchors make an additional step before the expected ones fail
        // the match.
        const QString pattern = "^" + QRegularExpression::escape(steps).replace("\\*", ".*") + "$";
        // Error texts can span lines, and a dot would otherwise stop at the first line break.
        const QRegularExpression expected(pattern, QRegularExpression::DotMatchesEverythingOption);
        QVERIFY2(expected.match(told).hasMatch(), qPrintable(told));
        // An adapter must exist exactly when the row expects no failed step.
        QCOMPARE(attempt.adapter() != nullptr, !steps.contains("failed"));
    }

    void endsAtOnceWhenCancelled_data()
    {
        QTest::addColumn<Change>("change");
        QTest::addColumn<bool>("hasRoom");
        // The test has already set host and port to the silent server when it applies these. The
        // SSH row relies on that: it copies the profile's port to the SSH server, so that the
        // route hangs instead of the database.
        const std::pair<const char *, Change> changes[] = {
            {"PostgreSQL", [](ConnectionSettings &) {}},
            {"MariaDB", [](ConnectionSettings &profile) { profile.engine = EngineType::MariaDb; }},
            {"SSH server",
             [](ConnectionSettings &profile) {
                 useTunnel(profile);
                 profile.route.server.port = profile.port;
             }},
        };
        for (const auto &[name, change] : changes) {
            QTest::addRow("%s that says nothing", name) << change << true;
            QTest::addRow("%s that cannot be reached", name) << change << false;
        }
    }
    void endsAtOnceWhenCancelled()
    {
        QFETCH(Change, change);
        QFETCH(bool, hasRoom);
        QTcpServer silent;
        // Has to be set before listen(). With a backlog of 0, Linux queues one connection and
        // leaves the next one waiting in its handshake; with 10, the attempt connects but gets no
        // answer.
        silent.setListenBacklogSize(hasRoom ? 10 : 0);
        QVERIFY(silent.listen(QHostAddress::LocalHost));
        // Connections stay in the kernel's queue, so the first socket keeps its place for the
        // whole test.
        silent.pauseAccepting();
        QTcpSocket first; // takes the only place where there is no room
        first.connectToHost(silent.serverAddress(), silent.serverPort());
        QVERIFY(first.waitForConnected());

        ProfileFixture fixture;
        ConnectionSettings profile = postgresProfile();
        profile.host = "127.0.0.1";
        profile.port = silent.serverPort();
        change(profile);
        const CancelToken cancel;
        QTimer watch;
        watch.callOnTimeout([&] {
            // The first socket counts as one, so a second one shows that the attempt is under way.
            // Cancelling earlier would test a connection that had not begun.
            if (socketsTo(silent.serverPort()) > 1)
                cancel.cancel();
        });
        watch.start(10);
        // The constructor waits for the outcome, and the timer has to fire during that wait; the
        // token given here must share its state with the one that the timer cancels.
        const Attempt attempt(fixture, profile, cancel);
        watch.stop();
        // A failure of another kind, such as a timeout, would not prove that cancelling ended the
        // attempt.
        QVERIFY(attempt.failure() && attempt.failure()->cancelled);
        // Half the time after which it would give up by itself.
        QTRY_COMPARE_WITH_TIMEOUT(socketsTo(silent.serverPort()), 1, 5000);
    }

    void leavesLiveSessionsAlone()
    {
        ProfileFixture fixture;
        ConnectionSettings profile = postgresProfile();
        useTunnel(profile);
        const Attempt live(fixture, profile);
        QVERIFY(live.adapter());
        // The uncommitted table exists just in this transaction, so it would be lost if the
        // connection were dropped or replaced.
        awaited(live.adapter()->execute("BEGIN; CREATE TABLE unsaved (a INT)"));

        // Both failures use the live session's SSH server: the first gets through to it and fails
        // at the database, the second fails at its login.
        ConnectionSettings changed = profile;
        changed.port = 1;
        QVERIFY(Attempt(fixture, changed).failure());
        changed = profile;
        changed.route.server.password = "wrong";
        QCOMPARE(Attempt(fixture, changed).failure()->step, ConnectProgress::Route);

        // One inserted row and a transaction still open show that the same connection is in use as
        // before.
        QCOMPARE(awaited(live.adapter()->execute("INSERT INTO unsaved VALUES (1)")), 1);
        QCOMPARE(live.adapter()->transactionState(), TransactionState::Open);
    }

    void encryptsAndChecksAsTold_data()
    {
        QTest::addColumn<bool>("isPostgres");
        QTest::addColumn<bool>("byTunnel");
        QTest::addColumn<QString>("mode");
        QTest::addColumn<QStringList>("links");
        struct Case
        {
            bool isPostgres;
            const char *mode;
            QStringList links; // with a certificate that fits, for another name, by a stranger
        };
        const QStringList plain(3, "plain");
        const QStringList encrypted(3, "encrypted");
        // Checking the chain alone accepts a certificate for another name, as long as the known
        // authority signed it. The rows expect this of MariaDB's "verify_ca"; PostgreSQL's
        // "verify-ca" is expected to check the name as well.
        const QStringList chainChecked{"encrypted", "encrypted", "refused"};
        const QStringList allChecked{"encrypted", "refused", "refused"};
        // "off" stands for a profile with SSL switched off. With SSL switched on, even "disable"
        // and "disabled" are expected to encrypt.
        const Case cases[] = {
            {true, "off", plain},
            {true, "disable", encrypted},
            {true, "allow", encrypted},
            {true, "prefer", encrypted},
            {true, "require", encrypted},
            {true, "verify-ca", allChecked},
            {true, "verify-full", allChecked},
            {true, "verify_identity", allChecked}, // of a profile that was MariaDB's
            {false, "off", plain},
            {false, "disabled", encrypted},
            {false, "preferred", encrypted},
            {false, "required", encrypted},
            {false, "verify_ca", chainChecked},
            {false, "verify_identity", allChecked},
            {false, "verify-full", allChecked},
        };
        // The 15 cases run directly and through a tunnel, which makes 30 rows with three attempts
        // each.
        for (const bool byTunnel : {false, true}) {
            for (const Case &c : cases) {
                QTest::addRow("%s, %s%s", c.isPostgres ? "PostgreSQL" : "MariaDB", c.mode,
                              byTunnel ? " through a tunnel" : "")
                    << c.isPostgres << byTunnel << c.mode << c.links;
            }
        }
    }
    void encryptsAndChecksAsTold()
    {
        QFETCH(bool, isPostgres);
        QFETCH(bool, byTunnel);
        QFETCH(QString, mode);
        QFETCH(QStringList, links);
        ProfileFixture fixture;
        const TestCertificates &certificates = TestCertificates::instance();
        QFile authority(certificates.authorityFile());
        QVERIFY(authority.open(QFile::ReadOnly));
        // The authority's certificate is stored like a key, in the field private_key; caCertId
        // finds it below by the id "own".
        fixture.savedKeys.insertKey({{"id", "own"},
                                     {"name", "Own"},
                                     {"private_key", QString::fromUtf8(authority.readAll())}});

        ConnectionSettings fitting = isPostgres ? postgresProfile() : mariaDbProfile();
        if (byTunnel)
            useTunnel(fitting);
        fitting.useSSL = mode != "off";
        fitting.sslMode = mode;
        fitting.caCertSource = "saved";
        fitting.caCertId = "own";
        // The same server under an address instead of "localhost", so just the check of the name
        // can tell the two apart.
        ConnectionSettings otherName = fitting;
        otherName.host = "127.0.0.1";
        // The certificate is now measured against an authority that did not sign it. This one
        // comes from a file, so both sources get used.
        ConnectionSettings foreign = fitting;
        foreign.caCertSource = "file";
        foreign.caCertPath = certificates.foreignAuthorityFile();
        QStringList seen;
        // The Attempt is a temporary that lives until its link has been read, so each connection
        // is gone before the next begins.
        for (const ConnectionSettings &profile : {fitting, otherName, foreign})
            seen.append(linkOf(Attempt(fixture, profile)));
        QCOMPARE(seen, links);
    }

    void opensWithRightsOnOneDatabase()
    {
        const QString database = MariaDbServer::instance().createDatabase();
        // The new user has rights on this one database and no others.
        MariaDbServer::instance().query("CREATE USER clerk IDENTIFIED BY 'pw'; GRANT ALL ON "
                                        + database + ".* TO clerk");
        ProfileFixture fixture;
        ConnectionSettings profile = mariaDbProfile();
        profile.username = "clerk";
        profile.password = "pw";
        // Listing all databases must not demand rights that this user lacks.
        profile.allDatabases = true;
        const Attempt attempt(fixture, profile);
        QVERIFY2(attempt.adapter(), qPrintable(attempt.steps.join(", ")));
    }

private:
    // What the server itself says of the link.
    static QString linkOf(const Attempt &attempt)
    {
        if (!attempt.adapter()) {
            // Other reasons are returned as they are, so that a failed comparison shows what went
            // wrong instead of passing as "refused".
            const QString reason = attempt.failure()->text;
            return reason.contains("certificate") ? "refused" : reason;
        }
        const bool isPostgres = attempt.adapter()->engineType() == "postgres";
        // MariaDB answers with a name and a value. The constant 'cipher' gives PostgreSQL's row
        // the same shape, so column 1 holds the cipher for both and is empty on a plain link.
        const auto answer = awaited(attempt.adapter()->query(
            isPostgres ? "SELECT 'cipher', cipher FROM pg_stat_ssl WHERE pid = pg_backend_pid()"
                       : "SHOW STATUS LIKE 'Ssl_cipher'"));
        return answer->cell(0, 1).toText().isEmpty() ? "plain" : "encrypted";
    }

    static void useProxy(ConnectionSettings &profile, const char *type)
    {
        const SshServers &servers = SshServers::instance();
        profile.route.useProxy = true;
        profile.route.proxy
            = {.type = type,
               .host = "127.0.0.1",
               .port = QByteArray(type) == "http" ? servers.httpPort() : servers.socksPort(),
               .username = SshServers::user(),
               .password = SshServers::password()};
    }
};

// Runs with an event loop but without a display, which the timers and sockets here do not need.
QTEST_GUILESS_MAIN(TestConnectProfile)
#include "tst_connect_profile.moc"
