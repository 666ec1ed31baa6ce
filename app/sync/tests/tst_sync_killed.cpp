/*
 * Starts a probe process on a prepared device folder, lets it be killed one step later on each
 * round, and checks that the next start can finish the work. The folder and the backend account
 * carry the state from prepare() through the probe to goOn(), each of which opens the device anew.
 * Each round has its own folder and account, so nothing left by an earlier kill affects the next.
 * A flow is done once the probe exits with 0.
 */
#include "kept_device.h"
#include "testing/fixtures/sync_device.h"

#include <QProcess>

#include <csignal>

using namespace Qt::StringLiterals;

static const QString firstPassword = u"first password"_s;
static const QString secondPassword = u"second password"_s;

// The program is killed while it gives the device another master password.
class TestSyncKilled : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void losesNothing_data()
    {
        QTest::addColumn<int>("entries");
        QTest::newRow("change") << 3;
        QTest::newRow("reset") << 3;
        // The three connections of the device plus the one that the other device has uploaded.
        QTest::newRow("join") << 4;
    }
    void losesNothing()
    {
        QFETCH(int, entries);
        const QString flow = QString::fromLatin1(QTest::currentDataTag());
        // One step further each time, until the process comes to its end.
        for (int step = 0, exitCode = -1; exitCode != 0; ++step) {
            const QString email = u"%1%2@example.com"_s.arg(flow).arg(step);
            TestBackend::instance().addAccount(email, testAccountPassword());
            QTemporaryDir folder;
            prepare(folder.path(), email, flow == u"join");

            QProcess program;
            program.setProcessChannelMode(QProcess::ForwardedErrorChannel);
            program.start(KORVEL_SYNC_PROBE,
                          {folder.path(), testBackendSettings().address.toString(),
                           testBackendSettings().key, QString::number(step), flow});
            QVERIFY(program.waitForFinished());
            exitCode = program.exitCode();
            // After a crash exit the code is the signal number, so SIGKILL passes and a
            // segmentation fault fails. An ordinary exit has to return 0, which also ends the
            // loop.
            QCOMPARE(exitCode, program.exitStatus() == QProcess::CrashExit ? SIGKILL : 0);

            goOn(folder.path(), email, entries);
            // A failed check in a helper returns from that helper alone, so the failure has to be
            // looked up here to stop the loop.
            if (QTest::currentTestFailed()) {
                qWarning("Killed before step %d", step);
                return;
            }
        }
    }

private:
    static void prepare(const QString &folder, const QString &email, bool joins)
    {
        if (joins) {
            DeviceData data;
            SyncDevice other(data);
            other.signIn(email);
            other.saveConnection(u"There"_s, u"0"_s);
            other.store.vault.completeSetup(quickVault(other.store, secondPassword, u"BBBB"_s));
            awaited(other.sync.syncNow());
        }
        KeptDevice device(folder, testBackendSettings());
        for (const QString &name : {u"1"_s, u"2"_s, u"3"_s})
            device.store.connections.addConnection({{"name", name}, {"type", "sqlite"}});
        awaited(device.account.takeOver(newSession(device.account, email)));
        awaited(device.account.checkDeviceSessionValid());
        // The account already has a vault from the other device, while this one is left without,
        // so that the probe starts from there.
        if (joins)
            return;
        device.store.vault.completeSetup(quickVault(device.store, firstPassword, u"AAAA"_s));
        QCOMPARE(awaited(device.sync.syncNow()), true);
        // The code may be stored only after the pass has ended, so this waits before the device is
        // destroyed.
        QTRY_VERIFY(device.secrets.entries.contains(u"vault_sealed_recovery_code"_s));
    }

    // The next start, and what the user then does.
    static void goOn(const QString &folder, const QString &email, int entries)
    {
        KeptDevice device(folder, testBackendSettings());
        QCOMPARE(device.store.vault.state().status, VaultStatus::Unlocked);
        // With "join" the fourth connection may have arrived before the kill.
        QVERIFY(device.store.connections.list().size() >= 3);
        QTRY_VERIFY(device.account.isSignedIn());
        SecurityVaultService &vault = device.store.vaultService;
        const bool hasVault = vault.isVaultEstablished();
        // Either password is acceptable after a kill, but password and recovery code must belong
        // together: second with BBBB, or first with AAAA.
        const bool isChanged = hasVault && awaited(vault.isMasterPassword(secondPassword));
        const QString password = isChanged ? secondPassword : firstPassword;
        const QString code = isChanged ? u"BBBB"_s : u"AAAA"_s;
        if (hasVault) {
            QVERIFY(awaited(vault.isMasterPassword(password)));
            QCOMPARE(vault.recoverMasterPasswordLocally(code), password);
            device.sync.setPassword(password);
        } else {
            const OpenedCopy copy = awaited(device.store.cloud.vault->opens(secondPassword));
            QCOMPARE(copy.answer, CloudData::Yes);
            device.store.vault.completeSetup(
                quickVault(device.store, secondPassword, u"BBBB"_s, copy));
        }
        // The phase is checked after the second pass only, so the first may still end differently.
        awaited(device.sync.syncNow());
        awaited(device.sync.syncNow());
        QCOMPARE(device.sync.status().phase, SyncStatus::Success);
        QCOMPARE(device.store.connections.list().size(), entries);
        const QString account = hasVault ? password : secondPassword;
        QCOMPARE(
            awaited(device.store.cloud.vault->recoverMasterPassword(hasVault ? code : u"BBBB"_s)),
            account);

        // A new device opens all that the account has.
        DeviceData data;
        data.password = account;
        SyncDevice other(data);
        other.signIn(email);
        awaited(other.sync.syncNow());
        QCOMPARE(other.sync.status().problems, QVariantList());
        QCOMPARE(other.connections().size(), entries);
    }
};

QTEST_MAIN(TestSyncKilled)
#include "tst_sync_killed.moc"
