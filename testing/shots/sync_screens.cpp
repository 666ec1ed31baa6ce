/*
 * Brings the app into one state of cloud sync or vault setup after another and pairs each state
 * with the name of a shot. The functions that signedIn returns prepare a local store, sign in to
 * the test backend and sync, then open a page and run an optional last step. Several of these last
 * steps change the backend's tables directly and sync again, so that the app meets the trouble the
 * way it would in real use. The backend is one shared instance, so a step that makes it fail has
 * to end the failure itself.
 */
#include "shot.h"

#include "store/vault/passphrase_cipher.h"
#include "testing/backend/test_account.h"
#include "ui/module_file.h"

using namespace Qt::StringLiterals;

// The pages of cloud sync and of its encryption, against an account service of their own.

static const QString email = u"ann.example@example.com"_s;
static const QString masterPassword = u"correct horse"_s;

// What differs between the signed-in shots. Left as it is, it means a finished vault, a first
// sync, the cloud sync page and no further step.
struct SyncShot
{
    bool hasVault = true;
    HomeSections::Index section = HomeSections::CloudSync;
    // May stay empty. Callers test it first, because calling an empty std::function throws.
    std::function<void(ShotStage &)> use = {};
};

static void saveConnection(ShotStage &stage, const QString &name)
{
    stage.program.store.connections.addConnection({{"name", name}, {"type", "postgresql"}});
}

// The first wait ends with the sync itself, the second gives the page time to show the outcome.
static void sync(ShotStage &stage)
{
    awaited(stage.program.sync.syncNow());
    stage.wait(200);
}

static std::function<void(ShotStage &)> signedIn(const SyncShot &shot)
{
    // The shot is captured by value: the argument is a temporary that is gone long before the
    // returned function runs.
    return [shot](ShotStage &stage) {
        AppContext &program = stage.program;
        program.account.setBackend(testBackendSettings());
        awaited(program.store.vault.refresh());
        for (const QString &name : {u"Orders"_s, u"Customers"_s, u"Reports"_s})
            saveConnection(stage, name);
        // The vault is set up before the sign-in, so that the account meets a device that already
        // has its keys.
        if (shot.hasVault)
            program.store.vault.completeSetup(
                awaited(program.store.vaultService.setUpVault(masterPassword)));
        signInAnew(program.account, email);
        if (shot.hasVault)
            sync(stage);
        stage.showHome(shot.section);
        stage.wait(400);
        if (!shot.hasVault) // the wizard has opened by itself
            stage.press(u"Back"_s);
        // Runs after the first sync and with the page already open, so a step can break what was
        // synced and press buttons that are on screen.
        if (shot.use)
            shot.use(stage);
        stage.wait(300);
    };
}

// Replaces the vault backup on the backend with one encrypted under a different password. The
// local vault keeps masterPassword, so the two no longer match when the sync compares them.
static void takeAwayPassword(ShotStage &stage)
{
    TestBackend::instance().query(
        u"UPDATE vault_recovery_backups SET encrypted_vault_payload = '%1'"_s.arg(
            encryptWithPassphrase(u"{\"verifier\":\"v\"}"_s, u"another"_s)));
    sync(stage);
}

// Empties the backend's table while the three local connections stay, which leaves the device with
// entries that the account no longer has.
static void loseEntries(ShotStage &stage)
{
    TestBackend::instance().query(u"DELETE FROM connections"_s);
    sync(stage);
}

static void goOffline(ShotStage &stage)
{
    TestBackend::instance().fail(u"/"_s, TestBackend::Html, 0, 100);
    // Saved while requests fail, so there is a local change that the backend has not received.
    saveConnection(stage, u"New"_s);
    sync(stage);
    // Without this the shared backend could go on failing for the shots that come after this one.
    TestBackend::instance().stopFailing();
}

// Makes part of the entries unreadable. Customers and Orders sort before P and get details under
// another password, Reports sorts after it and stays readable, so two of three entries are closed.
static void closeEntries(ShotStage &stage)
{
    TestBackend::instance().query(
        u"UPDATE connections SET encrypted_details = '%1' WHERE name < 'P'"_s.arg(
            encryptWithPassphrase(u"{}"_s, u"another"_s)));
    sync(stage);
}

static std::function<void(ShotStage &)> page(QStringView name)
{
    // The view does not own its characters, so they are copied into a QString that lives as long
    // as the returned function.
    return [name = name.toString()](ShotStage &stage) {
        stage.showPage(moduleFile(u"Sync", name));
        stage.wait(200);
    };
}

