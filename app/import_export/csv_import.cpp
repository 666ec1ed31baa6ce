#include "import_export/csv_import.h"

#include "engines/number_text.h"
#include "import_export/borrowed_session.h"
#include "import_export/import_file.h"
#include "import_export/script_words.h"
#include "import_export/table_counters.h"
#include "import_export/transfer_meter.h"
#include "sql/csv.h"
#include "sql/names.h"
#include "sql/typedvalues.h"

#include <charconv>

static constexpr qint64 mostRows = 10000;
static constexpr qint64 mostBytes = 4 << 20;

static EngineError refusal(const QString &text)
{
    return EngineError(EngineError::NotSupported, text);
}

bool canRollBack(EngineSession &session, const Dialect &dialect, const TableName &table)
{
    if (!isMySqlType(dialect))
        return true;
    const auto engines = session.query(
        QStringLiteral("SELECT e.TRANSACTIONS = 'YES' FROM information_schema.TABLES t "
                       "JOIN information_schema.ENGINES e ON e.ENGINE = t.ENGINE "
                       "WHERE t.TABLE_SCHEMA = %1 AND t.TABLE_NAME = %2")
            .arg(textLiteral(dialect, table.schema), textLiteral(dialect, table.name)));
    return engines->rowCount() == 0 || engines->cell(0, 0).integer != 0;
}

// MySQL sends and takes them as bytes.
static bool isGeometry(const Dialect &dialect, const QString &type)
{
    static const QStringList names{
        QStringLiteral("geometry"),      QStringLiteral("point"),
        QStringLiteral("linestring"),    QStringLiteral("polygon"),
        QStringLiteral("multipoint"),    QStringLiteral("multilinestring"),
        QStringLiteral("multipolygon"),  QStringLiteral("geometrycollection"),
        QStringLiteral("geomcollection")};
    return isMySqlType(dialect) && names.contains(baseTypeName(type), Qt::CaseInsensitive);
}

class CsvImportRun
{
public:
    CsvImportRun(const CsvImport &import, EngineSession &session, bool canRollBack)
        : m_import(import)
        , m_notes(*import.notes)
        , m_session(session)
        , m_dialect(session.state().dialect(import.row.dialect().engine))
        , m_name(qualifyName(m_dialect, import.table.schema, import.table.name))
        , m_file(import.path)
    {
        m_target.schema = import.table.schema;
        m_target.table = import.table.name;
        m_target.canRollBack = canRollBack;
        m_target.mode = import.conflict == CsvImport::Ignore ? InsertMode::Ignore
            : import.conflict == CsvImport::Update           ? InsertMode::Update
                                                             : InsertMode::Append;
    }

    TransferEnd run();
    TableCounters counters() const; // of what was filled

private:
    // A column of the table that the file fills.
    struct Filled
    {
        int field; // where its value stands in a record
        ColumnTypeClass type;
        bool isGeometry = false;
        bool isSet = false;
    };

    void readDomains();
    void clearTable();
    bool truncate();
    void refuseReferences();
    void chooseColumns();
    void readHeader();
    void matchByPlace();
    void fill(const ColumnSummary &column, int field);
    int columnNamed(const QString &name) const;
    void checkSurplus() const;
    void addRecord();
    void addEmpty(qint64 line);
    void endRow(qint64 line);
    void addValue(int column, const CsvReader::Field &field);
    bool addNumber(int column, std::string_view text);
    void writeBatch();

    const CsvImport &m_import;
    TransferNotes &m_notes;
    EngineSession &m_session;
    const Dialect m_dialect;
    const QString m_name;
    ImportFile m_file;
    CsvReader m_reader;
    QList<ColumnSummary> m_columns; // of the table
    QHash<QString, QString> m_domains; // the types below them, by column
    std::vector<Filled> m_filled;
    std::vector<bool> m_known; // for each field whether it belongs to a column
    InsertTarget m_target;
    std::optional<ResultTableBuilder> m_batch;
    QList<qint64> m_lines; // of the rows in the batch
    QList<qint64> m_emptyLines; // lines of bare delimiters, which mean nothing at the end
    qint64 m_written = 0;
    bool m_isCleared = false;
};

