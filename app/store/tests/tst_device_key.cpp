/*
 * Checks how a folder's store gets the key pair that its saved data is encrypted with, and when a
 * new pair may be made. The tests put entries into an in-memory secret store and rows into the
 * database, run vault.refresh(), then compare the vault's state, the loaded encryption and the
 * entries left in the secret store. A new pair is acceptable only while no live row depends on an
 * old one, and it is used only once the secret store has been seen to keep it. Several tests
 * refresh again on the same holders, or open the folder anew, to check recovery.
 */
#include "store_fixture.h"

#include "flow/flow.h"
#include "store/store_holders.h"
#include "testing/fixtures/memory_secret_store.h"
#include "testing/fixtures/standins.h"

#include <QCoroTask>

// Goes in by plain SQL, because the repositories would need a loaded key to encrypt the details.
// Its presence alone is what makes a lost key a problem.
static const char savedConnection[]
    = "INSERT INTO connections_table (id, name, type, color_value, is_active, encrypted_details,"
      " sync_deleted) VALUES ('c', '', '', 0, 0, 'AAAA', 0)";
// Differs from the row above only in sync_deleted = 1. Such a row does not stand in the way of a
// new key.
static const char deletedConnection[]
    = "INSERT INTO connections_table (id, name, type, color_value, is_active, encrypted_details,"
      " sync_deleted) VALUES ('c', '', '', 0, 0, 'AAAA', 1)";
static const char savedHostKey[] = "INSERT INTO known_hosts_table VALUES ('h', '', 22, '', '', '')";

using Entries = QHash<QString, QString>;

static Entries entriesOf(const DeviceKey &key)
{
    return {{"db_encryption_key", deviceKeyText(key.key)},
            {"db_encryption_iv", deviceKeyText(key.iv)}};
}

static Entries without(Entries entries, const QString &name)
{
    entries.remove(name);
    return entries;
}

// A run of the program on a folder.
struct Copy
{
    Copy(const QString &folder, MemorySecretStore &secrets)
        : holders(folder, &secrets, preferences)
    { }
    // Has to stay above holders: members are constructed in this order, and holders is given
    // preferences. A test may still fill the values later, as long as it does so before the
    // refresh that reads them.
    StandInPreferences preferences;
    StoreHolders holders;
};

