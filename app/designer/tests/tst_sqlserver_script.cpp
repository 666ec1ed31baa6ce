/*
 * Compares the scripts for SQL Server with their full expected text, without a server. Each row of
 * changesNothingElse names an edit and the script that it has to give; the test applies the edit
 * to a fresh draft of the table from orders() and builds the script from both. A row therefore
 * fails on a statement too many as well as on a missing one.
 */
#include "designer/table_script.h"

#include <QTest>

using namespace Qt::StringLiterals;

// The scripts for a server that cannot be had here, by their text.
class TestSqlServerScript : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void changesNothingElse_data();
    void changesNothingElse();
    void createsATable();
};

static const DesignedServer server{.dialect = {EngineId::SqlServer}};

// The name holds a dot and a bracket: quoted it is [o.r]]d], one name and not two. Column b is in
// the constraint U1, the index I1 and the foreign key F1, which all have to go before it does.
static TableDefinition orders()
{
    TableDefinition table{.schema = u"dbo"_s, .name = u"o.r]d"_s, .comment = u"old"_s};
    const auto column = [](const char *name, const char *type) {
        return ColumnDefinition{.name = QString::fromLatin1(name),
                                .type = QString::fromLatin1(type)};
    };
    table.columns = {column("id", "int"), column("t", "varchar(20)"), column("b", "int"),
                     column("v", "timestamp")};
    table.columns[0].isNullable = false;
    table.columns[0].isAutoIncrement = true;
    table.columns[1].collation = u"Latin1_General_BIN2"_s;
    table.columns[1].defaultValue = u"('x')"_s;
    table.columns[1].defaultName = u"DF]1"_s;
    table.primaryKey = {u"id"_s};
    table.primaryKeyName = u"PK1"_s;
    table.uniqueKeys = {{u"U1"_s, {u"b"_s}, true}, {u"I1"_s, {u"b"_s, u"t"_s}, false}};
    ForeignKey key;
    key.name = u"F1"_s;
    key.columns = {u"b"_s};
    key.toTable = u"parent"_s;
    key.toColumns = {u"id"_s};
    table.foreignKeys = {key};
    table.activeTriggers = {u"a"_s, u"b]"_s};
    return table;
}

using Edit = std::function<void(TableDraft &)>;
Q_DECLARE_METATYPE(Edit)

