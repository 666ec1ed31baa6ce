/*
 * Sends files through a relay that can cut, stall or refuse the link, and checks that the
 * destination is left with the whole old file or the whole new one. BrokenTransfer sets the stage:
 * old content at the destination, new content at the source, and a profile that leads through the
 * relay, while a second connection goes straight to the server. A break has to be set on the relay
 * before the item is enqueued; then a test waits until nothing is pending and judges by status,
 * content and names. Full disks, moved profiles and accepted server keys are tried with the same
 * queue.
 */
#include "testing/fixtures/full_disk.h"
#include "testing/fixtures/storage_fixture.h"
#include "testing/fixtures/store_connection.h"
#include "testing/fixtures/view_window.h"
#include "testing/servers/relay.h"

#include <QDir>
#include <QJsonDocument>
#include <QTest>

using namespace std::chrono_literals;

// One file moved through a link that breaks, over a file that is there already.
struct BrokenTransfer : StorageFixture
{
    // The relay passes links on to the real port, and direct goes to that port itself. So whatever
    // the tests look up through direct neither sets off a break nor suffers from one.
    BrokenTransfer(const QString &kind, bool isUpload)
        : kind(kind)
        , isUpload(isUpload)
        , relay(quint16(testStore(kind).readPort(S3Server::instance().port())))
        , direct(testStore(kind))
        , serverFolder(testFolder(testStore(kind)))
    {
        // Short waits, in which a stalled link has to be given up, since waitForEnd allows 30 s
        // for everything.
        useRealStores({10s, 1s, 1s});
        StorageHost host = testStore(kind, relay.port());
        // Here the relay carries the link to the jump host, while the profile keeps the file
        // server's own port. Both of them show a key, so both ports are trusted beforehand;
        // otherwise the question about an unknown key would come up.
        if (kind == "SFTP behind a jump host") {
            host = testStore(kind);
            const QJsonObject route{
                {"useJumpHost", true},          {"jumpHost", "127.0.0.1"},
                {"jumpPort", relay.port()},     {"jumpUsername", SshServers::user()},
                {"jumpAuthMethod", "password"}, {"jumpPassword", SshServers::password()}};
            host.fields["sshRoute"] = QJsonDocument(route).toJson();
            trustSshServer(store.repositories.knownHosts, quint16(host.readPort(0)));
        }
        store.storageHosts.addHost(host);
        trustSshServer(store.repositories.knownHosts, relay.port());
        direct.createFolder(serverFolder);
        QVERIFY(QDir().mkpath(folder.filePath("local")));

        const QString remote = joinRemotePath(serverFolder, "file");
        const QString local = folder.filePath("local/file");
        // Goes past the relay, so these bytes do not count towards a break. For an upload the
        // server gets "old" and the local file the 900000 bytes; for a download it is the other
        // way round.
        direct.upload(remote, isUpload ? oldContent : newContent);
        QFile file(local);
        QVERIFY(file.open(QFile::WriteOnly));
        file.write(isUpload ? newContent : oldContent);
        item = isUpload ? TransferItem::make(TransferType::upload, local, remote)
                        : TransferItem::make(TransferType::download, remote, local);
        item.hostId = host.id;
    }

    const TransferItem &shown() const { return storage.transfers.items().first(); }
    bool waitForEnd()
    {
        return QTest::qWaitFor([this] { return !storage.transfers.hasPending(); }, 30000);
    }

    QByteArray content()
    {
        if (isUpload)
            return direct.download(item.destPath);
        QFile file(item.destPath);
        return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
    }
    // What lies where the file arrives; only that one should.
    QStringList names()
    {
        if (!isUpload)
            return QDir(folder.filePath("local")).entryList(QDir::Files | QDir::Hidden);
        QStringList names;
        for (const RemoteEntry &entry : direct.list(serverFolder))
            names << entry.name;
        return names;
    }

    const QString kind;
    const bool isUpload;
    Relay relay;
    StoreConnection direct;
    const QString serverFolder;
    const QByteArray oldContent = "old";
    // Three times the 300000 bytes after which some rows break the link, so that such a break
    // falls inside the file.
    const QByteArray newContent = QByteArray(900000, 'n');
    TransferItem item;
};

