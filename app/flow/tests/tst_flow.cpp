/*
 * Tries how flows end, how answers and signals resume them, and how a program leaves while threads
 * still run. The flows run in the event loop of the test, so each test starts one and then waits
 * for its effect through a flag or a counter. For leaving, a separate program is started, because
 * its exit code and output are what counts.
 */
#include "flow/answer.h"
#include "flow/flow.h"
#include "flow/next_signal.h"

#include <QCoroTimer>
#include <QProcess>
#include <QTest>
#include <QThreadPool>

class TestFlow : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void endsSilentlyWhenTheOwnerIsGone()
    {
        bool wentOn = false;
        auto owner = std::make_unique<QObject>();
        startFlow("Waiting failed", waitThenSet(owner.get(), wentOn));
        // The flow has already run up to its first wait, so the owner goes while the task sleeps.
        owner.reset();
        QTest::qWait(20);
        QVERIFY(!wentOn);
    }

    void endsSilentlyWhenTheTaskFailsAfterItsOwner()
    {
        bool wentOn = false;
        auto owner = std::make_unique<QObject>();
        // The lambda takes parameters instead of captures: those are kept in the coroutine, while
        // captures would die with the lambda at the end of this statement.
        startFlow("Waiting failed", [](QObject *owner, bool &wentOn) -> QCoro::Task<void> {
            try {
                // failSoon() throws a runtime_error, but whileAlive() replaces it with
                // FlowAbandoned once the owner is gone. That is no std::exception, so the handler
                // below must not run.
                co_await whileAlive(owner, failSoon());
            } catch (const std::exception &) {
                wentOn = true;
            }
        }(owner.get(), wentOn));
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
        // QTest fails the test if this warning does not come, so the line checks the log too.
        QTest::ignoreMessage(QtWarningMsg, "Saving failed: disk full");
        bool hasThrown = false;
        startFlow("Saving failed", [](bool &hasThrown) -> QCoro::Task<void> {
            co_await QCoro::sleepFor(std::chrono::milliseconds(1));
            hasThrown = true;
            throw std::runtime_error("disk full");
        }(hasThrown));
        QTRY_VERIFY(hasThrown);
    }

    void givesTheFirstAnswerOfAnyThread()
    {
        const Answer<int> answer;
        QThreadPool::globalInstance()->start([answer] {
            answer.give(1);
            answer.give(2);
        });
        QCOMPARE(QCoro::waitFor(answer.wait()), 1);
        // The result stays in the shared state, so it can be read a second time.
        QCOMPARE(answer.waitBlocking(), 1);
    }

    void goesOnOnceForSignalsInARow()
    {
        QObject sender;
        int count = 0;
        startFlow("Waiting failed", countSignal(&sender, count));
        // Both signals come before the event loop runs. The second finds the answer already given,
        // and the short wait below leaves time for a wrong second round.
        sender.setObjectName("a");
        sender.setObjectName("b");
        QTRY_COMPARE(count, 1);
        QTest::qWait(1);
        QCOMPARE(count, 1);
    }

    void goesOnWhenTheSenderIsGone()
    {
        int count = 0;
        auto sender = std::make_unique<QObject>();
        startFlow("Waiting failed", countSignal(sender.get(), count));
        // The destroyed signal answers in place of the awaited one, or the flow would wait for
        // ever.
        sender.reset();
        QTRY_COMPARE(count, 1);
    }

    // Libraries that clean up while a thread still uses them crash.
    void endsWithoutCleaningUpUnderAThread_data()
    {
        QTest::addColumn<QStringList>("arguments");
        QTest::addColumn<QByteArray>("output");
        const QByteArray cleaned = "cleaned up\n";
        QTest::newRow("thread ends") << QStringList{"0"} << cleaned;
        // 600 seconds are far beyond the 30 that waitForFinished() allows, so the program passes
        // only if it leaves its thread behind. _exit() skips static destructors, hence the empty
        // output.
        QTest::newRow("thread hangs") << QStringList{"600"} << QByteArray();
        QTest::newRow("shared thread ends") << QStringList{"0", "shared"} << cleaned;
        QTest::newRow("shared thread hangs") << QStringList{"600", "shared"} << QByteArray();
    }
    void endsWithoutCleaningUpUnderAThread()
    {
        QFETCH(QStringList, arguments);
        QProcess program;
        program.start(QCoreApplication::applicationDirPath() + "/leaving-probe", arguments);
        QVERIFY(program.waitForFinished());
        QCOMPARE(program.exitStatus(), QProcess::NormalExit);
        // The probe hands 3 to leaveEventLoop(), and the code must survive both ways out.
        QCOMPARE(program.exitCode(), 3);
        QTEST(program.readAllStandardOutput(), "output");
    }

private:
    static QCoro::Task<void> failSoon()
    {
        co_await QCoro::sleepFor(std::chrono::milliseconds(1));
        throw std::runtime_error("too late");
    }

    static QCoro::Task<void> countSignal(QObject *sender, int &count)
    {
        co_await nextSignal(sender, &QObject::objectNameChanged);
        ++count;
    }

    static QCoro::Task<void> waitThenSet(QObject *owner, bool &wentOn)
    {
        co_await whileAlive(owner, QCoro::sleepFor(std::chrono::milliseconds(1)));
        wentOn = true;
    }
};

QTEST_GUILESS_MAIN(TestFlow)
#include "tst_flow.moc"
