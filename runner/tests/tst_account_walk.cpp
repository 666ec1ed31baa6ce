/*
 * Walks one user's account through the real program against a test backend: no service, sign-ins
 * killed midway, sign-in, second factor, sessions ended from outside, erasure. Each step clicks or
 * types through a ProgramProcess and waits for texts in the window; the backend supplies codes and
 * failures, and files and keyring are read directly. The tests run in the order of their slots and
 * lean on it: the backend's address enters the environment after the first test, and later ones
 * begin with the login, vault or saved profiles left behind. The logs gathered on the way are
 * searched at the end.
 */
#include "place.h"
#include "program_process.h"
#include "store/vault/secret_entries.h"
#include "testing/backend/account_device.h"

#include <QGuiApplication>
#include <QJsonDocument>
#include <QRegularExpression>
#include <QScreen>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <QTest>

static const QString email = "ann.lee@example.com";
static const QStringList saved{"Shop", "Notes", "Lab"};

// Runs a helper to its end and returns what it printed, without the line end. Nothing is reported
// when the helper fails: the caller gets an empty string and notices by its own check.
static QString output(const QString &program, const QStringList &arguments)
{
    QProcess process;
    process.start(program, arguments);
    process.waitForFinished();
    return QString::fromUtf8(process.readAllStandardOutput()).trimmed();
}

// How many of a process's sockets are open to a network, here or elsewhere.
static int networkSockets(qint64 process)
{
    // The kernel's tables list TCP and UDP sockets by inode. Unix sockets, such as those to the
    // display server, are not in them and so are not counted.
    QByteArray known;
    for (const char *table : {"tcp", "tcp6", "udp", "udp6"}) {
        QFile file(QString("/proc/%1/net/%2").arg(process).arg(table));
        if (file.open(QFile::ReadOnly))
            known += file.readAll();
    }
    int count = 0;
    const QDir handles(QString("/proc/%1/fd").arg(process));
    // The targets of these links, such as "socket:[4711]", are no paths, so Qt takes the links for
    // broken ones and lists them only with QDir::System.
    for (const QString &handle : handles.entryList(QDir::System | QDir::Files | QDir::AllEntries)) {
        const QString target = QFile::symLinkTarget(handles.filePath(handle));
        const auto number = QRegularExpression("socket:\\[(\\d+)\\]").match(target).captured(1);
        // For "socket:[4711]" the search is for " 4711 " with its spaces, so that the inode 14711
        // does not match. Files and pipes give an empty number and add nothing.
        count += !number.isEmpty() && known.contains(' ' + number.toLatin1() + ' ');
    }
    return count;
}

// A user with saved connections gets an account and loses it again, in the real program.
class TestAccountWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Qt Test calls the slots in this order, and it matters: moving one changes the login, the
    // vault and the environment that the next ones find.
    void initTestCase();
    void worksWithoutAnAccountService();
    void changesNothingWhenKilled_data();
    void changesNothingWhenKilled();
    void signsInWithAMailedCode();
    void guardsTheAccountWithASecondFactor();
    void isClosedByAnotherDevice_data();
    void isClosedByAnotherDevice();
    void goesOnWhenTheServiceEndsTheSession();
    void erasesEverything();
    void keepsItsSecrets();

private:
    void finish(ProgramProcess &program);
    void openSignIn(ProgramProcess &program);
    void typeMailedCode(ProgramProcess &program);
    void endFromAnotherDevice();
    void signIn(ProgramProcess &program);
    void declineMasterPassword(ProgramProcess &program);
    static void showSaved(ProgramProcess &program);

    TestBackend &backend = TestBackend::instance();
    QString m_setupKey;
    // Logs of the programs that were closed through finish(); a killed program's log is not among
    // them. keepsItsSecrets() searches it.
    QString m_logs;
};

