/*
 * Runs each script into two equal databases, one through ScriptImport and one through the server's
 * own client, which goes on behind errors, and compares what is left in them. The data function
 * lists the scripts by engine, with the end that the import has to tell. Where keepsMore is false
 * both databases must be equal. Where it is true the import stopped or left something out to save
 * older rows, and it may hold more than the client's database but must not lack any of its rows.
 */
#include "dumps.h"
#include "import_export/script_import.h"
#include "testing/fixtures/awaited.h"

#include <QTemporaryFile>
#include <QTest>

// Scripts as people keep them, run into a database that holds rows: by the import and by the
// server's own client.
class TestKeptScripts : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Adds one row for each script and engine; Qt Test runs the function below with each of them.
    void keepsWhatTheClientKeeps_data();
    void keepsWhatTheClientKeeps();
};

// A chain of three tables: item refers to orders and orders to customer. Deleting an order
// silently takes its items along, while a customer with orders cannot be deleted where keys are
// checked.
static const char shop[] = R"(
    CREATE TABLE customer (id INT PRIMARY KEY, name VARCHAR(40));
    CREATE TABLE orders (id INT PRIMARY KEY, customer INT, total INT,
        FOREIGN KEY (customer) REFERENCES customer (id));
    CREATE TABLE item (id INT PRIMARY KEY, orders INT,
        FOREIGN KEY (orders) REFERENCES orders (id) ON DELETE CASCADE);
    INSERT INTO customer VALUES (1, 'Ann'), (2, 'Bob'), (3, 'Cid');
    INSERT INTO orders VALUES (1, 1, 10), (2, 1, 20), (3, 2, 30);
    INSERT INTO item VALUES (1, 1), (2, 2), (3, 3);
)";

// It fills a column.
static QByteArray triggerOf(const QString &engine)
{
    // PostgreSQL needs a function for a trigger.
    if (engine == "postgresql") {
        return "CREATE FUNCTION fill() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN "
               "new.total := coalesce(new.total, 7); RETURN new; END; $$;\n"
               "CREATE TRIGGER fill BEFORE INSERT ON orders FOR EACH ROW EXECUTE FUNCTION fill();";
    }
    // A trigger of SQLite cannot assign to new, so there it updates the row after the INSERT.
    return engine == "mariadb"
        ? "CREATE TRIGGER fill BEFORE INSERT ON orders FOR EACH ROW "
          "SET NEW.total = COALESCE(NEW.total, 7);"
        : "CREATE TRIGGER fill AFTER INSERT ON orders WHEN new.total IS NULL BEGIN "
          "UPDATE orders SET total = 7 WHERE id = new.id; END;";
}

