/*
 * Drives the sync of one or two simulated devices against a test backend and compares what the
 * devices and the account hold afterwards. A test changes entries on a device, or rows straight in
 * the account, runs passes one at a time by awaiting syncNow(), and then checks lists, counts and
 * status. Passes run when a test asks for them, so the order of those calls decides which device
 * reaches the account first. Interrupted and overlapping passes are made by telling the backend to
 * hold, cut or spoil requests. The backend, its request log and the log lines are shared by all
 * tests, while the account and the devices belong to one test run. The last test reads both logs,
 * so it has to stay behind the others.
 */
#include "testing/fixtures/sync_device.h"

#include "store/history/query_history_notifier.h"
#include "store/profiles/data_owner.h"
#include "store/profiles/linked_profiles.h"
#include "store/vault/earlier_passwords.h"
#include "store/vault/vault_actions.h"
#include "sync/cloud_time.h"
#include "sync/decide.h"
#include "sync/saved_query_kind.h"
#include "testing/fixtures/logged_lines.h"

#include <QJsonDocument>
#include <QProcess>

using namespace Qt::StringLiterals;

// Qt Test runs the private slots in the order of their declaration and pairs each slot with the
// one of the same name ending in _data. A new test therefore belongs above tellsNobodyASecret,
// which searches what the tests before it have sent and logged.
class TestSync : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Lines have to be kept from the very start, since tellsNobodyASecret looks through them at
    // the end.
    void initTestCase() { LoggedLines::keep(); }
    void init()
    {
        // init() runs before each data row as well, so each row gets an account of its own: the
        // first run uses sync1, the next sync2. No row then finds entries that another one has
        // left in its account.
        email = u"sync%1@example.com"_s.arg(++number);
        userId = backend.addAccount(email, testAccountPassword());
    }
    void cleanup()
    {
        // A failed QCOMPARE leaves its test at once, perhaps with faults still set or a request
        // still held. Both are ended here so that the next test does not run into them.
        backend.stopFailing();
        backend.release();
    }

    void decides_data();
    void decides();
    void readsTimes();
    void carriesEachKind();
    void keepsBothVersions();
    void handsTheRouteOfAClientOn();
    void bringsBackAClientWithItsLinks_data();
    void bringsBackAClientWithItsLinks();
    void editsWhatHasJustArrived();
    void removesWhatWasSavedAsItWas();
    void deletesWhatIsLetGoDuringAPass();
    void asksBeforeLargeRemovals_data();
    void asksBeforeLargeRemovals();
    void skipsBadRowsAndNamesThem();
    void opensNothingThatWasSealedForAnotherEntry();
    void bringsBackWhatNoLongerOpens();
    void keepsWhatANewVaultLeavesOut_data();
    void keepsWhatANewVaultLeavesOut();
    void keepsFoldersAndSavedQueriesInANewVault();
    void takesNoHalfEmptiedAccountForDeletions();
    void finishesTheEmptyingThatAnotherDeviceBegan();
    void leavesTheAccountToWhoFinishedItsEmptying();
    void removesWhatWasDeletedBeforeAnotherPassword();
    void followsAnotherPassword();
    void keepsNoRecoveryCodeOfBefore();
    void tellsWhereANewPasswordHolds();
    void tellsWhyASyncFailed();
    void sealsAnewWhatTheAccountHadBefore();
    void finishesAChangeOfPassword_data();
    void finishesAChangeOfPassword();
    void readsNothingAgainForWhatStaysSealedBefore();
    void keepsWhatARestoredAccountHasLost();
    void countsARestoredAccountOnce();
    void keepsWhatWasNotedMeanwhile();
    void notesNothingForTheNextAccount();
    void replacesWhatNobodyOpens_data();
    void replacesWhatNobodyOpens();
    void replacesWhatWasAgreedToBeforeARestart();
    void replacesNothingByTheConsentOfAnotherUser();
    void replacesNothingByTheConsentUnderAnotherPassword();
    void writesNothingOnceItWasStopped_data();
    void writesNothingOnceItWasStopped();
    void knowsWhatAnEraseWouldLose();
    void losesNothingBehindAPasswordOfAnotherDevice();
    void knowsWhatAnotherDeviceTookFromTheAccount_data();
    void knowsWhatAnotherDeviceTookFromTheAccount();
    void renewsOldIdsBeforeTheFirstUpload();
    void switchesOff_data();
    void switchesOff();
    void sharesAnAccountWithAnotherProgram();
    void tellsNobodyASecret();

private:
    // Two devices in one account, both with the password that DeviceData starts with.
    struct TwoDevices
    {
        // Nothing is synced here, so a test decides itself which device sends first.
        explicit TwoDevices(const QString &email)
        {
            a.signIn(email);
            b.signIn(email);
        }
        // One round is not enough when both have news. In the first round a sends and b takes that
        // and sends its own; a sees what b sent only in the second round. Within a round a always
        // goes first, which the conflict tests rely on.
        void syncBoth()
        {
            for (int round = 0; round < 2; ++round) {
                awaited(a.sync.syncNow());
                awaited(b.sync.syncNow());
            }
        }
        // The data has to be declared before the devices: members are built in the order of their
        // declaration, and each device is built on its data.
        DeviceData dataA;
        DeviceData dataB;
        SyncDevice a{dataA};
        SyncDevice b{dataB};
    };

    // Counts the rows of this test's account alone and returns the number as text, so it is
    // compared with strings such as "3".
    QString count(const QString &table)
    {
        return backend.query(u"SELECT count(*) FROM %1 WHERE user_id = '%2'"_s.arg(table, userId))
            .trimmed();
    }

    // One backend serves all tests. Table constraints and the limit set by setMostRows are not
    // bound to an account, so the tests that set them also take them back.
    TestBackend &backend = TestBackend::instance();
    QString email;
    QString userId;
    int number = 0;
};

// Each row is a state of the entry on the device, and each position in its list a state in the
// account, in the order given below. The closed state, sixth in each list, leads to Leave in all
// five rows: what does not open is neither overwritten nor taken for a loss.
void TestSync::decides_data()
{
    QTest::addColumn<QList<Step>>("steps");
    using enum Step;
    // The account has: nothing, the noted version, a seen one, the same content, a new one, a
    // closed one, an earlier one.
    QTest::newRow("absent") << QList<Step>{None, Take, Take, Take, Take, Leave, Take};
    // Unchanged here and gone from the account means that it was deleted elsewhere, hence Remove.
    // An earlier version in the account is answered with Send, so that a restored account gets the
    // later one back.
    QTest::newRow("unchanged") << QList<Step>{Remove, None, NoteTime, NoteTime, Take, Leave, Send};
    QTest::newRow("changed") << QList<Step>{Send, Send, Send, NoteTime, KeepBoth, Leave, Send};
    // If the account has nothing either, the deletion is done and its note can go. A new version
    // there beats the deletion and is taken back.
    QTest::newRow("deleted") << QList<Step>{Forget,   DeleteThere, DeleteThere, DeleteThere,
                                            TakeBack, Leave,       DeleteThere};
    // Differs from "unchanged" in two places. Missing from the account leads to Send instead of
    // Remove, since a new vault never had the entry, and a new version leads to KeepBoth instead
    // of Take, since neither is known to follow the other.
    QTest::newRow("of an earlier vault")
        << QList<Step>{Send, None, NoteTime, NoteTime, KeepBoth, Leave, Send};
}

void TestSync::decides()
{
    QFETCH(QList<Step>, steps);
    // The position of the tag in this list is cast to Here, so the list must keep the order of
    // that enum and hold each tag of decides_data.
    static const QStringList rows{"absent", "unchanged", "changed", "deleted",
                                  "of an earlier vault"};
    const auto here = Here(rows.indexOf(QTest::currentDataTag()));
    // The position in the list is cast to There in the same way: for "changed", position 4 is a
    // new version in the account and has to give KeepBoth.
    for (int there = 0; there < steps.size(); ++there)
        QCOMPARE(decide(here, There(there)), steps[there]);
}

void TestSync::readsTimes()
{
    // Moments are counted in microseconds, so that two versions within the same millisecond can
    // still be told apart.
    const qint64 moment = *cloudMoment(u"2026-12-24T18:30:05.123456+00:00"_s);
    // Half past seven at an offset of one hour is the same moment as half past six in UTC.
    QCOMPARE(cloudMoment(u"2026-12-24T19:30:05.123456+01:00"_s), moment);
    QCOMPARE(cloudMoment(u"2026-12-24 18:30:05.123456Z"_s), moment);
    // A short fraction is filled up on the right: .12 is 120000 microseconds, which is 3456 less
    // than 123456.
    QCOMPARE(cloudMoment(u"2026-12-24T18:30:05.12Z"_s), moment - 3456);
    // Without an offset the time counts as UTC, and without a fraction as the full second.
    QCOMPARE(cloudMoment(u"2026-12-24T18:30:05"_s), moment - 123456);
    // What is no time gives no value instead of some default moment. The last text has the form of
    // a time, but a thirteenth month.
    for (const QString &text : {u""_s, u"soon"_s, u"0.5"_s, u"2026-13-24T18:30:05Z"_s})
        QVERIFY(!cloudMoment(text));
    // Two missing times do not match, so an entry without a time is not taken for one that is
    // already known.
    QVERIFY(!isSameMoment({}, {}));
}

// Sends one device's entries of each kind to an empty second one, then checks that a further pass
// is idle and that deletions arrive too.
void TestSync::carriesEachKind()
{
    TwoDevices devices(email);
    SyncDevice &a = devices.a;
    const auto folder = a.store.folders.addFolder(u"Shops"_s, u"connection"_s);
    // The entry has a nested field that no form knows besides the usual ones, and it refers to the
    // folder by the id that was just given to it.
    a.store.connections.addConnection({{"name", "Shop"},
                                       {"type", "mysql"},
                                       {"color", qint64(0xFF010203)},
                                       {"folder_id", folder.id},
                                       {"host", "db.example"},
                                       {"unknown", QJsonObject{{"a", 1}}}});
    a.store.sshKeys.addKey({{"name", "Key"}, {"private_key", "-----BEGIN"}, {"passphrase", "pp"}});
    a.store.sshKeys.addKey({{"name", "Plain"}, {"private_key", "-----BEGIN"}});
    // The folder of this client does not exist. A reference that leads nowhere must not keep the
    // entry from being sent, which the status checks below would show.
    a.store.sshClients.addClient({{"name", "Web"}, {"host", "web.example"}, {"folder_id", "gone"}});
    StorageHost host{.protocol = StorageHost::sftp, .displayName = u"Files"_s};
    host.fields = {{u"Address"_s, u"files.example"_s}, {u"Port"_s, u"22"_s}};
    a.store.storageHosts.addHost(host);
    QueryHistoryDao history(a.store.store);
    // Entries of the history count for the sync once they are bookmarked, so the id from
    // insertEntry goes straight into setBookmarked.
    history.setBookmarked(
        history.insertEntry({.connectionName = u"Shop"_s, .query = u"SELECT 'ü'"_s}), true);
    // One folder, one connection, two keys, one client, one storage host and one saved query.
    QCOMPARE(a.content().size(), 7);

    awaited(a.sync.syncNow());
    QCOMPARE(a.sync.status().phase, SyncStatus::Success);
    QVERIFY(!a.sync.status().hasWaiting);
    awaited(devices.b.sync.syncNow());
    QCOMPARE(devices.b.content(), a.content());
    // The lists show it, and everything else of a new row is in order.
    QCOMPARE(devices.b.connections(), QStringList(u"Shop "_s));
    // The folder came in the same pass, and the connection must still point to it.
    QCOMPARE(devices.b.store.connections.list().first().folderId, folder.id);
    QCOMPARE(devices.b.store.sshKeys.list().size(), 2);
    QVERIFY(devices.b.store.storageHosts.list().first().createdAt.isValid());

    // With nothing to do a pass asks for the device, the vault and the times, and reads no row.
    const qsizetype before = backend.requests().size();
    awaited(devices.b.sync.syncNow());
    // The number is exact. A request added to an idle pass changes it here and in the three other
    // tests that compare with 8.
    QCOMPARE(backend.requests().size() - before, 8);

    // Deletions travel as well.
    a.store.connections.deleteConnection(a.store.connections.list().first().id);
    // One of two keys goes, which b accepts without asking. The connection was the only one, so b
    // holds it back and goes from 7 entries to 6 instead of 5.
    a.store.sshKeys.deleteKey(a.store.sshKeys.list().first().id);
    devices.syncBoth();
    QCOMPARE(devices.b.content().size(), 6); // the only connection waits for an answer
    QCOMPARE(devices.b.sync.status().missingCount, 1);
    devices.b.sync.removeMissing();
    // The answer needs a pass to take effect on both sides, after which the table in the account
    // is empty as well.
    awaited(devices.b.sync.syncNow());
    QCOMPARE(devices.b.content(), a.content());
    QCOMPARE(count(u"connections"_s), u"0"_s);
}

