/*
 * Opens a schema as a diagram in the real program, once per engine, and works on it by keyboard
 * and mouse while a second client adds tables. The steps of a row share one program and build on
 * each other: useKeyboard() hides one table, moveCards() counts on that, loseServer() expects its
 * last count, and goBack() commits what openDiagram() left open in the editor. Servers are reached
 * through a relay, so that a connection can be cut on purpose.
 */
#include "database_steps.h"
#include "testing/servers/relay.h"

#include <QImageReader>

static const QString editor("SQL EDITOR");

// A schema as a picture in the real program, from the tree to the files; a second client changes
// the schema meanwhile.
class TestDiagramWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    void drawsTheSchema_data();
    void drawsTheSchema();

private:
    void openDiagram(ProgramProcess &program, const Place &place);
    static void useKeyboard(ProgramProcess &program);
    static void moveCards(ProgramProcess &program, const Place &place);
    void loseServer(ProgramProcess &program, const Place &place);
    static void exportFiles(ProgramProcess &program);
    static void goBack(ProgramProcess &program, const Place &place);

    QMap<QString, Place> m_places;
    // By the same engine names as m_places. The saved profiles point to these ports, so the relays
    // live as long as the test object. QMap would have to copy its values, which a unique_ptr does
    // not allow.
    std::map<QString, std::unique_ptr<Relay>> m_relays;
};

void TestDiagramWalk::initTestCase()
{
    m_places = placesOnAllEngines();
    for (auto place = m_places.begin(); place != m_places.end(); ++place) {
        place->witness("CREATE TABLE customer (id INT PRIMARY KEY, name VARCHAR(20));"
                       "CREATE TABLE item (id INT PRIMARY KEY, price INT);"
                       "CREATE TABLE sale (id INT PRIMARY KEY, customer INT, item INT,"
                       "FOREIGN KEY (customer) REFERENCES customer (id),"
                       "FOREIGN KEY (item) REFERENCES item (id));");
        // From here on the program talks to the relay and the relay to the server. A file has no
        // connection to cut; loseServer() locks it instead.
        if (!place->profile.engine.isFile()) {
            m_relays[place.key()] = std::make_unique<Relay>(quint16(place->profile.port));
            place->profile.port = m_relays[place.key()]->port();
        }
        QVERIFY(saveProfile(place->profile));
    }
}

void TestDiagramWalk::drawsTheSchema_data()
{
    addEngineRows();
}

