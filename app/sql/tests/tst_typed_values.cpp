/*
 * Checks what typed text turns into: the SQL literal for a new row, the value of an edited cell,
 * the SET part of an update, and the presets and hints offered for a column type. The literals are
 * tested from a table of engine, type, typed text and expected SQL, and the test function runs
 * once for each row. The other tests call the functions directly, through small lambdas that fix
 * the dialect or the kind of the old value.
 */
#include "sql/typed_values.h"

#include "sql/row_changes.h"

#include <QTest>

using namespace Qt::StringLiterals;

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
        // The row's name holds engine, type and typed text, so a failing case can be told from the
        // test log alone.
        const auto add
            = [](const char *engine, const char *type, const char *typed, const char *sql) {
                  QTest::addRow("%s %s '%s'", engine, type, typed)
                      << QString::fromLatin1(engine) << QString::fromLatin1(type)
                      << QString::fromLatin1(typed) << QString::fromLatin1(sql);
              };
        // An empty text is NULL even in a text column, but blanks, "true" and "Null" typed there
        // are kept as content.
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
        // The quotes matter: MySQL reads a bare 1 as the position of an enum value, which here
        // would be '0'.
        add("mysql", "enum('0','1')", "1", "'1'");
        add("mysql", "int unsigned", "5", "5");
        // To MySQL a bare 5 is the bit pattern 101, while Postgres gets its bits as a quoted
        // string of digits.
        add("mysql", "bit(8)", "5", "5");
        add("postgres", "bit(3)", "101", "'101'");
        add("postgres", "timestamp(3) without time zone", "now", "'now'");
        add("mysql", "blob", "0x00FF", "X'00ff'");
        add("sqlite", "INTEGER", "1e5", "1e5");
        add("oracle", "DATE", "2024-05-01", "TO_DATE('2024-05-01', 'YYYY-MM-DD')");
        add("oracle", "TIMESTAMP(6)", "2024-05-01T10:20:30",
            "TO_DATE('2024-05-01 10:20:30', 'YYYY-MM-DD HH24:MI:SS')");
        add("oracle", "NUMBER(1)", "true", "1");
        add("mssql", "money", "1,5", "CAST('1,5' AS decimal(19, 4))");
        add("mssql", "datetime", "2024-05-01 10:20:30", "'2024-05-01T10:20:30'");
    }

    void writesWhatWasTyped()
    {
        QFETCH(QString, engine);
        QFETCH(QString, type);
        QFETCH(QString, typed);
        // The result of dialectFor is dereferenced unchecked, so each engine name in the table has
        // to be a known one.
        QTEST(insertValueLiteral(*dialectFor(engine), typed, type, false), "sql");
    }

    void takesBytesOfAnyLength()
    {
        // Four digits 200,000 times make 800,000 digits, thus 400,000 bytes. The mixed case shows
        // that both "a" and "F" count as digits.
        const QString hex = "0x" + u"0aF1"_s.repeated(200'000);
        const auto typed = [](const QString &text) {
            return typedCellValue({EngineId::Postgres}, u"bytea", ValueKind::Null, text);
        };
        QCOMPARE(typed(hex)->bytes, QByteArray("\x0a\xf1").repeated(200'000));
        // Refused are, in this order, an odd number of digits, a letter that is no hex digit and a
        // missing "0x".
        QVERIFY(!typed(hex + '0') && !typed(hex + "0g") && !typed("12"));
    }

    void knowsWhatAnEmptiedCellHolds()
    {
        // The cell held NULL before, so the column type alone decides what the new text means.
        const Dialect mySql{EngineId::MySql};
        const auto kind = [&mySql](QStringView type, const QString &typed) {
            return typedCellValue(mySql, type, ValueKind::Null, typed)->kind;
        };
        QCOMPARE(kind(u"set('a','b')", {}), ValueKind::Text);
        QCOMPARE(kind(u"enum('','a')", {}), ValueKind::Text);
        QCOMPARE(kind(u"enum('a')", {}), ValueKind::Null);
        QCOMPARE(kind(u"point", u"0x00"_s), ValueKind::Bytes);
    }

    void saysWhatADateIs()
    {
        const auto change = [](EngineId engine, const char *type) {
            const RowTarget target{.table = "T",
                                   .key = {{"ID", "int"}},
                                   .hasRealKey = true,
                                   .types = {{"BORN", type}}};
            const RowChange change{.key = {{.kind = ValueKind::Int, .integer = 1}},
                                   .values
                                   = {{"BORN", {.kind = ValueKind::Text, .bytes = "2024-05-01"}}}};
            // Keeps what follows the first SET, so the test does not depend on how the table's
            // name is written.
            return rowChangeStatement({engine}, target, change).sql.section(u" SET "_s, 1);
        };
        QCOMPARE(change(EngineId::Oracle, "DATE"),
                 u"\"BORN\" = TO_DATE('2024-05-01', 'YYYY-MM-DD') WHERE \"ID\" = 1"_s);
        // Read by the order of the login's language, it would be the fifth of January.
        QCOMPARE(change(EngineId::SqlServer, "datetime"),
                 u"[BORN] = '20240501' WHERE [ID] = '1'"_s);
    }

    void offersWhatTheEngineHas()
    {
        const Dialect oracle{EngineId::Oracle};
        const auto first = [&oracle](const char *type) {
            return presetLabel(oracle, presetChoices(oracle, QString::fromLatin1(type)).first());
        };
        QCOMPARE(first("RAW(16)"), u"SYS_GUID() (Oracle UUID)"_s);
        QCOMPARE(first("NUMBER(10)"), u"Sequence NEXTVAL"_s);
        QCOMPARE(first("DATE"), u"SYSDATE (Oracle Date)"_s);
        QCOMPARE(rawSqlHint(oracle, u"NUMBER"), u"Enter raw SQL (e.g. seq.NEXTVAL)"_s);
        // CurrentTimestamp, Default and Null. On Oracle it would be four, with ServerDate in
        // front.
        QCOMPARE(presetChoices({}, u"date").size(), 3);
    }

    void sendsRawSqlAsItStands()
    {
        QCOMPARE(insertValueLiteral({}, u" now() "_s, u"text", true), u"now()"_s);
        // Raw SQL of blanks alone becomes NULL, as the statement would otherwise lack a value.
        QCOMPARE(insertValueLiteral({}, u" "_s, u"text", true), u"NULL"_s);
    }
};

// Runs with a QCoreApplication and no GUI. The moc include has to follow the class, because a
// Q_OBJECT class in a .cpp file gets its meta-object code from there.
QTEST_GUILESS_MAIN(TestTypedValues)
#include "tst_typed_values.moc"