// TRUNCATE would commit on some engines. There the rows are deleted one by one, and then a key of
// another table could take that table's rows along.
void CsvImportRun::clearTable()
{
    m_notes.log(QStringLiteral("Clearing existing data from %1...").arg(m_name));
    const bool canTakeBack = isSqlServerType(m_dialect)
        || (isPostgresFamilyType(m_dialect) && m_import.row.takesCopyData);
    if (canTakeBack && truncate())
        return;
    refuseReferences();
    m_session.execute(QStringLiteral("DELETE FROM ") + m_name);
    if (!isSqliteType(m_dialect))
        return;
    const auto counters = m_session.query(
        QStringLiteral("SELECT 1 FROM sqlite_master WHERE name = 'sqlite_sequence'"));
    if (counters->rowCount() > 0) {
        m_session.execute(QStringLiteral("DELETE FROM sqlite_sequence WHERE name = ")
                          + textLiteral(m_dialect, m_import.table.name));
    }
}

// False for a role that may delete rows, but not the whole table's at once.
bool CsvImportRun::truncate()
{
    try {
        inSavepoint(m_import.row, m_session,
                    [this] { m_session.execute(QStringLiteral("TRUNCATE TABLE ") + m_name); });
        return true;
    } catch (const EngineError &error) {
        constexpr int unknownOrForbidden = 1088; // SQL Server tells them not apart
        const bool isForbidden = isSqlServerType(m_dialect) ? error.number == unknownOrForbidden
                                                            : error.sqlState == u"42501";
        if (!isForbidden)
            throw;
        return false;
    }
}

void CsvImportRun::refuseReferences()
{
    const char *references = nullptr;
    if (isMySqlType(m_dialect)) {
        references = "SELECT DISTINCT TABLE_SCHEMA, TABLE_NAME "
                     "FROM information_schema.KEY_COLUMN_USAGE "
                     "WHERE REFERENCED_TABLE_SCHEMA = %1 AND REFERENCED_TABLE_NAME = %2 "
                     "AND NOT (TABLE_SCHEMA = %1 AND TABLE_NAME = %2)";
    } else if (isOracleType(m_dialect)) { // the server itself refuses where nothing follows
        references = "SELECT c.owner, c.table_name FROM all_constraints c JOIN all_constraints p "
                     "ON p.owner = c.r_owner AND p.constraint_name = c.r_constraint_name "
                     "WHERE p.owner = %1 AND p.table_name = %2 AND c.constraint_type = 'R' "
                     "AND c.status = 'ENABLED' AND c.delete_rule <> 'NO ACTION' "
                     "AND NOT (c.owner = %1 AND c.table_name = %2)";
    } else if (isPostgresFamilyType(m_dialect) && m_import.row.takesCopyData) { // likewise
        references = "SELECT n.nspname, c.relname FROM pg_catalog.pg_constraint k "
                     "JOIN pg_catalog.pg_class c ON c.oid = k.conrelid "
                     "JOIN pg_catalog.pg_namespace n ON n.oid = c.relnamespace "
                     "JOIN pg_catalog.pg_class p ON p.oid = k.confrelid "
                     "JOIN pg_catalog.pg_namespace s ON s.oid = p.relnamespace "
                     "WHERE s.nspname = %1 AND p.relname = %2 AND k.contype = 'f' "
                     "AND k.confdeltype NOT IN ('a', 'r') AND k.conrelid <> k.confrelid";
    } else if (isSqlServerType(m_dialect)) { // likewise
        references = "SELECT s.name, t.name FROM sys.foreign_keys k "
                     "JOIN sys.objects t ON t.object_id = k.parent_object_id "
                     "JOIN sys.schemas s ON s.schema_id = t.schema_id "
                     "JOIN sys.objects p ON p.object_id = k.referenced_object_id "
                     "JOIN sys.schemas o ON o.schema_id = p.schema_id "
                     "WHERE o.name = %1 AND p.name = %2 AND k.delete_referential_action <> 0 "
                     "AND k.parent_object_id <> k.referenced_object_id";
    } else {
        return;
    }
    const auto keys = m_session.query(QString::fromLatin1(references)
                                          .arg(textLiteral(m_dialect, m_import.table.schema),
                                               textLiteral(m_dialect, m_import.table.name)));
    if (keys->rowCount() == 0)
        return;
    throw refusal(QStringLiteral("The table cannot be cleared: table %1.%2 refers to its rows.")
                      .arg(keys->cell(0, 0).toText(), keys->cell(0, 1).toText()));
}

