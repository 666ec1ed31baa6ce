#include "testing/oracle/oracle_bytes.h"
#include "testing/oracle/oracle_proof.h"
#include "testing/oracle/oracle_requests.h"
#include "testing/oracle/oracle_server.h"

#include <QCryptographicHash>
#include <QSslSocket>
#include <QTest>
#include <QtEndian>

using namespace Qt::StringLiterals;

using Manner = OracleServer::Manner;
using Step = OracleServer::Step;

// fromHex() skips characters that are not hex digits, so the digits can be grouped with spaces.
static QByteArray hex(const char *digits)
{
    return QByteArray::fromHex(digits);
}

// Says to the stand-in what a client should say, written by hand.
class Client
{
public:
    explicit Client(const Manner &manner, const QString &service = u"orcl"_s,
                    bool isEncrypted = false)
        : m_manner(manner)
    {
        OracleServer::instance().setManner(manner);
        m_socket.connectToHost(u"127.0.0.1"_s, OracleServer::instance().port());
        if (!m_socket.waitForConnected())
            qFatal("no stand-in");
        // TLS has to stand before the first packet. The certificate is not verified, as these
        // tests are about the protocol.
        if (isEncrypted) {
            m_socket.setPeerVerifyMode(QSslSocket::VerifyNone);
            m_socket.startClientEncryption();
            if (!m_socket.waitForEncrypted())
                qFatal("no encryption");
        }
        const QByteArray data
            = "(DESCRIPTION=(ADDRESS=(PROTOCOL=" + QByteArray(isEncrypted ? "TCPS" : "TCP")
            + ")(HOST=dbhost)(PORT=1521))(CONNECT_DATA=("
              "SERVICE_NAME="
            + service.toUtf8() + ")))";
        // 74 is the size of all that precedes the text: 8 bytes of header and 66 of fixed fields.
        // It stands again as 004A, the place where the text begins, so a field added here changes
        // both.
        m_connect = OracleWriter().fixed(74 + quint64(data.size()), 2).bytes()
            + hex("0000 01 00 0000 013F 012C 0001 2000 7FFF 0000 0000 0001")
            + OracleWriter().fixed(quint64(data.size()), 2).bytes() + hex("004A 00000000 04 04")
            + QByteArray(24, '\0') + hex("00002000 00007FFF 0000 0000 00000000") + data;
    }

    // Returns 2 when the server accepts and 11 when it wants the same packet again; the caller
    // then calls connect() once more. The length field grows from two bytes to four only after an
    // acceptance with protocol 315 or later, so the answer itself must be read before m_isLarge
    // changes.
    int connect()
    {
        m_socket.write(m_connect);
        const int type = receive();
        m_isLarge = type == 2 && m_manner.protocol >= 315;
        return type;
    }

    void negotiate()
    {
        // The two answers in this method come without end marks. Were the flag set earlier,
        // receive() would wait for a further packet.
        m_marksEnds = false;
        send(oracleBytes("protocol-request"), 0);
        receive();
        const bool marksEnds = m_manner.protocol >= 319;
        QByteArray capabilities
            = oracleBytes(marksEnds ? "compile-capabilities-end" : "compile-capabilities");
        // The server gets to know the client's field version from this byte, and the requests
        // built later take their shape from the same m_manner.
        capabilities[7] = char(m_manner.fieldVersion);
        QByteArray types = hex("02 6903 6903 03 35") + capabilities + hex("07")
            + oracleBytes("runtime-capabilities");
        // Each entry has 8 bytes: type 2, for example, gives 0002 0002 0001 0000. A type of 0 ends
        // the list.
        for (int type = 1; type < 700; ++type) // more than there are
            types += OracleWriter().fixed(quint64(type), 2).fixed(quint64(type), 2).bytes()
                + hex("0001 0000");
        send(types + hex("0000"));
        receive();
        m_marksEnds = marksEnds;
    }

