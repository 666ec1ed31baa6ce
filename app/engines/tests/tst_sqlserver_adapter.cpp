#include "engines/cell_text.h"
#include "engines/database_admin.h"
#include "engines/sqlserver/freetds_environment.h"
#include "sql/literals.h"
#include "sql/schema_statements.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/test_engine.h"
#include "testing/servers/new_database.h"
#include "testing/servers/scripted_server.h"
#include "testing/servers/test_certificates.h"
#include "testing/sqlserver/tds_server.h"

#include <QProcess>
#include <QStandardPaths>
#include <QTest>

using namespace Qt::StringLiterals;

// The values come from the server itself, so an unchanged login is accepted. Tests then spoil or
// extend single fields; security, certificate and route stay at their defaults here.
static ServerLogin loginTo(TdsServer &server, const QString &database = u"master"_s)
{
    ServerLogin login;
    login.host = u"localhost"_s;
    login.port = server.port();
    login.username = server.user();
    login.password = server.password();
    login.database = database;
    return login;
}

// Throws the EngineError of a refused log-in. refusalOf() turns it into a text for tests that want
// to look at the message.
static std::unique_ptr<DatabaseAdapter> connectedTo(const ServerLogin &login)
{
    auto adapter = createDatabaseAdapter(u"mssql");
    awaited(adapter->connect(login));
    return adapter;
}

// The text of the failure to connect; empty: it succeeded.
static QString refusalOf(const ServerLogin &login)
{
    try {
        // The adapter is dropped at once, so a successful try leaves no connection behind.
        connectedTo(login);
    } catch (const EngineError &error) {
        return error.message;
    }
    return {};
}

// A type with a value as the server writes it, and how the value arrives.
struct WireValue
{
    // Serves twice: everyValue() declares the column with it, and readsEveryTypeExactly() derives
    // from it the type name that the adapter has to show.
    const char *type;
    const char *sent; // "NULL": none
    ValueKind kind;
    const char *text;
    const char *literal; // that gives the value back
};

static constexpr char longText[] = "ÄÖ";

// clang-format off
static const WireValue wireValues[] = {
    {"tinyint", "255", ValueKind::Int, "255", "255"},
    {"smallint", "-32768", ValueKind::Int, "-32768", "-32768"},
    {"int", "-2147483648", ValueKind::Int, "-2147483648", "-2147483648"},
    {"bigint", "9223372036854775807", ValueKind::Int, "9223372036854775807", "9223372036854775807"},
    {"bit", "1", ValueKind::Bool, "true", "1"},
    {"real", "0.1", ValueKind::Double, "0.1", "0.1"},
    {"float", "1.7976931348623157e308", ValueKind::Double, "1.7976931348623157e+308", "1.7976931348623157e+308"},
    {"money", "-922337203685477.5808", ValueKind::Decimal, "-922337203685477.5808", "-922337203685477.5808"},
    {"money", "1.00", ValueKind::Decimal, "1.0000", "1.0000"},
    {"smallmoney", "-214748.3648", ValueKind::Decimal, "-214748.3648", "-214748.3648"},
    {"decimal(38, 0)", "-99999999999999999999999999999999999999", ValueKind::Decimal, "-99999999999999999999999999999999999999", "-99999999999999999999999999999999999999"},
    {"numeric(38, 38)", "0.00000000000000000000000000000000000001", ValueKind::Decimal, "0.00000000000000000000000000000000000001", "0.00000000000000000000000000000000000001"},
    {"decimal(9, 2)", "0.05", ValueKind::Decimal, "0.05", "0.05"},
    {"decimal(19, 4)", "123456789012345.6789", ValueKind::Decimal, "123456789012345.6789", "123456789012345.6789"},
    {"datetime", "1753-01-01 23:59:59.997", ValueKind::DateTime, "1753-01-01 23:59:59.997", "'1753-01-01T23:59:59.997'"},
    {"datetime", "2024-03-05 00:00:00.003", ValueKind::DateTime, "2024-03-05 00:00:00.003", "'2024-03-05T00:00:00.003'"},
    {"smalldatetime", "2079-06-06 23:59", ValueKind::DateTime, "2079-06-06 23:59:00", "'2079-06-06T23:59:00'"},
    {"date", "0001-01-01", ValueKind::Date, "0001-01-01", "'00010101'"},
    {"time(7)", "23:59:59.9999999", ValueKind::Time, "23:59:59.9999999", "'23:59:59.9999999'"},
    {"time(0)", "01:02:03", ValueKind::Time, "01:02:03", "'01:02:03'"},
    {"datetime2(7)", "9999-12-31 23:59:59.9999999", ValueKind::DateTime, "9999-12-31 23:59:59.9999999", "'9999-12-31T23:59:59.9999999'"},
    {"datetime2(3)", "2024-03-05 14:07:09.120", ValueKind::DateTime, "2024-03-05 14:07:09.120", "'2024-03-05T14:07:09.120'"},
    {"datetimeoffset(7)", "2024-01-01 00:30:00.0000001 +14:00", ValueKind::DateTime, "2024-01-01 00:30:00.0000001 +14:00", "'2024-01-01T00:30:00.0000001+14:00'"},
    {"datetimeoffset(2)", "2023-12-31 20:30:00.10 -03:30", ValueKind::DateTime, "2023-12-31 20:30:00.10 -03:30", "'2023-12-31T20:30:00.10-03:30'"},
    {"uniqueidentifier", "6F9619FF-8B86-D011-B42D-00C04FC964FF", ValueKind::Text, "6F9619FF-8B86-D011-B42D-00C04FC964FF", "'6F9619FF-8B86-D011-B42D-00C04FC964FF'"},
    {"varchar(20)", "Zoë", ValueKind::Text, "Zoë", "N'Zoë'"},
    {"char(5)", "ab", ValueKind::Text, "ab   ", "'ab   '"},
    {"nvarchar(20)", "日本 🐘", ValueKind::Text, "日本 🐘", "N'日本 🐘'"},
    {"nvarchar(20)", "", ValueKind::Text, "", "''"},
    {"nchar(3)", "é", ValueKind::Text, "é  ", "N'é  '"},
    {"nvarchar(max)", longText, ValueKind::Text, longText, "N'ÄÖ'"},
    {"varchar(max)", "it's", ValueKind::Text, "it's", "'it''s'"},
    {"text", "old", ValueKind::Text, "old", "'old'"},
    {"ntext", "日", ValueKind::Text, "日", "N'日'"},
    {"xml", "<a>日</a>", ValueKind::Text, "<a>日</a>", "N'<a>日</a>'"},
    {"binary(3)", "ab", ValueKind::Bytes, "0x616200", "0x616200"},
    {"varbinary(max)", "ab", ValueKind::Bytes, "0x6162", "0x6162"},
    {"image", "ab", ValueKind::Bytes, "0x6162", "0x6162"},
    {"timestamp", "abcdefgh", ValueKind::Bytes, "0x6162636465666768", "0x6162636465666768"},
    {"geometry", "ab", ValueKind::Bytes, "0x6162", "0x6162"},
    {"sql_variant", "nvarchar visible", ValueKind::Text, "visible", "'visible'"},
    {"int", "NULL", ValueKind::Null, "", "NULL"},
    {"nvarchar(max)", "NULL", ValueKind::Null, "", "NULL"},
    {"sql_variant", "NULL", ValueKind::Null, "", "NULL"},
    {"datetime2(7)", "NULL", ValueKind::Null, "", "NULL"},
};
// clang-format on

static TdsTokens everyValue()
{
    // Builds one answer with a single row that holds all of wireValues. Column i belongs to
    // wireValues[i], and both readers of this answer rely on that order.
    QStringList columns;
    QVariantList row;
    for (const WireValue &value : wireValues) {
        // The running number keeps the names apart, as in "tinyint v0" and "smallint v1"; several
        // types occur more than once.
        columns.append(u"%1 v%2"_s.arg(QLatin1String(value.type)).arg(columns.size()));
        const QByteArray type = value.type;
        // These values go out as raw bytes and not as text. The search for "binary" finds both
        // binary(3) and varbinary(max).
        const bool isBytes = type.contains("binary") || type == "image" || type == "timestamp"
            || type == "geometry";
        if (qstrcmp(value.sent, "NULL") == 0)
            row.append(QVariant());
        else if (isBytes)
            row.append(QByteArray(value.sent));
        else
            row.append(QString::fromUtf8(value.sent));
    }
    return TdsTokens().columns(columns).row(row).done(TdsTokens::Counted, 1);
}

