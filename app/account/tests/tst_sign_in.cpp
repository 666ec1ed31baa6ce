/*
 * Plays whole sign-ins against a test backend and checks what the flow reports, what the device
 * keeps and what the backend has stored. A test makes an AccountDevice, then a Visitor on it,
 * whose helpers take one step and wait for the flow to settle. The backend is one instance shared
 * by all tests, so each test function keeps to mail addresses of its own, and a fault armed in one
 * is lifted in cleanup() before the next begins.
 */
#include "account/sign_in.h"
#include "authenticator.h"
#include "testing/backend/account_device.h"
#include "testing/backend/log_watch.h"

#include <QSignalSpy>

using namespace Qt::StringLiterals;

// The steps of a sign-in, as the page takes them.
struct Visitor
{
    explicit Visitor(AccountDevice &device) { signIn.setAccount(&device.account); }

    void askForCode(const QString &email)
    {
        signIn.sendCode(email);
        rest();
    }
    void submit(const QString &code)
    {
        signIn.submitCode(code);
        rest();
    }
    QString mailed() const { return TestBackend::instance().codes(signIn.email()).last(); }
    // The limit must be longer than the flow's own patience, since the row "silence" waits here
    // until it gives up and reports an error.
    void rest() { QTRY_VERIFY_WITH_TIMEOUT(!signIn.isBusy(), 30'000); }

    SignIn signIn;
    QSignalSpy done{&signIn, &SignIn::done};
};

class TestSignIn : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { logs.start(); }
    void cleanup() { backend.stopFailing(); }
    void cleanupTestCase() { QCOMPARE(logs.leakedSecret(), QString()); }

    void signsInWithAMailedCode();
    void asksForOneCodeHoweverOftenItIsPressed();
    void asksForTheSecondFactorBeforeAnythingCounts();
    void makesRoomAmongFiveDevices();
    void survivesEachFaultAtEachRequest_data();
    void survivesEachFaultAtEachRequest();
    void endsTheSessionOfWhoLeaves();
    void triesAReviewAccountWithoutItsMail();

private:
    int liveSessions(const QString &email) { return backend.countSessions(email); }

    TestBackend &backend = TestBackend::instance();
    LogWatch logs;
};

void TestSignIn::signsInWithAMailedCode()
{
    AccountDevice device;
    device.saveConnection(u"Shop"_s);
    Visitor visitor(device);
    visitor.askForCode(u"nobody"_s);
    QCOMPARE(visitor.signIn.emailError(), "Enter a valid email address.");
    visitor.askForCode(u"  new+user@example.com "_s);
    QCOMPARE(visitor.signIn.step(), SignIn::Code);
    visitor.submit(u"000000"_s);
    QCOMPARE(visitor.signIn.errorText(), "Token has expired or is invalid");
    QVERIFY(!device.account.isSignedIn());
    visitor.submit(visitor.mailed());
    QCOMPARE(visitor.done.size(), 1);
    QCOMPARE(device.account.userName(), "new+user");
    QCOMPARE(device.connections(), QStringList{"Shop"});
    QVERIFY(device.secrets.entries.contains("auth_session"));
    // The answer is plain text with a tab between columns, t for true and a newline after each
    // row, so this also shows that there is exactly one row.
    QCOMPARE(backend.query(
                 u"SELECT device_name, is_login FROM active_devices WHERE user_id = '%1'"_s.arg(
                     device.account.userId())),
             "Desktop PC\tt\n");
}

void TestSignIn::asksForOneCodeHoweverOftenItIsPressed()
{
    const QString email = u"quick@example.com"_s;
    AccountDevice device;
    Visitor visitor(device);
    // Not through askForCode(), which would wait: the second request has to come while this one is
    // busy. It names another address to show that the first one wins.
    visitor.signIn.sendCode(email);
    visitor.askForCode(u"other@example.com"_s);
    QCOMPARE(visitor.signIn.step(), SignIn::Code);
    QCOMPARE(backend.codes(email).size(), 1);
    visitor.submit(visitor.mailed());
    QCOMPARE(device.account.email(), email);
}

void TestSignIn::asksForTheSecondFactorBeforeAnythingCounts()
{
    const QString email = u"careful@example.com"_s;
    const QString key = backend.addFactor(backend.addAccount(email, testAccountPassword()));
    AccountDevice device;
    Visitor visitor(device);
    visitor.askForCode(email);
    visitor.submit(visitor.mailed());
    QCOMPARE(visitor.signIn.step(), SignIn::SecondFactor);
    QVERIFY(!device.account.isSignedIn());
    QVERIFY(!device.secrets.entries.contains("auth_session"));
    visitor.submit(u"000000"_s);
    QCOMPARE(visitor.signIn.errorText(), "Invalid TOTP code entered");
    visitor.submit(authenticatorCode(key));
    QCOMPARE(visitor.done.size(), 1);
    QVERIFY(device.account.session()->hasPassedSecondFactor());
}

void TestSignIn::makesRoomAmongFiveDevices()
{
    const QString email = u"busy@example.com"_s;
    const QString id = backend.addAccount(email, testAccountPassword());
    // Makes ids 1 to 5, named PC 1 to PC 5. is_login is left to the column's default, and the
    // final count relies on that being true.
    backend.query(
        u"INSERT INTO active_devices (user_id, id, device_name) SELECT '%1', n, 'PC ' || n"
        " FROM generate_series(1, 5) n"_s.arg(id));
    AccountDevice device;
    Visitor visitor(device);
    visitor.askForCode(email);
    visitor.submit(visitor.mailed());
    QCOMPARE(visitor.signIn.step(), SignIn::Devices);
    QCOMPARE(visitor.signIn.devices().size(), 5);
    QVERIFY(!device.account.isSignedIn());
    // Ending a device carries the sign-in on without another code. One of five goes and this one
    // comes, 5 - 1 + 1, so the count is 5 again.
    visitor.signIn.endDevice(u"3"_s);
    visitor.rest();
    QCOMPARE(visitor.done.size(), 1);
    QCOMPARE(
        backend.query(
            u"SELECT count(*) FROM active_devices WHERE user_id = '%1' AND is_login"_s.arg(id)),
        "5\n");
}

void TestSignIn::survivesEachFaultAtEachRequest_data()
{
    QTest::addColumn<QString>("path");
    QTest::addColumn<int>("fault");
    const std::pair<const char *, TestBackend::Fault> faults[]
        = {{"refused", TestBackend::Status},
           {"a hotel's page", TestBackend::Html},
           {"cut before the work", TestBackend::CutBeforeTheWork},
           {"cut after the work", TestBackend::CutAfterTheWork}};
    for (const char *path :
         {"/auth/otp", "/auth/verify", "/auth/factors", "/rest/active_devices"}) {
        for (const auto &[name, fault] : faults)
            QTest::addRow("%s %s", path, name) << QString::fromLatin1(path) << int(fault);
    }
    QTest::newRow("silence") << u"/auth/verify"_s << int(TestBackend::Silent);
}

void TestSignIn::survivesEachFaultAtEachRequest()
{
    QFETCH(QString, path);
    QFETCH(int, fault);
    const QString email = u"unlucky@example.com"_s;
    const QString key = backend.addFactor(backend.addAccount(email, testAccountPassword()));
    AccountDevice device;
    device.saveConnection(u"Shop"_s);
    // Taken after the connection is saved and before the visitor exists, so what a failed try adds
    // or loses shows as a difference.
    const auto secrets = device.secrets.entries;
    const auto preferences = device.preferences.values;
    Visitor visitor(device);
    // To the end, or to the first failure.
    const auto signIn = [&](int later) {
        visitor.askForCode(email);
        // A step is skipped once there is an error, so the first failure is the one checked, and
        // mailed() isn't asked when no code may have gone out.
        if (visitor.signIn.errorText().isEmpty())
            visitor.submit(visitor.mailed());
        if (visitor.signIn.errorText().isEmpty())
            visitor.submit(authenticatorCode(key, later));
    };
    backend.fail(path, TestBackend::Fault(fault), 500, 9); // reading is tried again
    signIn(0);
    // Only the refusal counts as an answer; a foreign page, a cut connection and silence must all
    // read the same.
    QCOMPARE(visitor.signIn.errorText(),
             fault == TestBackend::Status ? "The service refuses this"
                                          : "The account service does not answer.");
    QVERIFY(!device.account.isSignedIn());
    QCOMPARE(device.secrets.entries, secrets);
    auto now = device.preferences.values;
    // These two keys may stay behind after a failed try; everything else has to be as before.
    now.remove(u"sync_device_id"_s);
    now.remove(u"device_computer"_s);
    QCOMPARE(now, preferences);

    backend.stopFailing();
    visitor.signIn.startAnew();
    signIn(1); // the first code may be spent
    QCOMPARE(visitor.signIn.errorText(), "");
    QCOMPARE(device.account.email(), email);
    QCOMPARE(device.connections(), QStringList{"Shop"});
    // What was given up did not stay open, but for a session that nobody here has heard of.
    const bool isUnknown = fault == TestBackend::CutAfterTheWork && path == "/auth/verify"_L1;
    // When the answer of /auth/verify is cut off after the work, the device never learns of the
    // session and can't end it: that one and the new one make 2. The end of a known one may arrive
    // late, hence the repeated look.
    QTRY_COMPARE(liveSessions(email), isUnknown ? 2 : 1);
}

void TestSignIn::endsTheSessionOfWhoLeaves()
{
    const QString email = u"hasty@example.com"_s;
    // The factor holds the sign-in half way: a session is open at the backend though nobody is
    // signed in on the device.
    backend.addFactor(backend.addAccount(email, testAccountPassword()));
    AccountDevice device;
    {
        Visitor visitor(device);
        visitor.askForCode(email);
        visitor.submit(visitor.mailed());
        QCOMPARE(liveSessions(email), 1);
        visitor.signIn.startAnew();
        QCOMPARE(visitor.signIn.step(), SignIn::Email);
        QTRY_COMPARE(liveSessions(email), 0);

        // Nobody waits for the answer any more when it comes.
        visitor.askForCode(email);
        backend.fail(u"/auth/verify"_s, TestBackend::Held);
        // Held lets the backend open the session but keeps its answer back, so submit() would wait
        // in vain. The visitor then goes while the request is pending, and the device stays.
        visitor.signIn.submitCode(visitor.mailed());
        QTRY_COMPARE(liveSessions(email), 1);
    }
    backend.release();
    QTRY_COMPARE(liveSessions(email), 0);
    QVERIFY(!device.account.isSignedIn());
}

void TestSignIn::triesAReviewAccountWithoutItsMail()
{
    const QString email = u"review@example.com"_s;
    backend.addAccount(email, u"a password of 20 chs"_s);
    // The capital R differs from what the visitor types, so case must not matter. Set before the
    // flow exists, the values are there whenever it reads them.
    qputenv("KORVEL_REVIEW_EMAIL", "Review@example.com");
    qputenv("KORVEL_REVIEW_PASSWORD", "a password of 20 chs");
    qputenv("KORVEL_REVIEW_CODE", "123456");
    AccountDevice device;
    Visitor visitor(device);
    visitor.askForCode(email);
    QCOMPARE(backend.codes(email).size(), 0);
    visitor.submit(u"654321"_s);
    QVERIFY(!visitor.signIn.errorText().isEmpty());
    visitor.submit(u"123456"_s);
    QCOMPARE(device.account.email(), email);
    for (const char *name : {"KORVEL_REVIEW_EMAIL", "KORVEL_REVIEW_PASSWORD", "KORVEL_REVIEW_CODE"})
        qunsetenv(name);
}

QTEST_MAIN(TestSignIn)
#include "tst_sign_in.moc"
