/*
 * Follows one user's data through a row of program starts: a vault with master password and
 * recovery code is made, opened, given a new password, covered by a PIN and at last carried to
 * another computer. Qt Test runs the slots in the order they are declared, and each relies on what
 * the earlier ones left on disk, on the password and PIN set last, and on m_code. The key store is
 * ended before the first test and started again for the last, where a key of that computer's own
 * must survive.
 */
#include "connection_steps.h"
#include "platform/desktop/keychain_secret_store.h"
#include "store/file/local_store.h"
#include "store/vault/device_key.h"
#include "store/vault/secure_store.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/keyring.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QRegularExpression>
#include <QTemporaryDir>
#include <QTest>

// Somebody new on a machine without any key store, with nothing but the keyboard: how the program
// comes to keep what is saved, and how it opens again.
class TestWithoutKeyStore : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // What is left is a bus that can start no other one.
    void initTestCase() { m_keyring.end(); }

    void setsUpAVaultAndSavesAConnection()
    {
        ProgramProcess program(KORVEL_PROGRAM);
        // Of the starts here this one alone is given New; the next ones open what it leaves on
        // disk.
        QVERIFY(program.start(ProgramProcess::New));
        QVERIFY(program.focuses("Continue"));
        program.press({"Return"});
        QVERIFY(program.focuses("Get Started"));
        program.press({"Return"});

        QVERIFY(program.shows("Create Security Vault"));
        QVERIFY(program.focuses("Master Password"));
        program.type("correct horse");
        program.press({"Tab"});
        QVERIFY(program.focuses("Confirm Master Password"));
        program.type("correct horse");
        program.press({"Return"});

        QVERIFY(program.shows("Save Your Recovery Code"));
        QVERIFY(program.focuses("Copy Code"));
        program.press({"Return"});
        QVERIFY(program.shows("Recovery code copied to clipboard."));
        // Taken while the program still runs, since under X11 a copied text stays with the program
        // that owns it.
        m_code = clipboard();
        QVERIFY2(QRegularExpression("^([A-Z2-9]{4}-){3}[A-Z2-9]{4}$").match(m_code).hasMatch(),
                 qPrintable(m_code));
        QVERIFY(program.tabTo("I have saved my recovery code*"));
        program.press({"space"});
        QVERIFY(program.tabTo("Finish & Open KORVEL"));
        program.press({"Return"});

        QVERIFY(skipTour(program));
        QVERIFY(openNewDatabaseFile(program, "Notes"));
        QVERIFY(skipTour(program));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    void asksForThePasswordAtEachStart()
    {
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.focuses("Master Password"));
        program.type("wrong");
        // The field takes the password, but what the program tells of its screen must not repeat
        // it.
        QVERIFY(!program.sayings().contains("wrong"));
        program.press({"Return"});
        QVERIFY(program.shows("Could not decrypt your vault.*"));
        program.press({"ctrl+a"});
        program.type("correct horse");
        program.press({"Return"});
        QVERIFY(program.shows("Notes"));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    void opensWithTheCodeAndTakesANewPassword()
    {
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.focuses("Master Password"));
        QVERIFY(program.tabTo("Forgot password? Use recovery code"));
        program.press({"Return"});
        QVERIFY(program.focuses("Recovery Code"));
        // The dashes and capitals are only for reading: 16 characters in small letters must open
        // the vault as well.
        program.type(m_code.toLower().remove('-'));
        program.press({"Return"});
        QVERIFY(program.shows("Your recovery code has opened your data.*"));
        program.press({"Escape"}); // the old password has come back to mind
        QVERIFY(program.shows("Notes"));

        // Escape has left the old password in force, which is why it is still the current one in
        // the form below.
        QVERIFY(openSettings(program));
        QVERIFY(program.tabTo("Change password"));
        program.press({"Return"});
        QVERIFY(program.shows("Change master password"));
        QVERIFY(program.focuses("Change password")); // what it does stands above
        program.press({"Return"});
        QVERIFY(program.focuses("Current master password"));
        program.type("correct horse");
        program.press({"Tab"});
        program.type("battery staple");
        program.press({"Tab"});
        program.type("battery staple");
        program.press({"Return"});
        QVERIFY(program.shows("Save Your Updated Recovery Code"));
        QVERIFY(program.focuses("Copy Code"));
        program.press({"Return"});
        QVERIFY(program.shows("Recovery code copied to clipboard."));
        // A changed password brings another code. m_code keeps the first one, as no later step
        // needs a code.
        QVERIFY(clipboard() != m_code);
        QVERIFY(program.tabTo("I have saved my recovery code*"));
        program.press({"space"});
        QVERIFY(program.tabTo("Finish & Open KORVEL"));
        program.press({"Return"});
        QVERIFY(program.shows("Master password changed."));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    void opensOnlyWithTheNewPasswordAndCoversItselfWithAPin()
    {
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.focuses("Master Password"));
        program.type("correct horse");
        program.press({"Return"});
        QVERIFY(program.shows("Could not decrypt your vault.*"));
        program.press({"ctrl+a"});
        program.type("battery staple");
        program.press({"Return"});
        QVERIFY(program.shows("Notes"));

        QVERIFY(openSettings(program));
        QVERIFY(program.tabTo("Enable PIN Lock"));
        program.press({"space"});
        QVERIFY(program.focuses("New PIN"));
        program.type("4711");
        program.press({"Tab"});
        program.type("4711");
        program.press({"Return"});
        QVERIFY(program.shows("App Lock (PIN) enabled successfully."));

        // Minimising is enough to bring up the cover, which must also take the settings beneath
        // out of what can be read.
        minimiseAndRestore();
        QVERIFY(program.shows("Enter Security PIN"));
        QVERIFY(program.hides("Enable PIN Lock"));
        // No Return follows: the fourth digit sends the PIN. After a wrong one the entry is empty
        // again, so the right one can be typed straight away.
        program.type("1234");
        QVERIFY(program.shows("Incorrect PIN, try again"));
        program.type("4711");
        QVERIFY(program.shows("Enable PIN Lock"));
        QVERIFY(program.hides("Enter Security PIN"));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    void hidesAllWhileTheSessionIsLocked()
    {
        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        QVERIFY(program.focuses("Master Password"));
        program.type("battery staple");
        program.press({"Return"});
        QVERIFY(openNotes(program));
        QVERIFY(program.focuses("SQL EDITOR"));
        program.type("SELECT 41");
        QVERIFY(program.holds("SQL EDITOR", "SELECT 41"));
        // Shows that the text can be read while unlocked; without this its absence below would
        // prove nothing.
        QVERIFY(program.sayings().contains("SELECT 41"));

        // Sends the signal of a screen saver that has come on, without a real one. A result of 0
        // means that dbus-send ran and succeeded.
        QCOMPARE(QProcess::execute("dbus-send",
                                   {"--session", "--type=signal", "/org/freedesktop/ScreenSaver",
                                    "org.freedesktop.ScreenSaver.ActiveChanged", "boolean:true"}),
                 0);
        QVERIFY(program.shows("Enter Security PIN"));
        // Among these are keys that would type, run or paste in the editor, which had the focus a
        // moment ago; none may get past the cover.
        program.press({"x", "ctrl+Return", "ctrl+t", "ctrl+w", "Escape", "Tab", "F5", "ctrl+v"});
        // Once the words of the lock screen itself are taken out, whatever is left comes from the
        // page beneath.
        QStringList sayings = program.sayings();
        for (const char *own : {"KORVEL", "Enter Security PIN", "Please verify your identity", "0",
                                "1", "2", "3", "4", "5", "6", "7", "8", "9", "Delete last digit"})
            sayings.removeAll(own);
        QVERIFY2(sayings.isEmpty(), qPrintable(sayings.join(" / ")));

        program.type("4711");
        QVERIFY(program.hides("Enter Security PIN"));
        QVERIFY(program.focuses("SQL EDITOR"));
        // The 2 has to land right behind 41. So neither the x nor the paste got through, and the
        // cursor is where it was.
        program.type("2");
        QVERIFY(program.holds("SQL EDITOR", "SELECT 412"));
        QVERIFY(program.sayings().contains("SELECT 412"));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
    }

    // The saved data on a second computer, which keeps a key for data of its own.
    void opensBesideTheKeyOfAnotherComputer()
    {
        // Read before the loop below points XDG_DATA_HOME to the other computer's folder.
        const QString saved = qEnvironmentVariable("XDG_DATA_HOME") + "/korvel/connections.db";
        const QTemporaryDir other;
        // Set in this process, for the programs started from here on to inherit.
        for (const char *kind :
             {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME", "XDG_STATE_HOME"})
            qputenv(kind, other.filePath(kind).toLocal8Bit());
        m_keyring.start({"--unlock"});
        {
            // The first start makes the other computer's own data and key. The program is closed
            // and gone with this block, before its database is replaced.
            ProgramProcess program(KORVEL_PROGRAM);
            QVERIFY(program.start());
            QVERIFY(program.tabTo("Add Connection"));
            QVERIFY2(program.closeWindow(), qPrintable(program.log()));
        }
        const QString theirFolder
            = LocalStore(other.filePath("XDG_DATA_HOME/korvel")).keyStoreName();
        // Kept for the comparison at the end: opening the copied vault must leave this key as it
        // was.
        const DeviceKeyAnswer theirs = keptKey(theirFolder);
        QCOMPARE(theirs.outcome, SecretAnswer::Found);
        const QString copy = other.filePath("XDG_DATA_HOME/korvel/connections.db");
        // QFile::copy does not overwrite, so the file made by the first start has to go before.
        QVERIFY(QFile::remove(copy) && QFile::copy(saved, copy));

        ProgramProcess program(KORVEL_PROGRAM);
        QVERIFY(program.start());
        // A key store is at hand now, but its key belongs to other data, so the copy still asks
        // for its password.
        QVERIFY(program.focuses("Master Password"));
        program.type("battery staple");
        program.press({"Return"});
        QVERIFY(openNotes(program));
        QVERIFY2(program.closeWindow(), qPrintable(program.log()));
        QCOMPARE(keptKey(theirFolder).key, theirs.key);
    }

    void cleanupTestCase() { m_keyring.end(); }

private:
    // Asks the key store past the program, under the folder name it is given. It waits for the
    // answer before returning, as the two local objects must live until the reading is done.
    static DeviceKeyAnswer keptKey(const QString &folder)
    {
        KeychainSecretStore keychain;
        SecureStore secrets(&keychain, [folder] { return folder; });
        return awaited(readDeviceKeyFromSecureStorage(secrets));
    }

    // Down the side menu, where the focus is when the home shows.
    static bool openSettings(ProgramProcess &program)
    {
        // The focus is checked after each Down, so a menu in another order fails at that entry
        // instead of opening a wrong page.
        if (!program.focuses("Databases"))
            return false;
        for (const char *next : {"SSH Terminals", "Storage", "Keys", "Known Hosts",
                                 "Cloud Synchronization", "Settings"}) {
            program.press({"Down"});
            if (!program.focuses(next))
                return false;
        }
        program.press({"Return"});
        return program.shows("Dark Mode");
    }

    static bool openNotes(ProgramProcess &program)
    {
        if (!program.shows("Notes") || !program.tabTo("Notes"))
            return false;
        program.press({"Return"});
        return program.shows("CONNECTED");
    }

    // Its owner is another program, which takes its time.
    static QString clipboard()
    {
        const QClipboard &clipboard = *QGuiApplication::clipboard();
        // The wait lets events run, which the exchange with the other program needs. If no text
        // comes in time, the result is an empty string.
        const bool isFilled = QTest::qWaitFor([&] { return !clipboard.text().isEmpty(); });
        return isFilled ? clipboard.text() : QString();
    }

    static void minimiseAndRestore()
    {
        // The window's number is taken first, since a minimised window is no longer the active one
        // and could not be found that way. It is then mapped and activated again by that number,
        // so that typing reaches it.
        QProcess::execute("sh",
                          {"-c",
                           "w=$(xdotool getactivewindow) && xdotool windowminimize $w"
                           " && sleep 1 && xdotool windowmap $w windowactivate $w"});
    }

    Keyring m_keyring;
    QString m_code;
};

// clipboard() needs a GUI application object in this process, so a main without one would not do.
QTEST_MAIN(TestWithoutKeyStore)
#include "tst_without_key_store.moc"
