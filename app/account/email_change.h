#pragma once

#include "account/account_form.h"

// Moves the account to another address, once its owner is known to sit here: the change counts only
// with a code that was mailed to the new one.
class EmailChange : public AccountForm
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString newEmail READ newEmail NOTIFY addressChanged)
    Q_PROPERTY(QString addressError READ addressError NOTIFY addressChanged)

public:
    using AccountForm::AccountForm;

    QString newEmail() const { return m_newEmail; }
    QString addressError() const { return m_addressError; } // of the field

    Q_INVOKABLE void sendNewEmailOtp(const QString &email);
    Q_INVOKABLE void resendNewEmailOtp();
    // Ends with done().
    Q_INVOKABLE void verifyNewEmailOtp(const QString &code);

Q_SIGNALS:
    void addressChanged();

private:
    QString validateNewEmail(const QString &email) const;
    QCoro::Task<void> send();
    QCoro::Task<void> verify(QString code);

    QString m_newEmail;
    QString m_addressError;
};
