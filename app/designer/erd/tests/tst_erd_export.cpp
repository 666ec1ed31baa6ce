/*
 * These tests write a diagram to a real file and read it back with other tools: pdftotext and
 * pdfinfo for PDF, Qt's image readers for PNG and JPEG. Models are laid out by erdLaidOut, packed
 * by exportOf and written by writeErdFile, whose empty string means that no error came up. The
 * tests share one temporary folder, so each works under file names of its own. The last test
 * checks names and scales without writing anything.
 */
#include "designer/erd/erd_export.h"
#include "testing/fixtures/full_disk.h"
#include "testing/fixtures/large_schema.h"
#include "ui/fonts.h"

#include <QDir>
#include <QImageReader>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>

class TestErdExport : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { loadFonts(); }

    void writesTextIntoAPdf();
    void writesImages_data();
    void writesImages();
    void drawsLevelLines();
    void leavesTheOldFile();
    void namesFiles();

private:
    QString pathOf(const QString &name) const { return m_folder.filePath(name); }

    QTemporaryDir m_folder;
};

// The model and the layout are copied into shared pointers, so the result outlives its arguments.
// leavesTheOldFile relies on this when it passes a temporary layout.
static ErdExport exportOf(const ErdModel &model, const ErdLayout &layout, const QString &format,
                          const QColor &canvas = QColor(0x0B, 0x0E, 0x14))
{
    const ErdLook look{erdThemes(Qt::green).first(), canvas, {}, true};
    return {std::make_shared<const ErdPainter>(std::make_shared<const ErdModel>(model),
                                               std::make_shared<const ErdLayout>(layout), look),
            "public", format};
}

static QString write(const QString &path, const ErdExport &what)
{
    ErdFileGate gate;
    return writeErdFile(path, what, gate);
}

void TestErdExport::writesTextIntoAPdf()
{
    ErdModel model = largeModel({.tables = 300, .relations = 600});
    // The check below wants every name whole in the extracted text, so a PDF that holds only a
    // shortened form of this one fails.
    model.tables[7].name = "a_table_with_a_name_that_no_card_has_room_for";
    const ErdLayout layout = erdLaidOut(model, QList<bool>(300, true), {});
    QCOMPARE(write(pathOf("all.pdf"), exportOf(model, layout, "pdf")), QString());
    QProcess reader;
    // The last "-" sends the text to standard output, where readAll() picks it up. If the tool is
    // not installed, waitForFinished() returns false and the test fails.
    reader.start("pdftotext", {"-layout", pathOf("all.pdf"), "-"});
    QVERIFY(reader.waitForFinished());
    const QString text = QString::fromUtf8(reader.readAll());
    for (const ErdTable &table : std::as_const(model.tables)) {
        QVERIFY2(text.contains(table.name), qPrintable(table.name));
        for (const ColumnSummary &column : table.columns)
            QVERIFY2(text.contains(column.name), qPrintable(column.name));
    }
    reader.start("pdfinfo", {pathOf("all.pdf")});
    QVERIFY(reader.waitForFinished());
    // The line break belongs to the match: without it, a count of 10 pages would pass as well.
    QVERIFY(reader.readAll().contains("Pages:           1\n"));
}

void TestErdExport::writesImages_data()
{
    QTest::addColumn<QString>("format");
    QTest::addColumn<int>("tables");
    QTest::newRow("png") << "png" << 20;
    QTest::newRow("jpg") << "jpg" << 20;
    QTest::newRow("jpg, 1,000 tables") << "jpg" << 1000;
}

