/*
 * Answers are written as bytes by AnswerWriter, read by OracleAnswerReader through a
 * TtcReadBuffer, and compared as the table that lands in a ResultSink, so that no server is
 * needed. The reader returns how the answer ended, with its error code, cursor and row count,
 * while rows go to the sink, whose table is asked for after endTable(). One reader and one sink
 * may serve several answers in a row, as fetches of the same cursor need. The later tests cut or
 * damage the bytes and expect the same table or an EngineError.
 */
#include "oracle_answers.h"

#include "engines/cell_text.h"
#include "engines/oracle/login_messages.h"
#include "engines/oracle/oracle_values.h"
#include "testing/oracle/oracle_bytes.h"

#include <QRandomGenerator>
#include <QTest>

#include <sys/resource.h>

using namespace Qt::StringLiterals;

// Puts the cells of a table on one line, row after row, with a blank between them and no mark
// where a row ends. The final trim also takes blanks from the outer ends of the first and last
// value, so padding has to be checked elsewhere.
static QString textOf(const ResultTable &table)
{
    QString text;
    for (qint64 row = 0; row < table.rowCount(); ++row) {
        for (int column = 0; column < table.columns().size(); ++column) {
            const CellView cell = table.cell(row, column);
            text += (cell.isNull() ? u"NULL"_s : cellText(cell)) + u' ';
        }
    }
    return text.trimmed();
}

// Stores a number from 0 to 99 as NUMBER does. Zero is the single byte 80; others are C1, for one
// pair of digits before the point, and the pair plus one, so 7 becomes C1 08. From 100 on a second
// pair would be needed.
static QByteArray number(int value)
{
    return value == 0 ? "\x80" : QByteArray("\xc1") + char(value + 1);
}

class TestOracleAnswer : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void readsEachValueAsItIsStored_data();
    void readsEachValueAsItIsStored();
    void readsNationalTextsAsTheServerKeepsThem();
    void readsTheFieldsOfEveryVersion_data();
    void readsTheFieldsOfEveryVersion();
    void repeatsValuesOfTheRowBeforeAlsoAcrossFetches();
    void tellsWhatAStatementCameTo();
    void namesCursorsWithinRows();
    void findsTheEndOfAnAnswer_data();
    void findsTheEndOfAnAnswer();
    void readsTheSameHoweverTheBytesAreCut();
    void takesNoMoreColumnsThanAResultHas();
    void survivesDamagedAnswers();
    void survivesDamagedLogins();
};

