#include "oracle_requests.h"

#include "oracle_bytes.h"

#include <QRegularExpression>
#include <QSet>
#include <QtEndian>

using namespace Qt::StringLiterals;

OracleRequest::OracleRequest(const QString &name, std::function<QByteArray()> nextPart)
    : m_name(name)
    , m_nextPart(std::move(nextPart))
{ }

void OracleRequest::fail(const char *field, const QString &what) const
{
    throw OracleFault(u"%1, byte %2, %3: %4"_s.arg(m_name, QString::number(m_before + m_place),
                                                   QLatin1String(field), what));
}

static QString inPlaceOf(const QString &found, const QString &expected)
{
    return u"%1 in place of %2"_s.arg(found, expected);
}

QByteArray OracleRequest::raw(const char *field, qsizetype size)
{
    QByteArray bytes;
    while (bytes.size() < size) {
        if (m_place == m_part.size()) {
            const QByteArray next = m_nextPart();
            if (next.isEmpty())
                fail(field, u"the message ends"_s);
            m_before += m_part.size();
            m_part = next;
            m_place = 0;
        }
        const QByteArray piece = m_part.mid(m_place, size - bytes.size());
        bytes += piece;
        m_place += piece.size();
    }
    return bytes;
}

void OracleRequest::raw(const char *field, const QByteArray &expected)
{
    const QByteArray found = raw(field, expected.size());
    if (found != expected)
        fail(field,
             inPlaceOf(QString::fromLatin1(found.toHex(' ')),
                       QString::fromLatin1(expected.toHex(' '))));
}

int OracleRequest::byte(const char *field)
{
    return quint8(raw(field, 1)[0]);
}

void OracleRequest::byte(const char *field, int expected)
{
    const int found = byte(field);
    if (found != expected)
        fail(field, inPlaceOf(QString::number(found), QString::number(expected)));
}

void OracleRequest::zeros(const char *field, int count)
{
    raw(field, QByteArray(count, '\0'));
}

quint32 OracleRequest::number(const char *field, int mostDigits)
{
    const int size = byte(field);
    if (size > mostDigits || size == 3)
        fail(field, u"a number with the size %1"_s.arg(size));
    quint32 value = 0;
    for (const char digit : raw(field, size))
        value = value << 8 | quint8(digit);
    const int shortest = value == 0 ? 0 : value <= 0xFF ? 1 : value <= 0xFFFF ? 2 : 4;
    if (size != shortest)
        fail(field, u"%1 in %2 digits"_s.arg(value).arg(size));
    return value;
}

void OracleRequest::expectNumber(const char *field, quint32 expected)
{
    const quint32 found = number(field);
    if (found != expected)
        fail(field, inPlaceOf(QString::number(found), QString::number(expected)));
}

QByteArray OracleRequest::string(const char *field)
{
    constexpr int longestInOnePiece = 252;
    constexpr quint32 wholeChunk = 0xFFFF;
    const int size = byte(field);
    if (size <= longestInOnePiece)
        return raw(field, size);
    if (size != 254)
        fail(field, u"a string with the size %1"_s.arg(size));
    QByteArray bytes;
    for (quint32 before = wholeChunk;;) {
        const quint32 chunk = number(field);
        if (chunk == 0)
            break;
        if (chunk > wholeChunk || before != wholeChunk)
            fail(field, u"a chunk of %1 bytes behind one of %2"_s.arg(chunk).arg(before));
        bytes += raw(field, chunk);
        before = chunk;
    }
    if (bytes.size() <= longestInOnePiece)
        fail(field, u"%1 bytes in chunks"_s.arg(bytes.size()));
    return bytes;
}

void OracleRequest::text(const char *field, const QByteArray &expected)
{
    const QByteArray found = string(field);
    if (found != expected)
        fail(field, inPlaceOf(QString::fromUtf8(found), QString::fromUtf8(expected)));
}

QByteArray OracleRequest::pair(const char *key, quint32 flags)
{
    expectNumber(key, quint32(qstrlen(key)));
    text(key, key);
    const quint32 size = number(key);
    const QByteArray value = size > 0 ? string(key) : QByteArray();
    if (value.size() != size)
        fail(key, u"%1 bytes are announced, %2 come"_s.arg(size).arg(value.size()));
    expectNumber(key, flags);
    return value;
}

void OracleRequest::end()
{
    if (m_place < m_part.size())
        fail("the end", u"%1 bytes are left"_s.arg(m_part.size() - m_place));
}