class TestSqlServerAdapter : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void initTestCase() { forgetFreeTdsEnvironment(); }
    // Runs after each test and after each row of a table. Without it, prepared answers and noted
    // batches would reach into the next test, and the tests that count batches or attentions would
    // count too many. Tables on the server outlast it.
    void cleanup() { TdsServer::instance().forget(); }

    void readsEveryTypeExactly();
    void aSecondClientReadsTheSame();
    void encryptsAsChosen_data();
    void encryptsAsChosen();
    void keepsConnectionsApart();
    void refusesBeforeAnythingIsSent_data();
    void refusesBeforeAnythingIsSent();
    void survivesServersThatMisbehave_data();
    void survivesServersThatMisbehave();
    void survivesOddValues_data();
    void survivesOddValues();
    void survivesAnswersWithoutNumbers();
    void readsVariantsByTheirTypes();
    void sendsAFailingStatementOnce();
    void endsWhatWasCancelled_data();
    void endsWhatWasCancelled();
    void knowsTheTransaction_data();
    void knowsTheTransaction();
    void readsOnlyWhatIsCommittedBehindACancelledLook();
    void takesNoSilenceForAChangedRow();
    void tellsEachFailure_data();
    void tellsEachFailure();
    void tellsWhatTheServerPrints();
    void leavesWhatTheNextStatementAsksFor();
    void refusesWhatOnlySqlcmdCanDo();
    void stopsReadingAtTheRowLimit();
    void explainsWithoutRunning();
    void followsATypedUse();
    void takesAWholeDatabase();
    void dropsADatabaseThatSomebodyIsLeaving();
    void writesTheTextOfObjects_data();
    void writesTheTextOfObjects();
    void namesWhatIsHiddenFromAReader();
};

void TestSqlServerAdapter::readsEveryTypeExactly()
{
    TdsServer &server = TdsServer::instance();
    server.answer(u"every value"_s, {{.tokens = everyValue()}});
    const auto adapter = connectedTo(loginTo(server));
    const auto table = awaited(adapter->query(u"SELECT * FROM [every value]"_s));
    QCOMPARE(table->rowCount(), 1);
    const Dialect dialect = adapter->dialect();
    QStringList found;
    QStringList wanted;
    for (int i = 0; i < int(std::size(wireValues)); ++i) {
        const WireValue &value = wireValues[i];
        const CellView cell = table->cell(0, i);
        const ResultColumn &column = table->columns()[i];
        // Stands in front of both strings, so that a failed comparison names the type and the
        // value it is about.
        const QString prefix
            = u"%1 %2: "_s.arg(QLatin1String(value.type), QString::fromUtf8(value.sent));
        // One string joins the kind, the shown text, the SQL literal and the type name. The money
        // value sent as 1.00, for example, has to come back as 1.0000 in both text and literal,
        // since money has four decimals.
        found.append(
            prefix
            + u"%1 %2 %3 %4"_s.arg(int(cell.kind))
                  .arg(cellText(cell), sqlValueLiteral(dialect, cell.toValue()), column.typeName));
        // The adapter writes type names without blanks: "decimal(38, 0)" is expected as
        // "decimal(38,0)".
        QString type = QString::fromLatin1(value.type).remove(u' ');
        // Seven digits are the default of the time types and are left out, so "time(7)" becomes
        // "time", while "time(0)" keeps its number.
        if (type.endsWith("(7)"_L1))
            type.chop(3);
        if (type == "geometry"_L1) // nobody tells
            type.clear();
        wanted.append(
            prefix
            + u"%1 %2 %3 %4"_s.arg(int(value.kind))
                  .arg(QString::fromUtf8(value.text), QString::fromUtf8(value.literal), type));
    }
    for (int i = 0; i < found.size(); ++i)
        QCOMPARE(found[i], wanted[i]);
}

// So that our client and the stand-in do not merely share a mistake.
void TestSqlServerAdapter::aSecondClientReadsTheSame()
{
    TdsServer &server = TdsServer::instance();
    server.answer(u"every value"_s, {{.tokens = everyValue()}});
    // Prints one value per line in the order of the columns, bytes as 0x and hex digits like the
    // adapter's own text. With -c, Python puts the arguments behind sys.argv[0], so port, user and
    // password are numbers 1 to 3. The CREATE TABLE at the end tries a statement that returns no
    // rows.
    static const char script[] = R"(
import pytds, sys
link = pytds.connect(dsn='127.0.0.1', port=int(sys.argv[1]), user=sys.argv[2],
                     password=sys.argv[3], database='master', autocommit=True)
cursor = link.cursor()
cursor.execute('SELECT * FROM [every value]')
for value in cursor.fetchone():
    print(value if not isinstance(value, bytes) else '0x' + value.hex())
cursor.execute('CREATE TABLE [from python] (a int)')
)";
    QProcess python;
    // Where the system's packages are.
    python.start(QStandardPaths::findExecutable(u"python3"_s, {u"/usr/bin"_s}),
                 {u"-c"_s, QString::fromLatin1(script), QString::number(server.port()),
                  server.user(), server.password()});
    // Also false when Python cannot be started, so the test fails on a machine without it.
    QVERIFY(python.waitForFinished());
    QVERIFY2(python.exitCode() == 0, python.readAllStandardError().constData());
    // One line belongs to one column, which works as long as no value in wireValues contains a
    // line break.
    const QStringList lines = QString::fromUtf8(python.readAllStandardOutput()).split(u'\n');
    for (int i = 0; i < int(std::size(wireValues)); ++i) {
        const WireValue &value = wireValues[i];
        // Python's own forms of times, truth values and long fractions differ.
        const bool isOwnForm = value.kind == ValueKind::DateTime || value.kind == ValueKind::Time
            || value.kind == ValueKind::Bool || value.kind == ValueKind::Double
            || value.kind == ValueKind::Null || QByteArray(value.type) == "numeric(38, 38)";
        QString text = QString::fromUtf8(value.text);
        // The second client gives this money value without its zeros.
        if (text == "1.0000"_L1)
            text = u"1"_s;
        // Capitals on both sides, because Python writes a uniqueidentifier in small letters.
        if (!isOwnForm)
            QCOMPARE(lines.value(i).toUpper(), text.toUpper());
    }
    QVERIFY(server.faults().isEmpty());
}

void TestSqlServerAdapter::encryptsAsChosen_data()
{
    // The enum travels as an int, which Qt Test can store without further registration, and is
    // cast back in the test.
    QTest::addColumn<int>("server");
    QTest::addColumn<QString>("mode"); // "on" with or without an authority, or the stored mode
    QTest::addColumn<QString>("host");
    QTest::addColumn<bool>("isRouted");
    QTest::addColumn<QString>("outcome"); // "all", "log-in", "nothing" was encrypted; "refused"
    const auto row = [](const char *name, TdsServer::Encryption server, const char *mode,
                        const char *host, bool isRouted, const char *outcome) {
        QTest::newRow(name) << int(server) << QString::fromLatin1(mode) << QString::fromLatin1(host)
                            << isRouted << QString::fromLatin1(outcome);
    };
    using E = TdsServer;
    // Without an authority the link is encrypted, but nothing vouches for the certificate. That is
    // why this succeeds with the test server's own one, and the rows with a foreign authority do
    // not.
    row("on, server can", E::Can, "on", "localhost", false, "all");
    row("on, server must", E::Must, "on", "localhost", false, "all");
    row("on, server cannot", E::Cannot, "on", "localhost", false, "refused");
    row("on, right authority", E::Can, "right", "localhost", false, "all");
    row("on, foreign authority", E::Can, "foreign", "localhost", false, "refused");
    row("on, right authority, other name", E::Can, "right", "127.0.0.1", false, "refused");
    row("on, right authority, by a route", E::Can, "right", "db.other", true, "all");
    row("on, foreign authority, by a route", E::Can, "foreign", "db.test", true, "refused");
    // With encryption off on the client, the protocol still covers the log-in if the server is
    // able to, and leaves the statements readable.
    row("off, server can", E::Can, "disabled", "localhost", false, "log-in");
    // A server that insists on encryption gets it even though the client did not ask.
    row("off, server must", E::Must, "disabled", "localhost", false, "all");
    row("off, server cannot", E::Cannot, "disabled", "localhost", false, "nothing");
    row("off, mode required", E::Cannot, "required", "localhost", false, "refused");
}