// Qt Test runs the slot of the same name without _data once for each row added here. The column
// names and types have to match its QFETCH lines.
void TestOracleAnswer::readsEachValueAsItIsStored_data()
{
    QTest::addColumn<int>("type");
    QTest::addColumn<QByteArray>("bytes");
    QTest::addColumn<ValueKind>("kind");
    QTest::addColumn<QString>("text");
    const auto row = [](const char *name, int type, const QByteArray &bytes, ValueKind kind,
                        const QByteArray &text) {
        QTest::newRow(name) << type << bytes << kind << QString::fromUtf8(text);
    };
    const auto hex = [](const char *digits) { return QByteArray::fromHex(digits); };

    row("one", 2, oracleBytes("decimal-1"), ValueKind::Decimal, "1");
    row("hundreds", 2, oracleBytes("decimal-101"), ValueKind::Decimal, "101");
    row("tenth", 2, oracleBytes("decimal-0.1"), ValueKind::Decimal, "0.1");
    row("minus one", 2, oracleBytes("decimal--1"), ValueKind::Decimal, "-1");
    row("zero", 2, oracleBytes("decimal-0"), ValueKind::Decimal, "0");
    // CA is nine above C1, so the first pair counts 100 to the power of nine. Each byte is a pair
    // plus one: 0D is 12, 23 is 34, up to 5B for 90. The result is beyond a signed 64-bit integer,
    // so the digits must not pass through one.
    row("twenty digits", 2, hex("CA0D23394F5B0D23394F5B"), ValueKind::Decimal,
        "12345678901234567890");
    // C4 is three above C1 and 02 stands for 1, which gives 1 * 100^3. Pairs of zeros at the end
    // are not stored.
    row("million", 2, hex("C402"), ValueKind::Decimal, "1000000");
    // The pairs are 1, 23, 3 and 30 with the first one counting 100^2: 10000 + 2300 + 3 + 0.30.
    row("mixed", 2, hex("C30218041F"), ValueKind::Decimal, "12303.3");
    // BE is three below C1, so the 5 counts 100^-3.
    row("small", 2, hex("BE06"), ValueKind::Decimal, "0.000005");
    // Negative numbers have an inverted exponent byte, pairs stored as 101 minus their value, and
    // 66 as an end mark. 3F inverted is C0, one below C1, and 5B is 101 - 10, hence -(10 *
    // 100^-1).
    row("negative fraction", 2, hex("3F5B66"), ValueKind::Decimal, "-0.1");
    // Infinity has no digits to show. Such values become Unread and show the name of their type
    // instead.
    row("infinite", 2, hex("FF65"), ValueKind::Unread, "NUMBER");

    row("date", 12, oracleBytes("date"), ValueKind::DateTime, "2022-12-31 23:59:59");
    // Century and year are stored with 100 added, and hours, minutes and seconds with 1 added. 38
    // is 56, so both parts are -44 and make the year -4444; the three 01 at the end are midnight.
    row("before Christ", 12, hex("38380304010101"), ValueKind::DateTime, "-4444-03-04 00:00:00");
    // Month 0 and day 0 make no date, which must give an unread cell rather than a made-up day.
    row("no date", 12, hex("78000000010101"), ValueKind::Unread, "DATE");
    row("timestamp", 180, oracleBytes("timestamp"), ValueKind::DateTime, "2022-12-31 23:59:59.5");
    // A timestamp may come with the bytes of a plain date, without any for the fraction.
    row("without fraction", 180, oracleBytes("date"), ValueKind::DateTime, "2022-12-31 23:59:59");
    // The four bytes behind the seconds count nanoseconds, highest byte first.
    row("nanoseconds", 231, hex("787A0C1F183C3C00000001"), ValueKind::DateTime,
        "2022-12-31 23:59:59.000000001");
    // The time is stored in UTC, and the zone as hours plus 20 and minutes plus 60. 16 3C is
    // +02:00, which moves 23:59:59 into the next day and year.
    row("ahead of UTC", 181, hex("787A0C1F183C3C00000000163C"), ValueKind::DateTime,
        "2023-01-01 01:59:59+02:00");
    // 11 1E is 17 - 20 hours and 30 - 60 minutes, so -03:30. Midnight of March 1 goes back to
    // February 29, as 2020 is a leap year.
    row("behind UTC", 181, hex("7878030101010100000000111E"), ValueKind::DateTime,
        "2020-02-29 20:30:00-03:30");
    // The top bit of the first zone byte says that a region is named instead of an offset. The
    // time is then shown in UTC.
    row("named zone", 181, hex("787A0C1F183C3C00000000881C"), ValueKind::DateTime,
        "2022-12-31 23:59:59+00:00");
    // Years are stored with 80000000 added and months with 60, so 3F is 3 months.
    row("years and months", 182, hex("800000023F"), ValueKind::Text, "+02-03");
    // Every part of a negative interval is negative: 7FFFFFFF is -1 day, 3A, 39 and 38 are 58, 57
    // and 56 less 60, and the fraction is -1 nanosecond. The text has the sign once, in front.
    row("negative interval", 183, hex("7FFFFFFF3A39387FFFFFFF"), ValueKind::Text,
        "-01 02:03:04.000000001");

    // Positive values are stored with the sign bit flipped, so BDCCCCCD is the IEEE value
    // 3DCCCCCD. The text has to be the short 0.1, not the longer digits that a float shows once
    // widened to a double.
    row("float", 100, hex("BDCCCCCD"), ValueKind::Double, "0.1");
    row("double", 101, hex("BFF8000000000000"), ValueKind::Double, "1.5");
    // Negative values have all bits inverted: 4007FFFFFFFFFFFF stands for BFF8000000000000.
    row("negative double", 101, hex("4007FFFFFFFFFFFF"), ValueKind::Double, "-1.5");
    row("double of nine bytes", 101, hex("BFF800000000000000"), ValueKind::Unread, "BINARY_DOUBLE");

    row("text", 1, "Zürich", ValueKind::Text, "Zürich");
    row("char", 96, "ab  ", ValueKind::Text, "ab  ");
    row("raw", 23, hex("00FF"), ValueKind::Bytes, "0x00ff");
    // Longer than a length of 16 bits could tell.
    row("long text", 8, QByteArray(70'000, 'x'), ValueKind::Text, QByteArray(70'000, 'x'));
    row("CLOB", 112, "locator", ValueKind::Unread, "CLOB");
    row("unknown type", 77, "?", ValueKind::Unread, "UNKNOWN");
    // A value without bytes is NULL whatever its type. The text is empty here since cellText() is
    // called directly; the word NULL comes from textOf().
    for (const int type : {1, 2, 12, 23, 101, 112, 181, 183})
        row(qPrintable(u"NULL of %1"_s.arg(type)), type, {}, ValueKind::Null, "");
}

