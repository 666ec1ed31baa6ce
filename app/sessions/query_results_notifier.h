#pragma once

#include "sessions/query_result_state.h"

#include <QPointer>
#include <QTimer>

class DatabaseSession;
class QueryHistoryNotifier;
class SettingsNotifier;

// One text to run, and under which rules of its editor tab.
struct QueryRequest
{
    QString sql; // untrimmed: error positions are places in it
    PlaceInTab place;
    QString database; // empty: where the session stands
    bool autoCommit = true; // the tab's switch
    // What becomes of the text first; the state holds the one that was sent.
    enum Change { None, Format, Explain };
    Change change = None;
    bool keepInHistory = true;
    bool explains = false; // the text is one of explainSql()
    bool isUnasked = false; // nothing of the user's session may change by it
    const QObject *asker = nullptr; // for withdraw()
};

// Changes of single rows, and under which rules of their editor tab.
struct RowWrite
{
    EditSource source;
    QList<RowChange> changes;
    bool autoCommit = true;
    bool inDialog = false; // which waits for the end, and lets the user cancel
    CancelToken cancel; // ends this write alone, also while it waits for its turn
};

// What came of a COMMIT or ROLLBACK, as the user reads it.
struct TransactionAnswer
{
    QString failure; // empty: it was carried out
    QString warning; // the server's, although it was
};

// Runs SQL for all editor tabs of a database session, one text at a time. Belongs to its session.
class QueryResultsNotifier : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("Each database session has one")
    Q_PROPERTY(bool running READ isRunning NOTIFY runningChanged)
    Q_PROPERTY(bool runningLong READ isRunningLong NOTIFY runningLongChanged)
    Q_PROPERTY(bool cancelling READ isCancelling NOTIFY runningChanged)
    Q_PROPERTY(bool runningInDialog READ isRunningInDialog NOTIFY runningChanged)
    Q_PROPERTY(QString endingFailure READ endingFailure NOTIFY runningChanged)

public:
    QueryResultsNotifier(DatabaseSession &session, SettingsNotifier &settings,
                         QueryHistoryNotifier &history);
    ~QueryResultsNotifier() override;

    bool isRunning() const { return m_running; }
    // Views change their look only now, else every short run would flash.
    bool isRunningLong() const { return m_running && !m_shortRun.isActive(); }
    bool isCancelling() const { return m_running && m_cancel.isCancelled(); }
    // A dialog shows the wait: the page needs no other sign of it.
    bool isRunningInDialog() const { return m_running && m_runningInDialog; }

    // Whether the open transaction is more than reading: its end could lose something.
    bool mayHoldChanges() const { return m_mayHoldChanges; }

    // The failure of the last COMMIT or ROLLBACK of the toolbar, until something else runs.
    QString endingFailure() const { return m_endingFailure; }

    // Runs the text when all before it have ended well; else nothing of it is sent. Never throws:
    // failures are in the state, which is empty where there is nothing to explain.
    QCoro::Task<QueryResultState> execute(QueryRequest request);
    // Writes all rows or none, in the editor's session and in its turn. Never throws either.
    QCoro::Task<RowsOutcome> changeRows(RowWrite write);
    // The table behind the rows of a result. Waits for no run; raises the EngineError of a failure.
    QCoro::Task<EditSource> editSource(QueryResultState state);
    // COMMIT or ROLLBACK where the session stands.
    QCoro::Task<TransactionAnswer> commit();
    QCoro::Task<TransactionAnswer> rollback();
    // Ends the running statement on the server. What really happened is in the run's state.
    void cancel();
    // Ends what has waited for its turn since the asker's first text that does. False: it has none.
    bool withdraw(const QObject *asker);

Q_SIGNALS:
    void runningChanged();
    void runningLongChanged();
    void schemaChanged();
    void databaseCreated(const QString &name);
    void transactionEnded(TransactionEnd end);
    // A statement that is no COMMIT or ROLLBACK did it.
    void transactionEndedByStatement();

private:
    class Turn;

    // Somebody who counts on what runs before.
    struct Waiting
    {
        QPointer<const QObject> asker;
        QString refusal; // why nothing may be sent
    };

    QCoro::Task<void> waitForTurn();
    QCoro::Task<QString> waitForSuccess(const QObject *asker); // comes to the refusal
    void refuseWaiting(qsizetype first, const QString &whatHappened);
    QCoro::Task<QueryResultState> notSent(QueryRequest request, QString refusal);
    QCoro::Task<void> connectIfNeeded();
    QCoro::Task<QList<StatementOutcome>> connectAndRun(QueryRequest request);
    QCoro::Task<RowsOutcome> connectAndWrite(RowWrite write);
    QCoro::Task<QList<StatementOutcome>> run(QueryRequest request);
    void noteFailure(const std::optional<EngineError> &error);
    QCoro::Task<TransactionAnswer> endTransaction(QString name, const char *statement);
    void tellAbout(const RunEffects &effects);
    void record(const QueryResultState &state);

    DatabaseSession &m_session;
    SettingsNotifier &m_settings;
    QueryHistoryNotifier &m_history;
    CancelToken m_cancel;
    QList<std::shared_ptr<Waiting>> m_waiting; // in the order in which they came
    bool m_running = false;
    bool m_runningInDialog = false;
    bool m_schemaChangeWaits = false; // for the end of the transaction that made it
    bool m_mayHoldChanges = false;
    bool m_hasLostMarks = false; // and their user has not heard of it
    QString m_endingFailure;
    QTimer m_shortRun;
};
