#pragma once

#include "sessions/run_effects.h"
#include "sql/connect_descriptor.h"

#include <QtQml/qqmlregistration.h>

// Where a text that runs begins in the one that its user sees.
struct PlaceInTab
{
    int line = 0;
    int column = 0;
};

// The place of a position in a text that begins there.
PlaceInTab placeInTab(QStringView text, qsizetype position, PlaceInTab start);

// How things stood when a text began to run.
struct RunStart
{
    QString database;
    TransactionState transaction = TransactionState::None;
    PlaceInTab place;
};

// What one run came to, and what the results panel shows of it. A value that never changes; copies
// share their data, so that each editor tab can keep the one of its last run.
class QueryResultState
{
    Q_GADGET
    QML_VALUE_TYPE(queryResultState)
    Q_PROPERTY(bool isEmpty READ isEmpty CONSTANT)
    Q_PROPERTY(bool failed READ failed CONSTANT)
    Q_PROPERTY(bool wasSent READ wasSent CONSTANT)
    Q_PROPERTY(bool hasRows READ hasRows CONSTANT)
    Q_PROPERTY(QString errorText READ errorText CONSTANT)
    Q_PROPERTY(QString warning READ warning CONSTANT)
    Q_PROPERTY(QString sql READ sql CONSTANT)
    Q_PROPERTY(QString database READ database CONSTANT)
    Q_PROPERTY(QString target READ target CONSTANT)
    Q_PROPERTY(qint64 milliseconds READ milliseconds CONSTANT)
    Q_PROPERTY(qint64 count READ count CONSTANT)
    Q_PROPERTY(bool moreRows READ moreRows CONSTANT)

public:
    QueryResultState() = default; // the tab has not run anything
    // The outcomes of the whole script; the last statement is the one that is shown. Reads all of
    // the text: make it beside the UI thread.
    QueryResultState(Dialect dialect, QString sql, QList<StatementOutcome> outcomes,
                     qint64 milliseconds, RunStart start);

    bool isEmpty() const { return !m_data; }
    bool failed() const { return m_data && m_data->error.has_value(); }
    bool wasSent() const; // any of it
    bool hasRows() const { return m_data && m_data->shown.table != nullptr; }

    // The server's message, its detail and hint, and the place in the text, a line each.
    QString errorText() const;
    const std::optional<EngineError> &error() const;
    // What the server has to say against statements that it carried out.
    QString warning() const { return m_data ? m_data->warning : QString(); }

    QString sql() const { return m_data ? m_data->sql : QString(); } // as it was sent
    RunStart start() const { return m_data ? m_data->start : RunStart(); }
    QString database() const { return m_data ? m_data->shown.database : QString(); }
    QString target() const { return connectionTarget(database()); } // as people read it
    qint64 milliseconds() const { return m_data ? m_data->milliseconds : 0; }
    // Rows of the table, or rows affected; -1 when the server names none.
    qint64 count() const { return m_data ? m_data->shown.count : 0; }
    bool moreRows() const { return m_data && m_data->shown.moreRows; }
    std::shared_ptr<const ResultTable> table() const;

    QString statement() const; // the one whose outcome is shown
    // For those who edit rows: the outcome that the table belongs to.
    const StatementOutcome &outcome() const;
    const RunEffects &effects() const;
    // The same result, which can be refreshed where its database is by now.
    QueryResultState withDatabaseRenamed(const QString &before, const QString &now) const;
    // Two states are the same when they come from one run.
    bool operator==(const QueryResultState &other) const { return m_data == other.m_data; }

private:
    struct Data
    {
        QString sql;
        RunStart start;
        StatementOutcome shown;
        std::optional<EngineError> error;
        QString warning;
        qsizetype errorPlace = -1; // where the failed statement begins
        qint64 milliseconds = 0;
        RunEffects effects;
    };
    std::shared_ptr<const Data> m_data;
};