// Walks one connection through conflicts: two edits, an edit against a deletion, and an edit in an
// open form. The secrets count upwards, so the lists show which version ended up where.
void TestSync::keepsBothVersions()
{
    TwoDevices devices(email);
    const QString id = devices.a.saveConnection(u"Shop"_s, u"1"_s);
    devices.syncBoth();
    // The newer version keeps the place, whoever is first.
    devices.b.changeSecret(id, u"2"_s);
    // b changed first but a syncs first, so b meets the conflict. a's version is the newer one and
    // keeps the id, although b is the device that resolves it.
    devices.a.changeSecret(id, u"3"_s);
    devices.syncBoth();
    // connections() joins name and secret: the entry with the name Shop and the secret 3 appears
    // as "Shop 3".
    QStringList both{u"Shop (older version) 2"_s, u"Shop 3"_s};
    QCOMPARE(devices.a.connections(), both);
    QCOMPARE(devices.b.connections(), both);
    QVERIFY(devices.b.ui.snackBar.text().contains(u"1 entry was changed on two devices"_s));
    devices.a.changeSecret(id, u"4"_s);
    // Now the older version is already in the account when b changes the entry. b's 5 keeps the
    // place and 4 becomes a second copy, beside the 2 from before.
    awaited(devices.a.sync.syncNow());
    devices.b.changeSecret(id, u"5"_s);
    devices.syncBoth();
    both = QStringList{u"Shop (older version) 2"_s, u"Shop (older version) 4"_s, u"Shop 5"_s};
    QCOMPARE(devices.a.connections(), both);
    QCOMPARE(devices.b.connections(), both);

    // A change beats a deletion, on either side.
    devices.a.store.connections.deleteConnection(id);
    devices.b.changeSecret(id, u"6"_s);
    // b's change reaches the account before a has told its deletion. a then finds a new version of
    // what it deleted and takes it back.
    awaited(devices.b.sync.syncNow());
    devices.syncBoth();
    QVERIFY(devices.a.connections().contains(u"Shop 6"_s));
    devices.a.changeSecret(id, u"7"_s);
    devices.b.store.connections.deleteConnection(id);
    // The other way round the deletion gets there first. a has a change and finds nothing in the
    // account, so it sends the entry again.
    awaited(devices.b.sync.syncNow());
    devices.syncBoth();
    QVERIFY(devices.b.connections().contains(u"Shop 7"_s));

    // What comes while a form is open waits for it, and does not go under when it is saved.
    {
        // Any QObject can stand for the form. The edit is tied to its lifetime, so the end of this
        // block is what closes the form.
        const QObject form;
        devices.b.store.connections.noteEdited(id, &form);
        devices.a.changeSecret(id, u"8"_s);
        devices.syncBoth();
        QVERIFY(devices.b.connections().contains(u"Shop 7"_s));
        // Saved on top of 7 while 8 already waits in the account. Both were made from the same
        // version, so 9 must not simply replace 8; it comes back as an older version below.
        devices.b.changeSecret(id, u"9"_s);
    }
    devices.syncBoth();
    QVERIFY(devices.a.connections().contains(u"Shop 9"_s));
    QVERIFY(devices.a.connections().contains(u"Shop (older version) 8"_s));
    // Puts a known secret in place and syncs it, so that saving 7 once more is really a save
    // without a change.
    devices.a.changeSecret(id, u"7"_s);
    devices.syncBoth();

    // A form that was saved as it was changes nothing.
    devices.a.changeSecret(id, u"7"_s);
    const qsizetype before = backend.requests().size();
    awaited(devices.a.sync.syncNow());
    // As many requests as a pass with nothing to do, so the repeated save sent no row.
    QCOMPARE(backend.requests().size() - before, 8);
    QVERIFY(!devices.a.sync.status().hasWaiting);
}

// Connections and storage hosts hold a copy of the password of the SSH client they are linked to.
// When the client changes on one device, copies that were linked on the other in the meantime must
// follow as soon as the client arrives there.
void TestSync::handsTheRouteOfAClientOn()
{
    TwoDevices devices(email);
    SyncDevice &a = devices.a;
    SyncDevice &b = devices.b;
    a.store.sshClients.addClient({{"id", generateUuidV4()}, {"name", "Web"}, {"password", "1"}});
    devices.syncBoth();
    const QString client = a.store.sshClients.list().first().id;
    const auto link = [&client](SyncDevice &device, const QString &name) {
        const QString id = device.saveConnection(name, u"x"_s);
        // Stores both the id of the client and the copy of its password, as a link does.
        device.store.connections.changeKeys(id,
                                            {{"linkedSshClientId", client}, {"sshPassword", "1"}});
        return id;
    };
    const QString shared = link(a, u"Shared"_s);
    devices.syncBoth();

    // The first device does not know what the second one has linked since.
    const QString edited = link(b, u"Edited"_s);
    StorageHost host{.protocol = StorageHost::sftp, .displayName = u"Files"_s};
    // In a storage host the copied password is called Password, in a connection sshPassword. The
    // client has to reach both.
    host.fields = {{u"linkedSshClientId"_s, client}, {u"Password"_s, u"1"_s}};
    b.store.storageHosts.addHost(host);
    // On a this reaches the connection Shared, the one link that a knows. The rename after it
    // gives the same entry a change of its own, which must arrive together with the new password.
    a.store.sshClients.updateClient(client, {{"password", "2"}});
    a.store.connections.changeKeys(shared, {{"name", "Renamed"}});
    awaited(a.sync.syncNow());

    const auto passwords = [](SyncDevice &device) {
        QStringList found;
        // Loaded anew, so that the list shows what the pass has written to the store.
        device.store.connections.load();
        for (const ConnectionProfile &connection : device.store.connections.list())
            found.append(connection.name + u' ' + connection.map()["sshPassword"].toString());
        found.sort();
        return found;
    };
    {
        const QObject form;
        b.store.connections.noteEdited(edited, &form);
        awaited(b.sync.syncNow());
        // The connection whose form is open keeps the old password for now, while the other one
        // already has the new one. Changing it beneath the form would let the form save over it.
        QCOMPARE(passwords(b), QStringList({"Edited 1", "Renamed 2"}));
    }
    devices.syncBoth();
    // With the form gone the held client password is handed on after all, to the connection and to
    // the storage host.
    QCOMPARE(passwords(b), QStringList({"Edited 2", "Renamed 2"}));
    QCOMPARE(b.store.storageHosts.list().first().fields["Password"], u"2"_s);
    QVERIFY(!b.sync.status().hasWaiting);
    QCOMPARE(a.content(), b.content());
}

void TestSync::bringsBackAClientWithItsLinks_data()
{
    QTest::addColumn<bool>("isDeletionFirst");
    QTest::newRow("deletion first") << true;
    QTest::newRow("edit first") << false;
}

// One device deletes a client, whose links go with it or lose it, while the other gives it a new
// password. The edit must win with either order of passes, and the links must come back complete.
void TestSync::bringsBackAClientWithItsLinks()
{
    QFETCH(bool, isDeletionFirst);
    TwoDevices devices(email);
    SyncDevice &a = devices.a;
    SyncDevice &b = devices.b;
    const QString client = generateUuidV4();
    a.store.sshClients.addClient({{"id", client}, {"name", "Web"}, {"password", "1"}});
    const RouteSettings route = RouteSettings::fromClient(a.store.sshClients.list().first().map());
    // Makes the storage host that belongs to the client, so that the deletion concerns a client, a
    // host and a connection at once.
    createLinkedSftpProfile(a.store.repositories, u"Web"_s, route, client);
    const QString shop = a.saveConnection(u"Shop"_s, u"x"_s);
    a.store.connections.changeKeys(shop, {{"linkedSshClientId", client}, {"sshPassword", "1"}});
    devices.syncBoth();

    b.store.sshClients.updateClient(client, {{"password", "2"}});
    a.store.sshClients.deleteClient(client); // later, so that its versions are the newer ones
    // Whoever goes first puts its view into the account, and the second one has to deal with it.
    // The first row lets the deletion arrive before the edit, the second row the edit before the
    // deletion.
    awaited((isDeletionFirst ? a : b).sync.syncNow());
    awaited((isDeletionFirst ? b : a).sync.syncNow());
    devices.syncBoth();
    // Both devices must agree: one client, one host and one connection, all linked to the same id
    // and with the password 2. A second copy of any of them would show in the sizes.
    for (SyncDevice *device : {&a, &b}) {
        device->store.storageHosts.load();
        device->store.connections.load();
        QCOMPARE(device->store.sshClients.list().size(), 1);
        QCOMPARE(device->store.storageHosts.list().size(), 1);
        QCOMPARE(device->store.storageHosts.list().first().fields["Password"], u"2"_s);
        QCOMPARE(device->store.storageHosts.list().first().fields["linkedSshClientId"], client);
        QCOMPARE(device->connections(), QStringList(u"Shop x"_s));
        const QJsonObject connection = device->store.connections.list().first().map();
        QCOMPARE(connection["sshPassword"].toString(), u"2"_s);
    }
}

