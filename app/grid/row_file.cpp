/*
 * Turns result rows into CSV, JSON or INSERT statements, gathered in m_buffer and passed to the
 * device whenever that holds 1 MiB or more. begin() has to come first and once, since it appends
 * the column names that each row relies on; add() may follow for several tables with the same
 * columns, and finish() closes what is open and writes the rest. Once a call returns false, the
 * buffer may end in the middle of a row, so the writing cannot go on from there.
 */
#include "grid/row_file.h"

#include "engines/cell_text.h"
#include "engines/number_text.h"
#include "grid/written_values.h"
#include "platform/whole_file.h"
#include "sql/literals.h"
#include "sql/names.h"
#include "sql/sqlplus.h"

#include <QDateTime>

using namespace Qt::StringLiterals;

static constexpr size_t bufferSize = 1 << 20;

// Readers of JSON keep one of two equal names, and an INSERT refuses them.
static QStringList uniqueNames(const QStringList &names)
{
    // Holds the given names from the start, so that a made-up one cannot collide with a later
    // column: a, a, a_2 become a, a_3, a_2.
    QSet<QString> taken(names.begin(), names.end());
    QSet<QString> used;
    QStringList unique;
    for (const QString &name : names) {
        QString own = name;
        for (int number = 2; used.contains(own); ++number) {
            const QString next = u"%1_%2"_s.arg(name, QString::number(number));
            if (!taken.contains(next))
                own = next;
        }
        used.insert(own);
        taken.insert(own);
        unique.append(own);
    }
    return unique;
}

RowFileWriter::RowFileWriter(QIODevice &device, RowFileOptions options)
    : m_device(device)
    , m_options(std::move(options))
{
    // add() looks at the size only after a whole row, so there is room for the row that passes the
    // limit. A longer one makes the string grow.
    m_buffer.reserve(bufferSize + (64 << 10));
}

bool RowFileWriter::begin(const QList<ResultColumn> &columns)
{
    for (const ResultColumn &column : columns) {
        m_names.append(column.name);
        // Other dialects get an empty entry, which keeps the list in step with the columns for
        // addInsert().
        m_types.append(isSqlServerType(m_options.dialect) ? column.typeName : QString());
    }
    if (m_options.format == RowFileFormat::Csv) {
        for (qsizetype i = 0; m_options.hasHeaders && i < m_names.size(); ++i) {
            const QByteArray name = m_names.at(i).toUtf8();
            if (i > 0)
                m_buffer += m_options.delimiter;
            // A header is quoted by the same rules as a text cell. No row is counted yet, so a
            // name with some other usual delimiter in it gets quotes too.
            addCsvField({.kind = ValueKind::Text, .bytes = {name.data(), size_t(name.size())}});
        }
        if (m_options.hasHeaders)
            m_buffer += '\n';
        return true;
    }
    m_names = uniqueNames(m_names);
    if (m_options.format == RowFileFormat::Json) {
        for (const QString &name : std::as_const(m_names)) {
            std::string key;
            appendJsonText(key, name.toStdString());
            m_keys.push_back("    " + key + ": ");
        }
        m_buffer += '[';
        return true;
    }
    // Ends with an open parenthesis, which addInsert() closes before the next row or endInsert()
    // at the end. It is made before the check for headers because the rows need it either way.
    m_insert
        = u"INSERT INTO %1 (%2) %3VALUES ("_s
              .arg(m_options.table, quoteIdentifiers(m_options.dialect, m_names), m_options.clause)
              .toStdString();
    if (!m_options.hasHeaders)
        return true;
    if (isOracleType(m_options.dialect))
        m_buffer += sqlPlusHead().join(u'\n').toStdString() + '\n';
    m_buffer += "-- SQL INSERT export\n-- Generated at: "
        + QDateTime::currentDateTime().toString(u"yyyy-MM-ddTHH:mm:ss.zzz"_s).toStdString()
        + "\n\n";
    return true;
}

// Looks at all letters, since the compiler then takes many at once.
static bool hasCsvMark(std::string_view text, char delimiter)
{
    quint8 has = 0;
    for (const char letter : text)
        has |= quint8((letter == delimiter) | (letter == '"') | (letter == '\n')
                      | (letter == '\r'));
    return has != 0;
}

// Without quotes an empty text is read as NULL, blanks around a text are dropped, and one that
// begins like bytes may be taken for them. The first line tells the delimiter, unless it has none.
static bool needsCsvQuotes(std::string_view text, char delimiter, bool mayTellDelimiter)
{
    const auto isBlank = [](char letter) { return letter == ' ' || letter == '\t'; };
    return text.empty() || isBlank(text.front()) || isBlank(text.back()) || text.starts_with("0x")
        || text.starts_with("\\x") || hasCsvMark(text, delimiter)
        || (mayTellDelimiter && text.find_first_of("\t;,|") != text.npos);
}

void RowFileWriter::addCsvField(const CellView &cell)
{
    const std::string_view text = cellText(cell, m_space);
    // NULL is written as nothing and an empty text as "", so the two can be told apart. In a file
    // of one column NULL gets the quotes as well, and each text is checked for all usual
    // delimiters, since no line there shows the real one.
    const bool hasQuotes = cell.kind == ValueKind::Text
        ? needsCsvQuotes(text, m_options.delimiter, m_rows == 0 || m_names.size() == 1)
        : cell.isNull() && m_names.size() == 1; // a line without anything would be skipped
    // PostgreSQL's own COPY would store the letters of any other form.
    if (cell.kind == ValueKind::Bytes && isPostgresFamilyType(m_options.dialect)) {
        // Relies on cellText() beginning bytes with a mark of two letters, which \x replaces;
        // substr() throws on a shorter text.
        m_buffer.append("\\x").append(text.substr(2));
        return;
    }
    if (!hasQuotes) {
        m_buffer += text;
        return;
    }
    m_buffer += '"';
    for (const char letter : text)
        m_buffer.append(letter == '"' ? 2 : 1, letter);
    m_buffer += '"';
}

