/*
 * Follows a user through a forgotten, a changed and a first master password, on machines that have
 * no key store. BareProgram is one start of the program with its window, and SyncDevice plays
 * another device of the same account; they meet at the one TestBackend of the process. Each test
 * gets a new data directory, but the backend's accounts outlive a test, so the tests that sign in
 * use an address of their own.
 */
#include "shell/app_context.h"
#include "shell/closing_window.h"
#include "testing/fixtures/standin_services.h"
#include "testing/fixtures/sync_device.h"
#include "testing/fixtures/view_window.h"
#include "ui/module_file.h"

static const QString email = "ann@example.com";
static const QString code = "ABCD-EFGH-JKLM-NPQR";

// A machine without a key store, and the program on it with its window.
struct BareProgram
{
    // The order counts: the key store is missing before the gate looks for a key, the backend is
    // set before the account starts, and the engine has the program's objects before the root view
    // is loaded.
    explicit BareProgram(const QHash<QString, QVariant> &preferences)
        : program(standInServices(preferences))
        , window(program.ui)
    {
        static_cast<MemorySecretStore *>(program.services.find<SecretStore>())->isMissing = true;
        program.account.setBackend(testBackendSettings());
        program.giveTo(window.view.engine());
        program.startupGate.refreshVaultOnce();
        program.account.start();
        window.show(moduleFile(u"Shell", u"AppRoot"), {1280, 800});
    }

    // These values live in memory and would go with the program. The copy lets a later BareProgram
    // start with what this one has set.
    QHash<QString, QVariant> preferences() const
    {
        return static_cast<StandInPreferences *>(program.services.find<PreferencesStore>())->values;
    }
    // Each guess of a password is made to cost its time.
    bool shows(const QString &text) const
    {
        // Events are handled while it waits, up to a minute, and it returns as soon as the text is
        // there. If the text never comes, the snack bar's message is logged, as it often tells the
        // reason.
        const bool isShown = QTest::qWaitFor([&] { return window.shown(text); }, 60'000);
        if (!isShown)
            qWarning("Missed: %s, with \"%s\" at the lower edge", qPrintable(text),
                     qPrintable(program.ui.snackBar.text()));
        return isShown;
    }
    void fill(const QString &field, const QString &text)
    {
        // A failure here leaves just this helper. The test is marked as failed but goes on with
        // its next line.
        QVERIFY(shows(field));
        window.shown(field)->forceActiveFocus(Qt::TabFocusReason);
        // Selecting what the field holds makes the typed text replace it instead of adding to it.
        QTest::keyClick(&window.view, Qt::Key_A, Qt::ControlModifier);
        window.type(text);
    }

    AppContext program;
    ViewWindow window;
};

// What a user does who has forgotten the master password, or gives another one.
class TestRecoveryWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Each begins on a machine on which nothing is saved.
    void init()
    {
        // This deletes the directory of the test before and makes a new one. Programs started
        // within one test share it, so a second start finds what the first has saved.
        m_home.emplace();
        qputenv("XDG_DATA_HOME", m_home->path().toLocal8Bit());
    }

    void leadsFromTheCodeToANewPassword()
    {
        DeviceData data;
        SyncDevice first(data);
        TestBackend::instance().addAccount(email, testAccountPassword());
        first.signIn(email);
        // The vault is set up on the first device with a known password and code, and goes to the
        // account with the sync below.
        first.store.vault.completeSetup(quickVault(first.store, "master password", code));
        first.saveConnection("Shop", "secret");
        QVERIFY(awaited(first.sync.syncNow()));

        QHash<QString, QVariant> kept;
        {
            // The block ends this program before the next one starts on the same files. Without it
            // two programs would be open on them at once.
            BareProgram third({});
            awaited(third.program.account.takeOver(newSession(third.program.account, email)));
            QVERIFY(third.shows("Link This Device"));
            QVERIFY(third.window.press("Forgot password? Use recovery code"));
            third.fill("Recovery Code", code);
            third.window.key(Qt::Key_Return);

            QVERIFY(third.shows("Change master password"));
            // The code has proved who the user is, so the current password, which is forgotten,
            // must not be asked for.
            QVERIFY(!third.window.shown("Current master password"));
            third.fill("New master password", "a new password");
            third.fill("Confirm Master Password", "a new password");
            third.window.key(Qt::Key_Return);
            QVERIFY(third.shows("Master password updated and synced successfully."));
            QVERIFY(third.shows("Shop"));
            kept = third.preferences();
        }

        BareProgram again(kept);
        QVERIFY(again.shows("Unlock Security Vault"));
        // The old password has to fail after the restart, which shows that the new one was saved
        // on this machine and not just held in memory.
        again.fill("Master Password", "master password");
        again.window.key(Qt::Key_Return);
        QVERIFY(again.shows("Could not decrypt your vault. The master password may be wrong — try "
                            "again or use your recovery code."));
        again.fill("Master Password", "a new password");
        again.window.key(Qt::Key_Return);
        QVERIFY(again.shows("Shop"));
        QVERIFY(again.shows(email));
        // The code is still the same, yet it must give the new password: the part of the vault
        // that is meant for recovery has to be written anew with each change.
        QCOMPARE(again.program.store.vaultService.recoverMasterPasswordLocally(code),
                 "a new password");
    }

