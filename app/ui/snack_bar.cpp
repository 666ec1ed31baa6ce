#include "ui/snack_bar.h"

SnackBar::SnackBar(QObject *parent)
    : QObject(parent)
{
    m_timer.setSingleShot(true);
    connect(&m_timer, &QTimer::timeout, this, &SnackBar::hide);
}

void SnackBar::show(const QString &text, Kind kind)
{
    m_text = text;
    m_detail.clear();
    m_actionText.clear();
    m_action = {};
    m_kind = kind;
    m_visible = true;
    m_timer.setInterval(usualTime);
    if (!m_held && !m_suspended)
        m_timer.start();
    Q_EMIT changed();
}

void SnackBar::showWithAction(const QString &text, const QString &detail, const QString &actionText,
                              const QJSValue &action)
{
    showWithAction(text, Success, actionText, [action] { action.call(); });
    m_detail = detail;
    Q_EMIT changed();
}

void SnackBar::showWithAction(const QString &text, Kind kind, const QString &actionText,
                              std::function<void()> action, std::chrono::seconds time)
{
    show(text, kind);
    m_timer.setInterval(time);
    m_actionText = actionText;
    m_action = std::move(action);
    Q_EMIT changed();
}

void SnackBar::act()
{
    const auto action = m_action;
    hide();
    if (action)
        action();
}

void SnackBar::hide()
{
    m_timer.stop();
    m_visible = false;
    m_held = false;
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
    if (suspended)
        m_timer.stop();
    else if (m_visible)
        m_timer.start();
    Q_EMIT changed();
}

void SnackBar::setFooter(QQuickItem *footer)
{
    if (m_footer == footer)
        return;
    if (m_footer)
        disconnect(m_footer, nullptr, this, nullptr);
    m_footer = footer;
    if (footer)
        connect(footer, &QObject::destroyed, this, &SnackBar::changed);
    Q_EMIT changed();
}
