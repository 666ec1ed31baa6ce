/*
 * Checks the byte level of an Oracle login in memory, without a socket. A writer function runs
 * against a write buffer and its bytes are compared with expected ones; answers go the other way,
 * from handmade bytes through a read buffer into the login readers. The password part plays both
 * sides, with LoginVerifier as the server and PasswordProof as the client. Many expected bytes
 * come from oracleBytes(), which is asked by name, so the names used here have to match those it
 * knows. The tests share no state.
 */
#include "engines/engine_error.h"
#include "engines/oracle/field_version.h"
#include "engines/oracle/login_messages.h"
#include "engines/oracle/oracle_requests.h"
#include "engines/oracle/password_proof.h"
#include "engines/oracle/ttc_buffers.h"
#include "oracle_peer.h"
#include "testing/oracle/oracle_bytes.h"

#include <QTest>

using namespace Qt::StringLiterals;

// The length comes from the array, so zero bytes within the data don't end it. Callers whose
// buffer outlives one expression keep the bytes in a variable beside it.
static TtcReadBuffer reading(const QByteArray &bytes)
{
    return TtcReadBuffer({bytes.constData(), size_t(bytes.size())});
}

template <typename Write> static QByteArray written(Write write)
{
    TtcWriteBuffer out;
    write(out);
    return out.takeBytes();
}

// An empty result means that work threw no EngineError. Exceptions of other types pass through.
template <typename Work> static QString refusalOf(Work work)
{
    try {
        work();
    } catch (const EngineError &error) {
        return error.message;
    }
    return {};
}

// Qt Test runs the private slots in the order of their declaration. A slot ending in _data fills a
// table first, and its namesake then runs once for each row.
class TestOracleLogin : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void writesNumbersAndBytesAsServersReadThem();
    void readsWhatItWrites();
    void refusesBrokenNumbers_data();
    void refusesBrokenNumbers();
    void sendsTheKnownBytesOfTheNegotiation();
    void learnsTheVersionFromTheBanner_data();
    void learnsTheVersionFromTheBanner();
    void writesStatementsForEveryVersion();
    void provesThePasswordToAServerThatProvesItself_data();
    void provesThePasswordToAServerThatProvesItself();
    void takesOnlySaneIterations();
    void refusesAPasswordInAnOlderForm();
    void readsLoginAnswers();
    void readsNoEndlessLogin();
    void namesTheTimeZone();
};

void TestOracleLogin::writesNumbersAndBytesAsServersReadThem()
{
    // These lie on both sides of a step in width: 255 is the last number that fits in one byte and
    // 65535 the last that fits in two.
    for (const quint32 number : {0U, 255U, 256U, 65535U, 65536U}) {
        const QByteArray name = "number-" + QByteArray::number(number);
        const QByteArray bytes = oracleBytes(name.constData());
        QCOMPARE(written([&](auto &out) { out.writeUB4(number); }), bytes);
        QCOMPARE(reading(bytes).readUB4(), number);
    }
    for (const int size : {253, 254, 65536}) {
        const QByteArray name = "bytes-" + QByteArray::number(size);
        const QByteArray bytes = oracleBytes(name.constData());
        const QByteArray letters(size, 'a');
        if (size > 253) // which is read in one piece, but written in chunks
            QCOMPARE(written([&](auto &out) { out.writeBytes(letters); }), bytes);
        QCOMPARE(reading(bytes).readBytes(), letters.toStdString());
    }
    QCOMPARE(written([](auto &out) { out.writeKeyValue("K", ""); }),
             oracleBytes("pair-without-value"));
    QCOMPARE(written([](auto &out) { out.writeCharsetUtf8(); }), oracleBytes("charset-utf8"));
}

