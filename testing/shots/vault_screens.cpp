/*
 * Shows the pages that can meet a user at the start: onboarding, vault setup, unlocking and the
 * app lock, together with the dialogs that change the password or the PIN. For the start pages,
 * startWith creates a ClosedStore, lets a function alter its preferences, secrets or database, and
 * only then starts the app on it. What the app shows first follows from that state, so the changes
 * have to come before the start. The remaining shots open a page or dialog directly on the stage.
 */
#include "closed_store.h"

#include "store/vault/recovery_code.h"
#include "store/vault/vault_payload.h"
#include "testing/fixtures/awaited.h"

using namespace Qt::StringLiterals;

// The first pages that a start may show.

static std::function<void(ShotStage &)> startWith(std::function<void(ClosedStore &)> prepare,
                                                  std::function<void(ShotStage &)> use = {})
{
    return [prepare, use](ShotStage &stage) {
        // The stage keeps the store, since the started app goes on using it after this function
        // has returned.
        ClosedStore &store = stage.keep(std::make_shared<ClosedStore>());
        prepare(store);
        store.start(stage);
        stage.wait(300);
        // Without a further step the shot shows the first page as it stands after the wait.
        if (use)
            use(stage);
    };
}

// Replaces all preferences with the single note that onboarding is done, so the start skips the
// introduction and goes on to the vault.
static void forgetUser(ClosedStore &store)
{
    store.preferences.values = {{"onboarding_completed", true}};
}

// The vault's keys cannot be kept in a key store here, so the start asks for a password instead.
static void loseKeyStore(ClosedStore &store)
{
    forgetUser(store);
    store.secrets.isMissing = true;
}

// Puts a finished vault into the database, so that the start has to unlock it. The keys are sealed
// with the password, and the password is in turn encrypted with the recovery code. Either secret
// therefore opens the vault: the code yields the password, and the password yields the keys.
static void closeVault(ClosedStore &store)
{
    store.holders.store.database().run(
        "INSERT INTO security_vault (id, encrypted_payload, updated_at,"
        " recovery_encrypted_payload) VALUES (1, ?, '', ?)",
        sealVaultPayload(generateDeviceKeyMaterial(), u"correct horse"_s),
        encryptWithRecoveryCode(u"correct horse"_s, u"ABCD-EFGH-JKLM-NPQR"_s));
}

// The same vault, but with a key store that exists and is locked, in contrast to the missing one
// in loseKeyStore.
static void closeVaultWithLockedKeys(ClosedStore &store)
{
    closeVault(store);
    store.secrets.isLocked = true;
}

static void choosePassword(ShotStage &stage)
{
    // The tab parts the password from its repetition; both have to agree for Continue to lead on.
    stage.type(u"correct horse\tcorrect horse"_s);
    stage.press(u"Continue"_s);
    stage.wait(1500);
}

static const ShotSource introduction("onboarding-1", startWith([](ClosedStore &store) {
                                         // With no preferences left, onboarding does not count as
                                         // completed and the introduction appears.
                                         store.preferences.values.clear();
                                     }));
static const ShotSource tabs("onboarding-2",
                             startWith([](ClosedStore &store) { store.preferences.values.clear(); },
                                       [](ShotStage &stage) {
                                           stage.press(u"Continue"_s);
                                           stage.wait(600);
                                       }));
static const ShotSource syncing("onboarding-3", [](ShotStage &stage) {
    // The account service is set before the start, so the onboarding pages find it configured. The
    // address is a placeholder.
    stage.program.account.setBackend({.address = QUrl(u"https://example.com"_s), .key = u"key"_s});
    startWith([](ClosedStore &store) { store.preferences.values.clear(); },
              [](ShotStage &stage) {
                  // Two presses of Continue lead from the first page to the third, each with time
                  // for the change of page.
                  for (int page = 1; page < 3; ++page) {
                      stage.press(u"Continue"_s);
                      stage.wait(600);
                  }
              })(stage);
});
// This shot and the next have the same start. The first is taken after 300 ms, the second after
// 2300 ms, when the preparation has had time to finish.
static const ShotSource preparing("vault-welcome", startWith(forgetUser));
static const ShotSource ready("vault-welcome-ready",
                              startWith(forgetUser, [](ShotStage &stage) { stage.wait(2000); }));
static const ShotSource slow("vault-waiting",
                             startWith(
                                 [](ClosedStore &store) {
                                     forgetUser(store);
                                     // The key store neither answers nor fails, so the start is
                                     // still waiting after 2500 ms in all.
                                     store.secrets.isSilent = true;
                                 },
                                 [](ShotStage &stage) { stage.wait(2200); }));

static const ShotSource setup("vault-setup-no-key-store", startWith(loseKeyStore));
static const ShotSource mismatch("vault-setup-errors",
                                 startWith(loseKeyStore, [](ShotStage &stage) {
                                     // Neither long nor repeated, so Continue brings up the errors
                                     // instead of the next page.
                                     stage.type(u"short"_s);
                                     stage.press(u"Continue"_s);
                                 }));
