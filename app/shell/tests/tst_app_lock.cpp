#include "platform/system_session.h"
#include "platform/window_manager.h"
#include "shell/lock/security_provider.h"
#include "store/store_holders.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/memory_secret_store.h"
#include "testing/fixtures/standins.h"

#include <QSignalSpy>
#include <QTemporaryDir>
#include <QTest>

static const QString pinKey = "security_app_lock_pin";
static const QString enabledKey = "security_app_lock_enabled";

// Keeps the function that the provider hands over. Calling locked() plays a system that locks its
// screen, and an empty one shows that nobody is watching.
struct StandInSession : SystemSession
{
    void watchLocks(std::function<void()> function) override { locked = std::move(function); }
    std::function<void()> locked;
};

// Answers at once, within the call. Prepared answers are used up from the front, and when none is
// left a default Answer goes out, which does not open the lock. The reasons count how often the
// user was asked.
struct StandInAuthenticator : LocalAuthenticator
{
    void isDeviceSupported(Answered answered) override { answered({.passed = true}); }
    void canCheckBiometrics(Answered answered) override { answered({.passed = true}); }
    void authenticate(const QString &reason, Answered answered) override
    {
        reasons.append(reason);
        answered(answers.isEmpty() ? Answer{} : answers.takeFirst());
    }
    void stopAuthentication() override { ++stops; }

    QStringList reasons;
    QList<Answer> answers;
    int stops = 0;
};

// The lock of a program whose preferences may say from the start that it is on.
struct Lock
{
    // The values have to be in place before the provider exists, as it may read them when it is
    // built and started. That is why it sits in an optional and is filled last.
    explicit Lock(const QHash<QString, QVariant> &values = {},
                  const QHash<QString, QString> &entries = {})
    {
        preferences.values.insert(values);
        secrets.entries = entries;
        provider.emplace(store, SecurityProvider::Services{nullptr, &session, &authenticator});
        provider->start();
    }

    QTemporaryDir folder;
    StandInPreferences preferences;
    MemorySecretStore secrets;
    StandInSession session;
    StandInAuthenticator authenticator;
    // Uses the folder, the key store and the preferences, so it is declared after them and
    // destroyed before them.
    StoreHolders store{folder.path(), &secrets, preferences};
    std::optional<SecurityProvider> provider;
};