class TestInterruptions : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // A row sets its break either by a text or by a number of bytes, and leaves the other empty or
    // 0. A command such as STOR or RNTO picks an exact point in the FTP talk. With CutAnswer the
    // command gets through and only the reply is lost, so the client cannot know whether it was
    // carried out.
    void leaveAWholeFile_data()
    {
        QTest::addColumn<QString>("kind");
        QTest::addColumn<bool>("isUpload");
        QTest::addColumn<QByteArray>("text"); // the link breaks when this passes, or
        QTest::addColumn<qint64>("bytes"); // that many
        QTest::addColumn<int>("fault");

        const auto rows = [](const char *kind, bool isUpload, const char *name,
                             const QByteArray &text, qint64 bytes, Relay::Fault fault) {
            QTest::addRow("%s %s: %s", kind, isUpload ? "up" : "down", name)
                << kind << isUpload << text << bytes << int(fault);
        };
        for (const bool isUpload : {true, false}) {
            rows("SFTP", isUpload, "log-in", "", 1500, Relay::Cut);
            rows("SFTP", isUpload, "middle", "", 300000, Relay::Cut);
            rows("SFTP", isUpload, "stall", "", 300000, Relay::Stall);
            rows("SFTP behind a jump host", isUpload, "middle", "", 300000, Relay::Cut);
            rows("S3 by path", isUpload, "log-in", "GET /", 0, Relay::Cut);
            rows("S3 by path", isUpload, "middle", "", 300000, Relay::Cut);
            rows("S3 by path", isUpload, "stall", "", 300000, Relay::Stall);
            rows("FTP by MLSD", isUpload, "log-in", "PASS", 0, Relay::Cut);
        }
        rows("S3 by path", true, "last answer", "PUT /", 0, Relay::CutAnswer);
        rows("FTP of a web host", true, "middle", "STOR", 0, Relay::Cut);
        rows("FTP of a web host", true, "last answer", "RNTO", 0, Relay::CutAnswer);
        rows("FTP of a web host", false, "middle", "RETR", 0, Relay::Cut);
        rows("FTP by MLSD", true, "middle", "STOR", 0, Relay::Cut);
        rows("FTP by MLSD", true, "stall", "STOR", 0, Relay::Stall);
        rows("FTP by MLSD", true, "last answer", "RNTO", 0, Relay::CutAnswer);
        rows("FTP by MLSD", false, "middle", "RETR", 0, Relay::Cut);
        rows("FTP by MLSD", false, "stall", "RETR", 0, Relay::Stall);
    }

    // The old or the new one, no part of either, and the next try succeeds.
    void leaveAWholeFile()
    {
        QFETCH(QString, kind);
        QFETCH(bool, isUpload);
        QFETCH(QByteArray, text);
        QFETCH(qint64, bytes);
        QFETCH(int, fault);
        BrokenTransfer transfer(kind, isUpload);
        // Commands go to the server for downloads too, so a text like RETR is looked for on that
        // way. A bare count has to follow the file: an upload counts what goes to the server, a
        // download what comes from it.
        const auto way = isUpload || !text.isEmpty() ? Relay::ToServer : Relay::ToClient;
        if (text.isEmpty())
            transfer.relay.breakAfter(way, bytes, Relay::Fault(fault));
        else
            transfer.relay.breakAfter(way, text, Relay::Fault(fault));
        transfer.storage.transfers.enqueue(transfer.item);
        QVERIFY(transfer.waitForEnd());
        // A request whose answer is missing may be repeated at once.
        const bool isRepeated = transfer.shown().status == TransferStatus::completed;
        QCOMPARE(isRepeated, transfer.shown().errorMessage.isEmpty());
        QTRY_COMPARE_WITH_TIMEOUT(transfer.names(), QStringList("file"), 30000);
        const QByteArray left = transfer.content();
        // New content is allowed after a failure, because the file may be in place already when
        // only the last answer was lost. Old content after a success is not.
        QVERIFY(left == transfer.newContent || (left == transfer.oldContent && !isRepeated));

        transfer.storage.transfers.retry(transfer.item.id);
        QVERIFY(transfer.waitForEnd());
        QCOMPARE(transfer.shown().errorMessage, "");
        QVERIFY(transfer.content() == transfer.newContent);
        QCOMPARE(transfer.names(), QStringList("file"));
    }

    void loseNoFileThatIsOutOfItsPlace()
    {
        BrokenTransfer transfer("FTP by MLSD", true); // this one renames over no file
        TransferQueue &queue = transfer.storage.transfers;
        const QString aside = asideNameOf("file");
        const QString asidePath = joinRemotePath(transfer.serverFolder, aside);
        // The server moves the old file aside, but the answer is lost and no new link is let in
        // afterwards. So the client can neither go on nor put the file back, and has to tell the
        // user the other name.
        transfer.relay.breakAfter(Relay::ToServer, "RNTO " + asidePath.toUtf8(), Relay::CutAnswer);
        // The network stays away.
        connect(&queue, &TransferQueue::hasPendingChanged, &transfer.relay, [&] {
            // Runs whenever the queue has come to an end, not just the first time, so takeLinks
            // has to come before each retry below.
            if (!queue.hasPending())
                transfer.relay.refuseLinks();
        });
        queue.enqueue(transfer.item);
        QVERIFY(transfer.waitForEnd());
        QVERIFY2(transfer.shown().errorMessage.endsWith(
                     " If \"file\" is missing now, it is called \"" + aside
                     + "\" until the next upload puts it back."),
                 qPrintable(transfer.shown().errorMessage));
        QTRY_VERIFY(!transfer.names().contains("file"));
        QCOMPARE(transfer.direct.download(asidePath), transfer.oldContent);

        transfer.relay.takeLinks();
        // The retry has to bring the old file back before it sends the new one. The cut at STOR
        // falls between the two, so "file" is there again with its old content although the upload
        // failed.
        transfer.relay.breakAfter(Relay::ToServer, "STOR", Relay::Cut);
        queue.retry(transfer.item.id);
        QVERIFY(transfer.waitForEnd());
        QVERIFY(transfer.names().contains("file"));
        QCOMPARE(transfer.content(), transfer.oldContent); // it came back before the new one went

        transfer.relay.takeLinks();
        queue.retry(transfer.item.id);
        QVERIFY(transfer.waitForEnd());
        QCOMPARE(transfer.shown().errorMessage, "");
        QVERIFY(transfer.content() == transfer.newContent);
        QCOMPARE(transfer.names(), QStringList("file"));
    }

    void goNowhereElseWhenTheProfileMoves_data()
    {
        QTest::addColumn<QString>("kind");
        for (const char *kind : {"SFTP", "FTP by MLSD", "FTP by LIST", "FTP of a web host"})
            QTest::newRow(kind) << kind;
    }
    void goNowhereElseWhenTheProfileMoves()
    {
        QFETCH(QString, kind);
        BrokenTransfer transfer(kind, true);
        TransferQueue &queue = transfer.storage.transfers;
        QList<TransferItem> items;
        for (int i = 0; i < 8; ++i) {
            items << TransferItem::make(TransferType::upload, transfer.item.sourcePath,
                                        transfer.item.destPath + QString::number(i));
            items.last().hostId = transfer.item.hostId;
            // Notes the server that the profile leads to now, which is the relay. This has to
            // happen before the port is changed below.
            items.last().server = transfer.storage.connector.serverOf(transfer.item.hostId);
        }
        queue.enqueueAll(items);
        // The other one shows the same files here, so that what goes there would be seen.
        const Relay other(quint16(testStore(kind).readPort(0)));
        trustSshServer(transfer.store.repositories.knownHosts, other.port());
        transfer.store.storageHosts.changeFields(transfer.item.hostId,
                                                 {{"Port", QString::number(other.port())}});
        QVERIFY(transfer.waitForEnd());
        // Items 0 to 4 end at the old address; 5 to 7 fail rather than follow the profile to the
        // new port.
        for (int i = 0; i < 8; ++i)
            QCOMPARE(queue.items()[i].status,
                     i < 5 ? TransferStatus::completed : TransferStatus::failed);
        QCOMPARE(other.bytesToServer(), 0);
        QCOMPARE(transfer.names().size(), 6); // the file of before, and five

        // A retry goes by the profile as it is now, so an item that failed before gets through by
        // way of the other relay.
        queue.retry(items[7].id);
        QVERIFY(transfer.waitForEnd());
        QCOMPARE(queue.items()[7].errorMessage, "");
        QVERIFY(other.bytesToServer() > 0);
    }

    // A tab and its transfers are one thing to the user, however many connections they need.
    void askOnceAboutAServerThatIsAcceptedOnce()
    {
        StorageFixture fixture;
        ViewWindow window(fixture.ui);
        fixture.giveTo(window.view.engine());
        window.show("Korvel.Storage", "StorageListPage");
        fixture.useRealStores();
        const StorageHost host = testStore("SFTP");
        const QString folder = testFolder(host);
        StoreConnection direct(host);
        direct.createFolder(folder);
        fixture.store.storageHosts.addHost(host);

        auto tab
            = std::make_unique<BrowserConnection>(host.id, fixture.storage.connector, fixture.ui);
        QList<TransferItem> uploads;
        for (int i = 0; i < 7; ++i) {
            uploads << TransferItem::make(TransferType::upload, fixture.store.store.filePath(),
                                          joinRemotePath(folder, QString::number(i)));
            uploads.last().hostId = host.id;
        }
        fixture.storage.transfers.enqueueAll(uploads);
        // One press has to do for the tab and all seven uploads. If a second question came up, the
        // uploads would stay pending and the next check would fail.
        QVERIFY(window.press("Accept Once"));
        QTRY_VERIFY(!fixture.storage.transfers.hasPending());
        QCOMPARE(direct.list(folder).size(), 7);
        QCOMPARE(awaited(tab->list(folder)).entries.size(), 7);
        QVERIFY(fixture.store.knownHosts.list().isEmpty());

        tab.reset();
        // A shared pointer held here would itself keep the accepted keys alive. They have to go
        // with the last connection that uses them, so that the new tab below asks again.
        const std::weak_ptr accepted = fixture.storage.connector.acceptedKeys(host.id);
        QTRY_VERIFY(accepted.expired());
        tab = std::make_unique<BrowserConnection>(host.id, fixture.storage.connector, fixture.ui);
        // The lambda takes the tab as a parameter and captures nothing: a suspended coroutine
        // keeps its parameters, but captures would be gone with the temporary lambda.
        startFlow("Listing failed", [](BrowserConnection &later) -> QCoro::Task<void> {
            co_await later.list("/");
        }(*tab));
        QTRY_VERIFY(window.shown("Accept Once"));
    }

    void endAtOnceWhenCancelled_data()
    {
        QTest::addColumn<QByteArray>("text");
        QTest::newRow("SFTP") << QByteArray();
        QTest::newRow("S3 by path") << QByteArray();
        QTest::newRow("FTP by LIST") << QByteArray("STOR");
    }
    // Although the server says nothing any more.
    void endAtOnceWhenCancelled()
    {
        QFETCH(QByteArray, text);
        BrokenTransfer transfer(QTest::currentDataTag(), true);
        // Replaces the short waits set by the constructor, so that it is the cancelling that ends
        // the stalled try and not one of those waits running out.
        transfer.useRealStores();
        if (text.isEmpty())
            transfer.relay.breakAfter(Relay::ToServer, qint64(300000), Relay::Stall);
        else
            transfer.relay.breakAfter(Relay::ToServer, text, Relay::Stall);
        TransferQueue &queue = transfer.storage.transfers;
        queue.enqueue(transfer.item);
        QTRY_VERIFY(transfer.relay.isStalled());
        // No wait lies between these two calls, so the retry begins while the first link is still
        // stalled and must not depend on its end.
        queue.cancel(transfer.item.id);
        queue.retry(transfer.item.id);
        QVERIFY(transfer.waitForEnd());
        QCOMPARE(transfer.shown().status, TransferStatus::completed);
        QCOMPARE(transfer.names(), QStringList("file"));
    }

    void keepTheOldFileWhenADiskIsFull_data()
    {
        QTest::addColumn<bool>("isUpload");
        for (const char *kind : {"SFTP", "FTP by MLSD", "FTP by LIST"})
            QTest::addRow("%s", kind) << true;
        QTest::newRow("S3 by path") << false;
    }
    void keepTheOldFileWhenADiskIsFull()
    {
        QFETCH(bool, isUpload);
        BrokenTransfer transfer(QTest::currentDataTag(), isUpload);
        std::optional<FullDisk> disk;
        if (isUpload) {
            // The new file and the old one do not fit there together.
            transfer.item.destPath = QFileInfo(transfer.serverFolder).path() + "/full/file";
            // 500000 old bytes, to which the upload wants to add 900000. The folder is not
            // serverFolder, so names() would look in the wrong place and the folder is listed
            // directly at the end.
            transfer.direct.upload(transfer.item.destPath, QByteArray(500000, 'o'));
        } else {
            disk.emplace(100000);
        }
        transfer.storage.transfers.enqueue(transfer.item);
        const bool hasEnded = transfer.waitForEnd();
        // The limit is lifted before the checks, which may have files to read and messages to
        // write.
        disk.reset();
        QVERIFY(hasEnded);
        QCOMPARE(transfer.shown().status, TransferStatus::failed);
        QVERIFY(transfer.shown().errorMessage.contains(transfer.item.destPath)
                || transfer.shown().errorMessage.contains("cannot be written: File too large"));
        QCOMPARE(transfer.content().size(), isUpload ? 500000 : 3);
        if (isUpload) {
            const QString folder = QFileInfo(transfer.item.destPath).path();
            QTRY_COMPARE(transfer.direct.list(folder).size(), 1);
        }
    }
};

QTEST_MAIN(TestInterruptions)
#include "tst_interruptions.moc"
