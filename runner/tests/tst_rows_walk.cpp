/*
 * Drives the result grid of the running program through edits, applies, deletes and exports, and
 * compares what it shows with what a separate client reads from the database. Once initTestCase
 * has filled a customer table for each engine, changesRows runs per data row and passes a single
 * program through the steps in a fixed order. The steps share the table and the open window: rows,
 * pending edits and search text left by one step are where the next begins, so a step can't be
 * moved or left out alone.
 */
#include "database_steps.h"

#include <QGuiApplication>

static const QString editor("SQL EDITOR");
static const QString allNames("SELECT name FROM customer ORDER BY id");

// Rows are changed in the grid of the real program; a second client is the witness.
class TestRowsWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    void changesRows_data();
    void changesRows();

private:
    static void editCells(ProgramProcess &program, const Place &place);
    static void keepEdits(ProgramProcess &program);
    static void applyAllOrNothing(ProgramProcess &program, const Place &place);
    static void keepPageAndSearch(ProgramProcess &program, const Place &place);
    static void exportRows(ProgramProcess &program);
    static void keepTransaction(ProgramProcess &program, const Place &place);
    static void deleteWhatIsShown(ProgramProcess &program, const Place &place);
    static void duplicateWholeRows(ProgramProcess &program, const Place &place);
    static void insertFromTree(ProgramProcess &program, const Place &place);

    // Keyed by engine name. The data rows of changesRows must use the same names, since QMap's
    // operator[] answers an unknown key with a default-constructed Place instead of an error.
    QMap<QString, Place> m_places;
};

void TestRowsWalk::initTestCase()
{
    m_places = placesWithSqlServer();
    for (const Place &place : std::as_const(m_places)) {
        // The database has to number the rows, as the INSERT below names no id. SQLite does so for
        // INTEGER PRIMARY KEY but not for INT, SQL Server needs IDENTITY, and both PostgreSQL and
        // MySQL understand SERIAL. Ada thus gets id 1 and Gus id 7, which later steps count on.
        const QString number = place.profile.engine.isFile() ? "INTEGER"
            : place.profile.engine == EngineType::SqlServer  ? "INT IDENTITY(1,1)"
                                                             : "SERIAL";
        place.witness("CREATE TABLE customer (id " + number
                      + " PRIMARY KEY, name VARCHAR(20), city VARCHAR(20));"
                        "INSERT INTO customer (name, city) VALUES ('Ada', 'Aix'), ('Ben', 'Bonn'),"
                        "('Cem', 'Cork'), ('Dora', 'Delft'), ('Emil', 'Essen'), ('Fay', 'Faro'),"
                        "('Gus', 'Genoa')");
        QVERIFY(saveProfile(place.profile));
    }
    QStringList guests;
    for (int id = 1; id <= 600; ++id)
        guests += QString("(%1, 'guest %1')").arg(id);
    m_places["SQLite"].witness("CREATE TABLE guest (id INT PRIMARY KEY, name VARCHAR(20));"
                               "INSERT INTO guest VALUES "
                               + guests.join(','));
}

void TestRowsWalk::changesRows_data()
{
    addRowsWithSqlServer();
}

