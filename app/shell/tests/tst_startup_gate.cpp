/*
 * Checks which page the program starts with, depending on the vault, the saved profile and the key
 * store of a machine. A Machine describes the starting point, and Program builds preferences,
 * secrets and a database from it before it creates the security provider and the gate. The tests
 * then refresh the vault, since that is what moves the gate from page to page, and compare the
 * page, the secrets and the opened store.
 */
#include "shell/lock/security_provider.h"
#include "shell/startup_gate_state.h"
#include "store/store_holders.h"
#include "store/vault/passphrase_cipher.h"
#include "store/vault/recovery_code.h"
#include "store/vault/vault_payload.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/memory_secret_store.h"
#include "testing/fixtures/standins.h"

#include <QTemporaryDir>
#include <QTest>

using Page = StartupGateState;
using Entries = QHash<QString, QString>;

// Profiles and the vault are written with this key. The other one stands for a pair that is
// complete but does not fit them.
static const DeviceKey ours{QByteArray(32, 'o'), QByteArray(16, 'o')};
static const DeviceKey theirs{QByteArray(32, 't'), QByteArray(16, 't')};

// Gives the entries of the key store for a device key. An empty password leaves its entry out
// instead of storing an empty text, so the result can also be compared with what the program
// itself has written.
static Entries pairOf(const DeviceKey &key, const QString &password = {})
{
    Entries entries{{"db_encryption_key", deviceKeyText(key.key)},
                    {"db_encryption_iv", deviceKeyText(key.iv)}};
    if (!password.isEmpty())
        entries.insert("vault_remembered_master_password", password);
    return entries;
}

// What a row of the table starts with.
struct Machine
{
    // Writes a vault that holds our key and opens with the password "master".
    bool hasVault = false;
    // Saves one connection, encrypted with our key, whatever pair the entries hold.
    bool hasProfile = false;
    Entries entries;
    // The rows fill these fields by position, so their order must stay as it is. Each value but
    // Works becomes one flag of the secret store.
    enum { Works, Locked, Missing, Silent, LosesWrites } keyStore = Works;
};

// The program on that machine, without its window.
struct Program
{
    explicit Program(const Machine &machine, const QHash<QString, QVariant> &values = {})
    {
        preferences.values.insert(values);
        secrets.entries = machine.entries;
        secrets.isLocked = machine.keyStore == Machine::Locked;
        secrets.isMissing = machine.keyStore == Machine::Missing;
        secrets.isSilent = machine.keyStore == Machine::Silent;
        secrets.losesWrites = machine.keyStore == Machine::LosesWrites;
        if (machine.hasProfile) {
            // A service of its own writes the profile, so that the store's encryption does not get
            // the key by this and still has to find it.
            EncryptionService encryption;
            encryption.setKeyMaterial(ours);
            ConnectionDao(store.store, encryption)
                .insertConnection({{"id", "c"}, {"name", "Shop"}, {"type", ""}});
        }
        if (machine.hasVault) {
            // The quick form: it opens without the time that guessing is made to cost.
            const QString payload = R"({"key":"%1","iv":"%2","verifier":"v"})";
            // The first payload holds the device key under the master password, the second holds
            // the master password under the recovery code.
            store.store.database().run(
                "INSERT INTO security_vault (id, encrypted_payload, updated_at,"
                " recovery_encrypted_payload) VALUES (1, ?, '', ?)",
                encryptWithPassphrase(payload.arg(deviceKeyText(ours.key), deviceKeyText(ours.iv)),
                                      "master"),
                encryptWithRecoveryCode("master", "ABCD-EFGH-JKLM-NPQR"));
        }
        // Both are made last, because the provider already covers the window right after
        // construction if the lock is on. Made earlier, they would start from an empty machine.
        security.emplace(store, SecurityProvider::Services{});
        gate.emplace(preferences, store.vault, *security);
    }

