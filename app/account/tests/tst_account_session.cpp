/*
 * Follows the session of an account on one device against the test service: how it is kept, found
 * at the next start, renewed and ended, and when the vault is locked with it. An AccountDevice is
 * a computer with its own store and key store, and a second one is another device. A further
 * Controller over the same store, or over new StoreHolders on the same folder, plays the next
 * start of the program. fail(), release() and expireTokens() steer the service, and query() reads
 * its tables.
 */
#include "testing/backend/account_device.h"
#include "testing/backend/log_watch.h"

#include <QSignalSpy>

using namespace Qt::StringLiterals;

using Controller = AuthSessionController;

class TestAccountSession : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { logs.start(); }
    void cleanup() { backend.stopFailing(); }
    void cleanupTestCase() { QCOMPARE(logs.leakedSecret(), QString()); }

    void isThereAgainAtTheNextStart();
    void isGoneWithAnEraseThatBrokeOff();
    void keepsItsSessionWhereTheKeyStoreTakesNone();
    void endsOnlyByTheWordOfTheService_data();
    void endsOnlyByTheWordOfTheService();
    void renewsOneAtATime();
    void goesByItsOwnClock();
    void isClosedWhenAnotherDeviceEndsIt_data();
    void isClosedWhenAnotherDeviceEndsIt();
    void isLockedWheneverItLearnsOfThat_data();
    void isLockedWheneverItLearnsOfThat();
    void isLockedAlsoWhenItsSessionWasOver();
    void isLockedAlsoBehindItsCopy_data();
    void isLockedAlsoBehindItsCopy();
    void outlivesALostAnswer();
    void heedsNoLateAnswerAboutTheSessionBefore();
    void belongsToWhoSignedInLast();
    void leavesWhatIsSavedWhenTheUserSignsOut();
    void tellsApartTwoUsersOfOneComputer();
    void sendsNothingWithoutABackend();

private:
    // One line for each row of the user: "t\nt\n" means two devices that are signed in.
    QString loginOf(const Controller &account)
    {
        return backend.query(
            u"SELECT is_login FROM active_devices WHERE user_id = '%1'"_s.arg(account.userId()));
    }

    TestBackend &backend = TestBackend::instance();
    LogWatch logs;
};

void TestAccountSession::isThereAgainAtTheNextStart()
{
    AccountDevice device;
    signInAnew(device.account, u"daily@example.com"_s);
    // The session is saved in the background after the sign-in, so the test has to wait for the
    // entry.
    QTRY_VERIFY(device.secrets.entries.contains("auth_session"));

    // The service is not asked first.
    backend.fail(u"/"_s, TestBackend::Html, 0, 100);
    // Shares the store and key store with the first controller but nothing it has in memory, as
    // after a restart.
    Controller next(device.store, device.ui, nullptr);
    next.setBackend(testBackendSettings());
    next.start();
    QTRY_COMPARE(next.email(), "daily@example.com");

    // Another service never gets to see its tokens, and trying one out does not end it.
    BackendSettings other = testBackendSettings();
    // Only the path differs from the address with which the session was saved, and that is enough
    // to make it another service.
    other.address.setPath(u"/other"_s);
    Controller elsewhere(device.store, device.ui, nullptr);
    elsewhere.setBackend(other);
    elsewhere.start();
    // That nothing happens cannot be waited for, so the start gets 100 ms in which it could
    // wrongly sign in.
    QTest::qWait(100);
    QVERIFY(!elsewhere.isSignedIn());
    QVERIFY(device.secrets.entries.contains("auth_session"));

    // Preferences from a backup may tell of an end that is long past.
    device.preferences.values["account_session_over"] = true;
    backend.stopFailing();
    Controller restored(device.store, device.ui, nullptr);
    restored.setBackend(testBackendSettings());
    restored.start();
    QTRY_COMPARE(restored.email(), "daily@example.com");
    QVERIFY(!device.preferences.values.contains("account_session_over"));

    // Or know nothing of the user yet.
    device.saveConnection(u"Shop"_s);
    // Without a noted owner, the start has to note the user of the session; otherwise the saved
    // connection would not count as another's for somebody else.
    device.preferences.values.remove("account_data_owner");
    Controller unnoted(device.store, device.ui, nullptr);
    unnoted.setBackend(testBackendSettings());
    unnoted.start();
    QTRY_COMPARE(unnoted.email(), "daily@example.com");
    QVERIFY(unnoted.hasDataOfAnother(u"somebody else"_s));

    // Text that is no session leaves the user signed out, and the start goes on.
    device.secrets.entries["auth_session"] = "rubbish";
    Controller third(device.store, device.ui, nullptr);
    third.setBackend(testBackendSettings());
    third.start();
    QTest::qWait(100);
    QVERIFY(!third.isSignedIn());
}

