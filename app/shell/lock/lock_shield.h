#pragma once

#include <QAccessible>
#include <QPointer>
#include <QQuickItem>
#include <QtQml/qqmlregistration.h>

class QQuickWindow;

// Keeps keyboard and screen readers with the lock screen while that covers the window. What lies
// below may go on, open dialogs and ask for the focus; it gets that after the unlock.
class LockShield : public QQuickItem, private QAccessible::ActivationObserver
{
    Q_OBJECT
    QML_ELEMENT
    // The item with all that may be used while the program is locked.
    Q_PROPERTY(QQuickItem *cover MEMBER m_cover)
    Q_PROPERTY(bool raised READ isRaised WRITE setRaised NOTIFY raisedChanged)

public:
    using QQuickItem::QQuickItem;
    ~LockShield() override;

    bool isRaised() const { return m_isRaised; }
    void setRaised(bool isRaised);

    bool eventFilter(QObject *object, QEvent *event) override;

Q_SIGNALS:
    void raisedChanged();

private:
    // A screen reader may also be started while the program is locked.
    void accessibilityActiveChanged(bool isActive) override;
    bool isBelow(const QQuickItem *item) const;
    void raise();
    void lower();
    void noteFocus();
    void takeFocus();

    QPointer<QQuickItem> m_cover;
    QPointer<QQuickWindow> m_window;
    QPointer<QQuickItem> m_focusBelow;
    bool m_isRaised = false;
};
