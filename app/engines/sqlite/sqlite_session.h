/*
 * Runs statements and writes rows over one sqlite3 handle that the session owns. A statement
 * streams its rows through readRows or, as a long list of literals from a script, may go through
 * runByRows. stop() sets m_stopped, which the lock wait and the row-writing loops check.
 */
#pragma once

#include "engines/engine_session.h"

#include <atomic>

struct sqlite3;
struct sqlite3_stmt;
class GroupedInsert;

// One handle on a SQLite file, or on a database in memory.
class SqliteSession : public EngineSession
{
public:
    SqliteSession();
    // Defined in the source file, because deleting m_insert needs the complete GroupedInsert.
    ~SqliteSession() override;

    void useDatabase(const QString &path) override;
    bool isOpen() const override { return m_handle != nullptr; }
    bool isLinkAlive() override;

protected:
    void open(const ServerLogin &login, const QString &path) override;
    void runStatement(const Statement &statement, ResultSink &sink) override;
    qint64 writeRows(const InsertTarget &target, const ResultTable &rows) override;
    SessionState readState() const override;
    void closeLink() override;
    void stop() override;
    void sever() override { stop(); } // there is no link to cut

private:
    struct Close
    {
        void operator()(sqlite3 *handle) const;
    };

    static int waitForLock(void *session, int attempt);
    bool runByRows(QByteArrayView sql, ResultSink &sink);
    qint64 writeGrouped(const InsertTarget &target, const ResultTable &rows, int atOnce);
    void readRows(sqlite3_stmt *prepared, const Statement &statement, ResultSink &sink);
    void command(const char *sql);
    EngineError lastError(QByteArrayView sql) const;

    std::unique_ptr<sqlite3, Close> m_handle;
    // Declared after m_handle and so destroyed before it: sqlite3_close refuses a handle with
    // unfinalized statements.
    std::unique_ptr<GroupedInsert> m_insert; // of the last list of rows in a script
    QByteArray m_insertHead;
    ServerLogin m_login;
    QString m_path;
    std::atomic_bool m_stopped = false;
};
