/*
 * Proves who sits at the screen by one of two codes. checkMfaStatus() loads the user afresh and
 * settles m_way, and verify() follows it, so the check has to succeed before a code is entered.
 * Whatever is not Authenticator is handled as a mailed code.
 */
#include "account/identity_check.h"

#include "account/auth_session_controller.h"
#include "account/held_session.h"
#include "flow/flow.h"

using namespace Qt::StringLiterals;

QString IdentityCheck::email() const
{
    return account().email();
}

void IdentityCheck::checkMfaStatus()
{
    run([this]() -> QCoro::Task<void> {
        const AuthUser user = co_await whileAlive(this, account().refreshUser());
        // The mail goes out before m_way is set. If sending fails, the way stays as it was and the
        // check can be repeated.
        if (user.authenticators.isEmpty())
            co_await whileAlive(this, mailCode());
        m_way = user.authenticators.isEmpty() ? MailedCode : Authenticator;
        Q_EMIT wayChanged();
    });
}

void IdentityCheck::sendOtp()
{
    run([this] { return mailCode(); });
}

QCoro::Task<void> IdentityCheck::mailCode()
{
    if (email().isEmpty())
        throw BackendError(BackendError::SignedOut,
                           u"Cannot reset: No active session or email address found."_s);
    co_await whileAlive(this, account().requests().sendRecoveryCode(email()));
    Q_EMIT codeSent();
}

void IdentityCheck::verifyOtp(const QString &code)
{
    run([this, code] { return verify(code); });
}

QCoro::Task<void> IdentityCheck::verify(QString code)
{
    if (!account().isSignedIn())
        throw BackendError(BackendError::SignedOut, u"Auth session missing!"_s);
    if (m_way == Authenticator) {
        const QStringList factors = account().session()->user.authenticators;
        const AuthSession proven
            = co_await whileAlive(this, account().requests().verifyMfaCode(factors, code));
        // The session that the authenticator's code yields replaces the present one. With a mailed
        // code the present one stays.
        co_await whileAlive(this, account().replaceSession(proven));
    } else {
        // The code also opens a session, which nobody needs: it ends with the proof.
        const std::shared_ptr<HeldSession> proof = account().holdAnother();
        // The holder is shared with fill(), so the extra session is ended even when this form is
        // gone before the answer. A refused code throws here, and done() is not reached.
        co_await whileAlive(
            this,
            HeldSession::fill(
                proof, proof->requests.verifyCode(email(), code, AuthRequests::RecoveryCode)));
    }
    Q_EMIT done();
}
