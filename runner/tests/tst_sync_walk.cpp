/*
 * Plays one user's story across several simulated computers with the real program: setting up
 * sync, joining from other computers, changing, resetting and recovering the master password, and
 * leaving. Each Computer has its own folders, session bus and keyring, and they meet only in the
 * shared test backend. The tests build on what the earlier ones left in the computers and the
 * backend, so their order is part of the test, and init() skips what follows a failure. Logs are
 * gathered along the way, and the last test searches them, together with the request bodies, for
 * the passwords and recovery codes.
 */
#include "connection_steps.h"
#include "testing/backend/test_backend.h"
#include "testing/fixtures/known_user.h"

#include <QDir>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QTest>

static const QString email = "ann.lee@example.com";

// A computer: folders, a session bus and a keyring of its own. One program runs at a time.
class Computer
{
public:
    enum KeyStore { Keyring, NoKeyStore };
    // Makes the folders, starts the bus inside them and waits for its address. The variables are
    // only collected here; start() puts them to use.
    explicit Computer(KeyStore keyStore = Keyring)
    {
        const QStringList names{"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_RUNTIME_DIR"};
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        for (const QString &name : names) {
            const QString folder = m_folder.filePath(name);
            QDir().mkpath(folder);
            // The runtime folder has to be open to its owner alone, as the XDG rules demand; the
            // others get the same rights.
            QFile::setPermissions(folder, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
            m_variables.append({name.toLatin1(), folder.toUtf8()});
            environment.insert(name, folder);
        }
        // A copy for the bus and its keyring only; the environment of the test process stays as it
        // is.
        m_bus.setProcessEnvironment(environment);
        // kill returns before the keyring has ended, so the loop asks the bus until nobody owns
        // the name of the secret service. Without the wait the program could still find a key
        // store. The ":" does nothing and leaves the keyring running.
        const QString endKeyring = keyStore == NoKeyStore
            ? "kill $KORVEL_KEYRING; while dbus-send --session --print-reply"
              " --dest=org.freedesktop.DBus / org.freedesktop.DBus.NameHasOwner"
              " string:org.freedesktop.secrets | grep -q true; do sleep 0.1; done"
            : ":";
        // The shell prints the bus address as one line and then turns into cat, which reads
        // standard input until it's closed. The bus lives as long as this object keeps that
        // channel open.
        m_bus.start(KORVEL_WITH_KEYRING,
                    {"sh", "-c", endKeyring + "; echo $DBUS_SESSION_BUS_ADDRESS; exec cat"});
        // Waits for a whole line, since half an address would be useless; ends if the process
        // stops or stays silent for 30 seconds.
        while (!m_bus.canReadLine() && m_bus.waitForReadyRead(30'000)) { }
        m_variables.append({"DBUS_SESSION_BUS_ADDRESS", m_bus.readLine().trimmed()});
    }

    ~Computer()
    {
        m_bus.closeWriteChannel(); // ends its last program, and with it the bus
        // The bus has to be gone before m_folder removes the folders that it works in.
        m_bus.waitForFinished();
    }

    // Returns null, with the log printed, if the program doesn't come up, so callers check the
    // pointer before they use it. The caller owns the program and has to let it go before the
    // computer.
    std::unique_ptr<ProgramProcess> start()
    {
        // Creating the program object and writing the known user happen under this computer's
        // variables; the second swap restores the test's own before the program is started.
        swapVariables();
        auto program = std::make_unique<ProgramProcess>(KORVEL_PROGRAM);
        // The preferences are missing on a computer's first start. Later starts find them and keep
        // what the program has saved.
        if (!QFile::exists(qEnvironmentVariable("XDG_CONFIG_HOME") + "/korvel/preferences.json"))
            writeKnownUser(qEnvironmentVariable("XDG_CONFIG_HOME"));
        swapVariables();
        if (program->start(ProgramProcess::New))
            return program;
        qInfo("%s", qPrintable(program->log()));
        return nullptr;
    }

private:
    // Exchanges the values in the environment with those in the list, so a second call undoes the
    // first. With HOME=/home/a outside and /tmp/x/HOME in the list, one call leaves /tmp/x/HOME
    // outside and /home/a in the list. Calls have to come in pairs, with no return in between.
    void swapVariables()
    {
        for (auto &[name, value] : m_variables) {
            const QByteArray before = qgetenv(name.constData());
            qputenv(name.constData(), value);
            value = before;
        }
    }

    // Declared first and so destroyed last, after the process that uses it.
    QTemporaryDir m_folder;
    QProcess m_bus;
    QList<std::pair<QByteArray, QByteArray>> m_variables;
};

// What a user saves on one computer is on the others, in the real program.
class TestSyncWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    void setsUpTheFirstComputer();
    void joinsWithTheMasterPassword();
    void joinsWithoutAKeyStore();
    void leadsTheOthersOnAfterAChange();
    void followsWithoutAKeyStore();
    void resetsAForgottenPassword();
    void joinsWithTheRecoveryCode();
    void leavesWhatOnlyOneComputerHas();
    void tellsNobodyASecret();

    // A step that cannot begin would only wait.
    void init()
    {
        if (m_hasFailed)
            QSKIP("An earlier step has failed");
    }
    // Once set, the mark stays, so a single failure skips all later tests.
    void cleanup() { m_hasFailed |= QTest::currentTestFailed(); }

private:
    void saveConnection(ProgramProcess &program, const QString &name);
    void signIn(ProgramProcess &program);
    void typeAddressAndCode(ProgramProcess &program);
    void saveCode(ProgramProcess &program);
    void sync(ProgramProcess &program);
    void unlock(ProgramProcess &program, const QString &password);
    void finish(ProgramProcess &program);

    TestBackend &backend = TestBackend::instance();
    // Kept across the tests, because the folders and the keyring carry the state from one start of
    // the program to the next.
    std::unique_ptr<Computer> m_first;
    std::unique_ptr<Computer> m_second;
    std::unique_ptr<Computer> m_bare; // without a key store
    // saveCode() adds each recovery code it reads; tellsNobodyASecret() searches for the whole
    // list.
    QStringList m_secrets{"first password", "second password", "third password"};
    // The code shown last: the reset replaces the one from the first setup, and
    // joinsWithTheRecoveryCode() uses the new one.
    QString m_code;
    QString m_logs;
    bool m_hasFailed = false;
};

void TestSyncWalk::initTestCase()
{
    // Comes before the computers are made, since a Computer copies the environment for its bus.
    for (const QString &setting : backend.environment())
        qputenv(setting.section('=', 0, 0).toLatin1().constData(),
                setting.section('=', 1).toLatin1());
    // Turns on the program's debug messages, so that the search for secrets also covers its most
    // talkative output.
    qputenv("QT_LOGGING_RULES", "korvel.*.debug=true");
    m_first = std::make_unique<Computer>();
    m_second = std::make_unique<Computer>();
}

void TestSyncWalk::finish(ProgramProcess &program)
{
    // The log is taken after closing, so that it includes the last messages, and before the check,
    // so that it's kept even if closing fails.
    const bool isClosed = program.closeWindow();
    m_logs += program.log();
    QVERIFY2(isClosed, qPrintable(program.log()));
}

void TestSyncWalk::saveConnection(ProgramProcess &program, const QString &name)
{
    QVERIFY(openNewDatabaseFile(program, name));
    QVERIFY(program.click("Back to My Connections"));
    QVERIFY(program.click("Yes, close"));
}

void TestSyncWalk::signIn(ProgramProcess &program)
{
    QVERIFY(program.click("Sign in to sync"));
    typeAddressAndCode(program);
}

// Separate from signIn() because the reset brings a computer here by another way, through "Please
// sign in again".
void TestSyncWalk::typeAddressAndCode(ProgramProcess &program)
{
    QVERIFY(program.click("Sign In / Register"));
    QVERIFY(program.focuses("Email Address"));
    program.type(email);
    program.press({"Return"});
    QVERIFY(program.shows("Enter Verification Code"));
    program.type(backend.codes(email).last());
}

void TestSyncWalk::saveCode(ProgramProcess &program)
{
    // Four groups of four capitals or digits from 2 to 9, joined by hyphens, as in
    // "AB2C-D3EF-GH45-JKLM". It's picked out of whatever the program currently says, so the page
    // with the code has to be open.
    const QRegularExpression form("\\b[A-Z2-9]{4}(-[A-Z2-9]{4}){3}\\b");
    m_code = form.match(program.sayings().join(' ')).captured();
    QVERIFY(!m_code.isEmpty());
    m_secrets.append(m_code);
    QVERIFY(program.click("I have saved my recovery code offline*"));
    QVERIFY(program.click("Finish & Open KORVEL"));
}

void TestSyncWalk::sync(ProgramProcess &program)
{
    QVERIFY(program.click("Cloud Synchronization"));
    QVERIFY(program.click("Sync Now"));
    QVERIFY(program.shows("Completed successfully"));
    // Goes back to the list of connections, where the callers look for what has arrived.
    QVERIFY(program.click("Databases"));
}

void TestSyncWalk::setsUpTheFirstComputer()
{
    const auto program = m_first->start();
    QVERIFY(program);
    STEP(saveConnection(*program, "Shop"));
    STEP(signIn(*program));
    // The next step opens by itself.
    QVERIFY(program->focuses("Master Password"));
    // The tab moves on to the field that repeats the password, and the line end submits the form.
    program->type("first password\tfirst password\n");
    QVERIFY(program->shows("Save Your Recovery Code"));
    STEP(saveCode(*program));
    STEP(sync(*program));
    STEP(finish(*program));
}

void TestSyncWalk::joinsWithTheMasterPassword()
{
    {
        const auto program = m_second->start();
        QVERIFY(program);
        // Saved before joining, so the sync has to merge two lists: both computers must end up
        // with "Shop" and "Notes".
        STEP(saveConnection(*program, "Notes"));
        STEP(signIn(*program));
        QVERIFY(program->shows("Link This Device"));
        QVERIFY(program->focuses("Master Password"));
        program->type("wrong password\n");
        QVERIFY(program->shows("Could not decrypt your cloud vault.*"));
        // The refused password is still in the field; selecting it lets the next one replace it.
        program->press({"ctrl+a"});
        program->type("first password\n");
        STEP(sync(*program));
        QVERIFY(program->shows("Shop"));
        QVERIFY(program->shows("Notes"));
        STEP(finish(*program));
    }
    // The second program has ended with the block above, as only one may run at a time.
    const auto program = m_first->start();
    QVERIFY(program);
    STEP(sync(*program)); // the session and the password are there again
    QVERIFY(program->shows("Notes"));
    STEP(finish(*program));
}

void TestSyncWalk::joinsWithoutAKeyStore()
{
    m_bare = std::make_unique<Computer>(Computer::NoKeyStore);
    {
        const auto program = m_bare->start();
        QVERIFY(program);
        STEP(signIn(*program));
        QVERIFY(program->shows("Link This Device"));
        QVERIFY(program->focuses("Master Password"));
        program->type("first password\n");
        STEP(sync(*program));
        QVERIFY(program->shows("Shop"));
        (void)program->closeWindow(); // it has warned that nothing keeps the key
        // finish() would insist on a proper close, so the log is gathered here by hand.
        m_logs += program->log();
    }
    const auto program = m_bare->start();
    QVERIFY(program);
    // On the second start the program remembers the account but not the key, so it asks for the
    // master password and not for a sign-in.
    STEP(unlock(*program, "first password"));
    STEP(sync(*program));
    STEP(finish(*program));
}

void TestSyncWalk::unlock(ProgramProcess &program, const QString &password)
{
    QVERIFY(program.focuses("Master Password"));
    // Clears what an earlier, refused try may have left in the field.
    program.press({"ctrl+a"});
    program.type(password + '\n');
}

void TestSyncWalk::leadsTheOthersOnAfterAChange()
{
    {
        const auto program = m_first->start();
        QVERIFY(program);
        QVERIFY(program->click("Cloud Synchronization"));
        QVERIFY(program->scrollDown("Sync Preferences", 30));
        QVERIFY(program->click("Manage encryption"));
        QVERIFY(program->click("Change master password"));
        QVERIFY(program->click("Change password"));
        QVERIFY(program->focuses("Current master password"));
        program->type("first password\tsecond password\tsecond password\n");
        QVERIFY(program->shows("Master password updated and synced successfully."));
        STEP(finish(*program));
    }
    const auto program = m_second->start();
    QVERIFY(program);
    // This computer still keeps the first password in its keyring and has to notice by itself that
    // the account has moved on.
    QVERIFY(program->shows("Your account has another master password than this device.*"));
    QVERIFY(program->click("Enter Sync Password"));
    QVERIFY(program->shows("Enter the New Master Password"));
    QVERIFY(program->focuses("Master Password"));
    program->type("second password\n");
    // The notice has to go once the new password is accepted, before a sync is asked for.
    QVERIFY(program->hides("Your account has another master password than this device.*"));
    STEP(sync(*program));
    STEP(finish(*program));
}

void TestSyncWalk::followsWithoutAKeyStore()
{
    {
        const auto program = m_bare->start();
        QVERIFY(program);
        // The device is still locked with the first password, so the new one can't open it yet.
        // The program asks for the previous one, and only after that for the new one.
        STEP(unlock(*program, "second password"));
        QVERIFY(program->shows("Changed on another device? Enter the previous password here.*"));
        STEP(unlock(*program, "first password"));
        QVERIFY(program->shows("Your account has another master password than this device.*"));
        QVERIFY(program->click("Enter Sync Password"));
        QVERIFY(program->shows("Enter the New Master Password"));
        QVERIFY(program->focuses("Master Password"));
        program->type("second password\n");
        STEP(sync(*program));
        STEP(finish(*program));
    }
    const auto program = m_bare->start();
    QVERIFY(program);
    // After the change has been taken over, the second password alone is enough.
    STEP(unlock(*program, "second password"));
    STEP(sync(*program));
    QVERIFY(program->shows("Shop"));
    STEP(finish(*program));
}

void TestSyncWalk::resetsAForgottenPassword()
{
    {
        const auto program = m_first->start();
        QVERIFY(program);
        QVERIFY(program->click("Cloud Synchronization"));
        QVERIFY(program->scrollDown("Sync Preferences", 30));
        QVERIFY(program->click("Manage encryption"));
        QVERIFY(program->click("Reset sync key"));
        QVERIFY(program->click("Start reset"));
        QVERIFY(program->click("Reset & Sign Out Others"));
        QVERIFY(program->shows("To prove that it is you,*"));
        // The reset asks for a fresh code although the user is signed in; last() picks the newest
        // one.
        program->type(backend.codes(email).last());
        QVERIFY(program->focuses("New Master Password"));
        program->type("third password\tthird password\n");
        QVERIFY(program->shows("Save Your New Recovery Code"));
        // Overwrites m_code with the new code, while the old one stays among the secrets to search
        // for.
        STEP(saveCode(*program));
        QVERIFY(program->shows("Sync key reset and data re-synced successfully."));
        STEP(finish(*program));
    }
    // With its tokens expired, the second computer has to sign in again before it can learn of the
    // reset.
    backend.expireTokens(); // an hour later
    const auto program = m_second->start();
    QVERIFY(program);
    // What was saved on the computer can be seen without a valid session.
    QVERIFY(program->shows("Notes"));
    QVERIFY(program->click("Please sign in again"));
    STEP(typeAddressAndCode(*program));
    QVERIFY(program->shows("Enter the New Master Password"));
    QVERIFY(program->focuses("Master Password"));
    program->type("third password\n");
    STEP(sync(*program));
    STEP(finish(*program));
}

void TestSyncWalk::joinsWithTheRecoveryCode()
{
    // Declared before the program, so it's destroyed after it and the bus outlives its last user.
    Computer third;
    const auto program = third.start();
    QVERIFY(program);
    STEP(signIn(*program));
    QVERIFY(program->click("Forgot password? Use recovery code"));
    QVERIFY(program->focuses("Recovery Code"));
    program->type(m_code + '\n');
    QVERIFY(program->shows("Your recovery code has opened your data.*"));
    program->press({"Escape"});
    STEP(sync(*program));
    QVERIFY(program->shows("Shop"));
    QVERIFY(program->shows("Notes"));
    STEP(finish(*program));
}

void TestSyncWalk::leavesWhatOnlyOneComputerHas()
{
    const auto program = m_second->start();
    QVERIFY(program);
    QVERIFY(program->click("Cloud Synchronization"));
    // No click on "Sync Now" here: the page reports a finished sync by itself, and only then is
    // sync turned off.
    QVERIFY(program->shows("Completed successfully"));
    QVERIFY(program->click("Disable Sync"));
    QVERIFY(program->click("Delete data on this device"));
    QVERIFY(program->click("Disable"));
    QVERIFY(program->shows("Cloud sync disabled and local data on this device has been deleted."));
    QVERIFY(program->click("Databases"));
    QVERIFY(program->hides("Shop"));
    STEP(finish(*program));
    // Deleting was for this device only: "Shop" and "Notes" are still on the server. The line end
    // is part of the query's output.
    QCOMPARE(backend.query("SELECT count(*) FROM connections"), "2\n");
}

void TestSyncWalk::tellsNobodyASecret()
{
    for (const QJsonValue &request : backend.requests()) {
        // Adds what the program sent to the data interface to the logs gathered by finish() and
        // joinsWithoutAKeyStore(). Bodies sent to other paths aren't searched.
        if (request["path"].toString().startsWith("/rest"))
            m_logs += request["body"].toString();
    }
    // An empty text contains no secret either, so these two marks first show that there is
    // something to search.
    QVERIFY(m_logs.contains("sent as") && m_logs.contains("encrypted_details"));
    for (const QString &secret : std::as_const(m_secrets))
        QVERIFY2(!m_logs.contains(secret), qPrintable(secret));
}

QTEST_MAIN(TestSyncWalk)
#include "tst_sync_walk.moc"
