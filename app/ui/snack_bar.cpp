/*
 * Keeps the one message that the window shows and decides when it goes. show() and
 * showWithAction() end in place(), which fills m_message and lets showFor() start the timer; its
 * timeout runs hide(), which brings back a covered message or takes the bar out of sight. Being
 * held or suspended stops that timer and leaves the message as it is.
 */
#include "ui/snack_bar.h"

SnackBar::SnackBar(QObject *parent)
    : QObject(parent)
{
    m_timer.setSingleShot(true);
    connect(&m_timer, &QTimer::timeout, this, &SnackBar::hide);
}

void SnackBar::show(const QString &text, Kind kind)
{
    place({.text = text, .kind = kind});
}

void SnackBar::showWithAction(const QString &text, const QString &detail, const QString &actionText,
                              const QJSValue &action)
{
    place({.text = text,
           .kind = Success,
           .detail = detail,
           .actionText = actionText,
           .action = [action] { action.call(); }});
}

void SnackBar::showWithAction(const QString &text, Kind kind, const QString &actionText,
                              std::function<void()> action, std::chrono::seconds time)
{
    place({.text = text,
           .kind = kind,
           .actionText = actionText,
           .action = std::move(action),
           .time = time});
}

void SnackBar::place(Message message)
{
    // A message with more than the usual four seconds is set aside before it is overwritten; a
    // shorter one is lost.
    if (m_visible && m_message.time > usualTime)
        m_covered.append(std::move(m_message));
    m_message = std::move(message);
    m_message.end = QDeadlineTimer(m_message.time);
    showFor(m_message.time);
}

void SnackBar::showFor(std::chrono::milliseconds time)
{
    m_visible = true;
    m_timer.setInterval(time);
    if (!m_held && !m_suspended)
        m_timer.start();
    Q_EMIT changed();
}

void SnackBar::act()
{
    // Copied first, because hide() may put a covered message into m_message, and run last, so that
    // a message shown by the action is not hidden at once.
    const auto action = m_message.action;
    hide();
    if (action)
        action();
}

void SnackBar::hide()
{
    m_timer.stop();
    m_visible = false;
    m_held = false;
    // The latest one returns first, and those whose time has run out are dropped. One with 1 s
    // left is shown for 4 s, one with 9 s left for 9 s.
    while (!m_covered.isEmpty()) {
        m_message = m_covered.takeLast();
        const std::chrono::milliseconds left(m_message.end.remainingTime());
        if (left.count() > 0)
            return showFor(std::max<std::chrono::milliseconds>(left, usualTime));
    }
    Q_EMIT changed();
}

void SnackBar::setHeld(bool held)
{
    m_held = held;
    if (held)
        m_timer.stop();
    else if (isVisible())
        m_timer.start();
}

void SnackBar::setSuspended(bool suspended)
{
    m_suspended = suspended;
    for (Message &message : m_covered)
        message.end = QDeadlineTimer(message.time);
    if (suspended)
        m_timer.stop();
    else if (m_visible)
        m_timer.start();
    Q_EMIT changed();
}

void SnackBar::stayAbove(QQuickItem *footer)
{
    const QVariant item = QVariant::fromValue(footer);
    m_footers.append(item);
    connect(footer, &QObject::destroyed, this, [this, item] {
        m_footers.removeOne(item);
        Q_EMIT changed();
    });
    Q_EMIT changed();
}
