#pragma once

#include <QCoroTask>
#include <QEventLoop>

// Runs a task to its end in an event loop of its own and returns or throws what the task does.
// QCoro::waitFor() would never come back from a task that throws.
template <typename T> T awaited(QCoro::Task<T> task)
{
    using Result = std::conditional_t<std::is_void_v<T>, bool, T>;
    struct End
    {
        std::optional<Result> result;
        std::exception_ptr error;
        QEventLoop loop;
    } end;
    const auto follow = [](QCoro::Task<T> task, End &end) -> QCoro::Task<void> {
        try {
            if constexpr (std::is_void_v<T>) {
                co_await std::move(task);
                end.result = true;
            } else {
                end.result.emplace(co_await std::move(task));
            }
        } catch (...) {
            end.error = std::current_exception();
        }
        end.loop.quit();
    };
    follow(std::move(task), end);
    if (!end.result && !end.error)
        end.loop.exec();
    if (end.error)
        std::rethrow_exception(end.error);
    if constexpr (!std::is_void_v<T>)
        return std::move(*end.result);
}
