/*
 * These tests check the geometry that erdLaidOut returns, without painting it. Made-up models of
 * many shapes go through the same checks: no two cards overlap, no line runs behind a card it does
 * not belong to, and a second run gives the same result. Two more tests pin exact positions in the
 * grid and the heights at which lines meet their columns. Cards and lines are matched to tables
 * and relations by index.
 */
#include "designer/erd/erd_layout.h"
#include "testing/fixtures/large_schema.h"

#include <QTest>

class TestErdLayout : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void keepsCardsAndLinesApart_data();
    void keepsCardsAndLinesApart();
    void fillsTheGridWithoutRelations();
    void joinsColumnsByTheirRows();
};

// Takes the model by value, so the caller's copy keeps its relations.
static ErdModel withoutRelations(ErdModel model)
{
    model.relations.clear();
    return model;
}

// All refer to the first one, which refers to itself, and each to the next.
static ErdModel star(int tables)
{
    ErdModel model = withoutRelations(largeModel({.tables = tables, .relations = 0}));
    for (int i = 0; i < tables; ++i) {
        model.relations.append({i, 1, 0, 0});
        // The remainder closes the ring: of 50 tables, number 49 leads to 0. With a single table
        // both relations lead back to itself. Columns 0 to 2 are used, so the fixture's tables
        // need at least three.
        model.relations.append({i, 2, (i + 1) % tables, 0});
    }
    return model;
}

void TestErdLayout::keepsCardsAndLinesApart_data()
{
    QTest::addColumn<ErdModel>("model");
    QTest::newRow("nothing") << ErdModel();
    QTest::newRow("1") << star(1);
    QTest::newRow("5") << largeModel({.tables = 5, .relations = 6});
    QTest::newRow("20") << largeModel({.tables = 20, .relations = 25});
    QTest::newRow("50") << largeModel({.tables = 50, .relations = 80});
    QTest::newRow("50, star") << star(50);
    QTest::newRow("50, alone") << withoutRelations(largeModel({.tables = 50}));
    QTest::newRow("300") << largeModel({.tables = 300, .relations = 600});
    ErdModel longOne = largeModel({.tables = 50, .relations = 80});
    // Makes one card 69 + 24 * 1600 = 38,469 units high among ordinary ones.
    while (longOne.tables[3].columns.size() < 1600)
        longOne.tables[3].columns.append({.name = "c"});
    QTest::newRow("one of 1,600 columns") << longOne;
}

// The number of tables that a line runs behind without leading there.
static int strangersBehind(const ErdModel &model, const ErdLayout &layout, qsizetype line)
{
    // A set, because many sample points may fall on the same card and it should count once.
    std::set<int> met;
    const QPainterPath &path = layout.lines[line];
    // Samples lie about 1/400 of the length apart, so on a line of 4,000 units a crossing much
    // shorter than 10 can slip through.
    constexpr int steps = 400;
    for (int step = 0; step <= steps; ++step) {
        const QPointF point = path.pointAtPercent(double(step) / steps);
        for (int table = 0; table < layout.cards.size(); ++table) {
            // Shrunk by one unit on each side, so that a line running right along an edge is not
            // counted.
            if (layout.cards[table].area.adjusted(1, 1, -1, -1).contains(point))
                met.insert(table);
        }
    }
    // The line's own ends do not count. For a table that refers to itself the second erase finds
    // nothing, which does no harm.
    met.erase(model.relations[line].fromTable);
    met.erase(model.relations[line].toTable);
    return int(met.size());
}

void TestErdLayout::keepsCardsAndLinesApart()
{
    QFETCH(ErdModel, model);
    const QList<bool> all(model.tables.size(), true);
    const ErdLayout layout = erdLaidOut(model, all, {});
    QCOMPARE(layout.cards.size(), model.tables.size());
    for (int one = 0; one < layout.cards.size(); ++one) {
        const QRectF &area = layout.cards[one].area;
        QCOMPARE(area.size(), QSizeF(220, 69 + 24 * model.tables[one].columns.size()));
        // Starts after the current card, so each pair is compared once. Cards that only share an
        // edge do not intersect for QRectF.
        for (int other = one + 1; other < layout.cards.size(); ++other)
            QVERIFY(!area.intersects(layout.cards[other].area));
    }
    QCOMPARE(layout.lines.size(), model.relations.size());
    for (qsizetype line = 0; line < layout.lines.size(); ++line) {
        // Also holds for a table that refers to itself: its line has to leave the card and come
        // back, not shrink to a point.
        QVERIFY(layout.lines[line].length() > 0);
        QCOMPARE(strangersBehind(model, layout, line), 0);
    }
    // The same input has to give the same picture, so the layout must not depend on chance or on
    // the order of a hash.
    const ErdLayout again = erdLaidOut(model, all, {});
    QVERIFY(std::equal(layout.cards.begin(), layout.cards.end(), again.cards.begin(),
                       [](const auto &one, const auto &other) { return one.area == other.area; }));
    QCOMPARE(again.lines, layout.lines);
}

void TestErdLayout::fillsTheGridWithoutRelations()
{
    ErdModel model;
    for (const int columns : {2, 10, 1})
        model.tables.append({"public", "t", QList<ColumnSummary>(columns)});
    const ErdLayout layout = erdLaidOut(model, {true, true, true}, {});
    // Cards start at 20. The next column begins at 20 + 220 + 100 = 340. The third card goes below
    // the first, which ends at 137 while the second ends at 329, and 80 units further down gives
    // 217.
    QCOMPARE(layout.cards[0].area, QRectF(20, 20, 220, 117));
    QCOMPARE(layout.cards[1].area, QRectF(340, 20, 220, 309));
    QCOMPARE(layout.cards[2].area, QRectF(20, 217, 220, 93));
    // The expected counts are the square root rounded up: 5 tables give 2.24, so 3 columns, and 21
    // give 4.58, so 5.
    for (const auto &[tables, columns] :
         {std::pair(4, 2), std::pair(5, 3), std::pair(11, 4), std::pair(21, 5)})
        QCOMPARE(erdGridColumns(QList<int>(tables, 1)), columns);
}

void TestErdLayout::joinsColumnsByTheirRows()
{
    const ErdModel model = largeModel({.tables = 50, .relations = 80});
    const ErdLayout layout = erdLaidOut(model, QList<bool>(50, true), {});
    for (qsizetype i = 0; i < model.relations.size(); ++i) {
        const ErdRelation &relation = model.relations[i];
        const auto end = [&](int table, int column) {
            // The height at which a line meets a column: on a card whose top is at 20, column 3 is
            // met at 20 + 69 + 72 = 161.
            return layout.cards[table].area.top() + 69 + 24 * column;
        };
        const QPainterPath &line = layout.lines[i];
        QList<double> heights{line.pointAtPercent(0).y(), line.pointAtPercent(1).y()};
        QList<double> wanted{end(relation.fromTable, relation.fromColumn),
                             end(relation.toTable, relation.toColumn)};
        // Both pairs are sorted because a path may run from either end. Only the heights are
        // compared, not the direction.
        std::sort(heights.begin(), heights.end());
        std::sort(wanted.begin(), wanted.end());
        QCOMPARE(heights, wanted);
    }
}

// Runs without a GUI application, so the layout code has to manage without fonts or a screen.
QTEST_GUILESS_MAIN(TestErdLayout)
#include "tst_erd_layout.moc"
