/*
 * Runs an import's work in a transaction or a savepoint and leaves the session fit for whoever
 * comes next. BorrowedSession notes the state at the start and restores it, or closes the session,
 * at the end. inOneTransaction() turns an EngineError into a result but does not roll back: the
 * transaction stays open until the session is left. inSavepoint() undoes its own part and throws
 * the error on.
 */
#include "import_export/borrowed_session.h"

#include "sql/names.h"

using namespace Qt::StringLiterals;

BorrowedSession::BorrowedSession(const EngineRow &row, EngineSession &session)
    : m_session(session)
    , m_database(session.state().database)
    , m_isShared(row.isFile && isMemoryDatabase(m_database))
{
    if (!m_isShared)
        return;
    // The destructor rolls back whatever is open, which would take the user's own changes along. A
    // throw from here leaves the session untouched, since no destructor runs for an object that
    // was not completed.
    if (session.state().transaction != TransactionState::None) {
        throw EngineError(EngineError::TransactionOpen, u"Commit or roll back first."_s);
    }
    m_hadForeignKeys = session.query(u"PRAGMA foreign_keys"_s)->cell(0, 0).integer != 0;
}

BorrowedSession::~BorrowedSession()
{
    if (!m_isShared) {
        m_session.closeIn(m_database);
        return;
    }
    try {
        m_session.goOnToCleanUp();
        if (m_session.state().transaction != TransactionState::None)
            m_session.execute(u"ROLLBACK"_s);
        m_session.execute(u"PRAGMA foreign_keys = %1"_s.arg(int(m_hadForeignKeys)));
    } catch (const EngineError &) {
        // Interrupted a second time: the user closes the tab, and the database is gone with it.
    }
}

bool canRollBack(EngineSession &session, const Dialect &dialect, const TableName &table)
{
    if (!isMySqlType(dialect))
        return true;
    const auto engines
        = session.query(u"SELECT e.TRANSACTIONS = 'YES' FROM information_schema.TABLES t "
                        "JOIN information_schema.ENGINES e ON e.ENGINE = t.ENGINE "
                        "WHERE t.TABLE_SCHEMA = %1 AND t.TABLE_NAME = %2"_s.arg(
                            textLiteral(dialect, table.schema), textLiteral(dialect, table.name)));
    // A table that is not found counts as one that can roll back.
    return engines->rowCount() == 0 || engines->cell(0, 0).integer != 0;
}

TransferEnd inOneTransaction(const EngineRow &row, EngineSession &session,
                             const std::function<TransferEnd()> &fill, bool canRollBack)
{
    bool isCommitting = false;
    try {
        if (row.transaction.begin)
            session.execute(QString::fromLatin1(row.transaction.begin));
        TransferEnd end = fill();
        // From here on a lost connection no longer tells whether the rows are in: the server may
        // have committed before its answer was lost. Before this point they cannot have been
        // committed by this function.
        isCommitting = true;
        // Runs for whatever end fill() returns, so fill() has to throw to keep its rows from being
        // committed.
        session.execute(QString::fromLatin1(row.transaction.commit));
        return end;
    } catch (const EngineError &error) {
        // Whoever leaves the session takes back what is open.
        const QString rest
            = canRollBack ? u"Nothing was imported."_s : u"The rows before it stay."_s;
        if (isCommitting && (error.kind == EngineError::LinkLost || error.mayHaveRun)) {
            return {.kind = TransferEnd::Failure,
                    .text = u"Connection lost. The rows may have been imported."_s};
        }
        if (error.kind == EngineError::Cancelled)
            return {.kind = TransferEnd::Cancelled, .text = u"Cancelled. "_s + rest};
        const QString reason
            = error.kind == EngineError::LinkLost ? u"Connection lost."_s : error.message;
        return {.kind = TransferEnd::Failure, .text = u"Import failed: %1\n%2"_s.arg(reason, rest)};
    }
}

void inSavepoint(const EngineRow &row, EngineSession &session, const std::function<void()> &work)
{
    const TransactionWords &words = row.transaction;
    const auto send = [&session](const char *statement) {
        if (statement)
            session.execute(QString::fromLatin1(statement));
    };
    send(words.savepoint);
    try {
        work();
    } catch (const EngineError &error) {
        // After a lost connection there is nobody to send to, and once the transaction has ended
        // its savepoint is gone too.
        if (error.kind == EngineError::Server
            && session.state().transaction != TransactionState::None)
            send(words.savepoint ? words.rollbackToSavepoint : nullptr);
        throw;
    }
    // Some engines have no word for the release; send() skips a null one.
    send(words.savepoint ? words.release : nullptr);
}
