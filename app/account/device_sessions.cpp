/*
 * Keeps a row for each pair of device and user in active_devices, and reads from it who is signed
 * in. Ending a login keeps the row and sets is_login to false; the device concerned finds out when
 * isLoginLive() reads its own row. The id from rowOf() ties the methods together, since it tells
 * this device from the others. Queries name no user: they act for the signed-in one and leave it
 * to the service which rows that user reaches.
 */
#include "account/device_sessions.h"

#include "account/account_log.h"
#include "account/auth_requests.h"
#include "platform/device_information.h"
#include "platform/preferences_store.h"
#include "store/file/sync_columns.h"

#include <QUuid>

using namespace Qt::StringLiterals;

static const QString deviceIdKey = u"sync_device_id"_s;
static const QString computerKey = u"device_computer"_s;

static TableRows rows()
{
    return TableRows(u"active_devices"_s);
}

static BackendError notInTheList()
{
    return {BackendError::Refused, u"The device is no longer in your list."_s};
}

QCoro::Task<QJsonObject> endDeviceLogin(BackendClient &client, QString deviceRow,
                                        std::chrono::seconds patience)
{
    TableRows device = rows();
    device.equal(u"id"_s, deviceRow).patience = patience;
    const QJsonObject ended{{u"is_login"_s, false}};
    const QJsonArray changed = co_await client.update(ActFor::User, device, ended);
    // An update that matches no row is answered with an empty list, so this is the only sign that
    // the row is gone.
    if (changed.isEmpty())
        throw notInTheList();
    co_return changed.first().toObject();
}

QCoro::Task<void> signOutDevice(BackendClient &client, QString deviceRow)
{
    // The row has to come first, because its answer names the session to end. write() sets no
    // session_id, so it can be empty; then only the row changes.
    const QJsonObject row = co_await endDeviceLogin(client, deviceRow);
    AuthRequests requests(client);
    const QString session = row["session_id"_L1].toString();
    if (!session.isEmpty())
        co_await requests.signOutDevices(session);
}

DeviceSessions::DeviceSessions(PreferencesStore &preferences, const DeviceInformation *device)
    : m_preferences(preferences)
    , m_device(device)
{ }

// The row's id is computed anew on each call. A version 5 UUID depends only on its two inputs, so
// the same device and user get the same row again, and a second user on this device gets another.
QString DeviceSessions::rowOf(const QString &userId) const
{
    QUuid device(m_preferences.value(deviceIdKey).toString());
    // A missing or unreadable id parses as null and is replaced by a random one. When that cannot
    // be stored, this call still goes on with it.
    if (device.isNull()) {
        device = QUuid::createUuid();
        const QString id = device.toString(QUuid::WithoutBraces);
        if (const QString error = m_preferences.store(deviceIdKey, id); !error.isEmpty())
            qCWarning(accountLog, "Storing the device's id failed: %ls", qUtf16Printable(error));
    }
    // Two computers are two devices, also where one has a copy of the other's home.
    const QUuid here
        = QUuid::createUuidV5(device, QString::fromLatin1(QSysInfo::machineUniqueId()));
    // The first computer to get here is remembered and keeps the plain id. Where a home with id X
    // is copied from computer A to B, B finds A's mark, which differs from its own, and uses the
    // id derived from X and B. The mark is not overwritten, so B arrives at the same id next time.
    const QUuid first(m_preferences.value(computerKey).toString());
    if (first.isNull())
        m_preferences.store(computerKey, here.toString(QUuid::WithoutBraces));
    else if (first != here)
        device = here;
    return QUuid::createUuidV5(device, userId).toString(QUuid::WithoutBraces);
}

QString DeviceSessions::deviceName() const
{
    if (!m_device)
        return u"Desktop PC"_s;
    const QString name = m_device->computerName();
    // The system's name is included in both cases, as deviceIconForName() looks for it: "Windows
    // 11 (OFFICE)", or just "Windows 11".
    return name.isEmpty() ? m_device->systemName() : u"%1 (%2)"_s.arg(m_device->systemName(), name);
}