void TestSqlServerScript::changesNothingElse_data()
{
    QTest::addColumn<Edit>("edit");
    QTest::addColumn<QString>("script");
    const auto row = [](const char *name, const Edit &edit, const char *script) {
        QTest::newRow(name) << edit << QString::fromLatin1(script);
    };
    row(
        "nothing", [](TableDraft &) {}, "-- No changes");
    // The default is not edited, yet it is dropped and added again around the new type. The
    // collation is written since the column would otherwise take that of the database.
    row(
        "a longer text", [](TableDraft &table) { table.columns[1].type = u"varchar(50)"_s; },
        R"(ALTER TABLE [dbo].[o.r]]d] DROP CONSTRAINT [DF]]1];
ALTER TABLE [dbo].[o.r]]d] ALTER COLUMN [t] varchar(50) COLLATE Latin1_General_BIN2 NULL;
ALTER TABLE [dbo].[o.r]]d] ADD CONSTRAINT [DF]]1] DEFAULT ('x') FOR [t];)");
    row(
        "no default", [](TableDraft &table) { table.columns[1].hasDefault = false; },
        "ALTER TABLE [dbo].[o.r]]d] DROP CONSTRAINT [DF]]1];");
    // t keeps the name of the default that it had, while b had none and gets DF_o.r]d_b, quoted as
    // a whole.
    row(
        "two defaults",
        [](TableDraft &table) {
            table.columns[1].defaultValue = u"'y'"_s;
            table.columns[2].hasDefault = true;
            table.columns[2].defaultValue = u"7"_s;
        },
        R"(ALTER TABLE [dbo].[o.r]]d] DROP CONSTRAINT [DF]]1];
ALTER TABLE [dbo].[o.r]]d] ADD CONSTRAINT [DF]]1] DEFAULT 'y' FOR [t];
ALTER TABLE [dbo].[o.r]]d] ADD CONSTRAINT [DF_o.r]]d_b] DEFAULT 7 FOR [b];)");
    // The column is renamed while the table still has its old name.
    row(
        "new names",
        [](TableDraft &table) {
            table.columns[2].name = u"it's"_s;
            table.name = u"new"_s;
        },
        R"(EXEC sp_rename '[dbo].[o.r]]d].[b]', 'it''s', N'COLUMN';
EXEC sp_rename '[dbo].[o.r]]d]', 'new';)");
    row(
        "a column goes with its keys", [](TableDraft &table) { table.columns[2].isRemoved = true; },
        R"(ALTER TABLE [dbo].[o.r]]d] DROP CONSTRAINT [F1];
ALTER TABLE [dbo].[o.r]]d] DROP CONSTRAINT [U1];
DROP INDEX [I1] ON [dbo].[o.r]]d];
ALTER TABLE [dbo].[o.r]]d] DROP COLUMN [b];)");
    // The copy takes the collation of t although the draft names none. GO stands before the
    // UPDATE, as t2 is unknown in the batch that adds it.
    row(
        "a copied column",
        [](TableDraft &table) {
            ColumnDraft copy{.name = u"t2"_s, .type = u"varchar(20)"_s};
            copy.sourceName = u"t"_s;
            copy.copiesRows = true;
            table.columns.append(copy);
        },
        R"(ALTER TABLE [dbo].[o.r]]d]
  ADD [t2] varchar(20) COLLATE Latin1_General_BIN2 NULL;
GO
ALTER TABLE [dbo].[o.r]]d] DISABLE TRIGGER [a], [b]]];
UPDATE [dbo].[o.r]]d] SET [t2] = [t];
ALTER TABLE [dbo].[o.r]]d] ENABLE TRIGGER [a], [b]]];)");
    // A backslash before a line break joins the lines in a T-SQL literal, and both would be lost.
    // The text is therefore cut between them and put together in a variable, as an argument of
    // EXEC cannot be an expression.
    row(
        "a comment that no plain text can hold",
        [](TableDraft &table) { table.comment = u"C:\\\nD:"_s; },
        R"(DECLARE @text nvarchar(4000) = (CAST('C:\' AS varchar(max)) + '
D:');
EXEC sp_updateextendedproperty @name = 'MS_Description', @value = @text, @level0type = N'SCHEMA', )"
        "@level0name = 'dbo', @level1type = N'TABLE', @level1name = 'o.r]d';");
    // Dropping the property takes no @value.
    row(
        "no comment", [](TableDraft &table) { table.comment.clear(); },
        "EXEC sp_dropextendedproperty @name = 'MS_Description', @level0type = N'SCHEMA', "
        "@level0name = 'dbo', @level1type = N'TABLE', @level1name = 'o.r]d';");
}

void TestSqlServerScript::changesNothingElse()
{
    QFETCH(Edit, edit);
    const TableDefinition table = orders();
    TableDraft draft = draftOf(server.dialect, table);
    edit(draft);
    // QTEST compares with the data column named here, so the script needs no QFETCH.
    QTEST(buildModifyTableScript(server, table, draft), "script");
}

void TestSqlServerScript::createsATable()
{
    TableDraft draft = newTableDraft(server, u"dbo"_s);
    draft.name = u"a]b"_s;
    ColumnDraft column = newColumnDraft(server.dialect);
    column.name = u"name"_s;
    column.notNull = true;
    draft.columns.append(column);
    QCOMPARE(buildCreateTableSql(server, draft),
             u"CREATE TABLE [dbo].[a]]b] (\n  [id] int IDENTITY(1,1) PRIMARY KEY NOT NULL,\n"
             "  [name] varchar(255) NOT NULL\n);"_s);
}

QTEST_APPLESS_MAIN(TestSqlServerScript)
#include "tst_sqlserver_script.moc"