void TestSqlServerAdapter::encryptsAsChosen()
{
    QFETCH(int, server);
    QFETCH(QString, mode);
    QFETCH(QString, host);
    QFETCH(bool, isRouted);
    QFETCH(QString, outcome);
    // The kind of encryption is fixed when a server is made, so the shared one cannot serve here.
    TdsServer own{TdsServer::Encryption(server)};
    ServerLogin login = loginTo(own);
    login.host = host;
    // Every mode but "disabled" asks for encryption. "right" and "foreign" add an authority to
    // check against; "on" and "required" go without one.
    login.security = mode == "disabled"_L1 ? LinkSecurity::Plain : LinkSecurity::Encrypted;
    const TestCertificates &certificates = TestCertificates::instance();
    if (mode == "right"_L1)
        login.caCertPath = certificates.authorityFile();
    else if (mode == "foreign"_L1)
        login.caCertPath = certificates.foreignAuthorityFile();
    if (isRouted) {
        login.port = 1433;
        login.route = [port = own.port()] { return DialAddress{u"127.0.0.1"_s, port}; };
    }

    // Stays in place when either the connecting or the query throws.
    QString found = u"refused"_s;
    QString refusal;
    try {
        const auto adapter = connectedTo(login);
        awaited(adapter->query(u"SELECT 'readable words'"_s));
        // The server keeps the bytes as they came over the wire. The protocol writes text as
        // UTF-16, so a user name or a query that can be found in that form was not encrypted.
        const bool hidesLogin = !own.received().contains(utf16(own.user()));
        const bool hidesAll = !own.received().contains(utf16(u"readable words"_s));
        // The query is looked at first: if even that is hidden, the whole link was encrypted. If
        // only the user name is hidden, just the log-in was, and otherwise nothing.
        found = hidesAll ? u"all"_s : hidesLogin ? u"log-in"_s : u"nothing"_s;
        // The server has to be told the host of the login, also when a route led to another
        // address.
        QCOMPARE(own.logins().last().server, host);
        QCOMPARE(own.logins().last().language, QString());
    } catch (const EngineError &error) {
        refusal = error.message;
        // A refusal must come before the user name has gone out in readable form.
        QVERIFY(!own.received().contains(utf16(own.user())));
    }
    QVERIFY2(found == outcome, qPrintable(found + u": "_s + refusal));
}

// Two profiles behind routes have one address on this machine.
void TestSqlServerAdapter::keepsConnectionsApart()
{
    TdsServer servers[2];
    std::unique_ptr<DatabaseAdapter> adapters[2];
    for (int i = 0; i < 2; ++i) {
        // Both logins carry the same host and port and differ only by their routes. Anything in
        // the adapter or the client library that told connections apart by host and port would
        // send both to one server.
        ServerLogin login = loginTo(servers[i]);
        login.host = u"db.test"_s;
        login.port = 1433;
        login.route = [port = servers[i].port()] { return DialAddress{u"127.0.0.1"_s, port}; };
        adapters[i] = connectedTo(login);
    }
    for (int i = 0; i < 2; ++i) {
        awaited(
            adapters[i]->execute(u"CREATE TABLE t (a int); INSERT INTO t VALUES (%1)"_s.arg(i)));
        // executeIn() has to follow the same route as execute(). Server 0 must end up with 0 and
        // 10, server 1 with 1 and 11; a mix-up would show as a number in the wrong table.
        awaited(adapters[i]->executeIn({}, u"INSERT INTO t VALUES (%1)"_s.arg(i + 10)));
    }
    QCOMPARE(servers[0].query(u"SELECT a FROM t"_s), u"0\n10\n"_s);
    QCOMPARE(servers[1].query(u"SELECT a FROM t"_s), u"1\n11\n"_s);
}

void TestSqlServerAdapter::refusesBeforeAnythingIsSent_data()
{
    QTest::addColumn<QString>("field");
    QTest::addColumn<QString>("value");
    QTest::addColumn<QString>("reason");
    // One letter above the limit of 128.
    QTest::newRow("long password") << u"password"_s << QString(129, u'x') << u"128 letters"_s;
    // Only 65 letters, but ä takes two bytes in UTF-8, which makes 130. The limit therefore goes
    // by bytes.
    QTest::newRow("password of many bytes")
        << u"password"_s << QString(65, u'ä') << u"128 letters"_s;
    QTest::newRow("no user name") << u"user"_s << QString() << u"no user name"_s;
    // FreeTDS reads its servers from a configuration file with a name in square brackets for each
    // section. A line break in the host could start a section of its own there, and a closing
    // bracket, as in the next row, could end the name too early.
    QTest::newRow("host that ends its line")
        << u"host"_s << u"localhost\n[global]"_s << u"not valid"_s;
    QTest::newRow("host that ends its section") << u"host"_s << u"a]b"_s << u"not valid"_s;
    QTest::newRow("missing certificate")
        << u"certificate"_s << u"/nowhere/ca.pem"_s << u"not found"_s;
}

void TestSqlServerAdapter::refusesBeforeAnythingIsSent()
{
    QFETCH(QString, field);
    QFETCH(QString, value);
    QFETCH(QString, reason);
    TdsServer &server = TdsServer::instance();
    // Empties what was received before, so that the last check speaks of this log-in alone.
    server.forget();
    ServerLogin login = loginTo(server);
    if (field == "password"_L1) {
        login.password = value;
    } else if (field == "user"_L1) {
        login.username = value;
    } else if (field == "host"_L1) {
        login.host = value;
    } else {
        // The path of the certificate matters only for an encrypted link, so that is switched on
        // as well.
        login.security = LinkSecurity::Encrypted;
        login.caCertPath = value;
    }
    const QString refusal = refusalOf(login);
    QVERIFY2(refusal.contains(reason), qPrintable(refusal));
    // The refusal has to come from the adapter's own checks: not a single byte may have reached
    // the server.
    QVERIFY(server.received().isEmpty());
}

void TestSqlServerAdapter::survivesServersThatMisbehave_data()
{
    QTest::addColumn<QByteArray>("answer");
    QTest::newRow("closes at once") << QByteArray();
    QTest::newRow("speaks another language") << QByteArray("HTTP/1.1 400 Bad Request\r\n\r\n");
    // The length 10 is given because a plain C string would end at the first 0 byte.
    QTest::newRow("stops inside a packet")
        << QByteArray("\x04\x01\x00\x40\x00\x00\x01\x00\x00\x00", 10);
}

void TestSqlServerAdapter::survivesServersThatMisbehave()
{
    QFETCH(QByteArray, answer);
    using Step = ScriptedServer::Step;
    const ScriptedServer odd({{Step::Send, answer}, {Step::Close}});
    // User and password are those of the shared server; only the port leads to the odd one.
    ServerLogin login = loginTo(TdsServer::instance());
    login.port = odd.port();
    QVERIFY(refusalOf(login).startsWith("Failed to connect to MS SQL Server at localhost:"_L1));
    // A proper server is tried right after, because a failed log-in must leave nothing in the
    // adapter or the client library that spoils the next one.
    QCOMPARE(refusalOf(loginTo(TdsServer::instance())), QString());
}

void TestSqlServerAdapter::survivesOddValues_data()
{
    QTest::addColumn<QByteArray>("type"); // as the protocol has it
    QTest::addColumn<QByteArray>("cell");
    QTest::newRow("a short uniqueidentifier") << QByteArray("\x24\x04") << QByteArray("\x04ghij");
    QTest::newRow("an int of three bytes") << QByteArray("\x26\x03") << QByteArray("\x03ghi");
    QTest::newRow("a float of five bytes") << QByteArray("\x6D\x05") << QByteArray("\x05ghijk");
    QTest::newRow("a decimal of 77 digits")
        << QByteArray("\x6A\x21\x4D\x4D") << QByteArray("\x21\x01") + QByteArray(32, 'g');
    QTest::newRow("a time of a hundred digits")
        << QByteArray("\x29\x64") << QByteArray("\x05ghijk");
    QTest::newRow("an unknown type") << QByteArray("\x11\x04") << QByteArray("\x04ghij");
}