void TestOracleAnswer::readsEachValueAsItIsStored()
{
    QFETCH(int, type);
    QFETCH(QByteArray, bytes);
    QFETCH(ValueKind, kind);
    QFETCH(QString, text);

    // Error 1403 is how the server says that there are no more rows. The reader returns it as the
    // end of the answer and does not throw.
    const QByteArray answer = AnswerWriter()
                                  .columns({{"value", quint8(type)}})
                                  .rowHeader()
                                  .row({bytes})
                                  .end(1403, "ORA-01403: no data found\n", 3)
                                  .take();
    ResultSink sink;
    OracleAnswerReader reader(FieldVersion::Newest, false, sink);
    TtcReadBuffer in({answer.constData(), size_t(answer.size())});
    QCOMPARE(reader.read(in).errorCode, 1403);
    sink.endTable();
    const auto table = sink.results().value(0).table;
    QCOMPARE(table->rowCount(), 1);
    QCOMPARE(table->columns().value(0).name, u"value"_s);
    QCOMPARE(table->cell(0, 0).kind, kind);
    QCOMPARE(cellText(table->cell(0, 0)), text);
}

void TestOracleAnswer::readsNationalTextsAsTheServerKeepsThem()
{
    // The encoding has to come from the description of the column. The first value is UTF-16 with
    // the high byte first: 0416 is Ж, 0041 is A, and D83D DE00 is one character made of two
    // surrogates. The second column holds UTF-8 bytes.
    const QByteArray answer
        = AnswerWriter()
              .columns({{"wide", 1, 2000, 2}, {"utf8", 96, 871, 2}, {"none", 1, 2000, 2}})
              .rowHeader()
              .row({QByteArray::fromHex("04160041D83DDE00"), "Ж", {}})
              .end(1403, "ORA-01403: no data found\n", 3)
              .take();
    ResultSink sink;
    OracleAnswerReader reader(FieldVersion::Newest, false, sink);
    TtcReadBuffer in({answer.constData(), size_t(answer.size())});
    reader.read(in);
    sink.endTable();
    const auto table = sink.results().value(0).table;
    QCOMPARE(textOf(*table), u"ЖA😀 Ж NULL"_s);
    QCOMPARE(table->columns()[0].typeName, u"NVARCHAR2"_s);
}

void TestOracleAnswer::readsTheFieldsOfEveryVersion_data()
{
    QTest::addColumn<int>("version");
    for (const int version : {7, 8, 9, 13, 14, 17, 18, 20, 23, 24})
        QTest::addRow("%d", version) << version;
}

void TestOracleAnswer::readsTheFieldsOfEveryVersion()
{
    QFETCH(int, version);
    // The layout depends on the version, so writer and reader get the same one. Cursor 3 and row
    // count 5 are read at the end, where a field too many or too few would shift them. Only one
    // row is sent, so the 5 can come from nowhere but the end message.
    const QByteArray answer = AnswerWriter(version)
                                  .columns({{"a", 1}, {"b", 2}})
                                  .rowHeader()
                                  .row({"x", number(7)})
                                  .end(0, {}, 3, 5)
                                  .take();
    ResultSink sink;
    OracleAnswerReader reader(version, false, sink);
    TtcReadBuffer in({answer.constData(), size_t(answer.size())});
    const TtcAnswer end = reader.read(in);
    QCOMPARE(end.cursor, 3U);
    QCOMPARE(end.rowCount, 5);
    sink.endTable();
    QCOMPARE(textOf(*sink.results().value(0).table), u"x 7"_s);
}

