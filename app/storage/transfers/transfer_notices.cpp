#include "storage/transfers/transfer_notices.h"

#include "flow/flow.h"
#include "storage/transfers/transfer_queue.h"
#include "ui/counted.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

TransferNotices::TransferNotices(TransferQueue &queue, UiHolders &ui)
    : m_queue(queue)
    , m_ui(ui)
{
    m_soon.setSingleShot(true);
    m_soon.setInterval(200ms);
    connect(&m_soon, &QTimer::timeout, this, &TransferNotices::tellOfFailures);
    connect(&queue, &TransferQueue::newFailuresChanged, this,
            [this] { m_told = std::min(m_told, m_queue.newFailures()); });
    for (const auto signal :
         {&TransferQueue::newFailuresChanged, &TransferQueue::hasPendingChanged})
        connect(&queue, signal, &m_soon, qOverload<>(&QTimer::start));
    ui.closingSteps.addQuestion(this, [this] { return mayStop(); });
}

// Once for all, when the last one has ended: a full disk fails thousands, one by one.
void TransferNotices::tellOfFailures()
{
    const int failures = m_queue.newFailures();
    if (m_queue.hasPending() || failures == m_told)
        return;
    m_told = failures;
    const QString count
        = failures == 1 ? u"1 transfer has"_s : u"%1 transfers have"_s.arg(failures);
    const auto showQueue
        = [this] { m_ui.pages.show(moduleFile(u"Storage", u"TransferQueueScreen")); };
    m_ui.snackBar.showWithAction(count + u" failed."_s, SnackBar::Danger, u"Transfers Queue"_s,
                                 showQueue);
}

void TransferNotices::clearAll()
{
    startFlow("Clearing the transfers failed", askAndClearAll());
}

QCoro::Task<void> TransferNotices::askAndClearAll()
{
    if (m_queue.hasPending()) {
        DialogQuestion question;
        question.title = u"Clear All Transfers?"_s;
        question.text = counted(m_queue.pendingCount(), u"transfer"_s)
            + (m_queue.pendingCount() == 1 ? u" is"_s : u" are"_s)
            + u" running or waiting. Those that wait are dropped, and those that run go on "
              "unseen."_s;
        question.actions = {{u"Cancel"_s, {}, DialogAction::Dismiss},
                            {u"Clear All"_s, true, DialogAction::Destructive}};
        const bool isSure = co_await askUntilAtRest(std::move(question));
        if (!isSure)
            co_return;
    }
    m_queue.clearAll();
}

QCoro::Task<bool> TransferNotices::mayStop()
{
    if (isAtRest())
        co_return true;
    DialogQuestion question;
    question.title = u"Transfers Running"_s;
    question.text = u"Closing stops the uploads and downloads that are not done yet."_s;
    question.actions = {{u"Keep Running"_s, {}, DialogAction::Dismiss},
                        {u"Stop"_s, true, DialogAction::Destructive}};
    co_return co_await askUntilAtRest(std::move(question));
}

bool TransferNotices::isAtRest() const
{
    return !m_queue.hasPending() && !m_queue.isMoving();
}

// The question goes when there is nothing left to stop, and what it was about goes on. After a
// failure it does not: the user would never see it.
QCoro::Task<bool> TransferNotices::askUntilAtRest(DialogQuestion question)
{
    const auto countFailed = [this] {
        return std::ranges::count(m_queue.items(), TransferStatus::failed, &TransferItem::status);
    };
    const auto failedBefore = countFailed();
    const CancelToken rest;
    // The flow may outlive this object, and must not look at it any more then.
    auto *asked = new QObject(this);
    const auto look = [this, rest] {
        if (isAtRest())
            rest.cancel();
    };
    // Later: the queue starts the next one when one has ended.
    for (const auto signal : {&TransferQueue::hasPendingChanged, &TransferQueue::runEnded})
        connect(&m_queue, signal, asked, look, Qt::QueuedConnection);
    const QVariant answer = co_await whileAlive(this, m_ui.dialogs.ask(std::move(question), rest));
    delete asked;
    co_return answer.toBool() || (rest.isCancelled() && countFailed() == failedBefore);
}