// Whether an empty text fits is a matter of the type below.
void CsvImportRun::readDomains()
{
    if (!isWholePostgres(m_import.row))
        return;
    const auto found = m_session.query(
        QStringLiteral("SELECT a.attname, pg_catalog.format_type(t.typbasetype, NULL) "
                       "FROM pg_catalog.pg_attribute a "
                       "JOIN pg_catalog.pg_type t ON t.oid = a.atttypid "
                       "WHERE a.attrelid = %1::regclass AND t.typtype = 'd'")
            .arg(textLiteral(m_dialect, m_name)));
    for (qint64 row = 0; row < found->rowCount(); ++row)
        m_domains.insert(found->cell(row, 0).toText(), found->cell(row, 1).toText());
}

// The exact name first, else the only one that differs in case; -1: there is none.
int CsvImportRun::columnNamed(const QString &name) const
{
    int found = -1;
    for (int i = 0; i < m_columns.size(); ++i) {
        if (m_columns[i].name == name)
            return i;
        if (m_columns[i].name.compare(name, Qt::CaseInsensitive) == 0)
            found = found == -1 ? i : -2;
    }
    return std::max(found, -1);
}

void CsvImportRun::fill(const ColumnSummary &column, int field)
{
    if (m_known.size() <= size_t(field))
        m_known.resize(size_t(field) + 1);
    m_known[size_t(field)] = true;
    if (column.isGenerated) {
        m_notes.log(
            QStringLiteral("Column %1 is left out: the server computes it.").arg(column.name));
        return;
    }
    const QString type = m_domains.value(column.name, column.fullType);
    const Filled filled{field, classifyColumnType(m_dialect, type), isGeometry(m_dialect, type),
                        baseTypeName(type).compare(QLatin1String("set"), Qt::CaseInsensitive) == 0};
    if (const qsizetype place = m_target.columns.indexOf(column.name); place >= 0) {
        m_notes.log(
            QStringLiteral("Column %1 stands there twice: the last one counts.").arg(column.name));
        m_filled[size_t(place)] = filled;
        return;
    }
    m_target.columns.append(column.name);
    m_filled.push_back(filled);
}

void CsvImportRun::readHeader()
{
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
    for (const ColumnSummary &column : std::as_const(m_columns))
        names.append(column.name);
    throw refusal(
        QStringLiteral("%1 has no column %2. Its columns are %3.")
            .arg(m_name, unknown.join(QLatin1String(", ")), names.join(QLatin1String(", "))));
}

// Without a header the number of fields tells whether computed or key columns are left out.
void CsvImportRun::matchByPlace()
{
    const auto without = [this](bool generated, bool key) {
        QList<ColumnSummary> columns = m_columns;
        columns.removeIf([&](const ColumnSummary &column) {
            return (generated && column.isGenerated) || (key && column.isPrimaryKey);
        });
        return columns;
    };
    const auto &fields = m_reader.fields();
    auto count = qsizetype(fields.size());
    while (count > m_columns.size() && fields[size_t(count) - 1].isEmpty())
        --count;
    QList<ColumnSummary> chosen = m_columns;
    for (const auto &[generated, key] : {std::pair(false, false), std::pair(true, false),
                                         std::pair(false, true), std::pair(true, true)}) {
        if (const QList<ColumnSummary> columns = without(generated, key); columns.size() == count) {
            chosen = columns;
            break;
        }
    }
    for (int i = 0; i < std::min(chosen.size(), count); ++i)
        fill(chosen[i], i);
}

void CsvImportRun::chooseColumns()
{
    if (m_import.hasHeader)
        readHeader();
    else
        matchByPlace();
    if (m_filled.empty())
        throw refusal(QStringLiteral("No data rows found or imported"));
    for (const ColumnSummary &column : std::as_const(m_columns)) {
        if (column.isPrimaryKey)
            m_target.key.append(column.name);
    }
    QList<ResultColumn> columns;
    for (const QString &name : std::as_const(m_target.columns))
        columns.append({.name = name});
    m_batch.emplace(columns);
}

void CsvImportRun::checkSurplus() const
{
    const auto &fields = m_reader.fields();
    for (size_t i = 0; i < fields.size(); ++i) {
        if (!(i < m_known.size() && m_known[i]) && !fields[i].text.empty()) {
            throw refusal(QStringLiteral("line %1: there are more fields than columns.")
                              .arg(m_reader.line()));
        }
    }
}

