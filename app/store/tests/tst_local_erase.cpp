/*
 * Plays runs of the program against one folder and checks that an erase of local data, once begun,
 * is brought to its end. A Run joins a key store, preferences and the store holders; a second Run
 * built from the first gets copies of both maps and the same folder, as a restart would. Most
 * tests save known data, call erase.begin(), which clears the file, and then await vault.refresh()
 * or retry(), which deals with the key store and the preferences. saveSomething() and leftovers()
 * belong together: what one plants, the other looks for. The remaining tests cover obstacles,
 * writes that overlap an erase, and data saved after it.
 */
#include "store_fixture.h"

#include "store/store_holders.h"
#include "store/vault/secret_entries.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/memory_secret_store.h"
#include "testing/fixtures/standins.h"

// Also used as the vault password. leftovers() searches the raw bytes of the file for it, so it
// has to be stored in plain somewhere, as it is in the query column of query_history.
static const QByteArray knownText = "Known to everybody";

// A key store of a program that dies at one of its calls.
struct DyingSecretStore : MemorySecretStore
{
    void remove(const QString &name, Answered answered) override
    {
        // Set before the base class gets the call, so that this very removal is affected. With
        // lives = 2 the first two calls read 2 and 1 and are answered; the third reads 0 and turns
        // silent, and later ones read negative numbers and stay so.
        isSilent = lives-- <= 0;
        MemorySecretStore::remove(name, answered);
    }
    // Large enough that a run which does not set it gets an answer to its removals.
    int lives = std::numeric_limits<int>::max();
};

// A run of the program. The next one finds what it has left.
struct Run
{
    // The maps are copied in the body, after the holders exist, so the holders must not depend on
    // entries being there while they are constructed. oldKey is not taken over: a test that calls
    // leftovers() on the next run has to hand it on itself.
    Run(const QTemporaryDir &folder, const Run *before = nullptr)
        : store(folder.path(), &secrets, preferences)
    {
        if (before) {
            secrets.entries = before->secrets.entries;
            preferences.values = before->preferences.values;
        }
    }

    void saveSomething()
    {
        awaited(store.vault.refresh());
        const VaultDraft vault = awaited(store.vaultService.setUpVault(knownText));
        store.vault.completeSetup(vault);
        store.connections.addConnection({{"name", QString(knownText)}, {"type", "sqlite"}});
        store.store.database().run("INSERT INTO query_history (connection_name, query, status,"
                                   " duration_ms, executed_at) VALUES ('', ?, '', 0, '')",
                                   QString(knownText));
        preferences.values["account_data_owner"] = QString(knownText);
        preferences.values["security_app_lock_pin"] = QString(knownText);
        // The erase has to remove syncKeys but keep the device id and the language. leftovers()
        // does not report these three, so a test must ask for them by name.
        preferences.values["syncKeys"] = false;
        preferences.values["sync_device_id"] = "this device";
        preferences.values["language"] = "id";
        secrets.entries["auth_session"] = QString(knownText);
        // The entry can arrive after completeSetup() has returned, so this retries while the event
        // loop runs. Without the wait an erase could start with that write still under way.
        QTRY_VERIFY(secrets.entries.contains("vault_sealed_recovery_code"));
        // A refresh after the erase makes a new key under the same name, so the value is the one
        // way to tell the old key from its successor.
        oldKey = secrets.entries["db_encryption_key"];
    }

    // What somebody else would find.
    QStringList leftovers() const
    {
        QStringList found;
        QFile file(store.store.filePath());
        // A file that cannot be opened counts as a leftover, so a failed read does not pass for an
        // erased file.
        if (!file.open(QIODevice::ReadOnly) || file.readAll().contains(knownText))
            found.append("store");
        for (const QVariant &value : preferences.values) {
            if (value.toString() == QString(knownText))
                found.append("preferences");
        }
        // An entry whose name starts with db_encryption_ may exist after an erase, provided its
        // value is not the old key. Right after saveSomething() this reports auth_session,
        // vault_sealed_recovery_code and db_encryption_key; after a finished erase a
        // db_encryption_key with another value goes unreported.
        for (auto entry = secrets.entries.begin(); entry != secrets.entries.end(); ++entry) {
            if (!entry.key().startsWith("db_encryption_") || *entry == oldKey)
                found.append(entry.key());
        }
        return found;
    }

    // The holders get a pointer to the secrets and a reference to the preferences, so both must be
    // declared before the store: members are constructed in this order and destroyed in reverse.
    StandInPreferences preferences;
    DyingSecretStore secrets;
    StoreHolders store;
    QString oldKey;
};

