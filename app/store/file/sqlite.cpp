/*
 * Wraps SQLite's C interface and turns its error codes into StoreError. A statement borrows its
 * prepared handle from the database with take() and returns it through giveBack(), which keeps it
 * idle under its SQL text for the next use. A transaction begins in its constructor and is rolled
 * back in its destructor unless commit() succeeded.
 */
#include "store/file/sqlite.h"

#include "store/file/store_error.h"

#include <QFile>

#include <sqlite3.h>

using namespace Qt::StringLiterals;

// Reads the handle's latest error, so no other SQLite call on it may come in between.
[[noreturn]] static void fail(sqlite3 *handle)
{
    throw StoreError(QString::fromUtf8(sqlite3_errmsg(handle)));
}

SqliteStatement::SqliteStatement(SqliteDatabase &database, const QByteArray &sql)
    : m_database(database)
    , m_handle(database.m_handle)
    , m_statement(database.take(sql))
{ }

SqliteStatement::~SqliteStatement()
{
    m_database.giveBack(m_statement);
}

SqliteStatement &SqliteStatement::bind(const QString &text)
{
    return bind(text.isNull() ? QByteArray() : text.toUtf8());
}

SqliteStatement &SqliteStatement::bind(const QByteArray &utf8)
{
    // SQLite counts places from 1. The text is copied (SQLITE_TRANSIENT), because the array may be
    // a temporary, as in the overload above.
    const int place = ++m_bound;
    const int answer = utf8.isNull()
        ? sqlite3_bind_null(m_statement, place)
        : sqlite3_bind_text64(m_statement, place, utf8.constData(), sqlite3_uint64(utf8.size()),
                              SQLITE_TRANSIENT, SQLITE_UTF8);
    if (answer != SQLITE_OK)
        fail(m_handle);
    return *this;
}

SqliteStatement &SqliteStatement::bind(qint64 number)
{
    if (sqlite3_bind_int64(m_statement, ++m_bound, number) != SQLITE_OK)
        fail(m_handle);
    return *this;
}

bool SqliteStatement::next()
{
    switch (sqlite3_step(m_statement)) {
    case SQLITE_ROW:
        return true;
    case SQLITE_DONE:
        return false;
    default:
        fail(m_handle);
    }
}

// The count is that of the latest INSERT, UPDATE or DELETE on the connection; other statements
// leave it as it was.
int SqliteStatement::run()
{
    while (next()) { }
    return sqlite3_changes(m_handle);
}

int SqliteStatement::columnCount() const
{
    return sqlite3_column_count(m_statement);
}

bool SqliteStatement::isNull(int column) const
{
    return sqlite3_column_type(m_statement, column) == SQLITE_NULL;
}

QString SqliteStatement::text(int column) const
{
    return QString::fromUtf8(bytes(column));
}

// NULL reads as 0; isNull() tells the two apart.
qint64 SqliteStatement::integer(int column) const
{
    return sqlite3_column_int64(m_statement, column);
}

QByteArrayView SqliteStatement::bytes(int column) const
{
    // The order matters: only the text call brings other types into the form that is counted.
    const auto *text = reinterpret_cast<const char *>(sqlite3_column_text(m_statement, column));
    return QByteArrayView(text, sqlite3_column_bytes(m_statement, column));
}

SqliteDatabase::SqliteDatabase(const QString &path)
{
    const QByteArray name = QFile::encodeName(path);
    if (sqlite3_open_v2(name.constData(), &m_handle, SQLITE_OPEN_READWRITE, nullptr) == SQLITE_OK)
        return;
    // The message belongs to the handle and must be copied before closing. No destructor runs when
    // a constructor throws, so the handle is closed here.
    const StoreError error(QString::fromUtf8(sqlite3_errmsg(m_handle)));
    sqlite3_close(m_handle);
    throw error;
}

SqliteDatabase::~SqliteDatabase()
{
    // Statements that are not finalized would keep the connection alive after the close.
    forgetStatements();
    sqlite3_close_v2(m_handle);
}

sqlite3_stmt *SqliteDatabase::take(const QByteArray &sql)
{
    // Taken out of the idle ones, so two statements with the same text never share a handle.
    if (sqlite3_stmt *idle = m_idle.take(sql))
        return idle;
    sqlite3_stmt *statement = nullptr;
    if (sqlite3_prepare_v2(m_handle, sql.constData(), int(sql.size()), &statement, nullptr)
        != SQLITE_OK)
        fail(m_handle);
    return statement;
}

