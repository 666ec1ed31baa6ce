/*
 * Compares each key press with the last release and passes on a marked copy where the two are one
 * repeat. m_isRepeat carries the result to the Shortcut event that may follow, which tells nothing
 * of repeats itself. Such an event is swallowed if its shortcut has autoRepeat off.
 */
#include "ui/held_keys.h"

#include <QGuiApplication>
#include <QKeyEvent>

HeldKeys::HeldKeys(QObject *parent)
    : QObject(parent)
{
    qGuiApp->installEventFilter(this);
}

static bool handOnAsRepeat(QObject *window, QKeyEvent &press)
{
    // The repeat flag can only be set when a key event is built, hence the copy.
    QKeyEvent repeat(press.type(), press.key(), press.modifiers(), press.nativeScanCode(),
                     press.nativeVirtualKey(), press.nativeModifiers(), press.text(), true,
                     quint16(press.count()));
    repeat.setTimestamp(press.timestamp());
    QCoreApplication::sendEvent(window, &repeat);
    // Whoever sent the original reads the acceptance from it, not from the copy.
    press.setAccepted(repeat.isAccepted());
    return true;
}

bool HeldKeys::eventFilter(QObject *receiver, QEvent *event)
{
    // This is no key event, and was sent for what Qt takes for a fresh press.
    if (event->type() == QEvent::Shortcut)
        return m_isRepeat && receiver->property("autoRepeat") == QVariant(false);
    if (!receiver->isWindowType())
        return false;
    switch (event->type()) {
    case QEvent::KeyRelease: {
        const auto &release = static_cast<QKeyEvent &>(*event);
        m_releasedKey = release.key();
        m_releasedAt = release.timestamp();
        return false;
    }
    case QEvent::ShortcutOverride:
    case QEvent::KeyPress: {
        auto &press = static_cast<QKeyEvent &>(*event);
        const bool isMarked = press.isAutoRepeat();
        // A release at 5000 and a press of the same key at 5000 are a repeat; a press at 5120 is
        // fresh.
        m_isRepeat = isMarked
            || (m_releasedAt != 0 && press.key() == m_releasedKey
                && press.timestamp() == m_releasedAt);
        // The copy passes this filter too. Being marked, it goes through and is not copied again.
        return m_isRepeat && !isMarked && handOnAsRepeat(receiver, press);
    }
    default:
        return false;
    }
}