    // Takes two exchanges. The first names the user and brings back salts and the server's
    // encrypted half of the session key; the second sends the client's half and the password,
    // encrypted with a key made from both halves. An error in the first answer ends the login
    // there, with that answer kept for the test.
    void logIn(const QString &word = OracleServer::instance().password())
    {
        m_sequence = 1;
        const QByteArray token = m_manner.fieldVersion >= 18 ? hex("00") : QByteArray();
        // The 05 counts the pairs that follow, and the last 06 is the length of "TESTER".
        send(hex("03 76 01") + token + hex("01 01 06 02 0101 01 01 05 00 01 06") + "TESTER"
                 + pair("AUTH_TERMINAL", "xterm") + pair("AUTH_PROGRAM_NM", "test")
                 + pair("AUTH_MACHINE", "here") + pair("AUTH_PID", "42") + pair("AUTH_SID", ""),
             0);
        receiveReason();
        if (m_answer.startsWith(4))
            return;
        const QByteArray password = word.toUtf8();
        const QByteArray salt = given("AUTH_VFR_DATA").first(16);
        const QByteArray mixingSalt = given("AUTH_PBKDF2_CSK_SALT");
        // The password's key is made in two steps: 64 bytes derived from the password and its
        // salt, then the first 32 bytes of a SHA-512 over those and the salt. With a wrong word
        // the server's half decrypts to something else, and the two sides end up with different
        // session keys.
        const QByteArray long64 = oracleKey(4096, 64, password, salt + "AUTH_PBKDF2_SPEEDY_KEY");
        const QByteArray key
            = QCryptographicHash::hash(long64 + salt, QCryptographicHash::Sha512).first(32);
        const QByteArray serverHalf = oracleDecrypted(given("AUTH_SESSKEY"), key);
        const QByteArray ownHalf(serverHalf.size(), 'h');
        // The input is text, not raw bytes: 32 bytes of each half, the client's first, become 128
        // upper-case hex digits.
        m_key = oracleKey(3, 32, (ownHalf.first(32) + serverHalf.first(32)).toHex().toUpper(),
                          mixingSalt);
        // Fixed in place of random, so a run sends the same bytes for the same server half.
        const QByteArray random(16, 'r');
        const bool isNewer = m_manner.verifier == 0x4815;
        const QByteArray ownKey
            = oracleEncrypted(oraclePadded(ownHalf), key).toHex().toUpper().first(64);
        // 16 random bytes and the 64 of long64 make 80, thus 160 hex digits. Taking just these
        // leaves out the block that padding adds.
        const QByteArray speedy
            = oracleEncrypted(oraclePadded(random + long64), m_key).toHex().toUpper().first(160);
        QByteArray message = hex("03 73 02");
        if (m_manner.fieldVersion >= 18)
            message += '\0';
        // The 7 or 6 counts the pairs below; AUTH_PBKDF2_SPEEDY_KEY is the one that is left out
        // for other verifiers. The count must change with the pairs.
        message
            += hex("01 01 06 02 0101 01 01") + char(isNewer ? 7 : 6) + hex("01 01 06") + "TESTER";
        message += pair("AUTH_SESSKEY", ownKey, 1);
        if (isNewer)
            message += pair("AUTH_PBKDF2_SPEEDY_KEY", speedy);
        message += pair("SESSION_CLIENT_CHARSET", "873");
        message += pair("SESSION_CLIENT_DRIVER_NAME", "korvel-oracle : 1.2.3 thn");
        message += pair("SESSION_CLIENT_VERSION", "111149056");
        message += pair("AUTH_ALTER_SESSION",
                        QByteArray("ALTER SESSION SET TIME_ZONE ='+05:45'") + '\0', 1);
        message += pair("AUTH_PASSWORD",
                        oracleEncrypted(oraclePadded(random + password), m_key).toHex().toUpper());
        send(message, m_manner.protocol >= 318 ? 0x0800 : 0);
        receiveReason();
        // The two login messages carried the numbers 1 and 2.
        m_sequence = 3;
    }

    // For manners that accept the first connect packet and let the user in; the results are not
    // looked at.
    void begin()
    {
        connect();
        negotiate();
        logIn();
    }

    // The head of a request. Each call uses up a sequence number, which runs from 1 to 255 and
    // then starts at 1 again, without 0. Since the server checks the order, heads must be made in
    // the order in which they are sent, and none may be thrown away.
    QByteArray function(const char *code)
    {
        const QByteArray bytes = hex(code) + char(m_sequence);
        m_sequence = m_sequence == 255 ? 1 : m_sequence + 1;
        return m_manner.fieldVersion >= 18 ? bytes + '\0' : bytes;
    }

    // Builds the request for a new cursor. The statement's first word decides the options, in
    // upper case only: a SELECT asks for 50 rows (32 in hex) with the first answer. The 0D
    // announces 13 numbers, which are those of the last line. For "SELECT 1 FROM dual" and the
    // newest version the request has 87 bytes: 51 up to the SQL, 19 for its length and text, and
    // 17 for the array.
    QByteArray executeRequest(const QByteArray &sql)
    {
        const bool isQuery = sql.startsWith("SELECT");
        QByteArray bytes = function("03 5E")
            + oracleBytes(isQuery                       ? "options-new-query"
                              : sql.startsWith("BEGIN") ? "options-new-block"
                                                        : "options-new-other")
            + hex("00 01") + OracleWriter().number(sql.size()).bytes() + hex("01 01 0D 000000 01")
            + (isQuery ? hex("32") : hex("01"))
            + hex("04 7FFFFFFF 0000 0000000000 0000 0000 01 0000000000000000");
        // Servers of an older field version do not expect these bytes and would take them for the
        // start of the SQL.
        if (m_manner.fieldVersion >= 8)
            bytes += hex("0000000000");
        if (m_manner.fieldVersion >= 9)
            bytes += hex("0000");
        return bytes + OracleWriter().string(sql).bytes()
            + (isQuery ? hex("0101 00 0000000000 0101 00 02 8000 000000")
                       : hex("0101 0101 0000000000 00 00 02 8000 000000"));
    }

    // The reference is to the one buffer that the next receive() clears. Copy the answer to keep
    // it longer.
    const QByteArray &execute(const QByteArray &sql)
    {
        send(executeRequest(sql));
        receive();
        return m_answer;
    }

    const QByteArray &fetch(quint32 cursor, int rows)
    {
        send(function("03 05") + OracleWriter().number(cursor).number(rows).bytes());
        receive();
        return m_answer;
    }

