/*
 * Turns the records of a CSV file into typed batches for one table. The first call of next()
 * settles from the first record which field fills which column, by name or by place; after that,
 * addRow() fills the batch until a limit or the end of the file is reached. Records of empty
 * fields are held back by line number and become rows of NULL only when a record with content
 * follows. addValue() picks the form in which a field is sent, by the class of its column and the
 * dialect.
 */
#include "import_export/csv_rows.h"

#include "engines/number_text.h"
#include "sql/names.h"

#include <QtEndian>

#include <charconv>

using namespace Qt::StringLiterals;

static constexpr qint64 mostRows = 10000;
static constexpr qint64 mostBytes = 4 << 20;

CsvRows::CsvRows(const Dialect &dialect, const QString &table, const QList<ColumnSummary> &columns,
                 ImportFile &file, bool hasHeader, TransferNotes &notes, const CancelToken &cancel)
    : m_dialect(dialect)
    , m_table(table)
    , m_columns(columns)
    , m_file(file)
    , m_hasHeader(hasHeader)
    , m_notes(notes)
    , m_cancel(cancel)
{ }

// The exact name first, else the only one that differs in case; -1: there is none.
int CsvRows::columnNamed(const QString &name) const
{
    // -1 stands for no match so far, -2 for more than one. With columns Id and ID, the header id
    // goes from 0 to -2 and is not found, while ID returns 1 at once as the exact name.
    int found = -1;
    for (int i = 0; i < m_columns.size(); ++i) {
        if (m_columns[i].name == name)
            return i;
        if (m_columns[i].name.compare(name, Qt::CaseInsensitive) == 0)
            found = found == -1 ? i : -2;
    }
    return std::max(found, -1);
}

void CsvRows::fill(const ColumnSummary &column, int field)
{
    if (m_known.size() <= size_t(field))
        m_known.resize(size_t(field) + 1);
    // Marked before the computed columns are turned away: their fields belong to a column, and
    // checkSurplus() must not refuse the values in them.
    m_known[size_t(field)] = true;
    if (column.isGenerated) {
        m_notes.log(u"Column %1 is left out: the server computes it."_s.arg(column.name));
        return;
    }
    const QString type = baseTypeName(column.fullType).toLower();
    const Filled filled{.field = field,
                        .type = classifyColumnType(m_dialect, column.fullType),
                        .isGeometry = isGeometryType(m_dialect, type),
                        .takesEmpty = takesEmptyText(m_dialect, column.fullType),
                        .isWholeNumber = isMySqlType(m_dialect) && type.endsWith("int"_L1)};
    // m_names and m_filled run in parallel, and their index is the column of the batch. A repeated
    // name therefore replaces the entry in its old place instead of adding a second one.
    if (const qsizetype place = m_names.indexOf(column.name); place >= 0) {
        m_notes.log(u"Column %1 stands there twice: the last one counts."_s.arg(column.name));
        m_filled[size_t(place)] = filled;
        return;
    }
    m_names.append(column.name);
    m_filled.push_back(filled);
}

void CsvRows::readHeader()
{
    // Unknown names are gathered first, so that one refusal tells all of them.
    QStringList unknown;
    const auto &fields = m_reader.fields();
    for (size_t i = 0; i < fields.size(); ++i) {
        const QString name
            = QString::fromUtf8(fields[i].text.data(), qsizetype(fields[i].text.size())).trimmed();
        if (name.isEmpty())
            continue; // its values have to be empty too
        const int column = columnNamed(name);
        if (column < 0)
            unknown.append(name);
        else
            fill(m_columns[column], int(i));
    }
    if (unknown.isEmpty())
        return;
    QStringList names;
    for (const ColumnSummary &column : m_columns)
        names.append(column.name);
    throw refusal(u"%1 has no column %2. Its columns are %3."_s.arg(m_table, unknown.join(", "_L1),
                                                                    names.join(", "_L1)));
}

// Without a header the number of fields tells whether computed, key or hidden columns are left out.
void CsvRows::matchByPlace()
{
    const auto without = [this](bool hidden, bool generated, bool key) {
        QList<ColumnSummary> columns = m_columns;
        columns.removeIf([&](const ColumnSummary &column) {
            return (hidden && column.isHidden) || (generated && column.isGenerated)
                || (key && column.isPrimaryKey);
        });
        return columns;
    };
    const auto &fields = m_reader.fields();
    auto count = qsizetype(fields.size());
    // Delimiters too many at the end of the line do not count: with three columns, 1,2,3,, has
    // five fields and is taken as three.
    while (count > m_columns.size() && fields[size_t(count) - 1].isEmpty())
        --count;
    // Whatever wrote the file saw the others only when it asked for them.
    QList<ColumnSummary> chosen = without(true, false, false);
    const auto hasEnough = [&chosen, count] { return chosen.size() == count; };
    // The first set of the right size wins, and hidden columns are tried only in the second round.
    // Take a key id, name, price and a computed total: three fields fill id, name and price,
    // because leaving out computed columns is tried before leaving out the key; two fields fill
    // name and price.
    for (const bool hidden : {true, false}) {
        for (const auto &[generated, key] : {std::pair(false, false), std::pair(true, false),
                                             std::pair(false, true), std::pair(true, true)}) {
            if (!hasEnough() && without(hidden, generated, key).size() == count)
                chosen = without(hidden, generated, key);
        }
    }
    // When no set fits, the visible columns are filled from the left. Fields beyond them stay
    // unknown, and checkSurplus() refuses a value in one.
    for (int i = 0; i < std::min(chosen.size(), count); ++i)
        fill(chosen[i], i);
}