// The customer rows go from 7 to 6 when the witness deletes Dora, to 5 after deleteWhatIsShown,
// back to 7 through duplicateWholeRows and to 8 with the inserted Zoe. The expected names and
// counts hold only in this order.
void TestRowsWalk::changesRows()
{
    QFETCH(QString, engine);
    const Place place = m_places[engine];
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(openWorkspace(program, place));
    STEP(editCells(program, place));
    STEP(keepEdits(program));
    STEP(applyAllOrNothing(program, place));
    STEP(keepTransaction(program, place));
    STEP(deleteWhatIsShown(program, place));
    STEP(duplicateWholeRows(program, place));
    STEP(insertFromTree(program, place));
    // Both steps need the guest table, which initTestCase makes in the SQLite database. exportRows
    // goes last because it exports under the search that keepPageAndSearch leaves in place.
    if (place.profile.engine.isFile()) { // the same for all
        STEP(keepPageAndSearch(program, place));
        STEP(exportRows(program));
    }
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

static QString namesIn(const Place &place)
{
    return place.witness(allNames).split('\n').join(' ');
}

// Leaves the new value pending in the grid; storing it takes an apply. The wait for the focus
// comes before typing because keys go to whatever has the focus at that moment.
static void changeCell(ProgramProcess &program, const QString &from, const QString &to,
                       const QString &column = "name")
{
    QVERIFY(program.click(from));
    QVERIFY(program.focuses("Edit " + column));
    program.type(to);
    program.press({"ctrl+Return"});
    QVERIFY(program.hides("Edit " + column));
    QVERIFY(program.shows(to));
}

// Returns after the confirming click without waiting for the outcome, which differs: callers wait
// for the edit count to vanish or for the failure text.
static void apply(ProgramProcess &program)
{
    QVERIFY(program.click("Apply Changes"));
    QVERIFY(program.shows("Are you sure you want to apply *"));
    QVERIFY(program.click("Apply"));
}

void TestRowsWalk::editCells(ProgramProcess &program, const Place &place)
{
    STEP(runInEditor(program, "SELECT * FROM customer ORDER BY id"));
    QVERIFY(program.shows("7 rows"));
    // No bar covers a row then.
    const QRect border = program.placeOf("Resize the results");
    QVERIFY(program.drag("Resize the results", editor));
    QVERIFY(program.placeOf("Resize the results").y() < border.y());
    QVERIFY(program.click("Ben"));
    QVERIFY(program.focuses("Edit name"));
    program.type("Bea");
    QVERIFY(program.click("Save"));
    QVERIFY(program.hides("Edit name"));
    QVERIFY(program.shows("1 row edited"));

    // The focus is on the row of Ben, now Bea, so Down leads to Cem and Return opens its editor.
    program.press({"Down", "Return"});
    QVERIFY(program.focuses("Edit name"));
    program.type("Cleo");
    program.press({"ctrl+Return"});
    QVERIFY(program.hides("Edit name"));
    QVERIFY(program.shows("2 rows edited"));

    program.press({"Down", "Return"});
    QVERIFY(program.focuses("Edit name"));
    program.type("Nobody");
    QVERIFY(program.click("Cancel"));
    QVERIFY(program.hides("Edit name"));
    QVERIFY(program.shows("2 rows edited"));
    QVERIFY(program.shows("Dora"));
    QCOMPARE(namesIn(place), "Ada Ben Cem Dora Emil Fay Gus");
}

void TestRowsWalk::keepEdits(ProgramProcess &program)
{
    QVERIFY(program.click("name"));
    QVERIFY(program.click("Search results..."));
    QVERIFY(program.focuses("Search results..."));
    // Cleo is not stored yet, the database still has Cem, so the search has to look at the edited
    // values.
    program.type("Cleo");
    QVERIFY(program.hides("Ada"));
    QVERIFY(program.shows("Cleo"));
    program.press({"ctrl+a", "Delete"});
    QVERIFY(program.shows("Ada"));
    QVERIFY(program.click("Re-execute query"));
    QVERIFY(program.shows("2 rows edited"));
    // This result has no customer rows, so the two edits have nowhere to appear. They must be kept
    // and counted apart until the customer query runs again.
    STEP(runInEditor(program, "SELECT 1 AS one"));
    QVERIFY(program.shows("2 rows edited, 2 not in this result"));
    STEP(runInEditor(program, "SELECT * FROM customer ORDER BY id"));
    QVERIFY(program.shows("2 rows edited"));
    QVERIFY(program.shows("Bea"));
    QVERIFY(program.shows("Cleo"));

    program.press({"ctrl+w"});
    QVERIFY(program.shows("Unapplied Edits"));
    program.press({"Return"}); // "Cancel" has the focus
    QVERIFY(program.hides("Unapplied Edits"));
    QVERIFY(program.shows("2 rows edited"));
}

void TestRowsWalk::applyAllOrNothing(ProgramProcess &program, const Place &place)
{
    STEP(changeCell(program, "Dora", "Dina"));
    STEP(changeCell(program, "Emil", "Elsa"));
    STEP(changeCell(program, "Fay", "Finn"));
    QVERIFY(program.shows("5 rows edited"));
    // Row 4 vanishes behind the program's back while Dina is pending on it. The apply must then
    // write none of the 5 edits: the witness finds the old names without Dora, although rows 2, 3,
    // 5 and 6 could have been updated.
    place.witness("DELETE FROM customer WHERE name = 'Dora'");
    STEP(apply(program));
    QVERIFY(program.shows("Apply changes failed: Row 4 (id = 4) was changed or deleted since it "
                          "was read. Nothing was saved."));
    QCOMPARE(namesIn(place), "Ada Ben Cem Emil Fay Gus");
    QVERIFY(program.click("Cancel"));
    QVERIFY(program.hides("Are you sure you want to apply *"));
    QVERIFY(program.pointAt("Select row 4")); // it is marked, and says why
    QVERIFY(program.shows("Row 4 (id = 4) was changed or deleted since it was read.*"));

    // Dropping the one edit on the lost row leaves 4 that can be applied. The result is then down
    // to 6 rows.
    QVERIFY(program.openMenu("Dina"));
    QVERIFY(program.click("Revert Cell"));
    QVERIFY(program.shows("4 rows edited"));
    STEP(apply(program));
    QVERIFY(program.hides("4 rows edited"));
    QVERIFY(program.shows("6 rows"));
    QCOMPARE(namesIn(place), "Ada Bea Cleo Elsa Finn Gus");
}

// What the user holds open is neither committed by an apply nor lost with a failed one.
void TestRowsWalk::keepTransaction(ProgramProcess &program, const Place &place)
{
    // This switches auto commit off, so the applied Gina stays in an open transaction: the grid
    // has no pending edit left, yet the witness still reads Gus.
    QVERIFY(program.click("Auto Commit"));
    STEP(changeCell(program, "Gus", "Gina"));
    STEP(apply(program));
    QVERIFY(program.hides("1 row edited"));
    QCOMPARE(namesIn(place), "Ada Bea Cleo Elsa Finn Gus");
    QVERIFY(program.click("Rollback"));
    QVERIFY(program.shows("Transaction Rolled Back"));
    program.press({"Return"});
    QVERIFY(program.hides("Transaction Rolled Back"));
    QVERIFY(program.shows("Gus"));

    // The UPDATE puts a change of the user's own into the open transaction. The failing apply
    // below must undo its own writes and nothing more: Rome is still there to be committed, Bob is
    // not.
    STEP(runInEditor(program,
                     "UPDATE customer SET city = 'Rome' WHERE id = 1;"
                     "SELECT * FROM customer ORDER BY id"));
    QVERIFY(program.shows("Rome"));
    STEP(changeCell(program, "Bea", "Bob"));
    // Changing the id of Gus from 7 to 1 can't succeed, as Ada holds that primary key. Bob, valid
    // by itself, has to be given up with it.
    QVERIFY(program.click("7"));
    QVERIFY(program.focuses("Edit id"));
    program.type("1");
    program.press({"ctrl+Return"});
    QVERIFY(program.shows("2 rows edited"));
    STEP(apply(program));
    QVERIFY(program.shows("Apply changes failed: *Nothing was saved."));
    QVERIFY(program.click("Cancel"));
    QVERIFY(program.hides("Are you sure you want to apply *"));
    QVERIFY(program.click("Revert"));
    QVERIFY(program.hides("2 rows edited"));
    QVERIFY(program.click("Commit"));
    QVERIFY(program.shows("Transaction committed successfully"));
    QCOMPARE(namesIn(place), "Ada Bea Cleo Elsa Finn Gus");
    QCOMPARE(place.witness("SELECT city FROM customer WHERE id = 1"), "Rome");
    // Back on, as the next steps expect the witness to see their changes without a commit.
    QVERIFY(program.click("Auto Commit"));
}

void TestRowsWalk::deleteWhatIsShown(ProgramProcess &program, const Place &place)
{
    QVERIFY(program.click("Search results..."));
    QVERIFY(program.focuses("Search results..."));
    // Matches Elsa alone, regardless of case, so Select all followed by Delete must take that row
    // and spare the five hidden ones.
    program.type("el");
    QVERIFY(program.hides("Gus"));
    QVERIFY(program.click("Select all"));
    QVERIFY(program.click("Delete"));
    QVERIFY(program.shows("Delete Rows?"));
    QVERIFY(program.tabTo("Delete"));
    program.press({"Return"});
    QTRY_COMPARE(namesIn(place), "Ada Bea Cleo Finn Gus");
}

void TestRowsWalk::duplicateWholeRows(ProgramProcess &program, const Place &place)
{
    // The result lacks the city, yet the copies must have it: Ada in Rome and Bea in Bonn become 4
    // rows in those cities. The copies get new ids above 7 and so come last in namesIn.
    STEP(runInEditor(program, "SELECT id, name FROM customer WHERE id < 3 ORDER BY id"));
    QVERIFY(program.shows("2 rows"));
    QVERIFY(program.click("Select row 1"));
    QVERIFY(program.click("Select row 2"));
    QVERIFY(program.click("Duplicate"));
    QTRY_COMPARE(namesIn(place), "Ada Bea Cleo Finn Gus Ada Bea");
    QCOMPARE(place.witness("SELECT count(*) FROM customer WHERE city IN ('Rome', 'Bonn')"), "4");
}

void TestRowsWalk::insertFromTree(ProgramProcess &program, const Place &place)
{
    QVERIFY(program.click("Search tables or columns..."));
    QVERIFY(program.focuses("Search tables or columns..."));
    program.press({"Down"});
    const QString schema = place.profile.engine == EngineType::PostgreSql ? "public"
        : place.profile.engine == EngineType::SqlServer                   ? "dbo"
                                                                          : "";
    if (!schema.isEmpty()) {
        program.type(schema);
        QVERIFY(program.focuses(schema));
        program.press({"Right"});
    }
    program.type("tab");
    QVERIFY(program.focuses("Tables"));
    program.press({"Right", "Down"});
    QVERIFY(program.focuses("customer"));
    program.press({"Menu"});
    QVERIFY(program.click("Insert Data..."));
    QVERIFY(program.shows("Insert Row"));
    QVERIFY(program.tabTo("name"));
    program.press({"Tab"}); // from the mark to its field
    program.type("Zoe");
    QVERIFY(program.click("Insert"));
    QVERIFY(program.shows("Row inserted successfully"));
    QVERIFY(program.shows("8 rows"));
    QCOMPARE(place.witness("SELECT count(*) FROM customer WHERE name = 'Zoe'"), "1");
}

void TestRowsWalk::keepPageAndSearch(ProgramProcess &program, const Place &place)
{
    STEP(runInEditor(program, "SELECT * FROM guest ORDER BY id"));
    QVERIFY(program.shows("600 rows"));
    // The second page starts at guest 501, so guest 502 is edited there, and the apply must not
    // jump back to the page with guest 1.
    QVERIFY(program.click("Next Page"));
    QVERIFY(program.shows("guest 501"));
    STEP(changeCell(program, "guest 502", "Hal"));
    STEP(apply(program));
    QVERIFY(program.hides("1 row edited"));
    QVERIFY(program.shows("guest 501"));
    QVERIFY(program.hides("guest 1"));
    QCOMPARE(place.witness("SELECT name FROM guest WHERE id = 502"), "Hal");

    QVERIFY(program.click("Search results..."));
    QVERIFY(program.focuses("Search results..."));
    program.type("guest 7");
    QVERIFY(program.hides("guest 501"));
    // The new name still contains "guest 7", so the row stays visible under the search and can be
    // checked after the apply.
    STEP(changeCell(program, "guest 71", "guest 7x"));
    STEP(apply(program));
    QVERIFY(program.hides("1 row edited"));
    QVERIFY(program.shows("guest 7x"));
    QVERIFY(program.hides("guest 1"));
    QVERIFY(program.holds("Search results...", "guest 7"));
}

// What the search shows, in each form.
void TestRowsWalk::exportRows(ProgramProcess &program)
{
    QVERIFY(program.click("Select all"));
    // The search leaves guest 7 and guests 70 to 79, so the CSV starts with these three rows, the
    // edited 71 among them.
    const std::pair<const char *, const char *> forms[]
        = {{"CSV", "id,name\n7,guest 7\n70,guest 70\n71,guest 7x\n"},
           {"JSON", "\"name\": \"guest 7x\""},
           {"SQL INSERT", "INSERT INTO"}};
    for (const auto &[form, beginning] : forms) {
        QVERIFY(program.click("Export"));
        QVERIFY(program.shows("Export Results"));
        QVERIFY(program.click(form));
        QVERIFY(program.tabTo("Save Path"));
        // The first three letters name the folder, which gives csv/guests, jso/guests and
        // sql/guests under the home folder. The file is opened at exactly this path, so the
        // program may not add an ending to it.
        const QString path = QDir::home().filePath(QString(form).left(3).toLower() + "/guests");
        program.press({"ctrl+a"});
        program.type(path);
        program.press({"Return"});
        QVERIFY(program.hides("Export Results"));
        QFile file(path);
        QVERIFY(file.open(QFile::ReadOnly));
        const QByteArray content = file.readAll();
        QVERIFY2(content.contains(beginning), content.constData());
    }
}

int main(int argc, char *argv[])
{
    QCoreApplication::setApplicationName("korvel"); // the program's own folders
    QGuiApplication application(argc, argv);
    TestRowsWalk test;
    return QTest::qExec(&test, argc, argv);
}
#include "tst_rows_walk.moc"
