/*
 * Hands single SQL statements to effectOf, together with the engine that is to read them, and
 * compares a one-line summary of the resulting StatementEffect with an expected text. The table of
 * cases supplies engine, statement and summary. The test builds its summary in a fixed order:
 * kind, objects, other names behind a semicolon, then the flags. An expected text has to keep that
 * order and punctuation to the letter. No connection is opened here, so the cases rest on the
 * statement's text alone.
 */
#include "import_export/script_effect.h"

#include <QTest>

using namespace Qt::StringLiterals;

// What a statement does to what is there, on the servers that write it so.
class TestScriptEffect : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void tellsWhatAStatementDoes_data();
    void tellsWhatAStatementDoes();
};

void TestScriptEffect::tellsWhatAStatementDoes_data()
{
    QTest::addColumn<EngineId>("engine");
    QTest::addColumn<QByteArray>("statement");
    QTest::addColumn<QString>("effect");
    // The engine's number goes into the row's name because the same statement is listed for
    // several engines, and a failure has to tell which of them read it wrongly.
    const auto row = [](EngineId engine, const char *statement, const char *effect) {
        QTest::addRow("%d %s", int(engine), statement)
            << engine << QByteArray(statement) << QString(effect);
    };
    const EngineId postgres = EngineId::Postgres;
    for (const EngineId engine : {postgres, EngineId::MySql, EngineId::Sqlite}) {
        row(engine, "SELECT * FROM a", "nothing");
        row(engine, "BEGIN", "nothing");
        // The quoted UPDATE is data. If words within strings counted, this plain INSERT would be
        // told as a change.
        row(engine, "INSERT INTO a VALUES ('UPDATE')", "fills a");
        row(engine, "INSERT INTO a SELECT * FROM b", "fills a, copies");
        // A table that is merely referred to lands behind the semicolon, among the others, and not
        // among the objects that the statement makes.
        row(engine, "CREATE TABLE a (b int REFERENCES c (d))", "makes a; c");
        row(engine, "CREATE UNIQUE INDEX i ON a (b)", "makes i; a");
        row(engine, "CREATE VIEW v AS SELECT * FROM a", "makes v");
        row(engine, "DROP TABLE IF EXISTS a", "drops a");
        row(engine, "ALTER TABLE a ADD b int", "extends a");
        row(engine, "ALTER TABLE a DROP COLUMN b", "changes a");
        row(engine, "ALTER TABLE a RENAME TO b", "changes a, copies");
        row(engine, "UPDATE a SET b = 1", "changes a");
        // A leading comment and lower case make no difference, and the table d of the inner SELECT
        // is neither named nor told as copied.
        row(engine, "/* x */ delete from a where b in (select c from d)", "changes a");
        row(engine, "WITH d AS (SELECT 1) DELETE FROM a", "changes a, copies");
    }
    row(postgres, "ALTER TABLE a OWNER TO b", "nothing a");
    row(postgres, "ALTER INDEX a ATTACH PARTITION b", "extends a; b");
    row(postgres, "DROP TABLE a, s.\"B\" CASCADE", "drops a s.B, cascades");
    row(postgres, "DROP FUNCTION f(int, text), g()", "drops f g");
    row(postgres, "DROP TYPE t CASCADE", "drops t, cascades, more");
    row(postgres, "TRUNCATE ONLY a, b", "changes a b");
    // CASCADE is told in two ways: a dropped table gets "cascades", while here and for a dropped
    // type it is "more".
    row(postgres, "TRUNCATE a RESTART IDENTITY CASCADE", "changes a, more");
    // DO UPDATE may overwrite a row that is there, so the INSERT counts as a change and no longer
    // as filling.
    row(postgres, "INSERT INTO a VALUES (1) ON CONFLICT (b) DO UPDATE SET b = 2", "changes a");
    row(postgres, "COPY s.a (b) FROM stdin", "fills s.a");
    row(postgres, "COPY a TO stdout", "nothing, copies");
    row(postgres, "COPY (SELECT * FROM a) TO stdout", "nothing, copies");
    // COPY ... TO alone does nothing to the database. The DELETE inside the parentheses decides
    // the kind here.
    row(postgres, "COPY (DELETE FROM a RETURNING *) TO '/b'", "changes a, copies");
    row(postgres, "SELECT * INTO a FROM b", "makes a, copies");
    row(postgres, "CREATE TABLE a AS TABLE b", "makes a, copies");
    // What an unknown function does cannot be read from the call, so it counts as a change without
    // a named object. The setval of the catalog is known and counts as extending, with the
    // sequence from its argument among the others.
    row(postgres, "SELECT clean() FROM pg_catalog.pg_tables", "changes");
    row(postgres, "SELECT a.b(c.d, e()) FROM f.g", "changes; a.b");
    row(postgres, "SELECT pg_catalog.setval('s.a', 1)", "extends; s.a");
    row(postgres, "SELECT setval(pg_get_serial_sequence('s.a', 'b'), 1)", "extends; s.a");
    row(postgres, "CALL clean()", "changes");
    row(postgres, "DO $$ BEGIN CREATE TYPE t AS ENUM (); END $$", "nothing");
    row(postgres, "DO $$ BEGIN DELETE FROM a; END $$", "changes");
    // Of the names in a block, the one with a schema is told: s.b appears, a does not.
    row(postgres, "DO $x$ BEGIN DELETE FROM a; ALTER TABLE s.b ADD c int; END $x$", "changes; s.b");
    row(postgres, "EXPLAIN ANALYZE DELETE FROM s.a", "changes s.a");
    row(postgres, "ALTER TABLE a ATTACH PARTITION b DEFAULT", "extends a; b, copies");
    row(postgres, "ALTER TABLE ONLY a ALTER COLUMN b SET DEFAULT 1", "extends a");
    row(postgres, "ALTER TABLE a ALTER b TYPE int", "changes a");
    row(postgres, "ALTER PUBLICATION a OWNER TO b", "nothing");
    row(postgres, "ALTER TABLE a SET SCHEMA s", "changes a; s, copies");
    // The c comes from the text inside nextval. The type e.f and the referenced g.h, which both
    // carry a schema, are not listed.
    row(postgres, "CREATE TABLE a (b int DEFAULT nextval('c'::regclass), d e.f REFERENCES g.h)",
        "makes a; c");
    // One statement with three actions gets one kind. ADD and SET DEFAULT would extend, DROP f
    // changes, and the stronger one is told.
    row(postgres, "ALTER TABLE a (b) ADD c int, ALTER d SET DEFAULT nextval('e'), DROP f",
        "changes a; e");
    row(postgres, "COMMENT ON COLUMN s.a.b IS 'x'", "nothing; s.a");
    row(postgres, "GRANT SELECT ON ALL TABLES IN SCHEMA s TO x", "nothing; s");
    row(postgres, "SET search_path = s, public", "nothing, leads to s");
    row(postgres, "CREATE TRIGGER t AFTER INSERT OR UPDATE OF b ON a EXECUTE FUNCTION f()",
        "makes t; a");
    row(EngineId::MySql, "REPLACE INTO a VALUES (1)", "changes a");
    row(EngineId::MySql, "DROP DATABASE IF EXISTS a", "drops a");
    row(EngineId::MySql, "INSERT INTO a VALUES (1) ON DUPLICATE KEY UPDATE b = 2", "changes a");
    // The alias x is traced back to a, and the joined b is listed as well, though the statement
    // deletes from x.
    row(EngineId::MySql, "DELETE x FROM a x LEFT JOIN b ON c = d", "changes a b");
    // Compare the row below: the same MODIFY without AUTO_INCREMENT on the column is a change,
    // whatever table option follows.
    row(EngineId::MySql, "ALTER TABLE a MODIFY b int AUTO_INCREMENT, AUTO_INCREMENT = 5",
        "extends a");
    row(EngineId::MySql, "ALTER TABLE a MODIFY b int, AUTO_INCREMENT = 5", "changes a");
    row(EngineId::Sqlite,
        "WITH c AS (SELECT 1) INSERT INTO a SELECT * FROM c ON CONFLICT DO UPDATE SET b = 1",
        "changes a, copies");
    row(EngineId::MySql, "DELETE FROM a, b USING a JOIN b ON c = d", "changes a b");
    row(EngineId::MySql, "UPDATE a x JOIN (SELECT 1) y, b z SET z.c = 1", "changes a b");
    row(EngineId::MySql, "SET @a = b(1), c = CONCAT(2)", "changes");
    row(EngineId::MySql, "SET @a = CONCAT(LAST_INSERT_ID(), 'x')", "nothing");
    row(EngineId::MySql, "ALTER IGNORE TABLE a ADD UNIQUE (b)", "changes a");
    row(EngineId::MySql, "/*!50001 CREATE DEFINER=`u`@`h` */ /*!50001 VIEW `v` AS SELECT 1 */",
        "makes v");
    row(EngineId::MySql, "SET STATEMENT a = 1 FOR DELETE FROM b", "changes b");
    row(EngineId::MySql, "CREATE OR REPLACE TABLE a (b INT)", "drops a");
    row(EngineId::MySql, "CHANGE MASTER TO MASTER_LOG_POS = 1", "extends");
    row(EngineId::MySql, "RENAME TABLE a TO b", "changes, copies");
    row(EngineId::MySql, "/*!40000 ALTER TABLE a DISABLE KEYS */", "extends a");
    row(EngineId::Sqlite, "INSERT OR REPLACE INTO a VALUES (1)", "changes a");
    row(EngineId::Sqlite, "DELETE FROM sqlite_sequence", "nothing");
    row(EngineId::Sqlite, "VACUUM", "extends");
    row(EngineId::Sqlite, "VACUUM INTO 'a'", "extends, copies");
    row(EngineId::Sqlite, "DELETE FROM sqlite_master", "changes sqlite_master");
    row(EngineId::SqlServer, "IF OBJECT_ID('a') IS NOT NULL DROP TABLE [dbo].[a]", "drops dbo.a");
    // T-SQL needs no semicolon between statements. With a second one in the same text, the effect
    // is a change without an object, and the table a moves to the others.
    row(EngineId::SqlServer, "CREATE TABLE a (b int) DELETE FROM c", "changes; a");
    row(EngineId::SqlServer, "UPDATE x SET b = 1 FROM a x", "changes");
    row(EngineId::SqlServer, "DELETE a WHERE b IN (SELECT c FROM d)", "changes a");
    row(EngineId::SqlServer, "EXEC clean", "changes");
    row(EngineId::SqlServer, "PRINT 'a' DELETE FROM b", "changes");
    row(EngineId::SqlServer, "SET NOCOUNT ON TRUNCATE TABLE b", "changes");
    row(EngineId::SqlServer, "INSERT INTO a VALUES (1) UPDATE b SET c = 1", "changes; a");
    row(EngineId::SqlServer, "IF 1 = 1 DROP TABLE a DROP TABLE b", "changes; a");
    // The ON DELETE CASCADE of a foreign key is a property of the key: it neither deletes now nor
    // sets the flag for cascading.
    row(EngineId::SqlServer, "ALTER TABLE a ADD FOREIGN KEY (b) REFERENCES c (d) ON DELETE CASCADE",
        "extends a; c");
    row(EngineId::SqlServer, "CREATE PROCEDURE a AS DELETE FROM b", "makes a");
    row(EngineId::Oracle, "BEGIN clean; END;", "changes");
    // The text given to EXECUTE IMMEDIATE is read as a statement of its own. Oracle folds unquoted
    // names to upper case, hence A.
    row(EngineId::Oracle,
        "BEGIN EXECUTE IMMEDIATE 'DROP TABLE a'; EXCEPTION WHEN OTHERS THEN NULL; END;", "drops A");
}