void TestKeptScripts::keepsWhatTheClientKeeps_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QByteArray>("script"); // or the options of the server's own dump
    QTest::addColumn<QString>("end");
    // True where the import may keep rows that the client loses.
    QTest::addColumn<bool>("keepsMore");
    // The engine is part of the name of each row, so the same title can come again for another
    // engine with another end.
    const auto row = [](const char *name, const QStringList &engines, const QByteArray &script,
                        const char *end, bool keepsMore = false) {
        for (const QString &engine : engines) {
            QTest::addRow("%s, %s", qPrintable(engine), name)
                << engine << script << QString(end) << keepsMore;
        }
    };
    const QStringList all{"postgresql", "mariadb", "sqlite"};
    // The brackets mark a key, as the test adds them around it, and tell it from mere text.
    const char *success = "[sql_file_executed_success]";
    row("a migration", all,
        "BEGIN;\nALTER TABLE orders ADD COLUMN paid INT;\nUPDATE orders SET paid = total;\n"
        "CREATE INDEX by_paid ON orders (paid);\nDELETE FROM item WHERE id = 3;\nCOMMIT;",
        success);
    row("an archive", all,
        "CREATE TABLE IF NOT EXISTS attic (id INT, customer INT, total INT);\n"
        "INSERT INTO attic SELECT * FROM orders WHERE id < 3;\nDELETE FROM item WHERE orders < 3;\n"
        "DELETE FROM orders WHERE id < 3;",
        success);
    row("an archive that is not there", all,
        "INSERT INTO attic SELECT * FROM orders;\nCREATE TABLE more (a INT);\n"
        "-- Now they are safe\nDELETE FROM orders;",
        "1 of 2 statements failed. Stopped before line 4, which changes what was there before the "
        "import.",
        true);
    row("a copy that fails before its table is made anew", all,
        "INSERT INTO attic SELECT * FROM item;\nDROP TABLE item;\nCREATE TABLE item (a INT);",
        "1 of 1 statement failed. Stopped before line 2, which changes what was there before the "
        "import.",
        true);
    row("a copy of a mistyped table", all,
        "CREATE TABLE kept AS SELECT * FROM itm;\nDROP TABLE item;\nCREATE TABLE item (a INT);\n"
        "INSERT INTO item SELECT id FROM kept;",
        "1 of 1 statement failed. Stopped before line 2, which changes what was there before the "
        "import.",
        true);
    // The name customer is taken, so the renaming fails and item still holds the old rows when the
    // DROP comes.
    row("a table that keeps its name", all,
        "ALTER TABLE item RENAME TO customer;\nDROP TABLE IF EXISTS item;\n"
        "CREATE TABLE item (a INT);",
        "1 of 1 statement failed. Stopped before line 2, which changes what was there before the "
        "import.",
        true);
    const auto stops = [&](const char *name, const QStringList &engines, const QByteArray &script,
                           int statements, int line) {
        const QString end = QString("1 of %1 statement%2 failed. Stopped before line %3, which")
                                .arg(QString::number(statements), statements > 1 ? "s" : "")
                                .arg(line);
        row(name, engines, script, qPrintable(end), true);
    };
    // Fails everywhere, as there is no attic, and takes up one line of the script.
    const QByteArray fails = "INSERT INTO attic VALUES (1);\n";
    // The view is new, but what is deleted through it are the old rows of item.
    stops("old rows behind a new view", {"postgresql", "mariadb"},
          "CREATE VIEW late AS SELECT * FROM item;\n" + fails + "DELETE FROM late;", 2, 3);
    // The DROP removes only the temporary table. From then on the same name means the old one.
    stops("a table that a temporary one hid", all,
          "CREATE TEMPORARY TABLE item (a INT);\nDROP TABLE item;\n" + fails + "DELETE FROM item;",
          3, 4);
    // The new item stays empty, since kept has no column no. That leaves kept as the only place of
    // the old rows, although the script made it itself.
    stops("the copy of a table that was not filled again", all,
          "CREATE TABLE kept AS SELECT * FROM item;\nDROP TABLE item;\nCREATE TABLE item (a INT);\n"
          "INSERT INTO item SELECT no FROM kept;\nDROP TABLE kept;",
          4, 5);
    stops("old rows behind a temporary view", {"postgresql"},
          "CREATE TEMP VIEW late AS SELECT * FROM item;\n" + fails + "DELETE FROM late;", 2, 3);
    stops("a table that a temporary one hid up to a COMMIT", {"postgresql"},
          "BEGIN;\nCREATE TEMP TABLE item (a INT) ON COMMIT DROP;\nCOMMIT;\n" + fails
              + "DELETE FROM item;",
          4, 5);
    // When the error comes, item still has all its rows, so stopping costs nothing. Compare the
    // case further down where they lie only in the temporary table.
    stops("rows that lie in a temporary table and in their own", all,
          fails
              + "CREATE TEMPORARY TABLE once AS SELECT DISTINCT * FROM item;\n"
                "DELETE FROM item;\nINSERT INTO item SELECT * FROM once;",
          2, 3);
    stops("rows that came back from a temporary table", all,
          "CREATE TEMPORARY TABLE kept AS SELECT * FROM item;\nDELETE FROM item;\n"
          "INSERT INTO item SELECT * FROM kept;\n"
              + fails + "DELETE FROM orders;",
          4, 5);
    // Here item is already empty when the error comes, and its rows would vanish with the session
    // if the import stopped. So it goes on and leaves out only the DELETE from orders: of 7
    // statements 6 run and 1 fails.
    row("rows that lie in a temporary table", all,
        "CREATE TEMPORARY TABLE kept AS SELECT * FROM item;\nDELETE FROM item;\n" + fails
            + "UPDATE kept SET id = id + 0;\nDELETE FROM orders;\n"
              "INSERT INTO item SELECT * FROM kept;\nDROP TABLE kept;",
        "1 of 6 statements failed. Left out behind errors: 1.", true);
    stops("a file that could not be written", {"postgresql"},
          "COPY item TO '/not/there/item.csv';\nDROP TABLE item;\nCREATE TABLE item (a INT);", 1,
          2);
    // The schema is made by the script, but an old table has moved into it and would go with the
    // CASCADE.
    stops("a schema made anew", {"postgresql"},
          "CREATE SCHEMA s;\nALTER TABLE item SET SCHEMA s;\n" + fails
              + "DROP SCHEMA s CASCADE;\nCREATE SCHEMA s;",
          3, 4);
    // The names differ only in a capital, and both tables exist side by side; the deleted rows are
    // those of the old one.
    stops("a table whose name has other letters", {"mariadb"},
          "CREATE TABLE Item (a INT);\n" + fails + "DELETE FROM item;", 2, 3);
    // REPLACE deletes the old row with the same key before it inserts. The list has 10,001
    // entries, so the statement has to be recognised even at that length.
    stops("a long list that replaces rows", {"mariadb", "sqlite"},
          fails + "REPLACE INTO item VALUES (1, 1)" + QByteArray(", (1, 1)").repeated(10'000), 1,
          2);
    // The orders 1 and 2 both belong to customer 1, so IGNORE would throw one of them away to make
    // the key unique.
    stops("a key that drops rows", {"mariadb"},
          fails + "CREATE TABLE a (b INT);\nALTER IGNORE TABLE orders ADD UNIQUE (customer);", 2,
          3);
    stops(
        "a function in a setting", {"mariadb"},
        "DELIMITER //\nCREATE FUNCTION wipe() RETURNS INT BEGIN DELETE FROM item; RETURN 1; END//\n"
        "DELIMITER ;\n"
            + fails + "SET @gone = wipe();",
        2, 5);
    // The client goes on and commits the DELETE. The import takes it back along with everything
    // since BEGIN. PostgreSQL is not in the list, as it ends a failed transaction with a rollback
    // by itself.
    row("half a transaction", {"mariadb", "sqlite"},
        "BEGIN;\nDELETE FROM item;\n" + fails + "COMMIT;",
        "1 of 3 statements failed. Stopped at line 3. Its changes since line 1 were rolled back.",
        true);
    // MyISAM knows no rollback, so the deleted rows can only come back through the INSERT that
    // follows the error. The import has to run on to it, like the client.
    row("half a transaction that cannot be taken back", {"mariadb"},
        "CREATE TABLE kept ENGINE=MyISAM AS SELECT * FROM item;\nBEGIN;\nDELETE FROM kept;\n"
            + fails + "INSERT INTO kept SELECT * FROM item;\nCOMMIT;",
        "1 of 6 statements failed.");
    // The table is already dropped when the error comes, so a stop would leave none at all. Only
    // the DELETE from orders is left out.
    row("a table that comes back behind a change", all,
        "DROP TABLE item;\n" + fails + "DELETE FROM orders;\nCREATE TABLE item (a INT);\n"
            + "INSERT INTO item VALUES (5);",
        "1 of 4 statements failed. Left out behind errors: 1.", true);
    row("a view that has only its stand-in yet", all,
        "CREATE VIEW late AS SELECT 1 AS id;\n" + fails
            + "DELETE FROM orders;\nDROP VIEW late;\nCREATE VIEW late AS SELECT id FROM item;",
        "1 of 4 statements failed. Left out behind errors: 1.", true);
    // The failed INSERT takes nothing from item, unlike the copy above, so making that table anew
    // does not depend on it.
    row("another table made anew", all,
        "INSERT INTO attic VALUES (1);\nDROP TABLE item;\nCREATE TABLE item (a INT);\n"
        "INSERT INTO item VALUES (5);\nUPDATE item SET a = 6;",
        "1 of 5 statements failed.");
    row("a parent that is deleted", {"postgresql", "mariadb"}, "DELETE FROM customer;",
        "1 of 1 statement failed.");
    row("a parent of its own that is deleted", {"postgresql", "mariadb"},
        "CREATE TABLE dept (id INT PRIMARY KEY);\n"
        "CREATE TABLE emp (dept INT, FOREIGN KEY (dept) REFERENCES dept (id));\n"
        "INSERT INTO dept VALUES (1);\nINSERT INTO emp VALUES (1);\nDELETE FROM dept;",
        "1 of 5 statements failed.");
    // The client of SQLite does not check foreign keys unless told to, so this succeeds there, and
    // the import has to do the same.
    row("a parent that is deleted", {"sqlite"}, "DELETE FROM customer;", success);
    row("a parent that is replaced", {"sqlite"},
        "INSERT OR REPLACE INTO orders VALUES (1, 1, 11);\nDROP TABLE customer;\n"
        "CREATE TABLE customer (id INT PRIMARY KEY);",
        success);
    // The replaced order is deleted first, which takes the item (1, 1) along through the CASCADE
    // in both databases.
    row("a parent that is replaced", {"mariadb"}, "REPLACE INTO orders VALUES (1, 1, 11);",
        success);
    // There is no customer 77, so the row 8 is left out with a mere warning and only 9 gets in.
    row("rows that a key leaves out", {"mariadb"},
        "INSERT IGNORE INTO orders VALUES (8, 77, 1), (9, 1, 1);", success);
    row("rows that a trigger fills", all, "INSERT INTO orders (id, customer) VALUES (9, 3);",
        success);
    // A failed INSERT still uses up a number of the sequence: the codes are B1 and B3. Trying a
    // statement out beforehand, even with a rollback, would shift them.
    row("numbers in a text", {"postgresql"},
        "CREATE SEQUENCE no;\nCREATE TABLE bill (code text DEFAULT 'B' || nextval('no'), a int "
        "UNIQUE);\nINSERT INTO bill (a) VALUES (1);\nINSERT INTO bill (a) VALUES (1);\n"
        "INSERT INTO bill (a) VALUES (2);",
        "1 of 5 statements failed.");
    row("a zero that stands for a number", {"mariadb"},
        "CREATE TABLE bill (id INT AUTO_INCREMENT PRIMARY KEY, a INT UNIQUE);\n"
        "INSERT INTO bill VALUES (0, 1);\nINSERT INTO bill VALUES (0, 1);\n"
        "INSERT INTO bill VALUES (0, 2);\nINSERT INTO bill VALUES (0, 3);",
        "1 of 5 statements failed.");
    // The table starts with 3 items, so the trigger notes 4 and then 5. Both rows in one INSERT
    // would give 5 twice.
    row("a trigger that counts the rows", {"postgresql"},
        "CREATE TABLE counts (a int);\nCREATE FUNCTION count_items() RETURNS trigger LANGUAGE "
        "plpgsql AS $$ BEGIN INSERT INTO counts SELECT count(*) FROM item; RETURN new; END; $$;\n"
        "CREATE TRIGGER c AFTER INSERT ON item FOR EACH ROW EXECUTE FUNCTION count_items();\n"
        "INSERT INTO item VALUES (4, 3);\nINSERT INTO item VALUES (5, 3);",
        success);
    row("a rule that fills a log", {"postgresql"},
        "CREATE TABLE a (id int PRIMARY KEY);\nCREATE TABLE b (a int REFERENCES a);\n"
        "CREATE TABLE log (a int);\n"
        "CREATE RULE r AS ON INSERT TO a DO ALSO INSERT INTO log VALUES (new.id);\n"
        "INSERT INTO a VALUES (1);",
        success);
    // This key is checked at the end of a statement and not row by row. If the two equal rows went
    // in together, the first would be lost with the second.
    row("a key that is checked late", {"postgresql"},
        "CREATE TABLE a (id int PRIMARY KEY);\n"
        "CREATE TABLE b (a int REFERENCES a, place int UNIQUE DEFERRABLE);\n"
        "INSERT INTO a VALUES (1);\nINSERT INTO b VALUES (1, 1);\nINSERT INTO b VALUES (1, 1);",
        "1 of 5 statements failed.");
    // Without a semicolon the SET swallows the CREATE TABLE, and both fail as one statement. So
    // kept is never made, and the DELETE would hit rows that have no copy.
    stops("a setting without its end", {"postgresql", "mariadb"},
          "SET NAMES 'utf8'\nCREATE TABLE kept AS SELECT * FROM item;\nDELETE FROM item;", 1, 3);
    row("a key that leads to no table", {"mariadb"},
        "CREATE TABLE review (a INT, FOREIGN KEY (a) REFERENCES itm (id));\n"
        "INSERT INTO customer VALUES (4, 'Dee');",
        "1 of 2 statements failed.", true);
    // From here on the script is only an option, for which the test puts in a dump of the
    // database.
    row("a dump over older rows", {"mariadb"}, "--skip-comments", success);
    row("a dump over older rows", {"postgresql"}, "--clean", success);
    // Without DROP statements the tables are already there and the rows collide with themselves.
    // How many statements fail is left open.
    row("a dump over itself", {"postgresql"}, "--inserts", " statements failed.");
    // dumpOf passes no options to sqlite3, so this one only marks the row as a dump.
    row("a dump over itself", {"sqlite"}, "--all", " statements failed.");
}

