/*
 * Sets up the account pages, each as a named ShotSource with a function that brings a stage into
 * the wanted state. signedOut() and signedIn() build such functions: they point the account at the
 * test backend, show the account page and then run an optional further step. Those steps change
 * the backend directly, by SQL or by making a path fail, and work the pages by typing and
 * pressing. Order matters: what a page loads must be in the backend before the page opens, and a
 * mailed code must be asked for before it is typed.
 */
#include "known_account.h"

#include "ui/module_file.h"

using namespace Qt::StringLiterals;

// The pages of the account, against an account service of their own.

static const QString email = u"ann.example@example.com"_s;

static void pressKey(ShotStage &stage, const QString &key)
{
    // Looks up the text for the key first, since press() goes by the text on the button. Other
    // steps here pass that text as it stands.
    stage.press(stage.holders.translator.translate(key));
}

static void showAccount(ShotStage &stage)
{
    stage.showHome(HomeSections::Account);
    stage.wait(400);
}

static std::function<void(ShotStage &)> signedOut(std::function<void(ShotStage &)> use = {})
{
    // The step is copied into the returned function, which runs long after signedOut() has
    // returned. An empty one is skipped below, as calling an empty std::function throws.
    return [use](ShotStage &stage) {
        BackendSettings settings = testBackendSettings();
        settings.terms = settings.privacy = u"https://example.com"_s;
        stage.program.account.setBackend(settings);
        showAccount(stage);
        if (use)
            use(stage);
    };
}

static std::function<void(ShotStage &)> signedIn(std::function<void(ShotStage &)> use = {})
{
    return [use](ShotStage &stage) {
        BackendSettings settings = testBackendSettings();
        settings.terms = settings.privacy = u"https://example.com"_s;
        AuthSessionController &account = stage.program.account;
        // The backend has to be set before anybody signs in to it.
        account.setBackend(settings);
        signInKnown(stage, email);
        const QJsonObject name{{u"full_name"_s, u"Ann Example"_s},
                               {u"avatar_preset"_s, u"frontend"_s}};
        // Two waits in one: the inner one sends the name and picture to the service, the outer one
        // puts the user that came back into the running account. The page is shown only
        // afterwards, so it has the name from the start.
        awaited(account.replaceUser(awaited(account.requests().updateMetadata(name))));
        showAccount(stage);
        if (use)
            use(stage);
    };
}

static void addDevices(const QString &userId, int count)
{
    // Makes rows n = 1 to count. PostgreSQL counts array places from 1, so n = 1 is the Studio and
    // n = 5 has NULL for a name, as would any higher n. Each row was last active n days before one
    // fixed moment, which puts the first device at the top by time and keeps the pictures the same
    // from run to run.
    TestBackend::instance().query(
        u"INSERT INTO active_devices (user_id, id, device_name, last_active) SELECT '%1', n,"
        " (ARRAY['macOS (Studio)', 'Linux (build-server)', 'Windows PC', 'Android', NULL])[n],"
        " '2026-12-24 18:30Z'::timestamptz - n * interval '1 day' FROM generate_series(1, %2) n"_s
            .arg(userId)
            .arg(count));
}

static void askForCode(ShotStage &stage)
{
    // Leaves the stage where the code is expected. The pause gives the service time to answer;
    // typeMailedCode() relies on the mail having been sent by then.
    stage.showPage(moduleFile(u"Account", u"SignInPage"));
    stage.type(email);
    stage.press(u"Send Verification Code"_s);
    stage.wait(700);
}

static void typeMailedCode(ShotStage &stage)
{
    // Takes the last code for the address, which is the one that counts when several were sent.
    // The list must not be empty, so askForCode() or openEmailChange() goes first.
    stage.type(TestBackend::instance().codes(email).last());
    stage.wait(900);
}

// An authenticator that the user has already.
static void addFactor(const QString &userId)
{
    TestBackend::instance().addFactor(userId);
}

// No backend is set here, unlike in all the others.
static const ShotSource none("account-none", showAccount);
static const ShotSource out("account-signed-out", signedOut());
static const ShotSource in("account", signedIn());
static const ShotSource over("account-over", signedIn([](ShotStage &stage) {
                                 // The session ends on the server's side while the program still
                                 // believes in it. Only the check two lines below lets the program
                                 // find out, and it is awaited so that the page shows the outcome.
                                 TestBackend::instance().endSessions(email);
                                 TestBackend::instance().expireTokens();
                                 awaited(stage.program.account.checkDeviceSessionValid());
                                 stage.wait(300);
                             }));
static const ShotSource twoFactorOn("account-two-factor", [](ShotStage &stage) {
    // signedIn() returns a function, which is called on the spot with the stage. The factor can
    // only be added inside, once there is a user ID, and the page that signedIn() has shown by
    // then is shown again to take it in.
    signedIn([](ShotStage &stage) {
        addFactor(stage.program.account.userId());
        showAccount(stage);
    })(stage);
});

static const ShotSource address("sign-in", signedOut([](ShotStage &stage) {
                                    stage.showPage(moduleFile(u"Account", u"SignInPage"));
                                    stage.wait(400);
                                }));
static const ShotSource addressError("sign-in-error", signedOut([](ShotStage &stage) {
                                         // Set before the code is asked for, so that this very
                                         // request fails.
                                         TestBackend::instance().fail(u"/auth/otp"_s,
                                                                      TestBackend::Html);
                                         askForCode(stage);
                                     }));