void TestSqlServerAdapter::survivesOddValues()
{
    QFETCH(QByteArray, type);
    QFETCH(QByteArray, cell);
    TdsServer &server = TdsServer::instance();
    // The length 9 keeps the 0 bytes. Behind them come the type, the length of the column name,
    // which is 1, and the name itself in UTF-16.
    QByteArray columns("\x81\x01\0\0\0\0\0\x01\0", 9);
    columns += type + '\x01' + utf16(u"a"_s);
    server.answer(
        u"odd"_s,
        {{.tokens = TdsTokens().raw(columns + '\xD1' + cell).done(TdsTokens::Counted, 1)}});
    const auto adapter = connectedTo(loginTo(server));
    const QList<StatementOutcome> outcomes = awaited(adapter->run(u"SELECT 1 AS odd"_s));
    // Both ends are fine, an error or one counted row. What matters is that reading comes to an
    // end without a crash or a hang.
    QVERIFY(outcomes.last().error || outcomes.last().count == 1);
    // A reader that lost its place in the odd answer would find leftovers of it here instead of
    // the 2.
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 2"_s))), u"2"_s);
}

void TestSqlServerAdapter::survivesAnswersWithoutNumbers()
{
    TdsServer &server = TdsServer::instance();
    const auto adapter = connectedTo(loginTo(server, server.createDatabase()));
    const QString select = u"SELECT * FROM t"_s;
    const auto rows
        = awaited(adapter->run(u"CREATE TABLE t (a int); INSERT INTO t VALUES (1); "_s + select));
    // The question about the indexes is recognised by these words and gets a made-up row with a
    // text in its third column. editSource() has to cope with that and may not declare the rows
    // read-only.
    server.answer(u"i.index_id, i.is_primary_key"_s,
                  {{.tokens = TdsTokens()
                                  .columns({u"int a"_s, u"bit b"_s, u"nvarchar(9) c"_s})
                                  .row({0, 1, u"a"_s})
                                  .done(TdsTokens::Counted, 1)}});
    QVERIFY(!awaited(adapter->editSource(rows.last(), select)).isReadOnly());
    // Connecting asks for the number of open transactions. Two NULLs say nothing about it, so the
    // adapter must refuse to connect rather than take them for 0 and believe that no transaction
    // is open.
    server.answer(u"@@TRANCOUNT"_s,
                  {{.tokens = TdsTokens()
                                  .columns({u"int a"_s, u"int b"_s})
                                  .row({QVariant(), QVariant()})
                                  .done(TdsTokens::Counted, 1)}});
    QVERIFY(refusalOf(loginTo(server)).endsWith("whether a transaction is open."_L1));
}

// The bytes of the first one are those of "1111".
void TestSqlServerAdapter::readsVariantsByTheirTypes()
{
    TdsServer &server = TdsServer::instance();
    const auto adapter = connectedTo(loginTo(server, server.createDatabase()));
    // 825307441 is 0x31313131, and the byte 0x31 is the digit 1 in ASCII. A reader that ignores
    // the type inside the variant would show 1111.
    awaited(adapter->execute(u"CREATE TABLE t (id int, v sql_variant); "
                             "INSERT INTO t VALUES (1, 825307441), (2, NULL)"_s));
    // Three shapes that stand in the way of changing the text around a query: something added
    // behind a line comment would vanish in it, ORDER BY and a semicolon are not allowed in a
    // plain subquery, and neither is a leading WITH.
    for (const char *select :
         {"SELECT id, v, v FROM t -- all", "SELECT id, v, v FROM t ORDER BY id;",
          "WITH a AS (SELECT * FROM t) SELECT id, v, v FROM a"}) {
        const QList<StatementOutcome> outcomes = awaited(adapter->run(QString::fromLatin1(select)));
        // rowsOf() puts | between cells and / between rows. "2||" is therefore the row with id 2
        // and two NULLs.
        QCOMPARE(rowsOf(outcomes), u"1|825307441|825307441/2||"_s);
        // Whatever the adapter does to learn the inner types, the column must keep the name and
        // type that the user asked for, also when it is selected twice.
        const ResultColumn column = outcomes.last().table->columns().last();
        QCOMPARE(column.name + u' ' + column.typeName, u"v sql_variant"_s);
    }
    // 8000 bytes are the most that a value inside a sql_variant can have, so nothing may be cut
    // off at a smaller buffer.
    const QString longest(8000, u'x');
    awaited(adapter->execute(u"INSERT INTO t VALUES (3, '%1')"_s.arg(longest)));
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT v FROM t WHERE id = 3"_s))), longest);
}

void TestSqlServerAdapter::sendsAFailingStatementOnce()
{
    TdsServer &server = TdsServer::instance();
    // The procedure has changed one row before it fails, so running it a second time would do
    // harm. Two errors follow: the first names the cause, the second only says that the batch has
    // ended.
    server.answer(u"dbo.charge"_s,
                  {{.tokens = TdsTokens()
                                  .doneInProcedure(TdsTokens::More | TdsTokens::Counted, 1)
                                  .error(50001, u"No money."_s, 16, 7, u"charge"_s)
                                  .error(3616, u"The batch has been aborted."_s)
                                  .procedureEnd(TdsTokens::Failed)}});
    const auto adapter = connectedTo(loginTo(server));
    const auto outcomes = awaited(adapter->run(u"EXEC dbo.charge 5"_s));
    QVERIFY(outcomes.last().error);
    // The text is taken from the first error and the number from the last one.
    QCOMPARE(outcomes.last().error->message, u"No money."_s);
    QCOMPARE(outcomes.last().error->number, 3616);
    // The error names the procedure it arose in, so it has no place in the text that was typed,
    // which -1 stands for.
    QCOMPARE(outcomes.last().error->position, -1);
    // Exactly one batch: after a failure the adapter may not send a statement with effects again,
    // not even to learn more about the error.
    QCOMPARE(server.batches().filter(u"dbo.charge"_s).size(), 1);
}

void TestSqlServerAdapter::endsWhatWasCancelled_data()
{
    QTest::addColumn<QList<TdsStep>>("steps");
    QTest::addColumn<bool>("isConfirmed");
    const TdsTokens rows = TdsTokens().columns({u"int a"_s}).row({1}).row({2});
    QList<TdsStep> manyRows{{.tokens = rows}};
    TdsTokens more;
    more.columns({u"int a"_s});
    for (int i = 0; i < 1000; ++i)
        more.row({i});
    // Cuts the column description off the front by its length, which leaves bare rows. They can
    // follow one another in many steps without starting a new result each time.
    const TdsTokens onlyRows
        = TdsTokens().raw(more.bytes().mid(TdsTokens().columns({u"int a"_s}).bytes().size()));
    // 20,000 steps of 1000 rows are 20 million rows, so many that the answer is still running when
    // the cancel comes.
    for (int i = 0; i < 20000; ++i)
        manyRows.append({.tokens = onlyRows});
    QTest::newRow("before the first answer") << QList<TdsStep>{{TdsStep::Silence}} << true;
    QTest::newRow("in a pause between rows")
        << QList<TdsStep>{{.tokens = rows}, {TdsStep::Silence}} << true;
    QTest::newRow("among rows") << manyRows << true;
    // This server does not confirm the cancel, so the adapter has to give up waiting for it by
    // itself.
    QTest::newRow("a deaf server") << QList<TdsStep>{{TdsStep::Deaf}} << false;
}