OracleConnect readOracleConnect(const QByteArray &packet)
{
    QByteArray left = packet;
    OracleRequest request(u"CONNECT"_s, [&left] { return std::exchange(left, {}); });
    const auto fixed = [&request](const char *field, int size, quint32 expected) {
        quint32 found = 0;
        for (const char digit : request.raw(field, size))
            found = found << 8 | quint8(digit);
        if (found != expected)
            request.fail(field, inPlaceOf(QString::number(found), QString::number(expected)));
    };
    constexpr int head = 74;
    const int size = int(packet.size()) - head;
    if (size <= 0)
        request.fail("connect data", u"there are none"_s);
    fixed("length", 2, quint32(packet.size()));
    fixed("checksum", 2, 0);
    fixed("type", 1, 1);
    fixed("flags", 1, 0);
    fixed("header checksum", 2, 0);
    fixed("version", 2, 319);
    fixed("lowest version", 2, 300);
    fixed("service options", 2, 1);
    fixed("SDU", 2, 8192);
    fixed("TDU", 2, 32767);
    fixed("characteristics", 2, 0);
    fixed("line turnaround", 2, 0);
    fixed("the value one", 2, 1);
    fixed("length of the connect data", 2, quint32(size));
    fixed("place of the connect data", 2, head);
    fixed("230", 2, 230);
    fixed("zero behind 230", 2, 0);
    fixed("first connect flags", 1, 4);
    fixed("second connect flags", 1, 4);
    request.zeros("reserved", 24);
    fixed("SDU of 32 bits", 4, 8192);
    fixed("TDU of 32 bits", 4, 32767);
    request.zeros("reserved", 8);

    static const QRegularExpression form(
        u"^\\(DESCRIPTION=\\(ADDRESS=\\(PROTOCOL=(TCPS?)\\)\\(HOST=([^()]+)\\)\\(PORT=(\\d+)\\)\\)"
        "\\(CONNECT_DATA=\\((?:SERVICE_NAME|SID)=([^()]+)\\)\\)\\)$"_s);
    const QString text = QString::fromUtf8(request.raw("connect data", size));
    const QRegularExpressionMatch match = form.match(text);
    if (!match.hasMatch())
        request.fail("connect data", text);
    request.end();
    return {match.captured(4), match.captured(1), match.captured(2)};
}

void readOracleProtocol(OracleRequest &request)
{
    request.rename(u"protocol request"_s);
    request.raw("the message", oracleBytes("protocol-request"));
    request.end();
}

static QList<int> laterDataTypes()
{
    static constexpr std::pair<int, int> ranges[]
        = {{290, 294}, {298, 313}, {315, 323}, {327, 329}, {331, 331}, {333, 346},
           {348, 349}, {354, 355}, {359, 359}, {363, 363}, {380, 391}, {393, 401},
           {404, 407}, {413, 427}, {429, 433}, {449, 450}, {454, 463}, {466, 473}};
    QList<int> types;
    for (const auto &[first, last] : ranges) {
        for (int type = first; type <= last; ++type)
            types.append(type);
    }
    return types;
}

void readOracleDataTypes(OracleRequest &request, bool marksEnds)
{
    request.rename(u"data types"_s);
    request.byte("message type", 2);
    request.raw("character set", oracleBytes("charset-utf8"));
    request.raw("national character set", oracleBytes("charset-utf8"));
    request.byte("encoding flags", 3);
    request.byte("size of the compile-time capabilities", 53);
    request.raw("compile-time capabilities",
                oracleBytes(marksEnds ? "compile-capabilities-end" : "compile-capabilities"));
    request.byte("size of the runtime capabilities", 7);
    request.raw("runtime capabilities", oracleBytes("runtime-capabilities"));

    static constexpr int firstTypes[]
        = {1, 2, 8, 12, 23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 33, 10, 11, 40, 41, 117, 120};
    constexpr int rows = 316;
    QSet<int> found;
    for (int row = 0; row < rows; ++row) {
        const QByteArray bytes = request.raw("a data type", 8);
        const auto part
            = [&bytes](int i) { return qFromBigEndian<quint16>(bytes.constData() + 2 * i); };
        const int type = part(0);
        const bool isKnownPlace = row < int(std::size(firstTypes));
        const bool isTen = type == 2 || type == 12 || type == 27;
        const bool isKnown = isKnownPlace || laterDataTypes().contains(type);
        if (type == 0 || part(1) != type || part(3) != 0 || (part(2) != 1 && part(2) != 10)
            || (isKnownPlace && type != firstTypes[row]) || (isKnown && (part(2) == 10) != isTen))
            request.fail("a data type", QString::fromLatin1(bytes.toHex(' ')));
        found.insert(type);
    }
    for (const int type : laterDataTypes()) {
        if (!found.contains(type))
            request.fail("the data types", u"%1 is missing"_s.arg(type));
    }
    request.zeros("end of the data types", 2);
    request.end();
}

