#pragma once

#include "flow/cancel_token.h"

#include <QCoroTask>

#include <exception>
#include <optional>

class DialogService;

// Tells of the wait, once it has lasted a moment, until the answer is there. Its button cancels.
QCoro::Task<void> offerCancel(DialogService &dialogs, CancelToken answered, CancelToken cancel);

// Awaits what a click has asked of the service session. Behind an import that takes as long as the
// import, so that the user must see it and can end it. The dialog is gone when this comes back.
template <typename T>
QCoro::Task<T> answerInSight(DialogService &dialogs, QCoro::Task<T> answer, CancelToken cancel)
{
    const CancelToken answered;
    QCoro::Task<void> offer = offerCancel(dialogs, answered, cancel);
    std::optional<T> result;
    std::exception_ptr error;
    try {
        result = co_await std::move(answer);
    } catch (...) {
        error = std::current_exception();
    }
    answered.cancel();
    co_await std::move(offer);
    if (error)
        std::rethrow_exception(error);
    co_return std::move(*result);
}
