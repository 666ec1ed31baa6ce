/*
 * Runs the designer against databases and compares what is in them before and after. A test opens
 * a database with m_tree, makes its tables with stored(), reads one into a DesignedTable, edits
 * the form's state and saves. dumpOf() and difference() then show changes in structure, and rows()
 * shows changes in values. Several tests open a second DesignedTable to see whether the saved
 * state reads back as it was meant. Tests with a _data() function run once for each of its rows;
 * the last test works the page itself by mouse and keys.
 */
#include "designer/foreign_key_choices.h"
#include "designer/tests/designed_table.h"
#include "designer/tests/everything.inc"
#include "designer/tests/expected_changes.inc"

#include "sql/names.h"
#include "sql/script.h"
#include "testing/oracle/oracle_server.h"
#include "testing/servers/new_database.h"
#include "testing/sqlserver/tds_server.h"

#include <QSignalSpy>

// Unquoted, or split at its dot, this name would break a statement.
static const QString tableName = "or.d \"ers";

// Edits tables through the form's state and runs its script; the engines' own tools tell what has
// become of the database.
class TestTableDesigner : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // QtTest calls this after each row of data, so no session stays open into the next.
    void cleanup() { m_tree.workspace.sessions.sessions.closeAll(); }

    void changesOnlyWhatWasAsked_data();
    void changesOnlyWhatWasAsked();
    void leavesNamesAlone_data() { addEngines(); }
    void leavesNamesAlone();
    void givesNamesThatOthersHad_data() { addEngines(); }
    void givesNamesThatOthersHad();
    void takesEveryTypeOfItsOwnBack_data() { addEngines(); }
    void takesEveryTypeOfItsOwnBack();
    void makesAndDropsKeys_data() { addEngines(); }
    void makesAndDropsKeys();
    void keepsTheKeysAroundUnderNewNames();
    void givesAUuidToEachRowThatIsThere();
    void countsByAKeyWhereverItStands();
    void keepsTheRulesBetweenFields();
    void changesWholeOrNotAtAll();
    void survivesTheEndOfTheProcess();
    void saysWhatIsDoneAndFinishesTheRest();
    void writesNothingThatIsOutOfDate_data() { addEngines(); }
    void writesNothingThatIsOutOfDate();
    void keepsItsEditsWhileTheServerIsAway();
    void keepsItsEditsWhenARoleMayNotAlter_data() { addEngines(); }
    void keepsItsEditsWhenARoleMayNotAlter();
    void copiesValuesAndNothingElse_data() { addEngines(); }
    void copiesValuesAndNothingElse();
    void removesAColumnWithItsKeys_data() { addEngines(); }
    void removesAColumnWithItsKeys();
    void changesOneOfTwoForeignKeys_data() { addEngines(); }
    void changesOneOfTwoForeignKeys();
    void beginsToCountBehindTheLargestNumber_data() { addEngines(); }
    void beginsToCountBehindTheLargestNumber();
    void cutsNoValueShort_data() { addEngines(); }
    void cutsNoValueShort();
    void takesNoKeyOverRowsThatReferToNothing();
    void keepsWhereAKeyLeads_data();
    void keepsWhereAKeyLeads();
    void leavesAnOpenTransactionInMemoryAlone();
    void changesTablesOfStandIns();
    void opensAThousandColumns();
    void changesColumnsByMouseAndByKeys();

private:
    static void addEngines()
    {
        QTest::addColumn<QString>("engine");
        for (const char *engine : {"PostgreSQL", "MariaDB", "SQLite"})
            QTest::newRow(engine) << QString(engine);
    }
    DatabaseSession *openEverything(const QString &engine);
    QString rows(const QString &columns);

    // It is shared by the tests, and some of them put other values into its profile before they
    // open a session.
    TreeWindow m_tree;
};

// Runs the script of the engine, which makes the table tableName and those around it. An engine
// that is neither PostgreSQL nor MariaDB gets that of SQLite.
DatabaseSession *TestTableDesigner::openEverything(const QString &engine)
{
    DatabaseSession *session = m_tree.open(engine);
    const char *script = engine == "PostgreSQL" ? postgresEverything
        : engine == "MariaDB"                   ? mariaDbEverything
                                                : sqliteEverything;
    m_tree.stored(QString::fromUtf8(script));
    return session;
}

// Of the table, and of the one whose rows would go with its own.
QString TestTableDesigner::rows(const QString &columns)
{
    const QString table = quoteIdentifier(m_tree.profile.engine.row().dialect(), tableName);
    return m_tree.stored("SELECT " + columns + " FROM " + table + " ORDER BY id") + "\n"
        + m_tree.stored("SELECT * FROM child ORDER BY 1");
}

void TestTableDesigner::changesOnlyWhatWasAsked_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QString>("edit");
    QTest::addColumn<QString>("lines");
    // The edit's name is what make() goes by, so it has to be one that make() knows: an unknown
    // one gets the edits of the last branch.
    for (const ExpectedChange &change : expectedChanges) {
        QTest::addRow("%s: %s", change.engine, change.edit)
            << QString(change.engine) << QString(change.edit)
            << QString::fromUtf8(change.lines).trimmed();
    }
}

static void make(const QString &edit, DesignedTable &table)
{
    TableDesignerState &state = table.state;
    if (edit == "new name") {
        state.setName(table.row("t"), "T 2");
    } else if (edit == "swapped names") {
        // Both rows are looked up first: after the first setName() two columns are called b.
        const int a = table.row("a");
        const int b = table.row("b");
        state.setName(a, "b");
        state.setName(b, "a");
    } else if (edit == "name of a column that goes") {
        // The new column takes the name of one that is still in the database until the script
        // drops it.
        state.removeColumn(table.row("at"));
        const int added = state.addColumn();
        state.setName(added, "at");
        state.setFlag(added, int(ColumnFlag::Unique), true);
    } else if (edit == "longer key") {
        table.set("select", ColumnFlag::PrimaryKey);
    } else {
        // These edits touch defaults, keys, NOT NULL, a reference, a column and the comment in a
        // single script. The new name and the comment hold quotes and a backslash, and the name a
        // semicolon too, so a text that is not quoted as it must be breaks the script or changes
        // child.
        table.set("t", ColumnFlag::Default, false);
        table.set("t", ColumnFlag::Unique);
        table.set("note", ColumnFlag::Default);
        state.setDefault(table.row("note"), "'it''s'");
        table.set("b", ColumnFlag::NotNull);
        table.set("b", ColumnFlag::Unique, false);
        state.setReference(table.row("parent_id"),
                           {{"table", "parent"}, {"column", "id"}, {"action", "CASCADE"}});
        state.removeColumn(table.row("at"));
        const int added = state.addColumn();
        state.setName(added, "x'); DROP TABLE child; --\\");
        state.setFlag(added, int(ColumnFlag::Default), true);
        state.setDefault(added, "'new'");
        state.setComment("a \\ 'b'");
    }
}

