/*
 * Filters a window's events and swallows a press that completes a double click, along with the
 * double-click event and the release that follow it. A call to dropFrom arms the filter for the
 * next press only, and a key pressed in between lets that press through.
 */
#include "ui/second_click.h"

#include <QGuiApplication>
#include <QMouseEvent>
#include <QStyleHints>

SecondClick::SecondClick(QWindow &window)
    : QObject(&window)
{
    window.installEventFilter(this);
}

void SecondClick::dropFrom(QWindow &window)
{
    auto *click = window.findChild<SecondClick *>(QString(), Qt::FindDirectChildrenOnly);
    if (!click)
        click = new SecondClick(window);
    click->m_isExpected = true;
}

// The flag alone also comes with a quick click elsewhere, when the mouse's way there was left out.
bool SecondClick::isSecond(const QMouseEvent &press) const
{
    const int nearby = QGuiApplication::styleHints()->mouseDoubleClickDistance();
    // With a distance of 5, a press 6 to the right and 3 down is 9 away and counts, as the limit
    // is 10; one 12 to the right does not. Without an earlier press the flag decides alone.
    return press.flags() & Qt::MouseEventCreatedDoubleClick
        && (!m_lastPress
            || (press.globalPosition() - *m_lastPress).manhattanLength() <= 2 * nearby);
}

bool SecondClick::eventFilter(QObject *, QEvent *event)
{
    switch (event->type()) {
    case QEvent::MouseButtonPress: {
        const auto &press = static_cast<QMouseEvent &>(*event);
        const bool isExpected = std::exchange(m_isExpected, false);
        // Each press uses up both flags, dropped or not. The exchange stands first so that &&
        // cannot skip the reset.
        m_isDropping = !std::exchange(m_hasTyped, false) && isExpected && isSecond(press);
        m_lastPress = press.globalPosition();
        return m_isDropping;
    }
    case QEvent::KeyPress:
        m_hasTyped = true;
        return false;
    case QEvent::MouseButtonDblClick:
        return m_isDropping;
    case QEvent::MouseButtonRelease:
        return std::exchange(m_isDropping, false);
    default:
        return false;
    }
}