void CsvRows::chooseColumns()
{
    if (m_hasHeader)
        readHeader();
    else
        matchByPlace();
    if (m_filled.empty())
        throw refusal(u"No data rows found or imported"_s);
    QList<ResultColumn> columns;
    for (const QString &name : std::as_const(m_names))
        columns.append({.name = name});
    // From here on a set m_batch tells next() that the columns are chosen.
    m_batch.emplace(columns);
}

void CsvRows::checkSurplus() const
{
    const auto &fields = m_reader.fields();
    for (size_t i = 0; i < fields.size(); ++i) {
        // A record can be longer than the one that set up m_known, hence the check of the range.
        if (!(i < m_known.size() && m_known[i]) && !fields[i].text.empty()) {
            throw refusal(u"line %1: there are more fields than columns."_s.arg(m_reader.line()));
        }
    }
}

bool CsvRows::addNumber(int column, std::string_view text)
{
    qint64 number = 0;
    const char *const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, number);
    // The whole text has to be the number, within 64 bits: +5, 5.0 and 9223372036854775808 give
    // false. Nothing has been added by then, so the caller can try another form.
    if (error != std::errc() || rest != end)
        return false;
    m_batch->addInt(column, number);
    return true;
}

// 17.50; whatever has another form is left to the server.
static bool isFraction(std::string_view text)
{
    constexpr size_t longest = 100;
    if (text.starts_with('-'))
        text.remove_prefix(1);
    const size_t point = text.find('.');
    const auto isDigit = [](char letter) { return letter >= '0' && letter <= '9'; };
    // Digits are needed on both sides of the point: .5, 5. and 1e5 fail.
    return point != text.npos && point > 0 && point + 1 < text.size() && text.size() < longest
        && std::all_of(text.begin(), text.begin() + point, isDigit)
        && std::all_of(text.begin() + point + 1, text.end(), isDigit);
}

static int hexDigit(char digit)
{
    const char letter = char(digit | 0x20);
    // Digits are tested on the character as it came, since setting the bit would turn the control
    // character 0x10 into 0.
    return digit >= '0' && digit <= '9'  ? digit - '0'
        : letter >= 'a' && letter <= 'f' ? letter - 'a' + 10
                                         : -1;
}

// As our exports write them, and PostgreSQL.
static bool isHex(std::string_view text)
{
    // The length includes the prefix: 0xABC has an odd one and stays a text, while 0x alone stands
    // for no bytes.
    return text.size() >= 2 && text.size() % 2 == 0
        && ((text[0] == '0' && (text[1] | 0x20) == 'x') || text.starts_with("\\x"))
        && std::all_of(text.begin() + 2, text.end(),
                       [](char digit) { return hexDigit(digit) >= 0; });
}

// Spreadsheets write these words in capitals.
static std::optional<bool> truthOf(std::string_view text)
{
    const QLatin1String word(text.data(), qsizetype(text.size()));
    const bool isTrue = word.compare("true"_L1, Qt::CaseInsensitive) == 0;
    if (!isTrue && word.compare("false"_L1, Qt::CaseInsensitive) != 0)
        return std::nullopt;
    return isTrue;
}

// Byte by byte, as MySQL holds them: a text would be stored as the bits of its letters, and 64 bits
// can be more than the largest number here.
void CsvRows::addBits(int column, std::string_view text)
{
    const std::optional<bool> truth = truthOf(text);
    // from_chars leaves bits as it is when it fails, so TRUE keeps the 1 set here. It takes no
    // minus sign for an unsigned number, so -1 is refused below.
    quint64 bits = truth.value_or(false);
    const char *const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, bits);
    const bool isNumber = error == std::errc() && rest == end;
    if (!isNumber && !truth) {
        throw refusal(u"line %1, column %2: the bits have to be a number."_s.arg(
            QString::number(m_reader.line()), m_names.at(column)));
    }
    // The highest byte comes first: 5 becomes seven zero bytes and then 05.
    qToBigEndian(bits, m_batch->addSpace(column, ValueKind::Bytes, sizeof bits));
}