// A pass that still sends has already written what came.
void TestSync::editsWhatHasJustArrived()
{
    // b has to receive a changed connection and to send a folder in the same pass. The pass is
    // held at the folder, and by then the connection must be usable.
    TwoDevices devices(email);
    const QString id = devices.a.saveConnection(u"Shop"_s, u"1"_s);
    devices.syncBoth();
    devices.a.changeSecret(id, u"2"_s);
    awaited(devices.a.sync.syncNow());
    devices.b.store.folders.addFolder(u"Folder"_s, u"connection"_s);

    const QString path = u"/rest/folders"_s;
    // Holds two requests to this path, so the pass stops twice and can be looked at in between.
    backend.fail(path, TestBackend::Held, 0, 2);
    const qsizetype before = backend.requests(path).size();
    devices.b.sync.startSync();
    QTRY_COMPARE(backend.requests(path).size(), before + 1);
    backend.release();
    // The first held request was the reading of the table and the second is the sending of the
    // folder, so b has now written what it received.
    QTRY_COMPARE(backend.requests(path).size(), before + 2);
    const QObject form;
    ConnectionsNotifier &connections = devices.b.store.connections;
    connections.noteEdited(id, &form);
    // A form opened at this moment starts from 2. Starting from 1, it would bring back the old
    // secret when saved.
    QCOMPARE(connections.find(id)->map()["password"].toString(), u"2"_s);
    // Has to come before the next await, which would otherwise wait for a pass that is still held.
    backend.release();
    awaited(devices.b.sync.syncNow());
}

// Saving an entry without changing it is no edit, so it does not beat a deletion the way a real
// change does in keepsBothVersions.
void TestSync::removesWhatWasSavedAsItWas()
{
    TwoDevices devices(email);
    const QString id = devices.a.saveConnection(u"Shop"_s, u"1"_s);
    // With a second connection the loss is one of two and is carried out at once. Were Shop the
    // only one, b would wait for an answer as in carriesEachKind.
    devices.a.saveConnection(u"Other"_s, u"1"_s);
    devices.syncBoth();
    devices.a.store.connections.deleteConnection(id);
    awaited(devices.a.sync.syncNow());
    devices.b.changeSecret(id, u"1"_s);
    awaited(devices.b.sync.syncNow());
    QCOMPARE(devices.b.connections(), QStringList(u"Other 1"_s));
    QVERIFY(!devices.b.sync.status().hasWaiting);
}

// A bookmark is taken back on a while its pass is still running. The deletion must reach the
// account although that pass had asked for the state before it.
void TestSync::deletesWhatIsLetGoDuringAPass()
{
    TwoDevices devices(email);
    const auto save = [](SyncDevice &device, const QString &query) {
        QueryHistoryDao history(device.store.store);
        history.setBookmarked(history.insertEntry({.connectionName = u"c"_s, .query = query}),
                              true);
    };
    save(devices.a, u"first"_s);
    devices.syncBoth();
    // Gives a's pass something to read, as otherwise there would be no second request to hold it
    // at.
    save(devices.b, u"second"_s);
    awaited(devices.b.sync.syncNow());

    // The pass reads only what is new to it, and the first query was not when it asked.
    const QString path = u"/rest/saved_queries"_s;
    backend.fail(path, TestBackend::Held, 0, 2);
    const qsizetype before = backend.requests(path).size();
    devices.a.sync.startSync();
    QTRY_COMPARE(backend.requests(path).size(), before + 1);
    backend.release();
    // The second request reads the query of b, which is therefore not in a's history yet. The
    // first entry below is a's own one.
    QTRY_COMPARE(backend.requests(path).size(), before + 2);
    // The bookmark goes through the notifier, which also has the cloud, and not through the bare
    // QueryHistoryDao, as it would when a user takes it away.
    QueryHistoryNotifier history(devices.a.store.store, devices.a.preferences,
                                 devices.a.ui.settings, devices.a.store.cloud);
    history.setBookmarked(history.entries().first().id, false);
    backend.release();
    awaited(devices.a.sync.syncNow());
    QCOMPARE(devices.a.sync.status().problems, QVariantList());
    // The one left is b's query. Two would mean that the deletion was lost, none that it took the
    // new query along.
    QCOMPARE(count(u"saved_queries"_s), u"1"_s);
    QCOMPARE(devices.a.content().size(), 1);
}

// Two kinds of loss, each with both answers. The column "missing" is the number that the status
// has to name.
void TestSync::asksBeforeLargeRemovals_data()
{
    QTest::addColumn<QString>("loss");
    QTest::addColumn<int>("missing");
    QTest::addColumn<bool>("isRemoved");
    for (const bool isRemoved : {true, false}) {
        const char *answer = isRemoved ? "remove" : "upload";
        QTest::addRow("one table, %s", answer) << "DELETE FROM connections" << 7 << isRemoved;
        // The names run from 0 to 6 and those below 4 go: four of seven, which is just more than
        // half.
        QTest::addRow("more than half, %s", answer)
            << "DELETE FROM connections WHERE name < '4'" << 4 << isRemoved;
    }
}

// Connections vanish from the account in great numbers, and the device must ask before it removes
// them. Until then nothing is removed and nothing is sent again.
void TestSync::asksBeforeLargeRemovals()
{
    QFETCH(QString, loss);
    QFETCH(int, missing);
    QFETCH(bool, isRemoved);
    DeviceData data;
    SyncDevice device(data);
    device.signIn(email);
    // Answers may be shorter than the tables.
    backend.setMostRows(3);
    for (int i = 0; i < 7; ++i)
        device.saveConnection(QString::number(i), u"x"_s);
    awaited(device.sync.syncNow());
    // With at most 3 rows in an answer, seven connections take several answers. Reading just the
    // first one would make four of them look missing.
    awaited(device.sync.syncNow());
    QCOMPARE(device.connections().size(), 7);
    QCOMPARE(device.sync.status().missingCount, 0);
    backend.setMostRows(1000);

    backend.query(loss);
    // Those that the account never had tell nothing about its loss.
    for (int i = 0; i < 6; ++i)
        device.saveConnection(u"new"_s, u"x"_s);
    // Of all 13 connections four are less than half, of the seven that were synced before they are
    // more. Counting the new ones in would remove the four without a question.
    awaited(device.sync.syncNow());
    QCOMPARE(device.sync.status().missingCount, missing);
    QCOMPARE(device.connections().size(), 13);
    // Iterates over a copy of the list, since each deletion changes the list itself.
    for (const ConnectionProfile &connection : QList(device.store.connections.list())) {
        if (connection.name == u"new"_s)
            device.store.connections.deleteConnection(connection.id);
    }
    // The next run asks anew.
    awaited(device.sync.syncNow());
    QCOMPARE(device.sync.status().missingCount, missing);

    device.sync.startSync(); // the answer may come while a pass runs
    // The answer has to hold for the pass that is already running or for the next one, so the test
    // awaits a pass before it checks anything.
    isRemoved ? device.sync.removeMissing() : device.sync.uploadMissing();
    awaited(device.sync.syncNow());
    QCOMPARE(device.sync.status().missingCount, 0);
    // With four missing, removing leaves 3 of 7, and uploading brings the account back to 7.
    // Device and account must end with the same number.
    QCOMPARE(device.connections().size(), isRemoved ? 7 - missing : 7);
    QCOMPARE(count(u"connections"_s), QString::number(isRemoved ? 7 - missing : 7));
}

// Rows that cannot be used, on the device or in the account, are named in the status and do not
// stop the good ones.
void TestSync::skipsBadRowsAndNamesThem()
{
    TwoDevices devices(email);
    for (const QString &name : {u"good"_s, u"better"_s, u"broken here"_s})
        devices.a.saveConnection(name, u"x"_s);
    // Written past the store's own methods, so that the device has a row it cannot open itself and
    // therefore cannot send.
    devices.a.store.store.database().run(
        "UPDATE connections_table SET encrypted_details = '2:AAAA' WHERE name = 'broken here'");
    // Puts a row into the account without any device, the way a foreign or damaged one would lie
    // there.
    const auto add = [this](const QString &name, const QString &details) {
        backend.query(u"INSERT INTO connections (user_id, id, name, type, encrypted_details)"
                      " VALUES ('%1', '%2', '%3', 'mysql', '%4')"_s.arg(userId, generateUuidV4(),
                                                                        name, details));
    };
    // Sends the two good connections first. The bad rows are added afterwards and met by the next
    // pass.
    awaited(devices.a.sync.syncNow());
    add(u"other password"_s, encryptWithPassphrase(u"{}"_s, u"other"_s));
    add(u"never sealed"_s, u"{\"host\":\"db\"}"_s);
    add(u"garbage"_s, u"AAAA:BBBB"_s);
    // This one opens with the right password, but holds an array where an object is needed.
    add(u"no object"_s, encryptWithPassphrase(u"[1]"_s, devices.a.data.password));

    awaited(devices.a.sync.syncNow());
    QStringList named;
    for (const QVariant &problem : devices.a.sync.status().problems)
        named.append(problem.toMap()[u"name"_s].toString());
    named.sort();
    const QStringList expected{u"broken here"_s, u"garbage"_s, u"never sealed"_s, u"no object"_s,
                               u"other password"_s};
    QCOMPARE(named, expected);
    // Five named problems, and still a success: such rows are no failure of the pass.
    QCOMPARE(devices.a.sync.status().phase, SyncStatus::Success);
    awaited(devices.b.sync.syncNow());
    const QStringList arrived{u"better x"_s, u"good x"_s};
    QCOMPARE(devices.b.connections(), arrived);

    // What did not open is not read again, and a refusal holds nothing else up.
    const qsizetype before = backend.requests().size();
    awaited(devices.b.sync.syncNow());
    QCOMPARE(backend.requests().size() - before, 8);
    backend.query(u"ALTER TABLE connections ADD CONSTRAINT no_evil CHECK (name <> 'evil')"_s);
    devices.b.saveConnection(u"evil"_s, u"x"_s);
    devices.b.saveConnection(u"fine"_s, u"x"_s);
    awaited(devices.b.sync.syncNow());
    // Dropped before the checks, because a failing check leaves the test and the constraint would
    // then stay for those that follow.
    backend.query(u"ALTER TABLE connections DROP CONSTRAINT no_evil"_s);
    // The refused connection goes on waiting, while the one saved after it has arrived.
    QVERIFY(devices.b.sync.status().hasWaiting);
    QCOMPARE(
        backend.query(u"SELECT name FROM connections WHERE name IN ('evil', 'fine')"_s).trimmed(),
        u"fine"_s);
}

// Each sealed text is bound to its entry. Moved to another row it still opens under the same
// password, but must not be taken, or the connection named Test would lead to Production.
void TestSync::opensNothingThatWasSealedForAnotherEntry()
{
    TwoDevices devices(email);
    devices.a.saveConnection(u"Production"_s, u"real"_s);
    devices.a.saveConnection(u"Test"_s, u"harmless"_s);
    devices.a.saveConnection(u"Other"_s, u"1"_s);
    awaited(devices.a.sync.syncNow());
    // Swaps the contents of the two rows in one statement. PostgreSQL reads both as they were
    // before the update, so neither is overwritten first.
    backend.query(u"UPDATE connections c SET encrypted_details = o.encrypted_details"
                  " FROM connections o WHERE c.user_id = '%1' AND o.user_id = c.user_id"
                  " AND c.name IN ('Production', 'Test') AND o.name IN ('Production', 'Test')"
                  " AND o.name <> c.name"_s.arg(userId));
    awaited(devices.b.sync.syncNow());
    QCOMPARE(devices.b.connections(), QStringList(u"Other 1"_s));
    // Both count as closed, just like rows under an unknown password, and the third connection
    // arrives undisturbed.
    QCOMPARE(devices.b.sync.status().closedCount, 2);
    const QStringList all{u"Other 1"_s, u"Production real"_s, u"Test harmless"_s};
    // a still has the real contents, as it has not taken the swapped ones, and writes them over
    // the rows. b can then read all three.
    awaited(devices.a.sync.replaceClosed());
    QCOMPARE(devices.a.connections(), all);
    awaited(devices.b.sync.syncNow());
    QCOMPARE(devices.b.connections(), all);
}