static void readFunction(OracleRequest &request, int sequence, int fieldVersion)
{
    request.byte("sequence number", sequence & 0xFF);
    if (fieldVersion >= 18)
        request.byte("token number", 0);
}

static constexpr quint32 loginMode = 0x101;

QString readOraclePhaseOne(OracleRequest &request, int sequence, int fieldVersion)
{
    request.rename(u"AUTH_PHASE_ONE"_s);
    request.byte("message type", 3);
    request.byte("function", 118);
    request.byte("sequence number", sequence);
    if (fieldVersion >= 18)
        request.byte("token number", 0);
    const int hasUser = request.byte("user present");
    const quint32 size = request.number("user length");
    if (hasUser != int(size > 0))
        request.fail("user present", QString::number(hasUser));
    request.expectNumber("mode", loginMode);
    request.byte("fixed", 1);
    request.expectNumber("count of pairs", 5);
    request.byte("fixed", 0);
    request.byte("fixed", 1);
    const QByteArray user = hasUser ? request.string("user") : QByteArray();
    if (user.size() != size)
        request.fail("user", u"%1 bytes are announced"_s.arg(size));
    for (const char *key : {"AUTH_TERMINAL", "AUTH_PROGRAM_NM", "AUTH_MACHINE"}) {
        if (request.pair(key).isEmpty())
            request.fail(key, u"has no value"_s);
    }
    bool isNumber = false;
    request.pair("AUTH_PID").toLongLong(&isNumber);
    if (!isNumber)
        request.fail("AUTH_PID", u"is no number"_s);
    request.pair("AUTH_SID");
    request.end();
    return QString::fromUtf8(user);
}

OraclePhaseTwo readOraclePhaseTwo(OracleRequest &request, int sequence, int fieldVersion,
                                  const QString &user, int verifier)
{
    request.rename(u"AUTH_PHASE_TWO"_s);
    const bool hasSpeedyKey = verifier == 0x4815;
    const QByteArray name = user.toUtf8();
    request.byte("message type", 3);
    request.byte("function", 115);
    readFunction(request, sequence, fieldVersion);
    request.byte("user present", name.isEmpty() ? 0 : 1);
    request.expectNumber("user length", quint32(name.size()));
    request.expectNumber("mode", loginMode);
    request.byte("pairs present", 1);
    request.expectNumber("count of pairs", hasSpeedyKey ? 7 : 6);
    request.byte("fixed", 1);
    request.byte("fixed", 1);
    if (!name.isEmpty())
        request.text("user", name);

    const auto hex = [&request](const char *key, quint32 flags, qsizetype size) {
        static const QRegularExpression digits(u"^(?:[0-9A-F]{32})+$"_s);
        const QByteArray value = request.pair(key, flags);
        if (!digits.match(QString::fromLatin1(value)).hasMatch()
            || (size > 0 && value.size() != size))
            request.fail(key, u"%1 characters, or no hex digits"_s.arg(value.size()));
        return value;
    };
    const auto form = [&request](const char *key, quint32 flags, const char *pattern) {
        const QString value = QString::fromUtf8(request.pair(key, flags));
        if (!QRegularExpression(QLatin1String(pattern)).match(value).hasMatch())
            request.fail(key, value);
    };
    OraclePhaseTwo result;
    result.sessionKey = hex("AUTH_SESSKEY", 1, 64);
    if (hasSpeedyKey)
        result.speedyKey = hex("AUTH_PBKDF2_SPEEDY_KEY", 0, 160);
    form("SESSION_CLIENT_CHARSET", 0, "^873\\z");
    form("SESSION_CLIENT_DRIVER_NAME", 0,
         "^(?=.{25}\\z)korvel-oracle : \\d+\\.\\d+\\.\\d+ [A-Za-z]{3}\\z");
    form("SESSION_CLIENT_VERSION", 0, "^111149056\\z");
    form("AUTH_ALTER_SESSION", 1, "^ALTER SESSION SET TIME_ZONE ='[+-]\\d\\d:[0-5]\\d'\\x00\\z");
    result.password = hex("AUTH_PASSWORD", 0, 0);
    request.end();
    return result;
}