// The expected lines are in the words of MariaDB, and MySQL dumps the same structure in others.
// The last replacement captures the rest of the line behind CHECK and puts it back behind the name
// that MySQL makes from the table and a number.
static QString inWordsOfMySql(const QString &lines)
{
    return MariaDbServer::adapted(lines)
        .replace("current_timestamp()", "CURRENT_TIMESTAMP")
        .replace("text DEFAULT NULL", "text")
        .replace("text DEFAULT 'it\\'s'", "text DEFAULT (_utf8mb4'it\\'s')")
        .replace(QRegularExpression("CONSTRAINT_1` CHECK (.*)"), "or.d \"ers_chk_2` CHECK (\\1)");
}

void TestTableDesigner::changesOnlyWhatWasAsked()
{
    QFETCH(QString, engine);
    QFETCH(QString, edit);
    if (engine == "MariaDB" && edit == "longer key" && MariaDbServer::isMySql())
        QSKIP("MySQL keeps a key to which others refer");
    QFETCH(QString, lines);
    DatabaseSession *session = openEverything(engine);
    DesignedTable table(m_tree, session, tableName);
    QCOMPARE(table.state.errorText(), QString());
    // An untouched form has nothing to write. Otherwise the lines compared below would hold
    // changes that nobody asked for.
    QCOMPARE(table.state.script(), "-- No changes");
    const QStringList before = dumpOf(m_tree.profile);
    const QString rowsBefore = rows("id, note, a, b, parent_id, self");
    make(edit, table);
    QCOMPARE(table.save(), "done");
    QString changed = difference(before, dumpOf(m_tree.profile));
    changed.remove("\"or.d \"\"ers\"."); // which older servers put before each column of a view
    if (engine == "MariaDB" && MariaDbServer::isMySql())
        lines = inWordsOfMySql(lines);
    if (engine == "MariaDB")
        lines.replace("utf8mb4_general_ci", m_tree.stored("SELECT @@collation_database"));
    if (changed != lines)
        fprintf(stderr, "%s\n%s\n", qPrintable(table.state.script()), qPrintable(changed));
    QCOMPARE(changed, lines);
    // After a swap the column b holds the values that a had, so the names are swapped in the query
    // too and the result has to be the same text.
    QCOMPARE(rows(edit == "swapped names" ? "id, note, b, a, parent_id, self"
                                          : "id, note, a, b, parent_id, self"),
             rowsBefore);
    // The form knows the new state, and has nothing left to do.
    DesignedTable again(m_tree, session, tableName);
    QCOMPARE(again.state.script(), "-- No changes");
}

// Blanks belong to a name.
void TestTableDesigner::leavesNamesAlone()
{
    QFETCH(QString, engine);
    DatabaseSession *session = m_tree.open(engine);
    const QChar quote = engine == "MariaDB" ? '`' : '"';
    // % is replaced by the engine's quote: the table is called a and its key id, each with a blank
    // in front.
    m_tree.stored(
        QString("CREATE TABLE % a% (% id% int PRIMARY KEY, note int)").replace('%', quote));
    DesignedTable table(m_tree, session, " a");
    table.set("note", ColumnFlag::NotNull);
    QVERIFY(!table.state.script().contains("RENAME COLUMN"));
    QVERIFY(!table.state.script().contains(QString("%id%").replace('%', quote)));
    QCOMPARE(table.state.writtenTableName(), " a");
    QCOMPARE(table.save(), "done");
    QCOMPARE(DesignedTable(m_tree, session, " a").row(" id"), 0);
}

void TestTableDesigner::givesNamesThatOthersHad()
{
    QFETCH(QString, engine);
    if (engine == "MariaDB" && MariaDbServer::isMySql())
        QSKIP("MySQL renames no column from which another is worked out");
    DatabaseSession *session = m_tree.open(engine);
    const auto rename = [&](const QStringList &names) {
        DesignedTable table(m_tree, session, "t");
        for (int i = 0; i < names.size(); ++i)
            table.state.setName(i + 1, names[i]);
        return table.save();
    };
    // In a circle no column can take its new name first, as each is still in use; in a chain the
    // last one has to begin. The check and the computed column have to follow their columns.
    for (const QStringList &names : {QStringList{"b", "a", "c", "total"}, // a circle
                                     QStringList{"b", "c", "a", "total"},
                                     QStringList{"b", "c", "total", "total_2"}}) { // a chain
        m_tree.stored("DROP TABLE IF EXISTS t");
        m_tree.stored("CREATE TABLE t (id int PRIMARY KEY, a int CHECK (a < b), b int, c int, "
                      "total int GENERATED ALWAYS AS (a + 10 * b) STORED);"
                      "INSERT INTO t (id, a, b, c) VALUES (1, 1, 2, 0)");
        QCOMPARE(rename(names), "done");
        // The first column still counts once and the second ten times, whatever they are called: 1
        // + 10 * 2 = 21 for the old row and 3 + 10 * 4 = 43 for the new one.
        m_tree.stored("INSERT INTO t (id, " + names.first(3).join(", ") + ") VALUES (2, 3, 4, 0)");
        QCOMPARE(m_tree.stored("SELECT " + names.last() + " FROM t ORDER BY id"), "21\n43");
    }
    // A check of a new column names all as the form does.
    m_tree.stored("CREATE TABLE u (id int PRIMARY KEY, a int, b int)");
    DesignedTable table(m_tree, session, "u");
    table.state.removeColumn(table.row("a"));
    table.state.setName(table.row("b"), "a");
    const int added = table.state.addColumn();
    table.state.setName(added, "b");
    table.state.pickType(added, table.state.markedType(1));
    table.state.setFlag(added, int(ColumnFlag::Unique), true);
    table.state.setFlag(added, int(ColumnFlag::Check), true);
    // Both names are those of the form: a is the former b, and b is the new column. The row (1, 1,
    // 2) below passes the check as 2 > 1.
    table.state.setCheck(added, "b > a");
    QCOMPARE(table.save(), "done");
    m_tree.stored("INSERT INTO u (id, a, b) VALUES (1, 1, 2)");
    // While a name is typed, it can be that of a column which keeps its own.
    const QString refusal = rename({"c", "id"});
    QVERIFY2(refusal.contains("id"), qPrintable(refusal));
}

