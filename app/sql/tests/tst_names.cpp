#include "sql/names.h"

#include <QTest>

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
            QTest::newRow(engine) << engine << u"\"A\"\"b]`\"."_qs
                                  << u"SELECT DISTINCT * FROM \"s\".\"t\" LIMIT 100"_qs;
        }
        QTest::newRow("mysql") << u"mysql"_qs << u"`A\"b]```."_qs
                               << u"SELECT DISTINCT * FROM `s`.`t` LIMIT 100"_qs;
        QTest::newRow("mssql") << u"mssql"_qs << u"[A\"b]]`]."_qs
                               << u"SELECT DISTINCT TOP 100 * FROM [s].[t]"_qs;
        QTest::newRow("oracle")
            << u"oracle"_qs << u"\"A\"\"b]`\"."_qs
            << u"SELECT DISTINCT * FROM \"s\".\"t\" FETCH FIRST 100 ROWS ONLY"_qs;
        QTest::newRow("sqlite") << u"sqlite"_qs << u""_qs
                                << u"SELECT DISTINCT * FROM \"t\" LIMIT 100"_qs;
    }

    void quotesInTheEnginesOwnWay()
    {
        QFETCH(QString, engine);
        QFETCH(QString, quoted);
        QFETCH(QString, select);
        const Dialect dialect = dialectFor(engine).value();
        const QString name = u"A\"b]`"_qs;
        QCOMPARE(qualifyName(dialect, name, u"t"), quoted + quoteIdentifier(dialect, u"t"));
        QCOMPARE(qualifyName(dialect, u"", name), quoteIdentifier(dialect, name));
        QCOMPARE(buildLimitedSelect(dialect, u"*", 100, qualifyName(dialect, u"s", u"t"), true),
                 select);
    }

    void aSchemaCalledMainIsASchema()
    {
        const Dialect postgres = dialectFor(u"postgres").value();
        QCOMPARE(qualifyName(postgres, u"main", u"orders"), u"\"main\".\"orders\""_qs);
    }

    void aCommentEndsWithItsLine()
    {
        QCOMPARE(commentLine(u"a\r\nb\nc\u2028d\u2029e\u0085f"), u"-- a  b c d e f"_qs);
    }
};

QTEST_APPLESS_MAIN(TestNames)
#include "tst_names.moc"
