#pragma once

#include "flow/on_worker.h"
#include "store/file/store_error.h"

#include <exception>
#include <optional>
#include <system_error>

// A machine that has no thread left is one more reason for a StoreError.
template <typename Work> auto onThreadOrThrow(const Work &work)
{
    try {
        return onOwnThread(work);
    } catch (const std::system_error &error) {
        throw StoreError(QString::fromLocal8Bit(error.what()));
    }
}

// Runs straight-line code beside the UI thread and throws here what it throws there: for what waits
// for the disk, and for slow ciphers. The code may outlive its asker, so it owns what it uses.
template <typename Work> auto onStoreWorker(Work work) -> QCoro::Task<decltype(work())>
{
    struct Outcome
    {
        std::optional<decltype(work())> result;
        std::exception_ptr error;
    };
    const auto guarded = [work]() -> Outcome {
        try {
            return {work(), {}};
        } catch (...) {
            return {{}, std::current_exception()};
        }
    };
    const Outcome outcome = co_await onThreadOrThrow(guarded);
    if (outcome.error)
        std::rethrow_exception(outcome.error);
    co_return *outcome.result;
}
