/*
 * Checks how a StorageHost reads its loosely named fields and how it is shown to the user. Values
 * are looked up under several spellings, and what is blank or unusable gives way to another
 * spelling or a default. The first test reads, overwrites and reads again on one host; the second
 * runs a table of protocols and fields through displayAddress and storageProtocolShortLabel.
 */
#include "store/profiles/storage_host.h"

#include <QTest>

using Fields = QMap<QString, QString>;

class TestStorageHost : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void readsEveryName()
    {
        // QMap tells "Region" from "region", so both are present. The blank spelling is passed
        // over and the filled one is used, trimmed.
        StorageHost host{.protocol = StorageHost::s3Compatible,
                         .fields = {{"Region", "  "},
                                    {"region", " eu-west-1 "},
                                    {"AccessKeyId", "  "},
                                    {"Access Key ID", " AK "},
                                    {"SecretAccessKey", " old "},
                                    {"Port", " 2121 "},
                                    {"FTP Security", "Explicit FTPS (FTPES)"},
                                    {"extra", " kept "}}};
        QCOMPARE(host.readRegion(), "eu-west-1");
        QCOMPARE(host.readAccessKeyId(), "AK");
        // Unlike the region and the access key id, the secret keeps its spaces, since they may
        // belong to it.
        QCOMPARE(host.readSecretAccessKey(), " old ");
        QCOMPARE(host.readPort(21), 2121);
        QCOMPARE(host.readFtpSecurity(), "Explicit FTPS (FTPES)");

        // What was typed last counts, whatever name the stored value had.
        host.setField("Secret Access Key", " new ");
        // Text that is no number makes readPort return the default of its caller, here 21.
        host.setField("Port", "abc");
        QCOMPARE(host.readSecretAccessKey(), " new ");
        QCOMPARE(host.readPort(21), 21);
        // Setting a field removes its other spellings. A stale "SecretAccessKey" left beside the
        // new value could be the one that is read.
        QVERIFY(!host.fields.contains("SecretAccessKey"));
        QCOMPARE(host.fields["extra"], " kept ");

        QCOMPARE(StorageHost().readRegion(), "us-east-1");
        QCOMPARE(StorageHost().readFtpSecurity(), "Plain FTP");
    }

    void namesItsPlace_data()
    {
        QTest::addColumn<QString>("protocol");
        QTest::addColumn<Fields>("fields");
        QTest::addColumn<QString>("address");
        QTest::addColumn<QString>("label");
        // For the S3 protocols the endpoint goes before the bucket, and the bucket before a host
        // name made from the region.
        QTest::newRow("endpoint") << "S3 Compatible"
                                  << Fields{{"EndpointUrl", "https://s.test"}, {"BucketName", "b"}}
                                  << "https://s.test"
                                  << "S3";
        QTest::newRow("bucket") << "Amazon S3" << Fields{{"Bucket Name", "b"}} << "b"
                                << "AWS S3";
        // The blank endpoint counts as none and there is no bucket, so the default region
        // us-east-1 ends up in the address.
        QTest::newRow("region") << "Amazon S3" << Fields{{"Endpoint URL", " "}}
                                << "s3.us-east-1.amazonaws.com"
                                << "AWS S3";
        QTest::newRow("address") << "SFTP" << Fields{{"Address", " a "}, {"HostName", "h"}} << "a"
                                 << "SFTP";
        QTest::newRow("host name") << "FTP / FTPS" << Fields{{"Host Name", "h"}} << "h"
                                   << "FTP";
        QTest::newRow("nothing") << "FTP / FTPS" << Fields{} << "FTP / FTPS"
                                 << "FTP";
        // A protocol without a label of its own gets its first five letters in capitals: "webdav"
        // becomes "WEBDA", while "nfs" is short enough to stay whole.
        QTest::newRow("unknown") << "webdav" << Fields{} << "webdav"
                                 << "WEBDA";
        QTest::newRow("short") << "nfs" << Fields{} << "nfs"
                               << "NFS";
    }
    void namesItsPlace()
    {
        QFETCH(QString, protocol);
        QFETCH(Fields, fields);
        const StorageHost host{.protocol = protocol, .fields = fields};
        QTEST(host.displayAddress(), "address");
        QTEST(storageProtocolShortLabel(protocol), "label");
    }
};

QTEST_GUILESS_MAIN(TestStorageHost)
#include "tst_storage_host.moc"