void TestAccountSession::isGoneWithAnEraseThatBrokeOff()
{
    AccountDevice device;
    signInAnew(device.account, u"gone@example.com"_s);
    QTRY_VERIFY(device.secrets.entries.contains("auth_session"));
    // An empty text means that it worked. The erase has begun and is not carried on, as if the
    // program had ended there.
    QCOMPARE(device.store.erase.begin(), "");

    StoreHolders next(device.ownFolder.path(), &device.secrets, device.preferences);
    Controller account(next, device.ui, nullptr);
    account.setBackend(testBackendSettings());
    // Not awaited until start() has been called, so the account starts while the vault is still
    // opening.
    auto opening = next.vault.refresh();
    account.start();
    awaited(std::move(opening));
    QTest::qWait(100);
    QVERIFY(!account.isSignedIn());
    // Being signed out is not enough: the entry itself has to go, or a later start would find it.
    QVERIFY(!device.secrets.entries.contains("auth_session"));
}

void TestAccountSession::keepsItsSessionWhereTheKeyStoreTakesNone()
{
    AccountDevice device;
    // Set up while the key store still works. Sealing needs an established vault and a loaded key,
    // so without this the session would be kept nowhere.
    const VaultDraft vault = awaited(device.store.vaultService.setUpVault(u"master password"_s));
    device.store.vault.completeSetup(vault);
    device.secrets.isMissing = true;
    signInAnew(device.account, u"sealed@example.com"_s);
    const QString token = device.account.session()->refreshToken;
    QTRY_VERIFY(device.preferences.values.contains("auth_session"));
    // The preferences are a readable file, so the refresh token must not appear in the sealed
    // text.
    QVERIFY(!device.preferences.values["auth_session"].toString().contains(token));
    // Reads by a new SafeLocalStorage, so the comparison is with what was saved and not with what
    // the controller remembers.
    const auto isKept = [&device] {
        return awaited(SafeLocalStorage(device.store).readSession())
            == device.account.session()->toText(testBackendSettings().address);
    };
    QVERIFY(isKept());

    // The next vault has another key. Until there is one, nobody waits for it.
    awaited(device.store.vault.startFresh());
    // The sealed copy went with its vault, but the session in memory goes on and can be renewed.
    QCOMPARE(awaited(device.account.refreshUser()).email, "sealed@example.com");
    const VaultDraft next = awaited(device.store.vaultService.setUpVault(u"other password"_s));
    device.store.vault.completeSetup(next);
    // The new vault seals the running session again, without another sign-in.
    QTRY_VERIFY(device.preferences.values.contains("auth_session"));
    QVERIFY(isKept());
}

void TestAccountSession::endsOnlyByTheWordOfTheService_data()
{
    QTest::addColumn<int>("fault");
    QTest::addColumn<int>("status");
    QTest::addColumn<bool>("isOver");
    // Of the statuses tried here, 400, 401 and 403 speak about the session and end it. The group
    // below may pass by itself, so the user stays signed in.
    for (const int status : {400, 401, 403})
        QTest::addRow("%d", status) << int(TestBackend::Status) << status << true;
    for (const int status : {408, 429, 500, 503})
        QTest::addRow("%d", status) << int(TestBackend::Status) << status << false;
    QTest::newRow("a hotel's page") << int(TestBackend::Html) << 0 << false;
    QTest::newRow("cut") << int(TestBackend::CutBeforeTheWork) << 0 << false;
}

