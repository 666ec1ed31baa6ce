/*
 * Turns the rows of a table into a file, and knows what each engine needs for values to come back
 * unchanged. ExportedTable builds the SELECT, the options of the INSERTs and the lines around
 * them, all from the same list of columns, whose order ties them together. writeRows runs the
 * SELECT and hands each block of rows to a RowFileWriter, which writes to the device of an
 * ExportFile. ExportFile turns troubles with the path or the disk into EngineErrors, and its
 * commit must come last.
 */
#include "import_export/table_rows.h"

#include "platform/whole_file.h"
#include "sql/names.h"
#include "sql/typed_values.h"
#include "sql/variant_select.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

ExportFile::ExportFile(const QString &path)
    : m_file(path)
{
    const QFileInfo info(path);
    if (info.isDir())
        throw EngineError(EngineError::NotSupported, u"%1 is a folder."_s.arg(path));
    // Its place would be taken by a file.
    if (info.exists() && !info.isFile()) {
        throw EngineError(EngineError::NotSupported, u"%1 is no ordinary file."_s.arg(path));
    }
    const QString folder = info.absolutePath();
    if (!QFileInfo(folder).isDir()) {
        throw EngineError(EngineError::NotSupported, u"There is no folder %1."_s.arg(folder));
    }
    // QSaveFile writes to a temporary file in the same folder, so the folder itself must be
    // writable, even where the file exists already. That is why the message speaks of the folder.
    if (!m_file.open(QIODevice::WriteOnly)) {
        throw EngineError(EngineError::NotSupported,
                          QFileInfo(folder).isWritable()
                              ? m_file.errorString()
                              : u"Permission denied. Choose another folder than %1."_s.arg(folder));
    }
}

void ExportFile::fail() const
{
    throw EngineError(EngineError::NotSupported, m_file.errorString());
}

void ExportFile::write(const QString &text)
{
    if (!writeWhole(m_file, text.toUtf8()))
        fail();
}

void ExportFile::writeLines(const QStringList &lines)
{
    for (const QString &line : lines)
        write(line + QLatin1Char('\n'));
}

void ExportFile::commit()
{
    if (!commitWhole(m_file))
        fail();
}

static bool isVariant(const Dialect &dialect, const ColumnSummary &column)
{
    return isSqlServerType(dialect) && column.fullType == "sql_variant"_L1;
}

// The server sends a FLOAT with six digits only, unless it is made a double.
static bool isShortFloat(const Dialect &dialect, const ColumnSummary &column)
{
    // The first word alone is compared, so that "float unsigned" counts as well and "double" does
    // not.
    return isMySqlType(dialect)
        && baseTypeName(column.fullType)
               .section(u' ', 0, 0)
               .compare("float"_L1, Qt::CaseInsensitive)
        == 0;
}

QStringList ExportedTable::variants(const Dialect &dialect) const
{
    QStringList names;
    for (const ColumnSummary &column : columns) {
        if (isVariant(dialect, column))
            names.append(column.name);
    }
    return names;
}

void ExportedTable::refuseHidden(EngineSession &session, const Dialect &dialect) const
{
    // No row comes back, but the * makes the server check the right to read every column. The
    // error that it raises is the answer.
    session.query(
        u"SELECT * FROM %1 WHERE 1 = 0"_s.arg(qualifyName(dialect, table.schema, table.name)));
}

QString ExportedTable::select(const Dialect &dialect, bool only) const
{
    QStringList names;
    for (const ColumnSummary &column : columns) {
        const QString name = quoteIdentifier(dialect, column.name);
        // Adding 0e0 makes a double of the FLOAT: a stored 1234567 would otherwise arrive as
        // 1234570. AS keeps the column's name, which the expression would replace.
        names.append(isShortFloat(dialect, column)    ? u"%1 + 0e0 AS %1"_s.arg(name)
                         : isVariant(dialect, column) ? variantAsText(name)
                                                      : name);
    }
    return u"SELECT %1 FROM %2%3"_s.arg(names.join(", "_L1), only ? u"ONLY "_s : QString(),
                                        qualifyName(dialect, table.schema, table.name));
}

RowFileOptions ExportedTable::insertOptions(const ScriptWords &words) const
{
    const bool isPostgres = words.dialect.engine == EngineId::Postgres
        || words.dialect.engine == EngineId::YugabyteDb;
    // An automatic column without a default is an identity column; a serial one has nextval as its
    // default and takes any number. PostgreSQL refuses given numbers for GENERATED ALWAYS unless
    // the INSERT has the clause set below.
    const bool hasIdentity = isPostgres
        && std::any_of(columns.cbegin(), columns.cend(), [](const ColumnSummary &column) {
                                 return column.isAutomatic && !column.defaultValue;
                             });
    RowFileOptions options;
    options.format = RowFileFormat::Sql;
    options.hasHeaders = false;
    options.dialect = words.dialect;
    options.table
        = qualifyName(words.dialect, words.namesSchemas ? table.schema : QString(), table.name);
    options.rowsInInsert = words.rowsInInsert;
    options.endsBatches = isSqlServerType(words.dialect);
    options.clause = hasIdentity ? u"OVERRIDING SYSTEM VALUE "_s : QString();
    // Positions in columns, which are also those in the SELECT, as select goes through the same
    // list.
    for (int i = 0; i < int(columns.size()); ++i) {
        if (isShortFloat(words.dialect, columns[i]))
            options.floats.append(i);
    }
    return options;
}

