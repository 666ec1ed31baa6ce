/*
 * Moves the account to another address in two steps. sendNewEmailOtp() checks the address, keeps
 * it in m_newEmail and has a code mailed; verifyNewEmailOtp() sends that same address with the
 * code. It must therefore not change in between, and resending uses it without checking again.
 */
#include "account/email_change.h"

#include "account/auth_session_controller.h"
#include "account/email_address.h"
#include "flow/flow.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

// Answers the key of what is wrong.
QString EmailChange::validateNewEmail(const QString &email) const
{
    if (email.isEmpty())
        return u"email_empty_validator"_s;
    if (!isEmailAddress(email))
        return u"email_format_validator"_s;
    // An address that differs only in upper and lower case counts as the same.
    const bool isSame = email.compare(account().email(), Qt::CaseInsensitive) == 0;
    return isSame ? u"email_different_validator"_s : QString();
}

void EmailChange::sendNewEmailOtp(const QString &email)
{
    if (isBusy())
        return; // the code goes to the address that stands there now
    m_newEmail = email.trimmed();
    const QString error = validateNewEmail(m_newEmail);
    m_addressError = error.isEmpty() ? QString() : translate(error);
    // Emitted for a rejected address too, so that the field shows the new error or drops an old
    // one.
    Q_EMIT addressChanged();
    if (error.isEmpty())
        resendNewEmailOtp();
}

void EmailChange::resendNewEmailOtp()
{
    run([this] { return send(); });
}

QCoro::Task<void> EmailChange::send()
{
    co_await whileAlive(this, account().requests().requestNewEmail(m_newEmail));
    Q_EMIT codeSent();
}

void EmailChange::verifyNewEmailOtp(const QString &code)
{
    // Only the length is checked here; the service judges the code. While a request runs, a code
    // of the wrong length is ignored, so no error appears in the middle of it.
    if (code.size() == 6)
        run([this, code] { return verify(code); });
    else if (!isBusy())
        setError(translate(u"otp_validator"_s));
}

QCoro::Task<void> EmailChange::verify(QString code)
{
    const QJsonObject user
        = co_await whileAlive(this, account().requests().verifyNewEmail(m_newEmail, code));
    co_await whileAlive(this, account().replaceUser(user));
    account().ui().snackBar.show(translate(u"change_email_success"_s), SnackBar::Success);
    Q_EMIT done();
}