void TestSqlServerAdapter::endsWhatWasCancelled()
{
    QFETCH(QList<TdsStep>, steps);
    QFETCH(bool, isConfirmed);
    TdsServer &server = TdsServer::instance();
    server.answer(u"endless"_s, steps);
    const auto adapter = connectedTo(loginTo(server));
    const CancelToken cancel;
    // The delay lets the statement reach the server first. The lambda holds a copy of the token,
    // which has to act on the run that was given the other one.
    QTimer::singleShot(200, adapter.get(), [cancel] { cancel.cancel(); });
    const auto outcomes = awaited(adapter->run(u"SELECT 1 AS endless"_s, {.cancel = cancel}));
    QVERIFY(outcomes.last().error);
    QVERIFY2(outcomes.last().error->kind == EngineError::Cancelled,
             qPrintable(outcomes.last().error->message));
    // Once the server has confirmed the cancel, the statement is known to have ended. Without that
    // nobody can say what it still did, and the error has to admit it.
    QCOMPARE(outcomes.last().error->mayHaveRun, !isConfirmed);
    // An attention is the protocol's message for a cancel. A client that merely stopped reading
    // would leave the server at work.
    QCOMPARE(server.attentions() > 0, true);
    // The adapter must be usable again in all four cases, also behind the deaf server.
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 2"_s))), u"2"_s);
}

void TestSqlServerAdapter::knowsTheTransaction_data()
{
    QTest::addColumn<QString>("script");
    QTest::addColumn<bool>("isOpen");
    // Each question is a round trip to the server, so the number has to stay low: the adapter
    // should ask only where a statement may have changed the transaction.
    QTest::addColumn<int>("questions"); // how often the server was asked
    const auto row = [](const char *script, bool isOpen, int questions) {
        QTest::newRow(script) << QString::fromLatin1(script) << isOpen << questions;
    };
    row("SELECT 1; INSERT INTO t VALUES (1); UPDATE t SET a = 2", false, 0);
    row("BEGIN TRAN; SELECT 1", true, 1);
    // The second BEGIN TRAN raises the server's count to 2 and the COMMIT lowers it to 1, so the
    // transaction is still open. It takes a question behind each of the three to know that.
    row("BEGIN TRAN; BEGIN TRAN; COMMIT", true, 3);
    row("BEGIN TRAN; INSERT INTO t VALUES (1); ROLLBACK", false, 2);
    // With this setting an INSERT opens a transaction by itself, so from then on a plain statement
    // needs a question too.
    row("SET IMPLICIT_TRANSACTIONS ON; INSERT INTO t VALUES (1)", true, 2);
    row("SET TRANSACTION ISOLATION LEVEL SNAPSHOT; SELECT 1", false, 0);
    // An error may have rolled a transaction back, so the adapter asks although the statement is a
    // simple SELECT.
    row("SELECT nobody FROM t", false, 1);
    row("EXEC dbo.begins", true, 1);
    // The COMMIT is hidden in a string. The adapter cannot tell from the text what an EXEC does
    // and asks the server.
    row("BEGIN TRAN; EXEC('COMMIT')", false, 2);
    // While SHOWPLAN is on, the server only describes the EXEC. A procedure that would commit does
    // not run, and the transaction stays open.
    row("BEGIN TRAN; SET SHOWPLAN_TEXT ON; EXEC dbo.commits; SET SHOWPLAN_TEXT OFF", true, 2);
    row("BEGIN TRAN; SELECT a FROM t; /* others write */ UPDATE t SET a = 2", false, 2);
    // Nothing is read back behind an error.
    row("BEGIN TRAN; SELECT a FROM t; /* others write */ UPDATE t SET a = 2\nGO\nSELECT @@ERROR",
        false, 2);
}

void TestSqlServerAdapter::knowsTheTransaction()
{
    QFETCH(QString, script);
    QFETCH(bool, isOpen);
    QFETCH(int, questions);
    TdsServer &server = TdsServer::instance();
    const QString database = server.createDatabase();
    const auto adapter = connectedTo(loginTo(server, database));
    awaited(adapter->execute(u"CREATE TABLE t (a int)"_s));
    // Forgets the questions that connecting and creating the table may have caused, so the count
    // covers the script alone.
    server.forget();
    if (script.contains("dbo.begins"_L1)) {
        server.answer(u"dbo.begins"_s, {{.tokens = TdsTokens().procedureEnd()}});
        server.answer(u"@@TRANCOUNT"_s,
                      {{.tokens = TdsTokens()
                                      .columns({u"int a"_s, u"int b"_s})
                                      .row({1, 0})
                                      .done(TdsTokens::Counted, 1)}});
    }
    // Cuts the script at the comment. The first half reads t inside a transaction, another session
    // then writes to t, and the UPDATE of the second half runs into the conflict.
    const qsizetype meeting = script.indexOf("/* others"_L1);
    if (meeting >= 0) { // which ends in a deadlock
        awaited(adapter->run(script.first(meeting)));
        server.query(u"INSERT INTO t VALUES (7)"_s, database);
        script.remove(0, meeting);
    }
    // In the deadlock rows this is just the second half; the questions of both halves count
    // together.
    const auto outcomes = awaited(adapter->run(script));
    // 1205 is SQL Server's number for the victim of a deadlock, whose transaction the server has
    // rolled back.
    if (meeting >= 0)
        QCOMPARE(outcomes.last().error->number, 1205);
    QCOMPARE(adapter->transactionState() == TransactionState::Open, isOpen);
    QCOMPARE(server.batches().filter(u"@@TRANCOUNT"_s).size(), questions);
    QCOMPARE(server.faults(), QStringList());
}

void TestSqlServerAdapter::readsOnlyWhatIsCommittedBehindACancelledLook()
{
    TdsServer &server = TdsServer::instance();
    const auto adapter = connectedTo(loginTo(server));
    // Uses the session of queryIn() once beforehand, so that the cancelled look below does not
    // fall into its connecting.
    awaited(adapter->queryIn({}, u"SELECT 1"_s));
    server.answer(u"sys.databases"_s, {{TdsStep::Silence}});
    const CancelToken cancel;
    const auto read = [](const EngineCatalog &catalog, EngineSession &session) {
        return catalog.databases(session);
    };
    // The server keeps silent about sys.databases, so only the cancel can end this look.
    QTimer::singleShot(50, adapter.get(), [cancel] { cancel.cancel(); });
    QVERIFY_THROWS_EXCEPTION(EngineError, awaited(adapter->readCatalog({}, read, cancel)));
    // The last batch must put the session back to reading committed rows, even though the look was
    // cancelled. Left out, later queries on the same session could show rows that another user has
    // not committed and may still take back.
    QCOMPARE(server.batches().last(), u"SET TRANSACTION ISOLATION LEVEL READ COMMITTED"_s);
    QCOMPARE(rowsOf(*awaited(adapter->queryIn({}, u"SELECT 2"_s))), u"2"_s);
}

// As a session answers in which somebody has typed SET NOEXEC ON.
void TestSqlServerAdapter::takesNoSilenceForAChangedRow()
{
    TdsServer &server = TdsServer::instance();
    const auto adapter = connectedTo(loginTo(server, server.createDatabase()));
    const QString select = u"SELECT * FROM t"_s;
    const auto rows = awaited(adapter->run(
        u"CREATE TABLE t (id int PRIMARY KEY, a int); INSERT INTO t VALUES (1, 2); "_s + select));
    // The source is read while the server still answers truly; the primary key in the table is
    // what lets a changed row be found again.
    const EditSource source = awaited(adapter->editSource(rows.last(), select));
    // The answer ends without an error and without a count of rows. Taken for success, it would
    // tell the user that a change was saved which never took place.
    server.answer(u"UPDATE"_s, {{.tokens = TdsTokens().done()}});
    const SqlValue one{.kind = ValueKind::Int, .integer = 1};
    const RowChange change{.key = {one}, .values = {{u"a"_s, one}}};
    const RowsOutcome outcome = awaited(adapter->changeRows(source, {change}, {}));
    QVERIFY(outcome.error);
    // The number is the index in the list of changes, so 0 is the only one that was sent.
    QCOMPARE(outcome.failedRow, 0);
}

