/*
 * Writes rows through the insertRows() of five engines and reads the table back to see what was
 * stored. One test takes the modes in turn on the same table, with good batches and failing ones;
 * the other sends a row of awkward values. tableOf() builds the rows, schemaOf() finds where the
 * table lies, and insert() runs the write inside a transaction and turns its result or its error
 * into a text. As insert() commits after a failure too, a row of a failed batch would show up in
 * the table unless insertRows() had undone it.
 */
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/test_engine.h"

#include <QTest>

// Rows of an import, written by each engine in its own way: all of them or none.
class TestInsertRows : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void writesAllOrNone_data();
    void writesAllOrNone();
    void takesEveryValue_data();
    void takesEveryValue();
};

// Builds the table column by column: nulls and integers have their own calls, and other kinds go
// in as bytes with their length, so a zero byte does not end a value. endRow() closes a row before
// the next begins.
static std::shared_ptr<const ResultTable> tableOf(const QList<ResultColumn> &columns,
                                                  const QList<QList<SqlValue>> &rows)
{
    ResultTableBuilder builder(columns);
    for (const QList<SqlValue> &row : rows) {
        for (int i = 0; i < row.size(); ++i) {
            if (row[i].kind == ValueKind::Null)
                builder.addNull(i);
            else if (row[i].kind == ValueKind::Int)
                builder.addInt(i, row[i].integer);
            else
                builder.addBytes(i, row[i].kind,
                                 {row[i].bytes.data(), size_t(row[i].bytes.size())});
        }
        builder.endRow();
    }
    return builder.take();
}

// With Oracle a schema is named after its user. MariaDB and SQLite come to the last branch, where
// the database itself is the schema.
static QString schemaOf(const QString &engine, const TestEngine &server)
{
    return engine == "postgresql" ? "public"
        : engine == "mssql"       ? "dbo"
        : engine == "oracle"      ? server.login().username
                                  : server.database();
}

// What insertRows() returns, or the row and the column that it names.
static QString insert(DatabaseAdapter &adapter, const InsertTarget &target,
                      const std::shared_ptr<const ResultTable> &rows)
{
    // Runs as one piece of work on one session, so that the begin, the rows and the commit belong
    // to the same transaction. An engine whose begin is null is sent none.
    const auto work = [&](EngineSession &session) {
        if (const char *const begin = adapter.row().transaction.begin)
            session.execute(begin);
        QString told;
        try {
            told = QString::number(session.insertRows(target, *rows));
        } catch (const EngineError &error) {
            // Rows count from 0: if the second row of a batch fails, the text is "row 1, column
            // a".
            told = QString("row %1, column %2").arg(error.row).arg(error.column);
        }
        session.execute("COMMIT"); // what was written before a failure would stay
        return told;
    };
    return awaited(adapter.runExclusive(QString(), work));
}

void TestInsertRows::writesAllOrNone_data()
{
    QTest::addColumn<QString>("engine");
    for (const char *engine : {"postgresql", "mariadb", "sqlite", "mssql", "oracle"})
        QTest::newRow(engine) << engine;
}

void TestInsertRows::writesAllOrNone()
{
    QFETCH(QString, engine);
    const TestEngine server(engine);
    const auto adapter = server.connect();
    server.look("CREATE TABLE t (id INT PRIMARY KEY, a VARCHAR(20) NOT NULL, b VARCHAR(9) DEFAULT "
                "'new')");
    const auto rows = [](std::initializer_list<std::pair<int, const char *>> values) {
        QList<QList<SqlValue>> rows;
        for (const auto &[id, a] : values) {
            // A null pointer stands for the SQL NULL, which the NOT NULL of column a must refuse.
            const SqlValue text{.kind = a ? ValueKind::Text : ValueKind::Null, .bytes = a};
            rows.append({{.kind = ValueKind::Int, .integer = id}, text});
        }
        return tableOf({{.name = "id", .kind = ValueKind::Int}, {.name = "a"}}, rows);
    };
    // Puts the table on one line: "1\tx\tnew\n2\ty\told" becomes "1 x new/2 y old".
    const auto stored = [&server] {
        return server.look("SELECT id, a, b FROM t ORDER BY id")
            .trimmed()
            .replace('\t', ' ')
            .replace('\n', '/');
    };
    InsertTarget target{
        .schema = schemaOf(engine, server), .table = "t", .columns = {"id", "a"}, .key = {"id"}};
    QCOMPARE(insert(*adapter, target, rows({{1, "x"}, {2, "it's \\ \t\n"}})), "2");
    // Gives row 2 a b that differs from the default, so that later checks can tell a row that was
    // updated from one that was replaced.
    server.look("UPDATE t SET b = 'old', a = 'y' WHERE id = 2");
    // The id 1 is taken, so the second row fails. Only "row 1" is compared here, not the column.
    QCOMPARE(insert(*adapter, target, rows({{3, "z"}, {1, "x"}, {4, "z"}})).left(5), "row 1");
    // Oracle names the column in its text alone.
    const QString refusal = engine == "oracle" ? "row 1, column " : "row 1, column a";
    QCOMPARE(insert(*adapter, target, rows({{3, "z"}, {4, nullptr}})), refusal);
    // Neither batch has left its row 3 behind, though it came before the row that failed.
    QCOMPARE(stored(), "1 x new/2 y old");

    target.mode = InsertMode::Ignore;
    // The ids 2 and 1 are there and are passed over with their old values, so the count is 1, for
    // row 3 alone.
    QCOMPARE(insert(*adapter, target, rows({{2, "w"}, {3, "z"}, {1, "w"}})), "1");
    // Ignoring is for keys that exist. A null still fails the batch, and row 5 goes with it.
    QCOMPARE(insert(*adapter, target, rows({{5, "w"}, {4, nullptr}})), refusal);
    QCOMPARE(stored(), "1 x new/2 y old/3 z new");

    target.mode = InsertMode::Update;
    // Row 2 is updated and row 4 is added, which counts as 2. Row 2 keeps "old" in b, since b is
    // not among the target's columns, while row 4 gets the default.
    QCOMPARE(insert(*adapter, target, rows({{2, "v"}, {4, "u"}})), "2");
    QCOMPARE(stored(), "1 x new/2 v old/3 z new/4 u new");
}

