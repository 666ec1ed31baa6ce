#include "ui/second_click.h"

#include <QMouseEvent>

SecondClick::SecondClick(QWindow &window)
    : QObject(&window)
{
    window.installEventFilter(this);
}

bool SecondClick::eventFilter(QObject *window, QEvent *event)
{
    const bool drops = m_isDropping;
    switch (event->type()) {
    case QEvent::MouseButtonPress:
        m_isDropping
            = static_cast<QMouseEvent *>(event)->flags() & Qt::MouseEventCreatedDoubleClick;
        if (!m_isDropping)
            break;
        return true;
    case QEvent::MouseButtonDblClick:
        return drops;
    case QEvent::MouseButtonRelease:
        if (!drops)
            return false;
        break;
    default:
        return false;
    }
    window->removeEventFilter(this);
    deleteLater();
    return drops;
}