// A file must not pass the name of a type for the value.
bool RowFileWriter::refuse(int column, const CellView &cell)
{
    // m_rows counts the finished rows of all tables so far, hence the 1 for the row at hand.
    m_errorText = u"row %1, column %2: %3"_s.arg(QString::number(m_rows + 1), m_names.at(column),
                                                 howToReadUnread(cell));
    return false;
}

bool RowFileWriter::addCsvRow(const ShownCells &cells, qint64 row)
{
    for (int column = 0; column < cells.columnCount(); ++column) {
        if (column > 0)
            m_buffer += m_options.delimiter;
        CellView cell = cells.cell(row, column);
        if (cell.kind == ValueKind::Unread)
            return refuse(column, cell);
        // Goes back to four bytes before widened() makes the double to be written. The kind of the
        // cell stays, so a NULL in such a column remains one.
        if (!m_options.floats.isEmpty() && m_options.floats.contains(column))
            cell.real = widened(float(cell.real));
        addCsvField(cell);
    }
    m_buffer += '\n';
    return true;
}

bool RowFileWriter::addJsonRow(const ShownCells &cells, qint64 row)
{
    // The comma stands before a row instead of behind it, since nobody knows here whether another
    // one follows.
    m_buffer += m_rows > 0 ? ",\n  {" : "\n  {";
    for (int column = 0; column < cells.columnCount(); ++column) {
        m_buffer += column > 0 ? ",\n" : "\n";
        m_buffer += m_keys[size_t(column)];
        const CellView cell = cells.cell(row, column);
        if (cell.kind == ValueKind::Unread)
            return refuse(column, cell);
        appendJsonValue(m_buffer, cell, m_space);
    }
    m_buffer += "\n  }";
    return true;
}

// Does nothing when no statement is open, so finish() can call it for CSV and JSON too.
void RowFileWriter::endInsert()
{
    if (m_insertRows > 0)
        m_buffer += m_options.endsBatches ? ");\nGO\n" : ");\n";
    m_insertRows = 0;
    m_insertBytes = 0;
}

bool RowFileWriter::addInsert(const ShownCells &cells, qint64 row)
{
    constexpr size_t mostBytes = 1 << 19; // servers may refuse statements of 1 MB
    // Checked before the row is added, so the last row may carry a statement past mostBytes. With
    // rowsInInsert at 3, the fourth row closes the statement and begins a new one.
    if (m_insertRows == m_options.rowsInInsert || m_insertBytes >= mostBytes)
        endInsert();
    // Taken after endInsert(), so that the end of the former statement is not counted for the new
    // one.
    const size_t start = m_buffer.size();
    m_buffer += m_insertRows == 0 ? std::string_view(m_insert) : std::string_view("),\n(");
    for (int column = 0; column < cells.columnCount(); ++column) {
        if (column > 0)
            m_buffer += ", ";
        const CellView cell = cells.cell(row, column);
        // Marks where this value begins: what a declined appendPlainLiteral() left is cut off from
        // here, and keepLinesFromSqlPlus() leaves the text before it alone.
        const size_t before = m_buffer.size();
        const bool isForSqlPlus = isOracleType(m_options.dialect) && cell.kind == ValueKind::Text;
        if (appendPlainLiteral(m_buffer, m_options.dialect, cell, m_space)) {
            if (isForSqlPlus)
                keepLinesFromSqlPlus(m_buffer, before);
            continue;
        }
        m_buffer.resize(before);
        if (cell.kind == ValueKind::Unread)
            return refuse(column, cell);
        // The way for values without a plain literal; the type name is filled for SQL Server
        // alone.
        const QString literal = sqlValueLiteral(m_options.dialect, cell.toValue(), m_types[column]);
        if (literal.isEmpty()) {
            m_errorText
                = u"row %1, column %2 holds a value that SQL cannot write."_s.arg(m_rows + 1)
                      .arg(m_names.at(column));
            return false;
        }
        m_buffer += literal.toStdString();
        if (isForSqlPlus)
            keepLinesFromSqlPlus(m_buffer, before);
    }
    ++m_insertRows;
    m_insertBytes += m_buffer.size() - start;
    return true;
}

bool RowFileWriter::add(const ShownCells &cells, const RowOrder &rows, const std::atomic_bool &stop)
{
    for (const quint32 row : rows) {
        // A stop returns false like a failure but leaves errorText() as it was, so the caller has
        // to look at its own flag.
        if (stop)
            return false;
        const bool isAdded = m_options.format == RowFileFormat::Csv ? addCsvRow(cells, row)
            : m_options.format == RowFileFormat::Json               ? addJsonRow(cells, row)
                                                                    : addInsert(cells, row);
        if (!isAdded)
            return false;
        ++m_rows;
        if (m_buffer.size() >= bufferSize && !flush())
            return false;
    }
    return true;
}

bool RowFileWriter::finish()
{
    // Without rows this completes the bracket from begin() to [].
    if (m_options.format == RowFileFormat::Json)
        m_buffer += m_rows > 0 ? "\n]" : "]";
    endInsert();
    return flush();
}

bool RowFileWriter::flush()
{
    if (!writeWhole(m_device, {m_buffer.data(), qsizetype(m_buffer.size())})) {
        m_errorText = m_device.errorString();
        return false;
    }
    m_buffer.clear();
    return true;
}