// Each slot makes its own temporary folders and stores, so the tests do not depend on the order
// they run in.
class TestLocalErase : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void leavesNothingWhereverItBreaksOff();
    void saysWhatFailedAndGoesOn_data();
    void saysWhatFailedAndGoesOn();
    void asksNoKeyStoreThatHangsForEachEntry();
    void beginsOnlyWhatANextStartWouldFinish();
    void endsWhatIsOnItsWay();
    void erasesNothingThatIsSavedLater();
    void opensNothingBeforeItsEnd();
    void leavesOtherFoldersAlone();
    void knowsOnlyItsOwnFile();
    void finishesWhatAnEarlierVersionHasBegun();
};

void TestLocalErase::leavesNothingWhereverItBreaksOff()
{
    // The loop includes its upper bound. With 5 entries, rounds 0 to 4 would fall silent at
    // removal 1 to 5, and round 5 would have an answer for one removal of each entry.
    const int steps = int(SecretEntry::all.size());
    for (int lives = 0; lives <= steps; ++lives) {
        const QTemporaryDir folder;
        Run run(folder);
        run.saveSomething();
        // Shows that leftovers() finds what was planted; otherwise the empty list expected further
        // down would prove nothing.
        QCOMPARE(run.leftovers().isEmpty(), false);
        // Set after saving, so that a removal made while saving does not use up a life.
        run.secrets.lives = lives;
        // begin() returns an error text, and an empty one means that the erase has begun.
        QCOMPARE(run.store.erase.begin(), "");
        // Not awaited, because with a silent key store the task may not end. Running the event
        // loop for 20 ms lets the erase get as far as it can before the next run takes over.
        auto erasing = run.store.vault.refresh();
        QTest::qWait(20);

        Run next(folder, &run);
        next.oldKey = run.oldKey;
        awaited(next.store.vault.refresh());
        QCOMPARE(next.leftovers(), QStringList());
        // The erase ends in a store that can be used at once: open, with a new key and no
        // connections.
        QCOMPARE(next.store.vault.state().status, VaultStatus::Unlocked);
        QCOMPARE(next.store.connections.list().size(), 0);
        QVERIFY(!next.store.erase.isBegun());
        QVERIFY(!next.preferences.values.contains("syncKeys")); // nothing stays away next time
        QCOMPARE(next.preferences.values["sync_device_id"], "this device");
        QCOMPARE(next.preferences.values["language"], "id");
    }
}

void TestLocalErase::saysWhatFailedAndGoesOn_data()
{
    QTest::addColumn<QByteArray>("obstacle");
    // The row name is also the value the test reads. "locked file" has no branch of its own there
    // and is handled by the last else.
    for (const char *obstacle : {"key store", "locked file", "preferences"})
        QTest::newRow(obstacle) << QByteArray(obstacle);
}

void TestLocalErase::saysWhatFailedAndGoesOn()
{
    QFETCH(QByteArray, obstacle);
    const QTemporaryDir folder;
    Run run(folder);
    run.saveSomething();
    QCOMPARE(run.store.erase.begin(), "");
    // Declared outside the branches because the second connection must stay open to hold its lock.
    // BEGIN IMMEDIATE takes SQLite's write lock at once, so the store cannot write to the file
    // until the ROLLBACK.
    std::optional<SqliteDatabase> other;
    if (obstacle == "key store")
        run.secrets.isLocked = true;
    else if (obstacle == "preferences")
        run.preferences.error = "The disk is full";
    else
        other.emplace(run.store.store.filePath()).execute("BEGIN IMMEDIATE");
    // The refresh does not throw when the erase gets stuck. It reports the problem and its text
    // through the vault state and leaves the store closed.
    awaited(run.store.vault.refresh());
    QCOMPARE(run.store.vault.state().problem, StoreProblem::EraseUnfinished);
    QVERIFY(!run.store.vault.state().errorText.isEmpty());
    QVERIFY(!run.store.status.isOpen());

    if (other)
        other->execute("ROLLBACK");
    run.secrets.isLocked = false;
    run.preferences.error.clear();
    // With the obstacle gone, another refresh in the same run is enough; no restart is needed.
    awaited(run.store.vault.refresh());
    QCOMPARE(run.store.vault.state().status, VaultStatus::Unlocked);
    QCOMPARE(run.leftovers(), QStringList());
}

