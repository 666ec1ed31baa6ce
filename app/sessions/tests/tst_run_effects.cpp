/*
 * Checks what effectsOfRun() concludes from the text of a script, from one outcome for each
 * statement that was sent, and from the transaction state before the run. No server takes part:
 * outcomeOf() and small lambdas build the outcomes by hand, with the dialect, database, error and
 * transaction state that a run would report. The tests then compare fields of the returned
 * RunEffects, such as the number of changes that stay or the end of an open transaction.
 */
#include "sessions/run_effects.h"

#include <QTest>

using namespace Qt::StringLiterals;

// Error and transaction state keep their defaults here; a test that needs others sets them on the
// result.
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
    void countsWhatStaysDone();
    void tellsWhatBecameOfTheTransaction();
};

void TestRunEffects::readsEachStatementAsItWasSent()
{
    const Dialect escapes{EngineId::MySql, true};
    const Dialect plain{EngineId::MySql, false};
    // Split by the dialect of each outcome, the text holds five statements. With escapes, \' does
    // not end the first literal, so the semicolon after the s belongs to it; once the mode has
    // changed, 'a\' is complete. Read with escapes throughout, DROP TABLE would vanish into a
    // literal. Four outcomes leave the fifth statement, SET PASSWORD, unsent.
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
    // Both calls run the same text and differ only in the database of the outcome: the name comes
    // back just where the outcome names shop as well.
    const auto created = [&](const QString &database) {
        return effectsOfRun(dialect, u"CREATE DATABASE IF NOT EXISTS shop",
                            {outcomeOf(0, dialect, database)}, TransactionState::None)
            .createdDatabase;
    };
    QCOMPARE(created(u"shop"_s), u"shop"_s);
    QCOMPARE(created(u"old"_s), QString());

    const Dialect postgres{EngineId::Postgres};
    const RunEffects copy
        = effectsOfRun(postgres, u"CREATE DATABASE a; CREATE DATABASE b TEMPLATE c; SELECT 1",
                       {outcomeOf(0, postgres, u"a"_s), outcomeOf(1, postgres, u"a"_s),
                        outcomeOf(2, postgres, u"a"_s)},
                       TransactionState::None);
    // Of two databases made in one run the last is reported, while wentOnIn follows the outcomes.
    QCOMPARE(copy.createdDatabase, "b");
    QCOMPARE(copy.wentOnIn, "a");
}

void TestRunEffects::countsWhatStaysDone()
{
    Dialect dialect{EngineId::Postgres};
    // Builds one outcome per state, in order, and refuses the last statement. The dialect is
    // captured by reference, so a change of engine further down applies to the later calls.
    const auto kept
        = [&](const QString &sql, const QList<TransactionState> &states, bool isKept = false) {
              QList<StatementOutcome> outcomes;
              for (const TransactionState state : states) {
                  outcomes.append(outcomeOf(int(outcomes.size()), dialect));
                  outcomes.last().transaction = state;
              }
              outcomes.last().error = EngineError(EngineError::Server, u"refused"_s);
              outcomes.last().isKept = isKept;
              return effectsOfRun(dialect, sql, outcomes, TransactionState::None).keptChanges;
          };
    using enum TransactionState;
    QCOMPARE(kept(u"DELETE FROM a; SELECT 1; DELETE FROM b; c"_s, {None, None, None, None}), 2);
    // The first DELETE stands by itself and counts; the second is lost with the transaction that
    // failed.
    QCOMPARE(kept(u"DELETE FROM a; BEGIN; DELETE FROM b; c"_s, {None, Open, Open, Failed}), 1);
    QCOMPARE(kept(u"BEGIN; DELETE FROM a; ROLLBACK; c"_s, {Open, Open, None, None}), 0);
    QCOMPARE(kept(u"BEGIN; DELETE FROM a; COMMIT; c"_s, {Open, Open, None, None}), 1);

    dialect.engine = EngineId::Oracle; // commits by itself, and so does the run behind it
    const QString script = u"DELETE FROM a; CREATE TABLE b (c NUMBER); DELETE FROM d; e"_s;
    // CREATE TABLE commits the DELETE before it, which makes 2. DELETE FROM d is still open when e
    // fails and counts as the third only with isKept.
    QCOMPARE(kept(script, {Open, None, Open, Open}), 2);
    QCOMPARE(kept(script, {Open, None, Open, Open}, true), 3);
    // The CREATE TABLE is refused, yet the DELETE before it counts as committed.
    QCOMPARE(kept(u"DELETE FROM a; CREATE TABLE there (b NUMBER)"_s, {Open, None}), 1);

    dialect.engine = EngineId::SqlServer;
    // GO with a number repeats the batch, so the five outcomes are DELETE, SELECT, DELETE, SELECT
    // and a refused DELETE: 2 stay. The number is too high to write out all the repeats
    // beforehand.
    QCOMPARE(kept(u"DELETE FROM a; SELECT 1\nGO 2147483647"_s, {None, None, None, None, None}), 2);
}