void TestOracleAnswer::repeatsValuesOfTheRowBeforeAlsoAcrossFetches()
{
    // The second row sends columns 1 and 3, so the 1 between them is taken from the row before.
    // The third row is complete again, since such a list holds for one row only. Two columns share
    // the name a and still must keep their own values.
    const QByteArray first = AnswerWriter()
                                 .columns({{"a", 1}, {"a", 2}, {"c", 1}})
                                 .rowHeader()
                                 .row({"one", number(1), "x"})
                                 .sentColumns(2, oracleBytes("bit-vector"))
                                 .row({"two", "y"})
                                 .row({"three", number(3), "z"}) // all again
                                 .end(0, {}, 9)
                                 .take();
    // The lowest bit stands for the first column, so 02 announces just the second one. The values
    // three and z come from the last row of the answer before, which is why one reader has to read
    // both.
    const QByteArray second = AnswerWriter()
                                  .rowHeader(QByteArray("\x02"))
                                  .row({number(4)})
                                  .end(1403, "no data found", 9)
                                  .take();
    ResultSink sink;
    OracleAnswerReader reader(FieldVersion::Newest, false, sink);
    for (const QByteArray &answer : {first, second}) {
        TtcReadBuffer in({answer.constData(), size_t(answer.size())});
        reader.read(in);
    }
    sink.endTable();
    QCOMPARE(textOf(*sink.results().value(0).table), u"one 1 x two 1 y three 3 z three 4 z"_s);
}

void TestOracleAnswer::tellsWhatAStatementCameTo()
{
    // The message comes without its code and with blanks around it. serverError() trims it and
    // puts the code in front, filled up to five digits: 942 becomes ORA-00942. No columns were
    // described, so there is no table either.
    const QByteArray answer
        = AnswerWriter().sideMessages().end(942, " no such table \n", 0, 0, 14).take();
    ResultSink sink;
    OracleAnswerReader reader(FieldVersion::Newest, false, sink);
    TtcReadBuffer in({answer.constData(), size_t(answer.size())});
    const TtcAnswer end = reader.read(in);
    QCOMPARE(end.errorCode, 942);
    QCOMPARE(end.errorPosition, 14);
    const EngineError error = serverError(EngineError::Server, end);
    QCOMPARE(error.message, u"ORA-00942: no such table"_s);
    QCOMPARE(error.number, 942);
    QVERIFY(!reader.hasTable());
}

void TestOracleAnswer::namesCursorsWithinRows()
{
    // A cursor within a row brings its own description of columns, which must not replace that of
    // the outer result. The cell shows just the type, and takeUnread() hands over the cursor
    // number 300.
    const QByteArray answer = AnswerWriter()
                                  .columns({{"orders", 102}})
                                  .cursorRow({{"a", 1}, {"b", 2}}, 300)
                                  .row({{}})
                                  .end(1403, "ORA-01403: no data found", 3)
                                  .take();
    ResultSink sink;
    OracleAnswerReader reader(FieldVersion::Newest, false, sink);
    TtcReadBuffer in({answer.constData(), size_t(answer.size())});
    reader.read(in);
    sink.endTable();
    QCOMPARE(textOf(*sink.results().value(0).table), u"CURSOR NULL"_s);
    QCOMPARE(reader.takeUnread(), QList<quint32>{300});
}

// Without marks an answer ends with its error information or status. With marks the end message
// alone is not enough, as a mark may follow it, unless the packet holds nothing more. A mark at
// the very start belongs to the answer before and ends nothing.
void TestOracleAnswer::findsTheEndOfAnAnswer_data()
{
    QTest::addColumn<bool>("marksEnds");
    QTest::addColumn<QByteArray>("answer");
    QTest::newRow("error information") << false << AnswerWriter().end(0).take();
    QTest::newRow("status") << false << AnswerWriter().status().take();
    QTest::newRow("end of the one before") << false << AnswerWriter().endOfAnswer().status().take();
    QTest::newRow("mark") << true << AnswerWriter().end(0).endOfAnswer().take();
    QTest::newRow("mark behind the end of the one before")
        << true << AnswerWriter().endOfAnswer().status().endOfAnswer().take();
    QTest::newRow("last packet") << true << AnswerWriter().end(0).take();
}

