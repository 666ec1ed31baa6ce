/*
 * Checks the rules for attachment names, addresses and store settings, and then the upload itself
 * without a window. In the first three tables the name of a data row is also the input, and its
 * columns hold what should come out. The upload tests send files from disk to the test store,
 * where an empty address means that nothing was stored. Memory is measured through /proc, so they
 * need Linux.
 */
#include "support/support_rules.h"
#include "support_window.h"

#include "platform/app_environment.h"

#include <QTemporaryFile>

using namespace Qt::StringLiterals;

// The most memory that this process has used since the last reset, in kB.
static qint64 mostMemory()
{
    // The line reads like "VmHWM:   51234 kB". The 20 characters behind the label hold the number,
    // and cutting at the first k leaves 51234.
    QFile status(u"/proc/self/status"_s);
    if (!status.open(QFile::ReadOnly))
        return -1;
    const QByteArray text = status.readAll();
    return text.mid(text.indexOf("VmHWM:") + 6, 20).split('k').first().trimmed().toLongLong();
}

static QByteArray stored(const QString &address)
{
    // With -f, curl prints nothing when the server answers with an error, so the page about the
    // error is not taken for the file.
    QProcess client;
    client.start(u"curl"_s, {u"-sSf"_s, address});
    client.waitForFinished();
    return client.readAllStandardOutput();
}

