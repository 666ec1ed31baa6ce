#pragma once

#include "engines/result_table.h"
#include "flow/answer.h"
#include "flow/cancel_token.h"

#include <condition_variable>
#include <mutex>

// Carries the tables of one statement from a session's thread to its reader, one ahead.
class BatchChannel
{
public:
    explicit BatchChannel(const CancelToken &callersCancel);

    // Ends the statement when the caller cancels or the reader is gone.
    const CancelToken &cancelToken() const { return m_cancel; }

    // On the session's thread: waits until the table before is taken, or somebody cancels.
    void put(std::shared_ptr<const ResultTable> table);
    void finish(std::exception_ptr error);

    // On the UI thread.
    static QCoro::Task<std::shared_ptr<const ResultTable>> next(std::shared_ptr<BatchChannel> self);

private:
    CancelToken m_cancel;
    CancelToken::Watch m_callersCancel;

    std::mutex m_mutex; // guards the rest
    std::condition_variable m_changed;
    Answer<bool> m_news; // for the reader that waits
    std::shared_ptr<const ResultTable> m_table;
    std::exception_ptr m_error;
    bool m_finished = false;
};

// Reads a result of any size in tables of some thousand rows. Keeps the service session busy until
// its end; destroyed before that, it cancels the statement.
class BatchReader
{
public:
    // Comes back with the first answer of the server.
    static QCoro::Task<std::unique_ptr<BatchReader>> open(std::shared_ptr<BatchChannel> channel);
    ~BatchReader();
    Q_DISABLE_COPY_MOVE(BatchReader)

    const QList<ResultColumn> &columns() const { return m_columns; }
    // None at the end. Raises an EngineError when the statement fails, also half-way.
    QCoro::Task<std::shared_ptr<const ResultTable>> next() { return BatchChannel::next(m_channel); }

private:
    BatchReader(std::shared_ptr<BatchChannel> channel, QList<ResultColumn> columns);

    const std::shared_ptr<BatchChannel> m_channel;
    const QList<ResultColumn> m_columns;
};