static const ShotSource code("vault-code", startWith(loseKeyStore, choosePassword));
// Opened directly on the stage's own store, in contrast to the setup that a start without a key
// store leads to.
static const ShotSource create("vault-setup", [](ShotStage &stage) {
    stage.showPage(moduleFile(u"Store", u"VaultSetupScreen"));
});
static const ShotSource migrate("vault-setup-migrate", [](ShotStage &stage) {
    stage.showPage(moduleFile(u"Store", u"VaultSetupScreen"), {{u"migrates"_s, true}});
});

static const ShotSource unlock("vault-unlock", startWith(closeVault));
static const ShotSource unlockLocked("vault-unlock-locked", startWith(closeVaultWithLockedKeys));
static const ShotSource wrong("vault-unlock-wrong", startWith(closeVault, [](ShotStage &stage) {
                                  // Differs from the password that closeVault used, so unlocking
                                  // fails; the wait covers the attempt.
                                  stage.type(u"battery"_s);
                                  stage.press(u"Unlock"_s);
                                  stage.wait(1500);
                              }));
static const ShotSource recover("vault-recover", startWith(closeVault, [](ShotStage &stage) {
                                    stage.press(u"Forgot password? Use recovery code"_s);
                                }));
static const ShotSource fresh("vault-start-fresh", startWith(closeVault, [](ShotStage &stage) {
                                  stage.press(u"Lost everything? Start with a new vault"_s);
                              }));

static const ShotSource change("vault-change", [](ShotStage &stage) {
    stage.showPage(moduleFile(u"Store", u"ChangeEncryptionKeyPage"));
});
// The page gets the recovery code from its caller, as when a user has forgotten the password and
// came in by code.
static const ShotSource changeByCode("vault-change-by-code", [](ShotStage &stage) {
    stage.showPage(moduleFile(u"Store", u"ChangeEncryptionKeyPage"),
                   {{u"recoveryCode"_s, u"ABCD-EFGH-JKLM-NPQR"_s}});
});
static const ShotSource changeForm("vault-change-form", [](ShotStage &stage) {
    stage.showPage(moduleFile(u"Store", u"ChangeEncryptionKeyPage"));
    stage.press(u"Change password"_s);
});
// The title and the description are passed as keys of texts, not as the texts themselves. The code
// is fixed, so the picture stays the same on each run.
static const ShotSource changedCode("vault-change-code", [](ShotStage &stage) {
    stage.showPage(moduleFile(u"Store", u"RecoveryDialog"),
                   {{u"code"_s, u"ABCD-EFGH-JKLM-NPQR"_s},
                    {u"titleKey"_s, u"e2e_change_recovery_title"_s},
                    {u"descriptionKey"_s, u"vault_change_recovery_desc"_s}});
});

// Turns on the app lock. It takes both parts: the preference says that there is a lock, and the
// secret holds the PIN to compare with. Other preferences of the store are kept.
static void lockStart(ClosedStore &store)
{
    store.preferences.values["security_app_lock_enabled"] = true;
    store.secrets.entries["security_app_lock_pin"] = "4711";
}

// Two digits of a four-digit PIN, so the entry is still unfinished.
static const ShotSource lock("lock",
                             startWith(lockStart, [](ShotStage &stage) { stage.type(u"12"_s); }));
static const ShotSource wrongPin("lock-wrong", startWith(lockStart, [](ShotStage &stage) {
                                     // As long as the stored PIN but different from it, so the
                                     // comparison takes place and fails.
                                     stage.type(u"1234"_s);
                                     stage.wait(600);
                                 }));
static const ShotSource silentLock("lock-key-store",
                                   startWith(
                                       [](ClosedStore &store) {
                                           lockStart(store);
                                           // The same digits as in the shot before, but now the
                                           // stored PIN is out of reach, so the page cannot tell
                                           // whether they are right.
                                           store.secrets.isLocked = true;
                                       },
                                       [](ShotStage &stage) {
                                           stage.type(u"1234"_s);
                                           stage.wait(600);
                                       }));

static const ShotSource newPin("pin-setup", [](ShotStage &stage) {
    stage.holders.dialogs.show(moduleFile(u"Shell", u"SetupPinDialog"));
    stage.wait(100);
    // Only two digits are typed before saving, which shows how the dialog answers an incomplete
    // PIN.
    stage.type(u"12"_s);
    stage.press(u"Save PIN"_s);
});
static const ShotSource oldPin("pin-disable", [](ShotStage &stage) {
    stage.holders.dialogs.show(moduleFile(u"Shell", u"DisablePinDialog"));
});
static const ShotSource clearData("clear-data", [](ShotStage &stage) {
    stage.holders.dialogs.show(moduleFile(u"Shell", u"ClearAppDataDialog"));
    stage.press(u"Saved / Bookmarked Queries"_s);
});
static const ShotSource confirmClear("clear-data-confirm", [](ShotStage &stage) {
    stage.holders.dialogs.show(moduleFile(u"Shell", u"ClearAppDataDialog"));
    stage.press(u"Clear All Data"_s);
    // Leads to the question before the clearing. Nothing answers it, so no data is cleared.
    stage.press(u"Clear Selected"_s);
});