void TestInsertRows::takesEveryValue_data()
{
    QTest::addColumn<QString>("engine");
    QTest::addColumn<QString>("columns");
    QTest::addColumn<QString>("look");
    // The look brings the stored values to one text for all engines, with bytes as hex digits in
    // small letters. The identity column here takes a given number only if the INSERT says so
    // outright.
    QTest::newRow("PostgreSQL") << "postgresql"
                                << "a text, b bytea, c int, d timestamp, "
                                   "e int GENERATED ALWAYS AS IDENTITY PRIMARY KEY"
                                << "SELECT a, encode(b, 'hex'), c, d FROM t";
    QTest::newRow("MariaDB") << "mariadb"
                             << "a TEXT, b BLOB, c BIT(8), d DATETIME, e INT PRIMARY KEY"
                             << "SELECT a, LOWER(HEX(b)), c + 0, d FROM t";
    QTest::newRow("SQLite") << "sqlite"
                            << "a, b, c, d, e PRIMARY KEY"
                            << "SELECT a, lower(hex(b)), c, d FROM t";
    QTest::newRow("SQL Server") << "mssql"
                                << "a nvarchar(50), b varbinary(10), c int, d datetime2, e int "
                                   "PRIMARY KEY"
                                << "SELECT a, lower(hex(b)), c, replace(d, 'T', ' ') FROM t";
    QTest::newRow("Oracle") << "oracle"
                            << "a NVARCHAR2(50), b RAW(10), c NUMBER, d DATE, e NUMBER PRIMARY KEY"
                            << "SELECT a, lower(hex(b)), c, d FROM t";
}

void TestInsertRows::takesEveryValue()
{
    QFETCH(QString, engine);
    QFETCH(QString, columns);
    QFETCH(QString, look);
    const TestEngine server(engine);
    const auto adapter = server.connect();
    server.look("CREATE TABLE t (" + columns + ")");
    // Four of the columns have no name, so the target's list has to say where a value goes. The
    // values hold quotes, a comment sign, a zero byte, a byte that is not UTF-8 and a leap day.
    const auto row = tableOf({{.name = "a"}, {}, {}, {}, {}},
                             {{{.kind = ValueKind::Text, .bytes = "é'\"; --"},
                               {.kind = ValueKind::Bytes, .bytes = QByteArray("\0\xff'", 3)},
                               {.kind = ValueKind::Int, .integer = 5},
                               {.kind = ValueKind::DateTime, .bytes = "2024-02-29 12:30:00"},
                               {.kind = ValueKind::Int, .integer = 1}}});
    InsertTarget target{.schema = schemaOf(engine, server),
                        .table = "t",
                        .columns = {"a", "b", "c", "d", "e"},
                        .key = {"e"}};
    // The second round finds the key 1 of the first, so it has to update that row; a second row
    // would make the look return two lines.
    for (const InsertMode mode : {InsertMode::Append, InsertMode::Update}) {
        target.mode = mode;
        QCOMPARE(insert(*adapter, target, row), "1");
        QCOMPARE(server.look(look).trimmed(), "é'\"; --\t00ff27\t5\t2024-02-29 12:30:00");
    }
}

QTEST_GUILESS_MAIN(TestInsertRows)
#include "tst_insert_rows.moc"
