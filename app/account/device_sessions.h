#pragma once

#include "account/backend_client.h"

class DeviceInformation;
class PreferencesStore;

// A device on which the user is signed in.
struct DeviceLogin
{
    QString id;
    QString name;
    QString lastActive; // as the service wrote it
    bool isCurrent = false;
};

// Takes a device out of the list, and answers its row. Throws BackendError, also when there is
// none.
QCoro::Task<QJsonObject> endDeviceLogin(BackendClient &client, QString deviceRow,
                                        std::chrono::seconds patience = {});
// The same for another device, whose session ends: it locks when it learns of that.
QCoro::Task<void> signOutDevice(BackendClient &client, QString deviceRow);

// The devices of a user, each a row that outlives its login. All that asks the service throws
// BackendError.
class DeviceSessions
{
public:
    static constexpr int mostDevices = 5;

    // Machines without device information are "Desktop PC".
    DeviceSessions(PreferencesStore &preferences, const DeviceInformation *device);

    // This device's row. Two users of it have two, whether of the system or of the account.
    QString rowOf(const QString &userId) const;
    QString deviceName() const;

    // False when as many others are signed in as may be.
    QCoro::Task<bool> registerDeviceSession(BackendClient &client, QString userId);
    // False when another device has ended this login. The first question of a run notes the time.
    QCoro::Task<bool> isLoginLive(BackendClient &client, QString userId);

    // This device first, then the latest.
    QCoro::Task<QList<DeviceLogin>> fetchActiveDevices(BackendClient &client, QString userId);
    // Also one that is out of the list: what is saved there may still be open.
    QCoro::Task<bool> hasOtherDevices(BackendClient &client, QString userId);
    // Takes them out of the list.
    QCoro::Task<void> endOtherLogins(BackendClient &client, QString userId);

private:
    QCoro::Task<void> write(BackendClient &client, QString userId);

    PreferencesStore &m_preferences;
    const DeviceInformation *m_device;
    bool m_isTimeNoted = false;
};