void ExportedTable::readNumbering(const ScriptWords &words, EngineSession &session,
                                  const EngineCatalog &catalog)
{
    if (!isOracleType(words.dialect) || std::ranges::none_of(columns, &ColumnSummary::isAutomatic))
        return;
    // Stays empty for other engines and for tables without automatic columns, which saves reading
    // the whole definition.
    for (const ColumnDefinition &column : catalog.readTable(session, table).columns) {
        if (!column.identity.isEmpty())
            numbering.insert(column.name, column.identity);
    }
}

static QStringList oracleNumbering(const ExportedTable &rows, const QString &table, bool on)
{
    QStringList lines;
    for (auto column = rows.numbering.cbegin(); column != rows.numbering.cend(); ++column) {
        const QString name = quoteIdentifier({EngineId::Oracle}, column.key());
        // A column that is BY DEFAULT takes given numbers already and needs no line in front.
        // Behind the rows it gets one all the same, since that line also moves its counter. So an
        // ALWAYS column becomes BY DEFAULT and then ALWAYS again, with LIMIT VALUE making Oracle
        // go on behind the highest number: after 40 comes 41.
        if (on && column.value() != "ALWAYS"_L1)
            continue;
        lines.append(u"ALTER TABLE %1 MODIFY %2 GENERATED %3 AS IDENTITY%4;"_s.arg(
            table, name, on ? u"BY DEFAULT"_s : column.value(),
            on ? QString() : u" (START WITH LIMIT VALUE)"_s));
    }
    return lines;
}

QStringList ExportedTable::takeNumbers(const ScriptWords &words, bool on) const
{
    if (isOracleType(words.dialect))
        return oracleNumbering(*this, insertOptions(words).table, on);
    if (!isSqlServerType(words.dialect)
        || std::ranges::none_of(columns, &ColumnSummary::isAutomatic))
        return {};
    // A session can have this ON for one table at a time, so OFF must come before the next table's
    // ON. GO is no statement but ends a batch for the server's client.
    return {u"SET IDENTITY_INSERT %1 %2;"_s.arg(insertOptions(words).table,
                                                QLatin1String(on ? "ON" : "OFF")),
            u"GO"_s};
}

QStringList ExportedTable::makeRoom(const QString &name) const
{
    static constexpr auto create = "CREATE TABLE "_L1;
    if (!shadowText.startsWith(create))
        return {};
    // Making the virtual table may already have made this one, with rows in it. "CREATE TABLE
    // 'a_data'(id, block)" becomes "CREATE TABLE IF NOT EXISTS 'a_data'(id, block);", and the
    // DELETE clears what is there, so that the rows of the file do not collide with it.
    return {u"CREATE TABLE IF NOT EXISTS %1;"_s.arg(shadowText.sliced(create.size())),
            u"DELETE FROM %1;"_s.arg(name)};
}

// A text column of SQLite may hold bytes, which a CSV file cannot tell from a text.
static void tellOfBytes(const Dialect &dialect, const ResultTable &rows, TransferNotes &notes)
{
    for (int column = 0; column < int(rows.columns().size()); ++column) {
        const ResultColumn &own = rows.columns().at(column);
        if (classifyColumnType(dialect, own.typeName) != ColumnTypeClass::Text)
            continue;
        for (qint64 row = 0; row < rows.rowCount(); ++row) {
            if (rows.cell(row, column).kind != ValueKind::Bytes)
                continue;
            notes.logUnder(u"bytes "_s + own.name,
                           u"Column %1 holds bytes. A CSV file brings them back as "
                           "text, a SQL file as they are."_s.arg(own.name));
            // One such value is enough for the note, which is about the column.
            break;
        }
    }
}

qint64 writeRows(EngineSession &session, const QString &select, ExportFile &file,
                 const RowFileOptions &options, TransferNotes &notes, const CancelToken &cancel,
                 const std::function<void(qint64)> &tell)
{
    RowFileWriter writer(file.device(), options);
    const std::atomic_bool neverStops = false;
    bool hasBegun = false;
    bool hasFailed = false;
    qint64 count = 0;
    RowOrder order;
    ResultSink sink([&](const std::shared_ptr<const ResultTable> &rows) {
        // Blocks that still arrive after a failure are dropped, as the file has a gap by then.
        if (hasFailed)
            return;
        if (!std::exchange(hasBegun, true))
            hasFailed = !writer.begin(rows->columns());
        const auto size = size_t(rows->rowCount());
        // The rows go out as they came: three of them have the order 0, 1, 2. It is filled anew
        // only when a block has another size than the one before, as the last one often does.
        if (order.size() != size) {
            order.resize(size);
            std::iota(order.begin(), order.end(), 0);
        }
        hasFailed = hasFailed || !writer.add(ShownCells(rows), order, neverStops);
        if (hasFailed) {
            cancel.cancel(); // else the server would send all the rest first
            return;
        }
        if (isSqliteType(options.dialect) && options.format == RowFileFormat::Csv)
            tellOfBytes(options.dialect, *rows, notes);
        count += rows->rowCount();
        notes.setBytes(file.device().pos());
        tell(count);
    });
    const auto throwFailure = [&] {
        throw EngineError(EngineError::NotSupported,
                          writer.errorText().isEmpty() ? file.device().errorString()
                                                       : writer.errorText());
    };
    try {
        session.run({.text = select, .keepsTexts = options.format == RowFileFormat::Sql}, sink);
    } catch (const EngineError &) {
        // The cancelling above can make the run end with an error of its own, which would hide
        // that the disk or the writer was the cause.
        if (hasFailed)
            throwFailure();
        throw;
    }
    // Checked again, since a failure in the last block may come too late to stop the run, which
    // then ends without an error.
    if (hasFailed || !writer.finish())
        throwFailure();
    return count;
}
