#pragma once

#include "engines/database_adapter.h"
#include "import_export/transfer_notes.h"

// The session of one run. What the run sets there is its own, so the session is closed behind it
// and the next step opens another one. A database in memory has one session for everybody: there
// the run takes back what it left open.
class BorrowedSession
{
public:
    BorrowedSession(const EngineRow &row, EngineSession &session);
    ~BorrowedSession();
    Q_DISABLE_COPY_MOVE(BorrowedSession)

private:
    EngineSession &m_session;
    const QString m_database;
    const bool m_isShared;
    bool m_hadForeignKeys = false;
};

// False for MyISAM and its like: rows before a refused one stay.
bool canRollBack(EngineSession &session, const Dialect &dialect, const TableName &table);

// Fills a table in one transaction: all of it arrives, or nothing. Where the table cannot roll
// back, the rows before a refused one stay.
TransferEnd inOneTransaction(const EngineRow &row, EngineSession &session,
                             const std::function<TransferEnd()> &fill, bool canRollBack = true);

// What the server refuses here does not end the transaction around it: the error still comes.
void inSavepoint(const EngineRow &row, EngineSession &session, const std::function<void()> &work);