void TestAccountSession::endsOnlyByTheWordOfTheService()
{
    QFETCH(int, fault);
    QFETCH(int, status);
    QFETCH(bool, isOver);
    AccountDevice device;
    device.saveConnection(u"Shop"_s);
    signInAnew(device.account, u"away@example.com"_s);
    // Makes the check below renew the tokens first, which leads it to the path with the fault.
    backend.expireTokens();
    backend.fail(u"/auth/token"_s, TestBackend::Fault(fault), status);
    awaited(device.account.checkDeviceSessionValid());
    QCOMPARE(device.account.isSignedIn(), !isOver);
    QCOMPARE(device.account.isOver(), isOver);
    QCOMPARE(device.ui.snackBar.text(), isOver ? "Please sign in again" : "");
    QCOMPARE(device.connections(), QStringList{"Shop"});
    // A session that survived must also be usable: the next renewal goes through with the tokens
    // it still has.
    if (!isOver) {
        awaited(device.account.refreshUser());
        QVERIFY(device.account.isSignedIn());
    }
}

void TestAccountSession::renewsOneAtATime()
{
    AccountDevice device;
    signInAnew(device.account, u"busy@example.com"_s);
    const QString path = u"/auth/token"_s;
    const qsizetype before = backend.requests(path).size();
    // The answer is kept back until release(), so both calls overlap.
    backend.fail(path, TestBackend::Held);
    auto first = device.account.refreshUser();
    auto second = device.account.refreshUser();
    // Two callers, yet one more request than before: the second waits for the renewal of the
    // first.
    QTRY_COMPARE(backend.requests(path).size(), before + 1);
    // The answer under way does not know the new name, which is saved with the new tokens.
    auto renamed = device.account.replaceUser(
        awaited(device.account.requests().updateMetadata({{u"full_name"_s, u"Busy"_s}})));
    backend.release();
    awaited(std::move(first));
    awaited(std::move(second));
    awaited(std::move(renamed));
    // Still one request after both have finished, so the second did not merely start later.
    QCOMPARE(backend.requests(path).size(), before + 1);
    QCOMPARE(device.account.userName(), "Busy");
    Controller next(device.store, device.ui, nullptr);
    next.setBackend(testBackendSettings());
    next.start();
    QTRY_COMPARE(next.userName(), "Busy");
    // The next start must have saved the newest refresh token too. With the access token expired,
    // only a renewal can answer.
    backend.expireTokens();
    QCOMPARE(awaited(next.refreshUser()).email, "busy@example.com");
}

void TestAccountSession::goesByItsOwnClock()
{
    // The two times disagree: expires_at is long past, expires_in leaves an hour from now. The
    // session is fresh, so its end is reckoned from the device's own clock.
    const auto session = AuthSession::from({{u"access_token"_s, u"a"_s},
                                            {u"refresh_token"_s, u"r"_s},
                                            {u"expires_in"_s, 3600},
                                            {u"expires_at"_s, 1},
                                            {u"user"_s, QJsonObject{{u"id"_s, u"u"_s}}}});
    QVERIFY(session->isFresh());
    const QUrl service(u"https://example.com"_s);
    // The end survives being written as text and read again, and is not reckoned anew from the
    // time of reading.
    QCOMPARE(AuthSession::fromText(session->toText(service), service)->end, session->end);
}

void TestAccountSession::isClosedWhenAnotherDeviceEndsIt_data()
{
    QTest::addColumn<bool>("hasVault");
    QTest::newRow("with a vault") << true;
    QTest::newRow("without a vault") << false;
}

