/*
 * Follows a vault through its life: set-up, unlocking, locking, password change, recovery and
 * starting fresh. Each Copy is one run of the program with its own preferences and key store, and
 * several of them on one folder act as successive starts that share just the file. Most tests lay
 * down a vault in the old format with saveVault, open a Copy and then look at the status, the
 * loaded key, the stored payload and the key store. Work that goes on behind a call, such as
 * sealing anew or filling the key store, is waited for with the QTRY macros.
 */
#include "store_fixture.h"

#include "flow/loose_threads.h"
#include "store/store_holders.h"
#include "store/vault/passphrase_cipher.h"
#include "store/vault/recovery_code.h"
#include "store/vault/recovery_sheet.h"
#include "store/vault/vault_actions.h"
#include "store/vault/vault_payload.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/kept_secret_store.h"
#include "testing/fixtures/standins.h"
#include "ui/fonts.h"

#include <QClipboard>
#include <QCoroTimer>
#include <QGuiApplication>
#include <QProcess>
#include <QSignalSpy>

#include <csignal>

using Entries = QHash<QString, QString>;

// The form in which the code is shown. Tests also type it in small letters and with other
// grouping, which must count as the same code.
static const QString oldCode = "ABCD-EFGH-JKLM-NPQR";

// What a key store holds when it can open the vault of saveVault by itself: the pair under which
// its connection is sealed.
static const Entries pairOfTestKey{{"db_encryption_key", deviceKeyText(testKey().key)},
                                   {"db_encryption_iv", deviceKeyText(testKey().iv)}};

struct StandInAccount : Account
{
    QString userId() const override { return "ada"; }
    QCoro::Task<QString> endOtherSessions() override { co_return error; }
    // Empty means that the account agreed; any other text is the reason why it did not.
    QString error;
};

struct StandInCloud : CloudVault
{
    QCoro::Task<CloudData> hasData() override
    {
        ++questions;
        // The pause makes the caller really suspend, so a second request can arrive while the
        // first is unanswered. The answer is taken from the field only afterwards.
        co_await QCoro::sleepFor(std::chrono::milliseconds(1));
        co_return data;
    }
    QCoro::Task<std::optional<QString>> recoverMasterPassword(QString) override
    {
        co_return "from the cloud";
    }
    QCoro::Task<QString> clear() override { co_return error; }
    QCoro::Task<OpenedCopy> opens(QString) override { co_return OpenedCopy{data}; }
    CloudData data = CloudData::No;
    QString error;
    int questions = 0;
};

// A run of the program.
struct Copy
{
    Copy(const QTemporaryDir &folder, const Entries &entries)
        : holders(folder.path(), &secrets, preferences)
    {
        // The entries arrive when the holders already exist, so they count from the first refresh
        // or unlock and not during construction.
        secrets.entries = entries;
    }

    // Returns an empty string when there is no vault row, which tests use to show that a draft
    // alone writes nothing.
    QString payload()
    {
        SqliteStatement row
            = holders.store.database().prepare("SELECT encrypted_payload FROM security_vault");
        return row.next() ? row.text(0) : QString();
    }

    // Members are built in the order of their declaration. The holders are handed the preferences
    // and the key store, so they must come last, and they are also the first to be destroyed.
    StandInPreferences preferences;
    MemorySecretStore secrets;
    StoreHolders holders;
};

// A saved profile behind a vault that earlier versions have sealed: it opens in no time.
static void saveVault(const QTemporaryDir &folder)
{
    // The connection is sealed with the key pair, the pair with the password, and the password
    // with the recovery code. So the code leads to the password and only through it to the data.
    LocalStore store(folder.path());
    EncryptionService encryption;
    encryption.setKeyMaterial(testKey());
    ConnectionDao(store, encryption)
        .insertConnection({{"id", "c"}, {"name", "Shop"}, {"type", ""}});
    const QString payload = R"({"key":"%1","iv":"%2","verifier":"v"})";
    store.database().run("INSERT INTO security_vault (id, encrypted_payload, updated_at,"
                         " recovery_encrypted_payload) VALUES (1, ?, '', ?)",
                         encryptWithPassphrase(
                             payload.arg(deviceKeyText(testKey().key), deviceKeyText(testKey().iv)),
                             "first password"),
                         encryptWithRecoveryCode("first password", oldCode));
}