void TestOracleAnswer::findsTheEndOfAnAnswer()
{
    QFETCH(bool, marksEnds);
    QFETCH(QByteArray, answer);
    ResultSink sink;
    OracleAnswerReader reader(FieldVersion::Newest, marksEnds, sink);
    TtcReadBuffer in({answer.constData(), size_t(answer.size())});
    QCOMPARE(reader.read(in).errorCode, 0);
    // Bytes left over here would be taken for the start of the next answer.
    QVERIFY(in.isPacketRead());
}

// An answer with all messages, and the bytes 29 and 4 in its values.
static QByteArray richAnswer()
{
    // 28 is stored as C1 1D and 3 as C1 04, so bytes 29 and 4 stand inside values and must be read
    // as data. The second row sends the first two columns and repeats date and note; the third
    // sends real NULLs, which must not be mistaken for repeated values.
    return AnswerWriter()
        .sideMessages()
        .columns({{"NAME", 1}, {"PRICE", 2}, {"SINCE", 12}, {"NOTE", 8}})
        .rowHeader()
        .row({"Ägypten", number(28), oracleBytes("date"), QByteArray(600, 'n')})
        .sentColumns(2, "\x03")
        .row({"\x1d", number(3)})
        .row({{}, "\xc1\x1d", {}, {}})
        .sideMessages()
        .end(0, {}, 29, 3)
        .endOfAnswer()
        .take();
}

void TestOracleAnswer::readsTheSameHoweverTheBytesAreCut()
{
    const QByteArray answer = richAnswer();
    // The first way starts empty and collects every cut, while each of the others has a single
    // cut. Cuts at 0 and at the full size are included.
    QList<QList<qsizetype>> ways{{}};
    for (qsizetype cut = 0; cut <= answer.size(); ++cut) {
        ways.append({cut, answer.size()});
        ways.first().append(cut); // one byte at a time
    }
    for (const QList<qsizetype> &cuts : ways) {
        ResultSink sink;
        OracleAnswerReader reader(FieldVersion::Newest, true, sink);
        PieceSource source(answer, cuts);
        TtcReadBuffer in(source);
        QCOMPARE(reader.read(in).cursor, 29U);
        sink.endTable();
        const QString note(600, u'n');
        QCOMPARE(textOf(*sink.results().value(0).table),
                 u"Ägypten 28 2022-12-31 23:59:59 %1 \x1d 3 2022-12-31 23:59:59 %1 "
                 "NULL 28 NULL NULL"_s.arg(note));
    }
}

// Nothing that a server claims may cost more than what it sends.
static void limitMemory()
{
#ifndef __SANITIZE_ADDRESS__
    // The first number in statm is the size of the address space in pages, counted here as 4096
    // bytes each. 256 MiB are added for the test itself: 50,000 pages give a limit of 204,800,000
    // + 268,435,456 bytes. Larger allocations then fail and end the run. AddressSanitizer reserves
    // far more address space than that, hence the condition around this.
    QFile status(u"/proc/self/statm"_s);
    if (!status.open(QIODevice::ReadOnly))
        return;
    const qint64 pages = status.readLine().split(' ').first().toLongLong();
    const rlimit limit{rlim_t(pages * 4096 + (256 << 20)), RLIM_INFINITY};
    setrlimit(RLIMIT_AS, &limit);
#endif
}

static QByteArray damaged(QByteArray answer, QRandomGenerator &random)
{
    // One to three damages, as the upper bound is excluded. A cut at place 0 leaves nothing to
    // damage further, so the loop also stops at an empty answer.
    for (int i = random.bounded(1, 4); i > 0 && !answer.isEmpty(); --i) {
        const qsizetype place = random.bounded(int(answer.size()));
        switch (random.bounded(5)) {
        case 0:
            answer[place] = char(random.bounded(256));
            break;
        case 1:
            answer.remove(place, random.bounded(1, 9));
            break;
        case 2:
            answer.insert(place, answer.mid(place, random.bounded(1, 9)));
            break;
        case 3: // a length or count beyond all that could follow
            answer.replace(place, 5, QByteArray("\x04\xff\xff\xff\xff", 5));
            break;
        default:
            answer.truncate(place);
        }
    }
    return answer;
}

