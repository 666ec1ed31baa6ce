#pragma once

#include "engines/edit_source.h"
#include "engines/engine_session.h"
#include "flow/cancel_token.h"

struct EngineRow;

struct RowWriteOptions
{
    bool autoCommit = true; // false: a transaction that this opens stays open
    std::chrono::seconds timeout{0}; // none: 0
    CancelToken cancel;
};

// What became of a list of row changes.
struct RowsOutcome
{
    std::optional<EngineError> error; // none: all rows are written
    int failedRow = -1; // its place in the list; -1: no single row is to blame
    qint64 matches = 1; // rows that the failed one's key found; 1: the server refused it
    int written
        = 0; // from the beginning of the list; on failure those that could not be taken back
    bool mayBeSaved = false; // the link broke while the server was asked to keep them
    bool endedTransaction = false; // the server ended the user's own, as after a deadlock
};

// Writes single rows, each of which must be found exactly once: blocking code for the session's
// thread, where it stands in the transaction of the user.
class RowWriter
{
public:
    RowWriter(const EngineRow &row, EditSource source, bool autoCommit);

    RowsOutcome write(EngineSession &session, const QList<RowChange> &changes) const;

private:
    void begin(EngineSession &session, bool isOpen) const;
    void finish(EngineSession &session, bool isOpen) const;
    void takeBack(EngineSession &session, bool isOpen) const;
    void writeAll(EngineSession &session, const QList<RowChange> &changes,
                  RowsOutcome &outcome) const;

    const EngineRow &m_row;
    const EditSource m_source;
    const bool m_autoCommit;
};