// A table with a column of each type that the picker offers.
void TestTableDesigner::takesEveryTypeOfItsOwnBack()
{
    QFETCH(QString, engine);
    DatabaseSession *session = m_tree.open(engine);
    DesignedTable table(m_tree, session, {}, TableDesignerState::CreateTable);
    table.state.setTableName("all of them");
    const QStringList types = table.state.typeChoices(0);
    for (const QString &type : types) {
        const int row = table.state.addColumn();
        table.state.setName(row, "a " + type);
        table.state.pickType(row, type);
    }
    QCOMPARE(table.save(), "done");
    DesignedTable made(m_tree, session, "all of them");
    QCOMPARE(made.state.errorText(), QString());
    QCOMPARE(made.state.rowCount(), types.size() + 1);
    QCOMPARE(made.state.script(), "-- No changes");
    // Picking the type that is marked already must not reset a length or another parameter.
    for (int row = 0; row < made.state.rowCount(); ++row)
        made.state.pickType(row, made.state.markedType(row));
    QCOMPARE(made.state.script(), "-- No changes");
}

void TestTableDesigner::makesAndDropsKeys()
{
    QFETCH(QString, engine);
    DatabaseSession *session = m_tree.open(engine);
    m_tree.stored("CREATE TABLE t (a int, b int, c int)");
    DesignedTable plain(m_tree, session, "t");
    plain.set("a", ColumnFlag::PrimaryKey);
    plain.set("c", ColumnFlag::PrimaryKey);
    QCOMPARE(plain.save(), "done");
    DesignedTable keyed(m_tree, session, "t");
    QCOMPARE(keyed.state.keyColumnCount(), 2);

    // Taken out and put back, a column of the key is as it was.
    if (engine != "SQLite") {
        // NOT NULL is turned off while the column is out of the key, and has to be back when the
        // key takes it in.
        keyed.set("a", ColumnFlag::PrimaryKey, false);
        keyed.set("a", ColumnFlag::NotNull, false);
        keyed.set("a", ColumnFlag::PrimaryKey);
        QCOMPARE(keyed.state.script(), "-- No changes");
    }

    m_tree.stored("CREATE TABLE twice (a int UNIQUE PRIMARY KEY, b int)");
    DesignedTable twice(m_tree, session, "twice");
    twice.state.removeColumn(twice.row("a"));
    QCOMPARE(twice.save(), "done");
}

// MariaDB loses them when one statement changes a type and a name.
void TestTableDesigner::keepsTheKeysAroundUnderNewNames()
{
    DatabaseSession *session = m_tree.open("MariaDB");
    m_tree.stored("CREATE TABLE customers (id int PRIMARY KEY);"
                  "CREATE TABLE items (id int PRIMARY KEY, order_id int);"
                  "INSERT INTO customers VALUES (1)");
    // The second table takes the name that the first one had, and refers to the same.
    for (const QString newName : {"sales", "other sales"}) {
        m_tree.stored("CREATE TABLE orders (id int PRIMARY KEY, customer int, total int)");
        DesignedTable plain(m_tree, session, "orders");
        plain.state.setReference(plain.row("customer"), {{"table", "customers"}, {"column", "id"}});
        const int token = plain.state.addColumn();
        plain.state.setName(token, "token");
        plain.state.pickType(token, "char(36)");
        plain.state.setFlag(token, int(ColumnFlag::Uuid), true);
        QCOMPARE(plain.save(), "done");
        m_tree.stored("INSERT INTO orders (id, customer) VALUES (1, 1);"
                      "ALTER TABLE items ADD FOREIGN KEY (order_id) REFERENCES orders (id)");

        DesignedTable table(m_tree, session, "orders");
        table.state.setTableName(newName);
        table.state.setName(table.row("customer"), "buyer");
        table.state.pickType(table.row("total"), "bigint");
        QCOMPARE(table.save(), "done");
        // The insert succeeds only if row 1 is found through each key of items, and these have to
        // follow the renamed table.
        m_tree.stored("INSERT INTO items VALUES (1, 1); DELETE FROM items");
    }
    // Each round leaves two keys: the one of the renamed table to customers and the one of items
    // to the renamed table, so 2 * 2 = 4.
    QCOMPARE(m_tree.stored("SELECT COUNT(*) FROM information_schema.REFERENTIAL_CONSTRAINTS "
                           "WHERE CONSTRAINT_SCHEMA = DATABASE() AND REFERENCED_TABLE_NAME IN "
                           "('customers', 'sales', 'other sales')"),
             "4");
}

// MariaDB does so by itself. It takes the statements for MySQL, too.
void TestTableDesigner::givesAUuidToEachRowThatIsThere()
{
    m_tree.open("MariaDB");
    // The flag tells the script's builder which server to write for. On MariaDB the script is
    // written for both in turn; on MySQL both rounds are written for MySQL.
    for (const bool isMariaDb : {!MariaDbServer::isMySql(), false}) {
        m_tree.stored("DROP TABLE IF EXISTS t; CREATE TABLE t (id int, at timestamp(6) NULL "
                      "DEFAULT '2024-01-01' ON UPDATE CURRENT_TIMESTAMP(6), CONSTRAINT `at` "
                      "CHECK (`at` > '2000-01-01')) CHARACTER SET latin1;"
                      "INSERT INTO t (id) VALUES (1), (2)");
        // The answer is the table's name, a tab and the statement. The section from index 1 on is
        // the whole statement.
        const QString text = m_tree.stored("SHOW CREATE TABLE t").section('\t', 1);
        const DesignedServer server{.dialect = {EngineId::MySql, true}, .isMariaDb = isMariaDb};
        const TableDefinition table{
            .schema = m_tree.profile.database,
            .name = "t",
            .columns = {{.name = "id", .type = "int"}, {.name = "at", .type = "timestamp(6)"}},
            .texts = {text}};
        TableDraft draft = draftOf(server.dialect, table);
        // The column is renamed while a constraint has the same name, at, which has to stay.
        draft.columns.last().name = "moment";
        // main becomes the primary key and other gets a unique key, so rows 1 and 2 each need a
        // value of their own before the keys can hold.
        for (const char *name : {"main", "other"}) {
            const bool isMain = name == QByteArray("main");
            draft.columns.append({.name = name,
                                  .type = "char(36)",
                                  .isPrimaryKey = isMain,
                                  .notNull = isMain,
                                  .unique = !isMain,
                                  .uuidDefault = true});
        }
        m_tree.stored(buildModifyTableScript(server, table, draft));
        m_tree.stored("INSERT INTO t (id) VALUES (3)");
        QVERIFY(m_tree.stored("SHOW CREATE TABLE t").contains("CONSTRAINT `at` CHECK "));
        // Three rows, the third filled by the default, have three different pairs of 36 characters
        // each. moment would be the time of the test if filling the columns had set off its ON
        // UPDATE.
        QCOMPARE(m_tree.stored("SELECT COUNT(DISTINCT main, other), MIN(LENGTH(main)), "
                               "MIN(LENGTH(other)), MAX(moment) < '2025-01-01' FROM t"),
                 "3\t36\t36\t1");
        QCOMPARE(m_tree.stored("SELECT COUNT(*) FROM information_schema.STATISTICS "
                               "WHERE TABLE_SCHEMA = DATABASE() AND NON_UNIQUE = 0"),
                 "2");
    }
}