bool CsvImportRun::addNumber(int column, std::string_view text)
{
    qint64 number = 0;
    const char *const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, number);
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
    return point != text.npos && point > 0 && point + 1 < text.size() && text.size() < longest
        && std::all_of(text.begin(), text.begin() + point, isDigit)
        && std::all_of(text.begin() + point + 1, text.end(), isDigit);
}

static int hexDigit(char digit)
{
    const char letter = char(digit | 0x20);
    return digit >= '0' && digit <= '9'  ? digit - '0'
        : letter >= 'a' && letter <= 'f' ? letter - 'a' + 10
                                         : -1;
}

// As our exports write them.
static bool isHex(std::string_view text)
{
    return text.size() >= 2 && text.size() % 2 == 0 && text[0] == '0' && (text[1] | 0x20) == 'x'
        && std::all_of(text.begin() + 2, text.end(),
                       [](char digit) { return hexDigit(digit) >= 0; });
}

void CsvImportRun::addValue(int column, const CsvReader::Field &field)
{
    const std::string_view text = field.text;
    const ColumnTypeClass type = m_filled[size_t(column)].type;
    const Filled &filled = m_filled[size_t(column)];
    const bool isUntyped = isSqliteType(m_dialect) && type == ColumnTypeClass::Other;
    if (text.empty()) {
        const bool isText
            = field.isQuoted && (type == ColumnTypeClass::Text || isUntyped || filled.isSet);
        if (isText)
            m_batch->addBytes(column, ValueKind::Text, text);
        else
            m_batch->addNull(column);
        return;
    }
    const bool takesBytes = type == ColumnTypeClass::Bytes || filled.isGeometry
        || (isUntyped && !field.isQuoted); // such a column holds texts as well
    if (takesBytes && isHex(text)) {
        char *bytes = m_batch->addSpace(column, ValueKind::Bytes, text.size() / 2 - 1);
        for (size_t i = 2; i < text.size(); i += 2)
            *bytes++ = char(hexDigit(text[i]) << 4 | hexDigit(text[i + 1]));
        return;
    }
    // SQLite takes longer to read a number than all the rest of the value, and reads some as their
    // neighbours.
    if (isSqliteType(m_dialect) && type == ColumnTypeClass::Numeric) {
        if (addNumber(column, text))
            return;
        if (isFraction(text)) {
            m_batch->addDouble(column, doubleOf(text));
            return;
        }
    }
    if (!isPostgresFamilyType(m_dialect)) {
        const bool isBits = type == ColumnTypeClass::Bits;
        const bool holdsTruth
            = isBits || type == ColumnTypeClass::Boolean || type == ColumnTypeClass::Numeric;
        if (holdsTruth && (text == "true" || text == "false")) {
            m_batch->addInt(column, text == "true");
            return;
        }
        // The text '5' would be stored as the bits of its letter.
        if (isBits && addNumber(column, text))
            return;
        if (isBits && isMySqlType(m_dialect)) {
            throw refusal(QStringLiteral("line %1, column %2: the bits have to be a number.")
                              .arg(QString::number(m_reader.line()), m_target.columns.at(column)));
        }
    }
    if (isSqliteType(m_dialect) && type == ColumnTypeClass::Numeric
        && (text == "Infinity" || text == "-Infinity")) {
        m_batch->addDouble(column, text[0] == '-' ? -qInf() : qInf());
        return;
    }
    m_batch->addBytes(column, ValueKind::Text, text);
}

void CsvImportRun::addEmpty(qint64 line)
{
    for (int i = 0; i < int(m_filled.size()); ++i)
        m_batch->addNull(i);
    endRow(line);
}

void CsvImportRun::endRow(qint64 line)
{
    m_batch->endRow();
    m_lines.append(line);
    if (m_batch->rowCount() >= mostRows || m_batch->byteCount() >= mostBytes)
        writeBatch();
}

