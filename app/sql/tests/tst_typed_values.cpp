#include "sql/typedvalues.h"

#include <QTest>

class TestTypedValues : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void writesWhatWasTyped_data()
    {
        QTest::addColumn<QString>("engine");
        QTest::addColumn<QString>("type");
        QTest::addColumn<QString>("typed");
        QTest::addColumn<QString>("sql");
        const auto add
            = [](const char *engine, const char *type, const char *typed, const char *sql) {
                  QTest::addRow("%s %s '%s'", engine, type, typed)
                      << QString::fromLatin1(engine) << QString::fromLatin1(type)
                      << QString::fromLatin1(typed) << QString::fromLatin1(sql);
              };
        add("postgres", "text", "", "NULL");
        add("postgres", "text", " O'Brien ", "' O''Brien '");
        add("postgres", "varchar(9)", "true", "'true'");
        add("postgres", "varchar(9)", "Null", "'Null'");
        add("mysql", "varchar(9)", "a\\", "'a\\\\'");
        add("postgres", "integer", " 12 ", "12");
        add("postgres", "integer", "12a", "'12a'");
        add("postgres", "integer", "null", "NULL");
        add("postgres", "interval", "12", "'12'");
        add("postgres", "point", "(1,2)", "'(1,2)'");
        add("postgres", "integer[]", "{1}", "'{1}'");
        add("postgres", "boolean", "1", "TRUE");
        add("postgres", "boolean", "yes", "'yes'");
        add("mysql", "tinyint(1)", "true", "1");
        add("mysql", "enum('0','1')", "1", "'1'");
        add("mysql", "int unsigned", "5", "5");
        add("mysql", "bit(8)", "5", "5");
        add("postgres", "bit(3)", "101", "'101'");
        add("postgres", "timestamp(3) without time zone", "now", "'now'");
        add("mysql", "blob", "0x00FF", "X'00ff'");
        add("sqlite", "INTEGER", "1e5", "1e5");
    }

    void writesWhatWasTyped()
    {
        QFETCH(QString, engine);
        QFETCH(QString, type);
        QFETCH(QString, typed);
        QTEST(insertValueLiteral(*dialectFor(engine), typed, type, false), "sql");
    }

    void sendsRawSqlAsItStands()
    {
        QCOMPARE(insertValueLiteral({}, u" now() "_qs, u"text", true), u"now()"_qs);
        QCOMPARE(insertValueLiteral({}, u" "_qs, u"text", true), u"NULL"_qs);
    }
};

QTEST_GUILESS_MAIN(TestTypedValues)
#include "tst_typed_values.moc"
