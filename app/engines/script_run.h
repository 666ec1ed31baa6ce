#pragma once

#include "engines/database_adapter.h"

// What a run has come to so far. The session's thread writes it; the UI thread takes it when the
// run has ended or is given up.
class OutcomeLog
{
public:
    void begin(const StatementOutcome &place, bool dropTables);
    void append(const StatementOutcome &outcome);
    // What the outcomes tell was taken back.
    void markUndone();
    // What its statements have left open was committed.
    void markKept();
    void warn(const QString &text); // of the last one
    QList<StatementOutcome> take();
    // An error that ended the run outside of its statements.
    QList<StatementOutcome> takeFailed(const EngineError &error);

private:
    std::mutex m_mutex;
    StatementOutcome m_current;
    QList<StatementOutcome> m_outcomes;
};

// One script and all that its run needs, on the session's thread.
struct ScriptRun
{
    const EngineRow &row;
    std::shared_ptr<const EngineRules> rules;
    std::shared_ptr<const EngineCatalog> catalog;
    QString script;
    RunOptions options;
    bool autoCommit = true;
    bool isUsers = false; // whose session it runs in
    bool keepRows = true;
    std::shared_ptr<OutcomeLog> log;

    // What is done for good by now, and so cannot be undone with the rest.
    struct Progress
    {
        bool isPlainRead = true; // nothing but that so far
        bool isChecked = false; // by RunOptions::checkBeforeWriting
        bool hasWritten = false; // in no transaction, or in one that was committed
        bool writesInTransaction = false;
        bool mayHaveRun = false; // the statement that failed
        bool isInUsersTransaction = false; // one that was open before the script
    };
    Progress progress = {};
    std::optional<TransactionState> transactionBehind = {}; // none: what the session has then
    bool rollsBack = false; // what the script asks for at the end that it has met
    bool asksToGoOn = false; // behind errors, by WHENEVER SQLERROR CONTINUE
    std::optional<EngineError> shutOut = {}; // of the database in which the rest was to run

    void operator()(EngineSession &session);

private:
    QStringList prepareAside(EngineSession &session);
    QStringList takeWayBack(const EngineSession &session);
    void runWhole(EngineSession &session);
    void note(EngineSession &session, const StatementInfo &info);
    Dialect dialectOf(const EngineSession &session) const;
    bool canUndo(const EngineSession &session) const;
    bool hasAny(const EngineSession &session, const QList<StatementRole> &roles) const;
    void takeBack(EngineSession &session) const;
    void runAndCommit(EngineSession &session);
    bool runPieces(EngineSession &session);
    void checkForSqlPlus(const Dialect &dialect) const;
    void checkForSqlcmd(const Dialect &dialect) const;
    bool runPiece(EngineSession &session, const StatementOutcome &place);
    QString warningOf(EngineSession &session, QStringView text, const StatementInfo &info) const;
    void send(EngineSession &session, const EngineSession::Statement &statement, QStringView rest,
              ResultSink &sink);
    void enterCreated(EngineSession &session, const QString &database, ResultSink &sink);
};
