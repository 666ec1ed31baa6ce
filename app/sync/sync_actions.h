#pragma once

#include "ui/engine_objects.h"

#include <QCoroTask>

class CloudSync;
struct UiHolders;

// What the buttons of the sync pages ask the user before they do it.
class SyncActions : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    SyncActions(CloudSync &sync, UiHolders &ui);
    static SyncActions *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SyncActions>(engine);
    }

    Q_INVOKABLE void disableSync();
    Q_INVOKABLE void replaceClosed();
    // Warns, and lets the user prove who they are before the new password.
    Q_INVOKABLE void runSyncKeyReset();

private:
    QCoro::Task<void> askAndDisable();
    QCoro::Task<void> askAndReplace();
    QCoro::Task<void> askAndReset();

    CloudSync &m_sync;
    UiHolders &m_ui;
};
