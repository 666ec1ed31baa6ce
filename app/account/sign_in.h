#pragma once

#include "account/account_form.h"
#include "account/device_sessions.h"

#include <QVariant>

class HeldSession;

// The way to a session: the mailed code, the authenticator's code where the user has one, and a
// place among the user's devices. Only its end signs the user in. Leaving it on the way has changed
// nothing on this device.
class SignIn : public AccountForm
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Step step READ step NOTIFY stepChanged)
    Q_PROPERTY(QString email READ email NOTIFY stepChanged)
    Q_PROPERTY(QString emailError READ emailError NOTIFY stepChanged)
    Q_PROPERTY(QVariantList devices READ devices NOTIFY stepChanged)

public:
    enum Step { Email, Code, SecondFactor, Devices };
    Q_ENUM(Step)

    using AccountForm::AccountForm;

    Step step() const { return m_step; }
    QString email() const { return m_email; }
    QString emailError() const { return m_emailError; } // of the field
    // Those of which one has to go first; see describeDevices().
    QVariantList devices() const { return m_devices; }

    Q_INVOKABLE void sendCode(const QString &email);
    Q_INVOKABLE void resendCode();
    // Of the mail or of the authenticator, as the step says.
    Q_INVOKABLE void submitCode(const QString &code);
    Q_INVOKABLE void endDevice(const QString &id);
    // To the first step, also while something is under way.
    Q_INVOKABLE void startAnew();

Q_SIGNALS:
    void stepChanged();

private:
    QCoro::Task<void> verify(QString code);
    QCoro::Task<void> verifySecondFactor(QString code);
    QCoro::Task<void> complete();
    QCoro::Task<bool> mayBringData(QString userId);
    QCoro::Task<void> join();
    QCoro::Task<void> makeRoom(QString deviceId);
    // Awaits a step of the present attempt; one that the user has left ends there.
    template <typename T> QCoro::Task<T> still(QCoro::Task<T> task);
    void holdSession();
    void setStep(Step step);

    Step m_step = Email;
    QString m_email;
    QString m_emailError;
    QVariantList m_devices;
    std::shared_ptr<HeldSession> m_held;
    bool m_isEndedWithProgram = false;
};
