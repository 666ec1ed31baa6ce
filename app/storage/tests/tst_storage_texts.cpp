/*
 * Checks the texts of the storage adapters against written-out results, without a server. Most of
 * it is table driven: a slot ending in _data fills rows, and Qt Test runs the slot of the same
 * name once for each row. Columns are found by name, so the name and type in addColumn and in
 * QFETCH or QTEST must agree. The remaining slots check limits and refusals with inputs built in
 * place. The slots share no state and need no order.
 */
#include "storage/adapters/ftp_listing.h"
#include "storage/adapters/local_file.h"
#include "storage/adapters/remote_names.h"
#include "storage/adapters/s3_address.h"
#include "storage/adapters/s3_signer.h"

#include <QBuffer>
#include <QTest>

// What the adapters read, write and sign: texts alone.
class TestStorageTexts : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void signsS3Requests_data()
    {
        QTest::addColumn<QByteArray>("method");
        QTest::addColumn<QByteArray>("path");
        QTest::addColumn<QMap<QByteArray, QByteArray>>("query");
        QTest::addColumn<QByteArray>("url");
        QTest::addColumn<QByteArray>("signature"); // as botocore makes it
        using Query = QMap<QByteArray, QByteArray>;
        // In a query value a space becomes %20 and not a plus, a plus becomes %2B and a slash %2F,
        // while the slash of the path stays. The keys come out sorted: delimiter goes ahead of
        // list-type, which is written first here.
        QTest::newRow("list")
            << QByteArray("GET") << QByteArray("/")
            << Query{{"list-type", "2"}, {"delimiter", "/"}, {"prefix", "a b+/"}}
            << QByteArray("/?delimiter=%2F&list-type=2&prefix=a%20b%2B%2F")
            << QByteArray("85d164c7c11fcba318ec509b1e6ba6e055fa395a7bdea968c8db8673e3cdf9f6");
        // The path keeps its slashes and its tilde, but the two UTF-8 bytes of the umlaut become
        // %C3%BC and the brackets %28 and %29. An empty query leaves no question mark behind.
        QTest::newRow("object")
            << QByteArray("PUT") << QByteArray("/files/R&D/\xc3\xbc~(1).txt") << Query{}
            << QByteArray("/files/R%26D/%C3%BC~%281%29.txt")
            << QByteArray("f20358d48e86e48a023370036950436bfbe98576b7813a4b4f0ddb36680fb955");
    }
    void signsS3Requests()
    {
        QFETCH(QByteArray, method);
        QFETCH(QByteArray, path);
        using Query = QMap<QByteArray, QByteArray>;
        QFETCH(Query, query);
        // The signature covers the time, so it has to be a fixed one. A second before midnight UTC
        // also shows a slip into local time: east of it the credential would say 20240201.
        const QDateTime time({2024, 1, 31}, {23, 59, 59}, Qt::UTC);
        const SignedS3Request request
            = signS3Request({method, "files.example.com:9000", path, query, sha256Hex("body")},
                            {"AKID", "secret/+ ", "eu-west-1"}, time);
        QTEST(request.path, "url");
        QFETCH(QByteArray, signature);
        QCOMPARE(request.headers.last(),
                 "Authorization: AWS4-HMAC-SHA256 "
                 "Credential=AKID/20240131/eu-west-1/s3/aws4_request, "
                 "SignedHeaders=host;x-amz-content-sha256;x-amz-date, Signature="
                     + signature);
    }

    void addressesBuckets_data()
    {
        QTest::addColumn<QString>("protocol");
        QTest::addColumn<QString>("endpoint");
        QTest::addColumn<QString>("bucket");
        QTest::addColumn<QString>("url"); // of the key "k"
        // Qt Test stores a plain const char pointer as a QString, which fits these columns.
        const auto row
            = [](const char *name, const char *protocol, const char *endpoint, const char *bucket,
                 const char *url) { QTest::newRow(name) << protocol << endpoint << bucket << url; };
        // No region is given, and us-east-1 stands in for it.
        row("region", "Amazon S3", "", "photos", "https://photos.s3.us-east-1.amazonaws.com/k");
        // A wildcard certificate covers one label only, so a bucket with a dot cannot stand before
        // the host and moves into the path.
        row("dot in the bucket", "Amazon S3", "", "my.photos",
            "https://s3.us-east-1.amazonaws.com/my.photos/k");
        row("bare host", "S3 Compatible", "store.test:9000", "data",
            "https://store.test:9000/data/k");
        row("usual port of http", "S3 Compatible", "HTTP://store.test:80", "data",
            "http://store.test/data/k");
        // 443 is the usual port of https alone. Dropped from an http address, it would lead to
        // port 80.
        row("usual port of the other scheme", "S3 Compatible", "http://store.test:443", "data",
            "http://store.test:443/data/k");
        // The host already begins with the bucket, whatever the case of its letters, so the path
        // must not name it again.
        row("host names the bucket", "S3 Compatible", "https://MyBucket.store.test", "mybucket",
            "https://mybucket.store.test/k");
    }
    void addressesBuckets()
    {
        QFETCH(QString, protocol);
        QFETCH(QString, endpoint);
        QFETCH(QString, bucket);
        const StorageHost host{.protocol = protocol,
                               .fields = {{"EndpointUrl", endpoint}, {"BucketName", bucket}}};
        const S3Address address = s3AddressOf(host);
        QTEST(address.urlStart() + address.pathOf("k"), "url");
    }

    void readsFtpListings_data()
    {
        QTest::addColumn<QByteArray>("line");
        QTest::addColumn<QByteArray>("item"); // kind, size, time and name
        // These columns hold QByteArray, so the texts are wrapped; a bare pointer would be stored
        // as a QString and not match.
        const auto row = [](const char *name, const char *line, const char *item) {
            QTest::newRow(name) << QByteArray(line) << QByteArray(item);
        };
        // One blank ends the facts. What follows is the name as it is, with its semicolon and its
        // last blank; the bars in the expected text make such blanks visible.
        row("MLSD file", "type=file;size=5;modify=20240131235959.123; a; b ",
            "file 5 2024-01-31T23:59:59Z |a; b |");
        row("MLSD folder", "Type=dir;Modify=20240131235959;  blank",
            "folder 0 2024-01-31T23:59:59Z | blank|");
        row("MLSD link", "type=OS.unix=symlink;size=3; l", "link 3  |l|");
        // The group has two words, so counting columns from the left would go wrong. The arrow
        // stays in the name because the line is no link.
        row("ls this year", "-rw-r--r--   1 me  my group  12 Mar  1 07:05  a -> b",
            "file 12 2024-03-01T07:05:00 | a -> b|");
        // December 31 of 2024 would lie after the given day, June 1 of 2024, so the year before is
        // meant.
        row("ls last year", "drwxrwxr-x+ 2 0 0 4096 Dec 31 12:00 d",
            "folder 4096 2023-12-31T12:00:00 |d|");
        // The name looks like a size and a date itself; the first date that fits has to win.
        row("ls with year", "-rw------- 1 0 0 0 Feb 29  2020 12 Mar  1 07:05 x",
            "file 0 2020-02-29T00:00:00 |12 Mar  1 07:05 x|");
        // A month that is not understood costs the time only: size and name still arrive.
        row("ls in German", "-rw-r--r-- 1 0 0 12 M\xc3\xa4r  1 07:05 x", "file 12  |x|");
        row("ls with the day first", "-rw-r--r-- 1 0 0 12 31 Dez. 07:05 x", "file 12  |x|");
        row("ls in Japanese", "-rw-r--r-- 1 0 0 12 1\xe6\x9c\x88  5  2024 x",
            "file 12 2024-01-05T00:00:00 |x|");
        row("ls with a time of its own", "-rw-r--r-- 1 0 0 12 today at noon x y", "file 0  |x y|");
        row("ls link that leads nowhere", "lrwxrwxrwx 1 0 0 6 Jan  2  2024 a",
            "link 6 2024-01-02T00:00:00 |a|");
        // The size of a link is the length of its target. Six bytes are "c -> d", so the name is
        // "a -> b"; cutting at the first or last arrow would be wrong.
        row("ls link", "lrwxrwxrwx 1 0 0 6 Jan  2  2024 a -> b -> c -> d",
            "link 6 2024-01-02T00:00:00 |a -> b|");
        row("DOS file", "01-31-24  03:04PM                   12  b.txt",
            "file 12 2024-01-31T15:04:00 | b.txt|");
        // The blanks after <DIR> are padding, while after the size of a file only one is, as the
        // row above shows.
        row("DOS folder", "01-31-2024  03:04AM       <DIR>          d e",
            "folder 0 2024-01-31T03:04:00 |d e|");
        row("something else", "<html>hello</html>", "");
    }
    void readsFtpListings()
    {
        QFETCH(QByteArray, line);
        auto listing = readMlsd(line + "\r\n");
        // The fixed day keeps the rows without a year from changing with the calendar. The line
        // with the total must yield no item, since only the first item is compared.
        if (!listing)
            listing = readList("total 8\r\n" + line + "\r\n", QDate(2024, 6, 1));
        QByteArray text;
        if (listing && !listing->items.isEmpty()) {
            // Indexed by the kind, so the order must be that of its enum.
            static const char *const kinds[] = {"file", "folder", "link", "unknown"};
            const FtpItem &item = listing->items.first();
            text = QByteArray(kinds[item.kind]) + ' ' + QByteArray::number(item.size) + ' '
                + item.modified.toString(Qt::ISODate).toLatin1() + " |" + item.name + '|';
        }
        QTEST(text, "item");
    }

    // An empty result says that the folder is empty, no result that the answer was not understood.
    // Mixed up, an error page would pass for an empty folder.
    void tellsAnUnknownListingFromAnEmptyFolder()
    {
        const QDate today = QDate::currentDate();
        QVERIFY(readMlsd("") && readMlsd("")->items.isEmpty());
        QVERIFY(readList("total 0\r\n", today)->items.isEmpty());
        QVERIFY(!readMlsd("<html>"));
        QVERIFY(!readList("<html>\r\n", today));
        QVERIFY(!readList("total 8\r\nnotes of 1 March\r\n", today));
    }

    void outlivesServersWithoutAnEnd()
    {
        const QString text = StorageError("No: " + QString(16'000'000, 'x') + '.').text();
        QVERIFY(text.size() < 5000 && text.startsWith("No: x") && text.endsWith("x."));

        QBuffer file;
        QVERIFY(file.open(QBuffer::WriteOnly));
        TransferProgress progress;
        // Eight bytes fit below the limit of ten. Three more would make eleven, so the piece is
        // refused before any of it is written or counted.
        progress.most = 10;
        takePiece(file, "12345678", 8, progress);
        QVERIFY_THROWS_EXCEPTION(StorageError, takePiece(file, "9ab", 3, progress));
        QCOMPARE(file.data(), "12345678");
        QCOMPARE(progress.bytes, 8);
    }

    void refusesNamesThatLeadElsewhere()
    {
        for (const QString &name : {QString(""), QString("."), QString(".."), QString("../.ssh/k"),
                                    QString("/etc/x"), QString("a") + QChar::Null})
            QVERIFY_THROWS_EXCEPTION(StorageError, localNameFor(name));
        // Only the exact names of one or two dots are special; a longer name may begin with them.
        QCOMPARE(localNameFor("..a"), "..a");
        // The single byte E9 is no valid UTF-8, so it is spelled out in the local name.
        QCOMPARE(localNameFor(textOfName("caf\xe9")), "caf%E9");
        // Stray bytes, a character of four bytes and a byte order mark have to survive the way to
        // text and back, or the server would be asked for another name.
        for (const QByteArray name :
             {"\xff\xc3\xbc\xc3", "plain", "\xf0\x9f\x98\x80\x80", "\xef\xbb\xbfmark"})
            QCOMPARE(bytesOfName(textOfName(name)), name);
    }
};

QTEST_GUILESS_MAIN(TestStorageTexts)
#include "tst_storage_texts.moc"
