#include "flow/flow.h"

#include <QCoroTimer>
#include <QTest>

class TestFlow : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void endsSilentlyWhenTheOwnerIsGone()
    {
        bool wentOn = false;
        auto owner = std::make_unique<QObject>();
        startFlow("Waiting failed", waitThenSet(owner.get(), wentOn));
        owner.reset();
        QTest::qWait(20);
        QVERIFY(!wentOn);
    }

    void goesOnWhileTheOwnerLives()
    {
        bool wentOn = false;
        QObject owner;
        startFlow("Waiting failed", waitThenSet(&owner, wentOn));
        QTRY_VERIFY(wentOn);
    }

    void logsWhatItThrows()
    {
        QTest::ignoreMessage(QtWarningMsg, "Saving failed: disk full");
        startFlow("Saving failed", []() -> QCoro::Task<void> {
            co_await QCoro::sleepFor(std::chrono::milliseconds(1));
            throw std::runtime_error("disk full");
        }());
        QTest::qWait(20);
    }

private:
    static QCoro::Task<void> waitThenSet(QObject *owner, bool &wentOn)
    {
        co_await whileAlive(owner, QCoro::sleepFor(std::chrono::milliseconds(1)));
        wentOn = true;
    }
};

QTEST_GUILESS_MAIN(TestFlow)
#include "tst_flow.moc"
