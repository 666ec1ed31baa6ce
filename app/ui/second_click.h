#pragma once

#include <QWindow>

// Drops the second click of a double one when the first has opened or closed something: it was
// meant for what lay beneath the mouse before.
class SecondClick : public QObject
{
public:
    static void dropFrom(QWindow &window) { new SecondClick(window); }

    bool eventFilter(QObject *window, QEvent *event) override;

private:
    explicit SecondClick(QWindow &window);

    bool m_isDropping = false;
};
