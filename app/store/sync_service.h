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
    virtual QString password() const { return {}; }
    // Comes back when nothing is written any more.
    virtual QCoro::Task<void> stop() { co_return; }

    // The user wants this device to sync; until then it stays as it was switched off.
    virtual void switchOn() { }
    // Answers whether the account has everything now.
    virtual QCoro::Task<bool> syncNow() { co_return false; }
    // The same, and what this device has goes over everything that its password does not open.
    virtual QCoro::Task<bool> replaceClosed() { co_return false; }
};
