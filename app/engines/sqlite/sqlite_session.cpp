#include "engines/sqlite/sqlite_session.h"

#include "engines/insert_statement.h"
#include "engines/literal_rows.h"
#include "engines/sqlite/grouped_insert.h"
#include "engines/table_readings.h"
#include "platform/typed_path.h"

#include <QFileInfo>
#include <QThread>
#include <QUrl>

#include <sqlite3.h>

using namespace Qt::StringLiterals;

// How long a statement waits for another session's lock.
static constexpr int lockMilliseconds = 5000;
static constexpr int lockPauseMilliseconds = 20;

// From here on a list of rows is worth to be written one by one.
static constexpr qsizetype manyRowsBytes = 4 << 10;

static constexpr int rowsAtOnce = 20;

void SqliteSession::Close::operator()(sqlite3 *handle) const
{
    sqlite3_close(handle);
}

SqliteSession::SqliteSession() = default;
SqliteSession::~SqliteSession() = default;

static bool isTemporary(const QString &path)
{
    return path.isEmpty() || path == ":memory:"_L1;
}

// The file may have been removed or another one put in its place. What is written to the old one is
// lost, and the library says nothing.
bool SqliteSession::isLinkAlive()
{
    int hasMoved = 0;
    if (!isTemporary(m_path))
        sqlite3_file_control(m_handle.get(), "main", SQLITE_FCNTL_HAS_MOVED, &hasMoved);
    return hasMoved == 0;
}

void SqliteSession::open(const ServerLogin &login, const QString &path)
{
    const bool isFile = !isTemporary(path);
    const QString file = isFile ? typedPath(path) : path;
    if (isFile && !QFile::exists(file)) {
        throw EngineError(EngineError::ConnectFailed,
                          u"Database file not found at \"%1\". The file may have been "
                          "deleted, moved, or is inaccessible."_s.arg(file));
    }
    // A file that vanishes just now is not made anew, and empty. An ATTACH may make one: it goes by
    // the flags. The handle serves one thread, and locks around every cell cost a third of the time
    // of a large result.
    const int flags
        = SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_URI;
    const QByteArray place = isFile
        ? QUrl::fromLocalFile(QFileInfo(file).absoluteFilePath()).toEncoded() + "?mode=rw"
        : file.toUtf8();
    sqlite3 *opened = nullptr;
    const int result = sqlite3_open_v2(place.constData(), &opened, flags, nullptr);
    std::unique_ptr<sqlite3, Close> handle(opened);
    if (!handle)
        throw std::bad_alloc();
    sqlite3_extended_result_codes(opened, 1);
    m_stopped = false;
    sqlite3_busy_handler(opened, waitForLock, this);
    // Opening reads nothing: only a first look tells whether the file is a database.
    if (result != SQLITE_OK
        || sqlite3_exec(opened, "PRAGMA schema_version", nullptr, nullptr, nullptr) != SQLITE_OK) {
        EngineError error(EngineError::ConnectFailed,
                          u"Failed to open SQLite database at \"%1\": %2"_s.arg(
                              file, QString::fromUtf8(sqlite3_errmsg(opened))));
        error.number = sqlite3_extended_errcode(opened);
        throw error;
    }
    m_insert.reset();
    m_handle = std::move(handle);
    m_login = login;
    m_path = path;
}

void SqliteSession::closeLink()
{
    m_insert.reset();
    m_handle.reset();
}

void SqliteSession::useDatabase(const QString &path)
{
    if (path != m_path)
        connectTo(m_login, path);
}

SessionState SqliteSession::readState() const
{
    SessionState state;
    state.database = m_path;
    // A failed statement may have ended the transaction: ON CONFLICT ROLLBACK, a full disk.
    if (!sqlite3_get_autocommit(m_handle.get()))
        state.transaction = TransactionState::Open;
    state.serverVersion = QString::fromLatin1(sqlite3_libversion());
    return state;
}

void SqliteSession::stop()
{
    m_stopped = true;
    sqlite3_interrupt(m_handle.get());
}

