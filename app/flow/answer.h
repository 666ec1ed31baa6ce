#pragma once

#include <QCoroFuture>
#include <QPromise>

// One answer that a flow waits for and that comes from elsewhere: a signal, a callback, a timer.
// The first one counts, later ones are ignored. Copies share it.
template <typename Value> class Answer
{
public:
    Answer() { m_promise->start(); }

    void give(const Value &value) const
    {
        if (m_promise->future().isFinished())
            return;
        m_promise->addResult(value);
        m_promise->finish();
    }

    bool isGiven() const { return m_promise->future().isFinished(); }

    QCoro::Task<Value> wait() const { return waitFor(m_promise); }

private:
    static QCoro::Task<Value> waitFor(std::shared_ptr<QPromise<Value>> promise)
    {
        co_return co_await promise->future();
    }

    std::shared_ptr<QPromise<Value>> m_promise = std::make_shared<QPromise<Value>>();
};