class TestSupportAttachments : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void namesFiles_data()
    {
        QTest::addColumn<QString>("safeName");
        QTest::addColumn<QString>("contentType");
        QTest::addColumn<bool>("isAllowed");
        const auto row = [](const char *name, const char *safeName, const char *type,
                            bool allowed) { QTest::newRow(name) << safeName << type << allowed; };
        // Each blank, bracket and colon becomes one underscore, and the type is found although the
        // ending is in capitals.
        row("Shot 1 (12:30).PNG", "Shot_1__12_30_.PNG", "image/png", true);
        // The emoji takes two UTF-16 units and so gives two underscores. With the one already in
        // the name, three stand before the dot.
        row("über_\xf0\x9f\x98\x80.jpeg", "_ber___.jpeg", "image/jpeg", true);
        row("a-b.c.jpg", "a-b.c.jpg", "image/jpeg", true);
        row("x.gif", "x.gif", "image/gif", true);
        // Without a dot, the whole name counts as the ending.
        row("txt", "txt", "text/plain", true);
        row("server.txt", "server.txt", "text/plain", true);
        // The slashes are replaced, so the name cannot lead out of the folder made for this
        // upload.
        row("../../etc.zip", ".._.._etc.zip", "application/octet-stream", false);
    }
    void namesFiles()
    {
        const QString name = QString::fromUtf8(QTest::currentDataTag());
        // A fixed time and id make the whole key predictable: 2 January 2026, 03:04:05 UTC becomes
        // 20260102_030405.
        const QDateTime time({2026, 1, 2}, {3, 4, 5}, Qt::UTC);
        const QUuid id(u"{01234567-89ab-cdef-0123-456789abcdef}"_s);
        QFETCH(QString, safeName);
        QCOMPARE(attachmentKey(name, time, id),
                 "supports/20260102_030405_01234567-89ab-cdef-0123-456789abcdef/" + safeName);
        QTEST(attachmentContentType(name), "contentType");
        QTEST(isAllowedAttachment(name), "isAllowed");
    }

    void trustsNoAddress_data()
    {
        QTest::addColumn<QString>("kind");
        QTest::addColumn<QString>("name");
        const auto row = [](const char *address, const char *kind, const char *name) {
            QTest::newRow(address) << kind << name;
        };
        row("https://store.test/supports/1/Shot.PNG?x=1", "picture", "Shot.PNG");
        // Plain http is good enough for a picture on this machine, but not for one on another
        // host, as the next row shows.
        row("http://127.0.0.1:9/files/a.gif", "picture", "a.gif");
        row("http://store.test/a.png", "file", "a.png"); // others on the way would see it
        // The word "image" inside a file name makes no picture. As a part of the path, in the next
        // row, it does.
        row("https://store.test/disk-image.txt", "file", "disk-image.txt");
        row("https://store.test/image/17", "picture", "17");
        row("https://store.test/a/server.log?token=1", "file", "server.log");
        // A long name keeps its last 25 characters, and with them its ending.
        row("https://store.test/an-attachment-with-forty-letters-in-all.txt", "file",
            "-forty-letters-in-all.txt");
        // Other schemes stay plain text even when the name ends like a picture, and so does https
        // without a host.
        row("file:///etc/passwd", "text", "passwd");
        row("file:///home/ann/photo.png", "text", "photo.png");
        row("ssh://store.test/image.png", "text", "image.png");
        row("https:///a.png", "text", "a.png");
    }
    void trustsNoAddress()
    {
        const QVariantMap shown = describeAttachment(QString::fromUtf8(QTest::currentDataTag()));
        QTEST(shown[u"kind"_s].toString(), "kind");
        QTEST(shown[u"name"_s].toString(), "name");
    }

    void takesSettingsThatLeadToAStore_data()
    {
        QTest::addColumn<QString>("bucket");
        QTest::addColumn<QString>("address");
        // The bucket goes in front of the host here, but behind it as a path for the address on
        // this machine.
        QTest::newRow("store.test") << "files"
                                    << "https://files.store.test";
        QTest::newRow("http://127.0.0.1:9") << "files"
                                            << "http://127.0.0.1:9/files";
        QTest::newRow("http://store.test") << "files"
                                           << "";
        QTest::newRow("store.test/other") << "files"
                                          << "";
        QTest::newRow("store.test ") << ""
                                     << "";
        QTest::newRow("@other.test") << "files"
                                     << "";
    }
    void takesSettingsThatLeadToAStore()
    {
        QFETCH(QString, bucket);
        QTemporaryFile file;
        QVERIFY(file.open());
        file.write("SUPPORT_STORE_HOST=" + QByteArray(QTest::currentDataTag())
                   + "\nSUPPORT_STORE_BUCKET=" + bucket.toUtf8()
                   + "\nSUPPORT_STORE_REGION=r\nSUPPORT_STORE_KEY_ID=k\nSUPPORT_STORE_SECRET=s\n");
        // Closing writes the content out. The file stays on disk until the object goes.
        file.close();
        AppEnvironment environment;
        QCOMPARE(environment.load(file.fileName()), "");
        const std::optional<SupportStore> store = SupportStore::from(environment);
        QTEST(store ? store->address.toString() : QString(), "address");
    }

    void uploadsFilesOfAnySize_data()
    {
        QTest::addColumn<qint64>("size");
        QTest::newRow("empty") << qint64(0);
        QTest::newRow("small") << qint64(3000);
        QTest::newRow("large") << qint64(200'000'000);
    }
    void uploadsFilesOfAnySize()
    {
        QFETCH(qint64, size);
        const QTemporaryDir folder;
        QFile file(folder.filePath(u"server log.txt"_s));
        QVERIFY(file.open(QFile::WriteOnly) && file.resize(size));
        file.close();
        QFile reset(u"/proc/self/clear_refs"_s);
        // Writing 5 sets the peak back to what is in use now. Otherwise the peak of an earlier row
        // could hide what this upload needs.
        QVERIFY(reset.open(QFile::WriteOnly) && reset.write("5") == 1);
        reset.close();
        const qint64 before = mostMemory();
        SupportAttachmentUploader uploader;
        uploader.setStore(testSupportStore());
        const QString address
            = awaited(uploader.upload(file.fileName(), u"server log.txt"_s, CancelToken()));
        QVERIFY(address.endsWith(u"/server_log.txt"));
        // The 200 MB file may raise the peak by less than 50 MB, so it has to be sent piece by
        // piece.
        QVERIFY(mostMemory() - before < 50'000);
        if (size < 10'000)
            QCOMPARE(stored(address).size(), size);
    }

    void saysWhenTheStoreHasNothing_data()
    {
        QTest::addColumn<QByteArray>("fault");
        for (const char *fault : {"forbid", "cut", "stall"})
            QTest::newRow(fault) << QByteArray(fault);
    }
    void saysWhenTheStoreHasNothing()
    {
        QFETCH(QByteArray, fault);
        const QTemporaryDir folder;
        QFile file(folder.filePath(u"a.txt"_s));
        QVERIFY(file.open(QFile::WriteOnly) && file.write("text") == 4);
        file.close();
        SupportAttachmentUploader uploader;
        uploader.setStore(testSupportStore());
        // Lets the stalled upload give up after a second.
        uploader.setPatience(std::chrono::seconds(1));
        S3Server::instance().set("fault " + fault);
        QCOMPARE(awaited(uploader.upload(file.fileName(), u"a.txt"_s, CancelToken())), "");
        S3Server::instance().set("fault none");
        // The store works again here, so the empty answer comes from the local file that does not
        // exist.
        QCOMPARE(awaited(uploader.upload(u"/none"_s, u"a.txt"_s, CancelToken())), "");
    }
};

QTEST_MAIN(TestSupportAttachments)
#include "tst_support_attachments.moc"