void CsvImportRun::addRecord()
{
    const auto &fields = m_reader.fields();
    if (std::all_of(fields.begin(), fields.end(),
                    [](const CsvReader::Field &field) { return field.isEmpty(); })) {
        m_emptyLines.append(m_reader.line());
        return;
    }
    for (const qint64 line : std::exchange(m_emptyLines, {}))
        addEmpty(line);
    checkSurplus();
    for (int i = 0; i < int(m_filled.size()); ++i) {
        const auto place = size_t(m_filled[size_t(i)].field);
        if (place < fields.size())
            addValue(i, fields[place]);
        else
            m_batch->addNull(i);
    }
    endRow(m_reader.line());
}

void CsvImportRun::writeBatch()
{
    if (m_batch->rowCount() == 0)
        return;
    // Not before there is something in its place: some tables cannot take that back.
    if (m_import.conflict == CsvImport::Replace && !std::exchange(m_isCleared, true))
        clearTable();
    const auto rows = m_batch->take();
    try {
        const qint64 count = m_session.insertRows(m_target, *rows);
        m_written += count;
        m_notes.addRows(count);
    } catch (EngineError &error) {
        if (error.kind == EngineError::Server) {
            const bool isOne = error.row >= 0 || m_lines.size() == 1;
            const QString place = isOne
                ? QStringLiteral("line %1").arg(m_lines.value(std::max(qint64(0), error.row)))
                : QStringLiteral("lines %1 to %2").arg(m_lines.first()).arg(m_lines.last());
            const QString column
                = error.column.isEmpty() ? QString() : QStringLiteral(", column ") + error.column;
            error.message = place + column + QStringLiteral(": ") + error.message;
        }
        throw;
    }
    m_lines.clear();
    m_notes.setDone(m_file.position());
    m_notes.logUnder(
        QStringLiteral("rows"),
        QStringLiteral("Importing %1 rows to %2...").arg(countText(m_written), m_name));
}

TableCounters CsvImportRun::counters() const
{
    QList<ColumnSummary> filled = m_columns;
    filled.removeIf(
        [this](const ColumnSummary &column) { return !m_target.columns.contains(column.name); });
    return {m_import.row, m_import.table, filled};
}

TransferEnd CsvImportRun::run()
{
    m_notes.setTotal(m_file.size());
    m_notes.log(QStringLiteral("Fetching target table columns..."));
    m_columns = m_import.catalog->columns(m_session, {m_import.table}).value(0);
    if (m_columns.isEmpty())
        throw refusal(QStringLiteral("%1 is not there.").arg(m_name));
    readDomains();
    m_notes.log(QStringLiteral("Parsing and importing CSV file..."));
    try {
        bool hasBegun = false;
        for (;;) {
            if (!m_reader.next()) {
                if (m_file.atEnd())
                    break;
                if (m_import.cancel.isCancelled())
                    throw EngineError(EngineError::Cancelled);
                const QByteArrayView bytes = m_file.read();
                m_reader.add(bytes, m_file.atEnd());
                continue;
            }
            if (!std::exchange(hasBegun, true)) {
                chooseColumns();
                if (m_import.hasHeader)
                    continue;
            }
            addRecord();
        }
        if (hasBegun)
            writeBatch();
    } catch (const CsvError &error) {
        throw refusal(error.text);
    }
    if (!m_emptyLines.isEmpty()) {
        m_notes.log(
            QStringLiteral("%1 empty lines at the end are left out.").arg(m_emptyLines.size()));
    }
    if (m_written == 0)
        throw refusal(QStringLiteral("No data rows found or imported"));
    counters().move(m_session, m_notes);
    return {.key = QStringLiteral("imported_rows_success"),
            .values = {{QStringLiteral("count"), m_written}}};
}

TransferEnd CsvImport::operator()(EngineSession &session) const
{
    const BorrowedSession borrowed(row, session);
    const Dialect dialect = session.state().dialect(row.dialect().engine);
    notes->log(QStringLiteral("Checking file: %1...").arg(path));
    const bool rollsBack = canRollBack(session, dialect, table);
    // Else values are cut in silence, and the number 0 becomes the next one.
    if (isMySqlType(dialect))
        session.execute(QStringLiteral("SET sql_mode = 'STRICT_ALL_TABLES,NO_AUTO_VALUE_ON_ZERO'"));
    std::optional<CsvImportRun> run;
    const TransferEnd end = inOneTransaction(
        row, session, [&] { return run.emplace(*this, session, rollsBack).run(); }, rollsBack);
    if (end.kind == TransferEnd::Success)
        run->counters().define(session, *catalog, *notes);
    return end;
}
