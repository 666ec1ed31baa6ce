/*
 * Runs lists of everyday SQL statements against five engines, with auto commit on and off, and
 * compares what came of each statement with the outcome listed beside it. A data row gives the
 * engine, its list and the mode; the test then runs the list in order over one adapter, so a
 * statement meets what earlier ones left. Results become short texts, with "! " before an error,
 * "= " before rows and "*" before a transaction left open. The texts are gathered and compared
 * once at the end.
 */
#include "everyday_statements.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/test_engine.h"
#include "testing/servers/mariadb_server.h"

#include <QTest>

#include <span>

using namespace Qt::StringLiterals;

using Statements = std::span<const EverydayStatement>;

// As the editor runs a text.
static const RunOptions limits{.rowLimit = 1'000'000,
                               .byteLimit = qint64(1) << 30,
                               .lastTableOnly = true,
                               .timeout = std::chrono::seconds(60)};

static QString described(const StatementOutcome &outcome)
{
    if (outcome.error)
        return u"! "_s + outcome.error->message;
    if (outcome.table)
        return u"= "_s + rowsOf(*outcome.table);
    // A count below 0 stands for a statement that tells no number of rows.
    return outcome.count < 0 ? u"done"_s : QString::number(outcome.count);
}

// All results of the last statement.
static QString described(const QList<StatementOutcome> &outcomes)
{
    QStringList results;
    for (const StatementOutcome &outcome : outcomes) {
        // One statement can have several outcomes, as a call does. With an empty list the loop has
        // no turn, so last() is not reached.
        if (outcome.statement == outcomes.last().statement)
            results.append(described(outcome));
    }
    return results.join(u"; "_s);
}

class TestEverydayStatements : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void runAsTheEditorRunsThem_data();
    void runAsTheEditorRunsThem();
};

void TestEverydayStatements::runAsTheEditorRunsThem_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<Statements>("statements");
    QTest::addColumn<bool>("autoCommit");
    const auto rows = [](const char *engine, const Statements &statements) {
        for (const bool autoCommit : {true, false})
            QTest::addRow("%s, auto commit %s", engine, autoCommit ? "on" : "off")
                << QString::fromLatin1(engine) << statements << autoCommit;
    };
    rows("postgresql", postgresStatements);
    rows("mariadb", mariaDbStatements);
    rows("sqlite", sqliteStatements);
    rows("mssql", sqlServerStatements);
    rows("oracle", oracleStatements);
}

void TestEverydayStatements::runAsTheEditorRunsThem()
{
    QFETCH(QString, engine);
    QFETCH(Statements, statements);
    QFETCH(bool, autoCommit);
    const TestEngine server(engine);
    const auto adapter = server.connect();
    adapter->setAutoCommit(autoCommit);
    QStringList outcomes;
    QStringList expected;
    for (const EverydayStatement &statement : statements) {
        const QString sql = QString::fromUtf8(statement.sql);
        QString outcome = described(awaited(adapter->run(sql, limits)));
        if (const TransactionState state = adapter->transactionState();
            state != TransactionState::None) {
            // The transaction is ended right here, so that the next statement begins without one.
            // A failed one can only be rolled back.
            outcome.prepend(u'*');
            const bool failed = state == TransactionState::Failed;
            awaited(adapter->run(failed ? u"ROLLBACK"_s : u"COMMIT"_s));
        }
        const bool isOther = statement.onMySql && MariaDbServer::isMySql();
        QString wanted = QString::fromUtf8(isOther ? statement.onMySql : statement.outcome);
        // The lists carry the star for auto commit off; with it on, "*1" is awaited as "1".
        if (autoCommit && wanted.startsWith(u'*'))
            wanted.remove(0, 1);
        // A wanted "= a..." takes an outcome that begins with "= a" and goes on, but not "= a"
        // alone. The min() keeps chopped() in range for short texts such as "1".
        const QString beginning = wanted.chopped(std::min<qsizetype>(3, wanted.size()));
        if (wanted.endsWith("..."_L1) && outcome.startsWith(beginning) && outcome != beginning)
            outcome = wanted;
        outcomes.append(sql + u" -> "_s + outcome);
        expected.append(sql + u" -> "_s + wanted);
    }
    QCOMPARE(outcomes, expected);
}

QTEST_GUILESS_MAIN(TestEverydayStatements)
#include "tst_everyday_statements.moc"