void TestDiagramWalk::drawsTheSchema()
{
    QFETCH(QString, engine);
    const Place place = m_places[engine];
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(program.start());
    QVERIFY(program.click(place.profile.name));
    QVERIFY(program.shows("CONNECTED"));
    STEP(openDiagram(program, place));
    STEP(useKeyboard(program));
    STEP(moveCards(program, place));
    STEP(loseServer(program, place));
    STEP(exportFiles(program));
    STEP(goBack(program, place));
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

// With a transaction open in the editor, where that lets others change the schema.
void TestDiagramWalk::openDiagram(ProgramProcess &program, const Place &place)
{
    QVERIFY(program.focuses(editor));
    if (!place.profile.engine.isFile()) {
        QVERIFY(program.click("Auto Commit"));
        QVERIFY(program.click(editor));
        // Not committed before goBack(), so the transaction has to outlast everything done in the
        // diagram.
        program.type("INSERT INTO customer VALUES (1, 'Ann')");
        program.press({"ctrl+Return"});
        QVERIFY(program.shows("Commit"));
    }
    program.press({"ctrl+Tab"});
    QVERIFY(program.tabTo("Search tables or columns..."));
    program.press({"Down", "Menu"});
    QVERIFY(program.click("View Diagram..."));
    QVERIFY(program.shows("Selected: 3/3 tables"));
}

void TestDiagramWalk::useKeyboard(ProgramProcess &program)
{
    program.press({"ctrl+f"});
    QVERIFY(program.focuses("Search tables..."));
    // Capitals and only a part of the name, to show that the search minds neither.
    program.type("SAL");
    program.press({"Return"});
    QVERIFY(program.shows("sale, joined to customer, item"));
    program.press({"Escape"});
    QVERIFY(program.focuses("sale, joined to customer, item"));
    QVERIFY(program.tabTo("Tables"));
    // The tables are listed by name, so the second is item. Hiding it leaves 2 of 3 and takes it
    // out of what sale is joined to.
    program.press({"Down", "space"}); // the second of them
    QVERIFY(program.shows("Selected: 2/3 tables"));
    QVERIFY(program.shows("sale, joined to customer"));
}

// Return goes to the card that was found and Escape closes the search, which leaves the focus on
// the card. The asterisk stands for whatever tables it is joined to.
static void find(ProgramProcess &program, const QString &table)
{
    program.press({"ctrl+f"});
    QVERIFY(program.focuses("Search tables..."));
    program.type(table);
    program.press({"Return", "Escape"});
    QVERIFY(program.focuses(table + ", joined to *"));
}

void TestDiagramWalk::moveCards(ProgramProcess &program, const Place &place)
{
    const QString card("Card of %1");
    // One table stays hidden and each new one is shown: added_3 makes it 3/4, then added_4 makes
    // it 4/5.
    int tables = 3;
    for (const QString &table : {QString("sale"), QString("customer")}) {
        STEP(find(program, table));
        const QRect before = program.placeOf(card.arg(table));
        QVERIFY(program.drag(card.arg(table), "Appearance Settings"));
        const QRect moved = program.placeOf(card.arg(table));
        QVERIFY(moved != before);
        place.witness(QString("CREATE TABLE added_%1 (a INT)").arg(tables));
        program.press({"F5"});
        ++tables;
        QVERIFY(program.shows(QString("Selected: %1/%2 tables").arg(tables - 1).arg(tables)));
        // Reading the schema again must not lay out the cards anew: the one that was dragged stays
        // where it was dropped.
        QCOMPARE(program.placeOf(card.arg(table)), moved);
    }
}

// Only the link that reads the schema: the editor's stands.
void TestDiagramWalk::loseServer(ProgramProcess &program, const Place &place)
{
    QProcess other;
    if (place.profile.engine.isFile()) {
        other.start("sqlite3", {place.profile.database});
        // The answer to the SELECT comes only after the lock was taken, so waiting for output is
        // waiting for the lock.
        other.write("BEGIN EXCLUSIVE;\nSELECT 'held';\n");
        QVERIFY(other.waitForReadyRead());
    } else {
        const bool isPostgres = place.profile.engine == EngineType::PostgreSql;
        // Cuts the connection once a query with this word passes to the server. Reading the schema
        // needs these catalogs, while the editor's statements do not name them.
        m_relays.at(isPostgres ? "PostgreSQL" : "MariaDB")
            ->breakAfter(Relay::ToServer, isPostgres ? "pg_class" : "information_schema",
                         Relay::Cut);
    }
    program.press({"F5"});
    QVERIFY(program.shows("Retry"));
    // The failed reading leaves the picture as moveCards() left it, beside the offer to retry.
    QVERIFY(program.shows("Selected: 4/5 tables"));
    // The end of its input ends sqlite3 and frees the lock. With a server this process was never
    // started, and both calls do nothing.
    other.closeWriteChannel();
    other.waitForFinished();
}

void TestDiagramWalk::exportFiles(ProgramProcess &program)
{
    const QMap<QString, QString> formats{
        {"pdf", "PDF Document (.pdf)"}, {"png", "PNG Image (.png)"}, {"jpg", "JPEG Image (.jpg)"}};
    // The map goes by key: jpg, pdf, png.
    for (auto format = formats.begin(); format != formats.end(); ++format) {
        const QString file = QDir::home().filePath("diagram." + format.key());
        // A file from the engine before would otherwise pass for a new one, or bring up a question
        // about replacing it.
        QFile::remove(file);
        QVERIFY(program.click("Export Diagram"));
        QVERIFY(program.shows("Export ERD Options"));
        // PDF is what the dialog starts with. As it comes after jpg here, this also shows that the
        // last choice is not kept.
        if (format.key() != "pdf") {
            QVERIFY(program.click("Export Format"));
            QVERIFY(program.click(format.value()));
        }
        QVERIFY(program.click("Export..."));
        QVERIFY(program.shows("Save Diagram Export"));
        program.type(file);
        program.press({"Return"});
        QVERIFY(program.shows("ERD exported to diagram." + format.key() + " (*"));
        if (format.key() != "pdf") {
            QVERIFY(!QImageReader(file).read().isNull());
            continue;
        }
        // The dash makes pdftotext write to its output. Finding the names shows that the PDF holds
        // real text and not just a picture.
        QProcess reader;
        reader.start("pdftotext", {file, "-"});
        QVERIFY(reader.waitForFinished());
        const QString text = QString::fromUtf8(reader.readAll());
        for (const char *name : {"customer", "item", "price", "sale", "added_3"})
            QVERIFY2(text.contains(name), name); // hidden ones too
    }
}

void TestDiagramWalk::goBack(ProgramProcess &program, const Place &place)
{
    QVERIFY(program.click("Back"));
    QVERIFY(program.shows(editor));
    if (place.profile.engine.isFile())
        return;
    // The second client sees no row before the commit and one after it, so the editor's
    // transaction has survived the cut of the other connection.
    QCOMPARE(place.witness("SELECT count(*) FROM customer"), "0");
    QVERIFY(program.click("Commit"));
    QVERIFY(program.shows("Transaction committed successfully"));
    QCOMPARE(place.witness("SELECT count(*) FROM customer"), "1");
}

WALK_MAIN(TestDiagramWalk)
#include "tst_diagram_walk.moc"