void TestRunEffects::tellsWhatBecameOfTheTransaction()
{
    const auto end = [](EngineId engine, const QString &sql, std::optional<EngineError> error = {},
                        int statement = 0) {
        const Dialect dialect{engine};
        StatementOutcome outcome = outcomeOf(statement, dialect);
        outcome.error = std::move(error);
        return effectsOfRun(dialect, sql, {outcome}, TransactionState::Open).transactionEnd;
    };
    using enum TransactionEnd;
    const EngineError refused(EngineError::Server);
    const EngineError lost(EngineError::LinkLost);
    EngineError unanswered(EngineError::Cancelled);
    unanswered.mayHaveRun = true;
    QCOMPARE(end(EngineId::Postgres, u"COMMIT"_s), Committed);
    // mayHaveRun leaves open whether the COMMIT took effect. For ROLLBACK and DELETE that makes no
    // difference, since neither can have committed anything.
    QCOMPARE(end(EngineId::Postgres, u"COMMIT"_s, unanswered), Unknown);
    QCOMPARE(end(EngineId::Postgres, u"ROLLBACK"_s, unanswered), RolledBack);
    QCOMPARE(end(EngineId::Postgres, u"DELETE FROM a"_s, unanswered), RolledBack);
    QCOMPARE(end(EngineId::Postgres, u"COMMIT"_s, lost, -1), RolledBack); // never sent
    QCOMPARE(end(EngineId::Postgres, u"\\d a"_s, EngineError(EngineError::NotSupported)), None);
    QCOMPARE(end(EngineId::MySql, u"UPDATE a SET b = 1"_s, refused), RolledBack); // a deadlock
    // MySQL commits before it runs such a statement, so the transaction is over even when the
    // table is refused.
    QCOMPARE(end(EngineId::MySql, u"CREATE TABLE there (a int)"_s, refused), Committed);
    // A procedure can commit by itself, and in T-SQL a COMMIT may follow without a semicolon, so
    // neither text tells how the transaction ended.
    QCOMPARE(end(EngineId::MySql, u"CALL a()"_s), Unknown);
    QCOMPARE(end(EngineId::SqlServer, u"UPDATE a SET b = 1 COMMIT"_s), Unknown);

    const auto begin = [](EngineId engine) {
        StatementOutcome outcome = outcomeOf(0, Dialect{engine});
        outcome.transaction = TransactionState::Open;
        return effectsOfRun(outcome.dialect, u"START TRANSACTION", {outcome},
                            TransactionState::Open);
    };
    // The state is Open before and after, so it alone shows no end: MySQL commits the old
    // transaction and begins another, PostgreSQL stays in the old one.
    QCOMPARE(begin(EngineId::MySql).transactionEnd, Committed);
    QVERIFY(begin(EngineId::MySql).endedTransaction);
    QCOMPARE(begin(EngineId::Postgres).transactionEnd, None);
}

QTEST_APPLESS_MAIN(TestRunEffects)
#include "tst_run_effects.moc"