void CsvRows::addValue(int column, const CsvReader::Field &field)
{
    const std::string_view text = field.text;
    const Filled &filled = m_filled[size_t(column)];
    const ColumnTypeClass type = filled.type;
    const bool isUntyped = isSqliteType(m_dialect) && type == ColumnTypeClass::Other;
    // A bare empty field is NULL. A quoted one is an empty text where the column can hold that,
    // and NULL elsewhere, as in a column of numbers.
    if (text.empty()) {
        const bool isText
            = field.isQuoted && (type == ColumnTypeClass::Text || isUntyped || filled.takesEmpty);
        if (isText)
            m_batch->addBytes(column, ValueKind::Text, text);
        else
            m_batch->addNull(column);
        return;
    }
    // In an untyped column of SQLite the quotes decide: a bare 0x41 is one byte, a quoted one is
    // four letters.
    const bool takesBytes = type == ColumnTypeClass::Bytes || filled.isGeometry
        || (isUntyped && !field.isQuoted); // such a column holds texts as well
    if (takesBytes && isHex(text)) {
        // Half the length less one for the prefix: 0x4142 has six characters and gives two bytes.
        char *bytes = m_batch->addSpace(column, ValueKind::Bytes, text.size() / 2 - 1);
        for (size_t i = 2; i < text.size(); i += 2)
            *bytes++ = char(hexDigit(text[i]) << 4 | hexDigit(text[i + 1]));
        return;
    }
    // SQLite takes longer to read a number than all the rest of the value, and reads some as their
    // neighbours.
    if (isSqliteType(m_dialect) && type == ColumnTypeClass::Numeric) {
        // Whole numbers are tried before fractions, so that they stay integers. One beyond 64 bits
        // passes both tests and goes on as a text.
        if (addNumber(column, text))
            return;
        if (isFraction(text)) {
            m_batch->addDouble(column, doubleOf(text));
            return;
        }
    }
    if (filled.isWholeNumber && addNumber(column, text))
        return;
    if (isMySqlType(m_dialect) && type == ColumnTypeClass::Bits) {
        addBits(column, text);
        return;
    }
    // PostgreSQL reads these words by itself; elsewhere they are sent as 1 and 0. Text columns are
    // not among those that hold a truth, so the word stays as it is there.
    if (!isPostgresFamilyType(m_dialect)) {
        const bool isBits = type == ColumnTypeClass::Bits;
        const bool holdsTruth
            = isBits || type == ColumnTypeClass::Boolean || type == ColumnTypeClass::Numeric;
        if (const auto truth = holdsTruth ? truthOf(text) : std::nullopt) {
            m_batch->addInt(column, *truth);
            return;
        }
        // The text '5' would be stored as the bits of its letter.
        if (isBits && addNumber(column, text))
            return;
    }
    // Sent as a text, the word would be stored as a text, since SQLite does not read it as a
    // number.
    if (isSqliteType(m_dialect) && type == ColumnTypeClass::Numeric
        && (text == "Infinity" || text == "-Infinity")) {
        m_batch->addDouble(column, text[0] == '-' ? -qInf() : qInf());
        return;
    }
    m_batch->addBytes(column, ValueKind::Text, text);
}

// False at the end of the file.
bool CsvRows::readRecord()
{
    while (!m_reader.next()) {
        if (m_file.atEnd())
            return false;
        if (m_cancel.isCancelled())
            throw EngineError(EngineError::Cancelled);
        // Read in a statement of its own: as arguments of one call, read() and atEnd() could run
        // in either order, and the reader might not learn that this was the last piece.
        const QByteArrayView bytes = m_file.read();
        m_reader.add(bytes, m_file.atEnd());
    }
    return true;
}

void CsvRows::holdRecord()
{
    const auto &fields = m_reader.fields();
    m_holdsRecord = !std::all_of(fields.begin(), fields.end(),
                                 [](const CsvReader::Field &field) { return field.isEmpty(); });
    if (!m_holdsRecord)
        m_emptyLines.append(m_reader.line());
}

// False at the end of the file.
bool CsvRows::addRow()
{
    while (!m_holdsRecord) {
        if (!readRecord())
            return false;
        holdRecord();
    }
    const bool isEmpty = !m_emptyLines.isEmpty();
    const auto &fields = m_reader.fields();
    if (!isEmpty)
        checkSurplus();
    for (int i = 0; i < int(m_filled.size()); ++i) {
        const auto place = size_t(m_filled[size_t(i)].field);
        // A record that is too short gives NULL for the fields it lacks.
        if (!isEmpty && place < fields.size())
            addValue(i, fields[place]);
        else
            m_batch->addNull(i);
    }
    m_batch->endRow();
    m_lines.append(isEmpty ? m_emptyLines.takeFirst() : m_reader.line());
    m_holdsRecord = isEmpty;
    return true;
}

std::optional<CsvBatch> CsvRows::next()
{
    try {
        if (!m_batch) {
            if (!readRecord())
                return std::nullopt;
            chooseColumns();
            // Without a header the first record is data already and has to be kept for addRow().
            if (!m_hasHeader)
                holdRecord();
        }
        m_lines.reserve(mostRows);
        // The limits are checked before each row, so the last one can take a batch past mostBytes,
        // 4194304.
        while (m_lines.size() < mostRows && m_batch->byteCount() < mostBytes && addRow()) { }
    } catch (const CsvError &error) {
        throw refusal(error.text);
    }
    if (m_lines.isEmpty())
        return std::nullopt;
    // m_batch stays set after take(), so the next call goes straight on with rows. Held and empty
    // records carry over between batches as well.
    return CsvBatch{m_batch->take(), std::exchange(m_lines, {}), m_file.position()};
}
