#pragma once

#include <QByteArray>
#include <QStringList>
#include <QVariant>

// Writes the fields of the Oracle protocol, one behind the other.
class OracleWriter
{
public:
    OracleWriter &byte(int value);
    OracleWriter &fixed(quint64 value, int size); // the highest byte first
    OracleWriter &number(qint64 value); // with its own length
    OracleWriter &string(const QByteArray &bytes);
    // The size as a number, and the string itself unless it is empty.
    OracleWriter &counted(const QByteArray &bytes);
    OracleWriter &pair(const QByteArray &key, const QByteArray &value, quint32 flags = 0);
    OracleWriter &raw(const QByteArray &bytes);

    const QByteArray &bytes() const { return m_bytes; }

private:
    QByteArray m_bytes;
};

struct OracleColumn
{
    QString type; // as a table declares it: "NUMBER(5)"
    QString name;
};

int oracleTypeNumber(const QString &declared);
// Of the space that a driver keeps for a value. A column of the size 0 has none, but for some types
// whose values may have any size.
int oracleColumnSize(const QString &declared);

// Types whose texts go out in UTF-16, whatever the client asked for.
bool isNationalType(const QString &declared);
QByteArray wideText(const QString &text);

// The bytes of a value in a row; none for NULL and the empty text. Bytes stay as they are, whatever
// the type; all else may be written as a text: "-1.5", "2022-12-31 23:59:59.5 +02:00", "1-6" for
// years and months, "-3 04:05:06.7" for days.
QByteArray oracleValue(int type, const QVariant &value);

// The form in which a client has asked for a column.
struct OracleCellForm
{
    int type = 0; // 0: its own
    bool hasSize = false; // of a LOB, in front of its locator
};

// A value as it stands in a row, with whatever its type puts around its bytes.
QByteArray oracleCell(const OracleColumn &column, const QVariant &value,
                      const OracleCellForm &form = {});
// The locator of a LOB is its value behind a head: nobody has to keep it. Texts are in UTF-16.
QByteArray oracleLobValue(const QByteArray &locator);
bool isOracleLob(int type); // whose rows come only when the client has said in which form

// The messages that make up the answer to a statement. The fields that a client skips are filled as
// well, so that a wrong step shows.
class OracleMessages
{
public:
    struct End
    {
        quint32 cursor = 0;
        qint64 rows = 0;
        int error = 0;
        QString message = {};
        int place = -1; // in bytes of the statement
        bool isInTransaction = false;
    };

    // `isOlder`: the scale of a column has its own length.
    explicit OracleMessages(int fieldVersion, bool isOlder = false)
        : m_fieldVersion(fieldVersion)
        , m_isOlder(isOlder)
    { }

    OracleMessages &describe(const QList<OracleColumn> &columns);
    OracleMessages &columns(const QList<OracleColumn> &columns); // the same within another message
    // Which of the variables of a block come back, and their values as cells; null: it is only
    // read.
    OracleMessages &returned(const QByteArrayList &cells);
    OracleMessages &rowHeader(const QByteArray &sentColumns = {}); // one bit for each column
    // Of cells. With the row before only what differs is sent. In the first row of an answer, the
    // row header says so.
    OracleMessages &row(const QByteArrayList &values, const QByteArrayList &before = {},
                        bool isFirst = false);
    OracleMessages &end(const End &end); // message 4
    OracleMessages &status(); // message 9
    OracleMessages &warning(int number, const QByteArray &text);
    OracleMessages &serverNotes(); // one of each kind that a server hangs on its answers

    const QByteArray &bytes() const { return m_writer.bytes(); }
    OracleWriter &writer() { return m_writer; }

private:
    const int m_fieldVersion;
    const bool m_isOlder;
    OracleWriter m_writer;
};