void TestOracleAnswer::takesNoMoreColumnsThanAResultHas()
{
    // The count is 03 for its length and then 100000 in hex, which is 1048576. A megabyte of zeros
    // follows, so the reader has to refuse the count itself and not merely run out of bytes.
    const QByteArray answer = QByteArray(1, char(TtcMessage::DescribeInformation))
        + QByteArray::fromHex("00 00 03100000 01") + QByteArray(1 << 20, '\0');
    ResultSink sink;
    OracleAnswerReader reader(FieldVersion::Newest, false, sink);
    TtcReadBuffer in({answer.constData(), size_t(answer.size())});
    QString refusal;
    try {
        reader.read(in);
    } catch (const EngineError &error) {
        refusal = error.message;
    }
    QVERIFY2(refusal.contains(u"1048576 columns"_s), qPrintable(refusal));
}

void TestOracleAnswer::survivesDamagedAnswers()
{
    limitMemory();
    // A fixed seed gives the same damages in each run, so a failure can be repeated.
    QRandomGenerator random(20);
    const QByteArray whole = richAnswer();
    int refused = 0;
    for (int i = 0; i < 200'000; ++i) {
        const QByteArray answer = damaged(whole, random);
        ResultSink sink(ResultSink::Limits{.rows = 100});
        OracleAnswerReader reader(FieldVersion::Newest, i % 2 == 0, sink);
        try {
            TtcReadBuffer in({answer.constData(), size_t(answer.size())});
            reader.read(in);
        } catch (const EngineError &error) {
            // Broken bytes leave no way to find the next message, so they have to count as a lost
            // link and not as an error of the statement.
            QCOMPARE(error.kind, EngineError::LinkLost);
            ++refused;
        }
    }
    // Damage within a text can go unnoticed, so not every answer is refused. More than half must
    // be, or the damages would not reach the parts that matter.
    QVERIFY(refused > 100'000);
}

void TestOracleAnswer::survivesDamagedLogins()
{
    limitMemory();
    QRandomGenerator random(21);
    const QByteArray protocol = QByteArray::fromHex("01 06 00") + "Release 23.4"
        + QByteArray::fromHex("00 690301 0100 0102030405 0002 6162 08 0000000000000018");
    // The count of 3 has to match the pairs written after it. The value of 300 bytes is longer
    // than a single length byte can tell.
    TtcWriteBuffer out;
    out.writeUint8(TtcMessage::Parameter);
    out.writeUB4(3);
    out.writeKeyValue("AUTH_SESSKEY", QByteArray(96, 'A'));
    out.writeKeyValue("AUTH_VFR_DATA", QByteArray(32, 'B'), 0x4815);
    out.writeKeyValue("AUTH_PBKDF2_CSK_SALT", QByteArray(300, 'C'));
    const QByteArray challenge
        = out.takeBytes() + AnswerWriter().sideMessages().end(1017, "denied").take();
    int refused = 0;
    for (int i = 0; i < 100'000; ++i) {
        // Every fourth round damages the protocol answer. The others go to the login reader, where
        // i % 2 and i % 3 bring both steps together with and without end marks.
        const bool isProtocol = i % 4 == 0;
        const QByteArray answer = damaged(isProtocol ? protocol : challenge, random);
        try {
            TtcReadBuffer in({answer.constData(), size_t(answer.size())});
            if (isProtocol)
                readProtocolAnswer(in);
            else
                readLoginAnswer(in, LoginStep(i % 2), FieldVersion::Newest, i % 3 == 0);
        } catch (const EngineError &) {
            ++refused;
        }
    }
    QVERIFY(refused > 50'000);
}

// No application object is needed, since nothing here waits for events.
QTEST_APPLESS_MAIN(TestOracleAnswer)

#include "tst_oracle_answer.moc"