class TestAppLock : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void showsWhatIsTrueWhenAStepFails()
    {
        Lock lock;
        QVERIFY(!lock.session.locked);
        // The key store takes no PIN, and no vault could keep it.
        lock.secrets.isLocked = true;
        QCOMPARE(awaited(lock.provider->enableAppLock("4711")).key, "app_lock_needs_password");
        lock.secrets.isLocked = false;
        // Now the key store would take the PIN, but the setting cannot be written. The lock must
        // not count as enabled then.
        lock.preferences.error = "The disk is full";
        QCOMPARE(awaited(lock.provider->enableAppLock("4711")).reason, "The disk is full");
        QVERIFY(!lock.provider->appLockEnabled());
        QVERIFY(!lock.preferences.isOn(enabledKey));

        lock.preferences.error.clear();
        QCOMPARE(awaited(lock.provider->enableAppLock("4711")).key, "");
        QVERIFY(lock.provider->appLockEnabled() && !lock.provider->isCovering());
        lock.session.locked();
        QVERIFY(lock.provider->isCovering());
        // The space at the end counts: the input is not trimmed before it is compared.
        QCOMPARE(awaited(lock.provider->verifyPin("4711 ")), PinAnswer::Wrong);
        QCOMPARE(awaited(lock.provider->verifyPin("4711")), PinAnswer::Right);

        lock.preferences.error = "The disk is full";
        // The setting could not be changed, so the lock stays on. Its PIN must still be there, or
        // the lock would have nothing to compare with.
        QCOMPARE(awaited(lock.provider->disableAppLock()).key, "app_lock_not_stored");
        QVERIFY(lock.provider->appLockEnabled());
        QCOMPARE(lock.secrets.entries.value(pinKey), "4711");
        lock.preferences.error.clear();
        lock.secrets.isLocked = true; // the PIN stays behind, and harms nobody
        QCOMPARE(awaited(lock.provider->disableAppLock()).key, "");
        QVERIFY(!lock.provider->appLockEnabled());
        // Turning the lock off also ends the watch on the system session.
        QVERIFY(!lock.session.locked);
    }

    void staysClosedWhileTheKeyStoreFails()
    {
        Lock lock({{enabledKey, true}}, {{pinKey, "4711"}});
        // Fails only after the start, so the lock is known to be on while its PIN cannot be read.
        // The answer is Unknown rather than Wrong, and the cover stays.
        lock.secrets.isLocked = true;
        QVERIFY(lock.provider->isCovering());
        QCOMPARE(awaited(lock.provider->verifyPin("4711")), PinAnswer::Unknown);
        QVERIFY(lock.provider->isCovering());
        lock.secrets.isLocked = false;
        QCOMPARE(awaited(lock.provider->verifyPin("4711")), PinAnswer::Right);
        QVERIFY(lock.provider->appLockEnabled());

        // A PIN that is gone from the key store shuts nobody out.
        lock.provider->lockIfEnabled();
        lock.secrets.entries.clear();
        // With no entry left there is nothing to compare, so even a PIN that was never set opens.
        // The lock turns itself off with it.
        QCOMPARE(awaited(lock.provider->verifyPin("0000")), PinAnswer::Right);
        QVERIFY(!lock.provider->isCovering() && !lock.provider->appLockEnabled());
    }

    // The file knows which entry is its PIN's, and the user has to learn why it does not open.
    void coversNoBrokenFile()
    {
        Lock lock({{enabledKey, true}}, {{pinKey, "4711"}});
        QFile file(lock.store.store.filePath());
        // Bytes that are no database make the refresh fail, and the cover has to go so that the
        // error can be seen. Once the file is removed and the vault tried again, the same PIN is
        // asked for as before.
        QVERIFY(file.open(QIODevice::WriteOnly) && file.write(QByteArray(4096, 'x')) == 4096);
        file.close();
        QVERIFY(lock.provider->isCovering());
        awaited(lock.store.vault.refresh());
        QVERIFY(!lock.provider->isCovering());
        QVERIFY(file.remove());
        awaited(lock.store.vault.retry());
        QVERIFY(lock.provider->isCovering());
        QCOMPARE(awaited(lock.provider->verifyPin("4712")), PinAnswer::Wrong);
    }

    void keepsThePinInTheVaultWithoutAKeyStore()
    {
        Lock lock;
        lock.secrets.isMissing = true;
        // A missing key store, unlike a locked one, leaves the vault as the place for the PIN, so
        // the vault must be set up before the lock is enabled.
        lock.store.vault.completeSetup(awaited(lock.store.vaultService.setUpVault("a password")));
        QCOMPARE(awaited(lock.provider->enableAppLock("4711")).key, "");
        const QString sealed = lock.preferences.value(pinKey).toString();
        // The PIN lies in the preferences under the same key, but sealed and not readable as text.
        QVERIFY(!sealed.isEmpty() && !sealed.contains("4711"));
        lock.provider->lockIfEnabled();
        QCOMPARE(awaited(lock.provider->verifyPin("4712")), PinAnswer::Wrong);
        QCOMPARE(awaited(lock.provider->verifyPin("4711")), PinAnswer::Right);

        // A vault that took its place cannot open it.
        lock.provider->lockIfEnabled();
        // With other key material the sealed PIN can no longer be opened. That counts like a PIN
        // that is gone: "0000" is accepted and the lock goes off.
        lock.store.encryption.setKeyMaterial(generateDeviceKeyMaterial());
        QCOMPARE(awaited(lock.provider->verifyPin("0000")), PinAnswer::Right);
        QVERIFY(!lock.provider->appLockEnabled());
    }

    void takesFourDigitsOnly_data()
    {
        QTest::addColumn<QString>("pin");
        QTest::addColumn<QString>("confirmation");
        QTest::addColumn<QString>("error");
        const auto row = [](const char *pin, const char *confirmation, const char *error) {
            QTest::newRow(pin) << QString::fromUtf8(pin) << QString::fromUtf8(confirmation)
                               << QString::fromUtf8(error);
        };
        // Apart from the first, these rows aim at loose checks: "+123" and "12 3" have four
        // characters, "1234\n" ends in a line break that some patterns overlook, and the Arabic
        // digits are digits to Unicode. The confirmation is the same each time, so only the format
        // can be at fault.
        row("123", "123", "pin_format_error");
        row("+123", "+123", "pin_format_error");
        row("12 3", "12 3", "pin_format_error");
        row("1234\n", "1234\n", "pin_format_error");
        row("١٢٣٤", "١٢٣٤", "pin_format_error");
        row("0000", "0001", "pin_match_error");
        row("0000", "0000", "");
    }
    void takesFourDigitsOnly()
    {
        QFETCH(QString, pin);
        QFETCH(QString, confirmation);
        Lock lock;
        // savePin() reports through this signal, whose first argument is the error's key, empty on
        // success. The spy must exist before the call.
        QSignalSpy settled(&*lock.provider, &SecurityProvider::settled);
        lock.provider->savePin(pin, confirmation);
        QTRY_COMPARE(settled.size(), 1);
        QTEST(settled.first().first().toString(), "error");
    }

    void offersBiometricsOnceForEachLock()
    {
        Lock lock({{enabledKey, true}, {"security_biometrics_enabled", true}}, {{pinKey, "4711"}});
        StandInAuthenticator &authenticator = lock.authenticator;
        QVERIFY(lock.provider->biometricsAvailable());
        lock.provider->offerBiometrics();
        lock.provider->offerBiometrics();
        // Two offers, one question: the second offer for the same lock is ignored. The failed
        // check leaves the window covered.
        QCOMPARE(authenticator.reasons, QStringList{"Scan biometrics to unlock KORVEL"});
        QVERIFY(lock.provider->isCovering());

        // Another check was still open: it is stopped, and the second try counts.
        authenticator.answers = {{.errorCode = LocalAuthenticator::inProgress, .errorText = "busy"},
                                 {.passed = true}};
        lock.provider->tryBiometrics();
        QTRY_VERIFY(!lock.provider->isCovering());
        QCOMPARE(authenticator.stops, 1);
        lock.provider->lockIfEnabled();
        lock.provider->offerBiometrics();
        // One question came from the first offer, two from tryBiometrics() with its repeat, and
        // one from the offer after the new lock, which makes four.
        QCOMPARE(authenticator.reasons.size(), 4);
    }
};

QTEST_GUILESS_MAIN(TestAppLock)
#include "tst_app_lock.moc"
