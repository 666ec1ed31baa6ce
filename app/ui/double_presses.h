#pragma once

#include "ui/engine_objects.h"

#include <QEvent>
#include <QQuickItem>
#include <QtQml/qqmlregistration.h>

// Tells the second press of a double one, by mouse or key, which was meant for what the first has
// already done. It hears of presses as an event filter of the application.
class DoublePresses : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    explicit DoublePresses(QObject *parent)
        : QObject(parent)
    { }
    static DoublePresses *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<DoublePresses>(engine);
    }

    // While a press is handled. `item` may be a group, whose next member comes beneath the mouse
    // when the clicked one goes. A key has no place: its first press may have gone to a dialog that
    // it has closed.
    Q_INVOKABLE bool isSecond(const QQuickItem *item);

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;

private:
    struct Press
    {
        QEvent::Type type = QEvent::None;
        int key = 0;
        quint64 time = 0;
        const QQuickItem *item = nullptr; // only to compare: it may be gone
    };

    Press m_last;
    Press m_now;
};