void TestTableDesigner::countsByAKeyWhereverItStands()
{
    DatabaseSession *session = m_tree.open("SQLite");
    // SQLite keeps the text of a table as it was written. The first key stands behind the column
    // and spells id in capitals; the name of the second holds brackets and the table's name.
    for (const QString columns : {"id INTEGER, PRIMARY KEY(\"ID\" AUTOINCREMENT)",
                                  "id INTEGER CONSTRAINT \"key (t)\" PRIMARY KEY AUTOINCREMENT"}) {
        const QString text = "CREATE TABLE \"t\" (" + columns + ")";
        const QString plain = QString(text).remove(" AUTOINCREMENT");
        m_tree.stored("DROP TABLE IF EXISTS t");
        m_tree.stored(text);
        // The table starts out counting. The word is taken out and then put back, and must return
        // to the same place.
        for (const bool counts : {false, true}) {
            DesignedTable table(m_tree, session, "t");
            table.set("id", ColumnFlag::AutoIncrement, counts);
            QCOMPARE(table.save(), "done");
            QCOMPARE(m_tree.stored("SELECT sql FROM sqlite_master WHERE name = 't'"),
                     counts ? text : plain);
        }
    }
}

void TestTableDesigner::keepsTheRulesBetweenFields()
{
    DatabaseSession *session = openEverything("MariaDB");
    DesignedTable table(m_tree, session, tableName);
    TableDesignerState &state = table.state;
    const auto has = [&](const QString &column, ColumnFlag flag, int role) {
        // Each of the two roles is a number with one bit for each flag, at the place that the
        // flag's own value gives. A flag of value 3 is on in 8, as 8 >> 3 & 1 is 1.
        return (state.data(state.index(table.row(column)), role).toInt() >> int(flag) & 1) != 0;
    };
    const auto isOn = [&](const QString &column, ColumnFlag flag) {
        return has(column, flag, TableDesignerState::FlagsOn);
    };
    const auto isEnabled = [&](const QString &column, ColumnFlag flag) {
        return has(column, flag, TableDesignerState::FlagsEnabled);
    };

    // A column of the key is NOT NULL anyway, so id is taken out first to see that its numbering
    // alone locks the flag.
    table.set("id", ColumnFlag::PrimaryKey, false);
    QVERIFY(!isEnabled("id", ColumnFlag::NotNull)); // numbered by the server
    QCOMPARE(isEnabled("twice", ColumnFlag::NotNull), MariaDbServer::isMySql()); // computed
    table.set("id", ColumnFlag::PrimaryKey);

    // A default of NULL and NOT NULL exclude each other.
    table.set("b", ColumnFlag::NotNull);
    table.set("b", ColumnFlag::Default);
    // With blanks and in small letters it is still taken for NULL, which turns NOT NULL off. b is
    // then as it was, so there is nothing to write.
    state.setDefault(table.row("b"), " null ");
    QVERIFY(!isOn("b", ColumnFlag::NotNull) && !isEnabled("b", ColumnFlag::NotNull));
    QCOMPARE(state.script(), "-- No changes");
    // The text stays for the flag's return, and is not written without it.
    state.setDefault(table.row("b"), "5");
    QVERIFY(state.script().contains("DEFAULT 5"));
    table.set("b", ColumnFlag::Default, false);
    QCOMPARE(state.script(), "-- No changes");
    QCOMPARE(state.data(state.index(table.row("b")), TableDesignerState::DefaultText), "5");

    // A type that was picked and picked back is the one that was there.
    const int select = table.row("select");
    // The column is decimal with 12,4 in the database. varchar comes with a length of its own,
    // 255, and the way back has to restore 12,4.
    state.pickType(select, "varchar");
    QVERIFY(state.script().contains("varchar(255)"));
    state.pickType(select, "decimal");
    QCOMPARE(state.data(state.index(select), TableDesignerState::Parameter), "12,4");
    QCOMPARE(state.script(), "-- No changes");

    // A new type takes away what it cannot carry.
    const int id = table.row("id");
    QVERIFY(isOn("id", ColumnFlag::AutoIncrement));
    // varchar cannot count, so the flag goes with the old type. With int picked and the flag set
    // again, the column is as it was read.
    state.pickType(id, "varchar");
    QVERIFY(!isOn("id", ColumnFlag::AutoIncrement) && !isEnabled("id", ColumnFlag::AutoIncrement));
    state.pickType(id, "int");
    table.set("id", ColumnFlag::AutoIncrement);
    QCOMPARE(state.script(), "-- No changes");

    // A row that goes can be taken back; a new one is simply gone.
    state.removeColumn(table.row("a"));
    QVERIFY(state.script().contains("DROP COLUMN `a`"));
    state.restoreColumn(table.row("a"));
    state.removeColumn(state.addColumn());
    QCOMPARE(state.script(), "-- No changes");
    // Keys over several columns are named where the flag cannot show them.
    QVERIFY(!isEnabled("a", ColumnFlag::Unique));
    QVERIFY(state.flagHint(table.row("a"), int(ColumnFlag::Unique)).contains("u2 (a, b)"));
    QCOMPARE(state.flagHint(-1, int(ColumnFlag::Unique)), ""); // a view asks while its row goes
    QVERIFY(!state.isTouched() || state.script() == "-- No changes");
}

