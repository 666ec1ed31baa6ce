#pragma once

#include "platform/local_authenticator.h"
#include "platform/preferences_store.h"
#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QtQml/qqmlregistration.h>

struct StoreHolders;
class SystemSession;
class WindowManager;

// What is known of the app lock.
struct AppLockState
{
    bool isLocked = false;
    bool appLockEnabled = false;
    bool biometricsEnabled = false;
    bool biometricsAvailable = false;

    bool operator==(const AppLockState &) const = default;
};

// How a PIN was judged. Unknown: the key store that keeps the right one does not answer.
enum class PinAnswer { Right, Wrong, Unknown };

// Covers the program until its owner has typed the PIN, proved a finger, or opened the vault with
// its password, which is worth more.
class SecurityProvider : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(bool isCovering READ isCovering NOTIFY changed)
    Q_PROPERTY(bool appLockEnabled READ appLockEnabled NOTIFY changed)
    Q_PROPERTY(bool biometricsEnabled READ biometricsEnabled NOTIFY changed)
    Q_PROPERTY(bool biometricsAvailable READ biometricsAvailable NOTIFY changed)

public:
    // Each service may be missing.
    struct Services
    {
        WindowManager *window = nullptr;
        SystemSession *session = nullptr;
        LocalAuthenticator *authenticator = nullptr;
    };

    SecurityProvider(StoreHolders &store, Services services);
    static SecurityProvider *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SecurityProvider>(engine);
    }

    // Behind the first frame: asks the machine for what only the lock needs.
    void start();

    const AppLockState &state() const { return m_state; }
    // The lock gives way to the page that asks for the master password.
    bool isCovering() const;
    bool appLockEnabled() const { return m_state.appLockEnabled; }
    bool biometricsEnabled() const { return m_state.biometricsEnabled; }
    bool biometricsAvailable() const { return m_state.biometricsAvailable; }

    // What failed, as settled() tells it. A failure has changed nothing.
    struct Failure
    {
        QString key;
        QString reason;
    };
    QCoro::Task<Failure> enableAppLock(QString pin);
    QCoro::Task<Failure> disableAppLock();
    Failure setBiometricsEnabled(bool isEnabled);

    // The right PIN opens the lock. Without any PIN there is nothing to wait for: the lock opens
    // and is switched off.
    QCoro::Task<PinAnswer> verifyPin(QString pin);
    // One check at a time; false also for one that could not be made.
    QCoro::Task<bool> promptBiometrics(QString reason);
    QCoro::Task<bool> authenticateWithBiometrics();

    void lockIfEnabled();
    void unlock();

    // For the lock screen: ends with unlocking or with pinRefused().
    Q_INVOKABLE void submitPin(const QString &pin);
    Q_INVOKABLE void tryBiometrics();
    // The same, but once for each lock: who cancelled the prompt wants to type the PIN.
    Q_INVOKABLE void offerBiometrics();

    // For the settings: each ends with settled().
    Q_INVOKABLE void savePin(const QString &pin, const QString &confirmation);
    Q_INVOKABLE void confirmDisable(const QString &pin);
    // Only who passes the check may change it.
    Q_INVOKABLE void switchBiometrics(bool isEnabled, const QString &reason);

Q_SIGNALS:
    void changed();
    void pinRefused(bool isUnknown);
    // A text key and the technical reason for what failed; both empty when it was done.
    void settled(const QString &errorKey, const QString &reason);

private:
    struct StoredPin
    {
        // Needless: the data that it guards are closed without it.
        enum Place { None, Needless, Here, Unknown };
        Place place = Unknown;
        QString text;
    };

    QCoro::Task<StoredPin> readPin();
    QCoro::Task<void> askForBiometrics();
    QCoro::Task<LocalAuthenticator::Answer> authenticate(QString reason);
    QCoro::Task<void> submit(QString pin);
    QCoro::Task<void> settle(QCoro::Task<Failure> change);
    QCoro::Task<Failure> disableWith(QString pin);
    QCoro::Task<void> switchAfterCheck(bool isEnabled, QString reason);
    Failure save(const QHash<QString, QVariant> &values);
    void watch();
    void setState(const AppLockState &state);

    StoreHolders &m_store;
    const Services m_services;
    AppLockState m_state;
    bool m_isPrompting = false;
    bool m_hasOffered = false;
};