void SqliteDatabase::giveBack(sqlite3_stmt *statement)
{
    if (!statement) // of an empty text
        return;
    constexpr qsizetype mostIdle = 50;
    const QByteArray sql = sqlite3_sql(statement);
    // Happens when two statements with the same text were in use at once; one is enough to keep.
    if (m_idle.contains(sql)) {
        sqlite3_finalize(statement);
        return;
    }
    // Without the reset a select that was not read to its end would keep its read lock, and
    // without the clearing old values would stay bound.
    sqlite3_reset(statement);
    sqlite3_clear_bindings(statement);
    if (m_idle.size() == mostIdle) // texts that never come again
        forgetStatements();
    m_idle.insert(sql, statement);
}

void SqliteDatabase::forgetStatements()
{
    for (sqlite3_stmt *statement : std::as_const(m_idle))
        sqlite3_finalize(statement);
    m_idle.clear();
}

void SqliteDatabase::execute(const QByteArray &sql)
{
    if (sqlite3_exec(m_handle, sql.constData(), nullptr, nullptr, nullptr) != SQLITE_OK)
        fail(m_handle);
}

QString SqliteDatabase::findDamage()
{
    SqliteDatabase copy;
    if (sqlite3_open_v2(":memory:", &copy.m_handle, SQLITE_OPEN_READWRITE, nullptr) != SQLITE_OK)
        fail(copy.m_handle);
    sqlite3_int64 size = 0;
    uchar *content = sqlite3_serialize(m_handle, "main", &size, 0);
    if (!content)
        fail(m_handle);
    // The copy owns the content from here on and frees it when it closes.
    if (sqlite3_deserialize(copy.m_handle, "main", content, size, size,
                            SQLITE_DESERIALIZE_FREEONCLOSE | SQLITE_DESERIALIZE_READONLY)
        != SQLITE_OK)
        fail(copy.m_handle);
    try {
        // Stops at the first finding; a whole file gives the single row "ok".
        SqliteStatement check = copy.prepare("PRAGMA quick_check(1)");
        const QString finding = check.next() ? check.text(0) : QString();
        return finding == "ok"_L1 ? QString() : finding;
    } catch (const StoreError &error) {
        // A check that cannot even run counts as damage, while failures before it are thrown.
        return error.text();
    }
}

SqliteDatabase::Writes SqliteDatabase::writes()
{
    SqliteStatement version = prepare("PRAGMA data_version");
    // total_changes counts the rows written by this connection, data_version changes only through
    // commits of others.
    return {sqlite3_total_changes(m_handle), version.next() ? version.integer(0) : 0};
}

qint64 SqliteDatabase::lastInsertId() const
{
    return sqlite3_last_insert_rowid(m_handle);
}

bool SqliteDatabase::isInTransaction() const
{
    return sqlite3_get_autocommit(m_handle) == 0;
}

// SQLite allows no BEGIN inside a transaction, so an inner one is a savepoint. All can share one
// name, as SQLite takes the innermost.
SqliteTransaction::SqliteTransaction(SqliteDatabase &database)
    : m_database(database)
    , m_nested(database.isInTransaction())
{
    // Taking the write lock at once waits for a worker, or for a tool that writes the file; taking
    // it after a read would fail instead.
    m_database.execute(m_nested ? "SAVEPOINT step" : "BEGIN IMMEDIATE");
}

SqliteTransaction::~SqliteTransaction()
{
    // SQLite itself rolls back after some failures, such as a full disk.
    if (!m_open || !m_database.isInTransaction())
        return;
    try {
        // ROLLBACK TO undoes the work but leaves the savepoint in place, so it is released as
        // well.
        m_database.execute(m_nested ? "ROLLBACK TO step; RELEASE step" : "ROLLBACK");
    } catch (const StoreError &) {
        // The failure that led here is on its way to the caller.
    }
}

void SqliteTransaction::commit()
{
    m_database.execute(m_nested ? "RELEASE step" : "COMMIT");
    // Not reached when the commit fails, so the destructor still rolls back.
    m_open = false;
}