// Each statement of a rebuild in turn is one that fails.
void TestTableDesigner::changesWholeOrNotAtAll()
{
    DatabaseSession *session = openEverything("SQLite");
    DesignedTable table(m_tree, session, tableName);
    make("many at once", table);
    const QString script = table.state.script();
    const QStringList before = dumpOf(m_tree.profile);
    const QString rowsBefore = rows("*");
    const QList<SqlPiece> pieces = splitScript({EngineId::Sqlite}, script);
    QVERIFY(pieces.size() > 10);
    for (const SqlPiece &piece : pieces) {
        QString broken = script;
        // Each round starts from the whole script and puts a statement that must fail in the place
        // of one piece. Whatever ran before it has to be undone, which the dump and the rows show.
        broken.replace(piece.start, piece.length, "INSERT INTO missing VALUES (1);");
        QVERIFY(table.save(broken).contains("missing"));
        QCOMPARE(difference(before, dumpOf(m_tree.profile)), QString());
        QCOMPARE(rows("*"), rowsBefore);
        QCOMPARE(table.change.note(), QString());
    }
    // The session must not be left with foreign keys switched on by a script that failed halfway.
    const auto modes
        = awaited(session->adapter()->queryIn({}, "SELECT * FROM pragma_foreign_keys"));
    QCOMPARE(modes->cell(0, 0).integer, 0);
    QCOMPARE(table.save(script), "done");

    session = openEverything("PostgreSQL");
    DesignedTable onServer(m_tree, session, tableName);
    make("many at once", onServer);
    const QStringList dump = dumpOf(m_tree.profile);
    // The added statement fails behind all the others, so the earlier ones have run by then and
    // PostgreSQL takes them back with the transaction.
    QCOMPARE(onServer.save(onServer.state.script() + "SELECT 1 / 0;"), "division by zero");
    QCOMPARE(difference(dump, dumpOf(m_tree.profile)), QString());
}

// The script is the same for every client: here for one that is killed behind the copy.
void TestTableDesigner::survivesTheEndOfTheProcess()
{
    DatabaseSession *session = openEverything("SQLite");
    // The table has to be larger than the tiny cache set below, or nothing would reach the file
    // before the end of the transaction.
    m_tree.stored("WITH RECURSIVE n(i) AS (SELECT 10 UNION ALL SELECT i + 1 FROM n WHERE i < 3000) "
                  "INSERT INTO \"or.d \"\"ers\" (a, b) SELECT i, i + 1 FROM n");
    DesignedTable table(m_tree, session, tableName);
    make("many at once", table);
    QString script = "PRAGMA cache_size = 1;\n" + table.state.script(); // so that it writes at once
    const qsizetype end = script.indexOf("DROP TABLE \"or.d");
    QVERIFY(end > 0);
    // This query has no end, so the client stays at this point, with the copy made and the old
    // table not yet dropped, until it is killed.
    script.insert(end,
                  "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) "
                  "SELECT max(i) FROM n;\n");
    QFile file(m_tree.profile.database);
    QVERIFY(file.open(QFile::ReadOnly));
    const QByteArray before = file.readAll();
    QProcess client;
    client.start("sqlite3", {"-batch", m_tree.profile.database});
    client.write(script.toUtf8());
    // A growing file shows that pages of the unfinished transaction have been written to the
    // database itself.
    QTRY_VERIFY(QFileInfo(m_tree.profile.database).size() > before.size());
    client.kill();
    client.waitForFinished();
    // The first to read the file after the kill finds the journal and rolls the transaction back.
    m_tree.stored("SELECT count(*) FROM sqlite_master");
    file.seek(0);
    QCOMPARE(file.readAll(), before);
}

void TestTableDesigner::saysWhatIsDoneAndFinishesTheRest()
{
    DatabaseSession *session = openEverything("MariaDB");
    // AUTO_INCREMENT cannot be copied without an UPDATE, and that one is refused.
    m_tree.stored("CREATE TRIGGER closed BEFORE UPDATE ON `or.d \"ers` FOR EACH ROW "
                  "SIGNAL SQLSTATE '45000' SET MESSAGE_TEXT = 'closed'");
    // id is selected twice, since the copy has to hold the same. The result is compared with id
    // and id_copy in the end.
    const QString before = m_tree.stored("SELECT id, id, at FROM `or.d \"ers` ORDER BY id");
    DesignedTable table(m_tree, session, tableName, TableDesignerState::DuplicateColumn, "id");
    // One statement adds the column and one fills it. MariaDB commits the first by itself, so it
    // stays when the second is refused.
    QCOMPARE(splitScript({EngineId::MySql, true}, table.state.script()).size(), 2);
    QCOMPARE(table.save(), "closed");
    QCOMPARE(table.change.note(), "1 of 2 statements is done. The rest is below.");
    // The form reads the table again and finds the column there but not filled, so only the UPDATE
    // is left.
    QTRY_COMPARE(splitScript({EngineId::MySql, true}, table.state.script()).size(), 1);
    QVERIFY(table.state.script().startsWith("UPDATE"));
    m_tree.stored("DROP TRIGGER closed");
    QCOMPARE(table.save(), "done");
    QCOMPARE(m_tree.stored("SELECT id, id_copy, at FROM `or.d \"ers` ORDER BY id"), before);
}

// Somebody else changes the table between the reading and the saving.
void TestTableDesigner::writesNothingThatIsOutOfDate()
{
    QFETCH(QString, engine);
    DatabaseSession *session = openEverything(engine);
    DesignedTable table(m_tree, session, tableName);
    table.state.setName(table.row("note"), "remark");
    const QString name = quoteIdentifier(m_tree.profile.engine.row().dialect(), tableName);
    // On MariaDB the other change and the form's edit meet in one column: note gets a comment,
    // which has to survive the renaming.
    m_tree.stored(engine == "PostgreSQL" ? "ALTER TABLE " + name + " ADD COLUMN witness int"
                      : engine == "MariaDB"
                      ? "ALTER TABLE " + name + " MODIFY note text COMMENT 'witness'"
                      : "CREATE TRIGGER witness AFTER DELETE ON " + name + " BEGIN SELECT 1; END");
    const QStringList before = dumpOf(m_tree.profile);
    QSignalSpy reloaded(&table.state, &TableDesignerState::reloaded);
    QCOMPARE(table.save(), "The table was changed meanwhile.");
    QCOMPARE(difference(before, dumpOf(m_tree.profile)), QString());
    QTRY_COMPARE(reloaded.size(), 1);
    // The edit outlived the reload, so the second save writes the renaming over the new structure.
    // Both changes have to be there.
    QCOMPARE(table.save(), "done");
    const QString after = dumpOf(m_tree.profile).join('\n');
    QVERIFY(after.contains("witness") && after.contains("remark"));
}

