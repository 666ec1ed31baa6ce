/*
 * Turns an account's second factor on and off and checks the codes that prove it. The slots start
 * a coroutine with run() and return at once. enable() and disable() read the user afresh, get the
 * proof through ask() where it is needed, and end in load(), which takes the state from the
 * backend again; explained() wraps both to report failures. Waits go through whileAlive(), tied to
 * this object, which may be gone before an answer comes.
 */
#include "account/two_factor.h"

#include "account/account_log.h"
#include "account/auth_session_controller.h"
#include "flow/flow.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

#include <QClipboard>
#include <QGuiApplication>

using namespace Qt::StringLiterals;

void TwoFactor::loadMfaFactors()
{
    run([this] { return load(); });
}

QCoro::Task<void> TwoFactor::load()
{
    m_state = Unknown;
    Q_EMIT stateChanged();
    const AuthUser user = co_await whileAlive(this, account().refreshUser());
    m_state = user.authenticators.isEmpty() ? Off : On;
    Q_EMIT stateChanged();
}

QCoro::Task<void> TwoFactor::removeFactors(QStringList ids)
{
    // One request at a time: the first failure throws and leaves the remaining factors in place.
    // An empty list does nothing.
    for (const QString &id : ids)
        co_await whileAlive(this, account().requests().unenrollFactor(id));
}

// The dialog goes when the session ends.
QCoro::Task<bool> TwoFactor::ask(QString dialog, QVariantMap properties)
{
    const CancelToken signedOut;
    // Lives in the coroutine's frame, so the connection below ends with this wait, however it
    // ends.
    const QObject watch;
    const AuthSessionController &user = account();
    // The dialog may outlive the page.
    connect(&user, &AuthSessionController::changed, &watch, [&user, signedOut] {
        if (!user.isSignedIn())
            signedOut.cancel();
    });
    const QUrl file = moduleFile(u"Account", dialog);
    const QVariant answer
        = co_await whileAlive(this, account().ui().dialogs.open(file, properties, signedOut));
    // A QVariant without a value reads as false, so no answer counts as no proof.
    co_return answer.toBool();
}

// What failed is said once; the card stays as it was. When it knows nothing any more, it tells why
// itself, and offers to try again.
QCoro::Task<void> TwoFactor::explained(QCoro::Task<void> work, QString failureKey)
{
    try {
        co_await whileAlive(this, std::move(work));
    } catch (const BackendError &error) {
        // load() leaves Unknown behind when its request fails. With On or Off still standing, it
        // was the change itself that failed.
        if (m_state == Unknown)
            throw;
        account().ui().snackBar.show(translate(failureKey) + u": "_s + error.text(),
                                     SnackBar::Danger);
    }
}

void TwoFactor::enableTwoFactor()
{
    run([this] { return explained(enable(), u"failed_init_mfa"_s); });
}

QCoro::Task<void> TwoFactor::enable()
{
    const AuthUser user = co_await whileAlive(this, account().refreshUser());
    co_await whileAlive(this, removeFactors(user.unfinishedFactors));
    const TotpEnrolment enrolment
        = co_await whileAlive(this, account().requests().enrollTotpFactor());
    const QVariantMap properties{{u"factors"_s, QStringList{enrolment.factorId}},
                                 {u"secret"_s, enrolment.secret},
                                 {u"picture"_s, enrolment.picture}};
    const bool isProven = co_await whileAlive(this, ask(u"TwoFactorEnableDialog"_s, properties));
    // Signing out cancels the dialog, which would look like a refusal; no session is left for the
    // clean-up or load().
    if (!account().isSignedIn())
        co_return;
    if (!isProven) {
        // What stays behind is removed before the next try.
        try {
            const QStringList unproven{enrolment.factorId};
            co_await whileAlive(this, removeFactors(unproven));
        } catch (const BackendError &) {
            qCInfo(accountLog, "Failed to clean up unverified factor");
        }
    }
    if (isProven)
        account().ui().snackBar.show(translate(u"success_2fa_enabled"_s), SnackBar::Success);
    co_await whileAlive(this, load());
}

void TwoFactor::disableTwoFactor()
{
    run([this] { return explained(disable(), u"failed_disable_mfa"_s); });
}

QCoro::Task<void> TwoFactor::disable()
{
    const bool isWanted = co_await whileAlive(
        this,
        account().ui().confirm(u"disable_2fa_title"_s, u"disable_2fa_confirm"_s, u"disable"_s,
                               DialogAction::Destructive));
    if (!isWanted)
        co_return;
    const AuthUser user = co_await whileAlive(this, account().refreshUser());
    // A session that has passed is not asked again, and without authenticators there is nothing to
    // prove or remove.
    if (!account().session()->hasPassedSecondFactor() && !user.authenticators.isEmpty()) {
        const QVariantMap properties{{u"factors"_s, user.authenticators}};
        const bool isProven
            = co_await whileAlive(this, ask(u"TwoFactorVerifyDialog"_s, properties));
        if (!isProven)
            co_return;
    }
    // All of them: with one left, signing in would still ask for its code.
    co_await whileAlive(this, removeFactors(user.authenticators));
    account().ui().snackBar.show(translate(u"success_2fa_disabled"_s), SnackBar::Success);
    co_await whileAlive(this, load());
}

void CodeCheck::verify(const QString &code)
{
    // Copied, since the reference may be gone by the time the coroutine resumes.
    run([this, code] { return check(code); });
}

QCoro::Task<void> CodeCheck::check(QString code)
{
    const AuthSession proven
        = co_await whileAlive(this, account().requests().verifyMfaCode(m_factors, code));
    // done() comes after the swap, so whoever hears it finds the proven session in place. If the
    // check throws, the old session stays.
    co_await whileAlive(this, account().replaceSession(proven));
    Q_EMIT done();
}

void CodeCheck::complain()
{
    setError(translate(u"otp_validator"_s));
}

void CodeCheck::copySetupKey(const QString &key)
{
    QGuiApplication::clipboard()->setText(key);
    account().ui().snackBar.show(translate(u"setup_key_copied"_s), SnackBar::Success);
}

QString CodeCheck::groupSetupKey(const QString &key)
{
    QStringList groups;
    // mid() stops at the end of the key, so the last group may be shorter: ABCDEFGHIJ becomes ABCD
    // EFGH IJ. An empty key gives an empty string.
    for (qsizetype from = 0; from < key.size(); from += 4)
        groups.append(key.mid(from, 4));
    return groups.join(u' ');
}