    // Cuts a message into data packets. The 10 bytes taken off are the packet's header of 8 and
    // its data flags of 2: with an sdu of 1000, 2000 bytes go out as 990, 990 and 20. Only the
    // last packet carries the flags; a negative argument picks those that suit the field version.
    void send(const QByteArray &message, int flags = -1)
    {
        const int last = flags >= 0 ? flags : m_manner.fieldVersion == 24 ? 0x0800 : 0;
        const qsizetype most = m_manner.sdu - 10;
        for (qsizetype start = 0; start < message.size(); start += most) {
            const bool isLast = start + most >= message.size();
            sendPacket(6,
                       OracleWriter().fixed(quint64(isLast ? last : 0), 2).bytes()
                           + message.mid(start, most));
        }
    }

    void sendPacket(int type, const QByteArray &payload)
    {
        const quint64 size = quint64(payload.size()) + 8;
        // Both forms fill four bytes. A size of 20 is 00000014 in the large form, and 00140000 in
        // the small one, where the length has two bytes and two zeros follow.
        m_socket.write(OracleWriter().fixed(m_isLarge ? size : size << 16, 4).byte(type).bytes()
                       + hex("000000") + payload);
        // No event loop runs here, so the bytes are pushed out now and not at the next wait.
        m_socket.flush();
    }

    // The type of the packet. Its payload, or that of several that make up an answer, is then in
    // answer(). 0: the link has ended.
    int receive()
    {
        m_answer.clear();
        for (;;) {
            const QByteArray header = read(8);
            // Also reached after 30 seconds without data, because read() does not tell silence
            // from a closed link.
            if (header.isEmpty())
                return 0;
            const quint32 size = m_isLarge ? qFromBigEndian<quint32>(header.constData())
                                           : qFromBigEndian<quint16>(header.constData());
            const QByteArray payload = read(size - 8);
            if (header[4] != 6) {
                m_answer = payload;
                return header[4];
            }
            // The first two bytes are the packet's data flags and no part of the message.
            m_answer += payload.mid(2);
            // Without end marks one packet is the whole answer. With them, packets are joined
            // until one has the flags 2000 or holds nothing but the byte 1D.
            if (!m_marksEnds || payload.startsWith(hex("2000")) || payload == hex("0000 1D"))
                return 6;
        }
    }

    // Why a login fails comes behind the markers.
    void receiveReason()
    {
        // Any other packet is already the answer. After a marker the client must send its reset
        // before the server goes on, and further markers are skipped until the packet with the
        // reason comes.
        if (receive() != 12)
            return;
        sendPacket(12, oracleBytes("marker-reset"));
        while (receive() == 12) { }
    }

    // The value of a pair in the answer, from its hex digits.
    QByteArray given(const QByteArray &key) const
    {
        // Behind the key stand the value's length as a number, then one length byte, then the hex
        // digits. For 01 20 20, digits is 1, the second 20 says 32 characters, and the value
        // starts 3 bytes behind the key. The key must be in the answer, and the value must be
        // short enough for a single length byte.
        const qsizetype place = m_answer.indexOf(key) + key.size();
        const int digits = quint8(m_answer[place]);
        return QByteArray::fromHex(
            m_answer.mid(place + digits + 2, quint8(m_answer[place + digits + 1])));
    }

    const QByteArray &answer() const { return m_answer; }
    const QByteArray &key() const { return m_key; }
    QByteArray connectPacket() const { return m_connect; }
    void write(const QByteArray &bytes) { m_socket.write(bytes); }

private:
    static QByteArray pair(const QByteArray &key, const QByteArray &value, quint32 flags = 0)
    {
        return OracleWriter().pair(key, value, flags).bytes();
    }

