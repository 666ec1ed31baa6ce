/*
 * Runs SecureStore over the platform's keychain and checks that found, absent, locked and no key
 * store stay distinct answers. The tests share one store and depend on their order: the second
 * leaves the keyring locked, and the last one ends its process.
 */
#include "platform/desktop/keychain_secret_store.h"
#include "store/vault/secure_store.h"
#include "testing/fixtures/keyring.h"

// Runs with a real, unlocked keyring; see testing/with-keyring.
class TestKeychain : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void keepsEntries()
    {
        m_secrets.leaveUserAlone(); // an open keyring asks nothing
        // Neither write is awaited. The read must still see "second", so calls have to take effect
        // in the order they were made.
        const auto written = m_secrets.write("a", "first ü");
        const auto replaced = m_secrets.write("a", "second");
        QCOMPARE(outcome(m_secrets.read("a")), SecretAnswer::Found);
        QCOMPARE(QCoro::waitFor(m_secrets.read("a")).text, "second");
        QCOMPARE(outcome(m_secrets.read("b")), SecretAnswer::Absent);
        QCOMPARE(outcome(m_secrets.remove("b")), SecretAnswer::Absent);
        // A successful removal gives the same answer as removing something that was not there.
        QCOMPARE(outcome(m_secrets.remove("a")), SecretAnswer::Absent);
        QCOMPARE(outcome(m_secrets.read("a")), SecretAnswer::Absent);
    }

    void tellsLockedFromAbsent()
    {
        QCOMPARE(outcome(m_secrets.write("a", "text")), SecretAnswer::Found);
        Keyring::lock();
        QCOMPARE(outcome(m_secrets.read("a")), SecretAnswer::Locked);
        QCOMPARE(outcome(m_secrets.remove("a")), SecretAnswer::Locked);
    }

    void failsWithoutAKeyring()
    {
        // The variable holds a process id. The signal may take effect later, hence the repeated
        // read below.
        QCOMPARE(QProcess::execute("kill", {qEnvironmentVariable("KORVEL_KEYRING")}), 0);
        // The bus could not start another one either.
        QTRY_COMPARE(outcome(m_secrets.read("a")), SecretAnswer::NoKeyStore);
        QCOMPARE(outcome(m_secrets.write("a", "text")), SecretAnswer::NoKeyStore);
    }

private:
    static SecretAnswer::Outcome outcome(QCoro::Task<SecretAnswer> call)
    {
        return QCoro::waitFor(std::move(call)).outcome;
    }

    // Declared first because m_secrets is given its address.
    KeychainSecretStore m_keychain;
    SecureStore m_secrets{&m_keychain};
};

QTEST_GUILESS_MAIN(TestKeychain)
#include "tst_keychain.moc"
