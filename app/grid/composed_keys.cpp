/*
 * Turns text that an input method commits into a key press without a known key and sends it to the
 * item's window, which hands it to the item with the focus.
 */
#include "grid/composed_keys.h"

#include <QQuickWindow>

void ComposedKeys::setItem(QQuickItem *item)
{
    m_item = item;
    item->setFlag(QQuickItem::ItemAcceptsInputMethod);
    item->installEventFilter(this);
}

bool ComposedKeys::eventFilter(QObject *, QEvent *event)
{
    if (event->type() != QEvent::InputMethod)
        return false;
    const QString text = static_cast<QInputMethodEvent *>(event)->commitString();
    if (!text.isEmpty()) {
        QKeyEvent key(QEvent::KeyPress, Qt::Key_unknown, Qt::NoModifier, text);
        QCoreApplication::sendEvent(m_item->window(), &key);
    }
    // Also swallows events that commit nothing, as those of a composition under way.
    return true;
}