void TestAccountWalk::initTestCase()
{
    QCoreApplication::setApplicationName("korvel"); // the profiles lie under this name
    for (const QString &name : saved) {
        Place place = placeInFile();
        place.profile.name = name;
        QVERIFY(saveProfile(place.profile));
    }
    // Turns on the detailed messages of the program and of Qt's network code, so that the logs
    // searched for secrets at the end have something to give away.
    qputenv("QT_LOGGING_RULES", "korvel.*=true;qt.network.*=true");
}

void TestAccountWalk::finish(ProgramProcess &program)
{
    // The log is taken after closing, to have the last messages too, and before the check, so that
    // a failed closing still leaves its log in m_logs.
    const bool isClosed = program.closeWindow();
    m_logs += program.log();
    QVERIFY2(isClosed, qPrintable(program.log()));
}

// Goes to the Databases page and leaves the program there, whatever page was open before.
void TestAccountWalk::showSaved(ProgramProcess &program)
{
    QVERIFY(program.click("Databases"));
    for (const QString &name : saved)
        QVERIFY(program.shows(name));
}

// Has to come first: the program must start while the environment does not yet name a service. The
// lines at the end then set it for the tests that follow.
void TestAccountWalk::worksWithoutAnAccountService()
{
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    STEP(showSaved(program));
    QVERIFY(program.click("Account & Profile"));
    QVERIFY(program.shows("No account service"));
    QVERIFY(program.shows(
        "KORVEL needs none: everything works, and what you save stays on this device."));
    // Asked while the program still runs, as its entries in /proc vanish with it.
    QCOMPARE(networkSockets(program.id()), 0);
    STEP(finish(program));

    // Splits at the first equals sign only, so a value may have more of them: "KEY=ab==" gives KEY
    // and "ab==".
    for (const QString &setting : backend.environment())
        qputenv(setting.section('=', 0, 0).toLatin1().constData(),
                setting.section('=', 1).toLatin1());
}

// A missing file counts as empty, so a snapshot can also be taken before the program has written
// its preferences.
static QByteArray contentOf(const QString &name)
{
    QFile file(name);
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

// Of this device: saved data, preferences, and what the keyring has. Only the number by which the
// service will know the device is no user's.
static QByteArray everythingKept()
{
    QByteArray kept = contentOf(LocalStore::standardFolder() + "/connections.db");
    const QString settings
        = QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation);
    // Parsed and written anew, so that only values count: spacing and the order of keys in the
    // file make no difference to the comparison.
    QJsonObject preferences
        = QJsonDocument::fromJson(contentOf(settings + "/korvel/preferences.json")).object();
    preferences.remove("sync_device_id");
    preferences.remove("device_computer");
    kept += QJsonDocument(preferences).toJson();
    KeychainSecretStore secrets;
    // The keyring asks this store for its name through a reference and keeps a pointer to the
    // secrets, so both are declared before it and outlive it.
    LocalStore store(LocalStore::standardFolder());
    SecureStore keyring(&secrets, [&store] { return store.keyStoreName(); });
    for (const QLatin1StringView entry : SecretEntry::all)
        kept += QCoro::waitFor(keyring.read(entry)).text.toUtf8();
    return kept;
}

// Needs a page with the sign-in button. When it returns the code has been asked for and the dialog
// for it is open, which is what typeMailedCode() builds on.
void TestAccountWalk::openSignIn(ProgramProcess &program)
{
    QVERIFY(program.click("Sign In / Register"));
    QVERIFY(program.focuses("Email Address"));
    program.type(email);
    program.press({"Return"});
    QVERIFY(program.shows("Enter Verification Code"));
}

void TestAccountWalk::typeMailedCode(ProgramProcess &program)
{
    // The last one, since the same address gets a new code at every sign-in of this walk. At least
    // one must have been mailed. No Return follows: the complete code is enough.
    program.type(backend.codes(email).last());
}

// Syncing would need one, so a new sign-in offers it.
void TestAccountWalk::declineMasterPassword(ProgramProcess &program)
{
    QVERIFY(program.focuses("Master Password"));
    program.press({"Escape"});
    QVERIFY(program.shows("Account Security"));
}