// A row that is damaged on the device alone is fetched again from the account, although the
// account has nothing newer.
void TestSync::bringsBackWhatNoLongerOpens()
{
    DeviceData data;
    SyncDevice device(data);
    device.signIn(email);
    for (const QString &name : {u"Shop"_s, u"Web"_s})
        device.saveConnection(name, u"1"_s);
    awaited(device.sync.syncNow());
    device.store.store.database().run(
        "UPDATE connections_table SET encrypted_details = '2:AAAA' WHERE name = 'Shop'");
    // The damaged connection leaves the list and is counted by unreadableCount instead, until the
    // pass replaces it.
    QCOMPARE(device.connections(), QStringList(u"Web 1"_s));
    QCOMPARE(device.store.connections.unreadableCount(), 1);
    // Going by times alone, this pass would find nothing to do. That the row does not open has to
    // be reason enough to read it again.
    awaited(device.sync.syncNow());
    QCOMPARE(device.store.connections.unreadableCount(), 0);
    QCOMPARE(device.connections(), (QStringList{u"Shop 1"_s, u"Web 1"_s}));
    QCOMPARE(device.sync.status().problems, QVariantList());
}

// The rows are the ways by which one device can replace the vault of the account. Each one is a
// function that the test calls when both devices are prepared.
void TestSync::keepsWhatANewVaultLeavesOut_data()
{
    using Begin = std::function<void(SyncDevice &)>;
    // Tells whether b still has its notes of which vault its entries belong to. Without them it
    // has to find out in another way that the vault is a new one.
    QTest::addColumn<bool>("hasNotes");
    QTest::addColumn<Begin>("begin");
    // Captured by value below, as the functions run long after this one has returned.
    const QString password = u"second password"_s;
    QTest::newRow("behind the lock")
        << true << Begin([=](SyncDevice &device) { device.startFresh(password); });
    for (const bool hasNotes : {true, false}) {
        QTest::addRow("over open data%s", hasNotes ? "" : ", its notes lost")
            << hasNotes << Begin([=](SyncDevice &device) { device.startOver(password); });
    }
    QTest::newRow("first the password, then Replace") << true << Begin([=](SyncDevice &device) {
        // The path in single steps: try the password, complete the setup with what came back,
        // switch the sync on, and replace what does not open.
        const OpenedCopy copy = awaited(device.store.cloud.vault->opens(password));
        device.store.vault.completeSetup(quickVault(device.store, password, u"ABCD"_s, copy));
        // Set by hand, because the test later gives b the password from a.data.
        device.data.password = password;
        // The test has switched a's sync off before, so without this the next pass would do
        // nothing.
        device.sync.switchOn();
        awaited(device.sync.syncNow());
        QVERIFY(device.sync.status().closedCount > 0);
        awaited(device.sync.replaceClosed());
        QCOMPARE(device.sync.status().closedCount, 0);
    });
}

// A new vault is made on a device that does not have all entries. The other device must take the
// missing ones for left out and not for deleted, and send them again.
void TestSync::keepsWhatANewVaultLeavesOut()
{
    QFETCH(bool, hasNotes);
    QFETCH(std::function<void(SyncDevice &)>, begin);
    TwoDevices devices(email);
    SyncDevice &a = devices.a;
    SyncDevice &b = devices.b;
    for (const QString &name : {u"1"_s, u"2"_s, u"3"_s, u"4"_s})
        a.saveConnection(name, u"x"_s);
    devices.syncBoth();
    b.setPassword(b.data.password); // from now on its vault could be closed
    // a keeps its four connections and from here on learns nothing of 5 and 6, so its new vault
    // will lack them.
    awaited(a.sync.switchOff(false));
    for (const QString &name : {u"5"_s, u"6"_s})
        b.saveConnection(name, u"x"_s);
    awaited(b.sync.syncNow());
    // Two of them have changed since, on a device that does not reach the account.
    b.changeSecret(b.store.connections.list()[0].id, u"y"_s);
    // No pass of b follows before the vault is replaced, so these two secrets exist on b alone.
    // They must survive as changes, while a puts the old ones into the new vault.
    b.changeSecret(b.store.connections.list()[1].id, u"y"_s);
    const QStringList saved = b.connections();
    QCOMPARE(saved.size(), 6);

    begin(a);
    if (!hasNotes) {
        // Takes away the note for each kind, since a single one left over would still tell which
        // vault b came from.
        for (const SyncKind *kind : SyncKind::all())
            b.preferences.values.remove(u"sync_vault_of_"_s + kind->cloudTable);
    }
    b.follow(email, a.data.password);
    devices.syncBoth();
    QCOMPARE(b.connections(), saved);
    QCOMPARE(a.connections(), saved);
    // Neither device may ask about missing entries. Nothing was deleted, and a question would
    // invite the user to remove them.
    QCOMPARE(a.sync.status().missingCount + b.sync.status().missingCount, 0);
    QCOMPARE(count(u"connections"_s), u"6"_s);

    // From now on a deletion is one again.
    a.store.connections.deleteConnection(a.store.connections.list().first().id);
    devices.syncBoth();
    QCOMPARE(b.connections(), a.connections());
    QCOMPARE(b.connections().size(), 5);
}

// The same question for folders and saved queries, when the device that has them begins the new
// vault itself.
void TestSync::keepsFoldersAndSavedQueriesInANewVault()
{
    TwoDevices devices(email);
    SyncDevice &a = devices.a;
    a.store.folders.addFolder(u"Shops"_s, u"connection"_s);
    QueryHistoryDao history(a.store.store);
    history.setBookmarked(history.insertEntry({.connectionName = u"c"_s, .query = u"SELECT 1"_s}),
                          true);
    devices.syncBoth();
    a.startFresh(u"second password"_s);
    awaited(a.sync.syncNow());
    QCOMPARE(a.sync.status().phase, SyncStatus::Success);
    QCOMPARE(a.sync.status().missingCount, 0);
    QCOMPARE(a.content().size(), 2);
    QCOMPARE(history.countBookmarked(), 1);
    // Two texts are joined here, so "11" means one row in each table and not eleven.
    QCOMPARE(count(u"folders"_s) + count(u"saved_queries"_s), u"11"_s);
    // The code that was just shown opens the vault elsewhere.
    devices.b.signIn(email);
    // b has not been given the new password. The recovery code alone must bring it out of the new
    // vault.
    QCOMPARE(awaited(devices.b.store.cloud.vault->recoverMasterPassword(u"ABCD"_s)),
             u"second password"_s);
}

// Another device empties the account in the middle of a pass. The rows it has removed so far must
// not pass for deletions.
void TestSync::takesNoHalfEmptiedAccountForDeletions()
{
    TwoDevices devices(email);
    for (int i = 0; i < 5; ++i)
        devices.a.saveConnection(QString::number(i), u"x"_s);
    devices.syncBoth();
    // Makes the reading of five rows take more than one answer, so that the emptying falls between
    // them.
    backend.setMostRows(3);
    const QString path = u"/rest/connections"_s;
    backend.fail(path, TestBackend::Held);
    const qsizetype before = backend.requests(path).size();
    devices.b.sync.startSync();
    QTRY_COMPARE(backend.requests(path).size(), before + 1);
    // Another device begins anew while this one reads.
    backend.query(u"DELETE FROM vault_recovery_backups WHERE user_id = '%1'"_s.arg(userId));
    // Two of five are no more than half, so the question about large removals does not have to
    // come up. That the vault's row is gone must be what keeps b from removing them.
    backend.query(u"DELETE FROM connections WHERE name < '2' AND user_id = '%1'"_s.arg(userId));
    backend.release();
    awaited(devices.b.sync.syncNow());
    backend.setMostRows(1000);
    QCOMPARE(devices.b.connections().size(), 5);
    // The account ends complete again, so b has also sent the two that had vanished.
    QCOMPARE(count(u"connections"_s), u"5"_s);
}

// a breaks off while it empties the account. b must recognise that state, be able to finish the
// work, and fill the account from its own entries.
void TestSync::finishesTheEmptyingThatAnotherDeviceBegan()
{
    TwoDevices devices(email);
    for (int i = 0; i < 4; ++i)
        devices.a.saveConnection(QString::number(i), u"x"_s);
    devices.syncBoth();
    // Nine requests get a web page for an answer, enough to break the emptying off in the middle
    // even if it is tried again.
    backend.fail(u"/rest/connections"_s, TestBackend::Html, 0, 9);
    QVERIFY_THROWS_EXCEPTION(StoreError, awaited(devices.a.store.vault.startFresh()));
    // The start stays noted after the failure, so a can go on with it later.
    QVERIFY(devices.a.store.vault.isFreshStartBegun());
    backend.stopFailing();

    devices.b.signIn(email);
    awaited(devices.b.sync.syncNow());
    QVERIFY(devices.b.sync.status().isHalfEmptied);
    CloudVault &vault = *devices.b.store.cloud.vault;
    // Half emptied is an answer of its own. Called empty, the account would be written to beside
    // the leftovers; called full, the password would be asked for in vain.
    QCOMPARE(awaited(vault.hasData()), CloudData::HalfEmptied);
    QCOMPARE(awaited(vault.opens(devices.b.data.password)).answer, CloudData::HalfEmptied);
    QCOMPARE(awaited(vault.clear()), QString());
    awaited(devices.b.sync.syncNow());
    QVERIFY(!devices.b.sync.status().hasOtherPassword && !devices.b.sync.status().isHalfEmptied);
    QCOMPARE(devices.b.connections().size(), 4);
    QCOMPARE(count(u"connections"_s), u"4"_s);
}

// Two devices empty the account at the same time. The slower one must stop as soon as the other
// has finished, or it would delete what was saved since.
void TestSync::leavesTheAccountToWhoFinishedItsEmptying()
{
    TwoDevices devices(email);
    devices.a.saveConnection(u"Shop"_s, u"1"_s);
    devices.syncBoth();
    backend.fail(u"/rest/folders"_s, TestBackend::Held);
    const qsizetype before = backend.requests(u"/rest/folders"_s).size();
    // Not awaited yet: the clearing stays under way at the held folder request while b does the
    // same from beginning to end.
    auto clearing = devices.a.store.cloud.vault->clear();
    QTRY_VERIFY(backend.requests(u"/rest/folders"_s).size() > before);
    QCOMPARE(awaited(devices.b.store.cloud.vault->clear()), QString());
    awaited(devices.b.sync.syncNow());
    // a's clearing goes on now, with b's new vault and connection already in the account.
    backend.release();
    // An empty text means that there was no error: somebody else having done the work is no
    // failure.
    QCOMPARE(awaited(std::move(clearing)), QString());
    devices.syncBoth();
    QCOMPARE(devices.b.connections(), QStringList(u"Shop 1"_s));
    QCOMPARE(count(u"connections"_s), u"1"_s);
}