class TestVault : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // With a remembered code the change keeps the old one; without it the change has to make and
    // show a new one.
    void survivesAChangeThatBreaksOff_data()
    {
        QTest::addColumn<bool>("remembersCode");
        QTest::newRow("code remembered") << true;
        QTest::newRow("new code") << false;
    }
    // Kills a password change at each of its steps in a process of its own. Whatever the moment,
    // exactly one of the two passwords must open the vault, a known recovery code must lead to
    // that password, and the connection must still be readable.
    void survivesAChangeThatBreaksOff()
    {
        QFETCH(bool, remembersCode);
        Entries entries = pairOfTestKey;
        entries["vault_remembered_master_password"] = "first password";
        if (remembersCode)
            entries["vault_sealed_recovery_code"]
                = encryptWithPassphrase(oldCode, "first password");
        // One step further each time, until the process comes to its end.
        for (int step = 0, exitCode = -1; exitCode != 0; ++step) {
            QTemporaryDir folder;
            saveVault(folder);
            // This key store lives in the folder, so the probe process works on the same entries
            // and its changes outlast the kill.
            KeptSecretStore kept(folder.path());
            kept.entries = entries;
            kept.keep();
            QProcess change;
            change.start(KORVEL_VAULT_PROBE, {folder.path(), QString::number(step)});
            QVERIFY(change.waitForFinished());
            exitCode = change.exitCode();
            // For a killed process QProcess gives the signal number as the exit code. Steps that
            // end in SIGKILL keep the loop going, and the first run that ends by itself with 0 is
            // the last.
            QCOMPARE(exitCode, change.exitStatus() == QProcess::CrashExit ? SIGKILL : 0);
            const QString shownCode = QString::fromUtf8(change.readAllStandardOutput()).trimmed();

            // The code is read, and the row written before anything else is.
            const bool isChanged = step > 1;
            // At step 0 no code has been shown and the old password counts. At step 1 the code is
            // out but the row is still the old one. From step 2 on the second password counts. The
            // key store is read from disk again, as the kill left it.
            Copy next(folder, KeptSecretStore(folder.path()).entries);
            const QString valid = isChanged ? "second password" : "first password";
            const QString other = isChanged ? "first password" : "second password";
            QVERIFY(!openVaultPayload(next.payload(), other));
            QCOMPARE(shownCode == oldCode, remembersCode && step > 0);
            // Before the change the old code must still work, even if a new one was already shown.
            // Afterwards it is the shown code that counts.
            QCOMPARE(next.holders.vaultService.recoverMasterPasswordLocally(isChanged ? shownCode
                                                                                      : oldCode),
                     valid);
            awaited(next.holders.vault.refresh());
            QCOMPARE(next.holders.connections.list().size(), 1);
            // With an empty key store nothing but the file and the password can help, so this
            // proves that the row is complete in itself.
            Copy bare(folder, {});
            QVERIFY(awaited(bare.holders.vault.unlockWithMasterPassword(valid)));
            QCOMPARE(bare.holders.connections.list().size(), 1);
        }
    }

    // Two pages may have worked out a vault each.
    void isMadeAndChangedByOneDraftOnly()
    {
        QTemporaryDir folder;
        Copy copy(folder, {});
        copy.secrets.isMissing = true;
        SecurityVaultService &service = copy.holders.vaultService;
        const VaultDraft draft = awaited(service.setUpVault("first password"));
        const VaultDraft late = awaited(service.setUpVault("other password"));
        QVERIFY(draft.key != late.key);
        // Working out a draft leaves the file alone; completeSetup is what writes it.
        QVERIFY(copy.payload().isEmpty());
        copy.holders.vault.completeSetup(draft);
        // The second draft has a different key. Written over the first, it would make whatever was
        // saved under the first key unreadable, so it is refused.
        QVERIFY_THROWS_EXCEPTION(VaultChangedException, copy.holders.vault.completeSetup(late));
        QCOMPARE(copy.holders.encryption.deviceKey(), draft.key);

        const VaultDraft change
            = awaited(service.changeMasterPassword("first password", "new one"));
        const VaultDraft lateChange
            = awaited(service.changeMasterPassword("first password", "another"));
        copy.holders.vault.completeSetup(change);
        // Both changes started from the same vault. After the first is written, the second rests
        // on a state that is gone and must not replace the newer password.
        QVERIFY_THROWS_EXCEPTION(VaultChangedException,
                                 copy.holders.vault.completeSetup(lateChange));
        QCOMPARE(copy.payload(), change.payload);
        QVERIFY_THROWS_EXCEPTION(InvalidMasterPasswordException,
                                 awaited(service.changeMasterPassword("first password", "x")));
        // The next start does not wait for a key store that is not there.
        QTRY_VERIFY(service.needsPassword());

        awaited(copy.holders.vault.startFresh());
        // Without a vault row this is reported as a change and not as a wrong password.
        QVERIFY_THROWS_EXCEPTION(VaultChangedException,
                                 awaited(copy.holders.vault.unlockWithMasterPassword("new one")));
    }

    void isClosedUntilItsPasswordIsTyped()
    {
        QTemporaryDir folder;
        saveVault(folder);
        Copy copy(folder, pairOfTestKey);
        awaited(copy.holders.vault.refresh());
        // Nobody has shown yet that a password would open it again.
        awaited(copy.holders.vault.lock());
        // So far the key store alone has opened it. Locking now could shut out a user who no
        // longer knows the password, so the request has no effect.
        QCOMPARE(copy.holders.vault.state().status, VaultStatus::Unlocked);
        QVERIFY(awaited(copy.holders.vault.unlockWithMasterPassword("first password")));
        awaited(copy.holders.vault.lock());
        QCOMPARE(copy.holders.vault.state().status, VaultStatus::Locked);
        QVERIFY(!copy.holders.encryption.isLoaded());
        copy.secrets.entries = pairOfTestKey; // whatever the key store still holds
        awaited(copy.holders.vault.refresh());
        // The right pair is back in the key store, yet the vault stays closed: a lock holds over a
        // new refresh until the password is typed.
        QCOMPARE(copy.holders.vault.state().status, VaultStatus::Locked);

        // The word may come while the next start is still opening it, with the key alone.
        QVERIFY(awaited(copy.holders.vault.unlockWithMasterPassword("first password")));
        Copy next(folder, pairOfTestKey);
        // The unlock before this took back the earlier lock, so the new start does try to open by
        // itself. The task is not awaited here, so that the lock overtakes it; the late opening
        // must not load the key again.
        auto opening = next.holders.vault.refresh();
        QVERIFY(next.holders.vault.state().status != VaultStatus::Unlocked);
        awaited(next.holders.vault.lock());
        QCOMPARE(next.holders.vault.state().status, VaultStatus::Locked);
        QVERIFY(!next.holders.encryption.isLoaded());
    }

    // They may come from a backup. Whoever has forgotten the password needs the key store.
    void goesByNoPreferencesOfAnotherTime()
    {
        QTemporaryDir folder;
        Copy copy(folder, {});
        copy.secrets.isLocked = true;
        copy.holders.vault.completeSetup(awaited(copy.holders.vaultService.setUpVault("password")));
        QTRY_VERIFY(copy.holders.vaultService.needsPassword());
        awaited(copy.holders.vault.lock());
        const auto backup = copy.preferences.values;
        copy.secrets.isLocked = false;
        QVERIFY(awaited(copy.holders.vault.unlockWithMasterPassword("password")));
        // The pair and the remembered password. While the key store was locked none of them could
        // be stored.
        QTRY_COMPARE(copy.secrets.entries.size(), 3);

        Copy next(folder, copy.secrets.entries);
        // These preferences still say that a password is needed and date from a locked vault. The
        // file and the key store have moved on since, and they decide.
        next.preferences.values = backup;
        awaited(next.holders.vault.refresh());
        QCOMPARE(next.holders.vault.state().status, VaultStatus::Unlocked);
        QCOMPARE(next.secrets.entries, copy.secrets.entries);
    }

    // Which noted that among the preferences. The key store may have kept the key.
    void staysClosedWhereAnEarlierVersionHasClosedIt()
    {
        QTemporaryDir folder;
        saveVault(folder);
        // Takes away the table that the older file did not have, so the note in the preferences is
        // all that tells of the lock.
        LocalStore(folder.path()).database().execute("DROP TABLE file_state");
        Copy copy(folder, pairOfTestKey);
        copy.preferences.values["vault_closed"] = true;
        awaited(copy.holders.vault.refresh());
        QCOMPARE(copy.holders.vault.state().status, VaultStatus::Locked);
        QVERIFY(awaited(copy.holders.vault.unlockWithMasterPassword("first password")));
        // The pair was there from the beginning; the third entry is the password, remembered once
        // it has been typed.
        QTRY_COMPARE(copy.secrets.entries.size(), 3);

        Copy next(folder, copy.secrets.entries);
        awaited(next.holders.vault.refresh());
        // This start has empty preferences and opens by itself, so the unlock has lifted the lock
        // for the file too.
        QCOMPARE(next.holders.vault.state().status, VaultStatus::Unlocked);
    }

    // Nobody could open any more what the account has under it.
    void keepsAPasswordThatCannotBeNoted()
    {
        QTemporaryDir folder;
        saveVault(folder);
        Copy copy(folder, pairOfTestKey);
        awaited(copy.holders.vault.refresh());
        // A time of the last sync marks the vault as one that the account holds as well, so a
        // change of password has to be noted for it.
        copy.holders.store.database().execute(
            "UPDATE security_vault SET sync_last_cloud_updated_at = 'yesterday'");
        const VaultDraft change
            = awaited(copy.holders.vaultService.changeMasterPassword("first password", "new one"));
        copy.preferences.error = "The disk is full";
        QVERIFY_THROWS_EXCEPTION(StoreError, copy.holders.vault.completeSetup(change));
        // The failed note must undo the whole change. If the new password stayed in the row alone,
        // the file and the account would part ways.
        QVERIFY(openVaultPayload(copy.payload(), "first password"));
    }

    void sealsOldPayloadsAnew()
    {
        QTemporaryDir folder;
        saveVault(folder);
        Copy copy(folder, {});
        // A wrong password is an ordinary answer and gives false, not an exception.
        QVERIFY(!awaited(copy.holders.vault.unlockWithMasterPassword("wrong")));
        QVERIFY(awaited(copy.holders.vault.unlockWithMasterPassword("first password")));
        // The unlock does not wait for the new sealing, which follows behind it. The key inside
        // must stay the same, or the saved connection would be lost.
        QTRY_VERIFY(!isOldVaultPayload(copy.payload()));
        QCOMPARE(openVaultPayload(copy.payload(), "first password"), testKey());
        // The sealed password was renewed along with the payload, and the code still opens it when
        // typed in small letters with a space in the middle.
        QCOMPARE(copy.holders.vaultService.recoverMasterPasswordLocally("abcdefgh jklmnpqr"),
                 "first password");
        // The key store had none, so it keeps the pair from now on.
        QTRY_COMPARE(copy.secrets.entries.size(), 3);
    }

    void changesThePasswordRightBehindTheFirstOpening()
    {
        QTemporaryDir folder;
        saveVault(folder);
        Copy copy(folder, {});
        QVERIFY(awaited(copy.holders.vault.unlockWithMasterPassword("first password")));
        QVERIFY(isOldVaultPayload(copy.payload()));
        // Sealing anew may replace the row while the change is being worked out. That must not
        // make the draft count as outdated, nor may the old password return afterwards.
        copy.holders.vault.completeSetup(
            awaited(copy.holders.vaultService.changeMasterPassword("first password", "new one")));
        QCOMPARE(openVaultPayload(copy.payload(), "new one"), testKey());
    }

    void leavesTheKeyOfOtherDataAlone()
    {
        QTemporaryDir folder;
        saveVault(folder);
        const Entries theirs{{"db_encryption_key", deviceKeyText(otherKey().key)},
                             {"db_encryption_iv", deviceKeyText(otherKey().iv)}};
        Copy copy(folder, theirs);
        awaited(copy.holders.vault.refresh());
        // The stored pair is a valid one but not the vault's, so it must not be loaded: rows saved
        // with it could not be read by the vault's key.
        QCOMPARE(copy.holders.vault.state().status, VaultStatus::Locked);
        QVERIFY(awaited(copy.holders.vault.unlockWithMasterPassword("first password")));
        QCOMPARE(copy.holders.connections.list().size(), 1);
        Entries expected = theirs;
        expected.insert("vault_remembered_master_password", "first password");
        // Just the password is added. The foreign pair stays, since overwriting it would cost the
        // other data its key.
        QTRY_COMPARE(copy.secrets.entries, expected);

        // The password that it remembers opens the next start.
        Copy next(folder, copy.secrets.entries);
        awaited(next.holders.vault.refresh());
        QCOMPARE(next.holders.encryption.deviceKey(), testKey());
        QCOMPARE(next.secrets.entries, expected);
    }

    void knowsItsKeyWithNothingSaved()
    {
        QTemporaryDir folder;
        saveVault(folder);
        awaited(Copy(folder, pairOfTestKey).holders.vault.refresh());
        Copy emptied(folder, pairOfTestKey);
        // With the connection gone there is no sealed row left on which to try a key. The vault
        // must still tell its own pair from another, which the run before this one had the chance
        // to note.
        emptied.holders.store.clearAllData();
        awaited(emptied.holders.vault.refresh());
        QCOMPARE(emptied.holders.vault.state().status, VaultStatus::Unlocked);
        Copy elsewhere(folder,
                       {{"db_encryption_key", deviceKeyText(otherKey().key)},
                        {"db_encryption_iv", deviceKeyText(otherKey().iv)}});
        awaited(elsewhere.holders.vault.refresh());
        QCOMPARE(elsewhere.holders.vault.state().status, VaultStatus::Locked);
    }

    void startsFreshOnlyWhenTheAccountFollows()
    {
        QTemporaryDir folder;
        saveVault(folder);
        Copy copy(folder, pairOfTestKey);
        StandInAccount account;
        StandInCloud cloud;
        copy.holders.cloud.account = &account;
        copy.holders.cloud.vault = &cloud;
        SqliteDatabase &database = copy.holders.store.database();
        database.execute("INSERT INTO query_history (connection_name, query, status, duration_ms,"
                         " executed_at) VALUES ('Shop', 'SELECT 1', 'success', 1, '')");
        // First the account and then the cloud refuses. Either way the vault and the key store
        // must be untouched, since starting fresh here alone would leave the account with a vault
        // that this device has given up.
        for (QString *error : {&account.error, &cloud.error}) {
            *error = "offline";
            QVERIFY_THROWS_EXCEPTION(StoreError, awaited(copy.holders.vault.startFresh()));
            QVERIFY(copy.holders.vaultService.isVaultEstablished());
            QCOMPARE(copy.secrets.entries, pairOfTestKey);
            error->clear();
        }
        awaited(copy.holders.vault.startFresh());
        QCOMPARE(copy.holders.vault.state().status, VaultStatus::NeedsSetup);
        QTRY_VERIFY(copy.secrets.entries.isEmpty());
        QVERIFY(!copy.holders.vaultService.isVaultEstablished());
        QVERIFY(!database.prepare("SELECT 1 FROM connections_table").next());
        // The history is not sealed with the key, so it outlives the fresh start, while the
        // connections, unreadable without the key, are removed.
        QVERIFY(database.prepare("SELECT 1 FROM query_history").next());

        // Whoever goes back gets a key that the machine keeps.
        awaited(copy.holders.vault.continueWithoutVault());
        QCOMPARE(copy.holders.vault.state().status, VaultStatus::Unlocked);
        // Only the pair: without a vault there is no password to remember. The key is a new one,
        // as the old was thrown away.
        QCOMPARE(copy.secrets.entries.size(), 2);
        QVERIFY(copy.holders.encryption.deviceKey() != testKey());

        QCOMPARE(awaited(copy.holders.vault.chooseVaultSetupMode()), VaultSetupMode::Create);
        cloud.data = CloudData::Unreachable;
        // No answer must not be taken for an empty account, so no mode is chosen. A clear no leads
        // to Create and a clear yes to LinkCloud.
        QCOMPARE(awaited(copy.holders.vault.chooseVaultSetupMode()), std::nullopt);
        cloud.data = CloudData::Yes;
        QCOMPARE(awaited(copy.holders.vault.chooseVaultSetupMode()), VaultSetupMode::LinkCloud);
    }

    // What is saved from then on would have a key that nobody keeps.
    void staysThrownAwayBehindALateUnlock()
    {
        QTemporaryDir folder;
        saveVault(folder);
        Copy copy(folder, {});
        // Started but not awaited, so that the fresh start finishes first. The unlock then finds
        // its vault gone and has to give false without loading the key it worked out.
        auto unlocking = copy.holders.vault.unlockWithMasterPassword("first password");
        awaited(copy.holders.vault.startFresh());
        QVERIFY(!awaited(std::move(unlocking)));
        QVERIFY(!copy.holders.encryption.isLoaded());
        QCOMPARE(copy.holders.vault.state().status, VaultStatus::NeedsSetup);
    }

    void writesTheRecoverySheet()
    {
        // The text is drawn into the PDF with these fonts, so they have to be loaded before it is
        // built.
        loadFonts();
        QTemporaryDir folder;
        QFile file(folder.filePath("sheet.pdf"));
        QVERIFY(file.open(QIODevice::WriteOnly));
        file.write(buildRecoveryPdf(QDateTime({2026, 5, 4}, {13, 14, 15, 16}), oldCode));
        file.close();
        const QString text = runTool("pdftotext", {"-layout", file.fileName(), "-"});
        QStringList lines;
        for (const QString &line : text.split('\n')) {
            // The layout mode pads lines and leaves empty ones, so just the trimmed text and its
            // order are compared.
            if (!line.trimmed().isEmpty())
                lines.append(line.trimmed());
        }
        QCOMPARE(lines,
                 (QStringList{"KORVEL Security Vault Recovery", "Created: 2026-05-04T13:14:15.016",
                              "Recovery Code", oldCode, "Important",
                              "Store this code offline in a safe place.",
                              "Use it to recover access if you forget your Master Password.",
                              "KORVEL cannot recover this code or your Master Password.",
                              "Never share this code with anyone.",
                              "Zero-knowledge end-to-end encryption - KORVEL"}));
        const QString information = runTool("pdfinfo", {file.fileName()});
        QVERIFY2(information.contains(QRegularExpression("Pages: +1\n"))
                     && information.contains("(A4)"),
                 qPrintable(information));
    }

    void tellsWhatBecameOfTheCode()
    {
        QTemporaryDir folder;
        Copy copy(folder, {});
        StandInCloud cloud;
        cloud.data = CloudData::Unreachable;
        copy.holders.cloud.vault = &cloud;
        UiHolders ui(copy.preferences, nullptr, nullptr);
        VaultActions actions(copy.holders.vault, copy.holders.vaultService, copy.holders.cloud, ui);
        awaited(copy.holders.vault.refresh());

        actions.copyRecoveryCode("abcdefghjklmnpqr");
        // The code is put into its shown form before it is copied, whatever form it came in.
        QCOMPARE(QGuiApplication::clipboard()->text(), oldCode);
        const QString sheet = folder.filePath("sheet.pdf");
        actions.saveRecoveryPdf(oldCode, sheet);
        QTRY_COMPARE(ui.snackBar.text(), "Saved to " + sheet);
        // The sheet holds the code in plain text, so neither the group nor others may read the
        // file.
        QVERIFY(!(QFile::permissions(sheet) & (QFile::ReadGroup | QFile::ReadOther)));
        actions.saveRecoveryPdf(oldCode, folder.filePath("none/sheet.pdf"));
        QTRY_VERIFY(ui.snackBar.text().startsWith("Failed to save PDF: "));

        // The account may have a vault already: nobody makes a second one.
        actions.openVaultSetupFromSettings();
        // The second request comes while the cloud is still thinking about the first. It must be
        // dropped, which the single question below confirms.
        actions.openVaultSetupFromSettings();
        QTRY_VERIFY(ui.snackBar.text().startsWith("KORVEL could not check whether your account"));
        QVERIFY(!copy.holders.vaultService.isVaultEstablished());
        QCOMPARE(cloud.questions, 1);
    }

    void keepsTheVaultWhereTheAccountCannotFollow()
    {
        QTemporaryDir folder;
        saveVault(folder);
        Copy copy(folder, pairOfTestKey);
        StandInAccount account;
        StandInCloud cloud;
        copy.holders.cloud.account = &account;
        copy.holders.cloud.vault = &cloud;
        UiHolders ui(copy.preferences, nullptr, nullptr);
        VaultActions actions(copy.holders.vault, copy.holders.vaultService, copy.holders.cloud, ui);
        awaited(copy.holders.vault.refresh());
        // Kept to show that a refused replacement leaves the row the same to the last character.
        const QString before = copy.payload();

        VaultForm form;
        form.replacesAccount = true;
        const QSignalSpy done(&form, &VaultForm::done);
        constexpr int patience = 60'000;
        actions.createVault(&form, "new password", "new password");
        // The code appears once the draft is worked out, which takes long on a slow machine
        // because the key derivation is costly on purpose.
        QTRY_VERIFY_WITH_TIMEOUT(!form.recoveryCode().isEmpty() && !form.isBusy(), patience);
        account.error = "offline";
        actions.completeSetup(&form);
        QTRY_VERIFY(!form.isBusy());
        QVERIFY2(ui.snackBar.text().startsWith("Nothing was changed"),
                 qPrintable(ui.snackBar.text()));
        QCOMPARE(copy.payload(), before);
        QCOMPARE(done.size(), 0);

        account.error.clear();
        // The form still has its draft, so the user can try again with the same recovery code and
        // need not write down another.
        actions.completeSetup(&form);
        QTRY_COMPARE(done.size(), 1);
        QVERIFY(awaited(copy.holders.vaultService.isMasterPassword("new password")));
    }

    void knowsOfAVaultMadeOverOpenData()
    {
        QTemporaryDir folder;
        Copy copy(folder, {});
        VaultNotifier &vault = copy.holders.vault;
        UiHolders ui(copy.preferences, nullptr, nullptr);
        const VaultActions actions(vault, copy.holders.vaultService, copy.holders.cloud, ui);
        awaited(vault.continueWithoutVault());
        QTRY_COMPARE(vault.state().status, VaultStatus::Unlocked);
        // Open data without a vault has the status Unlocked too, so hasVault cannot go by the
        // status alone.
        QVERIFY(!actions.hasVault());
        vault.completeSetup(awaited(copy.holders.vaultService.setUpVault("a password")));
        QVERIFY(actions.hasVault());
    }

    void takesTheRecoveryCodeForTheCurrentPassword()
    {
        QTemporaryDir folder;
        saveVault(folder);
        Copy copy(folder, {});
        copy.secrets.isMissing = true;
        UiHolders ui(copy.preferences, nullptr, nullptr);
        VaultActions actions(copy.holders.vault, copy.holders.vaultService, copy.holders.cloud, ui);
        awaited(copy.holders.vault.refresh());
        VaultForm form;
        actions.unlockWithRecoveryCode(&form, oldCode);
        // Each guess is made to cost its time.
        constexpr int patience = 60'000;
        QTRY_VERIFY_WITH_TIMEOUT(!form.isBusy(), patience);
        QCOMPARE(copy.holders.vault.state().status, VaultStatus::Unlocked);
        // Waits until the old payload is sealed anew, so that the changes below start from a
        // settled row.
        QTRY_VERIFY_WITH_TIMEOUT(!isOldVaultPayload(copy.payload()), patience);

        const QSignalSpy done(&form, &VaultForm::done);
        actions.changeMasterPassword(&form, "ABCD-EFGH-JKLM-2222", "new password", "new password");
        QTRY_VERIFY_WITH_TIMEOUT(!form.isBusy(), patience);
        // The code has the right form but is not the one of this vault, so the change fails with a
        // message and without the done signal.
        QVERIFY(ui.snackBar.text().startsWith("Could not decrypt your vault with this key."));
        actions.changeMasterPassword(&form, "abcdefghjklmnpqr", "new password", "new password");
        QTRY_VERIFY_WITH_TIMEOUT(!form.isBusy(), patience);
        // One signal for two attempts, so it belongs to the second.
        QCOMPARE(done.size(), 1);

        Copy next(folder, {});
        // The change keeps the code that was typed: it now leads to the new password, and the
        // user's sheet stays valid.
        QCOMPARE(next.holders.vaultService.recoverMasterPasswordLocally(oldCode), "new password");
        QVERIFY(awaited(next.holders.vault.unlockWithMasterPassword("new password")));
        QCOMPARE(next.holders.connections.list().size(), 1);
    }

    void leavesAloneWhoDeclinedTheKeyStore()
    {
        QTemporaryDir folder;
        saveVault(folder);
        Copy copy(folder, pairOfTestKey);
        copy.secrets.isLocked = true;
        awaited(copy.holders.vault.refresh());
        QCOMPARE(copy.secrets.calls, 1);
        QVERIFY(awaited(copy.holders.vault.unlockWithMasterPassword("first password")));
        QTRY_VERIFY(copy.holders.vaultService.needsPassword());
        // The key store was asked once and refused. Storing the key after the unlock would ask the
        // user again, so it is left out and the need for a password is noted instead.
        QCOMPARE(copy.secrets.calls, 1);

        Copy next(folder, pairOfTestKey);
        next.preferences.values = copy.preferences.values;
        // Built when the preferences are already in place, unlike the holders inside the Copy, so
        // this start knows of the refusal from its beginning.
        StoreHolders later(folder.path(), &next.secrets, next.preferences);
        next.secrets.isLocked = true;
        awaited(later.vault.refresh());
        QCOMPARE(later.vault.state().problem, StoreProblem::KeyStoreLocked);
        // The problem is reported from the note, without a prompt. Only an explicit retry asks the
        // key store again.
        QCOMPARE(next.secrets.calls, 0);
        awaited(later.vault.retry());
        QCOMPARE(next.secrets.calls, 1);
        // Whoever has unlocked it elsewhere is not asked for anything.
        next.secrets.isLocked = false;
        awaited(later.vault.refresh());
        QCOMPARE(later.vault.state().status, VaultStatus::Unlocked);
    }

    void asksNoKeyStoreThatNeverHadTheKey()
    {
        QTemporaryDir folder;
        saveVault(folder);
        Copy copy(folder, {});
        copy.secrets.isLocked = true;
        awaited(copy.holders.vault.refresh());
        awaited(copy.holders.vault.startFresh());
        // So that the set-up does not promise to open by itself.
        QCOMPARE(copy.holders.vault.state().problem, StoreProblem::KeyStoreLocked);
        copy.holders.vault.completeSetup(awaited(copy.holders.vaultService.setUpVault("password")));
        QTRY_VERIFY(copy.holders.vaultService.needsPassword());

        Copy next(folder, {});
        next.preferences.values = copy.preferences.values;
        StoreHolders later(folder.path(), &next.secrets, next.preferences);
        next.secrets.isLocked = true;
        awaited(later.vault.refresh());
        QCOMPARE(later.vault.state().status, VaultStatus::Locked);
        // No key was ever put into the key store, so its lock keeps nothing back. The user is
        // asked for the password and not told of a problem that retrying could not solve.
        QCOMPARE(later.vault.state().problem, StoreProblem::None);
        // Once it takes the key, it counts again.
        next.secrets.isLocked = false;
        QVERIFY(awaited(later.vault.unlockWithMasterPassword("password")));
        QTRY_COMPARE(next.secrets.entries.size(), 3);
        // Opens by itself again, so the earlier refusal is forgotten as soon as the key store has
        // taken the key.
        StoreHolders last(folder.path(), &next.secrets, next.preferences);
        awaited(last.vault.refresh());
        QCOMPARE(last.vault.state().status, VaultStatus::Unlocked);
    }

    void callsAPasswordWrongNoLongerThanItIs()
    {
        VaultForm form;
        QVERIFY(!form.check("short", ""));
        // Takes back just what the new text has put right: the password is long enough now, but
        // "long" does not match it, so the mismatch stays.
        form.forgetMendedErrors("long enough", "long");
        QCOMPARE(form.passwordError(), "");
        QCOMPARE(form.confirmationError(), "vault_password_mismatch");
        form.forgetMendedErrors("long enough", "long enough");
        QCOMPARE(form.confirmationError(), "");
    }
};

static int runTests(int argc, char *argv[])
{
    // A GUI application, since the tests use the clipboard and draw text with fonts. It is local
    // to this function, so it and the test are gone before leaveProgram is called with the result.
    const QGuiApplication app(argc, argv);
    TestVault test;
    return QTest::qExec(&test, argc, argv);
}

// A derivation that nobody waits for may still run on a busy machine.
int main(int argc, char *argv[])
{
    return leaveProgram(runTests(argc, argv));
}
#include "tst_vault.moc"
