/*
 * Holds back the closing of a window until asynchronous steps have agreed to it and run. The first
 * close event starts a coroutine that takes the state from Asking through Finishing to Ready, or
 * back to Open on a refusal. Ready posts a second close, which the filter then lets through.
 */
#include "shell/closing_window.h"

#include "flow/flow.h"
#include "ui/closing_steps.h"

#include <QEvent>
#include <QQuickWindow>

ClosingWindow::ClosingWindow(QQuickWindow &window, ClosingSteps &steps)
    : QObject(&window)
    , m_window(window)
    , m_steps(steps)
{
    window.installEventFilter(this);
}

QCoro::Task<void> ClosingWindow::close(ClosingSteps *steps, std::function<void(State)> enter)
{
    bool mayClose = false;
    try {
        mayClose = co_await steps->askAll();
    } catch (...) {
        enter(Open); // or no later try would reach it
        throw;
    }
    enter(mayClose ? Finishing : Open);
    if (!mayClose)
        co_return;
    co_await steps->run();
    enter(Ready);
}

void ClosingWindow::enter(State state)
{
    m_state = state;
    // Later: inside of its own close() a window does not close.
    if (state == Ready)
        QMetaObject::invokeMethod(&m_window, &QWindow::close, Qt::QueuedConnection);
}

bool ClosingWindow::eventFilter(QObject *, QEvent *event)
{
    if (event->type() != QEvent::Close || m_state == Ready)
        return false;
    event->ignore();
    if (m_state == Asking)
        Q_EMIT answerMissed();
    if (m_state != Open)
        return true;
    // Set before the call: the coroutine runs at once up to its first wait and may already move
    // the state on.
    m_state = Asking;
    startFlow("Closing the window failed", close(&m_steps, [this](State state) { enter(state); }));
    return true;
}
