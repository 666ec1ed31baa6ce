#pragma once

#include <QObject>

class ClosingSteps;
class QQuickWindow;

// Lets the window close only when unwritten work is done, or has had its time.
class ClosingWindow : public QObject
{
    Q_OBJECT

public:
    ClosingWindow(QQuickWindow &window, ClosingSteps &steps);

    bool eventFilter(QObject *object, QEvent *event) override;

private:
    enum State { Open, Closing, Ready };

    QQuickWindow &m_window;
    ClosingSteps &m_steps;
    State m_state = Open;
};
