#include "engines/result_table.h"

#include <QRandomGenerator>
#include <QTest>

class ResultTableTest : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void gives_back_what_was_written();
    void finds_columns_by_name();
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
        builder.addBytes(column, value.kind, {value.bytes.constData(), size_t(value.bytes.size())});
    }
}

void ResultTableTest::gives_back_what_was_written()
{
    // One column of each kind with and without NULLs, one of NULLs alone, one of everything.
    QRandomGenerator random(7);
    const int kinds = int(ValueKind::DateTime) + 1;
    const int columns = 2 * kinds + 1;
    const auto kindOf = [&random](int column) {
        if (column == 2 * kinds)
            return ValueKind(random.bounded(kinds));
        return column < kinds || random.bounded(3) > 0 ? ValueKind(column % kinds)
                                                       : ValueKind::Null;
    };
    ResultTableBuilder builder{QList<ResultColumn>(columns)};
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
        write(builder, 0, {}); // a row that breaks off
        const auto table = builder.take();
        QCOMPARE(table->rowCount(), rowCount);
        for (qint64 i = 0; i < written.size(); ++i)
            QVERIFY(table->cell(i / columns, int(i % columns)).toValue() == written[i]);
    }
}

void ResultTableTest::finds_columns_by_name()
{
    const auto table
        = ResultTableBuilder({{.name = QStringLiteral("ID")}, {.name = QStringLiteral("id")}})
              .take();
    QCOMPARE(table->column(u"id"), 1);
    QCOMPARE(table->column(u"Id"), 0);
    QCOMPARE(table->column(u"i"), -1);
}

QTEST_GUILESS_MAIN(ResultTableTest)
#include "tst_result_table.moc"
