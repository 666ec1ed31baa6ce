/*
 * Lets a timer race the answer, and shows a dialog only if the timer wins.
 */
#include "schema/server_wait.h"

#include "flow/answer.h"
#include "ui/dialog_service.h"

#include <QTimer>

using namespace Qt::StringLiterals;

QCoro::Task<void> offerCancel(DialogService &dialogs, CancelToken answered, CancelToken cancel)
{
    // Over a slow link some answers take more than a second: those must not flash a dialog.
    constexpr int patienceMilliseconds = 2000;
    const Answer<bool> isSlow;
    QTimer::singleShot(patienceMilliseconds, [isSlow] { isSlow.give(true); });
    const auto watch = answered.onCancel([isSlow] { isSlow.give(false); });
    const bool tells = co_await isSlow.wait();
    // Ends quietly if the answer came first or no window can show the question.
    if (!tells || !dialogs.hasWindow())
        co_return;
    const DialogQuestion question{.title = u"Waiting for the Server"_s,
                                  .text = u"There is no answer yet. An import or export of this "
                                          "tab may have to end first."_s,
                                  .actions = {{u"Cancel"_s, {}, DialogAction::Dismiss}}};
    co_await dialogs.ask(question, answered);
    // The question also ends when the answer arrives. Only a dialog closed without one is the
    // user's wish to cancel.
    if (!answered.isCancelled())
        cancel.cancel();
}