// A change of password is not a new vault. What was deleted before it is still a deletion for a
// device that learns of both at once.
void TestSync::removesWhatWasDeletedBeforeAnotherPassword()
{
    TwoDevices devices(email);
    for (int i = 0; i < 4; ++i)
        devices.a.saveConnection(QString::number(i), u"x"_s);
    devices.syncBoth();
    devices.a.store.connections.deleteConnection(devices.a.store.connections.list().first().id);
    // The deletion reaches the account under the old password, and b does not sync again until the
    // password has changed too.
    awaited(devices.a.sync.syncNow());
    devices.a.setPassword(u"second password"_s);
    awaited(devices.a.sync.syncNow());
    devices.b.follow(email, u"second password"_s);
    devices.syncBoth();
    QCOMPARE(devices.b.connections().size(), 3);
    QCOMPARE(devices.b.connections(), devices.a.connections());
}

// Another password comes from one device, and the other one has to stop, ask for it, and then go
// on without losing what it changed meanwhile.
void TestSync::followsAnotherPassword()
{
    TwoDevices devices(email);
    SyncDevice &a = devices.a;
    SyncDevice &b = devices.b;
    const QString id = a.saveConnection(u"Shop"_s, u"1"_s);
    a.store.folders.addFolder(u"Folder"_s, u"connection"_s);
    devices.syncBoth();

    a.setPassword(u"second password"_s);
    awaited(a.sync.syncNow());
    QCOMPARE(a.sync.status().phase, SyncStatus::Success);
    b.changeSecret(id, u"2"_s);
    // Ordered by id, so that the two texts can be compared. Any write by b, to whichever column,
    // would show as a difference.
    const QString inCloud = backend.query(u"SELECT * FROM connections ORDER BY id"_s);
    awaited(b.sync.syncNow());
    QVERIFY(b.sync.status().hasOtherPassword);
    QCOMPARE(backend.query(u"SELECT * FROM connections ORDER BY id"_s), inCloud);

    // A wrong password and a service that does not answer must be told apart, as the user can mend
    // one of them by typing again and the other not.
    const OpenedCopy refused = awaited(b.store.cloud.vault->opens(u"wrong"_s));
    QCOMPARE(refused.answer, CloudData::No);
    backend.fail(u"/rest"_s, TestBackend::Html);
    QCOMPARE(awaited(b.store.cloud.vault->opens(u"second password"_s)).answer,
             CloudData::Unreachable);
    // The recovery code is accepted in small letters.
    QCOMPARE(awaited(b.store.cloud.vault->recoverMasterPassword(u"abcd"_s)), u"second password"_s);
    const OpenedCopy copy = awaited(b.store.cloud.vault->opens(u"second password"_s));
    QCOMPARE(copy.answer, CloudData::Yes);
    // The copy that opens() has read is handed over together with the password, so that the vault
    // is completed from what the account really holds.
    b.setPassword(u"second password"_s, copy);
    devices.syncBoth();
    QVERIFY(!b.sync.status().hasOtherPassword);
    // b made this change while it could not sync. It arrives under the new password and replaces
    // the 1.
    QCOMPARE(a.connections(), QStringList(u"Shop 2"_s));
    QCOMPARE(a.content(), b.content());

    // All of it is sealed anew, and then the earlier password is forgotten.
    devices.syncBoth();
    for (const SyncDevice *device : {&a, &b})
        QVERIFY(!device->preferences.values.contains(u"sync_earlier_passwords"_s));
    DeviceData dataC;
    dataC.password = u"second password"_s;
    // c has never known the first password, so equal contents prove that no row is still sealed
    // under it.
    SyncDevice c(dataC);
    c.signIn(email);
    awaited(c.sync.syncNow());
    QCOMPARE(c.content(), a.content());

    // However often that happens, what is saved behind it is the later version.
    for (int number = 3; number < 20; ++number) {
        // Seventeen changes, with the numbers 3 to 19, of which a sees none until it is given the
        // last one from dataC.
        c.setPassword(u"password %1"_s.arg(number));
        awaited(c.sync.syncNow());
    }
    a.setPassword(dataC.password, awaited(a.store.cloud.vault->opens(dataC.password)));
    awaited(a.sync.syncNow());
    c.changeSecret(id, u"3"_s);
    awaited(c.sync.syncNow());
    awaited(a.sync.syncNow());
    QCOMPARE(a.connections(), QStringList(u"Shop 3"_s));
}

// A recovery code is reused when the password changes, but only as long as the device's code is
// the one in force.
void TestSync::keepsNoRecoveryCodeOfBefore()
{
    TwoDevices devices(email);
    const QString password = devices.dataA.password;
    devices.a.setPassword(password);
    devices.syncBoth();
    // The result is not given to completeSetup, so the password stays as it is and the same change
    // can be asked for twice.
    const auto changed = [&] {
        return awaited(devices.a.store.vaultService.changeMasterPassword(password, u"another"_s));
    };
    QVERIFY(!changed().isNewCode);

    // Whoever has lost the code may take the same password again.
    const OpenedCopy copy = awaited(devices.b.store.cloud.vault->opens(password));
    // b takes the same password with a new code. The password alone would not tell a that anything
    // has changed.
    devices.b.store.vault.completeSetup(
        awaited(devices.b.store.vaultService.resetMasterPassword(password, copy.time)));
    // b has to sync first, so that a's pass finds the copy with the new code.
    awaited(devices.b.sync.syncNow());
    awaited(devices.a.sync.syncNow());
    QVERIFY(changed().isNewCode);
}

