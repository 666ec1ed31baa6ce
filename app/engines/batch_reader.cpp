/*
 * Hands tables over through a single slot: put() fills it and blocks while it is full, next()
 * empties it and wakes put(). The reader's thread does not block; it awaits m_news, which put()
 * and finish() give.
 */
#include "engines/batch_reader.h"

BatchChannel::BatchChannel(const CancelToken &callersCancel)
    : m_callersCancel(callersCancel.onCancel([cancel = m_cancel] { cancel.cancel(); }))
{ }

void BatchChannel::put(std::shared_ptr<const ResultTable> table)
{
    // Whoever has cancelled may never take the table before.
    const CancelToken::Watch watch = m_cancel.onCancel([this] {
        // With the lock held, the wake-up cannot fall between put()'s check and its sleep and get
        // lost.
        const std::lock_guard lock(m_mutex);
        m_changed.notify_all();
    });
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return !m_table || m_cancel.isCancelled(); });
    if (m_cancel.isCancelled())
        return;
    m_table = std::move(table);
    m_news.give(true);
}

void BatchChannel::finish(std::exception_ptr error)
{
    const std::lock_guard lock(m_mutex);
    m_finished = true;
    m_error = std::move(error);
    m_news.give(true);
}

QCoro::Task<std::shared_ptr<const ResultTable>>
BatchChannel::next(std::shared_ptr<BatchChannel> self)
{
    for (;;) {
        Answer<bool> news;
        {
            const std::lock_guard lock(self->m_mutex);
            if (self->m_table) {
                self->m_changed.notify_all();
                co_return std::exchange(self->m_table, {});
            }
            // Looked at after the table, so that rows read before a failure still arrive.
            if (self->m_error)
                std::rethrow_exception(self->m_error);
            if (self->m_finished)
                co_return {};
            // Set under the lock of the checks above, so that no put() slips in between unnoticed.
            self->m_news = news;
        }
        co_await news.wait();
    }
}

QCoro::Task<std::unique_ptr<BatchReader>> BatchReader::open(std::shared_ptr<BatchChannel> channel)
{
    const std::shared_ptr<const ResultTable> first = co_await BatchChannel::next(channel);
    co_return std::unique_ptr<BatchReader>(
        new BatchReader(channel, first ? first->columns() : QList<ResultColumn>()));
}

BatchReader::BatchReader(std::shared_ptr<BatchChannel> channel, QList<ResultColumn> columns)
    : m_channel(std::move(channel))
    , m_columns(std::move(columns))
{ }

BatchReader::~BatchReader()
{
    m_channel->cancelToken().cancel();
}
