#pragma once

#include <QCoroTask>
#include <QString>

// Carries what the user saved to the other devices.
class SyncService
{
public:
    virtual ~SyncService() = default;
    // Something was saved or deleted on this device.
    virtual void notifyLocalChange() = 0;
    // The master password, under which the data travel; empty to forget it.
    virtual void setPassword(const QString &) { }
    // Comes back when nothing is written any more.
    virtual QCoro::Task<void> stop() { co_return; }
};
