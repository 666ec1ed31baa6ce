#include "grid/row_file.h"

#include "engines/cell_text.h"
#include "sql/literals.h"
#include "sql/names.h"

#include <QDateTime>

#include <cmath>

static constexpr size_t bufferSize = 1 << 20;

// Readers of JSON keep one of two equal names, and an INSERT refuses them.
static QStringList uniqueNames(const QStringList &names)
{
    QSet<QString> taken(names.begin(), names.end());
    QSet<QString> used;
    QStringList unique;
    for (const QString &name : names) {
        QString own = name;
        for (int number = 2; used.contains(own); ++number) {
            const QString next = QStringLiteral("%1_%2").arg(name).arg(number);
            if (!taken.contains(next))
                own = next;
        }
        used.insert(own);
        taken.insert(own);
        unique.append(own);
    }
    return unique;
}

static void appendJsonText(std::string &buffer, std::string_view text)
{
    static constexpr char digits[] = "0123456789abcdef";
    buffer += '"';
    for (const char letter : text) {
        if (letter == '"' || letter == '\\') {
            buffer += '\\';
            buffer += letter;
        } else if (letter == '\n') {
            buffer += "\\n";
        } else if (quint8(letter) < 0x20) {
            buffer += "\\u00";
            buffer += digits[quint8(letter) >> 4];
            buffer += digits[quint8(letter) & 15];
        } else {
            buffer += letter;
        }
    }
    buffer += '"';
}

// Digits as they are: a double would round them. "NaN" and "Infinity" of a decimal are no numbers,
// and leading zeros none that JSON knows.
static bool isJsonNumber(std::string_view text)
{
    if (text.starts_with('-'))
        text.remove_prefix(1);
    const auto isDigit = [](char letter) { return letter >= '0' && letter <= '9'; };
    return !text.empty() && isDigit(text.front()) && isDigit(text.back())
        && !(text.size() > 1 && text[0] == '0' && isDigit(text[1]));
}

static void appendJsonValue(std::string &buffer, const CellView &cell, std::string &space)
{
    const std::string_view text = cellText(cell, space);
    switch (cell.kind) {
    case ValueKind::Null:
        buffer += "null";
        return;
    case ValueKind::Bool:
    case ValueKind::Int:
        buffer += text;
        return;
    case ValueKind::Double:
        buffer += std::isfinite(cell.real) ? text : "null";
        return;
    case ValueKind::Decimal:
        if (isJsonNumber(text))
            buffer += text;
        else if (text == "NaN" || text.find("Inf") != std::string_view::npos)
            buffer += "null";
        else
            appendJsonText(buffer, text);
        return;
    default:
        appendJsonText(buffer, text);
    }
}

RowFileWriter::RowFileWriter(QIODevice &device, RowFileOptions options)
    : m_device(device)
    , m_options(std::move(options))
{
    m_buffer.reserve(bufferSize + (64 << 10));
}

bool RowFileWriter::begin(const QList<ResultColumn> &columns)
{
    for (const ResultColumn &column : columns)
        m_names.append(column.name);
    if (m_options.format == RowFileFormat::Csv) {
        for (qsizetype i = 0; m_options.hasHeaders && i < m_names.size(); ++i) {
            const QByteArray name = m_names.at(i).toUtf8();
            if (i > 0)
                m_buffer += m_options.delimiter;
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
    QStringList quoted;
    for (const QString &name : std::as_const(m_names))
        quoted.append(quoteIdentifier(m_options.dialect, name));
    m_insert = QStringLiteral("INSERT INTO %1 (").arg(m_options.table)
        + quoted.join(QLatin1String(", ")) + QLatin1String(") VALUES (");
    m_buffer += "-- SQL INSERT export\n-- Generated at: "
        + QDateTime::currentDateTime()
              .toString(QStringLiteral("yyyy-MM-ddTHH:mm:ss.zzz"))
              .toStdString()
        + "\n\n";
    return true;
}

void RowFileWriter::addCsvField(const CellView &cell)
{
    const std::string_view text = cellText(cell, m_space);
    const char marks[] = {m_options.delimiter, '"', '\n', '\r'};
    // A line without anything would be skipped.
    const bool isOnlyField = m_names.size() == 1;
    const bool mayNeedQuotes = cell.kind == ValueKind::Text || cell.kind == ValueKind::Null;
    const bool needsQuotes = mayNeedQuotes
        && (text.empty() ? isOnlyField
                         : text.find_first_of({marks, sizeof marks}) != std::string_view::npos);
    if (!needsQuotes) {
        m_buffer += text;
        return;
    }
    m_buffer += '"';
    for (const char letter : text)
        m_buffer.append(letter == '"' ? 2 : 1, letter);
    m_buffer += '"';
}

void RowFileWriter::addCsvRow(const ShownCells &cells, qint64 row)
{
    for (int column = 0; column < cells.columnCount(); ++column) {
        if (column > 0)
            m_buffer += m_options.delimiter;
        addCsvField(cells.cell(row, column));
    }
    m_buffer += '\n';
}

void RowFileWriter::addJsonRow(const ShownCells &cells, qint64 row)
{
    m_buffer += m_rows > 0 ? ",\n  {" : "\n  {";
    for (int column = 0; column < cells.columnCount(); ++column) {
        m_buffer += column > 0 ? ",\n" : "\n";
        m_buffer += m_keys[size_t(column)];
        appendJsonValue(m_buffer, cells.cell(row, column), m_space);
    }
    m_buffer += "\n  }";
}

bool RowFileWriter::addInsert(const ShownCells &cells, qint64 row)
{
    QString line = m_insert;
    for (int column = 0; column < cells.columnCount(); ++column) {
        const QString literal
            = sqlValueLiteral(m_options.dialect, cells.cell(row, column).toValue());
        if (literal.isEmpty()) {
            m_errorText = QStringLiteral("row %1, column %2 holds a value that SQL cannot write.")
                              .arg(m_rows + 1)
                              .arg(m_names.at(column));
            return false;
        }
        if (column > 0)
            line += QLatin1String(", ");
        line += literal;
    }
    line += QLatin1String(");\n");
    m_buffer += line.toStdString();
    return true;
}

bool RowFileWriter::add(const ShownCells &cells, const RowOrder &rows, const std::atomic_bool &stop)
{
    for (const quint32 row : rows) {
        if (stop)
            return false;
        switch (m_options.format) {
        case RowFileFormat::Csv:
            addCsvRow(cells, row);
            break;
        case RowFileFormat::Json:
            addJsonRow(cells, row);
            break;
        case RowFileFormat::Sql:
            if (!addInsert(cells, row))
                return false;
            break;
        }
        ++m_rows;
        if (m_buffer.size() >= bufferSize && !flush())
            return false;
    }
    return true;
}

bool RowFileWriter::finish()
{
    if (m_options.format == RowFileFormat::Json)
        m_buffer += m_rows > 0 ? "\n]" : "]";
    return flush();
}

bool RowFileWriter::flush()
{
    const qint64 size = qint64(m_buffer.size());
    if (m_device.write(m_buffer.data(), size) != size) {
        m_errorText = m_device.errorString();
        return false;
    }
    m_buffer.clear();
    return true;
}
