#pragma once

#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QJSValue>
#include <QPointer>
#include <QtQml/qqmlregistration.h>

#include <functional>

class DialogService;

// Knows the pages and dialogs that hold what was typed and not saved, and asks before it goes. A
// question whose reason has gone, since all was saved meanwhile, goes too: it would stand over a
// page that it does not mean.
class UnsavedForms : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    explicit UnsavedForms(DialogService &dialogs);
    static UnsavedForms *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<UnsavedForms>(engine);
    }

    // For AppPage and ConfirmDialog: the form's hasUnsavedEntries counts as long as it lives.
    Q_INVOKABLE void watch(QObject *form);
    // For views: the function is called unless the user wants to stay.
    Q_INVOKABLE void leave(QObject *form, const QJSValue &function);
    // For the window that closes.
    QCoro::Task<bool> mayLoseAll();

Q_SIGNALS:
    void changed();

private:
    // Null when nothing would be lost.
    using Find = std::function<const QObject *()>;
    QCoro::Task<bool> mayLose(Find find);
    QCoro::Task<void> waitWhileSaving(Find find);
    QCoro::Task<void> askAndLeave(QPointer<QObject> form, QJSValue function);

    DialogService &m_dialogs;
    QList<QPointer<QObject>> m_forms; // the uppermost last
};
