/*
 * Checks the model of a result without a window: the order and search of rows, the beginnings of
 * long values, the text for the clipboard, and pages with their selection. Tables are built by
 * hand with ResultTableBuilder, so no database takes part. Sorting and searching in the model end
 * later than the call, so the tests wait for isBusy() to become false before they look at the new
 * order.
 */
#include "grid/result_model.h"
#include "grid/row_text.h"
#include "grid/text_beginning.h"

#include <QTest>

#include <cmath>

using namespace Qt::StringLiterals;

static std::shared_ptr<const ResultTable> mixedTable()
{
    ResultTableBuilder rows({{.name = u"mixed"_s}, {.name = u"n"_s}});
    int n = 0;
    // The second column counts the rows from 0, so it holds the same numbers that the expected
    // orders name.
    const auto end = [&] {
        rows.addInt(1, n++);
        rows.endRow();
    };
    const auto addText = [&](ValueKind kind, std::string_view text) {
        rows.addBytes(0, kind, text);
        end();
    };
    addText(ValueKind::Text, "Zeta");
    addText(ValueKind::Text, "10");
    rows.addInt(0, 10);
    end();
    rows.addNull(0);
    end();
    rows.addDouble(0, std::nan(""));
    end();
    addText(ValueKind::Decimal, "9.50");
    rows.addDouble(0, 9.5);
    end();
    addText(ValueKind::Decimal, "-12345678901234567890.1");
    rows.addInt(0, 9);
    end();
    addText(ValueKind::Text, "alpha");
    addText(ValueKind::Decimal, "NaN");
    return rows.take();
}

