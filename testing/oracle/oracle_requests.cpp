/*
 * Reads the requests of an Oracle client strictly and throws at the first field that is not as
 * expected, naming the request, the place and the field. OracleRequest joins the parts of a
 * message as its fields need them; the free functions read one kind of message after the other,
 * from the connect packet through the negotiation and the two phases of the login to the calls on
 * statements and LOBs. What the data types have settled goes as OracleForms to the later readers
 * and decides which fields they expect. The sequence number is handed on from call to call, and
 * known cursors supply what a repeated statement leaves out.
 */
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

// Throws, so the checks need no return behind it. The place also counts the bytes of the parts
// before, and it is the one behind what was read last: a wrong byte at 5 is reported as 6.
void OracleRequest::fail(const char *field, const QString &what) const
{
    throw OracleFault(u"%1, byte %2, %3: %4"_s.arg(m_name, QString::number(m_before + m_place),
                                                   QLatin1String(field), what));
}

static QString inPlaceOf(const QString &found, const QString &expected)
{
    return u"%1 in place of %2"_s.arg(found, expected);
}

// A field may run across the border between two parts, so its pieces are gathered until the size
// is reached: with 3 bytes left and 5 wanted, 3 come from this part and 2 from the next. The size
// 0 reads nothing and fetches no part. An empty next part means that the message has ended too
// early.
QByteArray OracleRequest::raw(const char *field, qsizetype size)
{
    QByteArray bytes;
    while (bytes.size() < size) {
        if (m_place == m_part.size()) {
            const QByteArray next = m_nextPart();
            if (next.isEmpty())
                fail(field, u"the message ends"_s);
            // The old part has to be counted before it is replaced, or later failures would name a
            // place that is too low.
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

// Stepping back works even where the byte was the first of a new part: the read leaves the place
// at 1 or more, within the part that holds the byte.
int OracleRequest::peek()
{
    const int first = byte("the first byte");
    --m_place;
    return first;
}

int OracleRequest::byte(const char *field)
{
    // A char may be signed, and 0xDE would then come out as -34 and not as 222.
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

// A byte with the size, and then as many digits to the base 256, the highest first: 02 01 F4 is
// 500. Zero is the size 0 alone.
quint64 OracleRequest::number(const char *field, int mostDigits)
{
    const int size = byte(field);
    if (size > mostDigits || size == 3)
        fail(field, u"a number with the size %1"_s.arg(size));
    quint64 value = 0;
    for (const char digit : raw(field, size))
        value = value << 8 | quint8(digit);
    // Only the shortest of the sizes 0, 1, 2, 4 and 8 will do, so 500 in four digits fails, while
    // 70000 needs four, as there is no size 3. Sizes from 5 to 7 fail here too, if mostDigits has
    // let them pass.
    const int shortest = value == 0 ? 0
        : value <= 0xFF             ? 1
        : value <= 0xFFFF           ? 2
        : value <= 0xFFFFFFFF       ? 4
                                    : 8;
    if (size != shortest)
        fail(field, u"%1 in %2 digits"_s.arg(value).arg(size));
    return value;
}

void OracleRequest::expectNumber(const char *field, quint32 expected)
{
    const quint64 found = number(field);
    if (found != expected)
        fail(field, inPlaceOf(QString::number(found), QString::number(expected)));
}

// Up to 252 bytes stand behind a single byte with their size. More begin with 254 and come in
// chunks, each behind its size as a number, until one has the size 0: 40000 bytes make chunks of
// 32767 and 7233. The sizes 253 and 255 fail.
QByteArray OracleRequest::string(const char *field)
{
    constexpr int longestInOnePiece = 252;
    constexpr quint64 wholeChunk = 0x7FFF;
    const int size = byte(field);
    if (size <= longestInOnePiece)
        return raw(field, size);
    if (size != 254)
        fail(field, u"a string with the size %1"_s.arg(size));
    QByteArray bytes;
    // Beginning with the size of a whole chunk lets the first one have any size up to that. From
    // then on a shorter chunk has to be the last: 100 bytes and then 200 fail.
    for (quint64 before = wholeChunk;;) {
        const quint64 chunk = number(field);
        if (chunk == 0)
            break;
        if (chunk > wholeChunk || before != wholeChunk)
            fail(field, u"a chunk of %1 bytes behind one of %2"_s.arg(chunk).arg(before));
        bytes += raw(field, qsizetype(chunk));
        before = chunk;
    }
    // What fits behind a single size byte must not come in chunks, and neither may an empty
    // string.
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

// The length of the key, the key, the length of the value, the value and the flags. An empty value
// has no string at all: reading one there would swallow the flags.
QByteArray OracleRequest::pair(const char *key, quint32 flags)
{
    expectNumber(key, quint32(qstrlen(key)));
    text(key, key);
    const quint64 size = number(key);
    const QByteArray value = size > 0 ? string(key) : QByteArray();
    if (quint64(value.size()) != size)
        fail(key, u"%1 bytes are announced, %2 come"_s.arg(size).arg(value.size()));
    expectNumber(key, flags);
    return value;
}

// Looks only at the part at hand and fetches no other.
void OracleRequest::end()
{
    if (m_place < m_part.size())
        fail("the end", u"%1 bytes are left"_s.arg(m_part.size() - m_place));
}

OracleConnect readOracleConnect(const QByteArray &packet,
                                const std::function<QByteArray()> &nextPart)
{
    QByteArray left = packet;
    // Gives the packet once and then nothing, so a read beyond its end fails and does not run on
    // into the next packet.
    OracleRequest request(u"CONNECT"_s, [&left] { return std::exchange(left, {}); });
    // The highest byte comes first. Of a longer field only the lowest four bytes are kept; the one
    // field of eight bytes is skipped, so its value does not matter.
    const auto field = [&request](const char *name, int size) {
        quint32 found = 0;
        for (const char digit : request.raw(name, size))
            found = found << 8 | quint8(digit);
        return found;
    };
    const auto fixed = [&](const char *name, int size, quint32 expected) {
        if (const quint32 found = field(name, size); found != expected)
            request.fail(name, inPlaceOf(QString::number(found), QString::number(expected)));
    };
    const auto atLeast = [&](const char *name, int size, quint32 least) {
        const quint32 found = field(name, size);
        if (found < least)
            request.fail(name, QString::number(found));
        return found;
    };
    // The fields read below add up to these 74 bytes, and the connect data are expected right
    // behind them.
    constexpr int head = 74;
    constexpr quint32 mostInPacket = 230;
    fixed("length", 2, quint32(packet.size()));
    fixed("checksum", 2, 0);
    fixed("type", 1, 1);
    fixed("flags", 1, 0);
    fixed("header checksum", 2, 0);
    OracleConnect connect{.version = int(atLeast("version", 2, 318))};
    fixed("lowest version", 2, 300);
    field("service options", 2);
    atLeast("SDU", 2, 512);
    atLeast("TDU", 2, 255);
    field("characteristics", 2);
    fixed("line turnaround", 2, 0);
    fixed("the value one", 2, 1);
    const quint32 size = atLeast("length of the connect data", 2, 1);
    fixed("place of the connect data", 2, head);
    field("most data that may come back", 4);
    field("connect flags", 2);
    request.zeros("reserved", 24);
    atLeast("SDU of 32 bits", 4, 512);
    atLeast("TDU of 32 bits", 4, 255);
    field("more connect flags", 8);

    // Up to 230 bytes stand in the packet itself; from 231 on they are what nextPart gives, and
    // the packet has to end with its head, which end() checks below.
    const QByteArray data
        = size > mostInPacket ? nextPart() : request.raw("connect data", qsizetype(size));
    if (quint32(data.size()) != size)
        request.fail("connect data", u"%1 bytes in place of %2"_s.arg(data.size()).arg(size));
    request.end();
    // Takes the first value that belongs to one of the keys between the bars, in upper or lower
    // case: "SERVICE_NAME|SID" finds "test" in "(sid=test)". A key that holds a further list in
    // parentheses does not match, and one that is not found fails.
    const auto part = [&](const char *key) {
        const QRegularExpression form(u"\\((?:%1)=([^()]+)\\)"_s.arg(QLatin1String(key)),
                                      QRegularExpression::CaseInsensitiveOption);
        const QRegularExpressionMatch match = form.match(QString::fromUtf8(data));
        if (!match.hasMatch())
            request.fail(key, QString::fromUtf8(data));
        return match.captured(1);
    };
    if (!data.startsWith("(DESCRIPTION=") || data.count('(') != data.count(')'))
        request.fail("connect data", QString::fromUtf8(data));
    connect.service = part("SERVICE_NAME|SID");
    connect.protocol = part("PROTOCOL").toUpper();
    connect.host = part("HOST");
    return connect;
}

// Only peeks at first, so a client that leaves these services out loses no byte, and the same
// request can be read as the next kind of message.
bool readOracleServices(OracleRequest &request)
{
    request.rename(u"network services"_s);
    if (request.peek() != 0xDE)
        return false;
    request.raw("the mark", QByteArray::fromHex("DEADBEEF"));
    const int size = qFromBigEndian<quint16>(request.raw("length", 2).constData());
    // The length counts the whole message: the 4 bytes of the mark and its own 2 have been read by
    // now.
    request.raw("the services", size - 6);
    request.end();
    return true;
}

void readOracleProtocol(OracleRequest &request)
{
    request.rename(u"protocol request"_s);
    request.raw("the versions", QByteArray::fromHex("010600"));
    // The name may be anything and ends with a zero byte. Without one, the read fails as soon as
    // no further part comes.
    while (request.byte("name of the driver") != 0) { }
    request.end();
}

// Their forms make up the answers: a server that misses one would write an older form.
static QList<int> neededDataTypes()
{
    // Both ends belong to a range: {1, 12} stands for twelve types.
    static constexpr std::pair<int, int> ranges[]
        = {{1, 12},    {23, 33},   {39, 41},   {94, 97},   {100, 102}, {108, 117}, {119, 120},
           {152, 156}, {178, 190}, {195, 198}, {208, 208}, {231, 233}, {252, 252}, {290, 294},
           {298, 313}, {315, 323}, {327, 329}, {331, 331}, {333, 346}, {348, 349}, {354, 355},
           {359, 359}, {363, 363}, {380, 391}, {393, 401}, {404, 407}, {413, 427}, {429, 433},
           {449, 450}, {454, 463}, {466, 486}, {490, 496}, {498, 502}, {509, 510}, {513, 514},
           {516, 543}, {560, 560}, {563, 565}, {572, 576}, {578, 585}, {590, 605}, {611, 616},
           {622, 632}, {636, 640}};
    QList<int> types;
    for (const auto &[first, last] : ranges) {
        for (int type = first; type <= last; ++type)
            types.append(type);
    }
    return types;
}

OracleForms readOracleDataTypes(OracleRequest &request, int fieldVersion, bool canMarkEnds)
{
    constexpr int fieldVersionPlace = 7;
    constexpr int marksPlace = 40;
    constexpr int marksBit = 0x20;
    request.rename(u"data types"_s);
    request.byte("message type", 2);
    request.raw("character set", oracleBytes("charset-utf8"));
    request.raw("national character set", oracleBytes("charset-utf8"));
    const int encoding = request.byte("encoding flags");
    if (encoding != 1 && encoding != 3)
        request.fail("encoding flags", QString::number(encoding));
    const QByteArray compiled = request.string("compile-time capabilities");
    const bool marksEnds = compiled.size() > marksPlace && compiled[marksPlace] & marksBit;
    // Capabilities that do not reach as far as byte 40 get the version 0, which the next check
    // refuses like any other below 7. It also refuses a version above that of the server, and a
    // client that marks ends where the server cannot.
    const int version = compiled.size() > marksPlace ? compiled[fieldVersionPlace] : 0;
    if (version < 7 || version > fieldVersion || (marksEnds && !canMarkEnds))
        request.fail("compile-time capabilities", QString::fromLatin1(compiled.toHex(' ')));
    request.string("runtime capabilities");

    QSet<int> found;
    // An entry has four numbers of two bytes each: the type, the one it is converted to, the form
    // and a zero. The list ends with a type of 0, behind which no other numbers stand.
    for (;;) {
        const auto number = [&request] {
            return int(qFromBigEndian<quint16>(request.raw("a data type", 2).constData()));
        };
        const int type = number();
        if (type == 0)
            break;
        const int converted = number();
        const int form = number();
        // Types from 256 on have to be converted to themselves in the form 1. Below that, another
        // type or the form 10 is accepted as well: 12, 12, 10 passes, and 300, 300, 10 does not. A
        // type may come only once.
        const bool isInside = type >= 256;
        if (number() != 0 || converted == 0 || (form != 1 && form != 10)
            || (isInside && (converted != type || form != 1)) || found.contains(type))
            request.fail("a data type", u"%1, %2, %3"_s.arg(type).arg(converted).arg(form));
        found.insert(type);
    }
    for (const int type : neededDataTypes()) {
        if (!found.contains(type))
            request.fail("the data types", u"%1 is missing"_s.arg(type));
    }
    request.end();
    return {version, encoding == 1, marksEnds};
}

// What stands behind the number of each function. A sequence of 0 accepts the number that comes
// first; from then on each has to follow the one before. Behind 255 comes 1, since 0 would switch
// the check off. From the field version 18 on there is a token as well, which has to be zero.
static void readFunction(OracleRequest &request, int &sequence, const OracleForms &forms)
{
    const int found = request.byte("sequence number");
    if (sequence != 0 && found != sequence)
        request.fail("sequence number",
                     inPlaceOf(QString::number(found), QString::number(sequence)));
    sequence = found == 0xFF ? 1 : found + 1;
    if (forms.fieldVersion >= 18)
        request.byte("token number", 0);
}

// Older drivers send the bytes alone, whose number stands further in front.
static QByteArray readText(OracleRequest &request, const char *field, const OracleForms &forms,
                           quint64 size)
{
    const QByteArray text
        = forms.isOlder ? request.raw(field, qsizetype(size)) : request.string(field);
    // Can fail only for a string with its own size: the bytes alone are read with the announced
    // size or not at all.
    if (quint64(text.size()) != size)
        request.fail(field, u"%1 bytes are announced"_s.arg(size));
    return text;
}

// The user, and the pairs by their keys.
static QString readLogin(OracleRequest &request, int function, int &sequence,
                         const OracleForms &forms, QHash<QByteArray, QByteArray> &pairs)
{
    constexpr quint64 logsOn = 0x01;
    request.byte("message type", 3);
    request.byte("function", function);
    readFunction(request, sequence, forms);
    const int hasUser = request.byte("user present");
    const quint64 size = request.number("user length");
    // The byte has to agree with the length: 1 for any user, and 0 only with a length of 0.
    if (hasUser != int(size > 0))
        request.fail("user present", QString::number(hasUser));
    if (!(request.number("mode") & logsOn))
        request.fail("mode", u"is no login"_s);
    request.byte("pairs present", 1);
    quint64 count = request.number("count of pairs");
    request.byte("values wanted");
    request.byte("their lengths wanted", 1);
    // The bytes of the user stand behind all the fixed fields, so the size read further in front
    // is kept until here. Without a user there is nothing to read, not even an empty string.
    const QByteArray user = hasUser ? readText(request, "user", forms, size) : QByteArray();
    for (; count > 0; --count) {
        const quint64 keySize = request.number("a key");
        const QByteArray key = request.string("a key");
        if (quint64(key.size()) != keySize)
            request.fail("a key", QString::fromUtf8(key));
        // From here on the key names the field, so a failure tells which pair was wrong.
        const quint64 valueSize = request.number(key.constData());
        const QByteArray value = valueSize > 0 ? request.string(key.constData()) : QByteArray();
        if (quint64(value.size()) != valueSize)
            request.fail(key.constData(), u"%1 bytes are announced"_s.arg(valueSize));
        // The flags have to be read to reach the next pair, but may have any value.
        request.number(key.constData());
        // Of a key that comes twice, the later value stays.
        pairs.insert(key, value);
    }
    request.end();
    return QString::fromUtf8(user);
}

QString readOraclePhaseOne(OracleRequest &request, int &sequence, const OracleForms &forms)
{
    request.rename(u"AUTH_PHASE_ONE"_s);
    QHash<QByteArray, QByteArray> pairs;
    const QString user = readLogin(request, 118, sequence, forms, pairs);
    // What these values say does not matter. A missing key gives an empty value and fails in the
    // same way.
    for (const char *key : {"AUTH_TERMINAL", "AUTH_PROGRAM_NM", "AUTH_MACHINE", "AUTH_PID"}) {
        if (pairs.value(key).isEmpty())
            request.fail(key, u"has no value"_s);
    }
    return user;
}

// Needs the user that the first phase gave back. The verifier decides whether one more key has to
// be there.
OraclePhaseTwo readOraclePhaseTwo(OracleRequest &request, int &sequence, const OracleForms &forms,
                                  const QString &user, int verifier)
{
    request.rename(u"AUTH_PHASE_TWO"_s);
    QHash<QByteArray, QByteArray> pairs;
    if (readLogin(request, 115, sequence, forms, pairs) != user)
        request.fail("user", u"is another one"_s);
    // Asks for whole blocks of 16 bytes as upper-case hex, 32 digits each. The size 0 accepts any
    // number of blocks but none, so a password may have 32, 64 or 96 digits, while a session key
    // needs 64. A missing key fails, being empty.
    const auto hex = [&](const char *key, qsizetype size) {
        static const QRegularExpression digits(u"^(?:[0-9A-F]{32})+$"_s);
        const QByteArray value = pairs.value(key);
        if (!digits.match(QString::fromLatin1(value)).hasMatch()
            || (size > 0 && value.size() != size))
            request.fail(key, u"%1 characters, or no hex digits"_s.arg(value.size()));
        return value;
    };
    const auto form = [&](const char *key, const char *pattern) {
        const QString value = QString::fromUtf8(pairs.value(key));
        if (!QRegularExpression(QLatin1String(pattern)).match(value).hasMatch())
            request.fail(key, value);
    };
    OraclePhaseTwo result{.sessionKey = hex("AUTH_SESSKEY", 64)};
    if (verifier == 0x4815)
        result.speedyKey = hex("AUTH_PBKDF2_SPEEDY_KEY", 160);
    // The pattern ends with \z, because $ would let a line break behind the digits pass.
    form("SESSION_CLIENT_CHARSET", "^873\\z");
    form("SESSION_CLIENT_DRIVER_NAME", "^\\S.* : \\S");
    form("SESSION_CLIENT_VERSION", "^\\d+\\z");
    // May be missing or empty. Otherwise it is this one statement with a zero byte behind it, for
    // a zone such as '+02:00'; the minutes may have a single digit.
    form("AUTH_ALTER_SESSION", "^(?:ALTER SESSION SET TIME_ZONE ='[+-]\\d\\d:[0-5]?\\d'\\x00)?\\z");
    result.password = hex("AUTH_PASSWORD", 0);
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
    // WITH needs a blank behind it and SELECT does not: "select*from t" is a query.
    static const QRegularExpression query(u"^(?:SELECT|WITH[\\t\\n\\r ])"_s,
                                          QRegularExpression::CaseInsensitiveOption);
    return query.match(withoutBeginning(sql)).hasMatch();
}

// Decides in checkOptions() which bits an execute must have. The word has to end there, so a name
// like BEGINNING does not count.
static bool isBlock(const QString &sql)
{
    static const QRegularExpression block(u"^(?:BEGIN|DECLARE|CALL)\\b"_s,
                                          QRegularExpression::CaseInsensitiveOption);
    return block.match(withoutBeginning(sql)).hasMatch();
}

// Binds and defines are described in the same way. The order of the result matters: readBound()
// stores each value at the index of its variable.
static QList<OracleVariable> readVariables(OracleRequest &request, quint64 count,
                                           const OracleForms &forms)
{
    constexpr quint64 sizeOfLobs = 0x2000000;
    QList<OracleVariable> variables;
    for (; count > 0; --count) {
        OracleVariable variable{.type = request.byte("type of a variable")};
        request.byte("flags of a variable", 1);
        request.zeros("precision and scale of a variable", 2);
        variable.size = quint32(request.number("size of a variable"));
        request.expectNumber("elements of a variable", 0);
        variable.wantsSize = request.number("more flags of a variable", 8) & sizeOfLobs;
        if (request.number("object type of a variable") > 0)
            request.string("object type of a variable");
        request.number("version of a variable");
        const quint64 characters = request.number("character set of a variable");
        const int form = request.byte("character set form of a variable");
        // The form 0 goes with no character set at all, the forms 1 and 2 with 873.
        if (form > 2 || characters != (form == 0 ? 0 : 873))
            request.fail("character set of a variable", QString::number(characters));
        variable.isNational = form == 2;
        request.number("characters of a variable");
        if (forms.fieldVersion >= 8)
            request.expectNumber("id of a variable", 0);
        variables.append(variable);
    }
    return variables;
}

// Long values come behind all others.
static void readBound(OracleRequest &request, OracleCall &call, quint64 times)
{
    constexpr quint32 mostInPlace = 32767;
    for (; times > 0; --times) {
        request.byte("bound values", 7);
        QByteArrayList values(call.variables.size());
        // The first pass reads the values of variables of up to 32767 bytes, the second the
        // others. With the sizes 10, 40000 and 20 the first value comes first, then the third,
        // then the second, yet each lands at its own index. What counts is the size declared for
        // the variable, not that of the value.
        for (const bool isLong : {false, true}) {
            for (qsizetype i = 0; i < values.size(); ++i) {
                if ((call.variables[i].size > mostInPlace) == isLong)
                    values[i] = request.string("a bound value");
            }
        }
        call.bound.append(values);
    }
}

// What stands in the head of an execute, which says what else is there.
struct ExecuteHead
{
    enum Option : quint32 {
        Parse = 0x01,
        Bind = 0x08,
        Define = 0x10,
        Execute = 0x20,
        Fetch = 0x40,
        Commit = 0x100,
        BindInBlock = 0x400,
        NoBlock = 0x8000
    };

    quint32 options = 0;
    bool hasText = false;
    quint64 size = 0; // of the text
    int rows = 0;
    quint64 binds = 0;
    quint64 defines = 0;
};

// Checks only what holds for all statements. The options and counts are kept for later, as judging
// them takes the text, which stands behind this head.
static ExecuteHead readHead(OracleRequest &request, OracleCall &call, const OracleForms &forms)
{
    ExecuteHead head{.options = quint32(request.number("options"))};
    call.cursor = quint32(request.number("cursor"));
    head.hasText = request.byte("SQL present");
    // Without a cursor there is no known statement to run again, so the text has to come along.
    if (call.cursor == 0 && !head.hasText)
        request.fail("SQL present", u"0 in place of 1"_s);
    head.size = request.number("SQL length");
    request.byte("execution array present", 1);
    request.expectNumber("execution array length", 13);
    request.zeros("three absent pointers", 3);
    head.rows = int(request.number("prefetched rows"));
    request.expectNumber("maximum long size", 0x7FFFFFFF);
    const int hasBinds = request.byte("binds present");
    head.binds = request.number("count of binds");
    request.zeros("pointers behind the binds", 5);
    const int hasDefines = request.byte("defines present");
    head.defines = request.number("count of defines");
    if (hasBinds != int(head.binds > 0) || hasDefines != int(head.defines > 0))
        request.fail("count of binds and defines", u"is not as announced"_s);
    request.zeros("registration and objects", 2);
    request.byte("length of the objects wanted", 1);
    request.zeros("pointers and counts behind the objects", 8);
    // The groups add up: version 8 has five more zeros, and from version 9 on there are seven.
    if (forms.fieldVersion >= 8)
        request.zeros("the fields of version 8", 5);
    if (forms.fieldVersion >= 9)
        request.zeros("the fields of version 9", 2);
    return head;
}

// Puts together the bits that fit the call and compares them with those sent, leaving out the free
// ones. A new query with one bind needs Parse, Bind, Execute, Fetch and NoBlock, that is 0x8069.
// The text, the kind and isQuery of the call have to be set before.
static void checkOptions(const OracleRequest &request, const OracleCall &call,
                         const ExecuteHead &head)
{
    quint32 expected = 0;
    quint32 free = ExecuteHead::Commit;
    if (head.hasText)
        expected |= ExecuteHead::Parse;
    if (call.kind == OracleCall::Execute)
        expected |= ExecuteHead::Execute;
    // A define may fetch its rows at once or leave that for later, so here the bit is free.
    if (call.kind == OracleCall::Define) {
        expected |= ExecuteHead::Define;
        free |= ExecuteHead::Fetch;
    } else if (call.isQuery) {
        expected |= ExecuteHead::Fetch;
    }
    if (head.binds > 0)
        expected |= ExecuteHead::Bind;
    if (!isBlock(call.sql))
        expected |= ExecuteHead::NoBlock;
    else if (head.binds > 0)
        expected |= ExecuteHead::BindInBlock;
    if ((head.options & ~free) != expected) {
        request.fail("options",
                     inPlaceOf(QString::number(head.options, 16), QString::number(expected, 16)));
    }
}

// How often the statement runs, or for how many rows.
static quint64 readExecutionArray(OracleRequest &request, const OracleCall &call,
                                  const ExecuteHead &head)
{
    constexpr quint64 withResults = 0x8000; // that a block returns by itself; other bits are free
    quint64 times = 0;
    for (int i = 0; i < 13; ++i) {
        const quint64 entry = request.number("execution array");
        // Entries without a case below have to be 0.
        quint64 expected = 0;
        if (i == 0) {
            expected = head.hasText;
        } else if (i == 1) {
            times = entry;
            // For anything but a query the entry is compared with itself, so only 0 fails: a
            // statement runs at least once. A query has 0 here while it has no cursor yet, and
            // later the number of rows from the head.
            expected = !call.isQuery ? std::max(entry, quint64(1))
                : call.cursor == 0   ? 0
                                     : head.rows;
        } else if (i == 7) {
            expected = call.isQuery;
        } else if (i == 9 && call.kind == OracleCall::Execute) {
            // Equal to the entry only if the bit is set in it: 0x8001 passes and 0x0001 fails,
            // whatever the other bits are.
            expected = entry | withResults;
        }
        if (entry != expected)
            request.fail(qPrintable(u"execution array, entry %1"_s.arg(i)),
                         inPlaceOf(QString::number(entry), QString::number(expected)));
    }
    return times;
}

// The steps build on each other: the text tells whether this is a query, that and the kind decide
// which options are right, and the execution array says how many rows of values follow the
// variables.
static void readExecute(OracleRequest &request, OracleCall &call, const OracleForms &forms,
                        const std::function<OracleKnownCursor(quint32 cursor)> &cursorOf)
{
    const ExecuteHead head = readHead(request, call, forms);
    if (head.hasText) {
        const QByteArray text = readText(request, "SQL", forms, head.size);
        call.sql = QString::fromUtf8(text);
        // Bytes that are no UTF-8 become replacement characters, which are written back as other
        // bytes than those that came.
        if (call.sql.toUtf8() != text)
            request.fail("SQL", u"is no UTF-8"_s);
    } else {
        call.sql = cursorOf(call.cursor).sql;
    }
    call.isQuery = isOracleQuery(call.sql);
    call.commits = head.options & ExecuteHead::Commit;
    call.rows = head.options & ExecuteHead::Fetch ? head.rows : 0;
    // Defines decide first, even where the execute bit is missing too. If neither case holds, the
    // call keeps the kind it was created with.
    if (head.defines > 0)
        call.kind = OracleCall::Define;
    else if (!head.hasText && !(head.options & ExecuteHead::Execute))
        call.kind = OracleCall::Fetch; // of a cursor that a block has opened
    checkOptions(request, call, head);
    const quint64 times = readExecutionArray(request, call, head);
    call.variables = readVariables(request, head.binds + head.defines, forms);
    // A query has a single row of values, since its count stands for rows to fetch, or is 0.
    if (head.binds > 0)
        readBound(request, call, call.isQuery ? 1 : times);
}

// A known statement with new values.
static void readRepetition(OracleRequest &request, OracleCall &call, bool fetches,
                           const std::function<OracleKnownCursor(quint32 cursor)> &cursorOf)
{
    call.cursor = quint32(request.number("cursor"));
    // One field with two meanings: the rows to fetch if the call fetches, otherwise how often the
    // statement runs.
    const quint64 times = request.number("times or rows");
    request.expectNumber("first options", fetches ? 0x20 : 0);
    call.commits = request.number("second options") == 1;
    const OracleKnownCursor known = cursorOf(call.cursor);
    call.sql = known.sql;
    call.isQuery = isOracleQuery(call.sql);
    call.rows = fetches ? int(times) : 0;
    // The request does not describe its variables again, so those kept for the cursor tell how to
    // read the values. Where there are none, no values follow.
    call.variables = known.bound;
    if (!known.bound.isEmpty())
        readBound(request, call, fetches ? 1 : times);
}

// The length of the locator stands near the beginning but its bytes almost at the end, so the size
// is kept over all the fields between.
static void readLobCall(OracleRequest &request, OracleCall &call)
{
    request.byte("LOB present", 1);
    const quint64 size = request.number("length of the locator");
    request.zeros("other LOB and short places", 4);
    request.zeros("pointers of a new LOB", 3);
    const quint64 operation = request.number("operation");
    if (operation != 1 && operation != 2)
        request.fail("operation", QString::number(operation, 16));
    call.kind = operation == 1 ? OracleCall::LobLength : OracleCall::LobRead;
    request.zeros("system change number", 2);
    // Up to eight digits, as the start and the amount may go beyond 32 bits.
    call.start = request.number("start", 8);
    request.expectNumber("start in the other LOB", 0);
    request.byte("amount present", 1);
    request.zeros("array of LOBs", 6);
    call.locator = request.raw("locator", qsizetype(size));
    call.amount = request.number("amount", 8);
}

// Reads one call, and in front of it a list of cursors to close, if there is one. Both parts have
// a sequence number, so a request with such a list moves the sequence on by two.
OracleCall readOracleCall(OracleRequest &request, int &sequence, const OracleForms &forms,
                          const std::function<OracleKnownCursor(quint32 cursor)> &cursorOf)
{
    enum Function {
        Repeat = 4,
        Fetch = 5,
        Logoff = 9,
        Commit = 14,
        Rollback = 15,
        RepeatAndFetch = 78,
        Execute = 94,
        LobCall = 96,
        Close = 105,
        Ping = 147
    };
    OracleCall call;
    request.rename(u"request"_s);
    int type = request.byte("message type");
    if (type == 17) {
        request.rename(u"close cursors"_s);
        request.byte("function", Close);
        readFunction(request, sequence, forms);
        request.byte("list present", 1);
        const quint64 count = request.number("count");
        if (count == 0)
            request.fail("count", u"nothing to close"_s);
        for (quint64 i = 0; i < count; ++i)
            call.closed.append(quint32(request.number("cursor")));
        // The list does not stand alone: the actual call has to follow in the same request.
        type = request.byte("message type behind it");
    }
    if (type != 3)
        request.fail("message type", QString::number(type));
    const int function = request.byte("function");
    // Only for the text of a failure, where everything but a fetch goes by the name of execute.
    request.rename(function == Fetch ? u"fetch"_s : u"execute"_s);
    readFunction(request, sequence, forms);
    switch (function) {
    case Fetch: {
        constexpr int mostRows = 10'000;
        call.kind = OracleCall::Fetch;
        call.cursor = quint32(request.number("cursor"));
        call.rows = int(request.number("rows"));
        if (call.rows < 1 || call.rows > mostRows)
            request.fail("rows", QString::number(call.rows));
        break;
    }
    case Execute:
        readExecute(request, call, forms, cursorOf);
        break;
    case Repeat:
    case RepeatAndFetch:
        readRepetition(request, call, function == RepeatAndFetch, cursorOf);
        break;
    case LobCall:
        readLobCall(request, call);
        break;
    // This function and the three below have no fields of their own, so the request has to end
    // behind the sequence number and the token.
    case Logoff:
        call.kind = OracleCall::Logoff;
        break;
    case Commit:
        call.kind = OracleCall::Commit;
        break;
    case Rollback:
        call.kind = OracleCall::Rollback;
        break;
    case Ping:
        call.kind = OracleCall::Ping;
        break;
    default:
        request.fail("function", QString::number(function));
    }
    request.end();
    return call;
}
