#pragma once

#include "account/account_form.h"

// Proves that the person at the screen is the one who is signed in: by the code of their
// authenticator or, without one, by a code that is mailed to their present address.
class IdentityCheck : public AccountForm
{
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(Way way READ way NOTIFY wayChanged)
    Q_PROPERTY(QString email READ email NOTIFY wayChanged)

public:
    // Unknown until the service has told; a failure keeps it there.
    enum Way { Unknown, Authenticator, MailedCode };
    Q_ENUM(Way)

    using AccountForm::AccountForm;

    Way way() const { return m_way; }
    QString email() const;

    // Finds the way and, where needed, mails the code. Again after a failure.
    Q_INVOKABLE void checkMfaStatus();
    Q_INVOKABLE void sendOtp();
    // Ends with done().
    Q_INVOKABLE void verifyOtp(const QString &code);

Q_SIGNALS:
    void wayChanged();

private:
    QCoro::Task<void> mailCode();
    QCoro::Task<void> verify(QString code);

    Way m_way = Unknown;
};
