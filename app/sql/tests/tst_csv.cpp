/*
 * Feeds CSV bytes to CsvReader in chunks and compares the rows, line numbers and errors that come
 * out. recordsOf folds them into one string, so a data row can state its expectation as a single
 * text. The same bytes are read whole, one by one and in threes, which catches a result that
 * depends on where a chunk ends. The guess of the delimiter is tested apart from the reader.
 */
#include "sql/csv.h"

#include <QStringEncoder>
#include <QTest>

// Bytes and the rows that they give, whole and byte by byte.
class TestCsv : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void records_data();
    void records();
    void delimiters();
};

static QByteArray utf16(const char *text, QStringConverter::Encoding encoding)
{
    QStringEncoder encoder(encoding, QStringConverter::Flag::WriteBom);
    return encoder(QString::fromUtf8(text));
}

// Fields in "[]", quoted ones with a "q" before them, behind the line of their record.
static QString recordsOf(const QByteArray &bytes, qsizetype chunk)
{
    QStringList records;
    CsvReader reader;
    try {
        // Runs once even without bytes, so that the reader still gets its last call.
        for (qsizetype i = 0; i < std::max(bytes.size(), qsizetype(1)); i += chunk) {
            // The flag marks the last chunk: 4 bytes in threes give false at i = 0 (3 >= 4) and
            // true at i = 3 (6 >= 4).
            reader.add(bytes.mid(i, chunk), i + chunk >= bytes.size());
            while (reader.next()) {
                QString record = QString::number(reader.line()) + ' ';
                for (const CsvReader::Field &field : reader.fields()) {
                    record += QString(field.isQuoted ? "q[%1]" : "[%1]")
                                  .arg(QString::fromUtf8(field.text.data(), field.text.size()));
                }
                records << record;
            }
        }
    } catch (const CsvError &error) {
        // Rows read before the error stay in the result, with the message behind them.
        records << error.text;
    }
    return records.join('/');
}

void TestCsv::records_data()
{
    QTest::addColumn<QByteArray>("bytes");
    QTest::addColumn<QString>("records");
    const auto row = [](const char *name, const QByteArray &bytes, const char *records) {
        QTest::newRow(name) << bytes << QString::fromUtf8(records);
    };
    row("plain", "a,b\n1,2\n", "1 [a][b]/2 [1][2]");
    row("no last line end", "a,b\n1,", "1 [a][b]/2 [1][]");
    row("line ends", "a\rb\r\nc\nd", "1 [a]/2 [b]/3 [c]/4 [d]");
    row("blank lines", "\n\r\n  \na;b\n\n;\n", "4 [a][b]/6 [][]");
    row("quotes", "\"a,b\",\"c\"\"d\",\"\"\n\"x\r\ny\nz\",2,3\n4",
        "1 q[a,b]q[c\"d]q[]/2 q[x\r\ny\nz][2][3]/5 [4]");
    row("a quote within a field", "size,name\n7,5\" nail\n8,x\"y\"",
        "1 [size][name]/2 [7][5\" nail]"
        "/3 [8][x\"y\"]");
    row("blanks", " a , \" b \",\" c \" \n", "1 [a][\" b \"]q[ c ]");
    row("words behind a quote", "\"key\" word ,\"a\"  \n", "1 q[key word ]q[a]");
    row("tabs", "a\tb c\t\n", "1 [a][b c][]");
    row("mark of UTF-8",
        "\xef\xbb\xbf"
        "é,b",
        "1 [é][b]");
    row("UTF-16 LE", utf16("é;😀\n1;2", QStringConverter::Utf16LE), "1 [é][😀]/2 [1][2]");
    row("UTF-16 BE", utf16("é;😀\n1;2", QStringConverter::Utf16BE), "1 [é][😀]/2 [1][2]");
    row("another encoding", "a\nb\n\xe9\n",
        "1 [a]/2 [b]/Line 3 is not UTF-8. Save the file as UTF-8 and import it again.");
    row("an open quote", "a,b\n1,\"2\n3,4\n",
        "1 [a][b]/The quote that opens in line 2 is not closed.");
    row("empty", "", "");
}

void TestCsv::records()
{
    QFETCH(QByteArray, bytes);
    QFETCH(QString, records);
    // One more than the size, because a step of 0 would loop forever on empty bytes.
    QCOMPARE(recordsOf(bytes, bytes.size() + 1), records);
    QCOMPARE(recordsOf(bytes, 1), records);
    QCOMPARE(recordsOf(bytes, 3), records);
}

void TestCsv::delimiters()
{
    // Three tabs win over five commas, delimiters in quotes do not count, and a text without one
    // gives a comma.
    const std::pair<const char *, char> cases[] = {
        {"a\tb\tc\td,,,,,", '\t'}, {"a;b;c,,", ';'}, {"a|b|c", '|'}, {"abc", ','},
        {"\"a;b;c\",d", ','},      {"a,b|c", ','},
    };
    for (const auto &[record, delimiter] : cases)
        QCOMPARE(guessCsvDelimiter(record), delimiter);
}

QTEST_GUILESS_MAIN(TestCsv)
#include "tst_csv.moc"