void TestSqlServerAdapter::tellsEachFailure_data()
{
    QTest::addColumn<TdsTokens>("answer");
    QTest::addColumn<QString>("error");
    // Two columns share the name a. They must stay two columns, which the last row of this table
    // checks with 1|2/3|4.
    const TdsTokens rows = TdsTokens().columns({u"int a"_s, u"int a"_s}).row({1, 2}).row({3, 4});
    // Copies the common rows before adding to them, so that the other cases still start from the
    // same two rows.
    QTest::newRow("behind two rows")
        << TdsTokens(rows).error(245, u"Conversion failed."_s).done(TdsTokens::Failed)
        << u"Conversion failed."_s;
    // A result that ends well and a printed message follow the error. Neither may cover it up.
    QTest::newRow("before a message") << TdsTokens()
                                             .error(8134, u"Divide by zero."_s)
                                             .done(TdsTokens::More | TdsTokens::Failed)
                                             .info(0, u"printed"_s)
                                             .done()
                                      << u"Divide by zero."_s;
    QTest::newRow("the first of two")
        << TdsTokens().error(1, u"One."_s).error(2, u"Two."_s).done(TdsTokens::Failed) << u"One."_s;
    // The first result is complete and counted. Someone who stopped reading there would miss the
    // failure in the second one.
    QTest::newRow("in the second result") << TdsTokens(rows)
                                                 .done(TdsTokens::More | TdsTokens::Counted, 2)
                                                 .error(3, u"Late."_s)
                                                 .done(TdsTokens::Failed)
                                          << u"Late."_s;
    // A message behind the rows is not a failure.
    QTest::newRow("none") << TdsTokens(rows).done(TdsTokens::Counted, 2).info(0, u"printed"_s)
                          << QString();
}

void TestSqlServerAdapter::tellsEachFailure()
{
    QFETCH(TdsTokens, answer);
    QFETCH(QString, error);
    TdsServer &server = TdsServer::instance();
    server.answer(u"odd"_s, {{.tokens = answer}});
    const auto adapter = connectedTo(loginTo(server));
    const auto outcomes = awaited(adapter->run(u"SELECT 1 AS odd"_s));
    QCOMPARE(outcomes.last().error ? outcomes.last().error->message : QString(), error);
    if (error.isEmpty())
        QCOMPARE(rowsOf(outcomes), u"1|2/3|4"_s);
    // Shows that the answer was read to its end, with nothing left over for the next statement.
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT 2"_s))), u"2"_s);
}

void TestSqlServerAdapter::tellsWhatTheServerPrints()
{
    TdsServer &server = TdsServer::instance();
    // Three messages with a count between them. The blank one is passed over, so "one" is shown
    // and just "two" counts as more, which gives "one (and 1 more)".
    server.answer(u"dbo.talks"_s,
                  {{.tokens = TdsTokens()
                                  .info(0, u"one"_s)
                                  .info(0, u" "_s)
                                  .doneInProcedure(TdsTokens::More | TdsTokens::Counted, 1)
                                  .info(50000, u"two"_s)
                                  .procedureEnd()}});
    const auto adapter = connectedTo(loginTo(server));
    const auto outcomes
        = awaited(adapter->run(u"PRINT 'low'\nGO\nUSE master\nGO\nSELECT 1\nGO\nEXEC dbo.talks"_s));
    QStringList warnings;
    for (const StatementOutcome &outcome : outcomes)
        warnings.append(outcome.warning);
    // One entry for each of the four batches. The USE must leave an empty one, since a change of
    // database is no message for the user.
    QCOMPARE(warnings, (QStringList{u"low"_s, QString(), QString(), u"one (and 1 more)"_s}));
}

void TestSqlServerAdapter::leavesWhatTheNextStatementAsksFor()
{
    TdsServer &server = TdsServer::instance();
    const auto adapter = connectedTo(loginTo(server, server.createDatabase()));
    // GO 2 runs the INSERT twice, so the table holds 1, 3, 1, 3 and the DELETE takes two rows.
    // BEGIN TRAN makes the adapter ask for the state of the transaction, and that question would
    // overwrite @@ROWCOUNT on the server. The 2 in the next batch proves that the user's value
    // survived.
    const QString script = u"CREATE TABLE t (a int)\nGO\nINSERT INTO t VALUES (1), (3)\nGO 2\n"
                           "BEGIN TRAN; DELETE FROM t WHERE a < 3\nGO\nSELECT @@ROWCOUNT"_s;
    QCOMPARE(rowsOf(awaited(adapter->run(script))), u"2"_s);
    QCOMPARE(adapter->transactionState(), TransactionState::Open);
}

void TestSqlServerAdapter::refusesWhatOnlySqlcmdCanDo()
{
    TdsServer &server = TdsServer::instance();
    const auto adapter = connectedTo(loginTo(server));
    const auto run = [&](const char *script) {
        return awaited(adapter->run(QString::fromLatin1(script))).last();
    };
    // The DELETE stands before the command that cannot be followed. The whole script has to be
    // looked through before its first batch goes out, or half of it would have run.
    const StatementOutcome refused = run("DELETE FROM t\nGO\n:r more.sql\nGO");
    QCOMPARE(refused.error->message, u":r is a command of sqlcmd that cannot be followed here."_s);
    QVERIFY(server.batches().filter(u"DELETE"_s).isEmpty());
    // A command that can be followed is accepted, and :r inside a string is plain text.
    QCOMPARE(rowsOf({run(":on error exit\nSELECT ':r'")}), u":r"_s);
}

