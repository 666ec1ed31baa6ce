#include "engines/oracle/login_messages.h"

#include "engines/oracle/field_version.h"
#include "engines/oracle/oracle_answer.h"
#include "engines/oracle/oracle_error.h"
#include "engines/oracle/oracle_requests.h"
#include "engines/oracle/password_proof.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QRegularExpression>
#include <QSysInfo>

using namespace Qt::StringLiterals;

static constexpr char driverName[] = "korvel-oracle";
static constexpr char driverVersion[] = "korvel-oracle : 1.0.0 thn";
static constexpr quint32 loginMode = 0x101;
static constexpr quint8 compileCapabilities[] = {6,   0, 0,  0,  234, 24,  0, FieldVersion::Newest,
                                                 1,   1, 0,  0,  0,   0,   0, 41,
                                                 144, 3, 7,  3,  0,   1,   0, 207,
                                                 0,   0, 4,  1,  0,   0,   0, 16,
                                                 0,   0, 12, 32, 0,   184, 0, 8,
                                                 4,   0, 5,  0,  40,  0,   0, 0,
                                                 0,   0, 0,  0,  3};
static_assert(std::size(compileCapabilities) == 53);
static constexpr int endsPlace = 40;
static constexpr quint8 marksEndsBit = 0x20;
static constexpr quint8 runtimeCapabilities[] = {2, 0, 0, 0, 0, 0, 5};
static constexpr int fieldVersionPlace = 7;

void writeProtocolRequest(TtcWriteBuffer &out)
{
    constexpr quint8 protocolVersion = 6;
    out.writeUint8(TtcMessage::Protocol);
    out.writeUint8(protocolVersion);
    out.writeUint8(0);
    out.writeRaw(driverName);
    out.writeUint8(0);
}

// Behind the end of the answer before, which the server may send late.
static quint8 readFirstType(TtcReadBuffer &in)
{
    quint8 type = TtcMessage::EndOfAnswer;
    while (type == TtcMessage::EndOfAnswer)
        type = in.readUint8();
    return type;
}

static EngineError unexpectedAnswer(const char *expected, int expectedType, int type)
{
    return oracleError(
        EngineError::ConnectFailed, OracleCode::LostContact,
        u"Expected %1 response (type %2), got %3"_s.arg(QString::fromLatin1(expected))
            .arg(expectedType)
            .arg(type));
}

ProtocolAnswer readProtocolAnswer(TtcReadBuffer &in)
{
    constexpr int longestBanner = 48;
    constexpr int characterSetSize = 5;
    if (const quint8 type = readFirstType(in); type != TtcMessage::Protocol)
        throw unexpectedAnswer("protocol", TtcMessage::Protocol, type);
    in.skip(2);
    QByteArray banner;
    while (banner.size() < longestBanner && !in.isPacketRead()) {
        const char letter = char(in.readUint8());
        if (letter == 0)
            break;
        banner += letter;
    }
    ProtocolAnswer answer{.banner = QString::fromUtf8(banner)};
    in.skip(3);
    in.skip(quint64(characterSetSize) * in.readUint16LE());
    in.skip(in.readUint16BE());
    if (!in.isPacketRead()) {
        const quint8 size = in.readUint8();
        if (size > fieldVersionPlace && in.packetSize() >= size)
            answer.fieldVersion = quint8(in.readRaw(size)[fieldVersionPlace]);
    }
    in.skipPacket();
    return answer;
}

std::optional<int> ProtocolAnswer::serverMajorVersion() const
{
    static const QRegularExpression forms[]
        = {QRegularExpression(u"(?:Release|Version)\\s+(\\d+)\\."_s),
           QRegularExpression(u"\\b(\\d{2,})\\b"_s)};
    for (const QRegularExpression &form : forms) {
        if (const auto match = form.match(banner); match.hasMatch())
            return match.captured(1).toInt();
    }
    return std::nullopt;
}