// SQLite's own wait does not end when the statement is interrupted.
int SqliteSession::waitForLock(void *session, int attempt)
{
    if (static_cast<SqliteSession *>(session)->m_stopped
        || attempt >= lockMilliseconds / lockPauseMilliseconds)
        return 0;
    QThread::msleep(lockPauseMilliseconds);
    return 1;
}

EngineError SqliteSession::lastError(QByteArrayView sql) const
{
    const int code = sqlite3_extended_errcode(m_handle.get());
    const bool interrupted
        = (code & 0xff) == SQLITE_INTERRUPT || ((code & 0xff) == SQLITE_BUSY && m_stopped);
    EngineError error(interrupted ? EngineError::Cancelled : EngineError::Server,
                      QString::fromUtf8(sqlite3_errmsg(m_handle.get())));
    error.number = code;
    if (const int offset = sqlite3_error_offset(m_handle.get()); offset >= 0)
        error.position
            = QString::fromUtf8(sql.first(std::min(qsizetype(offset), sql.size()))).size();
    return error;
}

// Nobody gives it a value, and the library would take NULL. A plan needs none.
static void refusePlaceholder(sqlite3_stmt *prepared)
{
    if (sqlite3_bind_parameter_count(prepared) == 0 || sqlite3_stmt_isexplain(prepared) != 0)
        return;
    const char *name = nullptr; // "?" has none
    for (int i = 1; !name && i <= sqlite3_bind_parameter_count(prepared); ++i)
        name = sqlite3_bind_parameter_name(prepared, i);
    throw EngineError(EngineError::Server,
                      u"The placeholder %1 has no value. Write one in its place."_s.arg(
                          QString::fromUtf8(name ? name : "?")));
}

void SqliteSession::runStatement(const Statement &statement, ResultSink &sink)
{
    m_stopped = false;
    const QByteArray text = statement.text.toUtf8();
    const QByteArrayView sql = statement.bytes.isNull() ? QByteArrayView(text) : statement.bytes;
    // Of files only: changes() tells of a single row behind it, and who types a statement may ask.
    if (!statement.bytes.isNull() && sql.size() >= manyRowsBytes && runByRows(sql, sink))
        return;
    if (sql.size() > std::numeric_limits<int>::max()) { // all that the library can be told
        EngineError error(EngineError::Server, u"The statement is too long for SQLite."_s);
        error.number = SQLITE_TOOBIG;
        throw EngineError(error);
    }
    sqlite3_stmt *prepared = nullptr;
    if (sqlite3_prepare_v2(m_handle.get(), sql.data(), int(sql.size()), &prepared, nullptr)
        != SQLITE_OK)
        throw lastError(sql);
    const std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt *)> owner(prepared, sqlite3_finalize);
    if (!prepared)
        return; // nothing but comments
    refusePlaceholder(prepared);

    if (sqlite3_column_count(prepared) > 0) {
        readRows(prepared, statement, sink);
        return;
    }
    const qint64 changesBefore = sqlite3_total_changes64(m_handle.get());
    int result = SQLITE_ROW;
    while (result == SQLITE_ROW) // PRAGMA incremental_vacuum frees one page a step
        result = sqlite3_step(prepared);
    if (result != SQLITE_DONE)
        throw lastError(sql);
    // The last count stays until another statement changes rows, and the totals count those that
    // triggers changed.
    const bool changed = sqlite3_total_changes64(m_handle.get()) != changesBefore;
    sink.addCount(changed ? sqlite3_changes64(m_handle.get()) : 0);
}

static bool isWithin(std::string_view part, QByteArrayView text)
{
    const std::less_equal<const char *> isBefore;
    return isBefore(text.begin(), part.data()) && isBefore(part.data(), text.end());
}