void TestOracleLogin::readsWhatItWrites()
{
    QVERIFY(reading(oracleBytes("bytes-null")).readBytes().empty());
    QVERIFY(reading(oracleBytes("bytes-no-chunk")).readBytes().empty());
    // The umlaut takes two bytes in UTF-8, so a length counted in characters would not survive
    // this round trip.
    const QByteArray pair = written([](auto &out) { out.writeKeyValue("KEY", "Wert ü", 7); });
    const TtcReadBuffer::Pair read = reading(pair).readKeyValue();
    QCOMPARE(read.key, u"KEY"_s);
    QCOMPARE(read.value, u"Wert ü"_s);
    QCOMPARE(read.flags, 7U);
    // The top bit of the size byte carries the sign: 0x82 means two bytes and negative, and 0x01
    // 0x2c is 300.
    QCOMPARE(reading("\x82\x01\x2c").readSB4(), -300);
    QVERIFY(!refusalOf([] { reading("\x01\xff").readText(); }).isEmpty());
}

// The row names serve twice: refusesBrokenNumbers() also passes them to oracleBytes() to get the
// broken bytes, so a renamed row would ask for other bytes.
void TestOracleLogin::refusesBrokenNumbers_data()
{
    QTest::addColumn<QString>("message");
    QTest::newRow("number-negative")
        << u"Unexpected negative integer (size byte 0x81) at position 0"_s;
    QTest::newRow("number-too-long") << u"Integer too large: size=3 exceeds maxSize=2"_s;
    QTest::newRow("number-cut")
        << u"Buffer overflow: need 1 bytes at position 2, but only 0 available"_s;
}

void TestOracleLogin::refusesBrokenNumbers()
{
    QFETCH(QString, message);
    const QByteArray bytes = oracleBytes(QTest::currentDataTag());
    QCOMPARE(refusalOf([&] { reading(bytes).readUB2(); }), u"ORA-12547: "_s + message);
}

void TestOracleLogin::sendsTheKnownBytesOfTheNegotiation()
{
    QCOMPARE(written(writeProtocolRequest), oracleBytes("protocol-request"));
    for (const bool marksEnds : {false, true}) {
        const QByteArray types
            = written([marksEnds](auto &out) { writeDataTypes(out, 24, marksEnds); });
        // The byte 0x35 is 53, the length of the compile capabilities that follow it; 0x07 is the
        // length of the runtime capabilities.
        const QByteArray start = "\x02\x69\x03\x69\x03\x03\x35"
            + oracleBytes(marksEnds ? "compile-capabilities-end" : "compile-capabilities") + '\x07'
            + oracleBytes("runtime-capabilities") + oracleBytes("data-type-1")
            + oracleBytes("data-type-2");
        QVERIFY(types.startsWith(start));
        // The rows start at 7 + 53 + 1 + 7 = 68. Then come 316 rows of eight bytes and two closing
        // bytes, 2598 in all.
        QCOMPARE(types.size(), 7 + 53 + 1 + 7 + 316 * 8 + 2);
        QSet<QByteArray> rows;
        // The set swallows duplicates, so 316 entries mean that no two rows begin with the same
        // two bytes.
        for (qsizetype row = 68; row < types.size() - 2; row += 8)
            rows.insert(types.sliced(row, 2));
        QCOMPARE(rows.size(), 316);
        // Byte 14 is the capability at index 7, after the seven leading bytes. It has to repeat
        // the field version that was passed in.
        QCOMPARE(written([](auto &out) { writeDataTypes(out, 13, false); })[14], char(13));
    }
}

void TestOracleLogin::learnsTheVersionFromTheBanner_data()
{
    QTest::addColumn<QByteArray>("banner");
    QTest::addColumn<int>("version"); // 0: none
    QTest::addColumn<int>("fieldVersion"); // of the server's capabilities; 0: it sends none
    QTest::newRow("release") << QByteArray("Database 23ai Release 23.4") << 23 << 24;
    QTest::newRow("version") << QByteArray("Server Version 19.3") << 19 << 13;
    // Without the word Release or Version, a whole number standing alone is taken. In the next row
    // 86 and 64 are joined to other characters and 2.4 is no whole number, so no version is found.
    QTest::newRow("number alone") << QByteArray("Linux 64 bit") << 64 << 7;
    QTest::newRow("no number") << QByteArray("x86_64/Linux 2.4") << 0 << 24;
    QTest::newRow("no capabilities") << QByteArray("Release 12.2") << 12 << 0;
}