QCoro::Task<void> DeviceSessions::write(BackendClient &client, QString userId)
{
    const QJsonObject row{{u"id"_s, rowOf(userId)},
                          {u"user_id"_s, userId},
                          {u"device_name"_s, deviceName()},
                          {u"last_active"_s, nowText()},
                          {u"is_login"_s, true}};
    const TableRows into = rows();
    // An upsert, so that a device that signs in again revives its old row instead of adding a
    // second one with the same id.
    co_await client.upsert(ActFor::User, into, row);
    m_isTimeNoted = true;
}

QCoro::Task<bool> DeviceSessions::registerDeviceSession(BackendClient &client, QString userId)
{
    const QList<DeviceLogin> devices = co_await fetchActiveDevices(client, userId);
    // fetchActiveDevices() puts this device first, so one look is enough. With five devices in the
    // list, one that is among them may register again, while a new one is refused; with four, the
    // new one gets in.
    const bool isKnown = !devices.isEmpty() && devices.first().isCurrent;
    if (!isKnown && devices.size() >= mostDevices)
        co_return false;
    co_await write(client, userId);
    co_return true;
}

QCoro::Task<bool> DeviceSessions::isLoginLive(BackendClient &client, QString userId)
{
    TableRows own = rows();
    own.equal(u"id"_s, rowOf(userId)).columns = u"id,is_login"_s;
    const QJsonArray found = co_await client.select(ActFor::User, own);
    // Only a plain false ends the login. A null or missing is_login counts as signed in, here as
    // in fetchActiveDevices().
    if (!found.isEmpty() && !found[0]["is_login"_L1].toBool(true))
        co_return false;
    if (found.isEmpty()) {
        co_await write(client, userId);
    } else if (!m_isTimeNoted) {
        // Nothing else: another device may be ending this login right now.
        own.equal(u"is_login"_s, u"true"_s);
        const QJsonObject time{{u"last_active"_s, nowText()}};
        // The same filter now also demands is_login = true. If the login was ended since the
        // select above, this matches no row, and write(), which would sign the device in again, is
        // not used.
        co_await client.update(ActFor::User, own, time);
        m_isTimeNoted = true;
    }
    co_return true;
}

QCoro::Task<QList<DeviceLogin>> DeviceSessions::fetchActiveDevices(BackendClient &client,
                                                                   QString userId)
{
    TableRows all = rows();
    all.order = u"last_active.desc.nullslast"_s;
    const QJsonArray found = co_await client.select(ActFor::User, all);
    QList<DeviceLogin> devices;
    for (const QJsonValue row : found) {
        const QString id = row["id"_L1].toString();
        const bool isCurrent = id == rowOf(userId);
        // Rows arrive latest first, those without a time last. Inserting at 0 lifts this device to
        // the front and appending keeps the order of the others: A, this one, B becomes this one,
        // A, B.
        if (row["is_login"_L1].toBool(true))
            devices.insert(isCurrent ? 0 : devices.size(),
                           {id, row["device_name"_L1].toString(), row["last_active"_L1].toString(),
                            isCurrent});
    }
    co_return devices;
}

QCoro::Task<bool> DeviceSessions::hasOtherDevices(BackendClient &client, QString userId)
{
    TableRows other = rows();
    other.notEqual(u"id"_s, rowOf(userId)).limit = 1;
    const QJsonArray found = co_await client.select(ActFor::User, other);
    co_return !found.isEmpty();
}

QCoro::Task<void> DeviceSessions::endOtherLogins(BackendClient &client, QString userId)
{
    TableRows others = rows();
    others.notEqual(u"id"_s, rowOf(userId));
    const QJsonObject ended{{u"is_login"_s, false}};
    const QJsonArray changed = co_await client.update(ActFor::User, others, ended);
    // Rows whose login had already ended match as well, so an empty answer means that no other row
    // was reached. That is fine when there is none, and an error when some are left.
    if (!changed.isEmpty())
        co_return;
    const bool areOthersLeft = co_await hasOtherDevices(client, userId);
    if (areOthersLeft)
        throw notInTheList();
}