class TestResultModel : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void ordersMixedColumns()
    {
        const auto table = mixedTable();
        const std::atomic_bool stop = false;
        // NULL comes first, then the numbers by value, NaN behind them, and texts last by their
        // bytes: "10", "Zeta", "alpha". Rows 5 and 6 are both 9.5 and stay in the order of the
        // table.
        QCOMPARE(orderRows(table, {.sortColumn = 0}, stop),
                 (RowOrder{3, 7, 8, 5, 6, 2, 4, 10, 1, 0, 9}));
        // Equal rows are not turned around: 5 stands before 6 here too, and 4 before 10.
        QCOMPARE(orderRows(table, {.sortColumn = 0, .ascending = false}, stop),
                 (RowOrder{9, 0, 1, 4, 10, 2, 5, 6, 8, 7, 3}));
        QCOMPARE(orderRows(table, {.search = u"ALPH"_s}, stop), RowOrder{9});
        // Bytes are found as they are shown.
        ResultTableBuilder pictures({{.name = u"picture"_s}});
        pictures.addBytes(0, ValueKind::Bytes, "\x89PNG");
        pictures.endRow();
        const auto files = pictures.take();
        // The search ignores case, and the value is shown as hex digits, so its letters PNG are
        // not found below.
        QCOMPARE(orderRows(files, {.search = u"0X8950"_s}, stop), RowOrder{0});
        QCOMPARE(orderRows(files, {.search = u"PNG"_s}, stop), RowOrder());
    }

    void beginsLongValues_data()
    {
        QTest::addColumn<int>("kind");
        QTest::addColumn<QByteArray>("bytes");
        QTest::addColumn<int>("length");
        QTest::addColumn<QString>("extent");

        // One such character takes four bytes in UTF-8 and two units in a QString.
        const QByteArray emoji = QByteArray("\xf0\x9f\x98\x80");
        QTest::newRow("short") << int(ValueKind::Text) << QByteArray("a b") << 3 << "";
        QTest::newRow("long") << int(ValueKind::Text) << QByteArray(1 << 20, 'x') << 10000
                              << "The first 10,000 of 1,048,576 characters";
        // One x and 4,999 pairs make 9,999 units. One more pair would make 10,001, past the limit
        // of 10,000.
        QTest::newRow("never half a character")
            << int(ValueKind::Text) << 'x' + emoji.repeated(9000) << 9999
            << "The first 9,999 of 18,001 characters";
        // Two digits for each byte and the 0x in front: 2 * 1200 + 2 = 2402.
        QTest::newRow("bytes") << int(ValueKind::Bytes) << QByteArray(1200, 'x') << 2402
                               << "1,200 bytes";
        QTest::newRow("many bytes") << int(ValueKind::Bytes) << QByteArray(1 << 20, 'x') << 10002
                                    << "The first 5,000 of 1,048,576 bytes";
    }
    void beginsLongValues()
    {
        QFETCH(int, kind);
        QFETCH(QByteArray, bytes);
        const TextBeginning beginning = TextBeginnings::of(
            {.kind = ValueKind(kind), .bytes = {bytes.constData(), size_t(bytes.size())}});
        QTEST(int(beginning.text.size()), "length");
        QTEST(beginning.extent, "extent");
    }

    void writesRowsForSpreadsheets()
    {
        ResultTableBuilder rows({{}, {}, {}});
        for (const char *name : {"Ada", "\"Ada\"", "a\tb\n"}) {
            rows.addInt(0, 7);
            rows.addBytes(1, ValueKind::Text, name);
            rows.addNull(2);
            rows.endRow();
        }
        // The rows come in the order asked for, not that of the table. NULL leaves nothing behind
        // the last tab.
        QCOMPARE(rowsAsText(rows.take(), {2, 0, 1}),
                 u"7\t\"a\tb\n\"\t\n7\tAda\t\n7\t\"\"\"Ada\"\"\"\t\n"_s);
    }

    void pagesSearchesAndSelects()
    {
        ResultTableBuilder rows({{.name = u"id"_s, .kind = ValueKind::Int}});
        // With 500 rows to a page, the 1001st stands alone on the third.
        for (int i = 1; i <= 1001; ++i) {
            rows.addInt(0, i);
            rows.endRow();
        }
        ResultModel model;
        model.setTable(rows.take(), QString());
        QCOMPARE(model.pageCount(), 3);
        QCOMPARE(model.pageText(1), u"501-1000"_s);
        model.setPage(2);
        QCOMPARE(model.rowCount(), 1);
        QCOMPARE(model.value(0, 0).text, u"1001"_s);
        model.setRowSelected(0, true);
        // The page stays as it is until the order is there.
        model.sortByColumn(0);
        QCOMPARE(model.rowCount(), 1);
        QCOMPARE(model.tableRow(0), 1000);
        QTRY_VERIFY(!model.isBusy());
        QCOMPARE(model.page(), 0);

        model.setSearch(u" 99 "_s);
        QTRY_VERIFY(!model.isBusy());
        QCOMPARE(model.search(), u" 99 "_s); // the field goes on with what was typed
        // Ten numbers end in 99, from 99 to 999, and ten lie from 990 to 999. 999 is in both,
        // which leaves 19. The spaces around the search do not count.
        QCOMPARE(model.shownCount(), 19);
        QCOMPARE(model.page(), 0);
        // Hidden rows keep their mark, whatever happens to the shown ones.
        model.setAllSelected(true);
        // The 19 that are shown, and row 1000, which the search hides.
        QCOMPARE(model.selectedCount(), 20);
        QVERIFY(model.areAllSelected());
        model.setAllSelected(false);
        QCOMPARE(model.selectedRows(), QList<quint32>{1000});

        model.setSearch(u"nothing"_s);
        QTRY_VERIFY(!model.isBusy());
        // Without rows there is no first one to count from, and not all of them are selected
        // either.
        QCOMPARE(model.pageText(0), u"0-0"_s);
        QVERIFY(!model.areAllSelected());
        model.setSearch({});
        // The second sort by the same column turns it around, so 1001 comes to the top, still with
        // its mark.
        model.sortByColumn(0);
        QTRY_VERIFY(!model.isBusy());
        QCOMPARE(model.tableRow(0), 1000);
        QCOMPARE(model.data(model.index(0), ResultModel::Selected).toBool(), true);
    }
};

QTEST_GUILESS_MAIN(TestResultModel)
#include "tst_result_model.moc"