    // It was changed here while nobody was signed in, so that the account takes it over.
    void asksForNoPasswordThatItReplaces()
    {
        const QString owner = "eve@example.com";
        BareProgram here({});
        StoreHolders &store = here.program.store;
        // Without a key store nothing provides a device key, so a fresh one is set before the
        // vault is set up.
        store.encryption.setKeyMaterial(generateDeviceKeyMaterial());
        store.vault.completeSetup(quickVault(store, "master password", code));
        signInAnew(here.program.account, owner);
        QVERIFY(awaited(here.program.sync.syncNow()));
        awaited(here.program.account.signOut());
        VaultDraft changed = quickVault(store, "a new password", code);
        // The account still has the vault under the old password from the sync above. The draft
        // names that password, so the next sign-in can replace the account's vault without asking.
        changed.replacedPassword = "master password";
        store.vault.completeSetup(changed);

        TestBackend::instance().query(
            "UPDATE active_devices SET is_login = true"); // as a sign-in does
        awaited(here.program.account.takeOver(newSession(here.program.account, owner)));
        QTRY_COMPARE(awaited(store.cloud.vault->opens("a new password")).answer, CloudData::Yes);
        // The account's vault already opens with the new password at this point, and no page may
        // have come up to ask for the old one.
        QCOMPARE(here.program.ui.pages.depth(), 0);
    }

    // A password typed there would switch the sync on.
    void asksForNoPasswordWhereSyncIsDisabled()
    {
        const QString owner = "dan@example.com";
        BareProgram here({});
        StoreHolders &store = here.program.store;
        store.encryption.setKeyMaterial(generateDeviceKeyMaterial());
        store.vault.completeSetup(quickVault(store, "master password", code));
        signInAnew(here.program.account, owner);
        QVERIFY(awaited(here.program.sync.syncNow()));
        QCOMPARE(awaited(here.program.sync.switchOff(false)).error, "");
        // The session ends on the backend, and the check lets the program notice it. The sign-in
        // below then finds a machine on which sync was switched off before.
        TestBackend::instance().endSessions(owner);
        awaited(here.program.account.checkDeviceSessionValid());

        awaited(here.program.account.takeOver(newSession(here.program.account, owner)));
        // That a page does not come can't be waited for, so it gets some time to appear before the
        // depth is checked.
        QTest::qWait(100);
        QCOMPARE(here.program.ui.pages.depth(), 0);
    }

    void closesOnceANewPasswordIsSaved()
    {
        BareProgram here({});
        StoreHolders &store = here.program.store;
        store.encryption.setKeyMaterial(generateDeviceKeyMaterial());
        store.vault.completeSetup(quickVault(store, "master password", code));
        new ClosingWindow(here.window.view, here.program.ui.closingSteps);
        here.program.vaultActions.openPasswordChange();
        QVERIFY(here.window.press("Change password"));
        // The recovery code is typed where the current password belongs, and it has to be accepted
        // there.
        here.fill("Current master password", code);
        here.fill("New master password", "a new password");
        here.fill("Confirm Master Password", "a new password");
        here.window.key(Qt::Key_Return);
        // The window is closed while the new password is still being saved. It has to stay until
        // that is done and then close by itself, which may take up to a minute; the last check
        // shows that the save was not cut short.
        here.window.view.close();
        QVERIFY(here.window.view.isVisible());
        QTRY_VERIFY_WITH_TIMEOUT(!here.window.view.isVisible(), 60'000);
        QVERIFY(awaited(store.vaultService.isMasterPassword("a new password")));
    }

    void asksBeforeTheFirstPasswordIsLost()
    {
        // With this preference the start counts as a new user's, and as there is no key store it
        // leads to setting up a vault instead of the welcome.
        BareProgram here({{"local_vault_welcome_completed", false}});
        new ClosingWindow(here.window.view, here.program.ui.closingSteps);
        QVERIFY(here.shows("Create Security Vault"));
        here.fill("Master Password", "a new password");
        here.fill("Confirm Master Password", "a new password");
        here.window.key(Qt::Key_Return);
        QVERIFY(here.shows("Save Your Recovery Code"));
        // At this page the vault is not yet saved, so closing has to ask first. After "Discard"
        // the window goes and no vault may be left behind.
        here.window.view.close();
        here.window.choose("Cancel", "Discard");
        QTRY_VERIFY(!here.window.view.isVisible());
        QVERIFY(!here.program.store.vaultService.isVaultEstablished());
    }

    void finishesTheEmptyingOfTheAccount()
    {
        const QString owner = "ben@example.com";
        TestBackend::instance().addAccount(owner, testAccountPassword());
        DeviceData data;
        SyncDevice first(data);
        first.signIn(owner);
        QVERIFY(awaited(first.sync.syncNow()));
        // Requests for connections now fail, so startFresh() breaks off with a StoreError and
        // leaves the account partly emptied. The backend works again before the other machine
        // signs in.
        TestBackend::instance().fail("/rest/connections", TestBackend::Html, 0, 9);
        QVERIFY_THROWS_EXCEPTION(StoreError, awaited(first.store.vault.startFresh()));
        TestBackend::instance().stopFailing();

        BareProgram here({});
        StoreHolders &store = here.program.store;
        store.encryption.setKeyMaterial(generateDeviceKeyMaterial());
        // This machine has a vault of its own under another password. Once the rest of the account
        // is deleted, the account must take over this vault, and a sync must succeed.
        store.vault.completeSetup(quickVault(store, "another password", code));
        awaited(here.program.account.takeOver(newSession(here.program.account, owner)));
        QVERIFY(here.shows("Finish Emptying Your Account?"));
        here.window.choose("Cancel", "Delete the Rest");
        QTRY_COMPARE(awaited(store.cloud.vault->opens("another password")).answer, CloudData::Yes);
        QVERIFY(awaited(here.program.sync.syncNow()));
    }

private:
    // It is optional so that init() can put a new directory in place of the old one; the last one
    // goes with the test object.
    std::optional<QTemporaryDir> m_home;
};

QTEST_MAIN(TestRecoveryWalk)
#include "tst_recovery_walk.moc"
