#pragma once

#include <QCoroTask>
#include <QStringList>

// What is saved on this device and in no account.
struct OnlyHere
{
    int count = 0;
    bool canUpload = false; // some of it
    QStringList switchedOff; // the titles of the switches that keep something from syncing
    bool isUnsure = false; // the account did not answer, which may have lost more since
};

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
    // Why no later sync carries anything until the user has done something about it; else empty.
    virtual QString blockage() const { return {}; }
    // Asks the account. Throws StoreError.
    virtual QCoro::Task<OnlyHere> onlyHere() { co_return OnlyHere(); }
    // Sends that as well as all else, also what the account has lost. Answers why something stays
    // here, or an empty text.
    virtual QCoro::Task<QString> upload() { co_return QString(); }
    // The same, and what this device has goes over everything that its password does not open.
    virtual QCoro::Task<bool> replaceClosed() { co_return false; }
};
