/*
 * Drives the table and column forms of the real program once per database engine and asks a second
 * client what arrived in the database. All steps of a row share one program and one table, so
 * their order is fixed: customer becomes client and trades city for born, gains grade and
 * name_copy, and in the end born becomes birth. The steps reach the forms through the schema tree,
 * whose nodes are found by typing their names.
 */
#include "database_steps.h"

static const QString editor("SQL EDITOR");
// Also the way into the tree: Down from this field puts the focus there.
static const QString search("Search tables or columns...");

// Tables and columns are made and changed in the forms of the real program; a second client is the
// witness.
class TestDesignerWalk : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase();
    void designsTables_data();
    void designsTables();

private:
    static void createTable(ProgramProcess &program, const Place &place);
    static void changeTable(ProgramProcess &program, const Place &place);
    static void addAndCopyColumns(ProgramProcess &program, const Place &place);
    static void keepInputAfterRefusal(ProgramProcess &program, const Place &place);
    static void giveUpBehindTransaction(ProgramProcess &program, const Place &place);

    QMap<QString, Place> m_places;
};

void TestDesignerWalk::initTestCase()
{
    m_places = placesOnAllEngines();
    for (const Place &place : std::as_const(m_places)) {
        // The two rows are why the counts further on are "2". The column city exists to be
        // removed.
        place.witness("CREATE TABLE customer (id INT PRIMARY KEY, name VARCHAR(20),"
                      "city VARCHAR(20)); INSERT INTO customer VALUES (1, 'Ada', 'Aix'),"
                      "(2, 'Ben', 'Bonn')");
        QVERIFY(saveProfile(place.profile));
    }
}

void TestDesignerWalk::designsTables_data()
{
    addEngineRows();
}

void TestDesignerWalk::designsTables()
{
    QFETCH(QString, engine);
    const Place place = m_places[engine];
    ProgramProcess program(KORVEL_PROGRAM);
    QVERIFY(openWorkspace(program, place));
    STEP(createTable(program, place));
    STEP(changeTable(program, place));
    STEP(addAndCopyColumns(program, place));
    STEP(keepInputAfterRefusal(program, place));
    STEP(giveUpBehindTransaction(program, place));
    QVERIFY2(program.closeWindow(), qPrintable(program.log()));
}

// Looks only within the tree's own area, so the same name in a form or in the editor does not
// count.
static bool isInTree(ProgramProcess &program, const QString &name)
{
    return !program.placeOf(name, program.placeOf("Schema tree")).isNull();
}

// To a node whose name begins so.
static void goTo(ProgramProcess &program, const QString &name)
{
    // Enters the tree from the search field, wherever the focus was, and then finds the node by
    // typing. The letters go to the tree and do not filter it.
    QVERIFY(program.click(search));
    QVERIFY(program.focuses(search));
    program.press({"Down"});
    program.type(name);
    QVERIFY(program.focuses(name));
}

// Acts on the node that has the focus, so goTo() comes before it.
static void choose(ProgramProcess &program, const QString &entry)
{
    program.press({"Menu"});
    QVERIFY(program.click(entry));
}

static void pickInteger(ProgramProcess &program)
{
    QVERIFY(program.tabTo("Type"));
    program.press({"Return"});
    QVERIFY(program.shows("Select Data Type"));
    program.type("integer");
    program.press({"Return"});
    // Until the picker is gone, the next Tab would still move within it.
    QVERIFY(program.hides("Select Data Type"));
}

// Appends a column in an open table form. Callers go on from its type to the PK, FK or CHECK of
// the same column by tabbing forward.
static void addColumn(ProgramProcess &program, const QString &name)
{
    QVERIFY(program.tabTo("Add Column"));
    program.press({"Return"});
    QVERIFY(program.focuses("Name"));
    program.type(name);
    STEP(pickInteger(program));
}