void TestScriptEffect::tellsWhatAStatementDoes()
{
    QFETCH(EngineId, engine);
    QFETCH(QByteArray, statement);
    const StatementEffect effect = effectOf({engine}, statement);
    // Puts a space in front of each name, so an empty list adds nothing: a and s.B give " a s.B",
    // which follows the kind directly.
    const auto namesOf = [](const QList<NamedObject> &objects) {
        QString names;
        for (const NamedObject &object : objects)
            names
                += ' ' + (object.schema.isEmpty() ? QString() : object.schema + '.') + object.name;
        return names;
    };
    // Indexed with effect.kind, so the words have to stand in the order of the enumerators'
    // values. A new kind needs its word at the same place, or later ones are told wrongly.
    static const QStringList kinds{"nothing", "makes", "fills", "extends", "drops", "changes"};
    QString told = kinds[effect.kind] + namesOf(effect.objects);
    if (!effect.others.isEmpty())
        told += ';' + namesOf(effect.others);
    if (effect.copiesRows)
        told += ", copies";
    if (effect.cascades)
        told += ", cascades";
    if (effect.dropsMore)
        told += ", more";
    if (!effect.place.isEmpty())
        told += ", leads to " + effect.place;
    QTEST(told, "effect");
}

QTEST_GUILESS_MAIN(TestScriptEffect)
#include "tst_script_effect.moc"