// False when the statement has yet to run as it stands: it is no list of literal rows, or one was
// refused. Only the statement itself knows what that means for the others.
bool SqliteSession::runByRows(QByteArrayView sql, ResultSink &sink)
{
    LiteralRows rows({EngineId::Sqlite}, sql);
    LiteralRows::Found found = rows.next();
    if (found != LiteralRows::Row)
        return false;
    sqlite3 *const handle = m_handle.get();
    const int columns = int(rows.values().size());
    const QByteArray head = rows.head().toByteArray() + ' ';
    // Scripts fill a table by many statements, and each would be compiled anew.
    if (!m_insert || m_insertHead != head || m_insert->columns() != columns) {
        m_insertHead = head;
        m_insert = std::make_unique<GroupedInsert>(
            handle, columns, rowsAtOnce,
            [&head](const QString &lists) { return head + lists.toLatin1(); });
    }
    if (!m_insert->isPrepared())
        return false;

    const bool wasInTransaction = !sqlite3_get_autocommit(handle);
    command("SAVEPOINT korvel_rows");
    m_insert->begin();
    std::optional<EngineError> error;
    while (found == LiteralRows::Row && !error) {
        for (const CellView &value : rows.values())
            m_insert->add(value, value.bytes.empty() || isWithin(value.bytes, sql));
        found = rows.next();
        if (m_stopped)
            error = EngineError(EngineError::Cancelled);
        else if (!m_insert->write(found != LiteralRows::Row))
            error = lastError({});
    }
    if (found == LiteralRows::End && !error) {
        if (sqlite3_exec(handle, "RELEASE korvel_rows", nullptr, nullptr, nullptr) == SQLITE_OK) {
            sink.addCount(m_insert->count());
            return true;
        }
        error = lastError({});
    }
    // The error may have ended the transaction already.
    const bool hasLostTransaction = wasInTransaction && sqlite3_get_autocommit(handle);
    sqlite3_exec(handle, "ROLLBACK TO korvel_rows; RELEASE korvel_rows", nullptr, nullptr, nullptr);
    const bool isRefused = error && (error->number & 0xff) == SQLITE_CONSTRAINT;
    if (error && (!isRefused || hasLostTransaction))
        throw EngineError(*error);
    return false;
}

static ValueKind kindOfCell(sqlite3_stmt *statement, int column)
{
    switch (sqlite3_column_type(statement, column)) {
    case SQLITE_INTEGER:
        return ValueKind::Int;
    case SQLITE_FLOAT:
        return ValueKind::Double;
    case SQLITE_BLOB:
        return ValueKind::Bytes;
    default:
        return ValueKind::Text;
    }
}

// By the affinity of the declared type. Where that says nothing, as for DATE, BOOLEAN and
// expressions, the first row is the best guess.
static ValueKind kindOfColumn(sqlite3_stmt *statement, int column, const QString &type, bool hasRow)
{
    const auto contains = [&type](const char *part) {
        return type.contains(QLatin1String(part), Qt::CaseInsensitive);
    };
    if (contains("INT"))
        return ValueKind::Int;
    if (contains("CHAR") || contains("CLOB") || contains("TEXT"))
        return ValueKind::Text;
    if (contains("BLOB"))
        return ValueKind::Bytes;
    if (contains("REAL") || contains("FLOA") || contains("DOUB"))
        return ValueKind::Double;
    return hasRow ? kindOfCell(statement, column) : ValueKind::Text;
}

static QList<ResultColumn> columnsOf(QStringView sql, sqlite3_stmt *statement, bool hasRow)
{
    const TableReadings readings({EngineId::Sqlite}, sql);
    QList<ResultColumn> columns;
    for (int i = 0; i < sqlite3_column_count(statement); ++i) {
        ResultColumn column;
        column.name = QString::fromUtf8(sqlite3_column_name(statement, i));
        column.typeName = QString::fromUtf8(sqlite3_column_decltype(statement, i));
        column.kind = kindOfColumn(statement, i, column.typeName, hasRow);
        const QString table = QString::fromUtf8(sqlite3_column_table_name(statement, i));
        if (readings.isReadOnce(table)) {
            column.origin.database = QString::fromUtf8(sqlite3_column_database_name(statement, i));
            column.origin.table = table;
            column.origin.column = QString::fromUtf8(sqlite3_column_origin_name(statement, i));
        }
        columns.append(column);
    }
    return columns;
}

static void addText(ResultTableBuilder &rows, int column, std::string_view text, bool keepsTexts)
{
    // A column may hold any bytes as text; as text they would be lost on the screen.
    const bool isText
        = keepsTexts || QByteArrayView(text.data(), qsizetype(text.size())).isValidUtf8();
    rows.addBytes(column, isText ? ValueKind::Text : ValueKind::Bytes, text);
}