// After a change the message has to tell whether the new password holds for the account or for
// this device alone.
void TestSync::tellsWhereANewPasswordHolds()
{
    DeviceData data;
    SyncDevice device(data);
    device.signIn(email);
    device.setPassword(u"first password"_s);
    QVERIFY(awaited(device.sync.syncNow()));
    VaultActions actions(device.store.vault, device.store.vaultService, device.store.cloud,
                         device.ui);
    VaultForm form;
    // The new password is given twice, as the form asks for it twice. The work goes on in the
    // background and is done when the form is no longer busy; after a minute without that the
    // helper returns false.
    const auto change = [&](const QString &current, const QString &replacement) {
        actions.changeMasterPassword(&form, current, replacement, replacement);
        return QTest::qWaitFor([&form] { return !form.isBusy(); }, 60'000);
    };
    QVERIFY(change(u"first password"_s, u"second password"_s));
    QCOMPARE(device.ui.snackBar.text(), u"Master password updated and synced successfully."_s);

    // Another device has changed it meanwhile.
    backend.query(
        u"UPDATE vault_recovery_backups SET encrypted_vault_payload = '%1' WHERE user_id = '%2'"_s
            .arg(sealAccountPayload(device.store.encryption.deviceKey(), u"of another device"_s),
                 userId));
    // The change itself succeeds. What must differ is the message, since the account keeps the
    // password of the other device.
    QVERIFY(change(u"second password"_s, u"third password"_s));
    QCOMPARE(device.ui.snackBar.text(),
             u"Changed on this device only. Your account has another master password than this "
             "device. Enter it to go on syncing."_s);
}

void TestSync::tellsWhyASyncFailed()
{
    DeviceData data;
    SyncDevice device(data);
    device.signIn(email);
    // Breaks the device's own database, so the error comes from SQLite and has to reach the
    // message unchanged. The database belongs to this test alone and needs no repair.
    device.store.store.database().execute("ALTER TABLE folders_table RENAME TO lost_table");
    QVERIFY(!awaited(device.sync.syncNow()));
    QCOMPARE(device.ui.snackBar.text(), u"Sync failed: no such table: folders_table"_s);
}

// The device changes its password while its sync is off. When it returns, it must recognise the
// account's rows as its own under the earlier password and seal them anew.
void TestSync::sealsAnewWhatTheAccountHadBefore()
{
    DeviceData dataA;
    SyncDevice a(dataA);
    a.signIn(email);
    a.saveConnection(u"Shop"_s, u"1"_s);
    awaited(a.sync.syncNow());
    // The password changes while the device does not sync.
    awaited(a.sync.switchOff(false));
    a.setPassword(u"second password"_s);
    a.sync.switchOn();
    awaited(a.sync.syncNow());
    QCOMPARE(a.sync.status().phase, SyncStatus::Success);

    // Knows the second password alone, so it can open the connection only if a has sealed it anew.
    DeviceData dataB;
    dataB.password = u"second password"_s;
    SyncDevice b(dataB);
    b.signIn(email);
    awaited(b.sync.syncNow());
    QCOMPARE(b.connections(), QStringList(u"Shop 1"_s));
    awaited(a.sync.syncNow());
    // Once nothing needs the earlier password, the device must not keep it.
    QVERIFY(!a.preferences.values.contains(u"sync_earlier_passwords"_s));
}

// One row for an undisturbed change and 23 for links that break after the first, the second and so
// on up to the 23rd request. 9999 is simply more than the test sends.
void TestSync::finishesAChangeOfPassword_data()
{
    QTest::addColumn<int>("requests");
    QTest::newRow("nothing breaks off") << 9999;
    for (int requests = 1; requests < 24; ++requests)
        QTest::addRow("broken off behind %d", requests) << requests;
}

// Breaks the link at some point of a change of password. Wherever that was, the device must know
// exactly what is not yet in the account under the new password, and a later upload must finish
// the rest.
void TestSync::finishesAChangeOfPassword()
{
    QFETCH(int, requests);
    DeviceData data;
    SyncDevice device(data);
    device.signIn(email);
    for (const QString &name : {u"1"_s, u"2"_s, u"3"_s})
        device.saveConnection(name, u"x"_s);
    device.store.sshKeys.addKey({{"name", "Key"}, {"private_key", "k"}});
    awaited(device.sync.syncNow());
    // The key is already in the account, sealed under the first password. It has to be sealed anew
    // although its kind is now switched off.
    device.ui.settings.setSyncKeys(false);

    device.setPassword(u"second password"_s);
    // The first rule lets the given number of requests pass, and the second cuts what follows.
    // Their order matters: a row of 5 answers five requests and none after that.
    backend.fail(u"/rest"_s, TestBackend::None, 0, requests);
    backend.fail(u"/rest"_s, TestBackend::CutBeforeTheWork, 0, 9999);
    awaited(device.sync.syncNow());
    backend.stopFailing();
    OnlyHere before; // the first request may take a link that was just cut
    QTRY_VERIFY(!(before = awaited(device.sync.onlyHere())).isUnsure);
    QCOMPARE(before.switchedOff, QStringList());
    QCOMPARE(before.canUpload, before.count > 0);
    // What is told to be in the account opens there.
    const auto countOpen = [this] {
        DeviceData other;
        other.password = u"second password"_s;
        SyncDevice fresh(other);
        fresh.signIn(email);
        awaited(fresh.sync.syncNow());
        return fresh.content().size();
    };
    // Three connections and a key make 4. If the device says that 1 of them is only here, the
    // newcomer must find 3.
    QCOMPARE(countOpen(), 4 - before.count);

    QVERIFY(device.sync.status().hasWaiting || before.count == 0);
    // Finishes without the password being entered again, from what the broken pass has noted.
    QCOMPARE(awaited(device.sync.upload()), QString());
    QCOMPARE(awaited(device.sync.onlyHere()).count, 0);
    QVERIFY(!device.sync.status().hasWaiting);
    QCOMPARE(countOpen(), 4);
}

// A row that the service refuses to change stays sealed under the earlier password. Each pass has
// to try it again, but must not read it again for that.
void TestSync::readsNothingAgainForWhatStaysSealedBefore()
{
    DeviceData data;
    SyncDevice device(data);
    device.signIn(email);
    for (const QString &name : {u"fine"_s, u"refused"_s})
        device.saveConnection(name, u"x"_s);
    awaited(device.sync.syncNow());
    // NOT VALID spares the rows that are there, while PostgreSQL still checks later writes. The
    // connection can stay, but no longer be updated.
    backend.query(u"ALTER TABLE connections"
                  " ADD CONSTRAINT no_change CHECK (name <> 'refused') NOT VALID"_s);
    device.setPassword(u"second password"_s);
    awaited(device.sync.syncNow());
    const qsizetype before = backend.requests().size();
    // The result is false for as long as the refusal lasts, although the rest is in order.
    QVERIFY(!awaited(device.sync.syncNow()));
    QCOMPARE(backend.requests().size() - before, 8);
    QCOMPARE(device.sync.status().problems.size(), 1);
    // In the account, but under a password that is no longer in use, so for the user it counts as
    // being only here.
    QCOMPARE(awaited(device.sync.onlyHere()).count, 1);

    backend.query(u"ALTER TABLE connections DROP CONSTRAINT no_change"_s);
    QCOMPARE(awaited(device.sync.upload()), QString());
    QCOMPARE(awaited(device.sync.onlyHere()).count, 0);
}

// The account is set back to an earlier state. The devices must put back what it has lost instead
// of taking the old versions or removing the new entries.
void TestSync::keepsWhatARestoredAccountHasLost()
{
    TwoDevices devices(email);
    const QString changed = devices.a.saveConnection(u"Changed"_s, u"1"_s);
    for (const QString &name : {u"1"_s, u"2"_s, u"3"_s})
        devices.a.saveConnection(name, u"x"_s);
    devices.a.store.sshKeys.addKey({{"name", "Key"}, {"private_key", "k"}});
    devices.syncBoth();
    backend.backUp(userId);
    // After the backup there is one change, one new connection and one new folder, three ways in
    // which the account falls behind.
    devices.a.changeSecret(changed, u"2"_s);
    devices.a.saveConnection(u"New"_s, u"x"_s);
    devices.a.store.folders.addFolder(u"New"_s, u"connection"_s);
    // Moves the time of the keys forward as well, so that after the restore they too are older
    // than what the devices have noted.
    backend.query(u"UPDATE ssh_keys SET updated_at = now() WHERE user_id = '%1'"_s.arg(userId));
    devices.syncBoth();
    // What is switched off goes on telling it, and that must count once.
    for (SyncDevice *device : {&devices.a, &devices.b})
        device->ui.settings.setSyncKeys(false);
    backend.restore(userId);

    // The link breaks off when nothing but the earlier version has been sent over.
    backend.fail(u"/rest/folders"_s, TestBackend::None, 0, 1);
    backend.fail(u"/rest/folders"_s, TestBackend::CutBeforeTheWork, 0, 99);
    awaited(devices.b.sync.syncNow());
    backend.stopFailing();
    devices.syncBoth();
    // "Changed 2" would be 1 had the old version won, and "New x" would be missing had its absence
    // passed for a deletion.
    const QStringList kept{u"1 x"_s, u"2 x"_s, u"3 x"_s, u"Changed 2"_s, u"New x"_s};
    QCOMPARE(devices.a.connections(), kept);
    QCOMPARE(devices.b.connections(), kept);
    QCOMPARE(devices.a.content(), devices.b.content());
    QCOMPARE(count(u"folders"_s), u"1"_s);
    // From now on a deletion is one again.
    devices.a.store.connections.deleteConnection(changed);
    devices.syncBoth();
    QCOMPARE(devices.b.connections().size(), 4);
}

// The service refuses the later version each time, so that the earlier one stays.
void TestSync::countsARestoredAccountOnce()
{
    // After a restore, the account keeps one old version for a long time. That must not make each
    // pass treat the account as newly restored, or later deletions would be undone.
    TwoDevices devices(email);
    const QString changed = devices.a.saveConnection(u"refused"_s, u"1"_s);
    const QString deleted = devices.a.saveConnection(u"deleted"_s, u"x"_s);
    for (const QString &name : {u"2"_s, u"3"_s})
        devices.a.saveConnection(name, u"x"_s);
    devices.syncBoth();
    backend.backUp(userId);
    devices.a.changeSecret(changed, u"2"_s);
    devices.syncBoth();
    backend.restore(userId);
    // Lets the restored row stay and refuses its update, so the old version of this connection
    // remains in the account.
    backend.query(u"ALTER TABLE connections"
                  " ADD CONSTRAINT no_change CHECK (name <> 'refused') NOT VALID"_s);
    devices.syncBoth();
    // Made while the account still shows the old version of another entry. It has to arrive as an
    // ordinary deletion.
    devices.a.store.connections.deleteConnection(deleted);
    devices.syncBoth();
    QCOMPARE(devices.b.connections(), QStringList({"2 x", "3 x", "refused 2"}));
    QCOMPARE(devices.a.connections(), devices.b.connections());

    backend.query(u"ALTER TABLE connections DROP CONSTRAINT no_change"_s);
    // With the constraint gone a new change gets through, and nothing may be left over from the
    // refused attempts.
    devices.b.changeSecret(changed, u"3"_s);
    devices.syncBoth();
    QCOMPARE(devices.a.connections(), QStringList({"2 x", "3 x", "refused 3"}));
    QCOMPARE(awaited(devices.a.sync.onlyHere()).count, 0);
}

// Notes are removed one by one and not as a whole, since more can be added between sending them
// and forgetting them. This test needs neither an account nor a pass.
void TestSync::keepsWhatWasNotedMeanwhile()
{
    StandInPreferences preferences;
    EncryptionService encryption;
    encryption.setKeyMaterial(generateDeviceKeyMaterial());
    const QString deleted = u"sync_deleted_saved_query_ids"_s;
    preferences.store(deleted, QStringList{"sent", "deleted meanwhile"});
    // Just the id that was sent goes. The other one was noted meanwhile and still has to be sent.
    SavedQueryKind().forgetDeleted(preferences, {"sent"});
    QCOMPARE(preferences.value(deleted).toStringList(), QStringList("deleted meanwhile"));

    rememberEarlierPassword(preferences, encryption, u"first"_s);
    rememberEarlierPassword(preferences, encryption, u"second"_s);
    // The same for earlier passwords: the second one came later and may still be needed to open
    // rows.
    forgetEarlierPasswords(preferences, encryption, {u"first"_s});
    QCOMPARE(earlierPasswords(preferences, encryption), QStringList("second"));
}

// A pass ends after the account on the device has changed. Its late result must not be noted as
// the state of the next account.
void TestSync::notesNothingForTheNextAccount()
{
    DeviceData data;
    SyncDevice device(data);
    device.signIn(email);
    awaited(device.sync.syncNow());
    device.saveConnection(u"Shop"_s, u"1"_s);
    const QString path = u"/rest/connections"_s;
    // Held twice: at the reading of the connections and then at the sending of the new one, so the
    // row is on its way when the accounts change.
    backend.fail(path, TestBackend::Held, 0, 2);
    const qsizetype before = backend.requests(path).size();
    device.sync.startSync();
    QTRY_COMPARE(backend.requests(path).size(), before + 1);
    backend.release();
    QTRY_COMPARE(backend.requests(path).size(), before + 2);
    // Somebody else signs in, whose session counts a moment later. The next pass would remove here
    // what that account does not have.
    countAsNeverSynced(device.store.store, device.preferences);
    backend.release();
    // Waits for the running pass to end by itself. syncNow() could start another one, which would
    // write notes of its own.
    QTRY_VERIFY(!device.sync.status().isSyncing());
    SqliteStatement row = device.store.store.database().prepare(
        "SELECT sync_dirty, sync_last_cloud_updated_at FROM connections_table");
    QVERIFY(row.next());
    // Still to be sent and without a time from the account. With either of them noted, the next
    // account would seem to have lost the connection.
    QCOMPARE(row.integer(0), 1);
    QVERIFY(row.isNull(1));
}

void TestSync::replacesWhatNobodyOpens_data()
{
    QTest::addColumn<bool>("hasCopy");
    QTest::newRow("beside the vault") << true;
    QTest::newRow("without a vault") << false;
}

// Rows sealed under a password that nobody has are replaced once the user agrees: by the device's
// own version where it has one, and otherwise by nothing.
void TestSync::replacesWhatNobodyOpens()
{
    QFETCH(bool, hasCopy);
    TwoDevices devices(email);
    devices.a.saveConnection(u"Shop"_s, u"1"_s);
    devices.syncBoth();
    backend.query(u"UPDATE connections SET encrypted_details = '%1'"_s.arg(
        encryptWithPassphrase(u"{}"_s, u"lost"_s)));
    // No device has this client, so nobody could ever bring its contents back.
    backend.query(u"INSERT INTO ssh_clients (user_id, id, name, encrypted_details)"
                  " VALUES ('%1', 'x', 'Lost', '%2')"_s.arg(
                      userId, encryptWithPassphrase(u"{}"_s, u"lost"_s)));
    if (!hasCopy)
        backend.query(u"DELETE FROM vault_recovery_backups WHERE user_id = '%1'"_s.arg(userId));
    awaited(devices.a.sync.syncNow());
    // With the vault's row the password is known to be right, and the two rows count as closed.
    // Without it nothing confirms the password, so the whole account counts as being under another
    // one.
    QCOMPARE(devices.a.sync.status().closedCount, hasCopy ? 2 : 0);
    QCOMPARE(devices.a.sync.status().hasOtherPassword, !hasCopy);
    awaited(devices.a.sync.replaceClosed());
    QVERIFY(!devices.a.sync.status().hasOtherPassword);
    QCOMPARE(devices.a.sync.status().closedCount, 0);
    // Replacing removes the client, while the connection is sent again and reaches b below.
    QCOMPARE(count(u"ssh_clients"_s), u"0"_s);
    devices.syncBoth();
    QCOMPARE(devices.b.connections(), QStringList(u"Shop 1"_s));
    QCOMPARE(devices.b.sync.status().closedCount, 0);
}

// The consent to replace closed rows outlasts the program when the link breaks before the work is
// done.
void TestSync::replacesWhatWasAgreedToBeforeARestart()
{
    DeviceData data;
    {
        // The end of this block stands for closing the program: the device goes, and its data
        // stays for the next one.
        SyncDevice device(data);
        device.signIn(email);
        device.saveConnection(u"Shop"_s, u"1"_s);
        awaited(device.sync.syncNow());
        backend.query(u"UPDATE connections SET encrypted_details = '%1'"_s.arg(
            encryptWithPassphrase(u"{}"_s, u"lost"_s)));
        backend.fail(u"/rest/connections"_s, TestBackend::CutBeforeTheWork, 0, 9);
        QVERIFY(!awaited(device.sync.replaceClosed()));
        backend.stopFailing();
    }
    SyncDevice again(data);
    // Nobody agrees a second time here. The pass has to find the earlier consent and carry it out.
    QVERIFY(awaited(again.sync.syncNow()));
    QCOMPARE(again.sync.status().closedCount, 0);
}

// Consent that was given and not yet carried out belongs to one user. Somebody else on the same
// device must be asked again.
void TestSync::replacesNothingByTheConsentOfAnotherUser()
{
    DeviceData data;
    SyncDevice device(data);
    device.signIn(email);
    backend.fail(u"/rest/connections"_s, TestBackend::Html, 0, 9);
    awaited(device.sync.replaceClosed()); // agreed to, and not done
    backend.stopFailing();
    awaited(device.account.signOut());

    const QString next = u"next."_s + email;
    const QString nextId = backend.addAccount(next, testAccountPassword());
    // The next account gets a vault with the same password, so that it opens at once and nothing
    // but the consent can make the difference.
    backend.query(
        u"INSERT INTO vault_recovery_backups (user_id, encrypted_vault_payload)"
        " VALUES ('%1', '%2')"_s.arg(
            nextId, sealAccountPayload(device.store.encryption.deviceKey(), data.password)));
    backend.query(u"INSERT INTO ssh_clients (user_id, id, name, encrypted_details)"
                  " VALUES ('%1', 'x', 'Lost', '%2')"_s.arg(
                      nextId, encryptWithPassphrase(u"{}"_s, u"lost"_s)));
    device.signIn(next);
    awaited(device.sync.syncNow());
    // The client is still closed and has not been replaced.
    QCOMPARE(device.sync.status().closedCount, 1);
}

// Consent also ends with the password it was given under. Rows that do not open under the new one
// are others than those the user was asked about.
void TestSync::replacesNothingByTheConsentUnderAnotherPassword()
{
    DeviceData data;
    SyncDevice device(data);
    device.signIn(email);
    awaited(device.sync.syncNow());
    backend.fail(u"/rest/connections"_s, TestBackend::Html, 0, 9);
    awaited(device.sync.replaceClosed()); // agreed to, and not done
    backend.stopFailing();
    device.setPassword(u"second password"_s);
    // Sealed under a third password, so neither the current nor the earlier one opens it.
    backend.query(u"INSERT INTO ssh_clients (user_id, id, name, encrypted_details)"
                  " VALUES ('%1', 'x', 'New', '%2')"_s.arg(
                      userId, encryptWithPassphrase(u"{}"_s, u"third password"_s)));
    awaited(device.sync.syncNow());
    QCOMPARE(device.sync.status().closedCount, 1);
    QCOMPARE(count(u"ssh_clients"_s), u"1"_s);
}

// The pass is stopped at three different points: at the vault, at the connections and at the
// folders.
void TestSync::writesNothingOnceItWasStopped_data()
{
    QTest::addColumn<QString>("path");
    for (const char *path : {"/rest/vault_recovery_backups", "/rest/connections", "/rest/folders"})
        QTest::newRow(path) << path;
}

// Answers that arrive after stop() must change neither the entries nor the notes on the device.
void TestSync::writesNothingOnceItWasStopped()
{
    QFETCH(QString, path);
    TwoDevices devices(email);
    devices.b.saveConnection(u"There"_s, u"1"_s);
    awaited(devices.b.sync.syncNow());
    // With one entry to receive and one to send, a pass that went on unnoticed would have
    // something to write in both directions.
    devices.a.saveConnection(u"Here"_s, u"1"_s);

    backend.fail(path, TestBackend::Held);
    const qsizetype before = backend.requests(path).size();
    devices.a.sync.startSync();
    QTRY_VERIFY(backend.requests(path).size() > before);
    // The request is still held, so stop() has to return without waiting for its answer.
    awaited(devices.a.sync.stop());
    // Gathers the state of each entry of each kind, which also shows changes that no list would
    // show.
    const auto states = [&] {
        QList<EntryState> all;
        for (const SyncKind *kind : SyncKind::all())
            all += kind->states(devices.a.store.store.database(), devices.a.preferences);
        return all;
    };
    const QList<EntryState> stopped = states();
    backend.release();
    // Gives the late answers time to do harm. Without the wait the comparison could run before
    // they arrive.
    QTest::qWait(50);
    QVERIFY(states() == stopped);
    QCOMPARE(devices.a.sync.status().phase, SyncStatus::Idle);

    // The next pass goes on, without a copy of what had arrived.
    devices.syncBoth();
    const QStringList both{u"Here 1"_s, u"There 1"_s};
    QCOMPARE(devices.a.connections(), both);
    QCOMPARE(devices.b.connections(), both);
}

// Before data is erased the user has to learn how much of it is in no account, and whether an
// upload would help.
void TestSync::knowsWhatAnEraseWouldLose()
{
    DeviceData data;
    SyncDevice device(data);
    device.signIn(email);
    for (const QString &name : {u"1"_s, u"2"_s, u"3"_s})
        device.saveConnection(name, u"x"_s);
    awaited(device.sync.syncNow());
    QCOMPARE(awaited(device.sync.onlyHere()).count, 0);

    backend.query(u"DELETE FROM connections WHERE user_id = '%1'"_s.arg(userId));
    device.ui.settings.setSyncKeys(false);
    device.store.sshKeys.addKey({{"name", "Key"}, {"private_key", "k"}});
    awaited(device.sync.syncNow());
    OnlyHere entries = awaited(device.sync.onlyHere());
    // The three connections that the account has lost and the new key, whose kind is switched off.
    QCOMPARE(entries.count, 4);
    QVERIFY(entries.canUpload);
    QCOMPARE(entries.switchedOff, QStringList(u"Sync SSH Private Keys"_s));

    backend.fail(u"/rest/connections"_s, TestBackend::Html);
    // One request fails and the reason is returned as text. The next call gets through, since the
    // fault was set for a single request.
    QCOMPARE(awaited(device.sync.upload()), u"The account service does not answer."_s);
    QCOMPARE(awaited(device.sync.upload()), QString());
    QCOMPARE(count(u"connections"_s), u"3"_s);
    entries = awaited(device.sync.onlyHere());
    QCOMPARE(entries.count, 1);
    // The key is left, and no upload can take it as long as its setting is off.
    QVERIFY(!entries.canUpload);
}

// Only the password is another one.
void TestSync::losesNothingBehindAPasswordOfAnotherDevice()
{
    TwoDevices devices(email);
    const QString id = devices.a.saveConnection(u"1"_s, u"x"_s);
    devices.a.saveConnection(u"2"_s, u"x"_s);
    devices.syncBoth();
    devices.a.setPassword(u"second password"_s);
    awaited(devices.a.sync.syncNow());
    awaited(devices.b.sync.syncNow());
    QVERIFY(devices.b.sync.status().hasOtherPassword);
    QCOMPARE(awaited(devices.b.sync.onlyHere()).count, 0);
    devices.b.changeSecret(id, u"y"_s);
    // The change was never sent, so this one would be lost.
    QCOMPARE(awaited(devices.b.sync.onlyHere()).count, 1);
}

void TestSync::knowsWhatAnotherDeviceTookFromTheAccount_data()
{
    QTest::addColumn<bool>("isSyncOn");
    QTest::addColumn<bool>("isNewVault");
    QTest::newRow("a new vault") << true << true;
    QTest::newRow("a new vault, without sync") << false << true;
    QTest::newRow("one connection") << true << false;
}

// Another device replaces the vault or deletes an entry, and this device has to notice that it now
// has entries the account lacks.
void TestSync::knowsWhatAnotherDeviceTookFromTheAccount()
{
    QFETCH(bool, isSyncOn);
    QFETCH(bool, isNewVault);
    TwoDevices devices(email);
    SyncDevice &b = devices.b;
    for (const QString &name : {u"1"_s, u"2"_s, u"3"_s})
        b.saveConnection(name, u"x"_s);
    devices.syncBoth();
    // Without sync no pass tells b of the new vault, so onlyHere() must find out in the account
    // itself.
    if (!isSyncOn)
        awaited(b.sync.switchOff(false));
    QCOMPARE(awaited(b.sync.onlyHere()).count, 0);
    if (isNewVault) {
        devices.a.startFresh(u"second password"_s);
        devices.a.saveConnection(u"4"_s, u"x"_s);
    } else {
        devices.a.store.connections.deleteConnection(devices.a.store.connections.list()[0].id);
    }
    awaited(devices.a.sync.syncNow());
    // Signs in again after a has changed the account, and gives up the session from before.
    b.signIn(email);
    if (isNewVault) {
        awaited(b.sync.syncNow());
        // b's three connections belong to the former vault. That a has sent entries to the new one
        // must not make them count as kept.
        QCOMPARE(awaited(b.sync.onlyHere()).count, 3);
        return;
    }
    // Who wants it uploaded keeps it.
    QCOMPARE(awaited(b.sync.onlyHere()).count, 1);
    QCOMPARE(awaited(b.sync.upload()), QString());
    // The upload turns the deletion round: the account had 2 connections and has 3 again.
    QCOMPARE(count(u"connections"_s), u"3"_s);
}

// Entries from earlier times have ids that are no UUIDs. They get new ones before they are sent,
// and whatever refers to them must follow.
void TestSync::renewsOldIdsBeforeTheFirstUpload()
{
    TwoDevices devices(email);
    StoreHolders &store = devices.a.store;
    QueryHistoryDao history(store.store);
    history.setBookmarked(
        history.insertEntry({.connectionName = u"Shop"_s, .query = u"SELECT 1"_s}), true);
    store.store.database().run("UPDATE query_history SET uuid = '1700000000000'");
    awaited(devices.a.sync.syncNow());
    QVERIFY(!devices.a.sync.status().hasWaiting);
    // Inserted straight through the repositories, so that the old ids stay as they are written
    // here.
    store.repositories.folders.insertFolder({{"id", "folder_1"}, {"name", "Old"}});
    store.repositories.sshKeys.insertKey({{"id", "17"}, {"name", "Key"}, {"private_key", "k"}});
    // Refers to a key and to a folder, so two ids have to be renewed within one entry besides its
    // own.
    store.repositories.sshClients.insertClient(
        {{"id", "client"}, {"name", "Web"}, {"privateKeyId", "17"}, {"folder_id", "folder_1"}});
    store.repositories.connections.insertConnection({{"id", "c"},
                                                     {"name", "Shop"},
                                                     {"type", "mysql"},
                                                     {"sslCaCertId", "17"},
                                                     {"linkedSshClientId", "client"}});
    // The key is named twice: as a field of its own and inside a JSON text, where the id has to be
    // replaced as well.
    store.repositories.storageHosts.insertHost(
        {{"id", "s"},
         {"name", "Files"},
         {"protocol", "SFTP"},
         {"fields",
          QJsonObject{{"PasswordKeyPath", "17"}, {"sshRoute", "{\"jumpPrivateKeyId\":\"17\"}"}}}});
    // An open query tab stays on the device, but refers to a connection whose id changes.
    store.store.database().run(
        "INSERT INTO query_tabs_table (id, connection_id, title, query_text, tab_index, created_at)"
        " VALUES ('t', 'c', '', '', 0, '')");
    devices.syncBoth();
    const StoreHolders &other = devices.b.store;
    const QString key = other.sshKeys.list().first().id;
    const QString client = other.sshClients.list().first().id;
    // A UUID written with hyphens has 36 characters: 32 digits and 4 hyphens.
    QCOMPARE(key.size(), 36);
    QCOMPARE(other.sshClients.list().first().map()["privateKeyId"].toString(), key);
    QCOMPARE(other.sshClients.list().first().folderId, other.folders.list().first().id);
    const QJsonObject connection = other.connections.list().first().map();
    QCOMPARE(connection["sslCaCertId"].toString(), key);
    QCOMPARE(connection["linkedSshClientId"].toString(), client);
    const StorageHost files = other.storageHosts.list().first();
    QCOMPARE(files.fields["PasswordKeyPath"], key);
    // The route is a text and not an object here, so the test looks for the new id within it.
    QVERIFY(files.fields["sshRoute"].contains(key));
    SqliteStatement tab
        = store.store.database().prepare("SELECT connection_id FROM query_tabs_table");
    QVERIFY(tab.next());
    // The tab on a is compared with the id that b received, so both the renewal and the sending
    // must have used the same one.
    QCOMPARE(tab.text(0), connection["id"].toString());
}

void TestSync::switchesOff_data()
{
    QTest::addColumn<bool>("deletesData");
    QTest::newRow("keep") << false;
    QTest::newRow("delete") << true;
}

// Switching the sync off keeps the entries on the device or removes them, but leaves the account
// as it is in both cases.
void TestSync::switchesOff()
{
    QFETCH(bool, deletesData);
    TwoDevices devices(email);
    for (int i = 0; i < 3; ++i)
        devices.a.saveConnection(QString::number(i), u"x"_s);
    QueryHistoryDao history(devices.a.store.store);
    history.setBookmarked(history.insertEntry({.connectionName = u"c"_s, .query = u"SELECT 1"_s}),
                          true);
    devices.syncBoth();
    devices.b.saveConnection(u"only here"_s, u"x"_s);

    // A failure leaves everything as it was.
    devices.b.preferences.error = u"The disk is full"_s;
    QCOMPARE(awaited(devices.b.sync.switchOff(deletesData)).error, u"The disk is full"_s);
    devices.b.preferences.error.clear();
    QVERIFY(devices.b.sync.status().isOn);
    QVERIFY(devices.b.store.sections.isSynced());
    QCOMPARE(devices.b.connections().size(), 4);

    const CloudSync::SwitchedOff result = awaited(devices.b.sync.switchOff(deletesData));
    QCOMPARE(result.error, QString());
    // When data is deleted, the connection that never reached the account is spared and reported:
    // 4 connections become 1.
    QCOMPARE(result.leftCount, deletesData ? 1 : 0);
    QCOMPARE(devices.b.connections().size(), deletesData ? 1 : 4);
    QCOMPARE(QueryHistoryDao(devices.b.store.store).loadRecent().size(), deletesData ? 0 : 1);
    const qsizetype before = backend.requests().size();
    // Whoever unlocks the vault hands the password over again, which switches nothing on.
    devices.b.sync.setPassword(devices.b.data.password);
    awaited(devices.b.sync.syncNow());
    QCOMPARE(backend.requests().size(), before);
    QVERIFY(!devices.b.sync.status().isOn);
    QVERIFY(!devices.b.store.sections.isSynced());
    // The account still has its three, so deleting concerns this device alone.
    QCOMPARE(count(u"connections"_s), u"3"_s);

    devices.b.sync.switchOn();
    devices.syncBoth();
    // Switching on again brings back what was removed, and the spared connection at last reaches
    // the account and a.
    QCOMPARE(devices.b.connections().size(), 4);
    QCOMPARE(devices.a.connections().size(), 4);
}

// Another program writes to the same account. Its entries are taken while proofs are not yet
// required, and left alone once they are.
void TestSync::sharesAnAccountWithAnotherProgram()
{
    DeviceData data;
    SyncDevice device(data);
    device.signIn(email);
    const auto folder = device.store.folders.addFolder(u"Folder"_s, u"ssh"_s);
    device.saveConnection(u"Shop"_s, u"sécret"_s);
    device.store.sshClients.addClient(
        {{"name", "Web"}, {"host", "web.example"}, {"folder_id", folder.id}});
    device.store.sshKeys.addKey({{"name", "Key"}, {"private_key", "-----"}, {"passphrase", "pp"}});
    awaited(device.sync.syncNow());
    // The peer gets the address, the key, a token, the user and the password as arguments and
    // prints what it has read as JSON. A failure gives an empty result, on which the comparisons
    // below then fail.
    const auto runPeer = [&] {
        QProcess peer;
        peer.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        peer.start(KORVEL_SYNC_PEER,
                   {backend.url().toString(), backend.key(), device.account.session()->accessToken,
                    userId, data.password});
        return peer.waitForFinished() && peer.exitCode() == 0 ? peer.readAllStandardOutput()
                                                              : QByteArray();
    };
    // Nobody has proofs yet, as before this version of the program.
    const QString provenKey = u"sync_proven_kinds_"_s + userId;
    device.preferences.values.remove(provenKey);
    // Seals the copy of the vault anew with the password and the vault's id, leaving out any word
    // on proofs.
    const QString copy
        = sealAccountPayload(device.store.encryption.deviceKey(), data.password,
                             device.preferences.values[u"sync_vault_of_connections"_s].toString());
    backend.query(
        u"UPDATE vault_recovery_backups SET encrypted_vault_payload = '%1' WHERE user_id = '%2'"_s
            .arg(copy, userId));
    const QJsonObject read = QJsonDocument::fromJson(runPeer()).object();
    // The peer returns the opened text of a column, which is itself JSON and has to be parsed once
    // more.
    const auto opened = [&read](const QString &table, const QString &column) {
        return QJsonDocument::fromJson(read[table][0][column].toString().toUtf8()).object();
    };
    const QJsonObject connection = opened(u"connections"_s, u"encrypted_details"_s);
    QCOMPARE(connection["password"].toString(), u"sécret"_s);
    // These have columns of their own or concern this device alone. Within the sealed text they
    // would be a second, possibly different, truth.
    for (const char *own : {"name", "type", "color", "active", "sync_dirty", "updated_at"})
        QVERIFY2(!connection.contains(QLatin1String(own)), own);
    QCOMPARE(opened(u"ssh_clients"_s, u"encrypted_details"_s)["folder_id"].toString(), folder.id);
    QCOMPARE(read["ssh_keys"][0]["encrypted_passphrase"].toString(), u"pp"_s);
    QCOMPARE(read["folders"][0]["name"].toString(), u"Folder"_s);

    awaited(device.sync.syncNow());
    QCOMPARE(device.sync.status().problems, QVariantList());
    const QStringList both{u"Peer "_s, u"Shop changed by the peer"_s};
    QCOMPARE(device.connections(), both);
    for (const ConnectionProfile &profile : device.store.connections.list()) {
        // What came from the account must not count as changed here, or it would go straight back.
        QCOMPARE(profile.sync.dirty, 0);
        // The peer has added a field that this program does not know, and it must survive being
        // taken over.
        if (profile.name == u"Shop"_s)
            QCOMPARE(profile.map()["new"].toArray(), QJsonArray{1});
        else
            QCOMPARE(profile.color, 0xFF0000FFu);
    }
    const StorageHost host = device.store.storageHosts.list().first();
    QCOMPARE(host.fields["Port"], u"22"_s);
    QCOMPARE(host.fields["Password"], QString());
    QCOMPARE(device.store.sshKeys.list().size(), 2);
    QCOMPARE(device.store.folders.list().size(), 2);
    QCOMPARE(QueryHistoryDao(device.store.store).countBookmarked(), 1);

    // Once all entries have one, what comes without stays in the account.
    for (int round = 0; round < 3; ++round)
        awaited(device.sync.syncNow());
    // Each kind has to be noted as proven before the second run of the peer, which is meant to
    // find the stricter rule in force.
    QCOMPARE(device.preferences.values[provenKey].toStringList().size(), SyncKind::all().size());
    const QMap<QString, QJsonObject> content = device.content();
    QVERIFY(!runPeer().isEmpty());
    awaited(device.sync.syncNow());
    // The peer has written again, but its entries now come without a proof and change nothing on
    // the device.
    QCOMPARE(device.connections(), both);
    QCOMPARE(device.content().size(), content.size() + 1); // a folder, which is not sealed
    QCOMPARE(device.sync.status().closedCount, 6);
    // The refused rows stay in the account and are not deleted, as they may still matter to the
    // other program.
    QCOMPARE(count(u"connections"_s), u"3"_s);
    const QString reason = device.sync.status().problems.first().toMap()[u"reason"_s].toString();
    QVERIFY(reason.startsWith("Nothing proves"_L1));
    // Nor does it for a device that comes new.
    DeviceData newData;
    SyncDevice newcomer(newData);
    newcomer.signIn(email);
    awaited(newcomer.sync.syncNow());
    QCOMPARE(newcomer.sync.status().closedCount, 6);
    // The rule has to come from the account, since the new device has no notes of its own yet.
    QCOMPARE(newcomer.connections(), QStringList(both.last()));
}

// All that these tests have ever sent and logged.
void TestSync::tellsNobodyASecret()
{
    TwoDevices devices(email);
    devices.a.store.connections.addConnection({{"name", "Shop"},
                                               {"type", "mysql"},
                                               {"host", "secret-host"},
                                               {"username", "secret-user"},
                                               {"password", "secret-word"}});
    // The service refuses this key by its name, so a whole entry full of secrets goes through the
    // handling of errors.
    devices.a.store.sshKeys.addKey(
        {{"name", "Refused"}, {"private_key", "secret-key"}, {"passphrase", "secret-phrase"}});
    QueryHistoryDao history(devices.a.store.store);
    history.setBookmarked(
        history.insertEntry({.connectionName = u"c"_s, .query = u"SELECT secret"_s}), true);
    backend.query(u"ALTER TABLE ssh_keys ADD CONSTRAINT no_key CHECK (name <> 'Refused')"_s);
    devices.syncBoth();
    backend.query(u"ALTER TABLE ssh_keys DROP CONSTRAINT no_key"_s);
    // Then an answer that is no JSON at all, for the same table. The two rounds after it let the
    // key arrive in the end.
    backend.fail(u"/rest/ssh_keys"_s, TestBackend::Html);
    devices.syncBoth();
    devices.syncBoth();
    QCOMPARE(devices.b.content(), devices.a.content());

    // Besides this test's own values, these are hosts, passwords and pieces of queries that other
    // tests have used, so the search covers their requests as well.
    const QStringList secrets{u"secret"_s,        u"sécret"_s,          u"SELECT"_s,
                              u"-----"_s,         u"db.example"_s,      u"web.example"_s,
                              u"files.example"_s, u"master password"_s, u"second password"_s};
    for (const QJsonValue &request : backend.requests()) {
        const QString path = request["path"].toString();
        const QString body = request["body"].toString();
        // Only requests for the tables and the like are searched. Signing in has to send the
        // password of the account.
        if (!path.startsWith(u"/rest"_s))
            continue;
        for (const QString &secret : secrets)
            QVERIFY2(!body.contains(secret), qPrintable(path + u' ' + secret));
    }
    // Shows that lines were really kept and can be found. Without it, an empty log would pass the
    // next check for no good reason.
    QVERIFY(!LoggedLines::firstWith({u"sent as"_s}).isEmpty());
    QCOMPARE(LoggedLines::firstWith(secrets), QString());
}

// Runs the slots one after another in a single process, which is why the logs still hold what the
// first tests did.
QTEST_MAIN(TestSync)
#include "tst_sync.moc"