void TestTableDesigner::keepsItsEditsWhileTheServerIsAway()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    const QString database = m_tree.profile.database;
    m_tree.stored("CREATE TABLE t (a int)");
    DesignedTable table(m_tree, session, "t");
    table.state.setName(0, "b");
    const QString script = table.state.script();
    // Sent through the database postgres, as the way there must stay open while the other one is
    // closed.
    const auto let = [&](const char *allowed) {
        m_tree.stored(QString("ALTER DATABASE %1 ALLOW_CONNECTIONS %2").arg(database, allowed),
                      "postgres");
    };
    // New connections are forbidden first; otherwise a client could be back as soon as it was cut
    // off.
    let("false");
    m_tree.stored(QString("SELECT pg_terminate_backend(pid) FROM pg_stat_activity "
                          "WHERE datname = '%1'")
                      .arg(database),
                  "postgres");
    // The reading fails, which leaves an error and no loaded table. The edit is kept apart from
    // that and comes back with the next load().
    table.state.load();
    QTRY_VERIFY(!table.state.errorText().isEmpty());
    QVERIFY(!table.state.isLoaded());
    let("true");
    table.state.load();
    QTRY_VERIFY(table.state.isLoaded());
    QCOMPARE(table.state.script(), script);
    QCOMPARE(table.save(), "done");
}

void TestTableDesigner::keepsItsEditsWhenARoleMayNotAlter()
{
    QFETCH(QString, engine);
    if (engine == "SQLite")
        return; // it knows no roles
    m_tree.open(engine);
    const QString role = "reader_" + m_tree.profile.database;
    const bool isPostgres = engine == "PostgreSQL";
    m_tree.stored("CREATE TABLE t (a int)");
    m_tree.stored(QString(isPostgres ? "CREATE ROLE %1 LOGIN PASSWORD 'p'; GRANT SELECT ON t TO %1"
                                     : "CREATE USER %1 IDENTIFIED BY 'p'; GRANT SELECT ON t TO %1")
                      .arg(role));
    m_tree.profile.username = role;
    m_tree.profile.password = "p";
    DesignedTable table(m_tree, m_tree.open(), "t");
    table.state.setName(0, "b");
    const QString script = table.state.script();
    const QString refusal = table.save();
    QVERIFY2(refusal.contains(isPostgres ? "must be owner of table t" : "ALTER command denied"),
             qPrintable(refusal));
    QCOMPARE(table.state.script(), script);
    QVERIFY(table.state.isTouched());
    m_tree.stored(
        QString(isPostgres ? "ALTER TABLE t OWNER TO %1" : "GRANT ALL ON t TO %1").arg(role));
    // The refused save has left the edits in place, so the same form can save them once the role
    // may alter the table.
    QCOMPARE(table.save(), "done");
    m_tree.stored("SELECT b FROM t");
}

void TestTableDesigner::copiesValuesAndNothingElse()
{
    QFETCH(QString, engine);
    DatabaseSession *session = openEverything(engine);
    // note is read twice here and as note and note_copy below, so the results are equal if the
    // copy holds the same values. at is read too, since filling the copy must not change it.
    const QString before = rows("id, note, note, a, at");
    DesignedTable table(m_tree, session, tableName, TableDesignerState::DuplicateColumn, "note");
    QCOMPARE(table.state.sourceType().toLower(), "text");
    QCOMPARE(table.save(), "done");
    QCOMPARE(rows("id, note, note_copy, a, at"), before);

    const QString keys = rows("id, parent_id, parent_id, a, at");
    DesignedTable key(m_tree, session, tableName, TableDesignerState::DuplicateColumn, "parent_id");
    QCOMPARE(key.save(), "done");
    QCOMPARE(rows("id, parent_id, parent_id_copy, a, at"), keys);
}

void TestTableDesigner::removesAColumnWithItsKeys()
{
    QFETCH(QString, engine);
    DatabaseSession *session = m_tree.open(engine);
    m_tree.stored("CREATE TABLE t (id int PRIMARY KEY, a int, b int, UNIQUE (a, b))");
    // a is 5 in both rows, so a unique key cut down to a alone could not be made. The sum of 10
    // shows that both rows are still there.
    m_tree.stored("INSERT INTO t VALUES (1, 5, 1), (2, 5, 2)");
    m_tree.stored("CREATE INDEX ib ON t (b)");
    DesignedTable table(m_tree, session, "t");
    table.state.removeColumn(table.row("b"));
    QCOMPARE(table.save(), "done");
    QCOMPARE(m_tree.stored("SELECT sum(a) FROM t"), "10");
}

void TestTableDesigner::changesOneOfTwoForeignKeys()
{
    QFETCH(QString, engine);
    DatabaseSession *session = m_tree.open(engine);
    m_tree.stored("CREATE TABLE p (id int PRIMARY KEY)");
    m_tree.stored("CREATE TABLE t (a int, CONSTRAINT f1 FOREIGN KEY (a) REFERENCES p (id), "
                  "CONSTRAINT f2 FOREIGN KEY (a) REFERENCES p (id))");
    DesignedTable table(m_tree, session, "t");
    // Both keys hold the same column and lead to the same place. Only one may get the new action,
    // and the other has to survive as it was: two REFERENCES, one CASCADE.
    table.state.setReference(table.row("a"),
                             {{"table", "p"}, {"column", "id"}, {"action", "CASCADE"}});
    QCOMPARE(table.save(), "done");
    const QString dump = dumpOf(m_tree.profile).join(' ');
    QCOMPARE(dump.count("REFERENCES"), 2);
    QCOMPARE(dump.count("ON DELETE CASCADE"), 1);
}

