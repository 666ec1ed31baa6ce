/*
 * Checks how Oracle statement text is read and how blocks of rows are written for it, with no
 * server involved. Two table-driven tests feed SQL to the parsers of SelectSource and
 * CompiledObject and flatten the result into a short string, so that a refusal is an empty one.
 * The others hand a built ResultTable to oracleRowBlock and check the generated line, then the way
 * back from a line number in a server message to the row it came from.
 */
#include "engines/oracle/compiled_object.h"
#include "engines/oracle/oracle_rows.h"
#include "engines/oracle/select_source.h"

#include <QTest>

using namespace Qt::StringLiterals;

class TestOracleStatements : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void findsTheOneTableOfASelect_data();
    void findsTheOneTableOfASelect();
    void knowsWhatAStatementCompiles_data();
    void knowsWhatAStatementCompiles();
    void writesRowsInBlocks_data();
    void writesRowsInBlocks();
    void namesTheRowThatABlockFailedAt();
};

// The SQL itself is the row's tag, which the test reads back with currentDataTag(). Two rows with
// the same statement could not be told apart, and the text has to stay within Latin-1.
void TestOracleStatements::findsTheOneTableOfASelect_data()
{
    QTest::addColumn<QString>("source"); // the table and its columns; "-": computed
    const auto row = [](const char *sql, const char *source) {
        QTest::newRow(sql) << QString::fromLatin1(source);
    };
    row("SELECT * FROM emp", "EMP *");
    // Unquoted names are folded to upper case, quoted ones keep theirs: hr."Emp" gives HR.Emp.
    // What counts is the table's column and not its alias, so label yields Name and pay yields
    // SAL. The second table inside the WHERE subquery does not matter.
    row("select id, \"Name\" label, e.sal AS pay from hr.\"Emp\" e where id in (select 1 from d)",
        "HR.Emp ID Name SAL");
    row("SELECT e.*, sal * 2, UPPER(name) name, 'x' FROM emp e ORDER BY id FETCH FIRST 5 ROWS ONLY",
        "EMP * - - -");
    row("SELECT id + 1 id FROM emp;", "EMP -"); // the alias is no key
    // The rows of these come from several tables, are merged or made by something else, or belong
    // to a remote or past state; the last two break off early. Expected is no source at all, not a
    // partial one.
    for (const char *several :
         {"SELECT * FROM emp, dept", "SELECT * FROM emp JOIN dept ON 1 = 1",
          "SELECT DISTINCT id FROM emp", "SELECT id FROM emp GROUP BY id",
          "SELECT id FROM emp UNION ALL SELECT id FROM dept", "SELECT * FROM (SELECT * FROM emp)",
          "SELECT * FROM emp@far", "SELECT * FROM emp AS OF TIMESTAMP SYSDATE - 1",
          "SELECT * FROM TABLE(f())", "WITH e AS (SELECT 1 FROM dual) SELECT * FROM e",
          "SELECT id FROM emp CONNECT BY PRIOR id = boss", "SELECT", "SELECT * FROM"})
        row(several, "");
}

void TestOracleStatements::findsTheOneTableOfASelect()
{
    // Without a source the text stays empty, which is what the refused statements expect.
    const auto source = SelectSource::fromText(QString::fromLatin1(QTest::currentDataTag()));
    QString text;
    if (source) {
        text = source->schema.isEmpty() ? source->table : source->schema + u'.' + source->table;
        for (const SelectSource::Item &item : source->items) {
            text += u' ';
            text += item.isEveryColumn ? u"*"_s : item.column.isEmpty() ? u"-"_s : item.column;
        }
    }
    QTEST(text, "source");
}

void TestOracleStatements::knowsWhatAStatementCompiles_data()
{
    QTest::addColumn<QString>("object");
    const auto row = [](const char *sql, const char *object) {
        QTest::newRow(sql) << QString::fromLatin1(object);
    };
    // Nothing stands before the dot when the statement names no schema: PAY belongs to whatever
    // schema is current.
    row("create or replace procedure pay(a NUMBER) as begin null; end;", "PROCEDURE .PAY");
    row("CREATE OR REPLACE FORCE EDITIONABLE VIEW hr.\"Staff\" AS SELECT 1 a FROM dual",
        "VIEW HR.Staff");
    row("CREATE PACKAGE BODY p AS END;", "PACKAGE BODY .P");
    row("ALTER TRIGGER hr.t COMPILE", "TRIGGER HR.T");
    // COMPILE BODY still names the package as the object and reports the body through withBody,
    // while CREATE PACKAGE BODY has a type of its own.
    row("ALTER PACKAGE hr.p COMPILE BODY", "PACKAGE HR.P and its body");
    row("ALTER PACKAGE p COMPILE SPECIFICATION", "PACKAGE .P");
    row("CREATE FUNCTION IF NOT EXISTS f RETURN NUMBER AS BEGIN RETURN 1; END;", "FUNCTION .F");
    row("CREATE TABLE t (a NUMBER)", "");
    row("DROP VIEW v", "");
    row("CREATE VIEW", "");
}