void TestAccountSession::isClosedWhenAnotherDeviceEndsIt()
{
    QFETCH(bool, hasVault);
    AccountDevice device;
    if (hasVault) {
        const VaultDraft vault
            = awaited(device.store.vaultService.setUpVault(u"master password"_s));
        device.store.vault.completeSetup(vault);
    }
    device.saveConnection(u"Shop"_s);
    signInAnew(device.account, u"lost@example.com"_s);
    // Makes sure that the device counted as signed in before the other one acts.
    QCOMPARE(awaited(device.account.checkDeviceSessionValid()), Controller::DeviceState::Live);
    // A new vault that follows leaves open only whom it signs out itself.
    AccountDevice other;
    awaited(other.account.takeOver(newSession(other.account, u"lost@example.com"_s)));
    awaited(signOutDevice(other.account.client(),
                          device.account.devices().rowOf(device.account.userId())));
    // Comes after the sign-out by name on purpose: the milder end that follows must not spare a
    // device that was already to be locked.
    QCOMPARE(awaited(other.account.endOtherSessions()), "");
    awaited(other.account.signOut());
    // From here on the device cannot remove its entries, just when it learns that it has been
    // signed out.
    device.secrets.isLocked = true;
    QCOMPARE(awaited(device.account.checkDeviceSessionValid()), Controller::DeviceState::Ended);
    QVERIFY(!device.account.isSignedIn());
    QCOMPARE(device.ui.snackBar.text(), "This session has been signed out from another device.");
    // The first device's session has to be gone at the service as well, although the other device
    // ended just its row.
    QTRY_COMPARE(backend.countSessions(u"lost@example.com"_s), 0);
    // Without a vault there is no password to ask for, so the store stays open; with one, the key
    // is unloaded.
    QCOMPARE(device.store.encryption.isLoaded(), !hasVault);
    QTest::qWait(50); // whatever is asked of the locked key store fails
    device.secrets.isLocked = false;
    if (hasVault) {
        // The next start still finds the key in the key store, yet has to come up Locked, and
        // catches up on removing the entries.
        StoreHolders next(device.ownFolder.path(), &device.secrets, device.preferences);
        awaited(next.vault.refresh());
        QCOMPARE(next.vault.state().status, VaultStatus::Locked);
        QTRY_VERIFY(!device.secrets.entries.contains("db_encryption_key"));
        QTRY_VERIFY(!device.secrets.entries.contains("vault_remembered_master_password"));
        // Locked does not mean lost: the master password still opens the vault, and a wrong one
        // does not.
        QVERIFY(!awaited(device.store.vault.unlockWithMasterPassword(u"wrong"_s)));
        QVERIFY(awaited(device.store.vault.unlockWithMasterPassword(u"master password"_s)));
    }
    QCOMPARE(device.connections(), QStringList{"Shop"});
}

// What the user does on another device.
enum SignOut { ThisDevice, OtherDevices, NewVault };

void TestAccountSession::isLockedWheneverItLearnsOfThat_data()
{
    QTest::addColumn<QList<int>>("ends");
    QTest::addColumn<bool>("isLocked");
    QTest::addColumn<bool>("isLater");
    // Five cases, each learnt at once and days later, make ten rows.
    for (const bool isLater : {false, true}) {
        const auto row = [isLater](const char *name, const QList<int> &ends, bool isLocked) {
            QTest::addRow("%s, %s", name, isLater ? "days later" : "at once")
                << ends << isLocked << isLater;
        };
        row("signed out by its name", {ThisDevice}, true);
        row("signed out with all others", {OtherDevices}, true);
        // The later and stricter demand counts, even though the new vault has already ended the
        // session.
        row("after a new vault", {NewVault, OtherDevices}, true);
        // The other way round, the new vault does not take back the earlier sign-out.
        row("before a new vault", {ThisDevice, NewVault}, true);
        // Only the earlier password would open it, and that may be forgotten.
        row("for a new vault", {NewVault}, false);
    }
}

void TestAccountSession::isLockedWheneverItLearnsOfThat()
{
    QFETCH(QList<int>, ends);
    QFETCH(bool, isLocked);
    QFETCH(bool, isLater);
    const QString email = u"drawer@example.com"_s;
    AccountDevice device;
    device.store.vault.completeSetup(
        awaited(device.store.vaultService.setUpVault(u"master password"_s)));
    const QString id = signInAnew(device.account, email);
    QTRY_VERIFY(device.secrets.entries.contains("auth_session"));
    QTRY_VERIFY(device.secrets.entries.contains("db_encryption_key"));
    // As sync leaves it when it is switched off.
    device.secrets.entries.remove("vault_remembered_master_password");

    AccountDevice other;
    awaited(other.account.takeOver(newSession(other.account, email)));
    // The ends are carried out in the order of the list. The first device asks for nothing
    // meanwhile, so it learns of them all together at its next start.
    for (const int end : ends) {
        if (end == ThisDevice)
            awaited(signOutDevice(other.account.client(), device.account.devices().rowOf(id)));
        else
            QCOMPARE(awaited(end == NewVault ? other.account.endOtherSessions()
                                             : other.account.lockOtherDevices()),
                     "");
    }
    // With expired tokens the next start cannot simply ask about its row: it first has to renew,
    // with a session that has been ended.
    if (isLater)
        backend.expireTokens();

    StoreHolders next(device.ownFolder.path(), &device.secrets, device.preferences);
    Controller account(next, device.ui, nullptr);
    account.setBackend(testBackendSettings());
    // The vault opens from the key store while the account starts, so the lock has to prevail over
    // an opening under way.
    auto opening = next.vault.refresh();
    account.start();
    awaited(std::move(opening));
    QTRY_COMPARE(account.isOver(), !isLocked);
    // After a mere new vault the entry stays although the session is over. The device needs it to
    // learn later that it is to be locked.
    QTRY_COMPARE(device.secrets.entries.contains("auth_session"), !isLocked);
    QVERIFY(!account.isSignedIn());
    QCOMPARE(next.vault.state().status, isLocked ? VaultStatus::Locked : VaultStatus::Unlocked);
}

