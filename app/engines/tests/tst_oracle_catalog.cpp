/*
 * A real OracleAdapter connects over the local network to an OraclePeer that plays the server and
 * answers catalog queries from the tables filled by the script below. Each test gets a fresh pair
 * of them from init(), asks the adapter and waits for the reply with awaited(). Functions given to
 * readCatalog() receive the catalog and an open session, so several questions can share one call.
 * The expected values follow from rows of the script, so a change there usually needs one in the
 * tests as well.
 */
#include "engines/oracle/oracle_adapter.h"
#include "oracle_peer.h"
#include "oracle_tables.h"
#include "testing/fixtures/awaited.h"

#include <QTest>

using namespace Qt::StringLiterals;

// Two tables with a key between them, a view, a sequence and a procedure with an error.
static constexpr char shop[] = R"(
INSERT INTO all_users VALUES ('SYS', 'Y'), ('SCOTT', 'N'), ('app', 'N');
INSERT INTO all_tables (owner, table_name) VALUES ('SCOTT', 'DEPT'), ('SCOTT', 'Emp'), ('SYS', 'OBJ$');
INSERT INTO all_tables (owner, table_name, nested) VALUES ('SCOTT', 'CALLS', 'YES');
INSERT INTO all_views VALUES ('SCOTT', 'STAFF', 'SELECT "Name" FROM "Emp"');
INSERT INTO all_sequences VALUES ('SCOTT', 'ORDERS', 1, 9999, 1, 'N', 'N', 20, 41),
    ('SCOTT', 'ISEQ$$_77', 1, 9999, 1, 'N', 'N', 20, 1);
INSERT INTO all_objects (owner, object_name, object_type) VALUES ('SCOTT', 'DEPT', 'TABLE'),
    ('SCOTT', 'Emp', 'TABLE'), ('SCOTT', 'STAFF', 'VIEW'), ('SCOTT', 'ORDERS', 'SEQUENCE'),
    ('SCOTT', 'PAY', 'PROCEDURE'), ('SCOTT', 'FAR', 'DATABASE LINK'), ('SCOTT', 'DEPT_PK', 'INDEX'),
    ('SCOTT', 'MLOG$_DEPT', 'TABLE'),
    ('SCOTT', 'CALLS', 'TABLE'), ('SCOTT', 'BOARD', 'VIEW'), ('SCOTT', 'TOTALS', 'MATERIALIZED VIEW'),
    ('SCOTT', 'FROZEN', 'MATERIALIZED VIEW');