void TestOracleStatements::knowsWhatAStatementCompiles()
{
    const auto object = CompiledObject::fromText(QString::fromLatin1(QTest::currentDataTag()));
    QTEST(object ? object->type + u' ' + object->schema + u'.' + object->name
                  + (object->withBody ? " and its body" : "")
                 : QString(),
          "object");
}

static std::shared_ptr<const ResultTable> someRows(int count)
{
    ResultTableBuilder rows({{.name = "id"}, {.name = "note"}});
    for (int i = 0; i < count; ++i) {
        rows.addInt(0, i);
        // Row 1 holds a line break, so its statement covers two lines of the block and shifts the
        // rows behind it; the quote in the others has to be doubled.
        rows.addBytes(1, ValueKind::Text, i == 1 ? "two\nlines" : "it's");
        rows.endRow();
    }
    return rows.take();
}

void TestOracleStatements::writesRowsInBlocks_data()
{
    QTest::addColumn<InsertMode>("mode");
    QTest::addColumn<QString>("line");
    const QString insert
        = u"INSERT INTO \"HR\".\"T\" (\"ID\", \"NOTE\") VALUES (0, 'it''s'); n := n + 1;"_s;
    QTest::newRow("append") << InsertMode::Append << insert;
    // The counter stands in the same inner block as the INSERT, so a duplicate key jumps over it
    // and n counts just the rows that were written.
    QTest::newRow("ignore") << InsertMode::Ignore
                            << u"BEGIN "_s + insert
            + u" EXCEPTION WHEN DUP_VAL_ON_INDEX THEN NULL; END;"_s;
    // The UPDATE comes first; SQL%ROWCOUNT tells whether it met a row with that key, and the
    // INSERT runs if it did not.
    QTest::newRow("update") << InsertMode::Update
                            << u"UPDATE \"HR\".\"T\" SET \"NOTE\" = 'it''s' WHERE \"ID\" = 0; "
                               "IF SQL%ROWCOUNT > 0 THEN n := n + 1; ELSE "_s
            + insert + u" END IF;"_s;
}

void TestOracleStatements::writesRowsInBlocks()
{
    QFETCH(InsertMode, mode);
    const InsertTarget target{
        .schema = "HR", .table = "T", .columns = {"ID", "NOTE"}, .key = {"ID"}, .mode = mode};
    const OracleRowBlock block = oracleRowBlock(target, {"NUMBER", "VARCHAR2"}, *someRows(1), 0);
    QTEST(block.sql.split(u'\n').value(2), "line");
    QCOMPARE(block.rows, 1);
}

void TestOracleStatements::namesTheRowThatABlockFailedAt()
{
    const InsertTarget target{.schema = "HR", .table = "T", .columns = {"ID", "NOTE"}};
    const auto rows = someRows(1000);
    const OracleRowBlock block = oracleRowBlock(target, {"NUMBER", "VARCHAR2"}, *rows, 0);
    // A block takes as many rows as it sees fit and tells their number; 1000 must be too many for
    // one.
    QVERIFY(block.rows > 100 && block.rows < 1000);
    const auto refused = [&block](int line) {
        return block.refusedRow(u"ORA-00001: unique constraint violated\n"
                                "ORA-06512: at line %1"_s.arg(line));
    };
    QCOMPARE(refused(3), 0);
    QCOMPARE(refused(4), 1);
    QCOMPARE(refused(5), 1); // its second line
    QCOMPARE(refused(6), 2);
    QCOMPARE(block.refusedRow(u"ORA-00942"_s), -1);
    const QString german = u"ORA-20001: 5\nORA-06512: in \"HR.CHECKS\", Zeile 9\n"
                           "ORA-06512: in Zeile 4"_s;
    QCOMPARE(block.refusedRow(german), 1);
    QCOMPARE(OracleRowBlock::withoutLine(german), german.section(u'\n', 0, 1));
}

QTEST_APPLESS_MAIN(TestOracleStatements)

#include "tst_oracle_statements.moc"