void TestTableDesigner::beginsToCountBehindTheLargestNumber()
{
    QFETCH(QString, engine);
    DatabaseSession *session = m_tree.open(engine);
    m_tree.stored("CREATE TABLE t (id INTEGER PRIMARY KEY, a int)");
    m_tree.stored("INSERT INTO t VALUES (3, 1), (7, 2)");
    DesignedTable table(m_tree, session, "t");
    // The largest id is 7, so the next one has to be 8. A count that began at 1 would give the new
    // row a smaller number, and max(id) would stay 7.
    table.set("id", ColumnFlag::AutoIncrement);
    QCOMPARE(table.save(), "done");
    m_tree.stored("INSERT INTO t (a) VALUES (3)");
    QCOMPARE(m_tree.stored("SELECT max(id) FROM t"), "8");
    // A wider type keeps the numbering.
    if (engine == "SQLite")
        return;
    DesignedTable wider(m_tree, session, "t");
    // The change of type must neither drop the numbering nor begin it anew, so the next id is 9.
    wider.state.pickType(wider.row("id"), "bigint");
    QCOMPARE(wider.save(), "done");
    m_tree.stored("INSERT INTO t (a) VALUES (4)");
    QCOMPARE(m_tree.stored("SELECT max(id) FROM t"), "9");
    if (engine != "PostgreSQL")
        return;
    // serial takes its numbers from a sequence with a type of its own, which would still end at
    // the range of int if only the column became bigint.
    m_tree.stored("CREATE TABLE s (id serial)");
    DesignedTable serial(m_tree, session, "s");
    serial.state.pickType(0, "bigint");
    QCOMPARE(serial.save(), "done");
    QCOMPARE(m_tree.stored("SELECT data_type FROM pg_sequences WHERE sequencename = 's_id_seq'"),
             "bigint");
}

void TestTableDesigner::cutsNoValueShort()
{
    QFETCH(QString, engine);
    if (engine == "SQLite")
        return; // its types have no length;
    DatabaseSession *session = m_tree.open(engine);
    m_tree.stored("CREATE TABLE t (a varchar(20)); INSERT INTO t VALUES ('abcdefgh')");
    DesignedTable table(m_tree, session, "t", TableDesignerState::ModifyColumn, "a");
    // The value has eight characters and does not fit into five. The save has to fail, not cut it
    // to abcde.
    table.state.setParameter(0, "5");
    QVERIFY(table.save() != "done");
    QCOMPARE(m_tree.stored("SELECT a FROM t"), "abcdefgh");
    QVERIFY(table.state.isTouched());
}

void TestTableDesigner::takesNoKeyOverRowsThatReferToNothing()
{
    DatabaseSession *session = m_tree.open("SQLite");
    // The value 2 in q_id has no row in p, while in p_id the 1 has one and NULL needs none.
    m_tree.stored("CREATE TABLE p (id INTEGER PRIMARY KEY); CREATE TABLE c (p_id INT, q_id INT);"
                  "INSERT INTO p VALUES (1); INSERT INTO c VALUES (1, 2), (NULL, 1)");
    DesignedTable table(m_tree, session, "c");
    const QVariantMap reference{{"table", "p"}, {"column", "id"}, {"action", "NO ACTION"}};
    table.state.setReference(1, reference);
    QVERIFY(table.save().contains("rows refer to nothing"));
    // The reference over q_id is taken back in the same form, which can then save one over p_id.
    table.set("q_id", ColumnFlag::ForeignKey, false);
    table.state.setReference(0, reference);
    QCOMPARE(table.save(), "done");
    QCOMPARE(m_tree.stored("SELECT \"from\" FROM pragma_foreign_key_list('c')"), "p_id");
}

void TestTableDesigner::keepsWhereAKeyLeads_data()
{
    QTest::addColumn<QString>("create");
    // The key leads to the second column of p, in another schema here and in other capitals in the
    // row below. Table a comes before p, so choices that fell back to the first table would lead
    // to a.x.
    QTest::newRow("PostgreSQL") << "CREATE SCHEMA other; CREATE TABLE a (x int);"
                                   "CREATE TABLE other.p (a int, id int PRIMARY KEY);"
                                   "CREATE TABLE t (p_id int REFERENCES other.p)";
    QTest::newRow("SQLite") << "CREATE TABLE a (x INT);"
                               "CREATE TABLE p (a INT, id INTEGER PRIMARY KEY);"
                               "CREATE TABLE t (p_id INT REFERENCES P (ID))";
}

// When only its action is changed, in the dialog.
void TestTableDesigner::keepsWhereAKeyLeads()
{
    QFETCH(QString, create);
    DatabaseSession *session = m_tree.open(QTest::currentDataTag());
    m_tree.stored(create);
    DesignedTable table(m_tree, session, "t");
    QVariantMap reference = table.state.reference(0);
    // The choices are given the reference as it was read, and table and column are taken back from
    // them. Nothing but the action may differ afterwards.
    ForeignKeyChoices choices;
    choices.setProperty("session", QVariant::fromValue(session));
    choices.setProperty("database", m_tree.profile.database);
    for (const char *property : {"schema", "table", "column"})
        choices.setProperty(property, reference.value(property));
    choices.componentComplete();
    QTRY_VERIFY(!choices.isLoading());
    QCOMPARE(choices.errorText(), QString());
    reference["table"] = choices.table();
    reference["column"] = choices.column();
    reference["action"] = "CASCADE";
    table.state.setReference(0, reference);
    QCOMPARE(table.save(), "done");
    QCOMPARE(DesignedTable(m_tree, session, "t").state.reference(0), reference);
}

// There the editor's session is the only one.
void TestTableDesigner::leavesAnOpenTransactionInMemoryAlone()
{
    m_tree.profile = m_tree.workspace.sqliteProfile("memory");
    // Each connection to :memory: has a database of its own, so the form has to work in the very
    // session that has a transaction open.
    m_tree.profile.database = ":memory:";
    DatabaseSession *session = m_tree.open();
    DatabaseAdapter &adapter = *session->adapter();
    awaited(adapter.execute("CREATE TABLE t (a INT); INSERT INTO t VALUES (1); ANALYZE; "
                            "PRAGMA foreign_keys = ON; BEGIN; INSERT INTO t VALUES (2)"));
    DesignedTable table(m_tree, session, "t");
    table.state.pickType(0, "text");
    // The refusal leaves the transaction as it is. After the ROLLBACK one row is left, hence
    // "text1" below: its type and the count.
    QCOMPARE(table.save(), "Commit or roll back first.");
    awaited(adapter.execute("ROLLBACK"));
    QCOMPARE(table.save(), "done");
    const auto type = awaited(adapter.query("SELECT typeof(a), count(*) FROM t"));
    QCOMPARE(type->cell(0, 0).toText() + type->cell(0, 1).toText(), "text1");
    // What the rebuild had to put aside is there again.
    const auto kept = awaited(adapter.query(
        "SELECT foreign_keys, (SELECT count(*) FROM sqlite_stat1) FROM pragma_foreign_keys"));
    QCOMPARE(kept->cell(0, 0).toText() + kept->cell(0, 1).toText(), "11");
}

