#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QHash>
#include <QString>

#include <type_traits>

struct sqlite3;
struct sqlite3_stmt;
class SqliteDatabase;

// One prepared statement. Every failure is a StoreError with SQLite's own text. It must not outlive
// its database.
class SqliteStatement
{
public:
    SqliteStatement(SqliteDatabase &database, const QByteArray &sql);
    ~SqliteStatement();
    Q_DISABLE_COPY_MOVE(SqliteStatement)

    // The values go to the question marks in their order; a null text is stored as NULL.
    SqliteStatement &bind(const QString &text);
    SqliteStatement &bind(qint64 number);
    SqliteStatement &bind(int number) { return bind(qint64(number)); }
    SqliteStatement &bind(bool flag) { return bind(qint64(flag)); }
    SqliteStatement &bind(const QByteArray &utf8);
    // A literal would silently become a truth value.
    SqliteStatement &bind(const char *) = delete;

    // Steps to the next row; false behind the last one.
    bool next();
    // Runs a statement without result rows and returns how many rows it changed.
    int run();

    int columnCount() const;
    bool isNull(int column) const;
    // A null text for NULL.
    QString text(int column) const;
    qint64 integer(int column) const;
    // Valid until the next step.
    QByteArrayView bytes(int column) const;

private:
    SqliteDatabase &m_database;
    sqlite3 *m_handle;
    sqlite3_stmt *m_statement;
    int m_bound = 0;
};

// The connection to one SQLite file.
class SqliteDatabase
{
public:
    // The file must exist: who creates it decides on its rights.
    explicit SqliteDatabase(const QString &path);
    ~SqliteDatabase();
    Q_DISABLE_COPY_MOVE(SqliteDatabase)

    // Statements without values.
    void execute(const QByteArray &sql);

    SqliteStatement prepare(const QByteArray &sql) { return SqliteStatement(*this, sql); }

    template <typename... Values> int run(const QByteArray &sql, const Values &...values)
    {
        SqliteStatement statement(*this, sql);
        (statement.bind(values), ...);
        return statement.run();
    }

    // What is wrong inside of the file; empty when it is whole. Looks at a copy in memory: a long
    // look at the file itself would keep all writers waiting.
    QString findDamage();

    qint64 lastInsertId() const;
    // Other numbers after each write, by this handle and by any other.
    struct Writes
    {
        qint64 own;
        qint64 others;
        bool operator==(const Writes &) const = default;
    };
    Writes writes();
    bool isInTransaction() const;

private:
    friend SqliteStatement;
    SqliteDatabase() = default;
    sqlite3_stmt *take(const QByteArray &sql);
    void giveBack(sqlite3_stmt *statement);
    void forgetStatements();

    sqlite3 *m_handle = nullptr;
    // Preparing a statement takes longer than writing a row with it.
    QHash<QByteArray, sqlite3_stmt *> m_idle;
};

// Stores what is written until the commit or, without one, nothing of it. Nests.
class SqliteTransaction
{
public:
    explicit SqliteTransaction(SqliteDatabase &database);
    ~SqliteTransaction();
    Q_DISABLE_COPY_MOVE(SqliteTransaction)
    void commit();

private:
    SqliteDatabase &m_database;
    const bool m_nested;
    bool m_open = true;
};

template <typename Work> auto inTransaction(SqliteDatabase &database, Work &&work)
{
    SqliteTransaction transaction(database);
    if constexpr (std::is_void_v<std::invoke_result_t<Work>>) {
        work();
        transaction.commit();
    } else {
        auto result = work();
        transaction.commit();
        return result;
    }
}