    // The store uses the folder, the secrets and the preferences, and the gate uses the store and
    // the provider. Declared in this order, each is destroyed before what it depends on.
    QTemporaryDir folder;
    StandInPreferences preferences;
    MemorySecretStore secrets;
    StoreHolders store{folder.path(), &secrets, preferences};
    std::optional<SecurityProvider> security;
    std::optional<StartupGateState> gate;
};
Q_DECLARE_METATYPE(Machine)

class TestStartupGate : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void showsThePageOfTheMachine_data()
    {
        QTest::addColumn<Machine>("machine");
        QTest::addColumn<int>("firstPage");
        QTest::addColumn<int>("laterPage");
        QTest::addColumn<bool>("makesKey");
        // The first page is for somebody who has not completed the welcome, the later page for
        // somebody who has. makesKey tells that a new pair must appear in the key store.
        const auto row = [](const char *name, const Machine &machine, int first, int later,
                            bool makesKey = false) {
            QTest::newRow(name) << machine << first << later << makesKey;
        };
        const int home = Page::Home;
        const int unlock = Page::VaultUnlock;
        row("pair, nothing saved", {false, false, pairOf(ours)}, Page::LocalWelcome, home);
        row("pair, saved", {false, true, pairOf(ours)}, Page::LocalWelcome, home);
        row("no entry, nothing saved", {}, Page::LocalWelcome, home, true);
        // makesKey stays false here: a saved profile was written with a key that is now gone, and
        // no new pair may take its place.
        row("no entry, saved", {false, true}, home, home);
        for (const auto &[name, state] :
             {std::pair{"none", Machine::Missing}, std::pair{"locked", Machine::Locked}}) {
            row(qPrintable(QString("%1, nothing saved").arg(name)), {false, false, {}, state},
                Page::VaultSetup, home);
            // The pair is there, but the key store does not hand it out. With something saved, the
            // program goes home instead of proposing a vault.
            row(qPrintable(QString("%1, saved").arg(name)), {false, true, pairOf(ours), state},
                home, home);
            row(qPrintable(QString("%1, vault").arg(name)), {true, true, pairOf(ours), state},
                unlock, unlock);
        }
        // A key store that takes a pair and does not keep it counts like none at all, so a vault
        // is proposed.
        row("refuses the new pair", {false, false, {}, Machine::LosesWrites}, Page::VaultSetup,
            home);
        row("vault, pair", {true, true, pairOf(ours)}, home, home);
        // The pair does not fit, but the remembered password opens the vault, so nobody is asked.
        row("vault, password remembered", {true, true, pairOf(theirs, "master")}, home, home);
        row("empty vault, password remembered", {true, false, pairOf(theirs, "master")}, home,
            home);
        row("vault, another pair", {true, true, pairOf(theirs)}, unlock, unlock);
        row("empty vault, another pair", {true, false, pairOf(theirs)}, unlock, unlock);
        // The remembered password is not the one of the vault, and the user has to type it.
        row("vault, stale password", {true, true, pairOf(theirs, "old")}, unlock, unlock);
        row("vault, no entry", {true, true}, unlock, unlock);
        row("vault, silent", {true, true, {}, Machine::Silent}, unlock, unlock);
        // Without a vault there is nothing to show until the key store answers, so a new user sees
        // the waiting page.
        row("silent, nothing saved", {false, false, {}, Machine::Silent}, Page::Waiting, home);
    }
    void showsThePageOfTheMachine()
    {
        QFETCH(Machine, machine);
        QFETCH(int, firstPage);
        QFETCH(int, laterPage);
        QFETCH(bool, makesKey);
        // Each row runs twice on a fresh program, before and after the welcome.
        for (const bool isFirst : {true, false}) {
            Program program(machine, {{"local_vault_welcome_completed", !isFirst}});
            const int expected = isFirst ? firstPage : laterPage;
            program.gate->refreshVaultOnce();
            QTRY_COMPARE_WITH_TIMEOUT(int(program.gate->page()), expected, 10000);
            // A silent key store is checked for its page alone.
            if (machine.keyStore == Machine::Silent)
                continue;
            // A page that shows from the first moment may still change.
            awaited(program.store.vault.refresh());
            QCOMPARE(int(program.gate->page()), expected);
            // A new pair must be the one the program encrypts with. In the other rows the entries
            // stay untouched, even if the remembered password has shown that the pair is a wrong
            // one.
            if (makesKey)
                QCOMPARE(program.secrets.entries, pairOf(program.store.encryption.deviceKey()));
            else
                QCOMPARE(program.secrets.entries, machine.entries);
            // Home can also show while the store is closed, so the list is read just where it is
            // open.
            if (program.store.status.isOpen() && machine.hasProfile)
                QCOMPARE(program.store.connections.list().size(), 1);
        }
    }

    void letsANewUserDoWithoutAPassword()
    {
        Program program({.keyStore = Machine::Missing}, {{"local_vault_welcome_completed", false}});
        awaited(program.store.vault.refresh());
        QCOMPARE(int(program.gate->page()), int(Page::VaultSetup));
        awaited(program.store.vault.continueWithoutVault());
        QCOMPARE(int(program.gate->page()), int(Page::Home));
        QCOMPARE(program.store.status.problemKey(), "store_problem_key_store");
        QVERIFY(program.store.status.canMakeVault());
        // The key store comes back while the program runs. A refresh is enough to open the store,
        // and the vault is no longer proposed.
        program.secrets.isMissing = false;
        awaited(program.store.vault.refresh());
        QVERIFY(program.store.status.isOpen() && !program.store.status.canMakeVault());
    }

    void introducesFirstAndLocksAboveAll()
    {
        // The preference holds a text where true is expected, and this must not count as
        // completed.
        Program fresh({}, {{"onboarding_completed", "yes"}});
        fresh.gate->refreshVaultOnce();
        QCOMPARE(int(fresh.gate->page()), int(Page::Onboarding));
        // The key store must not be touched while the introduction is still showing, although the
        // refresh was already asked for.
        QCOMPARE(fresh.secrets.calls, 0);
        fresh.gate->finishOnboarding();
        QTRY_VERIFY(fresh.store.encryption.isLoaded());
        QCOMPARE(fresh.preferences.value("onboarding_completed"), true);

        const QHash<QString, QVariant> lock{{"security_app_lock_enabled", true}};
        Entries entries = pairOf(ours);
        entries.insert("security_app_lock_pin", "4711");
        Program locked({false, true, entries}, lock);
        // The cover must be there before the first refresh, or the content would show for a
        // moment.
        QVERIFY(locked.security->isCovering());
        awaited(locked.store.vault.refresh());
        // Before the first unlocking the gate shows no page at all, although the pair could open
        // the store.
        QCOMPARE(int(locked.gate->page()), int(Page::Nothing));
        QCOMPARE(awaited(locked.security->verifyPin("4712")), PinAnswer::Wrong);
        QCOMPARE(awaited(locked.security->verifyPin("4711")), PinAnswer::Right);
        QCOMPARE(int(locked.gate->page()), int(Page::Home));
        locked.security->lockIfEnabled();
        QVERIFY(locked.security->isCovering());
        // Locking again lays the cover over the page and does not take the page away, unlike at
        // the start.
        QCOMPARE(int(locked.gate->page()), int(Page::Home));

        // The master password opens both.
        Program closed({true, true, {}, Machine::Missing}, lock);
        QVERIFY(closed.security->isCovering());
        awaited(closed.store.vault.refresh());
        // The PIN would have to come from the key store, which is missing. The cover therefore
        // gives way to the page that asks for the master password.
        QVERIFY(!closed.security->isCovering());
        QCOMPARE(int(closed.gate->page()), int(Page::VaultUnlock));
        QVERIFY(!awaited(closed.store.vault.unlockWithMasterPassword("wrong")));
        QVERIFY(awaited(closed.store.vault.unlockWithMasterPassword("master")));
        QCOMPARE(int(closed.gate->page()), int(Page::Home));
        QVERIFY(!closed.security->state().isLocked);
        // Opening with the master password ends the lock for now and leaves its setting on.
        QVERIFY(closed.security->state().appLockEnabled);
    }
};

QTEST_GUILESS_MAIN(TestStartupGate)
#include "tst_startup_gate.moc"