// For a user who already has a vault: the account page must follow the code directly, without the
// offer that declineMasterPassword() turns away.
void TestAccountWalk::signIn(ProgramProcess &program)
{
    STEP(openSignIn(program));
    typeMailedCode(program);
    QVERIFY(program.shows("Account Security"));
}

void TestAccountWalk::changesNothingWhenKilled_data()
{
    QTest::addColumn<QString>("path");
    QTest::addColumn<int>("request"); // which of those to the path never gets its answer
    QTest::newRow("asking for a code") << "/auth/otp" << 1;
    QTest::newRow("with the mailed code") << "/auth/verify" << 1;
    QTest::newRow("asking for a challenge") << "/auth/factors" << 1;
    // This path is asked twice in one sign-in, first for the challenge and then with the code, so
    // 2 lets the first through and holds the second.
    QTest::newRow("with the authenticator's code") << "/auth/factors" << 2;
    QTest::newRow("looking for a place among the devices") << "/rest/active_devices" << 1;
    QTest::newRow("taking it") << "/rest/active_devices" << 2;
}

// Each row is the new try after the row before.
void TestAccountWalk::changesNothingWhenKilled()
{
    QFETCH(QString, path);
    QFETCH(int, request);
    const QString hasty = "hasty@example.com";
    const QString key = backend.addFactor(backend.addAccount(hasty, testAccountPassword()));
    const QByteArray before = everythingKept();
    // Counts by the beginning of the path, so addresses below it, with an id for instance, belong
    // to it too.
    const auto count = [&] {
        int found = 0;
        for (const QJsonValue sent : backend.requests())
            found += sent["path"].toString().startsWith(path);
        return found;
    };
    // The backend may still list requests of earlier rows, so the wait below is for a number above
    // this one.
    const int earlier = count();
    // A delay of 0 lets the requests before the chosen one pass. With request 2 one is answered,
    // and the Held set next meets the second.
    if (request > 1)
        backend.fail(path, TestBackend::Delay, 0, request - 1);
    backend.fail(path, TestBackend::Held);

    auto killed = std::make_unique<ProgramProcess>(KORVEL_PROGRAM);
    ProgramProcess &program = *killed;
    QVERIFY(program.start());
    QVERIFY(program.click("Sign in to sync"));
    QVERIFY(program.click("Sign In / Register"));
    QVERIFY(program.focuses("Email Address"));
    program.type(hasty);
    program.press({"Return"});
    // The sign-in goes only as far as the held request allows: without an answer to the first one
    // there is no page for a code, and without one to the second no page for the authenticator.
    if (path != "/auth/otp") {
        QVERIFY(program.shows("Enter Verification Code"));
        program.type(backend.codes(hasty).last());
    }
    if (path != "/auth/otp" && path != "/auth/verify") {
        QVERIFY(program.shows("Two-Factor Verification"));
        program.type(output("oathtool", {"--totp", "--base32", key}));
    }
    // Killing earlier would prove nothing, as the request might not have been sent. With 3 counted
    // before and request 2, the program dies once the count is 5.
    QTRY_COMPARE_WITH_TIMEOUT(count(), earlier + request, 20'000);
    program.kill();
    killed.reset();
    backend.stopFailing();
    // Clears the devices on the service's side, so that the next row does not meet a place taken
    // by this one.
    backend.query("DELETE FROM active_devices");
    QCOMPARE(everythingKept(), before);
}

void TestAccountWalk::signsInWithAMailedCode()
{
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    QVERIFY(program.click("Sign in to sync"));
    STEP(openSignIn(program));
    // The wrong code must leave the dialog usable: the mailed one is typed next, with no clearing
    // of the field and no new request for a code.
    program.type("000000");
    QVERIFY(program.shows("Token has expired or is invalid"));
    typeMailedCode(program);
    STEP(declineMasterPassword(program));
    STEP(showSaved(program));
    QVERIFY(program.shows("ann.lee")); // at the foot of the menu
    STEP(finish(program));
}

// Starts with the login of the test before. It turns the second factor off again at the end,
// because signIn() expects the account page right after the mailed code.
void TestAccountWalk::guardsTheAccountWithASecondFactor()
{
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    QVERIFY(program.click("ann.lee"));
    QVERIFY(program.click("Enable"));
    QVERIFY(program.shows("Enable Two-Factor Authentication"));
    QVERIFY(program.focuses("Please enter the 6-digit code"));
    const QTemporaryDir folder;
    const QString picture = folder.filePath("screen.png");
    QString address;
    // Reads the QR code as a phone would, from a picture of the whole screen, since the window
    // belongs to another process. It is tried again until the code is drawn and legible; on
    // failure the last text read is shown.
    const auto isRead = [&] {
        QGuiApplication::primaryScreen()->grabWindow(0).save(picture);
        address = output("zbarimg", {"--raw", "-q", picture});
        return address.startsWith("otpauth://totp/KORVEL:");
    };
    QVERIFY2(QTest::qWaitFor(isRead, 10'000), qPrintable(address));
    m_setupKey = QRegularExpression("secret=(\\w+)").match(address).captured(1);
    // The authenticator's code for a moment some seconds ahead. A TOTP step lasts 30 seconds, so
    // code(30) is the one after the current code, not the one typed to enable the factor.
    const auto code = [this](int later) {
        return output("oathtool",
                      {"--totp", "--base32", QString("--now=+%1 seconds").arg(later), m_setupKey});
    };
    program.type(code(0));
    QVERIFY(program.shows("Two-factor authentication has been enabled!"));

    QVERIFY(program.click("Manage Active Devices"));
    QVERIFY(program.click("Sign Out of App"));
    QVERIFY(program.shows("Sign Out of App?"));
    QVERIFY(program.click("Sign Out"));
    QVERIFY(program.shows("Sign In / Register"));

    // Five others have come meanwhile.
    backend.query("INSERT INTO active_devices (user_id, id, device_name) SELECT"
                  " (SELECT user_id FROM active_devices LIMIT 1), n, 'PC ' || n"
                  " FROM generate_series(1, 5) n");
    STEP(openSignIn(program));
    typeMailedCode(program);
    QVERIFY(program.shows("Two-Factor Verification"));
    program.type(code(30));
    QVERIFY(program.shows("Maximum limit of 5 devices reached for this account.*"));
    QVERIFY(program.click("Sign Out Device"));
    STEP(declineMasterPassword(program));
    // Five others, less the one signed out, plus this device: 5 - 1 + 1. The answer keeps its line
    // end, unlike those of output().
    QCOMPARE(backend.query("SELECT count(*) FROM active_devices WHERE is_login"), "5\n");

    QVERIFY(program.click("Disable"));
    QVERIFY(program.shows("Disable Two-Factor Authentication"));
    program.press({"Tab", "Return"});
    QVERIFY(program.shows("Two-factor authentication has been disabled."));
    STEP(finish(program));
}

// A second computer of the user, with a folder and a key store of its own.
void TestAccountWalk::endFromAnotherDevice()
{
    // Signs in as the same user, ends the logins of the other devices and signs out again. The new
    // session is first filled apart from the account and taken over only when the code has been
    // accepted.
    AccountDevice other;
    const std::shared_ptr<HeldSession> held = other.account.holdAnother();
    awaited(held->requests.sendSignInCode(email));
    const QString code = backend.codes(email).last();
    awaited(
        HeldSession::fill(held, held->requests.verifyCode(email, code, AuthRequests::SignInCode)));
    awaited(other.account.takeOver(held->take()));
    awaited(other.account.checkDeviceSessionValid());
    // The answer is an error text, so an empty one means that the others were locked out.
    QCOMPARE(awaited(other.account.lockOtherDevices()), QString());
    awaited(other.account.signOut());
}

void TestAccountWalk::isClosedByAnotherDevice_data()
{
    QTest::addColumn<bool>("hasVault");
    QTest::newRow("without a vault") << false;
    QTest::newRow("with a vault") << true;
}

// The first row uses the login that the test before left. It ends that login, so the second row
// has to sign in again. The vault made there stays for the next tests.
void TestAccountWalk::isClosedByAnotherDevice()
{
    QFETCH(bool, hasVault);
    if (hasVault) {
        // Works on the same folder and keyring as the program. The block ends before the program
        // starts, so the two never have the store open together.
        KeychainSecretStore secrets;
        StandInPreferences preferences;
        StoreHolders store(LocalStore::standardFolder(), &secrets, preferences);
        QCoro::waitFor(store.vault.refresh());
        store.vault.completeSetup(QCoro::waitFor(store.vaultService.setUpVault("correct horse")));
        QTest::qWait(500); // the keyring gets what it has to remember
    }
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    if (hasVault) {
        QVERIFY(program.click("Sign in to sync"));
        STEP(signIn(program));
    }
    QVERIFY(program.shows("ann.lee"));
    QTest::qWait(1000); // the start has asked for the login
    STEP(endFromAnotherDevice());
    QVERIFY(program.shows("This session has been signed out from another device."));
    if (hasVault) {
        // With a vault, losing the session also locks what is saved: the list stays hidden until
        // the master password is given, and must be complete afterwards.
        QVERIFY(program.focuses("Master Password"));
        QVERIFY(program.hides("Databases"));
        program.type("correct horse");
        program.press({"Return"});
    }
    QVERIFY(program.shows("Sign in to sync"));
    STEP(showSaved(program));
    STEP(finish(program));
}

void TestAccountWalk::goesOnWhenTheServiceEndsTheSession()
{
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    QVERIFY(program.click("Sign in to sync"));
    STEP(signIn(program));
    // Nothing tells the program of this; it finds out at its next request. The saved connections
    // must stay usable before the user signs in again.
    backend.endSessions(email);
    backend.expireTokens();
    QVERIFY(program.click("Databases"));
    QVERIFY(program.shows("Please sign in again"));
    STEP(showSaved(program));
    QVERIFY(program.click("Please sign in again"));
    STEP(signIn(program));
    STEP(finish(program));
}

void TestAccountWalk::erasesEverything()
{
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    QVERIFY(program.click("ann.lee"));
    QVERIFY(program.shows("Account Security"));
    QVERIFY(program.scrollDown("Account Security", 30));
    QVERIFY(program.click("Sign Out"));
    QVERIFY(program.shows("Confirm Logout"));
    QVERIFY(program.click("Log Out & Erase"));
    QVERIFY(program.shows("Sign In / Register"));
    QVERIFY(program.click("Databases"));
    // One name is enough for the window; what is left on the disk and in the keyring is searched
    // for all of them below.
    QVERIFY(program.hides(saved.first()));
    QVERIFY(program.shows("Sign in to sync"));

    // Nothing of the first user asks the second one anything.
    QVERIFY(program.click("Sign in to sync"));
    QVERIFY(program.click("Sign In / Register"));
    QVERIFY(program.focuses("Email Address"));
    program.type("second@example.com");
    program.press({"Return"});
    QVERIFY(program.shows("Enter Verification Code"));
    program.type(backend.codes("second@example.com").last());
    // That the offer appears shows that the first user's vault is gone: with one, signIn() would
    // have been the right step.
    STEP(declineMasterPassword(program));
    STEP(finish(program));

    const QByteArray kept = everythingKept();
    // An empty snapshot would pass the search below without proving anything.
    QVERIFY(kept.size() > 1000);
    for (const QString &text : saved + QStringList{email, "correct horse"})
        QVERIFY2(!kept.contains(text.toUtf8()), qPrintable(text));
}

void TestAccountWalk::keepsItsSecrets()
{
    QVERIFY(m_logs.contains("The saved profiles are open"));
    QCOMPARE(backend.findSecret(m_logs), QString());
    // A check of the search itself: it must find an address in the middle of a text, or its empty
    // answer above would mean nothing.
    QCOMPARE(backend.findSecret("of " + email + '.'), email);
}

QTEST_MAIN(TestAccountWalk)
#include "tst_account_walk.moc"