INSERT INTO all_mviews VALUES ('SCOTT', 'TOTALS', 'FORCE'), ('SCOTT', 'FROZEN', 'NEVER');
INSERT INTO all_tab_cols (owner, table_name, column_name, data_type, data_length, data_precision,
    data_scale, char_length, char_used, nullable, column_id, default_length, data_default,
    identity_column) VALUES
    ('SCOTT', 'DEPT', 'ID', 'NUMBER', 22, NULL, 0, 0, NULL, 'N', 1, 30, '"SCOTT"."ISEQ$$_77"', 'YES'),
    ('SCOTT', 'DEPT', 'TITLE', 'VARCHAR2', 80, NULL, NULL, 20, 'C', 'Y', 2, 6, '''new'' ', 'NO'),
    ('SCOTT', 'Emp', 'Name', 'VARCHAR2', 30, NULL, NULL, 30, 'B', 'N', 1, NULL, NULL, 'NO'),
    ('SCOTT', 'Emp', 'DEPT', 'NUMBER', 22, 10, 0, 0, NULL, 'Y', 2, NULL, NULL, 'NO'),
    ('SCOTT', 'STAFF', 'Name', 'VARCHAR2', 30, NULL, NULL, 30, 'B', 'N', 1, NULL, NULL, 'NO');
INSERT INTO all_tab_cols (owner, table_name, column_name, data_type, data_length, hidden_column,
    user_generated) VALUES ('SCOTT', 'Emp', 'PAY', 'NUMBER', 22, 'YES', 'YES'),
    ('SCOTT', 'Emp', 'SYS_NC1$', 'NUMBER', 22, 'YES', 'NO'),
    ('SCOTT', 'Emp', 'SYS_C00004_24031512:30:01$', 'NUMBER', 22, 'YES', 'YES');
INSERT INTO all_constraints VALUES
    ('SCOTT', 'DEPT_PK', 'P', 'DEPT', NULL, NULL, NULL, NULL, 'ENABLED', 'DEPT_PK'),
    ('SCOTT', 'EMP_PK', 'P', 'Emp', NULL, NULL, NULL, NULL, 'ENABLED', 'EMP_PK'),
    ('SCOTT', 'SYS_C1', 'C', 'Emp', '"Name" IS NOT NULL', NULL, NULL, NULL, 'ENABLED', NULL),
    ('SCOTT', 'LONG_NAME', 'C', 'Emp', 'LENGTH("Name") > 1', NULL, NULL, NULL, 'ENABLED', NULL),
    ('SCOTT', 'EMP_DEPT', 'R', 'Emp', NULL, 'SCOTT', 'DEPT_PK', 'CASCADE', 'ENABLED', NULL),
    ('SCOTT', 'DEPT_BOTH', 'U', 'DEPT', NULL, NULL, NULL, NULL, 'ENABLED', 'DEPT_BOTH'),
    ('SCOTT', 'EMP_TWO', 'R', 'Emp', NULL, 'SCOTT', 'DEPT_BOTH', 'NO ACTION', 'ENABLED', NULL),
    ('SCOTT', 'EMP_FAR', 'R', 'Emp', NULL, 'HIDDEN', 'FAR_PK', 'NO ACTION', 'ENABLED', NULL);
INSERT INTO all_cons_columns VALUES ('SCOTT', 'DEPT_PK', 'DEPT', 'ID', 1),
    ('SCOTT', 'EMP_PK', 'Emp', 'Name', 1), ('SCOTT', 'EMP_DEPT', 'Emp', 'DEPT', 1),
    ('SCOTT', 'DEPT_BOTH', 'DEPT', 'ID', 2), ('SCOTT', 'DEPT_BOTH', 'DEPT', 'TITLE', 1),
    ('SCOTT', 'EMP_TWO', 'Emp', 'DEPT', 2), ('SCOTT', 'EMP_TWO', 'Emp', 'Name', 1);
INSERT INTO all_indexes (owner, index_name, table_owner, table_name) VALUES
    ('SCOTT', 'DEPT_PK', 'SCOTT', 'DEPT'), ('SCOTT', 'DEPT_TITLE', 'SCOTT', 'DEPT');
INSERT INTO all_tab_comments VALUES ('SCOTT', 'DEPT', 'Who works where');
INSERT INTO all_col_comments VALUES ('SCOTT', 'DEPT', 'TITLE', 'As on the door');
INSERT INTO all_tab_identity_cols VALUES ('SCOTT', 'DEPT', 'ID', 'ALWAYS');
INSERT INTO all_source VALUES ('SCOTT', 'PAY', 'PROCEDURE', 1, 'procedure pay as' || char(10)),
    ('SCOTT', 'PAY', 'PROCEDURE', 2, 'begin nothing; end;');
INSERT INTO all_errors VALUES ('SCOTT', 'PAY', 'PROCEDURE', 1, 2, 7,
    'PLS-00201: identifier ''NOTHING'' must be declared', 'ERROR');
INSERT INTO all_triggers (owner, trigger_name, table_owner, base_object_type, table_name)
    VALUES ('SCOTT', 'AT_LOGON', 'SCOTT', 'SCHEMA', NULL),
    ('SCOTT', 'ON_BOARD', 'SCOTT', 'VIEW', 'BOARD');
INSERT INTO all_dependencies VALUES ('SCOTT', 'STAFF', 'VIEW', 'SCOTT', 'Emp', 'TABLE');
INSERT INTO texts VALUES
    ('DDL', 'TABLE', 'DEPT', 'SCOTT', 'CREATE TABLE "SCOTT"."DEPT" ("ID" NUMBER GENERATED ALWAYS AS IDENTITY);'),
    ('DDL', 'INDEX', 'DEPT_TITLE', 'SCOTT', 'CREATE INDEX "DEPT_TITLE" ON "DEPT" ("TITLE");'),
    ('DEPENDENT_DDL', 'COMMENT', 'DEPT', 'SCOTT', 'COMMENT ON TABLE "DEPT" IS ''Who'';'),
    ('DDL', 'SEQUENCE', 'ORDERS', 'SCOTT', 'CREATE SEQUENCE "ORDERS";'),
    ('DDL', 'VIEW', 'BOARD', 'SCOTT', 'CREATE VIEW "BOARD" AS SELECT 1 x FROM dual -- one;'),
    ('DEPENDENT_DDL', 'TRIGGER', 'BOARD', 'SCOTT', 'CREATE TRIGGER "ON_BOARD" INSTEAD OF' || char(10) || '/'),
    ('DDL', 'TRIGGER', 'AT_LOGON', 'SCOTT', 'CREATE TRIGGER "AT_LOGON" AFTER LOGON' || char(10) || '/'),
    ('DDL', 'MATERIALIZED_VIEW', 'TOTALS', 'SCOTT', 'CREATE MATERIALIZED VIEW "TOTALS";'),
    ('DDL', 'MATERIALIZED_VIEW', 'FROZEN', 'SCOTT', 'CREATE MATERIALIZED VIEW "FROZEN";');
)";

class TestOracleCatalog : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void init();
    void cleanup();
    void listsWhatStandsInTheService();
    void describesColumnsAndKeys();
    void readsAllThatThereIsOfATable();
    void findsTheTableBehindAResult();
    void tellsWhatWasCompiledWithErrors();
    void takesTextsFromTheServerOrRebuildsThem();

private:
    // The adapter is connected to the peer and has to go first. Declared in this order, the
    // members are also destroyed that way.
    std::unique_ptr<OraclePeer> m_peer;
    std::unique_ptr<DatabaseAdapter> m_adapter;
};

void TestOracleCatalog::init()
{
    // The peer has to be there first, since connect() asks it for its port.
    m_peer = std::make_unique<OraclePeer>(OraclePeer::Behaviour(), OracleTables(shop));
    m_adapter = std::make_unique<OracleAdapter>(EngineType(EngineType::Oracle).row());
    awaited(m_adapter->connect({.host = u"127.0.0.1"_s,
                                .port = m_peer->port(),
                                .database = u"shop"_s,
                                .username = u"scott"_s,
                                .password = u"tiger"_s}));
}

void TestOracleCatalog::cleanup()
{
    // The adapter closes its connection while the other end still exists.
    m_adapter.reset();
    m_peer.reset();
}

static QString namesOf(const QList<SchemaObject> &objects)
{
    QStringList names;
    for (const SchemaObject &object : objects)
        names.append(object.name);
    return names.join(u' ');
}

void TestOracleCatalog::listsWhatStandsInTheService()
{
    QCOMPARE(awaited(m_adapter->listDatabases()), QStringList{"shop"});
    // The order ignores case, or app would stand behind the names in capitals.
    QCOMPARE(awaited(m_adapter->listSchemas("shop")), QStringList({"app", "SCOTT", "SYS"}));
    // The first entry has the schemas of users, without SYS, which the script marks with Y. Then
    // one entry follows for each kind of object, in the order of objectKinds().
    const auto read = [](const EngineCatalog &catalog, EngineSession &session) {
        QStringList lists{catalog.userSchemas(session, {}).join(u' ')};
        for (const ObjectKind kind : objectKinds({EngineId::Oracle}))
            lists.append(namesOf(catalog.objects(session, {"SCOTT"}, {kind})));
        return lists;
    };
    // The nested table CALLS is not listed, nor is the sequence ISEQ$$_77, which only serves the
    // identity column of DEPT.
    QCOMPARE(awaited(m_adapter->readCatalog("shop", read)),
             QStringList({"app SCOTT", "DEPT Emp", "STAFF", "ORDERS", "PAY"}));
    // The server takes lists of a thousand.
    const QString owners = isAnyOf({EngineId::Oracle}, "owner", QStringList(1001, "A"));
    // 1001 names make one list of a thousand and one of a single name. The parentheses around both
    // keep the OR together when further conditions are joined with AND.
    QVERIFY(owners.startsWith(u"(owner IN ('A', 'A'") && owners.endsWith(u" OR owner IN ('A'))"));
}

void TestOracleCatalog::describesColumnsAndKeys()
{
    const auto columns = awaited(m_adapter->listColumns("shop", "SCOTT", "DEPT"));
    QCOMPARE(columns.size(), 2);
    // The default of ID is its own sequence, so the column counts as filled automatically.
    QVERIFY(columns[0].isPrimaryKey && columns[0].isAutomatic && !columns[0].isNullable);
    // A scale of 0 without a precision is an integer of any size, which Oracle writes with an
    // asterisk.
    QCOMPARE(columns[0].fullType, u"NUMBER(*,0)"_s);
    // The column takes 80 bytes but was declared as 20 characters, and C in char_used says that
    // the characters count.
    QCOMPARE(columns[1].fullType, u"VARCHAR2(20 CHAR)"_s);
    // The server keeps the default as it was typed, here with a blank at its end that has to go.
    QCOMPARE(columns[1].defaultValue, u"'new'"_s);
    QVERIFY(awaited(m_adapter->listColumns("shop", "SCOTT", "Emp")).at(1).isForeignKey);
    QVERIFY(awaited(m_adapter->listColumns("shop", "SCOTT", "EMP")).isEmpty()); // another name
    // Both foreign keys of Emp point to DEPT. The question about the whole schema adds no more, as
    // these keys lie within SCOTT themselves.
    const auto read = [](const EngineCatalog &catalog, EngineSession &session) {
        return catalog.takenAlong(session, {ObjectKind::Table, "SCOTT", "DEPT"}).keys()
            + catalog.takenAlong(session, {ObjectKind::Other, "SCOTT"}).keys();
    };
    QCOMPARE(
        awaited(m_adapter->readCatalog("shop", read)),
        QStringList({"foreign key EMP_DEPT of SCOTT.Emp", "foreign key EMP_TWO of SCOTT.Emp"}));
}

void TestOracleCatalog::readsAllThatThereIsOfATable()
{
    const auto read = [](const EngineCatalog &catalog, EngineSession &session) {
        return QList<TableDefinition>{catalog.readTable(session, {"SCOTT", "DEPT"}),
                                      catalog.readTable(session, {"SCOTT", "Emp"})};
    };
    const QList<TableDefinition> tables = awaited(m_adapter->readCatalog("shop", read));
    QCOMPARE(tables[0].comment, u"Who works where"_s);
    QCOMPARE(tables[0].columns[0].identity, u"ALWAYS"_s);
    QCOMPARE(tables[0].columns[1].comment, u"As on the door"_s);
    QCOMPARE(tables[0].primaryKeyName, u"DEPT_PK"_s);
    QCOMPARE(tables[1].foreignKeys.size(), 2); // one leads to a table that this user may not see
    // The script inserts position 2 before position 1, so the columns must be sorted by position.
    // Name then pairs with TITLE and DEPT with ID; any other order would join the wrong columns.
    QCOMPARE(tables[1].foreignKeys[1].columns, QStringList({"Name", "DEPT"}));
    QCOMPARE(tables[1].foreignKeys[1].toColumns, QStringList({"TITLE", "ID"}));
    const ForeignKey &key = tables[1].foreignKeys.first();
    QCOMPARE(key.toTable, u"DEPT"_s);
    QCOMPARE(key.toColumns, QStringList{"ID"});
    QCOMPARE(key.onDelete, u"CASCADE"_s);
}

void TestOracleCatalog::findsTheTableBehindAResult()
{
    // Gives the adapter a statement with a result of two columns and returns where its rows could
    // be changed. Both tables show two columns for SELECT *, so the counts agree.
    const auto sourceOf = [this](const char *sql) {
        // The rows do not matter, only how many columns there are.
        ResultTableBuilder rows({{.name = "a"}, {.name = "b"}});
        StatementOutcome outcome{.dialect = {EngineId::Oracle}, .database = "shop"};
        outcome.table = rows.take();
        return awaited(m_adapter->editSource(outcome, QString::fromUtf8(sql)));
    };
    // A name without quotes is folded to capitals, so dept finds DEPT.
    const EditSource source = sourceOf("SELECT * FROM dept");
    QVERIFY2(!source.isReadOnly(), qPrintable(source.readOnlyReason));
    QCOMPARE(source.schema, u"SCOTT"_s);
    QCOMPARE(source.key, QStringList{"ID"});
    QCOMPARE(source.columns, QStringList({"ID", "TITLE"}));
    // The quotes keep the mixed case, without which the name would become EMP and not be found.
    const EditSource withInvisible = sourceOf("SELECT * FROM \"Emp\"");
    QCOMPARE(withInvisible.columns, QStringList({"Name", "DEPT"}));
    // SELECT * leaves out the invisible column PAY, yet a copied row would lose its value without
    // it. The two hidden SYS_ columns are not copied, although one of them is marked as generated
    // by the user.
    QCOMPARE(withInvisible.rowTarget().copied, QStringList({"Name", "DEPT", "PAY"}));
    // Both result columns are called id, but one holds the title and the other a computed value.
    // Taking either for the key would change the wrong row.
    QVERIFY(sourceOf("SELECT title id, id + 1 AS id FROM dept").isReadOnly());
    // A view and a join have no single table whose key could name a row.
    QVERIFY(sourceOf("SELECT * FROM staff").isReadOnly());
    QVERIFY(sourceOf("SELECT * FROM emp, dept").isReadOnly());
}

void TestOracleCatalog::tellsWhatWasCompiledWithErrors()
{
    // The semicolons within the procedure do not end it; the line with the slash does. Hence two
    // outcomes, not more.
    const auto outcomes
        = awaited(m_adapter->run(u"CREATE OR REPLACE PROCEDURE pay AS\nBEGIN nothing; END;\n/\n"
                                 "SELECT dummy FROM dual"_s));
    QCOMPARE(outcomes.size(), 2);
    // The statement itself succeeds even when the body does not compile, so the adapter has to
    // look up all_errors and report what it finds as a warning. The name pay was written without
    // quotes and is found as PAY.
    QCOMPARE(outcomes[0].warning,
             u"PROCEDURE PAY was compiled with errors:\n"
             "Line 2, column 7: PLS-00201: identifier 'NOTHING' must be declared"_s);
    // The warning stays with the statement that caused it.
    QVERIFY(outcomes[1].warning.isEmpty() && !outcomes[1].error);
}

void TestOracleCatalog::takesTextsFromTheServerOrRebuildsThem()
{
    // A schema without an object name asks for the script of everything in it. What cannot be
    // written goes to script.missing.
    const DdlText script = awaited(m_adapter->ddl("shop", {.schema = "SCOTT"}, CancelToken()));
    const QString text = script.text();
    // QVERIFY alone would show only the expression, so the part and the whole script are printed
    // when it is not found.
    const auto contains = [&text](const char *part) {
        const bool found = text.contains(QString::fromLatin1(part));
        if (!found)
            qWarning().noquote() << "No" << part << "in\n" << text;
        return found;
    };
    // The server's text says GENERATED ALWAYS, which refuses rows that bring their own ID. The
    // table is therefore created with BY DEFAULT and changed back later, where LIMIT VALUE lets
    // the numbers go on behind the highest one present.
    QVERIFY(contains("GENERATED BY DEFAULT AS IDENTITY);"));
    QVERIFY(contains("ALTER TABLE \"SCOTT\".\"DEPT\" MODIFY \"ID\" GENERATED ALWAYS AS IDENTITY "
                     "(START WITH LIMIT VALUE);"));
    QVERIFY(contains("CREATE INDEX \"DEPT_TITLE\""));
    QVERIFY(contains("COMMENT ON TABLE"));
    // Rebuilt, since the server has no text of it.
    QVERIFY(contains("CREATE TABLE \"SCOTT\".\"Emp\" (\n"
                     "  \"Name\" VARCHAR2(30) NOT NULL,\n"
                     "  \"DEPT\" NUMBER(10),\n"
                     "  \"PAY\" NUMBER INVISIBLE,\n"
                     "  CONSTRAINT \"EMP_PK\" PRIMARY KEY (\"Name\"),\n"
                     "  CONSTRAINT \"LONG_NAME\" CHECK (LENGTH(\"Name\") > 1)\n);"));
    // Foreign keys come as statements of their own, not within the CREATE TABLE above, so that the
    // table they point to can exist first. The check SYS_C1 is not repeated there either, as NOT
    // NULL already says the same.
    QVERIFY(contains("ADD CONSTRAINT \"EMP_DEPT\" FOREIGN KEY (\"DEPT\") REFERENCES "
                     "\"SCOTT\".\"DEPT\" (\"ID\") ON DELETE CASCADE;"));
    // FORCE creates the view even if something it reads from is absent or broken.
    QVERIFY(contains("CREATE OR REPLACE FORCE VIEW \"SCOTT\".\"STAFF\" (\"Name\") AS\n"
                     "SELECT \"Name\" FROM \"Emp\";"));
    // all_source keeps the text line by line and without CREATE. The lines are joined by number
    // and the plain name is replaced by the quoted one with its schema. The slash ends the block,
    // since semicolons are part of it.
    QVERIFY(contains("CREATE OR REPLACE PROCEDURE \"SCOTT\".\"PAY\" as\nbegin nothing; end;\n/"));
    QVERIFY(contains("SELECT 1 x FROM dual -- one\n;")); // else it would go on behind the comment
    // This trigger belongs to a view and comes with the texts that depend on it.
    QVERIFY(contains("CREATE TRIGGER \"ON_BOARD\" INSTEAD OF"));
    // A trigger on a schema has no table that it could come with, so it has to be asked for by
    // itself.
    QVERIFY(contains("CREATE TRIGGER \"AT_LOGON\" AFTER LOGON"));
    // TOTALS is filled by a complete refresh. FROZEN is set to NEVER, so no refresh is written and
    // the script has to say so among what is missing.
    QVERIFY(contains("DBMS_MVIEW.REFRESH('\"SCOTT\".\"TOTALS\"', 'C');"));
    const QString missing = script.missing.join(u'\n');
    // The peer has no text for the database link, and an object without one must be named rather
    // than dropped silently.
    QVERIFY(missing.contains(u"FAR"_s));
    QVERIFY(missing.contains(u"never refreshed"_s)
            && !text.contains(u"REFRESH('\"SCOTT\".\"FROZEN"_s));
    QVERIFY(missing.contains(u"MLOG$_DEPT"_s));
    // A nested table belongs to the table that contains it, so it is neither written nor reported
    // as missing.
    QVERIFY(!missing.contains(u"CALLS"_s) && !text.contains("\"CALLS\""));
    // STAFF depends on Emp according to all_dependencies, so the table has to be written first.
    QVERIFY(text.indexOf("\"Emp\" (") < text.indexOf("\"STAFF\""));

    // Older servers know all parameters but one, and refuse the whole block around it.
    QByteArrayList settings = m_peer->statements();
    // The peer keeps every statement it was sent, so the catalog queries have to be dropped to
    // leave just the settings.
    settings.removeIf([](const QByteArray &sql) { return !sql.contains("SET_TRANSFORM_PARAM"); });
    QCOMPARE(settings.size(), 2);
    QVERIFY(settings[0].contains("'SQLTERMINATOR', TRUE") && !settings[0].contains("COLLATION"));
    QVERIFY(settings[1].contains("'COLLATION_CLAUSE', 'NEVER'"));
}

// Connection and waiting need an event loop, so there is a core application here, though without
// windows.
QTEST_GUILESS_MAIN(TestOracleCatalog)

#include "tst_oracle_catalog.moc"
