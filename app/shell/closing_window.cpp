#include "shell/closing_window.h"

#include "ui/closing_steps.h"
#include "ui/flow.h"

#include <QEvent>
#include <QQuickWindow>

ClosingWindow::ClosingWindow(QQuickWindow &window, ClosingSteps &steps)
    : QObject(&window)
    , m_window(window)
    , m_steps(steps)
{
    window.installEventFilter(this);
}

static QCoro::Task<void> runThen(ClosingSteps *steps, std::function<void()> closeWindow)
{
    co_await steps->run();
    closeWindow();
}

bool ClosingWindow::eventFilter(QObject *, QEvent *event)
{
    if (event->type() != QEvent::Close || m_state == Ready)
        return false;
    event->ignore();
    if (m_state == Open) {
        m_state = Closing;
        startFlow("Closing the window failed", runThen(&m_steps, [this] {
                      m_state = Ready;
                      m_window.close();
                  }));
    }
    return true;
}
