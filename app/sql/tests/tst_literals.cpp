#include "sql/literals.h"
#include "sql/names.h"
#include "sql/script.h"
#include "sql/types.h"

#include "random_sql.h"

#include <QTest>

using namespace Qt::StringLiterals;

static SqlValue text(const char *utf8)
{
    return {.kind = ValueKind::Text, .bytes = utf8};
}

static SqlValue moment(const char *calendar)
{
    return {.kind = ValueKind::DateTime, .bytes = calendar};
}

static SqlValue bytes(const QByteArray &content)
{
    return {.kind = ValueKind::Bytes, .bytes = content};
}

static SqlValue real(double value)
{
    return {.kind = ValueKind::Double, .real = value};
}

// What PostgreSQL, MariaDB and SQLite read is tested with the servers themselves; here are the
// texts for the engines that no test can ask.
class TestLiterals : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void writesValues_data()
    {
        QTest::addColumn<QString>("engine");
        QTest::addColumn<SqlValue>("value");
        QTest::addColumn<QString>("columnType");
        QTest::addColumn<QString>("literal");
        const auto row = [](const char *engine, const SqlValue &value, const char *columnType,
                            const QString &literal) {
            QTest::addRow("%s %s", engine, qPrintable(literal.left(60)))
                << engine << value << columnType << literal;
        };

        const SqlValue null;
        const SqlValue yes{.kind = ValueKind::Bool, .integer = 1};
        const SqlValue blank = text(" ");
        const SqlValue stamp = text("2024-01-02T03:04:05.1234567Z");
        row("mssql", null, "", u"NULL"_s);
        row("mssql", null, "nvarchar", u"CAST(NULL AS nvarchar(255))"_s);
        row("mssql", null, "decimal(10,2)", u"CAST(NULL AS decimal(10,2))"_s);
        row("mssql", yes, "", u"1"_s);
        row("mssql", bytes(QByteArray("\0\xff", 2)), "", u"0x00ff"_s);
        row("mssql", text("O'Brien"), "", u"'O''Brien'"_s);
        row("mssql", text("日本"), "", u"N'日本'"_s);
        row("mssql", text("Time('); DROP TABLE t; --)"), "", u"'Time(''); DROP TABLE t; --)'"_s);
        row("mssql", text("a\\\nb"), "", u"(CAST('a\\' AS varchar(max)) + '\nb')"_s);
        row("mssql", blank, "int", u"CAST(NULL AS int)"_s);
        row("mssql", blank, "nvarchar(9)", u"' '"_s);
        row("mssql", blank, "", u"' '"_s);
        row("mssql", stamp, "datetime2", u"'2024-01-02T03:04:05.1234567'"_s);
        row("mssql", stamp, "datetime", u"'2024-01-02T03:04:05.123'"_s);
        row("mssql", stamp, "smalldatetime", u"'2024-01-02T03:04:05'"_s);
        row("mssql", stamp, "datetimeoffset", u"'2024-01-02T03:04:05.1234567+00:00'"_s);
        row("mssql", stamp, "nvarchar", u"'2024-01-02T03:04:05.1234567Z'"_s);
        row("mssql", moment("2024-01-02 03:04:05.123456789"), "",
            u"'2024-01-02T03:04:05.1234567'"_s);
        row("mssql", text("2024-03-05"), "datetime", u"'20240305'"_s);
        row("mssql", text("2024-03-05"), "date", u"'2024-03-05'"_s);
        row("mssql", text("2024-03-05 10:00"), "datetime", u"'20240305 10:00'"_s);
        row("mssql", text("2024/3/5 2:30 PM"), "smalldatetime", u"'20240305 2:30 PM'"_s);
        row("mssql", text("05/03/2024"), "datetime", u"'05/03/2024'"_s);
        row("mssql", {.kind = ValueKind::Date, .bytes = "2024-03-05"}, "", u"'20240305'"_s);
        row("mssql", real(qQNaN()), "", QString());

        row("oracle", null, "DATE", u"NULL"_s);
        row("oracle", yes, "", u"1"_s);
        row("oracle", bytes(QByteArray("\0\xff", 2)), "", u"HEXTORAW('00ff')"_s);
        row("oracle", bytes(QByteArray(2001, 'x')), "BLOB", QString());
        row("oracle", text("it's \\"), "", u"'it''s \\'"_s);
        row("oracle", text("2024-03-01"), "VARCHAR2(20)", u"'2024-03-01'"_s);
        row("oracle", text(" 1.50"), "NUMBER(5,2)", u"1.50"_s);
        row("oracle", text("1,5"), "NUMBER", u"'1,5'"_s);
        row("oracle", text("1e300"), "BINARY_DOUBLE", u"1e+300d"_s);
        row("oracle", text("1.5"), "VARCHAR2(9)", u"'1.5'"_s);
        row("oracle", text("-1 02:03:04.5"), "INTERVAL DAY(2) TO SECOND(6)",
            u"INTERVAL '-1 02:03:04.5' DAY(9) TO SECOND(9)"_s);
        row("oracle", text("+01 02:03:04.5"), "INTERVAL DAY TO SECOND",
            u"INTERVAL '01 02:03:04.5' DAY(9) TO SECOND(9)"_s);
        row("oracle", text("it's \\Ж"), "NVARCHAR2(9)", u"UNISTR('it''s \\\\\\0416')"_s);
        row("oracle", text("Ж"), "VARCHAR2(9)", u"'Ж'"_s);
        row("oracle", text(" 2024-03-01 "), "DATE", u"TO_DATE('2024-03-01', 'YYYY-MM-DD')"_s);
        row("oracle", stamp, "DATE", u"TO_DATE('2024-01-02 03:04:05', 'YYYY-MM-DD HH24:MI:SS')"_s);
        row("oracle", stamp, "TIMESTAMP(6)",
            u"TO_TIMESTAMP('2024-01-02 03:04:05.1234567', 'YYYY-MM-DD HH24:MI:SS.FF')"_s);
        row("oracle", stamp, "TIMESTAMP(6) WITH TIME ZONE",
            u"TO_TIMESTAMP_TZ('2024-01-02 03:04:05.1234567 +00:00', 'YYYY-MM-DD HH24:MI:SS.FF TZH:TZM')"_s);
        row("oracle", moment("2024-01-02 03:04:05+05:30"), "",
            u"TO_TIMESTAMP_TZ('2024-01-02 03:04:05 +05:30', 'YYYY-MM-DD HH24:MI:SS TZH:TZM')"_s);
        row("oracle", moment("2024-01-02 03:04:05'); DROP TABLE t; --"), "", QString());
        row("oracle", real(-qInf()), "", u"-BINARY_DOUBLE_INFINITY"_s);
        row("oracle", real(1e300), "", u"1e+300d"_s);

        row("postgres", text("a\\b"), "", u"'a\\b'"_s);
        row("postgres", real(2.5), "", u"2.5"_s);
        row("postgres", yes, "", u"TRUE"_s);
        row("mysql", text("\\'"), "", u"'\\\\'''"_s);
        row("mysql", real(qInf()), "", QString());
        row("sqlite", yes, "", u"TRUE"_s);
        row("sqlite", real(qQNaN()), "", u"NULL"_s);
    }

    void writesValues()
    {
        QFETCH(QString, engine);
        QFETCH(SqlValue, value);
        QFETCH(QString, columnType);
        QFETCH(QString, literal);
        QCOMPARE(sqlValueLiteral(dialectFor(engine).value(), value, columnType), literal);
    }

    void zeroBytesInATextAreNeverLost()
    {
        const SqlValue value{.kind = ValueKind::Text, .bytes = QByteArray("a\0b", 3)};
        for (const char16_t *engine : {u"postgres", u"mssql", u"oracle"})
            QCOMPARE(sqlValueLiteral(dialectFor(engine).value(), value), QString());
    }

    void cutsLongOracleTextsBetweenCharacters()
    {
        const Dialect oracle = dialectFor(u"oracle").value();
        const QString text = u'\'' + u"😀"_s.repeated(1001);
        const QString literal
            = sqlValueLiteral(oracle, {.kind = ValueKind::Text, .bytes = text.toUtf8()});
        const QStringList pieces = literal.split(u" || "_s);
        QString joined;
        for (const QString &piece : pieces) {
            QVERIFY(piece.startsWith(u"TO_CLOB('") && piece.endsWith(u"')"));
            const QString content = piece.sliced(9, piece.size() - 11).replace(u"''"_s, u"'"_s);
            QVERIFY(content.toUtf8().size() <= 4000);
            joined += QString::fromUtf8(content.toUtf8());
        }
        QCOMPARE(joined, text);
    }

    void nothingBreaksOut()
    {
        QRandomGenerator random(5);
        for (const char16_t *engine : {u"postgres", u"mysql", u"mssql", u"oracle", u"sqlite"}) {
            const Dialect dialect = dialectFor(engine).value();
            for (int i = 0; i < 3000; ++i) {
                const QString text = randomSql(random);
                const SqlValue value{.kind = ValueKind(random.bounded(4, 10)),
                                     .bytes = text.toUtf8()};
                const QString type = columnTypesForEngine(dialect).at(random.bounded(6));
                const QString sql = u"SELECT "_s + sqlValueLiteral(dialect, value, type) + u" AS "_s
                    + quoteIdentifier(dialect, text) + u"; SELECT 2"_s;
                QVERIFY2(splitScript(dialect, sql).size() == 2, qPrintable(sql));
                QVERIFY2(isCommentOnly(dialect, commentLine(text)), qPrintable(text));
                const QString column = withTypeParameter(text, text);
                QVERIFY(typesEquivalent(column, u' ' + column));
            }
        }
    }

    void writesSqlServerTypes_data()
    {
        QTest::addColumn<SqlServerColumnType>("column");
        QTest::addColumn<QString>("type");
        QTest::newRow("max") << SqlServerColumnType{.dataType = u"VarChar"_s, .maximumLength = -1}
                             << u"varchar(max)"_s;
        QTest::newRow("length") << SqlServerColumnType{.dataType = u"binary"_s, .maximumLength = 9}
                                << u"binary(9)"_s;
        QTest::newRow("scale") << SqlServerColumnType{.dataType = u"decimal"_s,
                                                      .numericPrecision = 10,
                                                      .numericScale = 2}
                               << u"decimal(10, 2)"_s;
        QTest::newRow("datetime2")
            << SqlServerColumnType{.dataType = u"datetime2"_s, .datetimePrecision = 7}
            << u"datetime2"_s;
        QTest::newRow("time") << SqlServerColumnType{.dataType = u"time"_s, .datetimePrecision = 0}
                              << u"time(0)"_s;
        QTest::newRow("float") << SqlServerColumnType{.dataType = u"float"_s,
                                                      .numericPrecision = 24}
                               << u"float(24)"_s;
        QTest::newRow("int") << SqlServerColumnType{.dataType = u"int"_s, .numericPrecision = 10}
                             << u"int"_s;
    }

    void writesSqlServerTypes()
    {
        QFETCH(SqlServerColumnType, column);
        QFETCH(QString, type);
        QCOMPARE(formatSqlServerColumnType(column), type);
    }
};

QTEST_APPLESS_MAIN(TestLiterals)
#include "tst_literals.moc"