class TestDeviceKey : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void isMadeOnlyWhenNothingDependsOnAnother_data()
    {
        QTest::addColumn<Entries>("entries");
        QTest::addColumn<bool>("isLocked");
        QTest::addColumn<QByteArray>("saved");
        QTest::addColumn<StoreProblem>("problem");
        const Entries pair = entriesOf(testKey());
        // Both names are present, but the values do not make a key pair. That must not pass for a
        // missing key: the result is KeyStoreFails whether or not anything is saved, and the
        // entries stay as they are.
        const Entries noKey = {{"db_encryption_key", "AAAA"}, {"db_encryption_iv", "no base64!"}};
        const auto none = StoreProblem::None;
        const auto missing = StoreProblem::KeyMissing;
        const auto locked = StoreProblem::KeyStoreLocked;
        const auto fails = StoreProblem::KeyStoreFails;
        const auto row = [](const char *name, const Entries &entries, bool isLocked,
                            const char *saved, StoreProblem problem) {
            QTest::newRow(name) << entries << isLocked << QByteArray(saved) << problem;
        };
        row("pair, nothing saved", pair, false, "", none);
        row("pair, saved", pair, false, savedConnection, none);
        row("nothing, nothing saved", {}, false, "", none);
        row("nothing, deleted rows", {}, false, deletedConnection, none);
        row("nothing, saved profile", {}, false, savedConnection, missing);
        row("nothing, saved host key", {}, false, savedHostKey, missing);
        // Half a pair opens nothing. With nothing saved it gives way to a new pair; with a saved
        // connection it is reported as missing and left alone.
        row("one half, nothing saved", without(pair, "db_encryption_iv"), false, "", none);
        row("one half, saved", without(pair, "db_encryption_iv"), false, savedConnection, missing);
        row("other half, saved", without(pair, "db_encryption_key"), false, savedConnection,
            missing);
        row("locked, nothing saved", {}, true, "", locked);
        // The pair is there, but a locked store cannot say so. If locked were taken for absent, a
        // new key could replace one that saved rows still need.
        row("locked, saved", pair, true, savedConnection, locked);
        row("no key, nothing saved", noKey, false, "", fails);
        row("no key, saved", noKey, false, savedConnection, fails);
    }
    void isMadeOnlyWhenNothingDependsOnAnother()
    {
        QFETCH(Entries, entries);
        QFETCH(bool, isLocked);
        QFETCH(QByteArray, saved);
        QFETCH(StoreProblem, problem);
        QTemporaryDir folder;
        MemorySecretStore secrets;
        secrets.entries = entries;
        secrets.isLocked = isLocked;
        Copy copy(folder.path(), secrets);
        if (!saved.isEmpty())
            copy.holders.store.database().execute(saved);

        QCoro::waitFor(copy.holders.vault.refresh());
        QCOMPARE(copy.holders.vault.state().problem, problem);
        QCOMPARE(copy.holders.vault.state().status == VaultStatus::Unlocked,
                 problem == StoreProblem::None);
        QCOMPARE(copy.holders.encryption.isLoaded(), problem == StoreProblem::None);
        // A failed refresh must not touch the entries, nor may one that found a whole pair. This
        // leaves out just the rows where a pair is made, which start with no entry or with one
        // half.
        if (problem != StoreProblem::None || entries.size() == 2)
            QCOMPARE(secrets.entries, entries);
        if (problem == StoreProblem::None)
            QCOMPARE(secrets.entries, entriesOf(copy.holders.encryption.deviceKey()));
        // The first locked answer ends the refresh, without a call for the other half.
        if (isLocked)
            QCOMPARE(secrets.calls, 1);
    }

    void isNotUsedUnlessItWasKept()
    {
        // One read, two writes and two reads make a key; the store stops working after each.
        struct Case
        {
            QTemporaryDir folder;
            MemorySecretStore secrets;
            // Keeps a pointer to secrets, so it is declared after it and destroyed before it. The
            // cases are held by unique_ptr so that this address stays the same while the vector
            // grows.
            Copy copy{folder.path(), secrets};
        };
        std::vector<std::unique_ptr<Case>> cases;
        // With worksFor = 3, for example, the read and both writes succeed and the first read back
        // fails. In step 5 no call fails but the writes are lost, which only reading back can
        // show.
        for (int step = 0; step <= 5; ++step) {
            cases.push_back(std::make_unique<Case>());
            if (step < 5)
                cases.back()->secrets.worksFor = step;
            else
                cases.back()->secrets.losesWrites = true;
        }
        // All six refreshes are started before any result is awaited, so they run side by side;
        // the loop below then polls each state.
        for (const auto &each : cases)
            startFlow("Opening failed", each->copy.holders.vault.refresh());
        for (const auto &each : cases) {
            StoreHolders &holders = each->copy.holders;
            QTRY_COMPARE(holders.vault.state().problem, StoreProblem::KeyStoreFails);
            QVERIFY(!holders.encryption.isLoaded());
            // The action itself could not fail, so the refusal comes from the writer, which must
            // not save anything while no key is loaded.
            QVERIFY(!holders.writer.write(ProfileList::Folders, [] { return 1; }).isOk());

            // The same holders must recover once the store works again, without a new start of the
            // program.
            each->secrets.worksFor = std::numeric_limits<int>::max();
            each->secrets.losesWrites = false;
            QCoro::waitFor(holders.vault.refresh());
            QCOMPARE(holders.vault.state(), (VaultState{VaultStatus::Unlocked}));
            QCOMPARE(each->secrets.entries, entriesOf(holders.encryption.deviceKey()));
        }
    }

    void isTakenOverFromThePreferences()
    {
        QTemporaryDir folder;
        MemorySecretStore secrets;
        secrets.entries = {{"sync_master_password", "old"}};
        // The first refresh finds the pair in the preferences but cannot get it kept, so it must
        // end as a failure and leave the preferences alone.
        secrets.losesWrites = true;
        Copy copy(folder.path(), secrets);
        copy.holders.store.database().execute(savedConnection);
        copy.preferences.values
            = {{"sp_db_encryption_key", QString::fromLatin1(testKey().key.toBase64())},
               {"sp_db_encryption_iv", QString::fromLatin1(testKey().iv.toBase64())},
               {"sp_db_encryption_key_sig", "x"}};

        // The only copy of the key stays until the key store has it.
        QCoro::waitFor(copy.holders.vault.refresh());
        QCOMPARE(copy.holders.vault.state().problem, StoreProblem::KeyStoreFails);
        QVERIFY(copy.preferences.value("sp_db_encryption_key").isValid());

        secrets.losesWrites = false;
        QCoro::waitFor(copy.holders.vault.refresh());
        QCOMPARE(copy.holders.encryption.deviceKey(), testKey());
        // Compares the whole store, so the old sync_master_password entry has to be gone too.
        QCOMPARE(secrets.entries, entriesOf(testKey()));
        for (const char *name : {"sp_db_encryption_key", "sp_db_encryption_iv",
                                 "sp_db_encryption_key_sig", "sp_db_encryption_iv_sig"})
            QVERIFY(!copy.preferences.value(name).isValid());
    }

    // Which knows nothing of the names that the folder has in the key store.
    void opensWhatAnEarlierVersionHasSavedMeanwhile()
    {
        QTemporaryDir folder;
        MemorySecretStore secrets;
        secrets.hasManyFolders = true;
        {
            Copy first(folder.path(), secrets);
            QCoro::waitFor(first.holders.vault.refresh());
            QCOMPARE(first.holders.vault.state(), (VaultState{VaultStatus::Unlocked}));
            // From here there are two pairs: the one the refresh made under the folder's own
            // names, and testKey() under the plain names. The connection added below is encrypted
            // with testKey(), so the folder's own pair no longer fits.
            secrets.entries.insert(entriesOf(testKey()));
            first.holders.encryption.setKeyMaterial(testKey());
            QVERIFY(
                first.holders.connections.addConnection({{"name", "Shop"}, {"type", ""}}).isOk());
        }
        // The first start has to choose the pair that opens the saved row and keep it as the
        // folder's own. The plain key is then removed, so the second start can only succeed with
        // what the first one kept.
        for (int start = 0; start < 2; ++start) {
            Copy next(folder.path(), secrets);
            QCoro::waitFor(next.holders.vault.refresh());
            QCOMPARE(next.holders.vault.state(), (VaultState{VaultStatus::Unlocked}));
            QCOMPARE(next.holders.connections.list().size(), 1);
            QCOMPARE(next.holders.connections.unreadableCount(), 0);
            secrets.entries.remove("db_encryption_key"); // its own entry has it now
        }
    }

    void problemsOfTheFile_data()
    {
        QTest::addColumn<QByteArray>("content");
        QTest::addColumn<StoreProblem>("problem");
        QTest::newRow("no database") << QByteArray(5000, 'x') << StoreProblem::FileUnusable;
        // Empty content stands for the case in which the sqlite3 tool creates a valid database,
        // with a user_version above what the store accepts.
        QTest::newRow("newer") << QByteArray() << StoreProblem::FileNewer;
    }
    void problemsOfTheFile()
    {
        QFETCH(QByteArray, content);
        QFETCH(StoreProblem, problem);
        QTemporaryDir folder;
        MemorySecretStore secrets;
        Copy copy(folder.path(), secrets);
        QFile file(copy.holders.store.filePath());
        QVERIFY(file.open(QIODevice::WriteOnly));
        file.write(content);
        // Closing writes out the buffered bytes; before that, the tool or the refresh could see a
        // shorter file.
        file.close();
        if (content.isEmpty())
            runTool("sqlite3", {file.fileName(), "PRAGMA user_version = 6"});
        QVERIFY(copy.holders.sections.isBusy(0));
        QCoro::waitFor(copy.holders.vault.refresh());
        QCOMPARE(copy.holders.vault.state().problem, problem);
        // The file is judged before the key, so an unusable file must not cause a single call to
        // the key store.
        QCOMPARE(secrets.calls, 0);

        // With the file gone, the same holders can begin afresh, and none of the four sections may
        // stay busy.
        QVERIFY(file.remove());
        QCoro::waitFor(copy.holders.vault.refresh());
        QCOMPARE(copy.holders.sections.busy(), QList<bool>(4, false));
    }
};

QTEST_GUILESS_MAIN(TestDeviceKey)
#include "tst_device_key.moc"