void TestKeptScripts::keepsWhatTheClientKeeps()
{
    QFETCH(QString, engine);
    QFETCH(QByteArray, script);
    QFETCH(QString, end);
    QFETCH(bool, keepsMore);
    TestEngine server(engine);
    const QString byClient = server.anotherDatabase();
    for (const QString &database : {server.database(), byClient})
        restore(server, database, shop + triggerOf(engine));
    // No script in the table above may therefore begin with an SQL comment.
    if (script.startsWith("--")) {
        // Taken before Dee is added, so the dump is older than the rows that it is run over.
        script = dumpOf(server, byClient, {QString::fromLatin1(script)});
        for (const QString &database : {server.database(), byClient})
            server.look("INSERT INTO customer VALUES (4, 'Dee')", database);
    }
    try {
        // The helper restore would stop at the first error, while the comparison needs a client
        // that goes on.
        if (server.isFile())
            toolOutput("sqlite3", {byClient}, script);
        else if (isPostgres(server))
            toolOutput("psql", addressOf(server) + QStringList{"-Xq", byClient}, script);
        else // like the others it goes on behind errors
            toolOutput("mariadb", addressOf(server) + QStringList{"--force", byClient}, script);
    } catch (const std::runtime_error &) { } // it tells of failed statements

    QTemporaryFile file;
    // The import opens the file by its name, so everything has to be flushed to it first.
    QVERIFY(file.open() && file.write(script) == script.size() && file.flush());
    const auto adapter = server.connect();
    const auto notes = std::make_shared<TransferNotes>();
    const CancelToken cancel;
    const ScriptImport import{{adapter->row(), adapter->catalog(), notes, cancel, file.fileName()},
                              adapter->rules(),
                              {},
                              {}};
    const TransferEnd ended
        = awaited(adapter->runExclusive(QString(), import, std::chrono::seconds(0), cancel));
    const QString told = (ended.key.isEmpty() ? QString() : "[" + ended.key + "]") + ended.text;
    QString log;
    for (const auto &[line, text] : notes->takeChanges())
        log += text + '\n';
    // The order counts: the import's database comes first, so a line with ">" is one that only the
    // client's database has.
    const QString lines
        = difference(contentOf(server, server.database()), contentOf(server, byClient));
    // With keepsMore other differences are fine, but a row that only the client kept is not.
    QVERIFY2(keepsMore ? !lines.contains("> INSERT") : lines.isEmpty(), qPrintable(lines + log));
    QVERIFY2(told.contains(end), qPrintable(told + '\n' + log));
}

QTEST_GUILESS_MAIN(TestKeptScripts)
#include "tst_kept_scripts.moc"
