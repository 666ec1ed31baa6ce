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

// Ends the login of one device. Throws BackendError, also when no row says that it did.
QCoro::Task<void> endDeviceLogin(BackendClient &client, QString deviceRow,
                                 std::chrono::seconds patience = {});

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
    // Whether another device has ended this login. The first question of a run notes the time.
    enum class Login { Live, Ended, EndedForNewVault };
    QCoro::Task<Login> login(BackendClient &client, QString userId);

    // This device first, then the latest.
    QCoro::Task<QList<DeviceLogin>> fetchActiveDevices(BackendClient &client, QString userId);
    // Their rows tell whether that is for a new vault.
    QCoro::Task<void> signOutOtherDevices(BackendClient &client, QString userId, Login reason);

private:
    QCoro::Task<void> write(BackendClient &client, QString userId);

    PreferencesStore &m_preferences;
    const DeviceInformation *m_device;
    bool m_isTimeNoted = false;
};