// A new vault leaves the device open. Whoever then signs out all others may have lost this one.
void TestAccountSession::isLockedAlsoWhenItsSessionWasOver()
{
    const QString email = u"bag@example.com"_s;
    AccountDevice device;
    device.store.vault.completeSetup(
        awaited(device.store.vaultService.setUpVault(u"master password"_s)));
    signInAnew(device.account, email);
    QTRY_VERIFY(device.secrets.entries.contains("auth_session"));
    AccountDevice other;
    awaited(other.account.takeOver(newSession(other.account, email)));
    // Ends the session of the first device but leaves its vault open, which is the state that this
    // test starts from.
    QCOMPARE(awaited(other.account.endOtherSessions()), "");
    QCOMPARE(awaited(device.account.checkDeviceSessionValid()), Controller::DeviceState::Ended);
    QVERIFY(device.account.isOver());

    StoreHolders next(device.ownFolder.path(), &device.secrets, device.preferences);
    awaited(next.vault.refresh());
    Controller account(next, device.ui, nullptr);
    account.setBackend(testBackendSettings());
    account.start();
    QTest::qWait(100);
    // Over, but remembered as such after a restart, with the vault still open.
    QVERIFY(account.isOver());
    QCOMPARE(next.vault.state().status, VaultStatus::Unlocked);

    awaited(other.account.lockOtherDevices());
    // Both controllers ask with a session that is over. Each still has to hear of the lock and
    // close its own store.
    for (Controller *running : {&device.account, &account})
        awaited(running->checkDeviceSessionValid());
    QCOMPARE(device.store.vault.state().status, VaultStatus::Locked);
    QCOMPARE(next.vault.state().status, VaultStatus::Locked);
    // With the lock delivered, the entry has served its purpose and goes.
    QTRY_VERIFY(!device.secrets.entries.contains("auth_session"));
}

void TestAccountSession::isLockedAlsoBehindItsCopy_data()
{
    QTest::addColumn<bool>("isByName");
    QTest::newRow("signed out by its name") << true;
    QTest::newRow("signed out with all others") << false;
}

// A new computer got all that was on this one, the session with it.
void TestAccountSession::isLockedAlsoBehindItsCopy()
{
    QFETCH(bool, isByName);
    AccountDevice device;
    device.store.vault.completeSetup(
        awaited(device.store.vaultService.setUpVault(u"master password"_s)));
    const QString id = signInAnew(device.account, u"attic@example.com"_s);
    QTRY_VERIFY(device.secrets.entries.contains("auth_session"));
    const QString row = device.account.devices().rowOf(id);
    AccountDevice copy;
    copy.preferences.values = device.preferences.values;
    // The copied preferences carry the identity of the first computer. Another value here is what
    // gives the copy a row of its own, as compared below.
    copy.preferences.values["device_computer"] = QUuid::createUuid().toString();
    // The very same session and not a new one, so the two devices differ at the service by their
    // rows alone.
    awaited(copy.account.takeOver(*device.account.session()));
    QCOMPARE(awaited(copy.account.checkDeviceSessionValid()), Controller::DeviceState::Live);
    QVERIFY(copy.account.devices().rowOf(id) != row);

    if (isByName)
        awaited(copy.account.lockDevice(row));
    else
        QCOMPARE(awaited(copy.account.lockOtherDevices()), "");
    QCOMPARE(awaited(device.account.checkDeviceSessionValid()), Controller::DeviceState::Ended);
    QTRY_COMPARE(device.store.vault.state().status, VaultStatus::Locked);
    // The copy shares the session with the locked device, so locking that one must not end the
    // session itself.
    QCOMPARE(awaited(copy.account.checkDeviceSessionValid()), Controller::DeviceState::Live);
}