void TestLocalErase::asksNoKeyStoreThatHangsForEachEntry()
{
    const QTemporaryDir folder;
    Run run(folder);
    run.saveSomething();
    QCOMPARE(run.store.erase.begin(), "");
    run.secrets.worksFor = 0;
    // Reset so that the count below covers the erase alone and not the calls made while saving.
    run.secrets.calls = 0;
    // Built by hand over the same parts as the holders' own eraser, so that a duration of 0 ms can
    // be passed in.
    LocalErase erase(run.store.store, run.store.secrets, run.store.encryption, run.preferences,
                     std::chrono::milliseconds(0));
    QVERIFY_THROWS_EXCEPTION(StoreError, awaited(erase.finish()));
    // Several entries are stored, yet the key store is asked once: after the first call without an
    // answer the others are not tried. The preferences are cleared all the same, and the erase
    // stays begun so that a later try can go on.
    QCOMPARE(run.secrets.calls, 1);
    QVERIFY(run.store.erase.isBegun());
    QVERIFY(!run.preferences.values.contains("account_data_owner"));
}

void TestLocalErase::beginsOnlyWhatANextStartWouldFinish()
{
    const QTemporaryDir folder;
    Run run(folder);
    run.saveSomething();
    // SQLite fires this trigger per deleted row, so it needs the vault row that saveSomething()
    // has created. It makes begin() fail halfway through clearing the file.
    run.store.store.database().execute("CREATE TRIGGER full BEFORE DELETE ON security_vault"
                                       " BEGIN SELECT raise(ABORT, 'The disk is full'); END");
    QCOMPARE(run.store.erase.begin(), "The disk is full");
    // A begin() that fails must leave no mark; otherwise the next start would erase data after the
    // user was told that it had not worked.
    QVERIFY(!run.store.erase.isBegun());
    Run next(folder, &run);
    awaited(next.store.vault.refresh());
    QCOMPARE(next.store.connections.list().size(), 1);
}

// Whoever works beside the UI thread may have read something before, and written it back.
void TestLocalErase::endsWhatIsOnItsWay()
{
    const QTemporaryDir folder;
    Run run(folder);
    run.saveSomething();
    LocalStore &store = run.store.store;
    // Used for the write that comes too early and for the one after the erase. Both insert the id
    // 'h', so the second could not succeed if the first had got through.
    const auto write = [](SqliteDatabase &database) {
        return database.run("INSERT INTO known_hosts_table VALUES ('h', '', 22, '', '', '')");
    };
    std::optional<QCoro::Task<int>> late;
    // The order inside matters: the write beside is asked for before the erase and so belongs to
    // the time before it, and the outer transaction spans both.
    store.transaction([&] {
        late = store.transactionBeside(write);
        store.eraseTransaction([&store] { store.clearAllData(); });
    });
    // The early write ends with an exception instead of putting a row into the erased file. The
    // same write asked for afterwards is accepted and changes one row.
    QVERIFY_THROWS_EXCEPTION(StoreErasedException, awaited(std::move(*late)));
    QVERIFY(!store.database().prepare("SELECT 1 FROM known_hosts_table").next());
    QCOMPARE(awaited(store.transactionBeside(write)), 1);
}

void TestLocalErase::erasesNothingThatIsSavedLater()
{
    const QTemporaryDir folder;
    Run run(folder);
    run.saveSomething();
    QCOMPARE(run.store.erase.begin(), "");
    awaited(run.store.vault.refresh());
    QVERIFY(run.store.connections.addConnection({{"name", "New"}, {"type", "sqlite"}}).isOk());
    // Neither a retry, nor saving a preference, nor the next start may take up the finished erase
    // again and remove the new connection.
    awaited(run.store.vault.retry());
    QCOMPARE(run.preferences.store("theme", "dark"), "");
    QCOMPARE(run.store.connections.list().size(), 1);
    Run next(folder, &run);
    awaited(next.store.vault.refresh());
    QCOMPARE(next.store.connections.list().size(), 1);
}

