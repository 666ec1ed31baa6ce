/*
 * Shows a view the devices on which the user is signed in, and ends their logins. The invokable
 * methods hand a coroutine to run() and return at once. Those that end a login ask in a dialog
 * first and leave everything as it is when the user declines. Afterwards the list is loaded again,
 * except after signing out here, which ends with done().
 */
#include "account/device_list.h"

#include "account/auth_session_controller.h"
#include "flow/flow.h"
#include "ui/ui_holders.h"

#include <QDateTime>
#include <QLocale>

using namespace Qt::StringLiterals;

// A text that is no ISO date, also an empty one, is shown as it came. 2024-05-01T10:00:00Z becomes
// "May 01, 2024 · 12:00" on a computer two hours ahead of UTC.
static QString formatLastActive(const QString &text)
{
    const QDateTime time = QDateTime::fromString(text, Qt::ISODateWithMs);
    return time.isValid()
        ? QLocale(QLocale::English).toString(time.toLocalTime(), u"MMM dd, yyyy · HH:mm"_s)
        : text;
}

static QString deviceIconForName(const QString &name)
{
    static const std::pair<QLatin1StringView, QString> icons[]
        = {{"windows"_L1, u"computer"_s},
           {"mac"_L1, u"phone_iphone"_s},
           {"ios"_L1, u"phone_iphone"_s},
           {"android"_L1, u"phone_android"_s},
           {"linux"_L1, u"developer_board"_s}};
    // The first word that is found decides, so the order of the table counts: "Windows 11
    // (linux-box)" gets the icon of windows.
    for (const auto &[word, icon] : icons) {
        if (name.contains(word, Qt::CaseInsensitive))
            return icon;
    }
    return u"devices"_s;
}

// The icon is chosen by the name as stored, not by the one shown: a device without a name appears
// as "Device PC" with the devices icon.
QVariantList describeDevices(const QList<DeviceLogin> &devices)
{
    QVariantList described;
    for (const DeviceLogin &device : devices)
        described.append(
            QVariantMap{{u"id"_s, device.id},
                        {u"name"_s, device.name.isEmpty() ? u"Device PC"_s : device.name},
                        {u"lastActive"_s, u"Last Active: "_s + formatLastActive(device.lastActive)},
                        {u"isCurrent"_s, device.isCurrent},
                        {u"iconName"_s, deviceIconForName(device.name)}});
    return described;
}

// Whoever has lost a computer has to know what this does for it, and what it cannot do.
static const QString lockingText
    = u"What is saved there stays there. It locks when the device is next online, and opens only "
      "with the master password that is in use there. Without a master password it cannot be "
      "locked: then only the login of that computer protects it."_s;

void DeviceList::announce(const QString &text) const
{
    account().ui().snackBar.show(text, SnackBar::Success);
}

QCoro::Task<bool> DeviceList::confirm(QString title, QString text, QString action)
{
    return account().ui().dialogs.confirm(title, text, action, DialogAction::Destructive);
}

void DeviceList::loadSessions()
{
    run([this] { return load(); });
}

QCoro::Task<void> DeviceList::load()
{
    AuthSessionController &user = account();
    const QList<DeviceLogin> devices = co_await whileAlive(
        this, user.devices().fetchActiveDevices(user.client(), user.userId()));
    // Asked separately, because the list leaves out devices whose login has ended, and they count
    // here. Members change only after both answers are in, so a failure of either leaves the
    // earlier list and isKnown as they were.
    m_hasOthers
        = co_await whileAlive(this, user.devices().hasOtherDevices(user.client(), user.userId()));
    m_devices = describeDevices(devices);
    m_isKnown = true;
    Q_EMIT devicesChanged();
}

void DeviceList::signOutDevice(const QString &id, const QString &name)
{
    run([this, id, name] { return end(id, name); });
}

// The texts are taken by value: the coroutine waits for the dialog and the service, long after the
// references given to signOutDevice() may have gone.
QCoro::Task<void> DeviceList::end(QString id, QString name)
{
    const QString text
        = u"This will terminate the active login session on \"%1\".\n\n"_s.arg(name) + lockingText;
    const bool isWanted
        = co_await whileAlive(this, confirm(u"Sign Out of Device?"_s, text, u"Sign Out"_s));
    if (!isWanted)
        co_return;
    co_await whileAlive(this, account().lockDevice(id));
    announce(u"Successfully signed out of \"%1\"."_s.arg(name));
    // The login has ended by now. If this fails, only the list shown is out of date.
    co_await whileAlive(this, load());
}

void DeviceList::signOutOtherDevices()
{
    run([this] { return endOthers(); });
}

QCoro::Task<void> DeviceList::endOthers()
{
    const QString text = u"This will terminate all other active login sessions. You will remain "
                         "signed in on this current device.\n\n"_s
        + lockingText;
    const bool isWanted = co_await whileAlive(
        this, confirm(u"Sign Out of Other Devices?"_s, text, u"Sign Out Others"_s));
    if (!isWanted)
        co_return;
    const QString error = co_await whileAlive(this, account().lockOtherDevices());
    // This error comes back as a text instead of an exception. Throwing it skips the success
    // message and lets it leave the coroutine the way a failed request in load() does.
    if (!error.isEmpty())
        throw BackendError(BackendError::Refused, error);
    announce(u"Successfully signed out of all other devices."_s);
    co_await whileAlive(this, load());
}

void DeviceList::signOutThisDevice()
{
    run([this] { return endThis(); });
}

QCoro::Task<void> DeviceList::endThis()
{
    const QString text = u"This will sign you out of this application and clear your local sync "
                         "settings. What is saved on this device stays. Proceed?"_s;
    const bool isWanted
        = co_await whileAlive(this, confirm(u"Sign Out of App?"_s, text, u"Sign Out"_s));
    if (!isWanted)
        co_return;
    const bool hasAnswered = co_await whileAlive(this, account().signOut());
    // No answer is not treated as a failure: the user gets a different message, and done() follows
    // in both cases.
    if (hasAnswered)
        announce(u"Successfully signed out of this device."_s);
    else
        account().ui().snackBar.show(translate(u"account_signed_out_unanswered"_s));
    Q_EMIT done();
}