// Behind blanks, comments and opening parentheses.
static QString withoutBeginning(const QString &sql)
{
    static const QRegularExpression beginning(u"^(?:[\\t\\n\\r (]|/\\*.*?(?:\\*/|$)|--[^\\n]*)+"_s,
                                              QRegularExpression::DotMatchesEverythingOption);
    return QString(sql).remove(beginning);
}

bool isOracleQuery(const QString &sql)
{
    static const QRegularExpression query(u"^(?:SELECT|WITH[\\t\\n\\r ])"_s,
                                          QRegularExpression::CaseInsensitiveOption);
    return query.match(withoutBeginning(sql)).hasMatch();
}

static void readExecute(OracleRequest &request, OracleCall &call, int fieldVersion,
                        const std::function<QString(quint32 cursor)> &statementOf)
{
    const quint32 options = request.number("options");
    call.cursor = request.number("cursor");
    const bool isNew = call.cursor == 0;
    request.byte("SQL present", isNew ? 1 : 0);
    const quint32 size = request.number("SQL length");
    request.byte("execution array present", 1);
    request.expectNumber("execution array length", 13);
    request.zeros("three absent pointers", 3);
    const quint32 prefetched = request.number("prefetched rows");
    request.expectNumber("maximum long size", 0x7FFFFFFF);
    request.byte("binds present", 0);
    request.expectNumber("count of binds", 0);
    // Absent pointers and counts of nothing: each is one zero byte.
    request.zeros("pointers and counts behind the binds", 6 + 2 + 3 + 1 + 1 + 2 + 1 + 1 + 1);
    if (fieldVersion >= 8)
        request.zeros("the fields of version 8", 5);
    if (fieldVersion >= 9)
        request.zeros("the fields of version 9", 2);
    const QByteArray text = isNew ? request.string("SQL") : QByteArray();
    if (text.size() != size)
        request.fail("SQL length", inPlaceOf(QString::number(size), QString::number(text.size())));
    call.sql = isNew ? QString::fromUtf8(text) : statementOf(call.cursor);
    if (isNew && call.sql.toUtf8() != text)
        request.fail("SQL", u"is no UTF-8"_s);

    call.isQuery = isOracleQuery(call.sql);
    const quint32 expected = (isNew ? 0x21 : 0x20) | (call.isQuery ? 0x40 : 0x8000);
    if (options != expected)
        request.fail("options",
                     inPlaceOf(QString::number(options, 16), QString::number(expected, 16)));
    call.rows = call.isQuery ? 50 : 1;
    if (prefetched != quint32(call.rows))
        request.fail("prefetched rows", QString::number(prefetched));
    const quint32 entries[13] = {isNew ? 1U : 0U,
                                 !call.isQuery ? 1U
                                     : isNew   ? 0U
                                               : 50U,
                                 0,
                                 0,
                                 0,
                                 0,
                                 0,
                                 call.isQuery ? 1U : 0U,
                                 0,
                                 0x8000,
                                 0,
                                 0,
                                 0};
    for (int i = 0; i < 13; ++i)
        request.expectNumber(qPrintable(u"execution array, entry %1"_s.arg(i)), entries[i]);
}

OracleCall readOracleCall(OracleRequest &request, int &sequence, int fieldVersion,
                          const std::function<QString(quint32 cursor)> &statementOf)
{
    OracleCall call;
    request.rename(u"request"_s);
    int type = request.byte("message type");
    if (type == 17) {
        request.rename(u"close cursors"_s);
        request.byte("function", 105);
        readFunction(request, sequence++, fieldVersion);
        request.byte("list present", 1);
        const quint32 count = request.number("count");
        if (count == 0)
            request.fail("count", u"nothing to close"_s);
        for (quint32 i = 0; i < count; ++i)
            call.closed.append(request.number("cursor"));
        type = request.byte("message type behind it");
    }
    if (type != 3)
        request.fail("message type", QString::number(type));
    const int function = request.byte("function");
    call.isFetch = function == 5;
    if (!call.isFetch && function != 94)
        request.fail("function", QString::number(function));
    request.rename(call.isFetch ? u"fetch"_s : u"execute"_s);
    readFunction(request, sequence++, fieldVersion);
    if (call.isFetch) {
        constexpr int mostRows = 10'000;
        call.cursor = request.number("cursor");
        call.rows = int(request.number("rows"));
        if (call.rows < 1 || call.rows > mostRows)
            request.fail("rows", QString::number(call.rows));
    } else {
        readExecute(request, call, fieldVersion, statementOf);
    }
    request.end();
    return call;
}