// Else the user would save something that the next try erases.
void TestLocalErase::opensNothingBeforeItsEnd()
{
    const QTemporaryDir folder;
    Run run(folder);
    awaited(run.store.vault.refresh());
    // The draft is made before the erase begins and handed in while it is stuck, like a setup form
    // that was still open.
    const VaultDraft vault = awaited(run.store.vaultService.setUpVault("a password"));
    QCOMPARE(run.store.erase.begin(), "");
    run.secrets.isLocked = true;
    awaited(run.store.vault.refresh());
    QCOMPARE(run.store.vault.state().problem, StoreProblem::EraseUnfinished);
    // Completing the setup must not open the store early: the state keeps its problem, and adding
    // a connection fails.
    run.store.vault.completeSetup(vault);
    QCOMPARE(run.store.vault.state().problem, StoreProblem::EraseUnfinished);
    const QJsonObject profile{{"name", "New"}, {"type", "sqlite"}};
    QCOMPARE(run.store.connections.addConnection(profile).outcome, WriteResult::Failed);
    run.secrets.isLocked = false;
    awaited(run.store.vault.retry());
    QVERIFY(run.store.connections.addConnection(profile).isOk());
    // The draft handed in too early was not kept for later either.
    QVERIFY(!run.store.vaultService.isVaultEstablished());
}

// Two homes in one login have one key store.
void TestLocalErase::leavesOtherFoldersAlone()
{
    const QTemporaryDir folders[2];
    StandInPreferences preferences[2];
    MemorySecretStore secrets;
    secrets.hasManyFolders = true;
    const QJsonObject profile{{"name", "Shop"}, {"type", "sqlite"}};
    // Each home has its own folder and preferences, while both put their entries into the one key
    // store.
    for (int home : {0, 1}) {
        StoreHolders store(folders[home].path(), &secrets, preferences[home]);
        awaited(store.vault.refresh());
        QVERIFY(store.connections.addConnection(profile).isOk());
    }
    StoreHolders erased(folders[1].path(), &secrets, preferences[1]);
    awaited(erased.vault.refresh());
    const auto before = secrets.entries;
    QCOMPARE(erased.erase.begin(), "");
    awaited(erased.vault.refresh());
    // The same number of entries with different contents: the erased home lost its key and got a
    // new one. That the other home's key is still there shows below, where its connection can be
    // read.
    QCOMPARE(secrets.entries.size(), before.size());
    QVERIFY(secrets.entries != before);

    StoreHolders other(folders[0].path(), &secrets, preferences[0]);
    awaited(other.vault.refresh());
    QCOMPARE(other.vault.state().status, VaultStatus::Unlocked);
    QCOMPARE(other.connections.list().size(), 1);
}

// A backup may have been made in the middle of an erase, of the preferences or of the file.
void TestLocalErase::knowsOnlyItsOwnFile()
{
    const QTemporaryDir folder;
    Run run(folder);
    run.saveSomething();
    QCOMPARE(run.store.erase.begin(), "");
    // begin() alone has already removed the known text from the file, before a refresh deals with
    // the other places.
    QVERIFY(!run.leftovers().contains("store"));
    const auto backup = run.preferences.values;
    awaited(run.store.vault.refresh());
    QVERIFY(run.store.connections.addConnection({{"name", "New"}, {"type", "sqlite"}}).isOk());

    // Puts back the preferences as they were in the middle of the erase. The file's own erase is
    // over, so the next start must keep the connection saved since.
    run.preferences.values = backup;
    Run next(folder, &run);
    awaited(next.store.vault.refresh());
    QCOMPARE(next.store.connections.list().size(), 1);
}

// Which noted that among the preferences, before anything was gone.
void TestLocalErase::finishesWhatAnEarlierVersionHasBegun()
{
    const QTemporaryDir folder;
    Run run(folder);
    run.saveSomething();
    // Without this table the file cannot say whether an erase has begun, so the mark among the
    // preferences has to count.
    run.store.store.database().execute("DROP TABLE file_state");
    run.preferences.values["erase_begun"] = true;

    Run next(folder, &run);
    next.oldKey = run.oldKey;
    // Known before the first refresh, from the preferences that were copied in.
    QVERIFY(next.store.erase.isBegun());
    awaited(next.store.vault.refresh());
    QCOMPARE(next.leftovers(), QStringList());
    QCOMPARE(next.store.connections.list().size(), 0);

    // Preferences from a backup of that time erase nothing later.
    QVERIFY(next.store.connections.addConnection({{"name", "New"}, {"type", "sqlite"}}).isOk());
    next.preferences.values["erase_begun"] = true;
    Run later(folder, &next);
    awaited(later.store.vault.refresh());
    QCOMPARE(later.store.connections.list().size(), 1);
    // The outdated mark is ignored and also removed, so it cannot come up again at a later start.
    QVERIFY(!later.preferences.values.contains("erase_begun"));
}

QTEST_GUILESS_MAIN(TestLocalErase)
#include "tst_local_erase.moc"