void TestOracleLogin::learnsTheVersionFromTheBanner()
{
    QFETCH(QByteArray, banner);
    QFETCH(int, version);
    QFETCH(int, fieldVersion);
    // The banner ends with a zero byte, and the later blocks carry their count or length. Without
    // a field version the answer stops before the capabilities, which the reader has to accept and
    // report as -1.
    const QByteArray answer = written([&](auto &out) {
        out.writeUint8(29); // of the answer before
        out.writeUint8(1);
        out.writeUint8(6);
        out.writeUint8(0);
        out.writeRaw(banner);
        out.writeUint8(0);
        out.writeRaw("\x69\x03");
        out.writeUint8(1);
        // The size is given because a plain literal would end before its zero byte.
        out.writeRaw(QByteArray("\x01\x00", 2)); // one character set of five bytes
        out.writeZeros(5);
        out.writeUint16BE(3);
        out.writeZeros(3);
        if (fieldVersion > 0) {
            out.writeUint8(8);
            out.writeZeros(7);
            out.writeUint8(quint32(fieldVersion));
        }
    });
    TtcReadBuffer in = reading(answer);
    const ProtocolAnswer read = readProtocolAnswer(in);
    QCOMPARE(read.banner, QString::fromLatin1(banner));
    QCOMPARE(read.serverMajorVersion().value_or(0), version);
    QCOMPARE(read.fieldVersion, fieldVersion > 0 ? fieldVersion : -1);
}

void TestOracleLogin::writesStatementsForEveryVersion()
{
    // The first number of the pair is the sequence number, seen as the third byte of the message.
    // The second is the field version, which decides what fields are written.
    const auto execute = [](int version, const QByteArray &sql, TtcStatement kind) {
        return written([&](auto &out) { writeExecute(out, {3, version}, sql, kind); });
    };
    constexpr auto query = TtcStatement::Query;
    // The blanks only part the fields, as fromHex() skips them. 0112 is the statement's length,
    // 18, as a size byte and a value; it stands again as 12 right before the text.
    QCOMPARE(execute(24, "SELECT 1 FROM dual", query),
             QByteArray::fromHex("035E0300 028061 00 01 0112 01 010D 000000 0132 047FFFFFFF 00 00"
                                 "0000000000 00 00 00 00 01 0000000000000000"
                                 "0000000000 0000 12")
                 + "SELECT 1 FROM dual"
                 + QByteArray::fromHex("0101 00 0000000000 0101 00 028000 000000"));
    const QByteArray oldest = execute(7, "SELECT 1 FROM dual", query);
    const QByteArray head = "\x03\x5e\x03";
    QVERIFY(oldest.startsWith(head + oracleBytes("options-new-query")));
    QVERIFY(execute(7, "COMMIT", TtcStatement::Other)
                .startsWith(head + oracleBytes("options-new-other")));
    QVERIFY(execute(7, "BEGIN p; END;", TtcStatement::Block)
                .startsWith(head + oracleBytes("options-new-block")));
    // Against version 7, version 8 writes five bytes more, 17 seven and 18 eight, so a field tied
    // to the wrong version shows up in the size.
    QCOMPARE(execute(8, "SELECT 1 FROM dual", query).size(), oldest.size() + 5);
    QCOMPARE(execute(17, "SELECT 1 FROM dual", query).size(), oldest.size() + 7);
    QCOMPARE(execute(18, "SELECT 1 FROM dual", query).size(), oldest.size() + 8);
    const QByteArray define = written([](auto &out) {
        writeDefine(out, {3, 7}, 300, {{.type = 112, .textForm = 1, .size = 4000}});
    });
    QVERIFY(define.startsWith(head + oracleBytes("options-define")));
    QVERIFY(
        define.endsWith(QByteArray::fromHex("70 01 0000 020FA0 00 0402000000 00 00 020369 01 00")));
    const QByteArray close = written([](auto &out) { writeCloseCursors(out, {4, 24}, {7, 300}); });
    QCOMPARE(close, QByteArray("\x11\x69\x04\x00\x01", 5) + oracleBytes("cursors-7-300"));
    // Cursor 300 is written as 02 012c and the 500 rows asked for as 02 01f4. At version 13 no
    // zero byte follows the sequence number, unlike in the close message above.
    QCOMPARE(written([](auto &out) {
                 writeFetch(out, {2, 13}, 300, 500);
             }),
             QByteArray("\x03\x05\x02\x02\x01\x2c\x02\x01\xf4"));
}

