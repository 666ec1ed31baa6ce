#pragma once

#include "account/account_form.h"

#include <QVariant>

struct TotpEnrolment;

// Whether signing in also takes the code of an authenticator app, and the switch for that.
class TwoFactor : public AccountForm
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(State state READ state NOTIFY stateChanged)

public:
    // Unknown until the service has told; a failure keeps it there.
    enum State { Unknown, Off, On };
    Q_ENUM(State)

    using AccountForm::AccountForm;

    State state() const { return m_state; }

    Q_INVOKABLE void loadMfaFactors();
    // Both open their dialogs themselves.
    Q_INVOKABLE void enableTwoFactor();
    Q_INVOKABLE void disableTwoFactor();

Q_SIGNALS:
    void stateChanged();

private:
    QCoro::Task<void> load();
    QCoro::Task<void> enable();
    QCoro::Task<void> disable();
    QCoro::Task<void> explained(QCoro::Task<void> work, QString failureKey);
    QCoro::Task<bool> ask(QString dialog, QVariantMap properties);
    QCoro::Task<void> removeFactors(QStringList ids);

    State m_state = Unknown;
};

// The check of an authenticator's code in a dialog.
class CodeCheck : public AccountForm
{
    Q_OBJECT
    QML_ELEMENT
    // One of them has to know the code.
    Q_PROPERTY(QStringList factors MEMBER m_factors)

public:
    using AccountForm::AccountForm;

    // Ends with done().
    Q_INVOKABLE void verify(const QString &code);
    // The code is not whole yet.
    Q_INVOKABLE void complain();
    Q_INVOKABLE void copySetupKey(const QString &key);
    // In groups of four, for who has to type it.
    Q_INVOKABLE static QString groupSetupKey(const QString &key);

private:
    QCoro::Task<void> check(QString code);

    QStringList m_factors;
};