// Opens the vault setup page without a sign-in or a sync; the properties alone decide what it
// shows. With usesCode it goes on to the entry by recovery code.
static std::function<void(ShotStage &)> vaultPage(const QVariantMap &properties,
                                                  bool usesCode = false)
{
    return [=](ShotStage &stage) {
        stage.showPage(moduleFile(u"Store", u"VaultSetupScreen"), properties);
        stage.wait(200);
        if (usesCode)
            stage.press(u"Forgot password? Use recovery code"_s);
    };
}

// No backend is set here, unlike in the next shot, which has a backend but nobody signed in.
static const ShotSource none("sync-none", [](ShotStage &stage) {
    stage.showHome(HomeSections::CloudSync);
    stage.wait(400);
});
static const ShotSource out("sync-signed-out", [](ShotStage &stage) {
    stage.program.account.setBackend(testBackendSettings());
    stage.showHome(HomeSections::CloudSync);
    stage.wait(400);
});
static const ShotSource on("sync", signedIn({}));
static const ShotSource notSetUp("sync-not-set-up", signedIn({.hasVault = false}));
static const ShotSource partly("sync-partly", signedIn({.use = closeEntries}));
static const ShotSource offline("sync-offline", signedIn({.use = goOffline}));
static const ShotSource otherPassword("sync-other-password", signedIn({.use = takeAwayPassword}));
static const ShotSource missing("sync-missing", signedIn({.use = loseEntries}));
static const ShotSource disable("sync-disable", signedIn({.use = [](ShotStage &stage) {
                                    stage.press(u"Disable Sync"_s);
                                }}));

static const ShotSource
    bannerSetup("sync-banner-setup",
                signedIn({.hasVault = false, .section = HomeSections::Databases}));
static const ShotSource
    bannerMissing("sync-banner-missing",
                  signedIn({.section = HomeSections::Databases, .use = loseEntries}));
static const ShotSource
    bannerPassword("sync-banner-password",
                   signedIn({.section = HomeSections::Databases, .use = takeAwayPassword}));
static const ShotSource
    bannerOffline("sync-banner-offline",
                  signedIn({.section = HomeSections::Databases, .use = goOffline}));

static const ShotSource encryption("e2e", signedIn({.use = page(u"E2eEncryptionScreen")}));
static const ShotSource
    encryptionOff("e2e-not-set-up",
                  signedIn({.hasVault = false, .use = page(u"E2eEncryptionScreen")}));
// Uses the page step alone, without signedIn around it, so there is no account.
static const ShotSource encryptionOut("e2e-signed-out", page(u"E2eEncryptionScreen"));
static const ShotSource how("e2e-how", signedIn({.use = page(u"E2eHowItWorksPage")}));
static const ShotSource reset("e2e-reset", signedIn({.use = page(u"ResetSyncKeyPage")}));
// The common start of the three reset shots. They stop at the dialog's first step, after the
// emailed code, and after the new password.
static void openReset(ShotStage &stage)
{
    stage.holders.dialogs.show(moduleFile(u"Sync", u"SyncPasswordDialog"));
    stage.wait(900);
}
static const ShotSource resetProof("e2e-reset-proof", signedIn({.use = openReset}));
static const ShotSource resetPassword("e2e-reset-password", signedIn({.use = [](ShotStage &stage) {
                                          openReset(stage);
                                          // The backend may hold earlier codes for this address,
                                          // from the sign-in for example, so the newest one is
                                          // taken.
                                          stage.type(TestBackend::instance().codes(email).last());
                                          stage.wait(900);
                                      }}));
static const ShotSource resetCode("e2e-reset-code", signedIn({.use = [](ShotStage &stage) {
                                      openReset(stage);
                                      stage.type(TestBackend::instance().codes(email).last());
                                      stage.wait(900);
                                      // The tab parts the new password from its repetition.
                                      stage.type(u"battery staple\tbattery staple"_s);
                                      stage.press(u"Reset & Sync"_s);
                                      stage.wait(2500);
                                  }}));

static const ShotSource linked("vault-link", vaultPage({{u"links"_s, true}}));
static const ShotSource follow("vault-follow",
                               vaultPage({{u"links"_s, true}, {u"follows"_s, true}}));
static const ShotSource linkCode("vault-link-code", vaultPage({{u"links"_s, true}}, true));
