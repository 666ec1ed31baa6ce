#include "testing/oracle/oracle_server.h"
#include "testing/servers/test_certificates.h"

#include <QProcess>
#include <QStandardPaths>
#include <QTest>

using namespace Qt::StringLiterals;

// The stand-in and our client could share their errors. Here somebody else speaks to it.
class TestOracleDriver : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void understandsTheStandIn_data();
    void understandsTheStandIn();
};

void TestOracleDriver::understandsTheStandIn_data()
{
    QTest::addColumn<OracleServer::Manner>("manner");
    // Newer than the driver; of its time; and the oldest that it knows.
    const OracleServer::Manner newest;
    const OracleServer::Manner middle{
        .protocol = 318, .fieldVersion = 13, .banner = u"Stand-in Release 19.3"_s};
    const OracleServer::Manner oldest{
        .protocol = 315, .fieldVersion = 7, .banner = u"Stand-in Release 12.1"_s};
    // The first word of a row's name is the part that the script runs: "types of 19" runs "types"
    // against the middle manner. A new row must therefore begin with a part the script knows.
    for (const char *part :
         {"login", "types", "lobs", "binds", "errors", "results", "cancel", "transactions"})
        QTest::newRow(part) << newest;
    QTest::newRow("types of 19") << middle;
    QTest::newRow("errors of 12.1") << oldest;
    QTest::newRow("types of 12.1") << oldest;
    QTest::newRow("login with notes") << OracleServer::Manner{.addsNotes = true};
    QTest::newRow("login with a warning")
        << OracleServer::Manner{.trouble = OracleServer::ExpiringPassword};
    QTest::newRow("login with TLS renewed")
        << OracleServer::Manner{.resends = 1, .renewsTls = true};
}

void TestOracleDriver::understandsTheStandIn()
{
    QFETCH(OracleServer::Manner, manner);
    OracleServer server;
    server.setManner(manner);
    // Sixty rows of the number 7 and two rows of text, given as two results of one statement that
    // contains "report".
    const OracleAnswer numbers{.columns = {{u"NUMBER"_s, u"N"_s}},
                               .rows = QList<QVariantList>(60, {7})};
    const OracleAnswer texts{.columns = {{u"VARCHAR2(9)"_s, u"T"_s}}, .rows = {{u"a"_s}, {u"b"_s}}};
    server.answer(u"report"_s, OracleAnswer{.results = {numbers, texts}});
    QProcess python;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    // Python's OpenSSL takes its trusted authorities from this variable, so it accepts the
    // server's test certificate.
    environment.insert(u"SSL_CERT_FILE"_s, TestCertificates::instance().authorityFile());
    python.setProcessEnvironment(environment);
    const QString part = QString::fromLatin1(QTest::currentDataTag()).section(u' ', 0, 0);
    // Where the system's packages are.
    python.start(QStandardPaths::findExecutable(u"python3"_s, {u"/usr/bin"_s}),
                 {QStringLiteral(KORVEL_TESTING_FOLDER "/tests/oracle_driver.py"), part,
                  QString::number(server.port()), server.user(), server.password()});
    const bool hasEnded = python.waitForFinished(60'000);
    // The server's faults come last and only the final 900 bytes are shown, so a long Python trace
    // cannot push them out.
    const QByteArray errors = python.readAllStandardError() + server.faults().join(u'\n').toUtf8();
    QVERIFY2(hasEnded && python.exitCode() == 0, errors.right(900).constData());
    // The script may get through although the server objected to something, so its faults are
    // checked apart from the exit code.
    QCOMPARE(server.faults(), QStringList());
}

QTEST_GUILESS_MAIN(TestOracleDriver)
#include "tst_oracle_driver.moc"
