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
    QString script;
    RunOptions options;
    bool autoCommit = true;
    bool keepRows = true;
    std::shared_ptr<OutcomeLog> log;

    void operator()(EngineSession &session) const;

private:
    Dialect dialectOf(const EngineSession &session) const;
    bool canUndo(const EngineSession &session) const;
    void takeBack(EngineSession &session) const;
    void runAndCommit(EngineSession &session) const;
    bool runPieces(EngineSession &session, bool &isPlainRead) const;
    bool runPiece(EngineSession &session, const StatementOutcome &place, bool &isPlainRead) const;
    QString warningOf(EngineSession &session, QStringView text, const StatementInfo &info) const;
    void send(EngineSession &session, const EngineSession::Statement &statement,
              ResultSink &sink) const;
};
