/*
 * Compares the scripts that the designer writes for Oracle with their full expected text, without
 * a server. Each row of changesNothingElse holds an edit, which is applied to a draft of the table
 * from orders(); the script built from the definition and the edited draft has to match letter for
 * letter. The expected text then goes through splitScript(), which has to find its statements and
 * blocks as single pieces. The other tests cover a new table and the choices that are offered for
 * a column.
 */
#include "designer/column_edits.h"
#include "sql/script.h"

#include <QTest>

using namespace Qt::StringLiterals;

// The scripts for a server that cannot be had here, by their text.
class TestOracleScript : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void changesNothingElse_data();
    void changesNothingElse();
    void createsATable();
    void offersWhatTheServerCanDo();
};

static const DesignedServer server{.dialect = {EngineId::Oracle}};

// The quote in the table's name has to come out doubled, as "o""r". Column b is in U1 alone, in U2
// with T and in F1, so that one edit of it touches several keys.
static TableDefinition orders()
{
    TableDefinition table{.schema = u"HR"_s, .name = u"o\"r"_s, .comment = u"old"_s};
    const auto column = [](const char *name, const char *type) {
        return ColumnDefinition{.name = QString::fromLatin1(name),
                                .type = QString::fromLatin1(type)};
    };
    table.columns = {column("ID", "NUMBER"), column("T", "VARCHAR2(20 CHAR)"),
                     column("b", "NUMBER(5)"), column("AT", "TIMESTAMP(6) WITH TIME ZONE")};
    table.columns[0].isNullable = false;
    table.columns[1].defaultValue = u"'x'"_s;
    table.primaryKey = {u"ID"_s};
    table.primaryKeyName = u"PK1"_s;
    table.uniqueKeys = {{u"U1"_s, {u"b"_s}}, {u"U2"_s, {u"b"_s, u"T"_s}}};
    ForeignKey key;
    key.name = u"F1"_s;
    key.columns = {u"b"_s};
    key.toTable = u"PARENT"_s;
    key.toColumns = {u"ID"_s};
    table.foreignKeys = {key};
    return table;
}

static ColumnDraft copyOf(const QString &column)
{
    ColumnDraft copy{.sourceName = column, .copiesRows = true, .name = u"T2"_s};
    copy.type = u"VARCHAR2(20 CHAR)"_s;
    return copy;
}

using Edit = std::function<void(TableDraft &)>;
// Lets a column of the test's data carry an edit.
Q_DECLARE_METATYPE(Edit)