void TestErdExport::writesImages()
{
    QFETCH(QString, format);
    QFETCH(int, tables);
    const ErdModel model = largeModel({.tables = tables, .relations = 2 * tables});
    const ErdLayout layout = erdLaidOut(model, QList<bool>(tables, true), {});
    // JPEG has no alpha channel, so only the PNG row can ask for a transparent canvas.
    const QColor canvas = format == "png" ? QColor(Qt::transparent) : QColor(Qt::white);
    const QString path = pathOf("image." + format);
    QCOMPARE(write(path, exportOf(model, layout, format, canvas)), QString());

    QImageReader reader(path);
    // Has to come before read(), or Qt may refuse to decode a large image. The limit is static, so
    // it stays off for the tests that follow.
    QImageReader::setAllocationLimit(0);
    QCOMPARE(reader.format(), format == "png" ? QByteArray("png") : QByteArray("jpeg"));
    const QImage image = reader.read();
    QVERIFY(!image.isNull());
    QCOMPARE(image.pixelColor(image.width() - 1, 0).alpha(), format == "png" ? 0 : 255);
    const QRectF area = erdExportArea(layout);
    // Pixels per layout unit, taken from the written file itself, so the check below holds at
    // whatever scale the export chose.
    const double scale = image.width() / area.width();
    // Widened before multiplying, since 50,000 by 50,000 would already overflow an int.
    QVERIFY(qint64(image.width()) * image.height() <= 64'000'000);
    // The card that lies farthest from the first corner.
    const auto last = std::max_element(
        layout.cards.begin(), layout.cards.end(), [](const ErdCard &one, const ErdCard &other) {
            // A card ending at (560, 329) counts 889 and beats one ending at (240, 310) with 550.
            return one.area.right() + one.area.bottom() < other.area.right() + other.area.bottom();
        });
    // Cards are 220 wide, so this is the middle of the card, 4 units above its bottom edge. The
    // image begins at the corner of the export area, hence the subtraction.
    const QPointF inside = last->area.bottomRight() - QPointF(110, 4) - area.topLeft();
    const QColor color = image.pixelColor((inside * scale).toPoint());
    const QColor card = erdThemes({}).first().cardColor;
    // JPEG is lossy, so the colour may be slightly off: differences of 9 and 10 pass, 10 and 10 do
    // not.
    QVERIFY(std::abs(color.red() - card.red()) + std::abs(color.blue() - card.blue()) < 20);
}

void TestErdExport::drawsLevelLines()
{
    ErdModel model;
    // One column each gives both cards the same height. A level line has a bounding box without
    // height, which QRectF::intersects() never reports as a hit, so painting that skips lines by
    // such a test would lose it.
    model.tables = {{"s", "from", QList<ColumnSummary>(1)}, {"s", "to", QList<ColumnSummary>(1)}};
    model.relations = {{0, 0, 1, 0}};
    const ErdLayout layout = erdLaidOut(model, {true, true}, {});
    QCOMPARE(write(pathOf("level.png"), exportOf(model, layout, "png", Qt::transparent)),
             QString());
    const QPointF middle = layout.lines[0].pointAtPercent(0.5) - erdExportArea(layout).topLeft();
    // Expects two pixels per layout unit. The canvas is transparent, so the alpha here can only
    // come from the line.
    QVERIFY(QImage(pathOf("level.png")).pixelColor((middle * 2).toPoint()).alpha() > 100);
}

void TestErdExport::leavesTheOldFile()
{
    const ErdModel model = largeModel({.tables = 5, .relations = 5});
    const ErdExport what = exportOf(model, erdLaidOut(model, QList<bool>(5, true), {}), "pdf");
    QFile old(pathOf("old.pdf"));
    QVERIFY(old.open(QFile::WriteOnly) && old.write("before") == 6);
    old.close();
    ErdFileGate gate;
    // With the gate given up beforehand, the call below has to return no error and still leave the
    // file as it was.
    QVERIFY(gate.giveUp());
    QCOMPARE(writeErdFile(old.fileName(), what, gate), QString());
    QVERIFY(old.open(QFile::ReadOnly));
    QCOMPARE(old.readAll(), "before");
    // The pattern would also find a partial file left beside the old one under a name that starts
    // the same.
    QCOMPARE(QDir(m_folder.path()).entryList({"old*"}, QDir::Files), QStringList("old.pdf"));
    // /dev/null is not a folder, so no file can be created below it, whoever runs the test.
    QVERIFY(!write("/dev/null/diagram.pdf", what).isEmpty());

    {
        const FullDisk disk(512);
        QVERIFY(!write(old.fileName(), what).isEmpty());
    }
    QVERIFY(old.seek(0));
    QCOMPARE(old.readAll(), "before");
}

void TestErdExport::namesFiles()
{
    // A run of white space becomes one underscore, while each slash or backslash below becomes its
    // own.
    QCOMPARE(erdFileName("sales\t  data", "png"), "sales_data_ERD.png");
    QCOMPARE(erdFileName("a/b\\c", "pdf"), "a_b_c_ERD.pdf");
    // One card at the corner of the canvas, as it has always been framed.
    ErdModel model;
    model.tables.append({"public", "t", QList<ColumnSummary>(2)});
    const QRectF area = erdExportArea(erdLaidOut(model, {true}, {}));
    // A card of two columns is 220 by 117. The frame adds 80 each way, which makes 300 by 197, and
    // the scale of 2 gives 600 by 394.
    QCOMPARE(area.size() * erdImageScale(area.size()), QSizeF(600, 394));
    // At 0.5 this area would take 100 million pixels, more than the 64 million writesImages
    // allows; 0.4 gives 8,000 by 8,000.
    QVERIFY(erdImageScale({20'000, 20'000}) < 0.5);
}

QTEST_MAIN(TestErdExport)
#include "tst_erd_export.moc"
