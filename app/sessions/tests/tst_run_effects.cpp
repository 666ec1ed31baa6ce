#include "sessions/run_effects.h"

#include <QTest>

using namespace Qt::StringLiterals;

static StatementOutcome outcomeOf(int statement, const Dialect &dialect,
                                  const QString &database = {})
{
    StatementOutcome outcome;
    outcome.statement = statement;
    outcome.dialect = dialect;
    outcome.database = database;
    return outcome;
}

class TestRunEffects : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void readsEachStatementAsItWasSent();
    void tellsOfDatabasesThatTheRunMade();
};

void TestRunEffects::readsEachStatementAsItWasSent()
{
    const Dialect escapes{EngineId::MySql, true};
    const Dialect plain{EngineId::MySql, false};
    const RunEffects effects = effectsOfRun(
        plain,
        u"SELECT 'it\\'s;'; SET sql_mode = 'NO_BACKSLASH_ESCAPES'; SELECT 'a\\';"
        u"DROP TABLE t; SET PASSWORD = 'x'",
        {outcomeOf(0, escapes), outcomeOf(1, escapes), outcomeOf(2, plain), outcomeOf(3, plain)},
        TransactionState::None);
    QVERIFY(effects.changedSchema);
    QVERIFY(effects.mayHaveWritten);
    QVERIFY(effects.setsPassword); // although it was not sent
}

void TestRunEffects::tellsOfDatabasesThatTheRunMade()
{
    const Dialect dialect{EngineId::MySql, true};
    const auto created = [&](const QString &database) {
        return effectsOfRun(dialect, u"CREATE DATABASE IF NOT EXISTS shop",
                            {outcomeOf(0, dialect, database)}, TransactionState::None)
            .createdDatabase;
    };
    QCOMPARE(created(u"shop"_s), u"shop"_s);
    QCOMPARE(created(u"old"_s), QString());
}

QTEST_APPLESS_MAIN(TestRunEffects)
#include "tst_run_effects.moc"