void TestSqlServerAdapter::stopsReadingAtTheRowLimit()
{
    TdsServer &server = TdsServer::instance();
    TdsTokens rows;
    rows.columns({u"int a"_s});
    // Far more rows than the limit of 10, so that it pays to have the server stop instead of
    // reading them all.
    for (int i = 0; i < 200'000; ++i)
        rows.row({i});
    rows.done(TdsTokens::Counted, 200'000);
    server.answer(u"FROM large"_s, {{.tokens = rows}});
    const auto adapter = connectedTo(loginTo(server));
    const auto read
        = [&] { return awaited(adapter->run(u"SELECT a FROM large"_s, {.rowLimit = 10})).last(); };
    StatementOutcome outcome = read();
    QCOMPARE(outcome.error ? outcome.error->message : QString(), QString());
    QCOMPARE(outcome.count, 10);
    QVERIFY(outcome.moreRows);
    // Outside a transaction the rest is cut off with one attention.
    QCOMPARE(server.attentions(), 1);
    // In a transaction a cancel may roll back.
    awaited(adapter->run(u"BEGIN TRAN"_s));
    outcome = read();
    QCOMPARE(outcome.count, 10);
    // Still the one from before: inside the transaction the adapter has to get past the remaining
    // rows without a cancel.
    QCOMPARE(server.attentions(), 1);
}

void TestSqlServerAdapter::explainsWithoutRunning()
{
    TdsServer &server = TdsServer::instance();
    const QString database = server.createDatabase();
    const auto adapter = connectedTo(loginTo(server, database));
    awaited(adapter->execute(u"CREATE TABLE t (a int); INSERT INTO t VALUES (1)"_s));
    const auto explain = [&](const QString &statement) {
        return awaited(adapter->explain(explainSql(adapter->dialect(), statement), {}));
    };
    QVERIFY(rowsOf(explain(u"DELETE FROM t"_s)).contains("Stand-in plan"_L1));
    QCOMPARE(server.query(u"SELECT a FROM t"_s, database), u"1\n"_s);
    server.answer(
        u"DELETE FROM missing"_s,
        {{.tokens = TdsTokens().error(208, u"Invalid object name."_s).done(TdsTokens::Failed)}});
    // If the failure left the session in plan mode, the SELECT after it would return a plan and
    // not the 1.
    QVERIFY(explain(u"DELETE FROM missing"_s).last().error);
    QCOMPARE(rowsOf(awaited(adapter->run(u"SELECT a FROM t"_s))), u"1"_s);
    // The link breaks in the middle of explaining. A new connection does not have the plan
    // setting, so an adapter that simply sent the DELETE again there would really delete; the last
    // look at the table rules that out.
    server.answer(u"DELETE FROM t"_s, {{TdsStep::Cut}});
    // Copies the error, because the list of outcomes is gone at the end of this line.
    const EngineError lost = *explain(u"DELETE FROM t"_s).last().error;
    QCOMPARE(lost.kind, EngineError::LinkLost);
    // A broken link may leave no error code in the system, whose text would then be "Success".
    // That must not appear in the account of a failure.
    QVERIFY2(!lost.detail.contains("Success"_L1), qPrintable(lost.detail));
    QCOMPARE(server.query(u"SELECT a FROM t"_s, database), u"1\n"_s);

    // A server that takes the setting and does not know what it means.
    server.forget();
    // The SET seems to work, but a DELETE sent after it would run for real. The adapter has to
    // make sure that the setting took hold before it sends the statement, both for its own
    // explaining and when the user types SHOWPLAN.
    server.answer(u"SET SHOWPLAN"_s, {{.tokens = TdsTokens().done()}});
    QCOMPARE(explain(u"DELETE FROM t"_s).last().error->kind, EngineError::NotSupported);
    QVERIFY(awaited(adapter->run(u"SET SHOWPLAN_ALL ON\nGO\nDELETE FROM t"_s)).last().error);
    QCOMPARE(server.query(u"SELECT a FROM t"_s, database), u"1\n"_s);
}

void TestSqlServerAdapter::followsATypedUse()
{
    TdsServer &server = TdsServer::instance();
    const QString database = server.createDatabase();
    const auto adapter = connectedTo(loginTo(server));
    // The name is typed in capitals. The adapter has to report the server's spelling and not the
    // typed one.
    awaited(adapter->run(u"USE [%1]"_s.arg(database.toUpper())));
    QCOMPARE(adapter->currentDatabase(), database);
    // Some cloud databases know no USE.
    server.answer(
        u"USE [master]"_s,
        {{.tokens = TdsTokens().error(40508, u"USE is not supported."_s).done(TdsTokens::Failed)}});
    // As the USE is refused, the adapter has to log in anew and name the database in the log-in,
    // which the last line reads from the server's notes.
    awaited(adapter->useDatabase(u"master"_s));
    QCOMPARE(adapter->currentDatabase(), u"master"_s);
    QCOMPARE(server.logins().last().database, u"master"_s);
}

// Renamed, freed of others and dropped, while both sessions of the adapter stand in it.
void TestSqlServerAdapter::takesAWholeDatabase()
{
    // A server of its own, since the list of databases has to match exactly.
    TdsServer server;
    const QString database = server.createDatabase();
    const auto adapter = connectedTo(loginTo(server, database));
    const auto names = [&] { return awaited(adapter->listDatabases()); };
    QCOMPARE(names(), (QStringList{u"master"_s, database}));
    // The new name contains a closing bracket, which has to be doubled inside brackets: a]b is
    // written [a]]b].
    const QString script = buildModifyDatabaseSql(adapter->dialect(), database, u"a]b", {});
    const auto outcomes
        = awaited(alterDatabase(*adapter, database, u"a]b"_s, script, database, {}));
    QCOMPARE(rowsOf(outcomes), u"-1"_s);
    // After the rename the old name leads nowhere, so the adapter must have taken over the new one
    // by itself.
    QCOMPARE(adapter->currentDatabase(), u"a]b"_s);

    awaited(disconnectSessions(*adapter, u"a]b"_s, CancelToken()));
    QCOMPARE(adapter->currentDatabase(), u"a]b"_s);
    awaited(dropDatabase(*adapter, u"A]b"_s, u"A]b"_s, CancelToken())); // as a profile names it
    QCOMPARE(names(), QStringList(u"master"_s));
    // A session cannot stay in a dropped database, so the adapter has to have moved to master.
    QCOMPARE(adapter->currentDatabase(), u"master"_s);
    // Else a waiting application could take the one place.
    const QStringList alone = server.batches().filter(u"SINGLE_USER"_s);
    // One batch from disconnectSessions() and one from dropDatabase(). Each must step into the
    // database and close it to others in one go, and contain the way back to MULTI_USER.
    QCOMPARE(alone.size(), 2);
    for (const QString &batch : alone)
        QVERIFY(batch.startsWith("USE [a]]b];"_L1, Qt::CaseInsensitive)
                && batch.contains("MULTI_USER"_L1));
}

void TestSqlServerAdapter::dropsADatabaseThatSomebodyIsLeaving()
{
    TdsServer &server = TdsServer::instance();
    const QString database = server.createDatabase();
    const auto adapter = connectedTo(loginTo(server));
    auto other = connectedTo(loginTo(server, database));
    // The other session leaves after 300 ms. Until then the server refuses to drop a database in
    // use, so the adapter has to repeat the DROP; more than one such batch proves that it did.
    QTimer::singleShot(300, adapter.get(), [&other] { other.reset(); });
    const QString drop = u"DROP DATABASE "_s + database;
    QVERIFY(!awaited(adapter->run(drop)).last().error);
    QVERIFY(server.batches().filter(drop).size() > 1);
}

// What SQLite's own catalogue lacks.
static constexpr char catalogueRows[] = R"(
    INSERT INTO sys.computed_columns SELECT object_id, column_id, '([a]*(2))', 1 FROM sys.columns
        WHERE name = 'total';
    UPDATE sys.columns SET is_nullable = 0 WHERE name = 'total';
    INSERT INTO sys.identity_columns SELECT object_id, column_id, 5, 3, NULL FROM sys.columns
        WHERE is_identity = 1;
    UPDATE sys.default_constraints SET name = 'DF]a', is_system_named = 0;
    UPDATE sys.foreign_keys SET name = 'up', is_system_named = 0, is_disabled = 1;
    INSERT INTO sys.check_constraints SELECT 'CK', 7001, object_id, '([a]>(0))', 0, 0, 0
        FROM sys.tables WHERE name LIKE 'or]%';
    INSERT INTO sys.check_constraints SELECT 'late', 7002, object_id, '([a]<(9))', 0, 1, 0
        FROM sys.tables WHERE name LIKE 'or]%';
    INSERT INTO sys.objects VALUES ('new name', 8001, 1, 0, 'P ', 0),
        ('hidden', 8002, 1, 0, 'V ', 0), ('counter', 8003, 1, 0, 'SO', 0),
        ('noted', 8004, 1, 0, 'TR', 0), ('other', 8005, 1, 0, 'SN', 0);
    INSERT INTO sys.sql_modules VALUES (8001, '-- CREATE PROCEDURE x
CREATE /* a */ PROC dbo.[old name] @a int AS SELECT "a" FROM old', 1, 0),
        (8004, 'CREATE TRIGGER noted ON old.t AFTER INSERT AS PRINT 1', 1, 1);
    INSERT INTO sys.triggers SELECT 'noted', 8004, 1, object_id, 1 FROM sys.tables
        WHERE name LIKE 'or]%';
    INSERT INTO sys.triggers VALUES ('watch', 8006, 0, 0, 0);
    INSERT INTO sys.sequences VALUES ('counter', 8003, 1, 1, 2, 1, 99, 1, 1, 0, 56, 56, 10, 0, NULL);
    INSERT INTO sys.synonyms VALUES ('other', 8005, 1, '[far].[dbo].[t]');
)";

void TestSqlServerAdapter::writesTheTextOfObjects_data()
{
    QTest::addColumn<SchemaObject>("object");
    QTest::addColumn<QString>("text");
    const auto row = [](ObjectKind kind, const char *name, const char *type, const char *text) {
        // Type is filled for the procedure alone, as a routine can be of several sorts.
        const SchemaObject object{kind, u"dbo"_s, QString::fromLatin1(name),
                                  QString::fromLatin1(type)};
        QTest::newRow(name) << object << QString::fromLatin1(text);
    };
    // The name holds a bracket, a quote and a dot, of which only the closing bracket needs
    // doubling. IDENTITY(5,3) comes from catalogueRows and not from the (1,1) with which the test
    // creates the table. The check called late and the disabled foreign key stand behind the table
    // with NOCHECK, so that rows which break them do not stop the script.
    row(ObjectKind::Table, "or]d\"e.rs", "", R"(-- Table dbo.or]d"e.rs
CREATE TABLE [dbo].[or]]d"e.rs] (
  [id] int NOT NULL IDENTITY(5,3),
  [a] int NULL CONSTRAINT [DF]]a] DEFAULT (7),
  [total] AS ([a]*(2)) PERSISTED NOT NULL,
  [note] nvarchar(max) NOT NULL,
  CONSTRAINT [CK] CHECK ([a]>(0)),
  PRIMARY KEY CLUSTERED ([id])
);
GO
ALTER TABLE [dbo].[or]]d"e.rs] WITH NOCHECK ADD CONSTRAINT [late] CHECK ([a]<(9));
GO
ALTER TABLE [dbo].[or]]d"e.rs] WITH NOCHECK ADD CONSTRAINT [up] FOREIGN KEY ([a]) REFERENCES [dbo].[parent] ([id]) ON DELETE CASCADE;
GO
ALTER TABLE [dbo].[or]]d"e.rs] NOCHECK CONSTRAINT [up];
GO
CREATE UNIQUE NONCLUSTERED INDEX [by a] ON [dbo].[or]]d"e.rs] ([a] DESC, [note]);
GO
SET ANSI_NULLS ON;
SET QUOTED_IDENTIFIER ON;
GO
CREATE TRIGGER [dbo].[noted] ON [dbo].[or]]d"e.rs] AFTER INSERT AS PRINT 1
GO
DISABLE TRIGGER [dbo].[noted] ON [dbo].[or]]d"e.rs];
GO
)");
    // The procedure was renamed, and its stored text still has the old name. The new one must go
    // into the real CREATE, not into the comment above that looks like one. "a" is a string when
    // QUOTED_IDENTIFIER is OFF, so the script has to set it as stored and switch it back
    // afterwards.
    row(ObjectKind::Routine, "new name", "PROCEDURE", R"(-- Procedure dbo.new name
SET ANSI_NULLS ON;
SET QUOTED_IDENTIFIER OFF;
GO
-- CREATE PROCEDURE x
CREATE /* a */ PROC [dbo].[new name] @a int AS SELECT "a" FROM old
GO
SET ANSI_NULLS ON;
SET QUOTED_IDENTIFIER ON;
GO
)");
    // The cache has no size in the catalogue, where NULL is stored, so CACHE stands without a
    // number.
    row(ObjectKind::Sequence, "counter", "", R"(-- Sequence dbo.counter
CREATE SEQUENCE [dbo].[counter] AS int
  START WITH 1
  INCREMENT BY 2
  MINVALUE 1
  MAXVALUE 99
  CYCLE
  CACHE;
GO
)");
    // The view is listed among the objects, but has no text in sys.sql_modules. The expected text
    // is the message of the error, which the test puts in place of a script.
    row(ObjectKind::View, "hidden", "",
        "View dbo.hidden is not there, or its text is hidden from this user.");
}