static void addCell(ResultTableBuilder &rows, int column, sqlite3_value *cell, bool keepsTexts)
{
    switch (sqlite3_value_type(cell)) {
    case SQLITE_NULL:
        rows.addNull(column);
        return;
    case SQLITE_INTEGER:
        rows.addInt(column, sqlite3_value_int64(cell));
        return;
    case SQLITE_FLOAT:
        rows.addDouble(column, sqlite3_value_double(cell));
        return;
    case SQLITE_BLOB: {
        const auto *bytes = static_cast<const char *>(sqlite3_value_blob(cell));
        rows.addBytes(column, ValueKind::Bytes, {bytes, size_t(sqlite3_value_bytes(cell))});
        return;
    }
    default: {
        const auto *bytes = reinterpret_cast<const char *>(sqlite3_value_text(cell));
        addText(rows, column, {bytes, size_t(sqlite3_value_bytes(cell))}, keepsTexts);
    }
    }
}

void SqliteSession::readRows(sqlite3_stmt *prepared, const Statement &statement, ResultSink &sink)
{
    int result = sqlite3_step(prepared);
    if (result != SQLITE_ROW && result != SQLITE_DONE)
        throw lastError({});
    const QList<ResultColumn> columns = columnsOf(statement.text, prepared, result == SQLITE_ROW);
    ResultTableBuilder &rows = sink.beginTable(columns);
    const int columnCount = int(columns.size());
    for (; result == SQLITE_ROW; result = sqlite3_step(prepared)) {
        if (!sink.wantsRow()) {
            // Anything but a plain read does its work while it is stepped.
            if (statement.plainRead)
                break;
            continue;
        }
        for (int i = 0; i < columnCount; ++i)
            addCell(rows, i, sqlite3_column_value(prepared, i), statement.keepsTexts);
        rows.endRow();
    }
    if (result != SQLITE_ROW && result != SQLITE_DONE)
        throw lastError({});
    sink.endTable();
}

void SqliteSession::command(const char *sql)
{
    if (sqlite3_exec(m_handle.get(), sql, nullptr, nullptr, nullptr) != SQLITE_OK)
        throw lastError({});
}

// "NOT NULL constraint failed: orders.price"
static QString refusedColumn(const InsertTarget &target, const QString &message)
{
    for (const QString &column : target.columns) {
        if (message.endsWith(target.table + QLatin1Char('.') + column))
            return column;
    }
    return {};
}

qint64 SqliteSession::writeRows(const InsertTarget &target, const ResultTable &rows)
{
    m_stopped = false;
    command("SAVEPOINT korvel_rows");
    for (int atOnce = rowsAtOnce;; atOnce = 1) { // one by one tells the row that is refused
        try {
            const qint64 count = writeGrouped(target, rows, atOnce);
            command("RELEASE korvel_rows");
            return count;
        } catch (const EngineError &error) {
            // The error may have ended the transaction already.
            const bool isOver = sqlite3_get_autocommit(m_handle.get());
            sqlite3_exec(m_handle.get(), "ROLLBACK TO korvel_rows", nullptr, nullptr, nullptr);
            if (error.kind != EngineError::Server || isOver || atOnce == 1)
                throw;
        }
    }
}

qint64 SqliteSession::writeGrouped(const InsertTarget &target, const ResultTable &rows, int atOnce)
{
    const int columns = int(target.columns.size());
    GroupedInsert insert(m_handle.get(), columns, atOnce, [&target](const QString &lists) {
        return insertStatement({EngineId::Sqlite}, target, lists).toUtf8();
    });
    if (!insert.isPrepared())
        throw lastError({});
    for (qint64 row = 0; row < rows.rowCount(); ++row) {
        for (int i = 0; i < columns; ++i)
            insert.add(rows.cell(row, i));
        if (!m_stopped && insert.write(row + 1 == rows.rowCount()))
            continue;
        EngineError error = m_stopped ? EngineError(EngineError::Cancelled) : lastError({});
        error.row = atOnce == 1 ? row : -1;
        error.column = refusedColumn(target, error.message);
        throw EngineError(error);
    }
    return insert.count();
}
