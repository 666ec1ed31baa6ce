/*
 * Checks how an Oracle connect descriptor is shortened for display, and how one survives being
 * written and read back. A data row sends the same database text through connectionTarget and
 * databaseLabel, so both are held to one input. The last test compares the written text byte for
 * byte with a sample, then parses a TLS variant again.
 */
#include "sql/connect_descriptor.h"

#include "testing/oracle/oracle_bytes.h"

#include <QTest>

using namespace Qt::StringLiterals;

class TestConnectDescriptor : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void namesAConnectionShortly_data();
    void namesAConnectionShortly();
    void tellsTheServerWhereToLead();
};

void TestConnectDescriptor::namesAConnectionShortly_data()
{
    QTest::addColumn<QString>("database");
    QTest::addColumn<QString>("target");
    QTest::addColumn<QString>("label");
    const auto row
        = [](const char *name, const char *database, const char *target, const char *label) {
              QTest::newRow(name) << QString::fromLatin1(database) << QString::fromLatin1(target)
                                  << QString::fromLatin1(label);
          };
    row("name", " shop ", " shop ", " shop ");
    row("nothing", "", "", "");
    // The service name wins over host and port, and loses its quotes and the blanks around it.
    row("service", " (DESCRIPTION=(HOST=db1)(PORT=1522)(SERVICE_NAME = \"orclpdb\"))", "orclpdb",
        "orclpdb");
    row("lower case", "(description=(host='db1')(port=1522))", "db1:1522", "db1");
    // A missing port becomes 1521 in the target, while the label leaves the port out.
    row("without port", "(DESCRIPTION=(HOST=db1)(SID=ERP))", "db1:1521", "db1");
    row("without host", "(DESCRIPTION=())", "TNS Connection", "TNS Connection");
    // Without DESCRIPTION the text counts as a plain name and comes back whole.
    row("no description", "(HOST=db1)", "(HOST=db1)", "(HOST=db1)");
}

void TestConnectDescriptor::namesAConnectionShortly()
{
    QFETCH(QString, database);
    QTEST(connectionTarget(database), "target");
    QTEST(databaseLabel(database), "label");
}

void TestConnectDescriptor::tellsTheServerWhereToLead()
{
    ConnectDescriptor target{.host = u"dbhost"_s, .service = u"svc"_s};
    QCOMPARE(target.text().toUtf8(), oracleBytes("descriptor-tcp"));
    target.usesTls = true;
    // Moves svc to the SID and empties the service, so the text must name the database by SID
    // alone.
    target.sid = std::exchange(target.service, {});
    const auto read = ConnectDescriptor::fromText(target.text());
    QVERIFY(read && read->usesTls && read->service.isEmpty());
    QCOMPARE(read->sid, u"svc"_s);
    QCOMPARE(read->port, u"1521"_s);
}

QTEST_APPLESS_MAIN(TestConnectDescriptor)

#include "tst_connect_descriptor.moc"