void TestAccountSession::outlivesALostAnswer()
{
    const QString email = u"train@example.com"_s;
    AccountDevice device;
    signInAnew(device.account, email);
    backend.expireTokens();
    // Twice the service renews the tokens but the answer is lost, so the device is left with the
    // earlier refresh token. That gives Unknown, not Ended.
    for (int lost = 0; lost < 2; ++lost) {
        backend.fail(u"/auth/token"_s, TestBackend::CutAfterTheWork);
        QCOMPARE(awaited(device.account.checkDeviceSessionValid()),
                 Controller::DeviceState::Unknown);
    }
    // The earlier token is accepted once more, and the device catches up.
    QCOMPARE(awaited(device.account.checkDeviceSessionValid()), Controller::DeviceState::Live);

    // A stolen copy of the token and the device that it came from: neither goes on for long.
    const QString stolen = device.account.session()->refreshToken;
    // Replaces the token just copied, so the copy is one step behind, as after a lost answer.
    awaited(device.account.refreshUser());
    const std::shared_ptr<HeldSession> thief = device.account.holdAnother();
    // Accepted for the same reason as above: the service cannot yet tell a second holder from a
    // lost answer.
    awaited(HeldSession::fill(thief, thief->requests.renew(stolen, {})));
    awaited(device.account.refreshUser());
    // After the device has renewed as well, two lines of tokens exist. The service refuses both
    // and keeps no session of this user.
    QVERIFY_THROWS_EXCEPTION(BackendError,
                             awaited(thief->requests.renew(thief->session->refreshToken, {})));
    QVERIFY_THROWS_EXCEPTION(BackendError, awaited(device.account.refreshUser()));
    QCOMPARE(backend.countSessions(email), 0);
}

void TestAccountSession::heedsNoLateAnswerAboutTheSessionBefore()
{
    AccountDevice device;
    device.store.vault.completeSetup(
        awaited(device.store.vaultService.setUpVault(u"master password"_s)));
    const QString early = u"early@example.com"_s;
    const QString id = signInAnew(device.account, early);
    // Places the fault and returns a question: has a further request come to this path? The count
    // is taken when held() is called, so earlier requests do not answer it.
    const auto held = [this](const QString &path) {
        backend.fail(path, TestBackend::Held);
        return [this, path, before = backend.requests(path).size()] {
            return backend.requests(path).size() > before;
        };
    };

    // Another device ends the login, and the user signs in again at once.
    backend.query(u"UPDATE active_devices SET is_login = false WHERE user_id = '%1'"_s.arg(id));
    const auto isChecked = held(u"/rest/active_devices"_s);
    // Asks about the first login, and its answer is kept back until the user has signed in again.
    auto check = device.account.checkDeviceSessionValid();
    QTRY_VERIFY(isChecked());
    awaited(device.account.takeOver(newSession(device.account, early)));
    backend.release();
    // The caller gets the state of the present login, and the late answer neither signs the user
    // out nor closes the store.
    QCOMPARE(awaited(std::move(check)), Controller::DeviceState::Live);
    QVERIFY(device.account.isSignedIn() && device.store.status.isOpen());

    // New tokens come for a user who has left.
    const auto isRenewed = held(u"/auth/token"_s);
    auto user = device.account.refreshUser();
    QTRY_VERIFY(isRenewed());
    backend.addAccount(u"next@example.com"_s, testAccountPassword());
    const AuthSession next = newSession(device.account, u"next@example.com"_s);
    awaited(device.account.takeOver(next));
    backend.release();
    // The caller asked for a user who is no longer signed in, so it gets an error and not the data
    // of the next one.
    QVERIFY_THROWS_EXCEPTION(BackendError, awaited(std::move(user)));
    QCOMPARE(device.account.email(), "next@example.com");
}

// Counts connections without a time from the cloud. -1 stands for a query without a row, so that
// it cannot pass for a count of 0.
static int countNew(StoreHolders &store)
{
    SqliteStatement row = store.store.database().prepare(
        "SELECT count(*) FROM connections_table WHERE sync_last_cloud_updated_at IS NULL");
    return row.next() ? int(row.integer(0)) : -1;
}

