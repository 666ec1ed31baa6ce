/*
 * Checks that dialectFor finds mysql by its exact name and gives nothing for other case or no
 * name.
 */
#include "sql/dialect.h"

#include <QTest>

class TestDialect : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void engineTypesAreComparedExactly()
    {
        QCOMPARE(dialectFor(u"mysql"), (Dialect{EngineId::MySql, true}));
        QVERIFY(!dialectFor(u"MySQL"));
        QVERIFY(!dialectFor(u""));
    }
};

QTEST_APPLESS_MAIN(TestDialect)
#include "tst_dialect.moc"
