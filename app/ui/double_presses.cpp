/*
 * Remembers the last two presses that reached a window, and tells a handler whether the present
 * one repeats the one before. eventFilter() moves m_now to m_last at each new press; isSecond()
 * then notes the item in m_now, where the next press finds it for comparison.
 */
#include "ui/double_presses.h"

#include <QGuiApplication>
#include <QKeyEvent>
#include <QStyleHints>

bool DoublePresses::isSecond(const QQuickItem *item)
{
    m_now.item = item;
    const int interval = QGuiApplication::styleHints()->mouseDoubleClickInterval();
    return m_last.type == m_now.type && m_last.key == m_now.key
        && (m_now.type == QEvent::KeyPress || m_last.item == item)
        && m_now.time - m_last.time < quint64(interval);
}

bool DoublePresses::eventFilter(QObject *receiver, QEvent *event)
{
    if (!receiver->isWindowType())
        return false;
    Press press{.type = event->type()};
    switch (press.type) {
    case QEvent::ShortcutOverride: // all that comes of a press that a shortcut takes
    case QEvent::KeyPress: {
        const auto &keyPress = static_cast<QKeyEvent &>(*event);
        if (keyPress.isAutoRepeat())
            return false;
        // A key can arrive as ShortcutOverride and then as KeyPress, with one timestamp. Counted
        // twice, it would be its own second press.
        if (keyPress.key() == m_now.key && keyPress.timestamp() == m_now.time)
            return false; // the same press
        press.type = QEvent::KeyPress;
        press.key = keyPress.key();
        break;
    }
    case QEvent::MouseButtonPress:
    case QEvent::TouchBegin:
        break;
    default:
        return false;
    }
    press.time = static_cast<QInputEvent *>(event)->timestamp();
    m_last = std::exchange(m_now, press);
    return false;
}
