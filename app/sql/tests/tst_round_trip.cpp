#include "sql/literals.h"
#include "sql/names.h"
#include "testing/servers/mariadb_server.h"
#include "testing/servers/postgres_server.h"

#include "random_sql.h"

#include <QProcess>
#include <QTest>
#include <QtEndian>

using namespace Qt::StringLiterals;

// A database that tells through its own client, as hex, what it was given.
struct Server
{
    Dialect dialect;
    const char *mode; // sent first
    const char *columns; // one for each ValueKind but Null, in its order
    const char *readValues;
    const char *readNames; // of a table and its column
    QString (*run)(const QStringList &statements);
};
Q_DECLARE_METATYPE(const Server *)

static QString runSqlite(const QStringList &statements)
{
    // As arguments: from a script it drops "\r" in front of "\n".
    QProcess client;
    client.start(u"sqlite3"_s, QStringList{u"-batch"_s, u"-bail"_s, u":memory:"_s} + statements);
    if (!client.waitForFinished() || client.exitCode() != 0)
        throw std::runtime_error(client.readAllStandardError().toStdString());
    return QString::fromUtf8(client.readAllStandardOutput());
}

static QString runMariaDb(const QStringList &statements)
{
    MariaDbServer &server = MariaDbServer::instance();
    return server.query(statements.join(u'\n'), server.createDatabase());
}

static QString runPostgres(const QStringList &statements)
{
    PostgresServer &server = PostgresServer::instance();
    return server.query(statements.join(u'\n'), server.createDatabase());
}

static const char *const postgresColumns
    = "c1 BOOLEAN, c2 BIGINT, c3 DOUBLE PRECISION, c4 NUMERIC, c5 TEXT, c6 BYTEA, c7 DATE, "
      "c8 TIME, c9 TIMESTAMP";
static const char *const postgresValues
    = "SELECT encode(coalesce(c6, float8send(c3), convert_to(coalesce(c5, c1::int::text, c2::text, "
      "c4::text, c7::text, c8::text, c9::text), 'UTF8')), 'hex') FROM v ORDER BY id;";
static const char *const postgresNames
    = "SELECT encode(convert_to(table_name, 'UTF8'), 'hex') || ' ' || "
      "encode(convert_to(column_name, 'UTF8'), 'hex') "
      "FROM information_schema.columns WHERE table_schema = 'public';";

static const char *const mariaDbColumns
    = "c1 BOOLEAN, c2 BIGINT, c3 DOUBLE, c4 DECIMAL(40,10), c5 TEXT, c6 LONGBLOB, c7 DATE, "
      "c8 TIME(6), c9 DATETIME(6)";
static const char *const mariaDbValues = "SELECT HEX(COALESCE(c6, CAST(c5 AS BINARY), c1, c2, c3, "
                                         "c4, c7, c8, c9)) FROM v ORDER BY id;";
static const char *const mariaDbNames
    = "SELECT CONCAT(HEX(table_name), ' ', HEX(column_name)) FROM information_schema.columns "
      "WHERE table_schema = DATABASE();";

static const Server servers[] = {
    {{EngineId::Sqlite, false},
     "",
     "c1 BOOLEAN, c2 INTEGER, c3 REAL, c4 NUMERIC, c5 TEXT, c6 BLOB, c7 TEXT, c8 TEXT, c9 TEXT",
     "SELECT hex(coalesce(c1, c2, ieee754_to_blob(c3), c4, c5, c6, c7, c8, c9)) FROM v ORDER BY "
     "id;",
     "SELECT hex(m.name) || ' ' || hex(c.name) FROM sqlite_schema m, pragma_table_info(m.name) c;",
     runSqlite},
    {{EngineId::Postgres, false}, "", postgresColumns, postgresValues, postgresNames, runPostgres},
    {{EngineId::Postgres, true},
     "SET standard_conforming_strings = off; SET escape_string_warning = off;",
     postgresColumns,
     postgresValues,
     postgresNames,
     runPostgres},
    {{EngineId::MySql, true}, "", mariaDbColumns, mariaDbValues, mariaDbNames, runMariaDb},
    {{EngineId::MySql, false},
     "SET sql_mode = CONCAT(@@sql_mode, ',NO_BACKSLASH_ESCAPES');",
     mariaDbColumns,
     mariaDbValues,
     mariaDbNames,
     runMariaDb},
};

class TestRoundTrip : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void valuesArriveAsTheyAre_data() { listServers(); }
    void valuesArriveAsTheyAre();
    void namesArriveAsTheyAre_data() { listServers(); }
    void namesArriveAsTheyAre();

private:
    static void listServers();
};

void TestRoundTrip::listServers()
{
    QTest::addColumn<const Server *>("server");
    for (const Server &server : servers)
        QTest::addRow("%d %s", int(server.dialect.engine), server.mode) << &server;
}