void TestOracleLogin::provesThePasswordToAServerThatProvesItself_data()
{
    QTest::addColumn<QString>("password");
    QTest::addColumn<int>("keySize");
    QTest::newRow("usual") << u"tiger"_s << 48;
    QTest::newRow("not ASCII") << u"Gänsefüßchen„"_s << 32;
    QTest::newRow("empty") << QString() << 64;
}

void TestOracleLogin::provesThePasswordToAServerThatProvesItself()
{
    QFETCH(QString, password);
    QFETCH(int, keySize);
    const LoginVerifier server(password, keySize);
    // The client gets only the challenge and the password. The server's side then works out the
    // key from what the proof holds, so both reach it by their own way.
    const PasswordProof proof(
        PasswordVerifier::fromPairs(server.challenge(), PasswordVerifier::speedyType), password);
    QCOMPARE(proof.sessionKey().size(), 64);
    QCOMPARE(proof.speedyKey().size(), 160);
    const QByteArray key = server.keyFor(proof.sessionKey(), proof.password());
    QVERIFY(!key.isEmpty());
    // The 160 hex digits make 80 bytes, of which the first 16 are cut off before the comparison.
    QCOMPARE(LoginVerifier::crypted(QByteArray::fromHex(proof.speedyKey()), key, false).sliced(16),
             server.derivedKey());

    QVERIFY(proof.acceptsServer(LoginVerifier::proof(key)));
    QVERIFY(!proof.acceptsServer(LoginVerifier::proof(QByteArray(32, 'k'))));
    QVERIFY(!proof.acceptsServer("00"));
}

void TestOracleLogin::takesOnlySaneIterations()
{
    // The iterations are taken from the bytes behind the first 16 of AUTH_VFR_DATA. The two odd
    // counts beside it must not disturb that, and a value that is too high or absent gives 4096.
    const auto iterations = [](const char *name) {
        const QByteArray data = QByteArray(16, 's') + oracleBytes(name);
        return PasswordVerifier::fromPairs({{u"AUTH_VFR_DATA"_s, QString::fromLatin1(data.toHex())},
                                            {u"AUTH_PBKDF2_SDER_COUNT"_s, u"abc"_s},
                                            {u"AUTH_PBKDF2_VGEN_COUNT"_s, u"100001"_s}},
                                           PasswordVerifier::plainType)
            .iterations;
    };
    QCOMPARE(iterations("iterations-4096"), 4096);
    QCOMPARE(iterations("iterations-10000"), 10000);
    QCOMPARE(iterations("iterations-too-many"), 4096);
    QCOMPARE(iterations("iterations-none"), 4096);
}

void TestOracleLogin::refusesAPasswordInAnOlderForm()
{
    PasswordVerifier verifier{.type = 0x1b25, .sessionKey = QByteArray(48, 'k')};
    QCOMPARE(refusalOf([&] { const PasswordProof proof(verifier, u"tiger"_s); }),
             u"ORA-01017: This account's password is stored in a form that is not "
             "supported (0x1b25). Set it anew to log in here."_s);
    // The assignment replaces the whole verifier, so the type is back at its default and this
    // refusal doesn't stem from 0x1b25.
    verifier = {.sessionKey = QByteArray(16, 'k')};
    QVERIFY(!refusalOf([&] { const PasswordProof proof(verifier, u"tiger"_s); }).isEmpty());
}

