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
    const bool mayClose = co_await steps->askAll();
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
                      if (mayClose)
                          m_window.close();
                  }));
    }
    return true;
}
