#pragma once

#include "flow/answer.h"
#include "flow/cancel_token.h"
#include "flow/flow.h"

// Ends a pass of which nobody wants to hear any more.
struct SyncStopped
{ };

template <typename Value> struct SyncReply
{
    std::optional<Value> value;
    std::exception_ptr error;
};

template <typename Value>
QCoro::Task<void> replyTo(Answer<SyncReply<Value>> answer, QCoro::Task<Value> request)
{
    SyncReply<Value> reply;
    try {
        reply.value.emplace(co_await std::move(request));
    } catch (const FlowAbandoned &) {
        answer.give({});
        throw;
    } catch (...) {
        reply.error = std::current_exception();
    }
    answer.give(reply);
}

// The answer of a request, or SyncStopped as soon as the token is cancelled: the request itself may
// run on, and nobody hears of it.
template <typename Value>
QCoro::Task<Value> unlessStopped(CancelToken token, QCoro::Task<Value> request)
{
    const Answer<SyncReply<Value>> answer;
    const auto watch = token.onCancel([answer] { answer.give({}); });
    startFlow("A request of the sync failed", replyTo(answer, std::move(request)));
    const SyncReply<Value> reply = co_await answer.wait();
    if (token.isCancelled())
        throw SyncStopped();
    if (reply.error)
        std::rethrow_exception(reply.error);
    if (!reply.value)
        throw SyncStopped();
    co_return *reply.value;
}
