#pragma once

#include "account/account_form.h"
#include "account/device_sessions.h"

#include <QVariant>

// For views: maps with id, name, lastActive, isCurrent and iconName.
QVariantList describeDevices(const QList<DeviceLogin> &devices);

// The devices on which the user is signed in, and the ends of their logins.
class DeviceList : public AccountForm
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QVariantList devices READ devices NOTIFY devicesChanged)
    // Until the service has told, nobody knows which there are.
    Q_PROPERTY(bool isKnown READ isKnown NOTIFY devicesChanged)
    Q_PROPERTY(bool hasOthers READ hasOthers NOTIFY devicesChanged)

public:
    using AccountForm::AccountForm;

    QVariantList devices() const { return m_devices; }
    bool isKnown() const { return m_isKnown; }
    // Signed in now or before.
    bool hasOthers() const { return m_hasOthers; }

    Q_INVOKABLE void loadSessions();
    // They ask first. The last one ends with done().
    Q_INVOKABLE void signOutDevice(const QString &id, const QString &name);
    Q_INVOKABLE void signOutOtherDevices();
    Q_INVOKABLE void signOutThisDevice();

Q_SIGNALS:
    void devicesChanged();

private:
    QCoro::Task<void> load();
    QCoro::Task<void> end(QString id, QString name);
    QCoro::Task<void> endOthers();
    QCoro::Task<void> endThis();
    QCoro::Task<bool> confirm(QString title, QString text, QString action);
    void announce(const QString &text) const;

    QVariantList m_devices;
    bool m_isKnown = false;
    bool m_hasOthers = false;
};
