#include "shell/app_context.h"
#include "testing/fixtures/standin_services.h"
#include "testing/fixtures/sync_device.h"
#include "testing/fixtures/view_window.h"
#include "ui/module_file.h"

static const QString email = "ann@example.com";
static const QString code = "ABCD-EFGH-JKLM-NPQR";

// A machine without a key store, and the program on it with its window.
struct BareProgram
{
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

    QHash<QString, QVariant> preferences() const
    {
        return static_cast<StandInPreferences *>(program.services.find<PreferencesStore>())->values;
    }
    // Each guess of a password is made to cost its time.
    bool shows(const QString &text) const
    {
        const bool isShown = QTest::qWaitFor([&] { return window.shown(text); }, 60'000);
        if (!isShown)
            qWarning("Missed: %s, with \"%s\" at the lower edge", qPrintable(text),
                     qPrintable(program.ui.snackBar.text()));
        return isShown;
    }
    void fill(const QString &field, const QString &text)
    {
        QVERIFY(shows(field));
        window.shown(field)->forceActiveFocus(Qt::TabFocusReason);
        QTest::keyClick(&window.view, Qt::Key_A, Qt::ControlModifier);
        window.type(text);
    }

    AppContext program;
    ViewWindow window;
};

// A user who has forgotten the master password comes to a further device with the recovery code.
class TestRecoveryWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void leadsFromTheCodeToANewPassword()
    {
        DeviceData data;
        SyncDevice first(data);
        TestBackend::instance().addAccount(email, testAccountPassword());
        first.signIn(email);
        first.store.vault.completeSetup(quickVault(first.store, "master password", code));
        first.saveConnection("Shop", "secret");
        QVERIFY(awaited(first.sync.syncNow()));

        QHash<QString, QVariant> kept;
        {
            BareProgram third({});
            awaited(third.program.account.takeOver(newSession(third.program.account, email)));
            QVERIFY(third.shows("Link This Device"));
            QVERIFY(third.window.press("Forgot password? Use recovery code"));
            third.fill("Recovery Code", code);
            third.window.key(Qt::Key_Return);

            QVERIFY(third.shows("Change master password"));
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
        again.fill("Master Password", "master password");
        again.window.key(Qt::Key_Return);
        QVERIFY(again.shows("Could not decrypt your vault. The master password may be wrong — try "
                            "again or use your recovery code."));
        again.fill("Master Password", "a new password");
        again.window.key(Qt::Key_Return);
        QVERIFY(again.shows("Shop"));
        QVERIFY(again.shows(email));
        QCOMPARE(again.program.store.vaultService.recoverMasterPasswordLocally(code),
                 "a new password");
    }

private:
    QTemporaryDir home;
    bool isSet = qputenv("XDG_DATA_HOME", home.path().toLocal8Bit());
};

QTEST_MAIN(TestRecoveryWalk)
#include "tst_recovery_walk.moc"
