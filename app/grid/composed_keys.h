#pragma once

#include <QQuickItem>
#include <QtQml/qqmlregistration.h>

// Brings an item without a text of its own what a dead key or an input method composes: Qt gives
// such an item the bare letter.
class ComposedKeys : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QQuickItem *item READ item WRITE setItem REQUIRED)

public:
    using QObject::QObject;

    QQuickItem *item() const { return m_item; }
    void setItem(QQuickItem *item);

protected:
    bool eventFilter(QObject *item, QEvent *event) override;

private:
    QQuickItem *m_item = nullptr;
};