static QList<SqlValue> hostileValues(const Dialect &dialect)
{
    QList<SqlValue> values;
    const auto add = [&](ValueKind kind, const QByteArray &bytes) {
        values += SqlValue{.kind = kind, .bytes = bytes};
    };
    QRandomGenerator random(3);

    for (const char *text :
         {"", " ", "'", "''", "\\", "\\'", "\\\\'", "'; DROP TABLE v; --", "\\'; DROP TABLE v; --",
          "\r\n\t\b\x1a\x7f", "\\n\\0\\%", "日本 😀 \u2028", "$$ :id ? %s",
          "\n.quit\n\\q\ndelimiter //\n", "/*!50003 x */", "0042"})
        add(ValueKind::Text, text);
    for (int i = 0; i < 300; ++i)
        add(ValueKind::Text, randomSql(random).toUtf8());
    if (!isPostgresFamilyType(dialect))
        add(ValueKind::Text, QByteArray("a\0'b", 4));
    if (isSqliteType(dialect))
        add(ValueKind::Text, "\xff'\xc3");

    QByteArray everyByte;
    for (int byte = 0; byte < 256; ++byte)
        everyByte += char(byte);
    add(ValueKind::Bytes, everyByte);
    add(ValueKind::Bytes, "");

    using Limits = std::numeric_limits<double>;
    QList<double> reals = {0,
                           1,
                           -2.5,
                           0.1,
                           57.675732,
                           1e15,
                           1e22,
                           123456789012345680,
                           Limits::max(),
                           Limits::lowest(),
                           Limits::min(),
                           Limits::denorm_min()};
    if (!isMySqlType(dialect))
        reals << -qInf();
    if (isPostgresFamilyType(dialect))
        reals << qQNaN() << -0.0; // the others have neither
    while (reals.size() < 2000) {
        const double real = std::bit_cast<double>(random.generate64());
        if (std::isfinite(real))
            reals << real << std::round(std::remainder(real, 1e9) * 1e7) / 1e7 + 0.0;
    }
    for (const double real : reals)
        values += SqlValue{.kind = ValueKind::Double, .real = real};

    for (const qint64 integer : {std::numeric_limits<qint64>::min(), qint64(-1), qint64(0),
                                 std::numeric_limits<qint64>::max()})
        values += SqlValue{.kind = ValueKind::Int, .integer = integer};
    values += SqlValue{.kind = ValueKind::Bool, .integer = 1};
    if (!isSqliteType(dialect)) // it has no exact decimals
        add(ValueKind::Decimal, "-123456789012345678901234567890.0123456789");
    add(ValueKind::Date, "2024-02-29");
    add(ValueKind::Time, "23:59:59.999999");
    add(ValueKind::DateTime, "9999-12-31 23:59:59.123456");
    return values;
}

static QByteArray expectedBytes(const SqlValue &value)
{
    if (value.kind == ValueKind::Bool || value.kind == ValueKind::Int)
        return QByteArray::number(value.integer);
    if (value.kind != ValueKind::Double)
        return value.bytes;
    QByteArray bytes(8, '\0');
    qToBigEndian(value.real, bytes.data());
    return bytes;
}

void TestRoundTrip::valuesArriveAsTheyAre()
{
    QFETCH(const Server *, server);
    const QList<SqlValue> values = hostileValues(server->dialect);
    QStringList script
        = {server->mode, u"CREATE TABLE v (id INTEGER, "_s + server->columns + ");", u"BEGIN;"_s};
    for (qsizetype i = 0; i < values.size(); ++i) {
        const QString literal = sqlValueLiteral(server->dialect, values[i]);
        QVERIFY(!literal.isEmpty());
        script += u"INSERT INTO v (id, c%1) VALUES (%2, "_s.arg(int(values[i].kind)).arg(i)
            + literal + ");";
    }
    const QStringList lines
        = server->run(script << u"COMMIT;"_s << server->readValues).split(u'\n');
    QCOMPARE(lines.size(), values.size() + 1);
    for (qsizetype i = 0; i < values.size(); ++i) {
        QByteArray bytes = QByteArray::fromHex(lines[i].toLatin1());
        if (values[i].kind == ValueKind::Double && isMySqlType(server->dialect))
            bytes = expectedBytes({.kind = ValueKind::Double, .real = bytes.toDouble()});
        QVERIFY2(bytes == expectedBytes(values[i]),
                 qPrintable(sqlValueLiteral(server->dialect, values[i]) + " became " + lines[i]));
    }
}

void TestRoundTrip::namesArriveAsTheyAre()
{
    QFETCH(const Server *, server);
    const QStringList names = {u"a\"b"_s,
                               u"a`b"_s,
                               u"a]b"_s,
                               u"[a"_s,
                               u"\"\""_s,
                               u"a'b\\"_s,
                               u"\\`"_s,
                               u"Select"_s,
                               u"a.b"_s,
                               u"日本"_s,
                               u"x; DROP TABLE v; --"_s,
                               u" /* a\n"_s + u"b"_s};
    QStringList script = {server->mode};
    QStringList expected;
    for (const QString &name : names) {
        const QString quoted = quoteIdentifier(server->dialect, name);
        script += u"CREATE TABLE %1 (%1 INTEGER);"_s.arg(quoted);
        const QString hex = QString::fromLatin1(name.toUtf8().toHex().toUpper());
        expected += hex + u' ' + hex;
    }
    QStringList found
        = server->run(script << server->readNames).toUpper().split(u'\n', Qt::SkipEmptyParts);
    found.sort();
    expected.sort();
    QCOMPARE(found, expected);
}

QTEST_GUILESS_MAIN(TestRoundTrip)
#include "tst_round_trip.moc"
