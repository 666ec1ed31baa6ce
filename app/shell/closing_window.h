#pragma once

#include <QCoroTask>
#include <QObject>

#include <functional>

class ClosingSteps;
class QQuickWindow;

// Lets the window close only when unwritten work is done, or has had its time.
class ClosingWindow : public QObject
{
    Q_OBJECT

public:
    ClosingWindow(QQuickWindow &window, ClosingSteps &steps);

    bool eventFilter(QObject *object, QEvent *event) override;

Q_SIGNALS:
    // The user tries again to close the window, and still has to answer.
    void answerMissed();

private:
    enum State { Open, Asking, Finishing, Ready };

    static QCoro::Task<void> close(ClosingSteps *steps, std::function<void(State)> enter);
    void enter(State state);

    QQuickWindow &m_window;
    ClosingSteps &m_steps;
    State m_state = Open;
};
