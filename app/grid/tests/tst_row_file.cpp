/*
 * Small result tables go through RowFileWriter into a memory buffer, and the bytes are compared
 * with the exact CSV, JSON and SQL expected. Values come from a ResultTableBuilder or from a cell
 * laid over it in ShownCells, and written() turns them into one byte array: the whole file, or the
 * writer's error text if a step fails. One comparison thus covers success and refusal alike. Other
 * tests check how an export path changes its extension and when contentOf() calls a text typable.
 */
#include "grid/cell_content.h"
#include "grid/result_export.h"

#include <QBuffer>
#include <QTest>

#include <cmath>

static QByteArray written(const ShownCells &cells, const RowFileOptions &options)
{
    QBuffer file;
    file.open(QIODevice::WriteOnly);
    RowFileWriter writer(file, options);
    RowOrder rows(size_t(cells.rowCount()));
    // The writer takes its rows as an order of indexes, so the plain order 0, 1, 2 and so on has
    // to be filled in for every row to be written once.
    std::iota(rows.begin(), rows.end(), 0);
    const std::atomic_bool stop = false;
    // The steps depend on each other and stop at the first failure. What was written until then is
    // dropped in favour of the reason, which refusesWhatWasNotRead() compares.
    if (!writer.begin(cells.table()->columns()) || !writer.add(cells, rows, stop)
        || !writer.finish())
        return writer.errorText().toUtf8();
    return file.data();
}

static SqlValue value(ValueKind kind, const QByteArray &bytes)
{
    return {.kind = kind, .bytes = bytes};
}

