#include "ui/snack_bar.h"

SnackBar::SnackBar(QObject *parent)
    : QObject(parent)
{
    m_timer.setSingleShot(true);
    m_timer.setInterval(4000);
    connect(&m_timer, &QTimer::timeout, this, &SnackBar::hide);
}

void SnackBar::show(const QString &text, Kind kind)
{
    m_text = text;
    m_kind = kind;
    m_visible = true;
    if (!m_held && !m_suspended)
        m_timer.start();
    Q_EMIT changed();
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
