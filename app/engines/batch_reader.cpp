#include "engines/batch_reader.h"

#include <QCoreApplication>

// Suspends the reader until the session's thread has something for it.
struct BatchChannel::Wake
{
    BatchChannel &channel;

    bool await_ready() const { return false; }
    void await_suspend(std::coroutine_handle<> reader) { channel.m_reader = reader; }
    void await_resume() const { }
};

BatchChannel::BatchChannel(const CancelToken &callersCancel)
    : m_callersCancel(callersCancel.onCancel([cancel = m_cancel] { cancel.cancel(); }))
{ }

void BatchChannel::put(std::shared_ptr<const ResultTable> table)
{
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return !m_table || m_closed; });
    if (m_closed)
        return;
    m_table = std::move(table);
    wakeReader();
}

void BatchChannel::finish(std::exception_ptr error)
{
    const std::lock_guard lock(m_mutex);
    m_finished = true;
    m_error = std::move(error);
    wakeReader();
}

void BatchChannel::close()
{
    m_cancel.cancel();
    const std::lock_guard lock(m_mutex);
    m_closed = true;
    m_changed.notify_all();
}

void BatchChannel::wakeReader()
{
    QMetaObject::invokeMethod(
        qApp,
        [self = shared_from_this()] {
            if (const auto reader = std::exchange(self->m_reader, {}))
                reader.resume();
        },
        Qt::QueuedConnection);
}

QCoro::Task<std::shared_ptr<const ResultTable>>
BatchChannel::next(std::shared_ptr<BatchChannel> self)
{
    for (;;) {
        {
            const std::lock_guard lock(self->m_mutex);
            if (self->m_table) {
                self->m_changed.notify_all();
                co_return std::exchange(self->m_table, {});
            }
            if (self->m_error)
                std::rethrow_exception(self->m_error);
            if (self->m_finished)
                co_return {};
        }
        Wake wake{*self};
        co_await wake;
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
    m_channel->close();
}