class TestRowFile : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void writesEachValue_data()
    {
        QTest::addColumn<SqlValue>("value");
        QTest::addColumn<QByteArray>("csv");
        QTest::addColumn<QByteArray>("json");
        QTest::addColumn<QByteArray>("sql");
        const auto add = [](const char *name, const SqlValue &value, const char *csv,
                            const char *json, const char *sql) {
            QTest::newRow(name) << value << QByteArray(csv) << QByteArray(json) << QByteArray(sql);
        };
        add("null", {}, "", "null", "NULL");
        add("empty", value(ValueKind::Text, ""), "\"\"", "\"\"", "''");
        add("blanks", value(ValueKind::Text, " a "), "\" a \"", "\" a \"", "' a '");
        add("comma", value(ValueKind::Text, "a,b;c"), "\"a,b;c\"", "\"a,b;c\"", "'a,b;c'");
        add("quotes", value(ValueKind::Text, "\"it's\"\\"), "\"\"\"it's\"\"\\\"",
            "\"\\\"it's\\\"\\\\\"", "'\"it''s\"\\'");
        add("lines", value(ValueKind::Text, "a\r\nb"), "\"a\r\nb\"", "\"a\\u000d\\nb\"",
            "'a\r\nb'");
        add("lone return", value(ValueKind::Text, "a\rb"), "\"a\rb\"", "\"a\\u000db\"", "'a\rb'");
        // This is 2 to the power of 53 plus 1, the first whole number that a double cannot hold. A
        // detour through floating point would end in 2 instead of 3.
        add("long", {.kind = ValueKind::Int, .integer = 9007199254740993}, "9007199254740993",
            "9007199254740993", "9007199254740993");
        add("decimal", value(ValueKind::Decimal, "0.12345678901234567890"),
            "0.12345678901234567890", "0.12345678901234567890", "0.12345678901234567890");
        // JSON has no literal for NaN, so null stands there, while SQL gets it as a quoted text.
        add("no number", {.kind = ValueKind::Double, .real = std::nan("")}, "NaN", "null", "'NaN'");
        add("true", {.kind = ValueKind::Bool, .integer = 1}, "true", "true", "TRUE");
        // The length is given because the first byte is zero, which would otherwise end the array
        // at once.
        add("bytes", value(ValueKind::Bytes, QByteArray("\0\xff", 2)), "\\x00ff", "\"0x00ff\"",
            "'\\x00ff'::bytea");
        add("umlaut", value(ValueKind::Text, "Zoë"), "Zoë", "\"Zoë\"", "'Zoë'");
    }

    void writesEachValue()
    {
        QFETCH(SqlValue, value);
        QFETCH(QByteArray, csv);
        QFETCH(QByteArray, json);
        QFETCH(QByteArray, sql);
        ResultTableBuilder rows({{.name = "order"}, {.name = "id"}, {.name = "id"}});
        for (int column = 0; column < 3; ++column)
            rows.addInt(column, column);
        rows.endRow();
        // The value is laid over row 0, column 0, where the table itself holds the integer 0. The
        // neighbours 1 and 2 must come out untouched.
        const ShownCells cells(rows.take(), {{{0, 0}, value}});
        QCOMPARE(written(cells, {}), "order,id,id\n" + csv + ",1,2\n");
        QCOMPARE(written(cells, {.format = RowFileFormat::Json}),
                 "[\n  {\n    \"order\": " + json + ",\n    \"id\": 1,\n    \"id_2\": 2\n  }\n]");
        const QByteArray inserts = written(cells, {.format = RowFileFormat::Sql});
        // Whatever the SQL file says ahead of its first INSERT is skipped. The second id column
        // becomes id_2, since neither a JSON object nor an INSERT can use one name twice.
        QCOMPARE(inserts.mid(inserts.indexOf("INSERT INTO")),
                 "INSERT INTO exported_table (\"order\", \"id\", \"id_2\") VALUES (" + sql
                     + ", 1, 2);\n");
    }

    void refusesWhatWasNotRead()
    {
        ResultTableBuilder rows({{.name = "id"}, {.name = "note"}});
        rows.addInt(0, 1);
        rows.addBytes(1, ValueKind::Unread, "CLOB");
        rows.endRow();
        const ShownCells cells(rows.take(), {});
        const QByteArray reason = "row 1, column note: A value of the type CLOB is not read here. "
                                  "Select it as text: DBMS_LOB.SUBSTR(..., 1000)";
        for (const RowFileFormat format :
             {RowFileFormat::Csv, RowFileFormat::Json, RowFileFormat::Sql})
            QCOMPARE(written(cells, {.format = format}), reason);
        const CellContent content = contentOf(cells.cell(0, 1));
        QVERIFY(!content.isTypable && !content.isNull);
        QVERIFY(content.extent.contains("DBMS_LOB.SUBSTR"));
    }
    // No line tells the delimiter then.
    void writesOneColumnForEveryReader()
    {
        ResultTableBuilder rows({{.name = "a"}});
        rows.addNull(0);
        rows.endRow();
        rows.addBytes(0, ValueKind::Text, "x,y");
        rows.endRow();
        // A lone null is written as a quoted empty text, as a blank line could be skipped by a
        // reader. The comma is quoted although the delimiter is a tab.
        QCOMPARE(written(rows.take(), {.delimiter = '\t', .hasHeaders = false}), "\"\"\n\"x,y\"\n");
    }

    // Readers guess the delimiter from the first line.
    void writesNoOtherDelimiterIntoTheFirstLine()
    {
        ResultTableBuilder rows({{.name = "a"}, {.name = "b|c|d"}});
        for (int row = 0; row < 2; ++row) {
            for (int column = 0; column < 2; ++column)
                rows.addBytes(column, ValueKind::Text, "x;y;z");
            rows.endRow();
        }
        const ShownCells cells(rows.take());
        // Only the first line quotes the semicolons; from the second on, x;y;z needs no quotes
        // beside a comma delimiter.
        QCOMPARE(written(cells, {.hasHeaders = false}), "\"x;y;z\",\"x;y;z\"\nx;y;z,x;y;z\n");
        QVERIFY(written(cells, {}).startsWith("a,\"b|c|d\"\n"));
    }

    void changesTheExtensionAlone()
    {
        QCOMPARE(ResultExport::withFormat("/data/out.csv", "json"), "/data/out.json");
        QCOMPARE(ResultExport::withFormat("/data.d/out", "sql"), "/data.d/out.sql");
        QCOMPARE(ResultExport::withFormat("/data/a\\b.c", "sql"), "/data/a\\b.sql");
    }

    void opensOnlyWhatComesBackUnchanged_data()
    {
        QTest::addColumn<QByteArray>("text");
        QTest::addColumn<bool>("isTypable");
        QTest::newRow("lines") << QByteArray("a\nb") << true;
        QTest::newRow("Windows lines") << QByteArray("a\r\nb\r\n") << true;
        QTest::newRow("mixed lines") << QByteArray("a\r\nb\n") << false;
        QTest::newRow("byte-order mark") << QByteArray("\xef\xbb\xbf"
                                                       "a")
                                         << false;
        // 65000 lines of 16 bytes are 1,040,000 bytes, just below 1,048,576; the 600,000 lines of
        // two bytes further down are 1,200,000 and go beyond it.
        QTest::newRow("megabyte of lines")
            << QByteArray("0123456789abcde\n").repeated(65000) << true;
        QTest::newRow("long line") << QByteArray(10001, 'a') << false;
        QTest::newRow("more than a megabyte") << QByteArray("a\n").repeated(600000) << false;
    }

    void opensOnlyWhatComesBackUnchanged()
    {
        QFETCH(QByteArray, text);
        const CellContent content
            = contentOf({.kind = ValueKind::Text, .bytes = {text.data(), size_t(text.size())}});
        QTEST(content.isTypable, "isTypable");
        QVERIFY(!content.text.contains(u'\r') || !content.isTypable);
        QCOMPARE(content.extent.isEmpty(), content.isTypable); // or it says why
    }
};

QTEST_MAIN(TestRowFile)
#include "tst_row_file.moc"
