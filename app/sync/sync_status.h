#pragma once

#include <QDateTime>
#include <QObject>
#include <QVariantList>
#include <QtQml/qqmlregistration.h>

// How it stands with the sync, for all views that say so.
class SyncStatus
{
    Q_GADGET
    QML_VALUE_TYPE(syncStatus)
    Q_PROPERTY(bool isSyncing READ isSyncing)
    Q_PROPERTY(bool isDone READ isDone)
    Q_PROPERTY(bool hasFailed READ hasFailed)
    Q_PROPERTY(bool isOn MEMBER isOn)
    Q_PROPERTY(bool isSetupDismissed MEMBER isSetupDismissed)
    Q_PROPERTY(bool hasCloudData MEMBER hasCloudData)
    Q_PROPERTY(bool isOffline MEMBER isOffline)
    Q_PROPERTY(bool hasOtherPassword MEMBER hasOtherPassword)
    Q_PROPERTY(bool isHalfEmptied MEMBER isHalfEmptied)
    Q_PROPERTY(bool hasWaiting MEMBER hasWaiting)
    Q_PROPERTY(int missingCount MEMBER missingCount)
    Q_PROPERTY(int closedCount MEMBER closedCount)
    Q_PROPERTY(QVariantList problems MEMBER problems)
    Q_PROPERTY(QString errorText MEMBER errorText)
    Q_PROPERTY(QDateTime lastSync MEMBER lastSync)

public:
    enum Phase { Idle, Syncing, Success, Error };
    bool isSyncing() const { return phase == Syncing; }
    bool isDone() const { return phase == Success; }
    bool hasFailed() const { return phase == Error; }

    Phase phase = Idle;
    bool isOn = false; // a password is held, and the user has not switched it off here
    bool isSetupDismissed = false; // nobody asks to set it up any more
    bool hasCloudData = false; // that wait for their password; see checkCloudData()
    bool isOffline = false; // the account did not answer
    bool hasOtherPassword = false; // the account has another one than this device
    bool isHalfEmptied = false; // and that is none, since a new vault was begun and not finished
    bool hasWaiting = false; // changes that the account does not have
    int missingCount = 0; // entries whose removal waits for an answer
    int closedCount = 0; // of the problems, those that this password does not open
    QVariantList problems; // objects with name and reason
    QString errorText;
    QDateTime lastSync; // that came to its end; invalid before

    bool operator==(const SyncStatus &) const = default;
};