// Of stand-ins, which know few statements: tst_sqlserver_script and tst_oracle_script read the
// others.
void TestTableDesigner::changesTablesOfStandIns()
{
    const auto change = [this](auto &server, EngineType engine, const QString &table) {
        m_tree.profile = newDatabaseOn<ConnectionSettings>(server);
        m_tree.profile.engine = engine;
        const QString database = m_tree.profile.database;
        server.query("CREATE TABLE \"" + table
                         + "\" (id int PRIMARY KEY, note varchar(20)); "
                           "INSERT INTO \""
                         + table + "\" VALUES (1, 'x')",
                     database);
        DatabaseSession *session = m_tree.open();
        DesignedTable form(m_tree, session, table);
        // The names t.u and re.mark hold a dot and must not be split at it. After the renaming and
        // the copy the row is 1, x and x again.
        form.state.setName(1, "re.mark");
        QCOMPARE(form.save(), "done");
        DesignedTable copy(m_tree, session, table, TableDesignerState::DuplicateColumn, "re.mark");
        QCOMPARE(copy.save(), "done");
        QCOMPARE(server.query("SELECT * FROM \"" + table + "\"", database).trimmed(), "1\tx\tx");
    };
    change(TdsServer::instance(), EngineType::SqlServer, "t.u");
    change(OracleServer::instance(), EngineType::Oracle, "t.u");
    QCOMPARE(OracleServer::instance().faults(), QStringList());
}

void TestTableDesigner::opensAThousandColumns()
{
    DatabaseSession *session = m_tree.open("PostgreSQL");
    QStringList columns;
    // These are the only columns, so c999 is row 999. The form has to read them all within the
    // wait of waitUntilRead(), or the test program ends.
    for (int i = 0; i < 1000; ++i)
        columns.append(QString("c%1 int").arg(i));
    m_tree.stored("CREATE TABLE wide (" + columns.join(", ") + ")");
    DesignedTable table(m_tree, session, "wide");
    QCOMPARE(table.state.rowCount(), 1000);
    table.state.setName(999, "last");
    QCOMPARE(table.save(), "done");
}

// In the page itself.
void TestTableDesigner::changesColumnsByMouseAndByKeys()
{
    m_tree.workspace.ui.pageRegistry.add("schema.createTable",
                                         moduleFile(u"Designer", u"CreateTableDialog"));
    DatabaseSession *session = m_tree.open("SQLite");
    m_tree.show();
    SchemaExplorerState &explorer = *m_tree.workspace.explorers.explorerOf(session);
    explorer.choose(explorer.menu(0).first());
    QQuickView &view = m_tree.window.view;
    TableDesignerState *table = nullptr;
    // The state is made by the page and not by the test, so it is looked for until the page is
    // there.
    QTRY_VERIFY((table = view.findChild<TableDesignerState *>()));
    const auto names = [table] {
        QStringList names;
        for (int row = 0; row < table->rowCount(); ++row)
            names.append(table->writtenName(row));
        return names.join(' ');
    };
    for (const char *name : {"a", "b"})
        table->setName(table->addColumn(), name);
    QTRY_VERIFY(m_tree.window.shown("Add Column"));
    QTRY_COMPARE(m_tree.window.shown("Table name")->hasFocus(), true);

    QList<QQuickItem *> cards;
    // Items of a QML type are found by the beginning of the class name, as the engine adds a
    // number to it.
    const std::function<void(QQuickItem *)> collect = [&](QQuickItem *item) {
        if (QByteArray(item->metaObject()->className()).startsWith("ColumnCard_QML"))
            cards.append(item);
        for (QQuickItem *child : item->childItems())
            collect(child);
    };
    // The list is filled anew at each try, since an earlier one may have found too few cards.
    const auto findCards = [&] {
        cards.clear();
        collect(view.contentItem());
        return cards.size() == 3;
    };
    QTRY_VERIFY(findCards());
    // The list has the order of the item tree, so a card is found by its row. A row without a card
    // may not be asked for.
    const auto cardOf = [&](int row) {
        return *std::ranges::find_if(
            cards, [row](const QQuickItem *card) { return card->property("row") == row; });
    };
    // b has the focus and keeps it while it moves, so that each key press goes on from its new
    // row.
    QMetaObject::invokeMethod(cardOf(2), "focusName");
    QTest::keyClick(&view, Qt::Key_Up, Qt::AltModifier);
    QCOMPARE(names(), "id b a");
    QTest::keyClick(&view, Qt::Key_Up, Qt::AltModifier);
    QCOMPARE(names(), "b id a");
    QTest::keyClick(&view, Qt::Key_Down, Qt::AltModifier);
    QCOMPARE(names(), "id b a");

    QTest::qWait(50); // until the cards stand where they belong
    const QPoint handle = cardOf(0)->mapToScene({18, 60}).toPoint();
    // The distance between the tops of two cards is what the first one has to travel to change
    // places with the second.
    const int step = int(cardOf(1)->mapToScene({}).y() - cardOf(0)->mapToScene({}).y());
    QTest::mousePress(&view, Qt::LeftButton, {}, handle);
    // A drag begins only after the mouse has moved with the button held, so the way is made in
    // small steps.
    for (int moved = 0; moved <= step; moved += 10)
        QTest::mouseMove(&view, handle + QPoint(0, moved), 5);
    QTest::mouseRelease(&view, Qt::LeftButton, {}, handle + QPoint(0, step));
    QCOMPARE(names(), "b id a");

    m_tree.window.click("UQ");
    QTRY_VERIFY(m_tree.window.shown("UQ")->property("selected").toBool());

    // A double click must remove one column and not two: b goes, and id and a stay.
    m_tree.window.doubleClick("Remove column");
    QCOMPARE(names(), "id a");

    // Cards out of sight are made only for the name that is typed next.
    for (int row = table->rowCount(); row < 12; ++row) {
        QVERIFY(m_tree.window.press("Add Column"));
        QTRY_VERIFY(view.activeFocusItem()->inherits("QQuickTextField"));
        m_tree.window.type("n");
        QCOMPARE(table->writtenName(row), "n");
    }
}

QTEST_MAIN(TestTableDesigner)
#include "tst_table_designer.moc"