void TestSqlServerAdapter::writesTheTextOfObjects()
{
    QFETCH(SchemaObject, object);
    QFETCH(QString, text);
    TdsServer server;
    const QString database = server.createDatabase();
    // catalogueRows picks its targets by names made here, such as total and tables that begin with
    // "or]", so the two have to be changed together.
    server.query(
        u"CREATE TABLE parent (id int PRIMARY KEY);"
        "CREATE TABLE [or]]d\"e.rs] (id int IDENTITY(1,1) PRIMARY KEY, a int DEFAULT 7 "
        "REFERENCES parent (id) ON DELETE CASCADE, total int, note nvarchar(max) NOT NULL);"
        "CREATE UNIQUE INDEX [by a] ON [or]]d\"e.rs] (a DESC, note)"_s,
        database);
    server.setCatalogueRows(QString::fromLatin1(catalogueRows));
    const auto adapter = connectedTo(loginTo(server, database));
    QString found;
    try {
        const DdlScope scope{.schema = {}, .object = object};
        found = awaited(adapter->ddl(database, scope, CancelToken())).text();
    } catch (const EngineError &error) {
        found = error.message;
    }
    QCOMPARE(found, text);
    // An empty scope means the whole database. One hidden view must not make this fail, though it
    // does when the view is asked for alone.
    const DdlText whole = awaited(adapter->ddl(database, {}, CancelToken()));
    QVERIFY(whole.text().contains("CREATE SYNONYM [dbo].[other] FOR [far].[dbo].[t];\nGO"_L1));
    // What cannot be written has to be named, or the user would take the script for complete.
    QCOMPARE(whole.missing,
             (QStringList{u"View dbo.hidden: its text is hidden from this user"_s,
                          u"Trigger watch of the database"_s}));
}

// As the server answers to whoever may read a table and nothing else.
void TestSqlServerAdapter::namesWhatIsHiddenFromAReader()
{
    TdsServer server;
    const QString database = server.createDatabase();
    server.query(u"CREATE TABLE t (id int PRIMARY KEY, a int DEFAULT 7, total int, "
                 "mail nvarchar(40), place varbinary(90)); CREATE UNIQUE INDEX [some] ON t (a)"_s,
                 database);
    // Gives the table two columns of user types, a computed column, a filtered index, a check and
    // a foreign key. The key points at object 9999, which is in no catalogue, as if the reader
    // were not allowed to see that table.
    server.setCatalogueRows(uR"(
        INSERT INTO sys.types VALUES ('address', 231, 257, 1, 80, 0, 0, 1, 1, 0, 0),
            ('spot', 240, 258, 1, 90, 0, 0, 1, 1, 1, 0);
        UPDATE sys.columns SET user_type_id = 257 WHERE name = 'mail';
        UPDATE sys.columns SET system_type_id = 240, user_type_id = 258 WHERE name = 'place';
        UPDATE sys.columns SET is_computed = 1 WHERE name = 'total';
        INSERT INTO sys.computed_columns SELECT object_id, column_id, '([a]*(2))', 0
            FROM sys.columns WHERE name = 'total';
        UPDATE sys.indexes SET has_filter = 1, filter_definition = '([a]>(5))'
            WHERE name = 'some';
        INSERT INTO sys.check_constraints SELECT 'CK', 7001, object_id, '([a]>(0))', 0, 0, 0
            FROM sys.tables;
        INSERT INTO sys.foreign_keys SELECT 'FK', 7002, 1, object_id, 9999, 0, 0, 0, 0, 0
            FROM sys.tables;
        INSERT INTO sys.foreign_key_columns SELECT 7002, 1, object_id, 2, 9999, 1
            FROM sys.tables)"_s);
    // From here on the catalogue still says that the column total is computed and the index has a
    // condition, but no longer gives their texts.
    server.hideDefinitions();
    const auto adapter = connectedTo(loginTo(server, database));
    QStringList columns;
    // With the user types hidden, the columns fall back to the system types beneath them:
    // nvarchar(40) for mail and varbinary(90) for place.
    for (const ColumnSummary &column : awaited(adapter->listColumns(database, u"dbo"_s, u"t"_s)))
        columns.append(column.name + QLatin1Char(' ') + column.fullType);
    QCOMPARE(columns,
             (QStringList{u"id int"_s, u"a int"_s, u"total int"_s, u"mail nvarchar(40)"_s,
                          u"place varbinary(90)"_s}));

    const DdlText ddl = awaited(adapter->ddl(database, {.schema = u"dbo"_s}, CancelToken()));
    QString script;
    // The script for the time before the rows are copied is put before the one for afterwards, to
    // check both at once.
    for (const DdlStatement &statement : ddl.create + ddl.afterRows)
        script += statement.sql + QLatin1Char('\n');
    // The column total becomes an ordinary int, as its formula is unknown. Index, check and
    // foreign key are absent altogether: a unique index without its condition, for instance, could
    // refuse rows that the original table holds.
    QCOMPARE(script, uR"(CREATE TABLE [dbo].[t] (
  [id] int NOT NULL,
  [a] int NULL,
  [total] int NULL,
  [mail] nvarchar(40) NULL,
  [place] varbinary(90) NULL,
  PRIMARY KEY CLUSTERED ([id])
);
GO
)"_s);
    // Each loss has its own line, in a fixed order. The common beginning is removed just to keep
    // the expected text short.
    QCOMPARE(ddl.missing.join(u'\n').remove("Table dbo.t: "_L1),
             uR"(the default of column a is hidden from this user
the formula of column total is hidden from this user, its values stay
the type of column mail is hidden from this user, the one below it stands there
the type of column place is hidden from this user, the one below it stands there
its check CK, whose text is hidden from this user
its foreign key FK to a table that is hidden from this user
its index some, whose condition is hidden from this user)"_s);
    // The computed column without a formula counts as a stored one, so that its values can be kept
    // as the message promises.
    QCOMPARE(ddl.storedColumns.size(), 1);
}

QTEST_GUILESS_MAIN(TestSqlServerAdapter)
#include "tst_sqlserver_adapter.moc"