    // Gives exactly size bytes or none. What has come in so far stays in the socket when the wait
    // fails.
    QByteArray read(qsizetype size)
    {
        while (m_socket.bytesAvailable() < size) {
            if (!m_socket.waitForReadyRead(30'000))
                return {};
        }
        return m_socket.read(size);
    }

    const Manner m_manner;
    QSslSocket m_socket;
    QByteArray m_connect;
    // Packet lengths take four bytes in both directions; set by connect().
    bool m_isLarge = false;
    // Answers may span packets and mark their end; set once negotiate() is done.
    bool m_marksEnds = false;
    // The number that the next function() will carry.
    int m_sequence = 0;
    // The session key, with which a test decrypts the server's proof. It stays empty when the
    // login ends in its first exchange.
    QByteArray m_key;
    QByteArray m_answer;
};

class TestOracleServer : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    // Runs before each data row as well. One server serves all the tests, and most of them end by
    // looking at its faults, so nothing may be left from the row before.
    void init() { OracleServer::instance().forget(); }

    void writesTheKnownBytes_data();
    void writesTheKnownBytes();
    void writesValues_data();
    void writesValues();
    void refusesWhatNoClientMayWrite_data();
    void refusesWhatNoClientMayWrite();
    void logsInAndAnswers_data();
    void logsInAndAnswers();
    void refusesALogIn_data();
    void refusesALogIn();
    void namesThePlaceOfAFault_data();
    void namesThePlaceOfAFault();
    void givesRowsInSeveralFetches();
    void answersABreak();
    void keepsChangesUntilTheyAreCommitted();
    void runsAnOpenCursorAgain();
    void closesCursors();
    void fillsTheCatalogue();
};

// A row's name is also the key under which oracleBytes() holds the expected bytes, so the two must
// be spelled alike.
void TestOracleServer::writesTheKnownBytes_data()
{
    QTest::addColumn<QByteArray>("bytes");
    const auto row
        = [](const char *name, const QByteArray &bytes) { QTest::newRow(name) << bytes; };
    row("number-0", OracleWriter().number(0).bytes());
    row("number-255", OracleWriter().number(255).bytes());
    row("number-256", OracleWriter().number(256).bytes());
    row("number-65535", OracleWriter().number(65535).bytes());
    row("number-65536", OracleWriter().number(65536).bytes());
    row("number-negative", OracleWriter().number(-5).bytes());
    row("bytes-254", OracleWriter().string(QByteArray(254, 'a')).bytes());
    row("bytes-65536", OracleWriter().string(QByteArray(65536, 'a')).bytes());
    row("pair-without-value", OracleWriter().pair("K", {}).bytes());
    row("decimal-1", oracleValue(2, 1));
    row("decimal-101", oracleValue(2, 101));
    row("decimal-0.1", oracleValue(2, 0.1));
    row("decimal--1", oracleValue(2, u"-1"_s));
    row("decimal-0", oracleValue(2, u"0.00"_s));
    row("date", oracleValue(12, u"2022-12-31 23:59:59"_s));
    row("timestamp", oracleValue(180, u"2022-12-31 23:59:59.5"_s));
    // Only the outer two of three columns differ. The byte at 3 says which ones, after the
    // message's code and the two bytes that count the values sent.
    const QByteArray repeating = OracleMessages(24).row({"a", "b", "c"}, {"x", "b", "y"}).bytes();
    row("bit-vector", repeating.mid(3, 1));
}

void TestOracleServer::writesTheKnownBytes()
{
    QFETCH(QByteArray, bytes);
    QCOMPARE(bytes.toHex(' '), oracleBytes(QTest::currentDataTag()).toHex(' '));
}

// The expected bytes are written out, so an error in the encoder cannot hide in the expectation.
void TestOracleServer::writesValues_data()
{
    QTest::addColumn<QString>("type");
    QTest::addColumn<QVariant>("value");
    QTest::addColumn<QByteArray>("bytes");
    const auto row = [](const char *type, const QVariant &value, const char *bytes) {
        QTest::addRow("%s %s", type, qPrintable(value.toString()))
            << QString::fromLatin1(type) << value << hex(bytes);
    };
    // Ten pairs of digits, each stored with 1 added: 12 becomes 0D and 90 becomes 5B. The first
    // byte is C1 for one pair before the point and grows by 1 with each further pair, hence CA.
    row("NUMBER", u"12345678901234567890"_s, "CA 0D 23 39 4F 5B 0D 23 39 4F 5B");
    // Trailing zeros go. Plain 0.01 would begin with C0; for a negative number that is inverted to
    // 3F, the digit 1 becomes 101 - 1 = 64 in hex, and 66 closes the value.
    row("NUMBER(9,4)", u"-0.0100"_s, "3F 64 66");
    // The largest exponent: 1e125 is 10 times 100 to the power of 62, so the first byte is C1 + 62
    // = FF and the digit is 10 + 1.
    row("NUMBER", u"1e125"_s, "FF 0B");
    row("DATE", QVariant(), "");
    row("TIMESTAMP(6)", u"2022-12-31 23:59:59"_s, "78 7A 0C 1F 18 3C 3C");
    // The time is stored in UTC, 23:59:59 of the day before, and each of its parts has 1 added.
    // 1DCD6500 is half a second in nanoseconds; the zone follows as 20 + 1 and 60 + 30.
    row("TIMESTAMP(6) WITH TIME ZONE", u"2023-01-01 01:29:59.5 +01:30"_s,
        "78 7A 0C 1F 18 3C 3C 1D CD 65 00 15 5A");
    row("BINARY_FLOAT", 1.0, "BF 80 00 00");
    // A negative number has all its bits inverted, a positive one just its sign bit, as in the row
    // above.
    row("BINARY_DOUBLE", -1.0, "40 0F FF FF FF FF FF FF");
    // Years are offset by 80000000 in hex and months by 60, so -1 gives 7FFFFFFF and -6 gives 54,
    // which is 36 in hex.
    row("INTERVAL YEAR TO MONTH", u"-1-6"_s, "7F FF FF FF 36");
    // Days and nanoseconds are offset by 80000000 in hex; hours, minutes and seconds by 60, so 4
    // becomes 40 in hex.
    row("INTERVAL DAY TO SECOND", u"3 04:05:06.5"_s, "80 00 00 03 40 41 42 9D CD 65 00");
    row("RAW(2)", hex("00 FF"), "00 FF");
    row("VARCHAR2(5)", u"ü"_s, "C3 BC");
}

void TestOracleServer::writesValues()
{
    QFETCH(QString, type);
    QFETCH(QVariant, value);
    QFETCH(QByteArray, bytes);
    QCOMPARE(oracleValue(oracleTypeNumber(type), value).toHex(' '), bytes.toHex(' '));
}

void TestOracleServer::refusesWhatNoClientMayWrite_data()
{
    QTest::addColumn<QString>("fault"); // empty: it is read
    const auto row = [](const char *name, const char *fault) {
        QTest::newRow(name) << QString::fromLatin1(fault);
    };
    row("number-65536", "");
    // A size byte of 129 is 81 in hex: the high bit marks a negative number, which is refused in a
    // request.
    row("number-negative", "test, byte 1, field: a number with the size 129");
    row("number-too-long", "test, byte 1, field: a number with the size 3");
    row("number-cut", "test, byte 2, field: the message ends");
    row("bytes-254", "");
    row("bytes-65536", "");
    row("bytes-253", "test, byte 1, field: a string with the size 253");
    row("bytes-null", "test, byte 1, field: a string with the size 255");
    row("bytes-no-chunk", "test, byte 2, field: 0 bytes in chunks");
}

void TestOracleServer::refusesWhatNoClientMayWrite()
{
    QFETCH(QString, fault);
    const QByteArray name = QTest::currentDataTag();
    QByteArray bytes = oracleBytes(name.constData());
    // Handing over single bytes makes the reader join values across the smallest possible parts.
    // An empty part, once the bytes are used up, stands for the end of the message.
    OracleRequest request(u"test"_s, [&bytes] { // a byte at a time
        const QByteArray part = bytes.left(1);
        bytes.remove(0, 1);
        return part;
    });
    QString found;
    try {
        if (name.startsWith("number"))
            request.number("field");
        else
            request.string("field");
        // Finds bytes left over behind the value, which would otherwise go unnoticed in the rows
        // that expect no fault.
        request.end();
        QVERIFY(bytes.isEmpty());
    } catch (const OracleFault &thrown) {
        found = QString::fromUtf8(thrown.what());
    }
    QCOMPARE(found, fault);
}

// Below the limits that Client looks at: lengths stay at two bytes, execute requests lack both
// late additions, and the login sends six pairs.
static const Manner old{.protocol = 314,
                        .fieldVersion = 7,
                        .banner = u"Stand-in Release 11.2"_s,
                        .verifier = 0x0B92,
                        .countsInVerifier = true};
// Has lengths of four bytes, but neither end marks, which start at protocol 319, nor the token
// byte, which starts at field version 18.
static const Manner middle{
    .protocol = 317, .fieldVersion = 13, .banner = u"Stand-in Version 19.3"_s};

void TestOracleServer::logsInAndAnswers_data()
{
    QTest::addColumn<int>("protocol");
    QTest::addColumn<int>("trouble");
    QTest::newRow("314") << 314 << int(OracleServer::None);
    QTest::newRow("317") << 317 << int(OracleServer::None);
    QTest::newRow("319") << 319 << int(OracleServer::None);
    QTest::newRow("the password expires") << 317 << int(OracleServer::ExpiringPassword);
    QTest::newRow("a wrong proof") << 319 << int(OracleServer::WrongProof);
}

void TestOracleServer::logsInAndAnswers()
{
    QFETCH(int, protocol);
    QFETCH(int, trouble);
    Manner manner = protocol == 314 ? old : protocol == 317 ? middle : Manner();
    manner.resends = 3;
    manner.trouble = OracleServer::Trouble(trouble);
    // An older and a newer server are asked over TLS as well.
    Client client(manner, u"orcl"_s, protocol != 317);
    // The server asks for the packet three times, as set in resends, and accepts the fourth.
    for (int i = 0; i < 3; ++i)
        QCOMPARE(client.connect(), 11);
    QCOMPARE(client.connect(), 2);
    QCOMPARE(client.answer().size(), protocol == 319 ? 37 : protocol == 317 ? 33 : 32);
    client.negotiate();
    client.logIn();
    // A warning about the password comes in front of the usual answer, so the first byte is then
    // 15 and not 8.
    QCOMPARE(client.answer()[0], trouble == OracleServer::ExpiringPassword ? char(15) : char(8));
    // The proof is 16 bytes of filling and then a text of 16 characters. It must differ just in
    // the row where the server is told to send a wrong one.
    QCOMPARE(oracleDecrypted(client.given("AUTH_SVR_RESPONSE"), client.key()).mid(16, 16)
                 == "SERVER_TO_CLIENT",
             trouble != OracleServer::WrongProof);
    const QByteArray end = protocol == 319 ? hex("1D") : QByteArray();
    QVERIFY(client.answer().endsWith(hex("09 0101 0107") + end));

    // One column, described with what the server's version has.
    const QByteArray &answer = client.execute("SELECT 101 AS n FROM dual");
    // The middle part is missing for protocol 314, and the last 8 bytes are there for 319 alone.
    // 4E is the name N: the unquoted n has become upper case.
    const QByteArray column = hex("02 80 26 81 0116 00 04 10000010 00 0101 00 00 02 03E8")
        + hex(protocol == 314 ? "" : "02 3FFE") + hex("01 01 0101 01 4E 00 00 0101 00")
        + hex(protocol == 319 ? "00 00 00 02 012C 02 01" : "");
    QVERIFY2(answer.contains(hex("0101 33") + column + hex("0107 07 787A0C1F183C3C")),
             answer.toHex(' ').constData());
    // The row is followed at once by the message that there are no more, so one answer holds the
    // whole result.
    QVERIFY(answer.contains(hex("07 03") + oracleBytes("decimal-101") + hex("04 0101 0107")));
    QVERIFY(answer.endsWith("ORA-01403: no data found\n" + end));
    QCOMPARE(OracleServer::instance().faults(), QStringList());
    const OracleServer::Login login = OracleServer::instance().logins().value(0);
    QCOMPARE(login.host, u"dbhost"_s);
    QCOMPARE(login.wasEncrypted, protocol != 317);
}

void TestOracleServer::refusesALogIn_data()
{
    QTest::addColumn<int>("trouble");
    QTest::addColumn<QString>("service");
    QTest::addColumn<QString>("password");
    QTest::addColumn<QByteArray>("answer");
    const QString right = OracleServer::instance().password();
    const QString orcl = u"orcl"_s;
    QTest::newRow("no service") << int(OracleServer::None) << u"nothing"_s << right
                                << QByteArray("ERR=12514");
    QTest::newRow("refused") << int(OracleServer::Refuse) << orcl << right
                             << QByteArray("ERR=12514");
    QTest::newRow("led elsewhere")
        << int(OracleServer::Redirect) << orcl << right << QByteArray("HOST=elsewhere");
    QTest::newRow("wrong password")
        << int(OracleServer::None) << orcl << u"wrong"_s << QByteArray("ORA-01017: ");
    QTest::newRow("locked") << int(OracleServer::LockedAccount) << orcl << right
                            << QByteArray("ORA-28000: ");
    QTest::newRow("empty answer") << int(OracleServer::EmptyAnswer) << orcl << right
                                  << QByteArray();
}

void TestOracleServer::refusesALogIn()
{
    QFETCH(int, trouble);
    QFETCH(QString, service);
    QFETCH(QString, password);
    QFETCH(QByteArray, answer);
    Client client({.trouble = OracleServer::Trouble(trouble)}, service);
    // Some rows are already refused here, and the refusal is then the answer that is checked
    // below.
    if (client.connect() == 2) {
        client.negotiate();
        client.logIn(password);
    }
    // An expected empty answer needs its own comparison, because contains() is true for an empty
    // argument whatever the answer is.
    QVERIFY2(answer.isEmpty() ? client.answer().isEmpty() : client.answer().contains(answer),
             client.answer().constData());
    // After a refusal the server must hang up. A refusal it was told to give is no fault of the
    // client, so the list stays empty.
    QCOMPARE(client.receive(), 0);
    QCOMPARE(OracleServer::instance().faults(), QStringList());
}

// A place from 0 on is the index of the byte to overwrite, while the faults count bytes from 1.
// Negative places stand for changes of another kind, made in the test below.
void TestOracleServer::namesThePlaceOfAFault_data()
{
    QTest::addColumn<int>("place"); // of a byte in the request for "SELECT 1 FROM dual"
    QTest::addColumn<int>("byte");
    QTest::addColumn<QString>("fault");
    const auto row = [](const char *name, int place, int byte, const char *fault) {
        QTest::newRow(name) << place << byte << QString::fromLatin1(fault);
    };
    row("sequence", 2, 9, "execute, byte 3, sequence number: 9 in place of 3");
    row("token", 3, 1, "execute, byte 4, token number: 1 in place of 0");
    // Options and SQL length are judged once the SQL has been read, so both faults name byte 70,
    // where the text ends, and not the changed byte.
    row("options", 6, 0x21, "execute, byte 70, options: 8021 in place of 8061");
    row("SQL length", 10, 17, "execute, byte 70, SQL: 17 bytes are announced");
    row("array length", 13, 12, "execute, byte 14, execution array length: 12 in place of 13");
    row("pointer", 15, 1, "three absent pointers: 00 01 00 in place of 00 00 00");
    // The last byte is the 13th number of the array, a 0. As a 1 it announces one more byte, which
    // never comes.
    row("end of the array", -1, 1, "execution array: the message ends");
    row("a byte too many", -2, 0, "execute, byte 87, the end: 1 bytes are left");
    row("a byte too few", -3, 0, "the message ends");
    row("a large packet", -4, 0, "a length of 9000");
    row("wrong flags", -5, 0, "data flags 0x40 in place of 0x800");
    row("no flags", -6, 0, "the last packet has no data flags 0x800");
    row("unknown cursor", -7, 0, "close cursors: there is no cursor 7");
    row("unknown block", -8, 0, "the test has no answer for: BEGIN p; END;");
}

void TestOracleServer::namesThePlaceOfAFault()
{
    QFETCH(int, place);
    QFETCH(int, byte);
    QFETCH(QString, fault);
    Client client({});
    client.begin();
    // Made before the execute request, so that it takes sequence number 3 and the other one 4.
    // Both travel in one message.
    const QByteArray closing = place == -7
        ? client.function("11 69") + hex("01") + oracleBytes("cursors-7-300")
        : QByteArray();
    QByteArray request
        = closing + client.executeRequest(place == -8 ? "BEGIN p; END;" : "SELECT 1 FROM dual");
    if (place >= 0)
        request[place] = char(byte);
    else if (place == -1)
        request.back() = 1;
    else if (place == -2)
        request += '\0';
    else if (place == -3)
        request.chop(1);
    if (place == -4)
        client.sendPacket(6, QByteArray(8992, '\0'));
    else
        client.send(request, place == -5 ? 0x40 : place == -6 ? 0 : -1);
    // The server ends the link after a fault, so the next bytes cannot be misread.
    QCOMPARE(client.receive(), 0);
    QVERIFY2(OracleServer::instance().lastFault().contains(fault),
             qPrintable(OracleServer::instance().lastFault()));
}

void TestOracleServer::givesRowsInSeveralFetches()
{
    OracleAnswer rows{.columns = {{u"NUMBER"_s, u"N"_s}, {u"VARCHAR2(9)"_s, u"T"_s}}};
    for (int i = 0; i < 50; ++i)
        rows.rows.append({i + 1, u"same"_s});
    // The first answer brings 50 rows, as executeRequest() asks. The 51st and the error behind it
    // are left for a fetch.
    rows.rows.append({51, u"same"_s});
    rows.error = 1555;
    rows.message = u"snapshot too old"_s;
    OracleServer &server = OracleServer::instance();
    Client client({.endsByFlags = true, .cut = 5});
    client.begin();
    server.answer(u"many"_s, rows);
    const QByteArray first = client.execute("SELECT * FROM many");
    // The first row has both values, the others say that the second one repeats.
    QVERIFY(first.contains(hex("07 02 C102 04") + "same" + hex("15 0101 01 07 02 C103 15")));
    // An error that comes after all the rows must not show before they have been fetched.
    QVERIFY(!first.contains("ORA-"));
    // Here the header of the rows says it.
    const QByteArray second = client.fetch(251, 500);
    // C134 is 51, whose single digit is stored with 1 added. The text that repeats is not sent, so
    // the error's 04 follows directly.
    QVERIFY2(second.startsWith(hex("06 02 0101 02012C 0132 00 0101 01 01 00 07 02 C134 04")),
             second.toHex(' ').constData());
    QVERIFY(second.contains("ORA-01555: snapshot too old"));
    // The error has ended the cursor, so a further fetch is out of sequence.
    QVERIFY(client.fetch(251, 500).contains("ORA-01002"));

    const QList<OracleColumn> column{{u"NUMBER"_s, u"N"_s}};
    // The rows are computed when they are asked for, with values that run from 1 to 9 over and
    // over.
    const auto ready = std::make_shared<OracleReadyRows>(
        column, 20'000, [](int row) { return QVariantList{row % 9 + 1}; });
    server.answer(u"ready"_s, OracleAnswer{.columns = column, .readyRows = ready});
    QVERIFY(client.execute("SELECT * FROM ready").contains(hex("07 02 C102 07 02 C103 07")));
    // Rows 0 to 49 came with the execute, so this fetch brings 50 to 10049. The value 1 stands at
    // multiples of 9, from 54 to 10044, which makes 1111.
    QCOMPARE(client.fetch(252, 10'000).count(hex("07 02 C102")), 1111);
    // The 9950 rows that remain are fewer than asked for, so the end comes with them.
    QVERIFY(client.fetch(252, 10'000).contains("ORA-01403"));
    QCOMPARE(server.faults(), QStringList());
}

void TestOracleServer::answersABreak()
{
    OracleServer &server = OracleServer::instance();
    server.answer(u"slow"_s, {Step{.kind = Step::Silence}});
    Client client({});
    client.begin();
    server.answer(u"slow"_s, {Step{.kind = Step::Silence}});
    // The whole exchange after an interrupt: the server sends break and reset, waits for the
    // client's reset, and only then reports the cancelled statement.
    const auto expectBreak = [&client] {
        QCOMPARE(client.receive(), 12);
        QCOMPARE(client.answer(), oracleBytes("marker-break"));
        QCOMPARE(client.receive(), 12);
        QCOMPARE(client.answer(), oracleBytes("marker-reset"));
        client.sendPacket(12, oracleBytes("marker-reset"));
        QCOMPARE(client.receive(), 6);
        QVERIFY(client.answer().contains("ORA-01013: "));
    };
    client.send(client.executeRequest("SELECT slow FROM dual"));
    client.sendPacket(12, oracleBytes("marker-interrupt"));
    expectBreak();
    // Between two requests it takes the next one with it.
    client.sendPacket(12, oracleBytes("marker-interrupt"));
    client.send(client.executeRequest("SELECT 1 FROM dual"));
    expectBreak();
    // The link goes on in step: the two cancelled requests have used up their sequence numbers on
    // both sides.
    QVERIFY(client.execute("SELECT 1 FROM dual").contains("ORA-01403"));
    QCOMPARE(server.breaks(), 2);
    QCOMPARE(server.faults(), QStringList());
}

void TestOracleServer::keepsChangesUntilTheyAreCommitted()
{
    OracleServer &server = OracleServer::instance();
    // A service of its own, so that the tables do not meet those of other tests.
    const QString service = server.createDatabase();
    const QString count = u"SELECT count(*) FROM t"_s;
    Client client({}, service);
    client.begin();
    client.execute("CREATE TABLE t (a NUMBER(5) PRIMARY KEY, b VARCHAR2(20 CHAR) NOT NULL)");
    // Error 0 and two rows.
    QVERIFY(client.execute("INSERT INTO t VALUES (1, 'x'), (2, 'y')")
                .contains(hex("00 0102 0103 04 FFFFFFFF")));
    // query() looks from outside the client's transaction, so the two new rows do not show yet.
    QCOMPARE(server.query(count, service), u"0\n"_s);
    QVERIFY(
        client.execute("SELECT DBMS_TRANSACTION.LOCAL_TRANSACTION_ID FROM dual").contains("1.2."));
    client.execute("ROLLBACK");
    QCOMPARE(server.query(count, service), u"0\n"_s);
    client.execute("INSERT INTO t VALUES (1, 'x')");
    // A failed statement undoes itself but not the transaction: the row inserted before it is
    // still there for the commit, hence a count of 1.
    QVERIFY(client.execute("INSERT INTO t VALUES (1, 'x')").contains("ORA-00001: "));
    QVERIFY(client.execute("INSERT INTO t VALUES (2, NULL)").contains("ORA-01400: "));
    client.execute("COMMIT");
    QCOMPARE(server.query(count, service), u"1\n"_s);
    client.execute("INSERT INTO t VALUES (2, 'x')");
    client.execute("CREATE TABLE u (a DATE)"); // commits
    QCOMPARE(server.query(count, service), u"2\n"_s);
    QVERIFY(client.execute("SELECT a FROM nowhere").contains("ORA-00942: "));
    QVERIFY(client.execute("SELECT 1 FROM dual;").contains("ORA-00911: "));
    QCOMPARE(server.faults(), QStringList());
}

void TestOracleServer::runsAnOpenCursorAgain()
{
    Client client({});
    client.begin();
    client.execute("SELECT 101 FROM dual");
    // Names cursor 251 (FB), the first one that a connection gets, and has no SQL: its pointer and
    // length are 0. The array starts with 0 where a new statement has 1, and carries the 50 rows
    // in its second number.
    client.send(client.function("03 5E") + oracleBytes("options-known-query")
                + hex("01 FB 00 00 01 01 0D 000000 01 32 04 7FFFFFFF 0000 0000000000 0000 0000 01"
                      "0000000000000000 0000000000 0000"
                      "00 01 32 0000000000 0101 00 02 8000 000000"));
    client.receive();
    QVERIFY(client.answer().contains(hex("07 03") + oracleBytes("decimal-101")));
    QCOMPARE(OracleServer::instance().faults(), QStringList());
}

void TestOracleServer::closesCursors()
{
    OracleServer &server = OracleServer::instance();
    Client client({});
    client.begin();
    // Taken after the login, so that just the statements of this test are counted.
    const int before = server.openCursors();
    for (int i = 0; i < 300; ++i)
        client.execute("COMMIT");
    QCOMPARE(server.openCursors(), before + 300);
    // Two cursors are closed, 251 and 252, in front of the next statement and in the same message.
    // That statement opens one itself, so 300 becomes 299.
    const QByteArray closing = client.function("11 69") + hex("01 01 02 01 FB 01 FC");
    client.send(closing + client.executeRequest("COMMIT"));
    client.receive();
    QCOMPARE(server.openCursors(), before + 299);
    QCOMPARE(server.faults(), QStringList());
    client.execute("COMMIT");
    client.execute("COMMIT");
    // The first of the two statements reaches 300, which is still accepted; the second opens the
    // 301st.
    QCOMPARE(server.lastFault(), u"execute: 301 cursors are open"_s);
}

void TestOracleServer::fillsTheCatalogue()
{
    OracleServer &server = OracleServer::instance();
    Client client({}, server.createDatabase());
    client.begin();
    client.execute("CREATE TABLE parents (id NUMBER(9) PRIMARY KEY)");
    // The owner is written once in quotes and once without. Both must lead to the same TESTER, as
    // unquoted names are turned to upper case.
    client.execute("CREATE TABLE \"TESTER\".children (id NUMBER(9,2) REFERENCES tester.parents, at "
                   "TIMESTAMP(6) WITH "
                   "TIME ZONE)");
    // Only children has a second column, so the condition leaves one row. R is the foreign key of
    // that table, joined by table and not by column, which is why it appears beside AT.
    QVERIFY(client
                .execute("SELECT c.column_name || ' ' || c.data_type || ' ' || k.constraint_type "
                         "FROM all_tab_columns c JOIN all_constraints k ON k.owner = c.owner AND "
                         "k.table_name = c.table_name WHERE c.owner = 'TESTER' AND c.column_id = 2")
                .contains("AT TIMESTAMP(6) WITH TIME ZONE R"));
    QCOMPARE(server.faults(), QStringList());
}

QTEST_GUILESS_MAIN(TestOracleServer)
#include "tst_oracle_server.moc"