// By keyboard alone: a key over two of three columns, a foreign key and a check.
void TestDesignerWalk::createTable(ProgramProcess &program, const Place &place)
{
    const bool isPostgres = place.profile.engine == EngineType::PostgreSql;
    program.press({"ctrl+Tab"});
    QVERIFY(program.tabTo(search));
    program.press({"Down"});
    // Only PostgreSQL has a schema node to stand on; elsewhere the menu is opened on the node that
    // Down has reached.
    if (isPostgres) {
        program.type("public");
        QVERIFY(program.focuses("public"));
    }
    program.press({"Menu", "Down"});
    // In MariaDB's menu the entry for a new table is one further down.
    if (place.profile.engine == EngineType::MariaDb)
        program.press({"Down"});
    program.press({"Return"});
    QVERIFY(program.shows("Create Table"));
    QVERIFY(program.focuses("Table name"));
    program.type("made");
    STEP(addColumn(program, "customer_id"));
    QVERIFY(program.tabTo("PK"));
    program.press({"space"});
    QVERIFY(program.tabTo("FK"));
    program.press({"space"});
    QVERIFY(program.shows("Configure Foreign Key"));
    // Nothing is chosen in this dialog: that customer_id refers to customer(id) has to be the
    // program's own suggestion.
    QVERIFY(program.tabTo("Apply"));
    program.press({"Return"});
    QVERIFY(program.shows("References: customer(id)*"));
    STEP(addColumn(program, "amount"));
    QVERIFY(program.tabTo("CHECK"));
    program.press({"space"});
    QVERIFY(program.focuses("CHECK expression"));
    program.type("amount > 0");
    program.press({"Return"});
    QVERIFY(program.shows("Table \"made\" created successfully"));

    // Each query gives one letter per constraint in alphabetical order: c for the check, f for the
    // foreign key, p for the primary key. SQLite keeps no list of them, so its letters come from
    // three places; pk = 2 exists only when the key has a second column, and a missing part makes
    // the whole answer NULL. A second foreign key would give "cffp" on the servers.
    const QString keys = isPostgres
        ? "SELECT string_agg(contype::text, '' ORDER BY contype) FROM pg_constraint "
          "WHERE conrelid = 'made'::regclass AND contype IN ('c', 'f', 'p')"
        : place.profile.engine.isFile()
        ? "SELECT CASE WHEN sql LIKE '%CHECK%' THEN 'c' END || (SELECT 'f' FROM "
          "pragma_foreign_key_list('made')) || (SELECT 'p' FROM pragma_table_info('made') "
          "WHERE pk = 2) FROM sqlite_master WHERE name = 'made'"
        : "SELECT GROUP_CONCAT(LOWER(LEFT(CONSTRAINT_TYPE, 1)) ORDER BY CONSTRAINT_TYPE "
          "SEPARATOR '') FROM information_schema.TABLE_CONSTRAINTS "
          "WHERE TABLE_SCHEMA = DATABASE() AND TABLE_NAME = 'made'";
    QCOMPARE(place.witness(keys), "cfp");
    program.type("Tables");
    QVERIFY(program.focuses("Tables"));
    program.press({"Right"});
    QTRY_VERIFY(isInTree(program, "made"));
}

// A longer type, a column less and one more, a new name; the tree keeps the table open.
void TestDesignerWalk::changeTable(ProgramProcess &program, const Place &place)
{
    STEP(goTo(program, "customer"));
    // Unfolds the table. It is not unfolded again after the change, so finding born below shows
    // that the renamed table stayed open.
    program.press({"Right"});
    QTRY_VERIFY(isInTree(program, "city"));
    STEP(choose(program, "Modify Table/Column..."));
    QVERIFY(program.shows("Modify Table"));
    QVERIFY(program.focuses("Table name"));
    program.press({"ctrl+a"});
    program.type("client");
    // The form offers no length for the file engine.
    if (!place.profile.engine.isFile()) {
        QVERIFY(program.tabTo("Length"));
        program.type("40");
    }
    // Every column has such a button; the second name says which one is meant.
    QVERIFY(program.click("Remove column", "city"));
    // Up to Save the column is only marked, and the form offers to keep it.
    QVERIFY(program.shows("Keep Column"));
    STEP(addColumn(program, "born"));
    QVERIFY(program.click("Save"));
    QVERIFY(program.shows("Table modified successfully"));
    QTRY_VERIFY(isInTree(program, "client"));
    QTRY_VERIFY(isInTree(program, "born"));
    QVERIFY(!program.names().contains("city"));
    // Both rows must survive the change with their names, and have NULL in the new column.
    QCOMPARE(place.witness("SELECT count(*) FROM client WHERE born IS NULL AND name <> ''"), "2");
}

