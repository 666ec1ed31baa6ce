/*
 * Fills a ResultTableBuilder cell by cell, takes the finished table and checks what it gives back:
 * whole values, column positions by name, and the text a cell shows. Cells go in through write(),
 * which picks the builder call for the value's kind; endRow() closes a row and take() hands over
 * the closed ones. The round trip draws its values from a fixed seed, so a failure repeats on the
 * next run.
 */
#include "engines/cell_text.h"

#include <QRandomGenerator>
#include <QTest>

using namespace Qt::StringLiterals;

class TestResultTable : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void givesBackWhatWasWritten();
    void findsColumnsByName();
    void showsEveryKindOfValue_data();
    void showsEveryKindOfValue();
};

static SqlValue randomValue(QRandomGenerator &random, ValueKind kind)
{
    SqlValue value{.kind = kind};
    switch (kind) {
    case ValueKind::Null:
        break;
    case ValueKind::Bool:
        value.integer = random.bounded(2);
        break;
    case ValueKind::Int:
        value.integer = qint64(random.generate64());
        break;
    case ValueKind::Double:
        value.real = random.generateDouble();
        break;
    default:
        // Zero to nineteen copies of one byte from 0 to 255, so empty values, zero bytes and bytes
        // that are no UTF-8 can turn up, even for kinds that hold text.
        value.bytes = QByteArray(random.bounded(20), char(random.bounded(256)));
    }
    return value;
}

static void write(ResultTableBuilder &builder, int column, const SqlValue &value)
{
    switch (value.kind) {
    case ValueKind::Null:
        return builder.addNull(column);
    case ValueKind::Bool:
        return builder.addBool(column, value.integer != 0);
    case ValueKind::Int:
        return builder.addInt(column, value.integer);
    case ValueKind::Double:
        return builder.addDouble(column, value.real);
    default:
        // The length goes along, as the bytes can hold zeros that would otherwise end the value
        // early.
        builder.addBytes(column, value.kind, {value.bytes.constData(), size_t(value.bytes.size())});
    }
}

void TestResultTable::givesBackWhatWasWritten()
{
    // One column of each kind with and without NULLs, one of NULLs alone, one of everything.
    QRandomGenerator random(7);
    // This counts the kinds only while DateTime is the last of them; one added behind it would go
    // untested.
    const int kinds = int(ValueKind::DateTime) + 1;
    const int columns = 2 * kinds + 1;
    const auto kindOf = [&random](int column) {
        if (column == 2 * kinds)
            return ValueKind(random.bounded(kinds));
        // The first set of columns keeps to one kind each; in the second set about one cell in
        // three is NULL instead.
        return column < kinds || random.bounded(3) > 0 ? ValueKind(column % kinds)
                                                       : ValueKind::Null;
    };
    ResultTableBuilder builder{QList<ResultColumn>(columns)};
    // One builder serves all three passes, so take() has to leave it empty and ready for the next
    // table.
    for (const int rowCount : {0, 1, 10000}) {
        QList<SqlValue> written;
        for (int row = 0; row < rowCount; ++row) {
            for (int column = 0; column < columns; ++column) {
                SqlValue value = randomValue(random, kindOf(column));
                // Cells of this size end a chunk early.
                if (value.kind == ValueKind::Text && row % 3000 == 5)
                    value.bytes = QByteArray(3 << 20, 'x');
                write(builder, column, value);
                written.append(value);
            }
            builder.endRow();
        }
        // Without endRow() this cell must neither count as a row of this table nor turn up in the
        // next one.
        write(builder, 0, {}); // a row that breaks off
        const auto table = builder.take();
        QCOMPARE(table->rowCount(), rowCount);
        // The values lie row by row: with c columns, entry c + 2 is row 1, column 2.
        for (qint64 i = 0; i < written.size(); ++i)
            QVERIFY(table->cell(i / columns, int(i % columns)).toValue() == written[i]);
    }
}

void TestResultTable::findsColumnsByName()
{
    const auto table = ResultTableBuilder({{.name = u"ID"_s}, {.name = u"id"_s}}).take();
    // An exact match wins over an earlier one that differs in case. Failing that, the first match
    // regardless of case counts, and a mere part of a name finds nothing.
    QCOMPARE(table->column(u"id"), 1);
    QCOMPARE(table->column(u"Id"), 0);
    QCOMPARE(table->column(u"i"), -1);
}

void TestResultTable::showsEveryKindOfValue_data()
{
    QTest::addColumn<SqlValue>("value");
    QTest::addColumn<QString>("text");
    QTest::addColumn<QString>("beginning"); // four characters of it

    const auto row = [](const char *name, const SqlValue &value, const char *text,
                        const char *beginning) {
        QTest::newRow(name) << value << QString::fromUtf8(text) << QString::fromUtf8(beginning);
    };
    const auto real = [&row](double number, const char *text, const char *beginning) {
        row(text, {.kind = ValueKind::Double, .real = number}, text, beginning);
    };
    const auto bytes = [&row](const char *name, ValueKind kind, const QByteArray &bytes,
                              const char *text, const char *beginning) {
        row(name, {.kind = kind, .bytes = bytes}, text, beginning);
    };
    row("NULL", {}, "", "");
    row("true", {.kind = ValueKind::Bool, .integer = 1}, "true", "true");
    row("integer", {.kind = ValueKind::Int, .integer = std::numeric_limits<qint64>::min()},
        "-9223372036854775808", "-922…");
    real(100000, "100000", "1000…");
    real(0.1, "0.1", "0.1");
    real(-0.0001, "-0.0001", "-0.0…");
    real(1e15, "1e+15", "1e+1…");
    real(std::numeric_limits<double>::quiet_NaN(), "NaN", "NaN");
    real(-std::numeric_limits<double>::infinity(), "-Infinity", "-Inf…");
    bytes("decimal", ValueKind::Decimal, "9.50", "9.50", "9.50");
    bytes("text", ValueKind::Text, "Zoë's", "Zoë's", "Zoë'…");
    // Four UTF-16 units fit before the ellipsis: a, the two of the emoji, and b.
    bytes("text of pairs", ValueKind::Text, "a😀b😀", "a😀b😀", "a😀b…");
    bytes("picture", ValueKind::Bytes, "\x89PNG", "0x89504e47", "0x89…");
    bytes("no bytes", ValueKind::Bytes, "", "0x", "0x");
    bytes("day", ValueKind::Date, "2026-12-31", "2026-12-31", "2026…");
}

void TestResultTable::showsEveryKindOfValue()
{
    QFETCH(SqlValue, value);
    ResultTableBuilder builder(QList<ResultColumn>(1));
    write(builder, 0, value);
    builder.endRow();
    const auto table = builder.take();
    QTEST(cellText(table->cell(0, 0)), "text");
    QTEST(beginningOfCellText(table->cell(0, 0), 4), "beginning");
}

QTEST_GUILESS_MAIN(TestResultTable)
#include "tst_result_table.moc"