void TestOracleScript::changesNothingElse_data()
{
    QTest::addColumn<Edit>("edit");
    QTest::addColumn<QString>("script");
    QTest::addColumn<QString>("trigger");
    const auto row = [](const char *name, const Edit &edit, const char *script,
                        const char *trigger = "") {
        QTest::newRow(name) << edit << QString::fromLatin1(script) << QString::fromLatin1(trigger);
    };
    row(
        "nothing", [](TableDraft &) {}, "-- No changes");
    // The type and NOT NULL are separate statements, and the default 'x' is not written since it
    // has not changed.
    row(
        "a longer text, which cannot be missing",
        [](TableDraft &table) {
            table.columns[1].type = u"VARCHAR2(50 CHAR)"_s;
            table.columns[1].notNull = true;
        },
        R"(ALTER TABLE "HR"."o""r" MODIFY "T" VARCHAR2(50 CHAR);
ALTER TABLE "HR"."o""r" MODIFY "T" NOT NULL;)");
    // The old default goes before the type changes and the new one comes behind it, so that
    // neither stands beside a type that it does not fit.
    row(
        "a type that the default does not fit",
        [](TableDraft &table) {
            table.columns[1].type = u"int"_s;
            table.columns[1].defaultValue = u"7"_s;
        },
        R"(ALTER TABLE "HR"."o""r" MODIFY "T" DEFAULT NULL;
ALTER TABLE "HR"."o""r" MODIFY "T" NUMBER(*,0);
ALTER TABLE "HR"."o""r" MODIFY "T" DEFAULT 7;)");
    row(
        "no default", [](TableDraft &table) { table.columns[1].hasDefault = false; },
        R"(ALTER TABLE "HR"."o""r" MODIFY "T" DEFAULT NULL;)");
    // The column goes first, as its statement still names the table by the old name.
    row(
        "new names",
        [](TableDraft &table) {
            table.columns[2].name = u"it's"_s;
            table.name = u"New"_s;
        },
        R"(ALTER TABLE "HR"."o""r" RENAME COLUMN "b" TO "it's";
ALTER TABLE "HR"."o""r" RENAME TO "New";)");
    // Oracle drops U1 and F1 together with b, their only column, but refuses while U2 also holds
    // T.
    row(
        "a column goes, and the key that it shares",
        [](TableDraft &table) { table.columns[2].isRemoved = true; },
        R"(ALTER TABLE "HR"."o""r" DROP CONSTRAINT "U2";
ALTER TABLE "HR"."o""r" DROP COLUMN "b";)");
    // ID keeps its NOT NULL, which the dropped key may have been the only one to give. The block
    // passes over two error codes and raises any other.
    row(
        "another key",
        [](TableDraft &table) {
            table.columns[0].isPrimaryKey = false;
            table.columns[2].isPrimaryKey = true;
        },
        R"(ALTER TABLE "HR"."o""r" DROP PRIMARY KEY;
BEGIN
  EXECUTE IMMEDIATE 'ALTER TABLE "HR"."o""r" MODIFY "ID" NOT NULL';
EXCEPTION
  WHEN OTHERS THEN
    IF SQLCODE NOT IN (-1442, -1451) THEN RAISE; END IF;
END;
/
ALTER TABLE "HR"."o""r" ADD CONSTRAINT "PK1" PRIMARY KEY ("b");)");
    // The action of a foreign key cannot be altered, so F1 is dropped and made again under its
    // name. The new keys are named after table and column: uq_o"r_AT and fk_o"r_AT.
    row(
        "references",
        [](TableDraft &table) {
            table.columns[2].onDeleteAction = u"CASCADE"_s;
            table.columns[3].isForeignKey = true;
            table.columns[3].referencedTable = u"DAYS"_s;
            table.columns[3].referencedColumn = u"DAY"_s;
            table.columns[3].onDeleteAction = u"SET NULL"_s;
            table.columns[3].unique = true;
        },
        R"(ALTER TABLE "HR"."o""r" DROP CONSTRAINT "F1";
ALTER TABLE "HR"."o""r" ADD CONSTRAINT "uq_o""r_AT" UNIQUE ("AT");
ALTER TABLE "HR"."o""r" ADD CONSTRAINT "F1" FOREIGN KEY ("b") REFERENCES "HR"."PARENT" ("ID") ON DELETE CASCADE;
ALTER TABLE "HR"."o""r" ADD CONSTRAINT "fk_o""r_AT" FOREIGN KEY ("AT") REFERENCES "HR"."DAYS" ("DAY") ON DELETE SET NULL;)");
    row(
        "a new column and no comment",
        [](TableDraft &table) {
            ColumnDraft column{.name = u"n"_s, .type = u"varchar(9)"_s};
            column.hasCheck = true;
            column.checkExpression = u"\"n\" <> '/'"_s;
            table.columns.append(column);
            table.comment.clear();
        },
        R"(ALTER TABLE "HR"."o""r"
  ADD "n" VARCHAR2(9) CHECK ("n" <> '/');
COMMENT ON TABLE "HR"."o""r" IS '';)");
    row(
        "a copied column", [](TableDraft &table) { table.columns.append(copyOf(u"T"_s)); },
        R"(ALTER TABLE "HR"."o""r"
  ADD "T2" VARCHAR2(20 CHAR) NULL;
UPDATE "HR"."o""r" SET "T2" = "T";)");
    // The trigger's name stands inside a literal, so its single quote is doubled there. Oracle
    // commits at each ALTER TRIGGER, so a failed UPDATE would leave the trigger off if the handler
    // did not turn it on before it raises the error again.
    row(
        "a copy past a trigger", [](TableDraft &table) { table.columns.append(copyOf(u"T"_s)); },
        R"(ALTER TABLE "HR"."o""r"
  ADD "T2" VARCHAR2(20 CHAR) NULL;
DECLARE
  PROCEDURE turn_triggers(way VARCHAR2) IS
  BEGIN
    EXECUTE IMMEDIATE 'ALTER TRIGGER "HR"."it''s" ' || way;
  END;
BEGIN
  turn_triggers('DISABLE');
  UPDATE "HR"."o""r" SET "T2" = "T";
  turn_triggers('ENABLE');
EXCEPTION
  WHEN OTHERS THEN
    turn_triggers('ENABLE');
    RAISE;
END;
/)",
        R"("HR"."it's")");
}

void TestOracleScript::changesNothingElse()
{
    QFETCH(Edit, edit);
    QFETCH(QString, script);
    QFETCH(QString, trigger);
    TableDefinition table = orders();
    if (!trigger.isEmpty())
        table.activeTriggers = {trigger};
    TableDraft draft = draftOf(server.dialect, table);
    edit(draft);
    QCOMPARE(buildModifyTableScript(server, table, draft), script);
    // Each statement and each block is one piece, however many semicolons it holds.
    const auto statements = script.count(u"ALTER TABLE \"HR\"."_s) - script.count(u"'ALTER TABLE"_s)
        + script.count(u"\n/"_s) + script.count(u"\nUPDATE"_s) + script.count(u"COMMENT ON"_s);
    // "-- No changes" holds none of these, but is still one piece.
    QCOMPARE(splitScript(server.dialect, script).size(), std::max<qsizetype>(1, statements));
}

void TestOracleScript::createsATable()
{
    TableDraft draft = newTableDraft(server, u"HR"_s);
    draft.name = u"a\"b"_s;
    ColumnDraft column = newColumnDraft(server.dialect);
    column.name = u"name"_s;
    column.notNull = true;
    draft.columns.append(column);
    QCOMPARE(buildCreateTableSql(server, draft),
             u"CREATE TABLE \"HR\".\"a\"\"b\" (\n"
             "  \"id\" NUMBER GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY NOT NULL,\n"
             "  \"name\" VARCHAR2(255) NOT NULL\n);"_s);
}

void TestOracleScript::offersWhatTheServerCanDo()
{
    QCOMPARE(onDeleteActions(server.dialect),
             (QStringList{u"NO ACTION"_s, u"CASCADE"_s, u"SET NULL"_s}));
    const TableDefinition table = orders();
    TableDraft draft = draftOf(server.dialect, table);
    const ColumnEdits edits(server, table, draft);
    // The column is there already as a plain NUMBER and cannot begin to count.
    QVERIFY(!edits.flag(draft.columns[0], ColumnFlag::AutoIncrement).isEnabled);
    // The (6) in the middle is no part of the type that the picker marks.
    QCOMPARE(edits.markedType(draft.columns[3]), u"TIMESTAMP WITH TIME ZONE"_s);
    edits.typeChoices(draft.columns[3]);
}

QTEST_APPLESS_MAIN(TestOracleScript)
#include "tst_oracle_script.moc"