void TestDesignerWalk::addAndCopyColumns(ProgramProcess &program, const Place &place)
{
    STEP(goTo(program, "client"));
    STEP(choose(program, "Create Column..."));
    QVERIFY(program.focuses("Column name"));
    program.type("grade");
    QVERIFY(program.tabTo("DEFAULT"));
    program.press({"space"});
    QVERIFY(program.tabTo("Default value"));
    // The quotes are typed too, since the field takes an SQL expression and not a bare text.
    program.type("'new'");
    program.press({"Return"});
    QVERIFY(program.shows("Column \"grade\" added successfully"));

    QTRY_VERIFY(isInTree(program, "grade"));
    STEP(goTo(program, "name"));
    STEP(choose(program, "Duplicate Column..."));
    QVERIFY(program.focuses("New column name"));
    // Takes the name that the dialog proposes, name_copy.
    program.press({"Return"});
    QVERIFY(program.shows("Column \"name_copy\" created successfully"));
    // Counts 2 only if the copy has the values and not just the type, and if the default also
    // reached the rows that were there before.
    QCOMPARE(place.witness("SELECT count(*) FROM client WHERE name = name_copy AND grade = 'new'"),
             "2");
}

// NOT NULL over NULLs: the question with their count, then the server's refusal.
void TestDesignerWalk::keepInputAfterRefusal(ProgramProcess &program, const Place &place)
{
    STEP(goTo(program, "born"));
    STEP(choose(program, "Modify Column..."));
    QVERIFY(program.focuses("Column name"));
    program.press({"ctrl+a"});
    program.type("birth");
    QVERIFY(program.tabTo("NN"));
    program.press({"space"});
    QVERIFY(program.click("Save"));
    // Both rows have NULL in born since changeTable(), hence the 2.
    QVERIFY(program.shows("This column contains 2 NULL value(s)*"));
    QVERIFY(program.click("Proceed Anyway"));
    QVERIFY(program.shows("Execution Failed"));
    QVERIFY(program.click("OK"));
    // After the refusal the form is still open with the new name in it, so the user need not type
    // it again.
    QVERIFY(program.holds("Column name", "birth"));
    program.press({"Escape"});
    QVERIFY(program.click("Discard"));
    QVERIFY(program.hides("Modify Column"));
    // The query names born, so it also shows that the rename was not carried out without the NOT
    // NULL.
    QCOMPARE(place.witness("SELECT count(*) FROM client WHERE born IS NULL"), "2");
}

// The editor itself holds the table.
void TestDesignerWalk::giveUpBehindTransaction(ProgramProcess &program, const Place &place)
{
    const bool isFile = place.profile.engine.isFile();
    // The transaction stays open and holds its lock on client until the rollback below.
    STEP(runInEditor(program, "BEGIN; UPDATE client SET born = 5"));
    QVERIFY(program.shows("Rollback"));
    STEP(goTo(program, "born"));
    STEP(choose(program, "Modify Column..."));
    QVERIFY(program.focuses("Column name"));
    program.press({"ctrl+a"});
    program.type("birth");
    QVERIFY(program.click("Save"));
    // With a file the change is tried and meets the lock. With a server the program asks first,
    // because its own tab has the open changes.
    if (isFile) {
        QVERIFY(program.shows("Execution Failed"));
        QVERIFY(program.sayings().join('\n').contains("database is locked"));
        QVERIFY(program.click("OK"));
    } else {
        QVERIFY(program.shows("This tab has changes that are not committed.*"));
        QVERIFY(program.click("Cancel"));
        QVERIFY(program.hides("This tab has changes that are not committed.*"));
    }
    // Still 2, as the second client does not see the uncommitted 5, and the column still has its
    // old name.
    QCOMPARE(place.witness("SELECT count(*) FROM client WHERE born IS NULL"), "2");
    program.press({"Escape"});
    QVERIFY(program.click("Discard"));
    QVERIFY(program.click("Rollback"));
    QVERIFY(program.click("OK"));

    // The same change once more: with the transaction gone it has to pass. The NULLs are back,
    // since the update was rolled back.
    STEP(goTo(program, "born"));
    STEP(choose(program, "Modify Column..."));
    QVERIFY(program.focuses("Column name"));
    program.press({"ctrl+a"});
    program.type("birth");
    program.press({"Return"});
    QVERIFY(program.shows("Column \"birth\" updated successfully"));
    QCOMPARE(place.witness("SELECT count(*) FROM client WHERE birth IS NULL"), "2");
}

WALK_MAIN(TestDesignerWalk)
#include "tst_designer_walk.moc"
