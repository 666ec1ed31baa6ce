/*
 * While raised, keeps the window's focus inside the cover and silences what lies outside. Raising
 * hooks into the window's focus signal, its events and the accessibility observers; focus that
 * lands below is remembered and taken back. Lowering undoes the hooks and returns the focus to the
 * item remembered last.
 */
#include "shell/lock/lock_shield.h"

#include "shell/lock/silenced_items.h"

#include <QQuickWindow>

LockShield::~LockShield()
{
    // The shield may go while still raised, and Qt keeps a plain pointer to the observer. The
    // event filter and the connection end with the object itself.
    QAccessible::removeActivationObserver(this);
    SilencedItems::end();
}

void LockShield::setRaised(bool isRaised)
{
    if (std::exchange(m_isRaised, isRaised) == isRaised)
        return;
    if (isRaised)
        raise();
    else
        lower();
    Q_EMIT raisedChanged();
}

bool LockShield::isBelow(const QQuickItem *item) const
{
    // Null is not below, so a window without a focused item is left alone.
    return item && item != m_cover && !(m_cover && m_cover->isAncestorOf(item));
}

void LockShield::raise()
{
    m_window = window();
    if (!m_window || !m_cover)
        return;
    connect(m_window, &QQuickWindow::activeFocusItemChanged, this, &LockShield::noteFocus);
    m_window->installEventFilter(this);
    takeFocus();
    SilencedItems::begin(*m_window, *m_cover);
    QAccessible::installActivationObserver(this);
}

void LockShield::accessibilityActiveChanged(bool isActive)
{
    if (isActive && m_window && m_cover)
        SilencedItems::begin(*m_window, *m_cover);
}

void LockShield::noteFocus()
{
    QQuickItem *focused = m_window->activeFocusItem();
    if (!isBelow(focused))
        return;
    if (focused != m_window->contentItem())
        m_focusBelow = focused;
    // Later: whoever took the focus may still be about to hand it on.
    QMetaObject::invokeMethod(this, &LockShield::takeFocus, Qt::QueuedConnection);
}

void LockShield::takeFocus()
{
    // Asks everything anew, because a queued call may arrive after the lowering or when the focus
    // is back in the cover.
    if (m_isRaised && m_window && m_cover && isBelow(m_window->activeFocusItem()))
        m_cover->forceActiveFocus(Qt::PopupFocusReason);
}

// No key goes astray in the moment between.
bool LockShield::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::ShortcutOverride || event->type() == QEvent::KeyPress
        || event->type() == QEvent::InputMethod)
        takeFocus();
    // The key goes on its way, now to the item focused in the cover.
    return false;
}

void LockShield::lower()
{
    if (m_window) {
        disconnect(m_window, nullptr, this, nullptr);
        m_window->removeEventFilter(this);
    }
    QAccessible::removeActivationObserver(this);
    SilencedItems::end();
    // Behind the cover's own closing, which moves the focus too.
    if (QQuickItem *item = std::exchange(m_focusBelow, nullptr)) {
        // The item may have been hidden during the lock. If it is destroyed before the call
        // arrives, Qt drops the call, since the item is its context.
        const auto giveBack = [item] {
            if (item->isVisible())
                item->forceActiveFocus(Qt::PopupFocusReason);
        };
        QMetaObject::invokeMethod(item, giveBack, Qt::QueuedConnection);
    }
}