void TestOracleLogin::readsLoginAnswers()
{
    // Message type 8, the number of pairs, then the pairs. The flags of AUTH_VFR_DATA come back as
    // the verifier type.
    const QByteArray pairs = written([](auto &out) {
        out.writeUint8(8);
        out.writeUB4(2);
        out.writeKeyValue("AUTH_VFR_DATA", "00", 0x0b92);
        out.writeKeyValue("AUTH_SESSKEY", "FF");
    });
    // The pairs may stand alone, come before a status or follow an end mark. The result has to be
    // the same for all three, without a status.
    for (const QByteArray &answer : {pairs, pairs + AnswerWriter().end(0).take(),
                                     AnswerWriter().endOfAnswer().take() + pairs}) {
        TtcReadBuffer in = reading(answer);
        const LoginAnswer read = readLoginAnswer(in, LoginStep::First, FieldVersion::Newest, false);
        QCOMPARE(read.verifierType, 0x0b92);
        QCOMPARE(read.pairs.value(u"AUTH_SESSKEY"_s), u"FF"_s);
        QVERIFY(!read.hasStatus);
    }
    const QByteArray locked = AnswerWriter().end(28000, "ORA-28000: The account is locked.").take();
    QCOMPARE(refusalOf([&] {
                 TtcReadBuffer in = reading(locked);
                 readLoginAnswer(in, LoginStep::Second, FieldVersion::Newest, false);
             }),
             u"ORA-28000: The account is locked."_s);
    // A message type the reader doesn't know has to be refused, not skipped.
    const QByteArray odd("\x63");
    QVERIFY(!refusalOf([&] {
                 TtcReadBuffer in = reading(odd);
                 readLoginAnswer(in, LoginStep::Second, FieldVersion::Newest, false);
             }).isEmpty());
}

void TestOracleLogin::readsNoEndlessLogin()
{
    class EndlessText : public TtcSource
    {
    public:
        std::string_view more() override
        {
            // Only on the first call is sent still 0, and the head goes out. The bytes stay in a
            // member because the returned view points into them until the next call.
            m_bytes = sent == 0 ? m_head : QByteArray(1 << 16, 'A');
            sent += m_bytes.size();
            return {m_bytes.constData(), size_t(m_bytes.size())};
        }
        // Together with isLastPacket() this promises more data for ever, so only the reader's own
        // limit can end the read.
        quint64 rest() const override { return 1; }
        bool isLastPacket() const override { return false; }

        qint64 sent = 0;

    private:
        // One pair whose key comes in a chunk of half a GB.
        const QByteArray m_head = QByteArray::fromHex("08 0101 0101 fe 0420000000");
        QByteArray m_bytes;
    };
    EndlessText source;
    const QString refusal = refusalOf([&source] {
        TtcReadBuffer in(source, TtcReadBuffer::mostOfLogin);
        readLoginAnswer(in, LoginStep::First, FieldVersion::Newest, false);
    });
    QVERIFY2(refusal.contains(u"more than the 256 KB"_s), qPrintable(refusal));
    // The limit of 256 KB is four pieces of 64 KB, so a reader that counts as it goes stops well
    // below 1 MB.
    QVERIFY(source.sent < 1 << 20);
}

void TestOracleLogin::namesTheTimeZone()
{
    const QByteArray first = written([](auto &out) { writeFirstLogin(out, {1, 24}, u"HR"_s); });
    QVERIFY(first.startsWith(QByteArray::fromHex("037601 00 01 0102 020101 01 0105 00 01 02") + "HR"
                             + QByteArray::fromHex("010D 0D") + "AUTH_TERMINAL"));
    QCOMPARE(timeZoneStatement(0), u"ALTER SESSION SET TIME_ZONE ='+00:00'"_s + QChar::Null);
    // The offset is in seconds, and -12600 is three and a half hours west. Hours and minutes have
    // to come from the amount without its sign, as rounding down would give -04:30.
    QVERIFY(timeZoneStatement(-12600).contains(u"'-03:30'"_s));
    QVERIFY(timeZoneStatement(20700).contains(u"'+05:45'"_s));
}

QTEST_GUILESS_MAIN(TestOracleLogin)

#include "tst_oracle_login.moc"
