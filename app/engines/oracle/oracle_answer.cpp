#include "engines/oracle/oracle_answer.h"

#include "engines/oracle/field_version.h"
#include "engines/oracle/oracle_error.h"
#include "engines/oracle/oracle_values.h"

using namespace Qt::StringLiterals;

// Texts of the national types come as the server keeps them, whatever the login agreed on.
static constexpr quint8 nationalForm = 2;
static constexpr quint16 wideCharacterSet = 2000; // the other one that servers know is UTF-8

// Of tables and views, and so of what can be selected from them.
static constexpr quint32 mostColumns = 4096;

EngineError serverError(EngineError::Kind kind, const TtcAnswer &answer)
{
    if (!answer.errorMessage.startsWith("ORA-"_L1))
        return oracleError(kind, answer.errorCode, answer.errorMessage);
    EngineError error(kind, answer.errorMessage);
    error.number = answer.errorCode;
    return error;
}

static void skipNumbers(TtcReadBuffer &in, int count)
{
    for (int i = 0; i < count; ++i)
        in.readUB4();
}

static void readParameters(TtcReadBuffer &in)
{
    skipNumbers(in, in.readUB2());
    in.skip(in.readUB2());
    for (int pairs = in.readUB2(); pairs > 0; --pairs) {
        for (int text = 0; text < 2; ++text) {
            if (in.readUB2() > 0)
                in.readBytes();
        }
        in.readUB2();
    }
    in.skip(in.readUB2());
}

static void readIoVector(TtcReadBuffer &in)
{
    in.skip(1);
    const quint32 low = in.readUB2();
    const quint32 high = in.readUB4();
    in.readUB4();
    in.readUB2();
    in.skip(in.readUB2());
    in.skip(in.readUB2());
    in.skip(low | quint64(high) << 16);
}

static void readWarning(TtcReadBuffer &in)
{
    in.readUB2();
    const quint16 size = in.readUB2();
    in.readUB2();
    if (size > 0)
        in.readBytes();
}

// Settings of the session, as keys and values.
static void skipSettings(TtcReadBuffer &in, quint32 count)
{
    for (; count > 0; --count) {
        in.skipOptionalBytes();
        in.skipOptionalBytes();
        in.readUB2();
    }
}

// Notes for drivers that share or replay sessions. Each begins alike, but the shortest.
static void readServerPiggyback(TtcReadBuffer &in)
{
    enum Kind {
        CachesAreOld = 1,
        Process = 2,
        Trace = 3,
        SessionGiven = 4,
        Settings = 5,
        Transaction = 7,
        ReplayContext = 8,
        MoreSettings = 9,
        Signature = 10
    };
    const quint8 kind = in.readUint8();
    switch (kind) {
    case CachesAreOld:
    case Trace:
        return;
    case Process:
        in.readUB2();
        in.skipBytes();
        return;
    case Transaction:
        in.skipOptionalBytes();
        return;
    case SessionGiven:
    case Settings:
    case ReplayContext:
    case MoreSettings:
    case Signature:
        break;
    default:
        throw brokenAnswer(u"Unknown server-side piggyback opcode: %1"_s.arg(kind));
    }
    in.readUB2();
    in.skip(1);
    if (kind == SessionGiven) {
        if (const quint16 count = in.readUB2()) {
            in.skip(1);
            skipSettings(in, count);
        }
        skipNumbers(in, 2);
        in.readUB2();
    } else if (kind == Settings) {
        const quint32 count = in.readUB4();
        in.skip(1);
        skipSettings(in, count);
        in.readUB4();
    } else if (kind == ReplayContext) {
        skipNumbers(in, 2);
        in.skip(1);
        in.skipOptionalBytes();
    } else if (kind == Signature) {
        for (int i = 0; i < 3; ++i)
            in.readUB8();
    }
}

bool readSideMessage(quint8 type, TtcReadBuffer &in)
{
    if (type == TtcMessage::Warning)
        readWarning(in);
    else if (type == TtcMessage::ServerPiggyback)
        readServerPiggyback(in);
    else
        return false;
    return true;
}

// Numbers of errors in a batch, or their positions.
static void skipBatchNumbers(TtcReadBuffer &in, quint32 count)
{
    if (count == 0)
        return;
    const bool hasChunks = in.readUint8() == TtcReadBuffer::chunkedMark;
    for (quint32 i = 0; i < count; ++i) {
        if (hasChunks)
            in.readUB4();
        in.readUB4();
    }
    if (hasChunks)
        in.skip(1);
}