// The server writes its messages in the newest forms that it finds here, so none may be missing.
// Most stand for themselves.
static void writeDataTypeRows(TtcWriteBuffer &out)
{
    struct Range
    {
        int first;
        int last;
    };
    static constexpr Range ranges[]
        = {{1, 2},     {8, 8},     {12, 12},   {23, 33},   {10, 11},   {40, 41},   {117, 117},
           {120, 120}, {290, 294}, {298, 313}, {315, 323}, {327, 329}, {331, 331}, {333, 346},
           {348, 349}, {354, 355}, {359, 359}, {363, 363}, {380, 391}, {393, 401}, {404, 407},
           {413, 427}, {429, 433}, {449, 450}, {454, 463}, {466, 486}, {490, 496}, {498, 502},
           {509, 510}, {513, 514}, {516, 543}, {560, 560}, {563, 565}, {572, 576}, {578, 585},
           {590, 605}, {611, 616}, {622, 632}, {636, 640}, {646, 647}, {652, 652}, {663, 663},
           {3, 7},     {9, 9},     {15, 15},   {39, 39},   {68, 68},   {91, 91},   {94, 97},
           {100, 102}, {104, 104}, {106, 106}, {108, 116}, {119, 119}, {127, 127}, {146, 146},
           {152, 156}, {172, 172}, {178, 190}, {195, 198}, {208, 208}, {231, 233}, {241, 241},
           {252, 252}};
    static const QHash<int, int> others{
        {3, 2},     {4, 2},     {5, 1},     {6, 2},     {7, 2},     {9, 1},     {15, 1},
        {68, 2},    {91, 2},    {94, 1},    {95, 23},   {97, 96},   {104, 11},  {108, 109},
        {110, 111}, {116, 102}, {152, 2},   {153, 2},   {154, 2},   {155, 1},   {156, 12},
        {172, 2},   {184, 12},  {195, 112}, {196, 113}, {197, 114}, {232, 231}, {241, 109}};
    for (const Range &range : ranges) {
        for (int type = range.first; type <= range.last; ++type) {
            const int other = others.value(type, type);
            const bool isNumberOrDate = other == 2 || other == 12 || other == 27;
            out.writeUint16BE(quint32(type));
            out.writeUint16BE(quint32(other));
            out.writeUint16BE(isNumberOrDate ? 10 : 1);
            out.writeUint16BE(0);
        }
    }
    out.writeUint16BE(0);
}

void writeDataTypes(TtcWriteBuffer &out, int fieldVersion, bool marksEnds)
{
    constexpr quint8 encodingFlags = 3;
    out.writeUint8(TtcMessage::DataTypes);
    out.writeCharsetUtf8();
    out.writeCharsetUtf8();
    out.writeUint8(encodingFlags);
    QByteArray capabilities(reinterpret_cast<const char *>(compileCapabilities),
                            std::size(compileCapabilities));
    capabilities[fieldVersionPlace] = char(fieldVersion);
    if (marksEnds)
        capabilities[endsPlace] = char(capabilities[endsPlace] | marksEndsBit);
    out.writeBytes(capabilities);
    out.writeUint8(std::size(runtimeCapabilities));
    for (const quint8 capability : runtimeCapabilities)
        out.writeUint8(capability);
    writeDataTypeRows(out);
}

void readDataTypesAnswer(TtcReadBuffer &in)
{
    if (const quint8 type = readFirstType(in); type != TtcMessage::DataTypes)
        throw unexpectedAnswer("data types", TtcMessage::DataTypes, type);
    in.skipPacket();
}

static QByteArray variable(const char *name, const QByteArray &absent)
{
    const QByteArray value = qgetenv(name);
    return value.isEmpty() ? absent : value;
}

void writeFirstLogin(TtcWriteBuffer &out, const TtcCall &call, const QString &user)
{
    constexpr quint8 firstLogin = 118;
    const QByteArray name = user.toUtf8();
    writeCallHead(out, call, TtcMessage::FunctionCall, firstLogin);
    out.writeUint8(name.isEmpty() ? 0 : 1);
    out.writeUB4(quint32(name.size()));
    out.writeUB4(loginMode);
    out.writeUint8(1);
    out.writeUB4(5);
    out.writeUint8(0);
    out.writeUint8(1);
    if (!name.isEmpty())
        out.writeBytes(name);
    out.writeKeyValue("AUTH_TERMINAL", variable("TERM", "unknown"));
    out.writeKeyValue("AUTH_PROGRAM_NM", QCoreApplication::applicationFilePath().toUtf8());
    out.writeKeyValue("AUTH_MACHINE", QSysInfo::machineHostName().toUtf8());
    out.writeKeyValue("AUTH_PID", QByteArray::number(QCoreApplication::applicationPid()));
    out.writeKeyValue("AUTH_SID", variable("USER", qgetenv("USERNAME")));
}