static const ShotSource code("sign-in-code", signedOut(askForCode));
static const ShotSource codeError("sign-in-code-error", signedOut([](ShotStage &stage) {
                                      askForCode(stage);
                                      // Six zeros instead of the mailed code.
                                      stage.type(u"000000"_s);
                                      stage.wait(500);
                                  }));
static const ShotSource factor("sign-in-factor", signedOut([](ShotStage &stage) {
                                   // The account and its factor exist before the sign-in starts.
                                   // So the right mailed code does not finish it, and the page
                                   // goes on to ask for the authenticator's code.
                                   addFactor(TestBackend::instance().addAccount(
                                       email, testAccountPassword()));
                                   askForCode(stage);
                                   typeMailedCode(stage);
                               }));
static const ShotSource factorError("sign-in-factor-error", signedOut([](ShotStage &stage) {
                                        addFactor(TestBackend::instance().addAccount(
                                            email, testAccountPassword()));
                                        askForCode(stage);
                                        typeMailedCode(stage);
                                        // The second code typed: the mailed one was accepted, and
                                        // this one goes to the question for the authenticator.
                                        stage.type(u"000000"_s);
                                        stage.wait(500);
                                    }));
static const ShotSource
    devicesFull("sign-in-devices", signedOut([](ShotStage &stage) {
                    // All five devices, the nameless one included, belong to the account before it
                    // signs in from here.
                    addDevices(TestBackend::instance().addAccount(email, testAccountPassword()), 5);
                    askForCode(stage);
                    typeMailedCode(stage);
                }));

static const ShotSource profile("profile", signedIn([](ShotStage &stage) {
                                    pressKey(stage, u"edit_profile"_s);
                                    stage.wait(300);
                                }));
static const ShotSource enable("two-factor-enable", signedIn([](ShotStage &stage) {
                                   pressKey(stage, u"enable"_s);
                                   stage.wait(900);
                               }));
static const ShotSource disable("two-factor-verify", signedIn([](ShotStage &stage) {
                                    // Opens the dialog directly with a made-up factor ID, so the
                                    // user needs no authenticator. The six digits typed below are
                                    // then checked against a factor that does not exist.
                                    stage.holders.dialogs.show(
                                        moduleFile(u"Account", u"TwoFactorVerifyDialog"),
                                        {{u"factors"_s, QStringList{u"none"_s}}});
                                    stage.wait(300);
                                    stage.type(u"123456"_s);
                                    stage.wait(500);
                                }));
static void openEmailChange(ShotStage &stage)
{
    // Starts the change of address, which first mails a code to the present address. The pause
    // lets that mail go out before typeMailedCode() looks for it.
    pressKey(stage, u"change"_s);
    stage.wait(700);
}
static const ShotSource proof("email-change", signedIn(openEmailChange));
static const ShotSource newAddress("email-change-address", signedIn([](ShotStage &stage) {
                                       openEmailChange(stage);
                                       typeMailedCode(stage);
                                   }));
static const ShotSource newCode("email-change-code", signedIn([](ShotStage &stage) {
                                    openEmailChange(stage);
                                    // Proves the old address first; only then does the page take
                                    // the new one. The code for the new address is asked for but
                                    // not typed.
                                    typeMailedCode(stage);
                                    stage.type(u"new@example.com"_s);
                                    pressKey(stage, u"send_code"_s);
                                    stage.wait(700);
                                }));

static void openDevices(ShotStage &stage)
{
    // Four rows leave out the device without a name. They are written before the page opens,
    // because it loads its list then.
    addDevices(stage.program.account.userId(), 4);
    stage.showPage(moduleFile(u"Account", u"DeviceSessionsScreen"));
    stage.wait(500);
}
static const ShotSource devices("devices", signedIn(openDevices));
static const ShotSource devicesError("devices-error", signedIn([](ShotStage &stage) {
                                         // Only the path that the page reads is made to fail. The
                                         // rows of openDevices() are still written, as they go in
                                         // by SQL.
                                         TestBackend::instance().fail(u"/rest/active_devices"_s,
                                                                      TestBackend::Html);
                                         openDevices(stage);
                                     }));
static const ShotSource signOut("sign-out-here", signedIn([](ShotStage &stage) {
                                    openDevices(stage);
                                    stage.press(u"Sign Out of App"_s);
                                    stage.wait(300);
                                }));
static const ShotSource signOutOther("sign-out-device", signedIn([](ShotStage &stage) {
                                         openDevices(stage);
                                         stage.press(u"Sign Out Device"_s);
                                         stage.wait(300);
                                     }));
static const ShotSource eraseQuestion("erase", signedIn([](ShotStage &stage) {
                                          pressKey(stage, u"sign_out"_s);
                                          stage.wait(300);
                                      }));
static const ShotSource deletion("account-deletion", signedIn([](ShotStage &stage) {
                                     stage.press(u"Request Account Deletion"_s);
                                     stage.wait(300);
                                 }));
static const ShotSource covered("vault-covered", signedIn([](ShotStage &stage) {
                                    StoreHolders &store = stage.program.store;
                                    // A vault must be set up, and the setup completed with the
                                    // draft it returns, before there is anything to lock.
                                    const VaultDraft vault = awaited(
                                        store.vaultService.setUpVault(u"correct horse"_s));
                                    store.vault.completeSetup(vault);
                                    awaited(store.vault.lock());
                                    stage.wait(500);
                                    // Sends the signal by hand, without showing a dialog. It comes
                                    // after the lock has had time to take effect on the screen.
                                    Q_EMIT stage.holders.dialogs.opened();
                                    stage.wait(100);
                                }));
