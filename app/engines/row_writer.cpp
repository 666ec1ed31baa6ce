/*
 * Applies a list of row changes one statement at a time and returns what became of them, with an
 * error met while writing stored in the outcome. The transaction state found on entry picks the
 * frame: a savepoint inside a transaction that is already open, a transaction begun here
 * otherwise, and no frame at all for a source that cannot roll back. The changes run in order up
 * to the first one that fails or does not match exactly one row, and then the frame is taken back.
 */
#include "engines/row_writer.h"

#include "engines/engine_type.h"

using namespace Qt::StringLiterals;

RowWriter::RowWriter(const EngineRow &row, EditSource source, bool autoCommit)
    : m_row(row)
    , m_source(std::move(source))
    , m_autoCommit(autoCommit)
{ }

// A null pointer stands for a step that this engine's row does not have, and sends nothing.
static void send(EngineSession &session, const char *words)
{
    if (words)
        session.execute(QString::fromLatin1(words));
}

void RowWriter::begin(EngineSession &session, bool isOpen) const
{
    if (!m_source.canRollBack)
        return;
    if (isOpen)
        send(session, m_row.transaction.savepoint);
    else if (m_row.transaction.begin)
        session.beginTransaction(QString::fromLatin1(m_row.transaction.begin));
}

void RowWriter::finish(EngineSession &session, bool isOpen) const
{
    if (!m_source.canRollBack)
        return;
    // Without autocommit the transaction begun here stays open, so the next write() finds it Open
    // and takes the savepoint path.
    if (isOpen)
        send(session, m_row.transaction.release);
    else if (m_autoCommit)
        send(session, m_row.transaction.commit);
}

// The error that led here is the message, so what fails on the way back is not.
void RowWriter::takeBack(EngineSession &session, bool isOpen) const
{
    // Reads the session anew at each call, because the first attempt may have closed it or ended
    // the transaction.
    const auto isUndone = [&] {
        return !session.isOpen() || session.state().transaction == TransactionState::None;
    };
    // A second interruption, such as the time-out behind a Cancel, may end the way back too.
    for (int attempt = 0; attempt < 2 && m_source.canRollBack && !isUndone(); ++attempt) {
        session.goOnToCleanUp();
        try {
            if (!isOpen) {
                send(session, m_row.transaction.rollback);
            } else {
                send(session, m_row.transaction.rollbackToSavepoint);
                // Rolling back to a savepoint leaves the savepoint itself in place, so it is
                // released as well.
                send(session, m_row.transaction.release);
            }
            return;
        } catch (const EngineError &) { }
    }
}

// A session that only parses what it is sent, by the user's own SET, answers with nothing.
static qint64 countOf(const ResultTable &answer)
{
    return answer.rowCount() > 0 ? answer.cell(0, 0).integer : 0;
}

void RowWriter::writeAll(EngineSession &session, const QList<RowChange> &changes,
                         RowsOutcome &outcome) const
{
    const Dialect dialect = session.state().dialect(m_row.dialect().engine);
    const RowTarget target = m_source.rowTarget();
    for (int i = 0; i < changes.size(); ++i) {
        // Set before the statement is built, so that a throw from any step below already names
        // this row.
        outcome.failedRow = i;
        const RowStatement statement = rowChangeStatement(dialect, target, changes[i]);
        if (statement.sql.isEmpty()) {
            throw EngineError(EngineError::NotSupported,
                              u"%1 holds a value that this server cannot store."_s.arg(
                                  statement.unwritableColumn));
        }
        outcome.matches = 1;
        const QString batch = countingBatch(dialect, target, changes[i], statement.sql);
        const qint64 matches
            = batch.isEmpty() ? session.execute(statement.sql) : countOf(*session.query(batch));
        // Stored before the check: with 0 or 3 matches the outcome carries that number beside an
        // error that has no text of its own.
        outcome.matches = matches;
        if (matches != 1)
            throw EngineError(EngineError::Server);
        ++outcome.written;
    }
    outcome.failedRow = -1;
}

RowsOutcome RowWriter::write(EngineSession &session, const QList<RowChange> &changes) const
{
    const TransactionState before = session.state().transaction;
    const bool isOpen = before == TransactionState::Open;
    // Without a savepoint a failed row could only be taken back together with the user's earlier
    // work.
    if (before == TransactionState::Failed || (isOpen && !m_row.transaction.savepoint)) {
        throw EngineError(EngineError::TransactionOpen, u"Commit or roll back first."_s);
    }
    RowsOutcome outcome;
    bool isFinishing = false;
    try {
        begin(session, isOpen);
        writeAll(session, changes, outcome);
        isFinishing = true;
        finish(session, isOpen);
    } catch (const EngineError &error) {
        outcome.error = error;
        // Doubt needs a statement that may have run and no user's transaction around it. It then
        // remains in two cases: the failure came in finish(), or the source keeps each statement
        // at once.
        outcome.mayBeSaved = error.mayHaveRun && !isOpen && (isFinishing || !m_source.canRollBack);
        if (m_source.canRollBack && error.mayHaveRun && !outcome.mayBeSaved && !session.isOpen())
            noteLostTransaction(*outcome.error);
        // A lost link and a Cancel are not the fault of the row that they met.
        if (error.kind != EngineError::Server && error.kind != EngineError::NotSupported)
            outcome.failedRow = -1;
        takeBack(session, isOpen);
        // If the third of five changes fails, written falls from 2 to 0 here, but stays 2 for a
        // source that cannot roll back.
        if (m_source.canRollBack)
            outcome.written = 0;
        outcome.endedTransaction = isOpen && session.state().transaction == TransactionState::None;
    }
    return outcome;
}