TtcAnswer readErrorInformation(TtcReadBuffer &in, int fieldVersion)
{
    TtcAnswer answer;
    in.readUB4();
    in.readUB2();
    in.readUB4();
    for (int i = 0; i < 3; ++i)
        in.readUB2();
    answer.cursor = in.readUB4();
    const qint32 position = in.readSB4();
    in.skip(6);
    in.readUB4();
    in.readUB2();
    in.skip(1);
    in.readUB4();
    in.readUB2();
    in.readUB4();
    in.skip(2);
    in.readUB2();
    in.readUB4();
    in.skipOptionalBytes();
    skipBatchNumbers(in, in.readUB2());
    skipBatchNumbers(in, in.readUB4());
    if (const quint16 messages = in.readUB2()) {
        in.skip(1);
        for (int i = 0; i < messages; ++i) {
            in.readUB2();
            in.readBytes();
            in.skip(2);
        }
    }
    answer.errorCode = int(in.readUB4());
    answer.rowCount = qint64(in.readUB8());
    if (fieldVersion >= FieldVersion::TwoMoreInErrors)
        skipNumbers(in, 2);
    if (answer.errorCode != 0) {
        answer.errorMessage = in.readLenientText().trimmed();
        answer.errorPosition = position;
    }
    return answer;
}

static TtcTable::Column readColumn(TtcReadBuffer &in, int fieldVersion)
{
    TtcTable::Column column;
    column.wire.type = in.readUint8();
    in.skip(3);
    column.wire.size = in.readUB4();
    in.readUB4();
    in.readUB8();
    if (in.readUB4() > 0) {
        const std::string_view type = in.readBytes();
        column.wire.objectType = QByteArray(type.data(), qsizetype(type.size()));
    }
    column.wire.objectVersion = in.readUB2();
    const quint16 characterSet = in.readUB2();
    column.wire.textForm = in.readUint8();
    skipNumbers(in, fieldVersion >= FieldVersion::SecondRelease ? 2 : 1);
    in.skip(2);
    const QString name = in.readUB4() > 0 ? in.readLenientText() : QString();
    in.skipOptionalBytes();
    in.skipOptionalBytes();
    in.readUB2();
    in.readUB4();
    if (fieldVersion >= FieldVersion::Domains) {
        in.skipOptionalBytes();
        in.skipOptionalBytes();
    }
    if (fieldVersion >= FieldVersion::Annotations && in.readUB4() > 0) {
        in.skip(1);
        const quint32 annotations = in.readUB4();
        in.skip(1);
        for (quint32 i = 0; i < annotations; ++i) {
            in.readUB4();
            in.readBytes();
            in.skipOptionalBytes();
            in.readUB4();
        }
        in.readUB4();
    }
    if (fieldVersion >= FieldVersion::Vectors) {
        in.readUB4();
        in.skip(2);
    }
    const bool isNational = column.wire.textForm == nationalForm;
    column.described = oracleColumn(name, column.wire.type, isNational);
    column.isWideText = isNational && characterSet == wideCharacterSet
        && column.described.kind == ValueKind::Text;
    column.form = oracleForm(column.wire.type);
    const bool mayBeEndless
        = column.form == OracleForm::Long || column.form == OracleForm::AnyRowId;
    column.isAlwaysNull = column.wire.size == 0 && !mayBeEndless;
    column.isPlain = column.form == OracleForm::Bytes && !column.isAlwaysNull;
    return column;
}

static TtcTable readTable(TtcReadBuffer &in, int fieldVersion)
{
    in.readUB4();
    const quint32 count = in.readUB4();
    if (count > mostColumns) {
        throw brokenAnswer(
            u"The server tells of %1 columns, and a result has %2 at most"_s.arg(count).arg(
                mostColumns));
    }
    if (count > 0)
        in.skip(1);
    TtcTable table;
    for (quint32 i = 0; i < count; ++i)
        table.columns.push_back(readColumn(in, fieldVersion));
    in.skipOptionalBytes();
    skipNumbers(in, 4);
    in.skipOptionalBytes();
    return table;
}

// Behind the columns stands the cursor from which the rows can be fetched.
static TtcTable readOpenTable(TtcReadBuffer &in, int fieldVersion)
{
    TtcTable table = readTable(in, fieldVersion);
    table.cursor = in.readUB2();
    return table;
}

