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

static QCoro::Task<void> runThen(ClosingSteps *steps, std::function<void(bool)> finish)
{
    bool mayClose = false;
    try {
        mayClose = co_await steps->askAll();
    } catch (...) {
        finish(false); // or no later try would reach it
        throw;
    }
    if (mayClose)
        co_await steps->run();
    finish(mayClose);
}

bool ClosingWindow::eventFilter(QObject *, QEvent *event)
{
    if (event->type() != QEvent::Close || m_state == Ready)
        return false;
    event->ignore();
    if (m_state == Open) {
        m_state = Closing;
        startFlow("Closing the window failed", runThen(&m_steps, [this](bool mayClose) {
                      m_state = mayClose ? Ready : Open;
                      // Later: inside of its own close() a window does not close.
                      if (mayClose)
                          QMetaObject::invokeMethod(&m_window, &QWindow::close,
                                                    Qt::QueuedConnection);
                  }));
    }
    return true;
}