QString timeZoneStatement(int secondsFromUtc)
{
    const int minutes = std::abs(secondsFromUtc) / 60;
    return u"ALTER SESSION SET TIME_ZONE ='%1%2:%3'"_s
               .arg(secondsFromUtc < 0 ? QLatin1Char('-') : QLatin1Char('+'))
               .arg(minutes / 60, 2, 10, QLatin1Char('0'))
               .arg(minutes % 60, 2, 10, QLatin1Char('0'))
        + QChar::Null; // the server reads up to it
}

void writeSecondLogin(TtcWriteBuffer &out, const TtcCall &call, const QString &user,
                      const PasswordProof &proof, int verifierType)
{
    constexpr quint8 secondLogin = 115;
    const QByteArray name = user.toUtf8();
    const bool sendsSpeedyKey = verifierType == PasswordVerifier::speedyType;
    writeCallHead(out, call, TtcMessage::FunctionCall, secondLogin);
    out.writeUint8(name.isEmpty() ? 0 : 1);
    out.writeUB4(quint32(name.size()));
    out.writeUB4(loginMode);
    out.writeUint8(1);
    out.writeUB4(sendsSpeedyKey ? 7 : 6);
    out.writeUint8(1);
    out.writeUint8(1);
    if (!name.isEmpty())
        out.writeBytes(name);
    out.writeKeyValue("AUTH_SESSKEY", proof.sessionKey(), 1);
    if (sendsSpeedyKey)
        out.writeKeyValue("AUTH_PBKDF2_SPEEDY_KEY", proof.speedyKey());
    out.writeKeyValue("SESSION_CLIENT_CHARSET", "873");
    out.writeKeyValue("SESSION_CLIENT_DRIVER_NAME", driverVersion);
    out.writeKeyValue("SESSION_CLIENT_VERSION", "111149056");
    const int offset = QDateTime::currentDateTime().offsetFromUtc();
    out.writeKeyValue("AUTH_ALTER_SESSION", timeZoneStatement(offset).toUtf8(), 1);
    out.writeKeyValue("AUTH_PASSWORD", proof.password());
}

static void readPairs(TtcReadBuffer &in, LoginAnswer &answer)
{
    for (int pairs = in.readUB2(); pairs > 0; --pairs) {
        const TtcReadBuffer::Pair pair = in.readKeyValue();
        if (pair.key == "AUTH_VFR_DATA"_L1)
            answer.verifierType = int(pair.flags);
        answer.pairs.insert(pair.key, pair.value);
    }
}

LoginAnswer readLoginAnswer(TtcReadBuffer &in, LoginStep step, int fieldVersion, bool marksEnds)
{
    LoginAnswer answer;
    std::optional<TtcAnswer> refusal;
    bool isOver = false;
    quint8 type = readFirstType(in);
    for (;;) {
        switch (type) {
        case TtcMessage::EndOfAnswer:
            isOver = true;
            break;
        case TtcMessage::Parameter:
            readPairs(in, answer);
            // The first answer may hold nothing else.
            isOver = step == LoginStep::First && !marksEnds && in.isPacketRead();
            break;
        case TtcMessage::Error: {
            if (const TtcAnswer end = readErrorInformation(in, fieldVersion); end.errorCode != 0)
                refusal = end;
            isOver = !marksEnds;
            break;
        }
        case TtcMessage::Status:
            in.readUB4();
            in.readUB2();
            answer.hasStatus = true;
            isOver = !marksEnds;
            break;
        default:
            if (!readSideMessage(type, in)) {
                throw oracleError(EngineError::ConnectFailed, OracleCode::LostContact,
                                  u"Unknown message type in login response: %1"_s.arg(type));
            }
        }
        if (isOver || (marksEnds && in.isAnswerRead()))
            break;
        type = in.readUint8();
    }
    in.skipPacket();
    if (refusal)
        throw serverError(EngineError::ConnectFailed, *refusal);
    return answer;
}