void TestAccountSession::belongsToWhoSignedInLast()
{
    AccountDevice device;
    const QString one = signInAnew(device.account, u"one@example.com"_s);
    QTRY_VERIFY(device.secrets.entries.contains("auth_session"));
    device.secrets.isLocked = true; // and keeps what it has
    // The key store can neither take this session nor drop the earlier one, so the entry left in
    // it belongs to the first user.
    signInAnew(device.account, u"other@example.com"_s);
    QTest::qWait(50);
    device.secrets.isLocked = false;

    Controller next(device.store, device.ui, nullptr);
    next.setBackend(testBackendSettings());
    next.start();
    // The next start sees that the entry is not of the user who signed in last. It removes the
    // entry and does not sign in with it.
    QTRY_VERIFY(!device.secrets.entries.contains("auth_session"));
    QVERIFY(!next.isSignedIn());
    // The leftover session is also ended at the service, and its row with it, since nobody would
    // use it again.
    QTRY_COMPARE(backend.countSessions(u"one@example.com"_s), 0);
    QCOMPARE(backend.query(u"SELECT is_login FROM active_devices WHERE user_id = '%1'"_s.arg(one)),
             "f\n");
}

void TestAccountSession::leavesWhatIsSavedWhenTheUserSignsOut()
{
    AccountDevice device;
    device.saveConnection(u"Shop"_s);
    const QString id = signInAnew(device.account, u"leaving@example.com"_s);
    QVERIFY(awaited(device.account.signOut()));
    QCOMPARE(backend.countSessions(u"leaving@example.com"_s), 0);
    QCOMPARE(backend.query(u"SELECT is_login FROM active_devices WHERE user_id = '%1'"_s.arg(id)),
             "f\n");
    QTRY_VERIFY(!device.secrets.entries.contains("auth_session"));
    QCOMPARE(device.connections(), QStringList{"Shop"});

    // Whoever comes next brings what is here along; so it counts as new.
    device.store.store.database().run(
        "UPDATE connections_table SET sync_dirty = 0, sync_last_cloud_updated_at = 'x'");
    // The owner of the data is remembered beyond the sign-out, so the same user is not asked about
    // it on returning.
    QVERIFY(!device.account.hasDataOfAnother(id));
    QVERIFY(device.account.hasDataOfAnother(u"somebody else"_s));
    // The update above gave each row a time, so none counts as new before the next user signs in.
    QCOMPARE(countNew(device.store), 0);
    signInAnew(device.account, u"next@example.com"_s);
    // Signing in as somebody else clears that time, and the connection counts as new for the new
    // account.
    QCOMPARE(countNew(device.store), 1);

    // Nor does anybody hear of what the last one has deleted.
    SqliteDatabase &database = device.store.store.database();
    // Marks the row as deleted but not yet removed. The next user's sign-in has to remove it
    // altogether.
    database.run("UPDATE connections_table SET sync_deleted = 1");
    awaited(device.account.signOut());
    signInAnew(device.account, u"last@example.com"_s);
    QVERIFY(!database.prepare("SELECT 1 FROM connections_table").next());

    backend.fail(u"/"_s, TestBackend::CutBeforeTheWork, 0, 100);
    // False tells that the service did not hear of it. The user is signed out on this device all
    // the same.
    QVERIFY(!awaited(device.account.signOut()));
    QVERIFY(!device.account.isSignedIn());
}

void TestAccountSession::tellsApartTwoUsersOfOneComputer()
{
    AccountDevice one;
    AccountDevice other;
    signInAnew(one.account, u"shared@example.com"_s);
    // The same user on a second device with its own store, so the service gets a second row
    // instead of a changed first one.
    awaited(other.account.takeOver(newSession(other.account, u"shared@example.com"_s)));
    awaited(other.account.checkDeviceSessionValid());
    QCOMPARE(loginOf(one.account), "t\nt\n");
    awaited(other.account.signOut());
    // The sign-out of the other ended its own row and session, and the first goes on.
    QCOMPARE(awaited(one.account.checkDeviceSessionValid()), Controller::DeviceState::Live);
}

void TestAccountSession::sendsNothingWithoutABackend()
{
    AccountDevice device;
    // Gets no setBackend(), so there is no service that it could ask.
    Controller none(device.store, device.ui, nullptr);
    none.start();
    QCOMPARE(awaited(none.endOtherSessions()), "");
    // Live and not Ended: without a service nobody can have ended the login, and nothing may be
    // closed on that account.
    QCOMPARE(awaited(none.checkDeviceSessionValid()), Controller::DeviceState::Live);
    QVERIFY(!none.hasBackend() && !none.isOver());
}

QTEST_MAIN(TestAccountSession)
#include "tst_account_session.moc"
