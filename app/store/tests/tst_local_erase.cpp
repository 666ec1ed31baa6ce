#include "store_fixture.h"

#include "store/store_holders.h"
#include "store/vault/secret_entries.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/memory_secret_store.h"
#include "testing/fixtures/standins.h"

static const QByteArray knownText = "Known to everybody";

// A key store of a program that dies at one of its calls.
struct DyingSecretStore : MemorySecretStore
{
    void remove(const QString &name, Answered answered) override
    {
        isSilent = lives-- <= 0;
        MemorySecretStore::remove(name, answered);
    }
    int lives = std::numeric_limits<int>::max();
};

// A run of the program. The next one finds what it has left.
struct Run
{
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
        preferences.values["syncKeys"] = false;
        preferences.values["sync_device_id"] = "this device";
        preferences.values["language"] = "id";
        secrets.entries["auth_session"] = QString(knownText);
        QTRY_VERIFY(secrets.entries.contains("vault_sealed_recovery_code"));
        oldKey = secrets.entries["db_encryption_key"];
    }

    // What somebody else would find.
    QStringList leftovers() const
    {
        QStringList found;
        QFile file(store.store.filePath());
        if (!file.open(QIODevice::ReadOnly) || file.readAll().contains(knownText))
            found.append("store");
        for (const QVariant &value : preferences.values) {
            if (value.toString() == QString(knownText))
                found.append("preferences");
        }
        for (auto entry = secrets.entries.begin(); entry != secrets.entries.end(); ++entry) {
            if (!entry.key().startsWith("db_encryption_") || *entry == oldKey)
                found.append(entry.key());
        }
        return found;
    }

    StandInPreferences preferences;
    DyingSecretStore secrets;
    StoreHolders store;
    QString oldKey;
};

// How the other copy finds out.
enum class CopyThat { Saves, WritesBeside, IsLookedAt };

class TestLocalErase : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void leavesNothingWhereverItBreaksOff();
    void saysWhatFailedAndGoesOn_data();
    void saysWhatFailedAndGoesOn();
    void beginsOnlyWhatANextStartWouldFinish();
    void reachesAnotherCopyOfTheProgram_data();
    void reachesAnotherCopyOfTheProgram();
};

void TestLocalErase::leavesNothingWhereverItBreaksOff()
{
    const int steps = int(SecretEntry::all.size());
    for (int lives = 0; lives <= steps; ++lives) {
        const QTemporaryDir folder;
        Run run(folder);
        run.saveSomething();
        QCOMPARE(run.leftovers().isEmpty(), false);
        run.secrets.lives = lives;
        QCOMPARE(run.store.erase.begin(), "");
        auto erasing = run.store.vault.refresh();
        QTest::qWait(20);

        Run next(folder, &run);
        next.oldKey = run.oldKey;
        awaited(next.store.vault.refresh());
        QCOMPARE(next.leftovers(), QStringList());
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
    std::optional<SqliteDatabase> other;
    if (obstacle == "key store")
        run.secrets.isLocked = true;
    else if (obstacle == "preferences")
        run.preferences.error = "The disk is full";
    else
        other.emplace(run.store.store.filePath()).execute("BEGIN IMMEDIATE");
    awaited(run.store.vault.refresh());
    QCOMPARE(run.store.vault.state().problem, StoreProblem::EraseUnfinished);
    QVERIFY(!run.store.vault.state().errorText.isEmpty());
    QVERIFY(!run.store.status.isOpen());

    if (other)
        other->execute("ROLLBACK");
    run.secrets.isLocked = false;
    run.preferences.error.clear();
    awaited(run.store.vault.refresh());
    QCOMPARE(run.store.vault.state().status, VaultStatus::Unlocked);
    QCOMPARE(run.leftovers(), QStringList());
}

void TestLocalErase::beginsOnlyWhatANextStartWouldFinish()
{
    const QTemporaryDir folder;
    Run run(folder);
    run.saveSomething();
    run.preferences.error = "The disk is full";
    QCOMPARE(run.store.erase.begin(), "The disk is full");
    QVERIFY(!run.store.erase.isBegun());
    awaited(run.store.vault.refresh());
    QCOMPARE(run.store.connections.list().size(), 1);
}

void TestLocalErase::reachesAnotherCopyOfTheProgram_data()
{
    QTest::addColumn<CopyThat>("copy");
    QTest::newRow("that saves a profile") << CopyThat::Saves;
    QTest::newRow("that writes beside the UI thread") << CopyThat::WritesBeside;
    QTest::newRow("that the user comes back to") << CopyThat::IsLookedAt;
}

void TestLocalErase::reachesAnotherCopyOfTheProgram()
{
    QFETCH(CopyThat, copy);
    const QTemporaryDir folder;
    Run run(folder);
    run.saveSomething();
    Run other(folder, &run);
    awaited(other.store.vault.refresh());
    QCOMPARE(other.store.connections.list().size(), 1);
    QCOMPARE(run.store.erase.begin(), "");
    awaited(run.store.vault.refresh());

    // It still has the old key, with which nobody could read what it saves.
    other.secrets.entries = run.secrets.entries;
    other.preferences.values = run.preferences.values;
    const auto save = [&other] {
        return other.store.connections.addConnection({{"name", "New"}, {"type", "sqlite"}});
    };
    const auto write
        = [](SqliteDatabase &database) { return database.run("DELETE FROM query_history"); };
    if (copy == CopyThat::IsLookedAt)
        other.store.vault.followOtherCopies();
    else if (copy == CopyThat::WritesBeside)
        QVERIFY_THROWS_EXCEPTION(StoreErasedException,
                                 awaited(other.store.store.transactionBeside(write)));
    else
        QCOMPARE(save().outcome, WriteResult::Failed);
    QTRY_COMPARE(other.store.connections.list().size(), 0);
    QTRY_VERIFY(other.store.status.isOpen());
    QVERIFY(save().isOk());
    run.store.connections.load();
    QCOMPARE(run.store.connections.list().size(), 1);
    QCOMPARE(run.store.connections.unreadableCount(), 0);
}

QTEST_GUILESS_MAIN(TestLocalErase)
#include "tst_local_erase.moc"
