#pragma once

#include <QCoroFuture>
#include <QPromise>

#include <atomic>

// One answer that comes from elsewhere: a signal, a callback, a timer, another thread. The first
// one counts, later ones are ignored. Copies share it, and any thread may give it.
template <typename Value> class Answer
{
public:
    Answer() { m_state->promise.start(); }

    void give(const Value &value) const
    {
        if (m_state->isGiven.exchange(true))
            return;
        m_state->promise.addResult(value);
        m_state->promise.finish();
    }

    // A flow goes on from the event loop of its thread, never inside the function that answered.
    QCoro::Task<Value> wait() const { return waitFor(m_state); }

    // For a thread that may block.
    Value waitBlocking() const { return m_state->promise.future().result(); }

private:
    struct State
    {
        QPromise<Value> promise;
        std::atomic_bool isGiven = false;
    };

    static QCoro::Task<Value> waitFor(std::shared_ptr<State> state)
    {
        co_return co_await state->promise.future();
    }

    std::shared_ptr<State> m_state = std::make_shared<State>();
};
