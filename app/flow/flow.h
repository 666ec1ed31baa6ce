#pragma once

#include <QCoroTask>
#include <QLoggingCategory>
#include <QPointer>

#include <exception>

Q_DECLARE_LOGGING_CATEGORY(flowLog)

// Thrown inside a flow whose owner was destroyed while it waited; startFlow() ends it silently.
struct FlowAbandoned
{ };

// Awaits a task on behalf of an object: `co_await whileAlive(this, task)` comes back only while the
// object lives, so that the lines behind it may touch its members.
//
// gcc 12 destroys lambdas, braced lists and default arguments of class type twice when they are
// made inside the awaited expression: make them in the line before. The configuration checks for
// the first two; functions that return a task have overloads in place of the third.
template <typename T> QCoro::Task<T> whileAlive(QObject *owner, QCoro::Task<T> task)
{
    const QPointer<QObject> guard(owner);
    const auto throwIfGone = [&guard] {
        if (!guard)
            throw FlowAbandoned();
    };
    try {
        if constexpr (std::is_void_v<T>) {
            co_await std::move(task);
            throwIfGone();
        } else {
            T result = co_await std::move(task);
            throwIfGone();
            co_return result;
        }
    } catch (...) {
        // Whoever catches the failure would touch its members too.
        throwIfGone();
        throw;
    }
}

// Lets a flow run on by itself. What it throws is logged behind the given words ("Saving the
// settings failed") and never crosses the event loop.
void startFlow(const char *failureText, QCoro::Task<void> flow);
