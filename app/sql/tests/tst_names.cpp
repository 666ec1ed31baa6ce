#include "sql/names.h"

#include <QTest>

using namespace Qt::StringLiterals;

class TestNames : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void quotesInTheEnginesOwnWay_data()
    {
        QTest::addColumn<QString>("engine");
        QTest::addColumn<QString>("quoted");
        QTest::addColumn<QString>("select");
        for (const char *engine : {"postgres", "cockroachdb", "yugabytedb"}) {
            QTest::newRow(engine) << engine << u"\"A\"\"b]`\"."_s
                                  << u"SELECT DISTINCT * FROM \"s\".\"t\" LIMIT 100"_s;
        }
        QTest::newRow("mysql") << u"mysql"_s << u"`A\"b]```."_s
                               << u"SELECT DISTINCT * FROM `s`.`t` LIMIT 100"_s;
        QTest::newRow("mssql") << u"mssql"_s << u"[A\"b]]`]."_s
                               << u"SELECT DISTINCT TOP 100 * FROM [s].[t]"_s;
        QTest::newRow("oracle")
            << u"oracle"_s << u"\"A\"\"b]`\"."_s
            << u"SELECT DISTINCT * FROM \"s\".\"t\" FETCH FIRST 100 ROWS ONLY"_s;
        QTest::newRow("sqlite") << u"sqlite"_s << u""_s
                                << u"SELECT DISTINCT * FROM \"t\" LIMIT 100"_s;
    }

    void quotesInTheEnginesOwnWay()
    {
        QFETCH(QString, engine);
        QFETCH(QString, quoted);
        QFETCH(QString, select);
        const Dialect dialect = dialectFor(engine).value();
        const QString name = u"A\"b]`"_s;
        QCOMPARE(qualifyName(dialect, name, u"t"), quoted + quoteIdentifier(dialect, u"t"));
        QCOMPARE(qualifyName(dialect, u"", name), quoteIdentifier(dialect, name));
        QCOMPARE(buildLimitedSelect(dialect, u"*", 100, qualifyName(dialect, u"s", u"t"), true),
                 select);
    }

    void aSchemaCalledMainIsASchema()
    {
        const Dialect postgres = dialectFor(u"postgres").value();
        QCOMPARE(qualifyName(postgres, u"main", u"orders"), u"\"main\".\"orders\""_s);
    }

    void aCommentEndsWithItsLine()
    {
        QCOMPARE(commentLine(u"a\r\nb\nc\u2028d\u2029e\u0085f"), u"-- a  b c d e f"_s);
    }
};

QTEST_APPLESS_MAIN(TestNames)
#include "tst_names.moc"
