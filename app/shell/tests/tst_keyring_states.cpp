/*
 * Starts the store and the startup gate on a real keyring in several conditions, and checks which
 * page comes first and whether the device key is found once the keyring works again. The test
 * first brings the keyring into its state and then builds a Start, whose data is encrypted with
 * the same fixed key that the test has put into the keyring. After the page is checked the keyring
 * is mended, and a second refresh has to load that key.
 */
#include "platform/desktop/keychain_secret_store.h"
#include "shell/lock/security_provider.h"
#include "shell/startup_gate_state.h"
#include "store/store_holders.h"
#include "store/vault/passphrase_cipher.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/keyring.h"
#include "testing/fixtures/standins.h"

#include <QDir>
#include <QStandardPaths>
#include <QTemporaryDir>

using Page = StartupGateState;

// What lies on the disk before the start. Vault includes what Profile has: the constructor of
// Start inserts the connection for both and adds the vault's row on top.
enum class Saved { Nothing, Profile, Vault };
Q_DECLARE_METATYPE(Saved)

static const DeviceKey ours{QByteArray(32, 'o'), QByteArray(16, 'o')};

// A start of the program by a new user, on the real keyring.
struct Start
{
    explicit Start(Saved saved)
    {
        if (saved == Saved::Nothing)
            return;
        // The connection is encrypted by a service of its own. The encryption in `store` gets no
        // key here, so that the start under test has to fetch it from the keyring by itself.
        EncryptionService encryption;
        encryption.setKeyMaterial(ours);
        ConnectionDao(store.store, encryption).insertConnection({{"name", "Shop"}, {"type", ""}});
        // As an earlier version has left it, whose entries have plain names.
        store.store.database().execute("UPDATE file_state SET key_store_name = ''");
        store.store.close();
        // The vault is one row with id 1, its payload locked with the password "master" and
        // without a payload for recovery.
        if (saved == Saved::Vault)
            store.store.database().run(
                "INSERT INTO security_vault (id, encrypted_payload, updated_at,"
                " recovery_encrypted_payload) VALUES (1, ?, '', NULL)",
                encryptWithPassphrase("{}", "master"));
    }

    struct NewUser : StandInPreferences
    {
        NewUser() { values["local_vault_welcome_completed"] = false; }
    };

    // The order of these members matters. The store is built from the folder, the keychain and the
    // preferences, and the security and the gate from the store. Destruction runs the other way
    // round, so the folder is removed last, after the store has let go of its file.
    QTemporaryDir folder;
    NewUser preferences;
    KeychainSecretStore keychain;
    StoreHolders store{folder.path(), &keychain, preferences};
    SecurityProvider security{store, {}};
    StartupGateState gate{preferences, store.vault, security};
};

// Runs on a session bus of its own; see testing/with-keyring.
class TestKeyringStates : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Five states of the keyring with three kinds of saved data make fifteen rows. A vault leads
    // to its unlock page wherever the key can't be had, even while the keyring is halted; without
    // a vault a halted keyring keeps the gate waiting.
    void startsOnEachKeyring_data()
    {
        QTest::addColumn<QString>("state");
        QTest::addColumn<Saved>("saved");
        QTest::addColumn<int>("page");
        const auto row = [](const char *state, Saved saved, int page) {
            // The number keeps the names of the rows apart: "locked, 2" is the locked keyring with
            // a saved vault.
            QTest::addRow("%s, %d", state, int(saved)) << QString(state) << saved << page;
        };
        row("unlocked", Saved::Nothing, Page::LocalWelcome);
        row("unlocked", Saved::Profile, Page::LocalWelcome);
        row("unlocked", Saved::Vault, Page::Home);
        for (const char *state : {"locked", "ended", "never set up"}) {
            row(state, Saved::Nothing, Page::VaultSetup);
            row(state, Saved::Profile, Page::Home);
            row(state, Saved::Vault, Page::VaultUnlock);
        }
        row("halted", Saved::Nothing, Page::Waiting);
        row("halted", Saved::Profile, Page::Waiting);
        row("halted", Saved::Vault, Page::VaultUnlock);
    }
    void startsOnEachKeyring()
    {
        QFETCH(QString, state);
        QFETCH(Saved, saved);
        QFETCH(int, page);
        forgetKeyrings();
        m_keyring.start({"--unlock"});
        // The key is written while the keyring is still unlocked, since the states made below
        // could not take it. For "never set up" it would be deleted again at once.
        if (saved != Saved::Nothing && state != "never set up") {
            KeychainSecretStore keychain;
            SecureStore secrets(&keychain);
            QCOMPARE(awaited(writeDeviceKey(secrets, ours)).outcome, SecretAnswer::Found);
        }
        if (state == "locked") {
            // An entry of another program, without which there would be nothing to lock.
            KeychainSecretStore keychain;
            SecureStore secrets(&keychain);
            awaited(secrets.write("other", "text"));
            Keyring::lock();
        } else if (state == "ended") {
            m_keyring.end();
        } else if (state == "never set up") {
            // The daemon is started anew without any keyring file and without --unlock, so there
            // is neither a keyring nor a password for one.
            m_keyring.end();
            forgetKeyrings();
            m_keyring.start({});
        } else if (state == "halted") {
            m_keyring.halt();
        }

        Start start(saved);
        start.gate.refreshVaultOnce();
        if (state == "halted") {
            // A halted keyring gives no answer, so the refresh can't be awaited here. The page is
            // looked at after 2.5 seconds instead, with the refresh still pending, and by then the
            // status has to say that it is slow unless a vault made the keyring needless.
            QTest::qWait(2500);
            QVERIFY(saved == Saved::Vault || start.store.status.isSlow());
            QCOMPARE(int(start.gate.page()), page);
            m_keyring.goOn();
        } else {
            awaited(start.store.vault.refresh());
            QCOMPARE(int(start.gate.page()), page);
            if (state == "unlocked")
                return;
            if (state == "never set up") {
                m_keyring.end();
                forgetKeyrings();
            }
            // --replace is passed only when a keyring is there to be taken over, as after
            // "locked"; after "ended" the new one starts plainly.
            m_keyring.start(Keyring::isThere() ? QStringList{"--replace", "--unlock"}
                                               : QStringList{"--unlock"});
        }
        // Once the keyring is well again, a retry finds its entry as it was.
        awaited(start.store.vault.refresh());
        // The saved data was encrypted with a key that this keyring never had, so no key may be
        // loaded then. With "never set up" and Profile, isLoaded() must be false; with Nothing it
        // must be true, but the key is a new one and is not compared.
        const bool isLost = state == "never set up" && saved != Saved::Nothing;
        QCOMPARE(start.store.encryption.isLoaded(), !isLost);
        if (saved != Saved::Nothing && !isLost)
            QCOMPARE(start.store.encryption.deviceKey(), ours);
    }

    // Nobody answers on this bus, which is a no to the question for a new keyring's password.
    void takesNoForAnAnswer()
    {
        m_keyring.end();
        forgetKeyrings();
        m_keyring.start({});
        KeychainSecretStore keychain;
        SecureStore secrets(&keychain);
        QCOMPARE(awaited(secrets.write("a", "text")).outcome, SecretAnswer::Locked);
    }

private:
    // Deletes the keyrings of the user it runs as, so the data location has to be one made for the
    // test. Call it while no daemon is meant to keep its files.
    static void forgetKeyrings()
    {
        QDir(QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/keyrings")
            .removeRecursively();
    }

    Keyring m_keyring;
};

QTEST_GUILESS_MAIN(TestKeyringStates)
#include "tst_keyring_states.moc"