void OracleAnswerReader::begin(TtcTable table)
{
    m_columns = std::move(table.columns);
    QList<ResultColumn> described;
    for (const Column &column : m_columns)
        described.append(column.described);
    m_rows = &m_sink.beginTable(std::move(described));
}

void OracleAnswerReader::readColumns(TtcReadBuffer &in)
{
    in.readBytes();
    TtcTable table = readTable(in, m_fieldVersion);
    if (!m_rows) {
        begin(std::move(table));
        return;
    }
    // A later answer may tell the same columns again.
    const auto isSame = [](const Column &one, const Column &other) {
        return one.wire.type == other.wire.type && one.isAlwaysNull == other.isAlwaysNull;
    };
    if (!std::equal(table.columns.begin(), table.columns.end(), m_columns.begin(), m_columns.end(),
                    isSame))
        throw brokenAnswer(u"The columns changed while their rows were read."_s);
}

void OracleAnswerReader::readReturnedTables(TtcReadBuffer &in)
{
    for (quint32 count = in.readUB4(); count > 0; --count) {
        in.skip(in.readUint8());
        m_returned.push_back(readOpenTable(in, m_fieldVersion));
    }
}

QList<TtcColumn> OracleAnswerReader::takeForms()
{
    const bool hasLobs = std::any_of(m_columns.begin(), m_columns.end(), [](const Column &column) {
        return column.form == OracleForm::Lob || column.form == OracleForm::Document;
    });
    if (!hasLobs || m_rowCount > 0 || std::exchange(m_lobsHaveSizes, true))
        return {};
    QList<TtcColumn> forms;
    for (const Column &column : m_columns)
        forms.append(column.wire);
    return forms;
}

void OracleAnswerReader::readRowHeader(TtcReadBuffer &in)
{
    in.skip(1);
    in.readUB2();
    skipNumbers(in, 2);
    in.readUB2();
    if (in.readUB4() > 0)
        m_sentColumns = in.readBytes();
    in.skipOptionalBytes();
}

void OracleAnswerReader::readBitVector(TtcReadBuffer &in)
{
    const quint16 sent = in.readUB2();
    const size_t columns = m_columns.empty() ? sent : m_columns.size();
    m_sentColumns = in.readRaw((columns + 7) / 8);
}

bool OracleAnswerReader::isRepeated(size_t column) const
{
    return column / 8 < m_sentColumns.size()
        && !(quint8(m_sentColumns[column / 8]) >> (column % 8) & 1);
}

// Most rows repeat nothing, so only the last one of a packet is copied.
void OracleAnswerReader::keepLastRow()
{
    for (Column &column : m_columns)
        column.keep();
}

// What goes wrong with the rows themselves, above all too little memory, must not stop the reading:
// the rest of the answer would be taken for the next one.
template <typename Work> void OracleAnswerReader::keep(Work work)
{
    try {
        work();
    } catch (...) {
        m_failure = std::current_exception();
    }
}

bool OracleAnswerReader::wantsRow()
{
    bool isWanted = false;
    keep([&] { isWanted = m_sink.wantsRow(); });
    return isWanted;
}

// Of a value that is not read here it is enough to know whether there is one.
std::string_view OracleAnswerReader::readOther(TtcReadBuffer &in, Column &column)
{
    constexpr std::string_view something = "?";
    const auto isNull = [](quint8 size) { return size == 0 || size == TtcReadBuffer::nullMark; };
    if (column.isAlwaysNull)
        return {};
    switch (column.form) {
    case OracleForm::Long:
        column.last = in.readBytes();
        if (in.cameInPieces(column.last))
            column.keep();
        in.readSB4(); // whether it was cut, which it never is
        in.readUB4();
        return column.last;
    case OracleForm::Lob:
    case OracleForm::File:
    case OracleForm::Document:
        if (in.readUB4() == 0)
            return {};
        if (column.form != OracleForm::File && m_lobsHaveSizes) {
            in.readUB8();
            in.readUB4();
            if (column.form == OracleForm::Document)
                in.skipBytes();
        }
        in.skipBytes();
        return something;
    case OracleForm::Object: {
        for (int i = 0; i < 3; ++i)
            in.skipOptionalBytes();
        in.readUB2();
        const quint32 size = in.readUB4();
        in.readUB2();
        if (size == 0)
            return {};
        in.skipBytes();
        return something;
    }
    case OracleForm::RowId:
        if (isNull(in.readUint8()))
            return {};
        in.readUB4();
        in.readUB2();
        in.skip(1);
        in.readUB4();
        in.readUB2();
        return something;
    case OracleForm::AnyRowId:
        if (in.readBytes().empty())
            return {};
        in.skipBytes();
        return something;
    case OracleForm::Cursor:
        if (isNull(in.readUint8()))
            return {};
        m_unread.append(readOpenTable(in, m_fieldVersion).cursor);
        return something;
    case OracleForm::Bytes:
        break;
    }
    return in.readBytes();
}

