#include "sql/schema_statements.h"

#include <QTest>

class TestSchemaStatements : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void writesWhatFormsAskFor()
    {
        const Dialect postgres = *dialectFor(u"postgres");
        const Dialect mySql = *dialectFor(u"mysql");
        const Dialect sqlServer = *dialectFor(u"mssql");
        const QList<CopiedColumn> columns{{"a]b", CopiedColumn::Numbered, true}, {"c"}};
        const struct
        {
            QString built;
            const char *expected;
        } cases[] = {
            {buildCreateSchemaSql(postgres, u"x\"; DROP TABLE users; --"),
             R"(CREATE SCHEMA "x""; DROP TABLE users; --";)"},
            {withPassword(buildCreateSchemaSql(*dialectFor(u"oracle"), u"hr"), "tiger"),
             "CREATE USER \"HR\" IDENTIFIED BY \"tiger\";\n"
             "GRANT CONNECT, RESOURCE, CREATE SESSION TO \"HR\";\n"
             "DECLARE\n  place VARCHAR2(128) := 'USERS';\nBEGIN\n  BEGIN\n"
             "    EXECUTE IMMEDIATE 'SELECT property_value FROM database_properties "
             "WHERE property_name = ''DEFAULT_PERMANENT_TABLESPACE''' INTO place;\n"
             "  EXCEPTION WHEN OTHERS THEN NULL; -- not every user may ask\n  END;\n"
             "  EXECUTE IMMEDIATE 'ALTER USER \"HR\" QUOTA UNLIMITED ON \"' || place || '\"';\n"
             "END;\n/"},
            {withoutPassword("ALTER USER hr IDENTIFIED BY \"tiger\"", "tiger"),
             "ALTER USER hr IDENTIFIED BY \"<password>\""},
            {withoutPassword("GRANT a TO \"\"", ""), "GRANT a TO \"\""},
            {buildCreateDatabaseSql(postgres, u"Shop", u"o\"w"),
             R"(CREATE DATABASE "Shop" OWNER "o""w";)"},
            {buildCreateDatabaseSql(mySql, u"a`b", u"ignored"), "CREATE DATABASE `a``b`;"},
            {buildModifyDatabaseSql(postgres, u"a", u"b", u"c"),
             "ALTER DATABASE \"a\" RENAME TO \"b\";\nALTER DATABASE \"b\" OWNER TO \"c\";"},
            {buildModifyDatabaseSql(postgres, u"a", u"a", u"c"),
             "ALTER DATABASE \"a\" OWNER TO \"c\";"},
            {buildModifyDatabaseSql(postgres, u"a", u"a", u""), "-- No changes"},
            {buildModifyDatabaseSql(mySql, u"a", u"b", u"c"), "-- No changes"},
            {buildCreateDatabaseSql(sqlServer, u"a]b", u"s'a"),
             "CREATE DATABASE [a]]b];\nALTER AUTHORIZATION ON DATABASE::[a]]b] TO [s'a];"},
            {buildModifyDatabaseSql(sqlServer, u"a", u"b", u"c"),
             "ALTER DATABASE [a] MODIFY NAME = [b];\nALTER AUTHORIZATION ON DATABASE::[b] TO [c];"},
            {buildDuplicateTableSql(sqlServer, {"dbo", "o]r", "new", columns}),
             "SELECT * INTO [dbo].[new] FROM [dbo].[o]]r];\n"
             "ALTER TABLE [dbo].[new] ADD PRIMARY KEY ([a]]b]);"},
            {buildDuplicateTableSql(*dialectFor(u"oracle"), {"HR", "Emp", "New", columns}),
             "CREATE TABLE \"HR\".\"New\" AS SELECT \"a]b\", \"c\" FROM \"HR\".\"Emp\";\n"
             "ALTER TABLE \"HR\".\"New\" ADD PRIMARY KEY (\"a]b\");"},
        };
        for (const auto &one : cases)
            QCOMPARE(one.built, QString(one.expected));
    }

    // The stored text names the table as it was first written.
    void findsTheNameInATextOfSqlite()
    {
        for (const char *name : {"orders", "\"or\"\"ders\"", "`o(r`", "[o r]", "'o''r'"}) {
            const TableCopy copy{.schema = {},
                                 .table = "any",
                                 .newName = "copy",
                                 .columns = {{"a"}, {"b", CopiedColumn::Generated}},
                                 .storedText = QString("CREATE TABLE %1(a, b AS (a))").arg(name)};
            QCOMPARE(buildDuplicateTableSql(*dialectFor(u"sqlite"), copy),
                     "CREATE TABLE \"copy\"(a, b AS (a));\n"
                     "INSERT INTO \"copy\" (\"a\") SELECT \"a\" FROM \"any\";");
        }
    }

    void knowsWhatTheServerNeedsOrCuts()
    {
        const auto isProtected = [](const char *engine, const char *name) {
            return isProtectedSystemDatabase(*dialectFor(QString(engine)), name);
        };
        QVERIFY(isProtected("mssql", " Master "));
        QVERIFY(isProtected("mysql", "MySQL") && !isProtected("mysql", "postgres"));
        QVERIFY(isProtected("cockroachdb", "defaultdb") && !isProtected("postgres", "defaultdb"));
        QVERIFY(isProtected("yugabytedb", "yugabyte") && isProtected("yugabytedb", "template1"));
        const QString umlauts = QString(32, QChar(0xE4));
        QVERIFY(isNameTooLong(*dialectFor(u"postgres"), umlauts));
        QVERIFY(!isNameTooLong(*dialectFor(u"mysql"), umlauts + umlauts));
        QVERIFY(isNameTooLong(*dialectFor(u"mysql"), umlauts + umlauts + 'a'));
    }
};

QTEST_APPLESS_MAIN(TestSchemaStatements)
#include "tst_schema_statements.moc"
