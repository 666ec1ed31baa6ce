/*
 * Checks what the Oracle transport reports when a server does not answer, without waiting for it.
 * Both tests replace the wait function by one that returns false at once, as if the deadline had
 * passed, and compare the resulting error.
 */
#include "engines/oracle/oracle_transport.h"

#include <QTcpServer>
#include <QTest>

#include <sys/socket.h>

using namespace Qt::StringLiterals;

class TestOracleTransport : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void tellsThatNobodyTookTheConnection();
    void givesASilentServerHalfAMinute();
};

// Its queue is full after a few.
void TestOracleTransport::tellsThatNobodyTookTheConnection()
{
    QTcpServer busy;
    busy.setListenBacklogSize(1);
    QVERIFY(busy.listen(QHostAddress::LocalHost));
    const DialAddress address{u"127.0.0.1"_s, busy.serverPort()};
    const auto timeIsOver = [](int, short, const QDeadlineTimer &) { return false; };
    // Holding the descriptors keeps the connections in the queue. Should 100 fit, told stays empty
    // and the comparison fails.
    std::vector<Descriptor> waiting;
    QString told;
    while (told.isEmpty() && waiting.size() < 100) {
        try {
            waiting.push_back(dialOracle(address, timeIsOver));
        } catch (const EngineError &error) {
            told = error.message;
        }
    }
    QCOMPARE(told,
             u"ORA-12170: Connection to 127.0.0.1:%1 timed out after 60s"_s.arg(address.port));
}

void TestOracleTransport::givesASilentServerHalfAMinute()
{
    int ends[2];
    QCOMPARE(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    setNonBlocking(ends[0]);
    // The far end stays open, so that the transport meets silence and not a hang-up.
    const Descriptor server(ends[1]);
    qint64 patience = 0;
    const auto hearNothing = [&patience](int, short, const QDeadlineTimer &end) {
        // Overwritten by each call, so the last wait before the error is the one measured.
        patience = end.remainingTime();
        return false;
    };
    OracleTransport link(Descriptor(ends[0]), hearNothing);
    QString told;
    try {
        link.openService("(DESCRIPTION=(CONNECT_DATA=(SERVICE_NAME=shop)))");
    } catch (const EngineError &error) {
        told = error.message;
    }
    QVERIFY2(told.endsWith("No answer from the server"_L1), qPrintable(told));
    QVERIFY(patience > 20'000 && patience <= 30'000);
}

QTEST_GUILESS_MAIN(TestOracleTransport)
#include "tst_oracle_transport.moc"