void OracleAnswerReader::readRow(TtcReadBuffer &in)
{
    if (!m_rows)
        throw brokenAnswer(u"Rows came without their columns."_s);
    const bool isWanted = !m_failure && wantsRow();
    const bool mayRepeat = !m_sentColumns.empty() && m_rowCount > 0;
    for (size_t i = 0; i < m_columns.size(); ++i) {
        Column &column = m_columns[i];
        if (!mayRepeat || !isRepeated(i)) {
            column.last = column.isPlain ? in.readBytes() : readOther(in, column);
            if (in.cameInPieces(column.last)) [[unlikely]]
                column.keep();
        }
        m_rowBytes += qint64(column.last.size());
        if (isWanted && !m_failure)
            keep([&] {
                if (column.isWideText)
                    addWideText(*m_rows, int(i), column.last);
                else
                    addOracleValue(*m_rows, int(i), column.wire.type, column.last);
            });
    }
    if (isWanted && !m_failure)
        keep([&] { m_rows->endRow(); });
    else
        m_droppedRows = true;
    ++m_rowCount;
    m_sentColumns.clear();
}

// True when the answer is over.
bool OracleAnswerReader::readMessage(TtcReadBuffer &in, TtcAnswer &answer)
{
    const quint8 type = in.readUint8();
    const bool isFirst = std::exchange(m_hasBegun, type != TtcMessage::EndOfAnswer) == false;
    switch (type) {
    case TtcMessage::EndOfAnswer: // in front of an answer it is the end of the one before
        return !isFirst;
    case TtcMessage::RowData:
        readRow(in);
        return false;
    case TtcMessage::BitVector:
        readBitVector(in);
        return false;
    case TtcMessage::RowHeader:
        readRowHeader(in);
        return false;
    case TtcMessage::DescribeInformation:
        readColumns(in);
        return false;
    case TtcMessage::ReturnedTables:
        readReturnedTables(in);
        return false;
    case TtcMessage::Parameter:
        readParameters(in);
        return false;
    case TtcMessage::IoVector:
        readIoVector(in);
        return false;
    case TtcMessage::Error:
        answer = readErrorInformation(in, m_fieldVersion);
        return !m_marksEnds;
    case TtcMessage::Status:
        in.readUB4();
        in.readUB2();
        return !m_marksEnds;
    default:
        if (readSideMessage(type, in))
            return false;
        throw brokenAnswer(u"Unknown TTC message type in execute response: %1"_s.arg(type));
    }
}

QString OracleAnswerReader::unreadColumns() const
{
    QStringList names;
    for (const Column &column : m_columns) {
        if (isUnreadType(column.wire.type))
            names.append(column.described.name);
    }
    return names.join(", "_L1);
}

TtcAnswer OracleAnswerReader::read(TtcReadBuffer &in)
{
    TtcAnswer answer;
    m_hasBegun = false;
    in.onLeaving([this] { keepLastRow(); });
    try {
        for (bool isOver = false; !isOver;) {
            try {
                isOver
                    = readMessage(in, answer) || (m_marksEnds && m_hasBegun && in.isAnswerRead());
            } catch (const MessageDropped &) {
                m_sentColumns.clear();
            }
        }
        keepLastRow();
        in.skipPacket();
    } catch (const std::bad_alloc &) {
        throw brokenAnswer(u"A value needs more memory than there is."_s);
    } catch (EngineError &error) {
        const QString unread = unreadColumns();
        if (error.number == OracleCode::LostContact && !unread.isEmpty()) {
            error.hint = u"Leave out or convert these columns, whose types cannot "
                         "be read here: %1"_s.arg(unread);
        }
        throw;
    }
    if (m_failure)
        std::rethrow_exception(m_failure);
    return answer;
}
