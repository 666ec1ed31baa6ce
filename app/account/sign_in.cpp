/*
 * Leads from an email address to a session that the account takes over, with the attempt held in
 * m_held. sendCode() opens the attempt, verify() and verifySecondFactor() fill it, complete() asks
 * about data of another user, and join() registers the device before the takeover. If the device
 * gets no place, the step becomes Devices and makeRoom() signs one out and joins again. still()
 * compares m_held before and after a wait, so replacing or clearing it ends the coroutines of an
 * earlier attempt.
 */
#include "account/sign_in.h"

#include "account/auth_session_controller.h"
#include "account/device_list.h"
#include "account/email_address.h"
#include "account/held_session.h"
#include "flow/flow.h"
#include "store/file/store_error.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

// The account with which a store tries the program out: nobody reads its mail. Never from a file
// that is shipped.
struct ReviewAccount
{
    QString email = qEnvironmentVariable("KORVEL_REVIEW_EMAIL").trimmed();
    QString password = qEnvironmentVariable("KORVEL_REVIEW_PASSWORD");
    QString code = qEnvironmentVariable("KORVEL_REVIEW_CODE");

    // With one of the three variables unset no address matches, and the mailed code is used as for
    // everybody else.
    bool isMeant(const QString &address) const
    {
        return !email.isEmpty() && !password.isEmpty() && !code.isEmpty()
            && address.compare(email, Qt::CaseInsensitive) == 0;
    }
};

// The local pointer keeps the attempt alive during the wait, even if startAnew() drops m_held.
// When m_held has changed, FlowAbandoned replaces the result and also a BackendError, so a failure
// of an attempt that was left is not reported as one of the present attempt.
template <typename T> QCoro::Task<T> SignIn::still(QCoro::Task<T> task)
{
    const std::shared_ptr<HeldSession> attempt = m_held;
    const auto stopIfLeft = [this, &attempt] {
        if (m_held != attempt)
            throw FlowAbandoned();
    };
    try {
        if constexpr (std::is_void_v<T>) {
            co_await whileAlive(this, std::move(task));
            stopIfLeft();
        } else {
            T result = co_await whileAlive(this, std::move(task));
            stopIfLeft();
            co_return result;
        }
    } catch (const BackendError &) {
        stopIfLeft();
        throw;
    }
}

void SignIn::setStep(Step step)
{
    m_step = step;
    Q_EMIT stepChanged();
}

void SignIn::startAnew()
{
    abandon();
    m_held.reset();
    m_devices.clear();
    setStep(Email);
}

void SignIn::holdSession()
{
    m_held = account().holdAnother();
    // The closing step is added at the first attempt and not again. It reads m_held when it runs,
    // so it ends whichever attempt is there by then.
    if (std::exchange(m_isEndedWithProgram, true))
        return;
    // The end of the program leaves no time for what the destructor begins.
    account().ui().closingSteps.add(this, [this]() -> QCoro::Task<void> {
        if (m_held && m_held->session)
            co_await m_held->end();
    });
}

void SignIn::sendCode(const QString &email)
{
    if (isBusy())
        return; // with another attempt the one under way would never end
    m_email = email.trimmed();
    m_emailError = m_email.isEmpty() ? u"Email is required."_s
        : isEmailAddress(m_email)    ? QString()
                                     : u"Enter a valid email address."_s;
    // Emitted for a valid address too, so that an earlier error disappears from the field.
    Q_EMIT stepChanged();
    if (!m_emailError.isEmpty())
        return;
    holdSession();
    run([this]() -> QCoro::Task<void> {
        if (!ReviewAccount().isMeant(m_email))
            co_await still(m_held->requests.sendSignInCode(m_email));
        Q_EMIT codeSent();
        setStep(Code);
    });
}

void SignIn::resendCode()
{
    run([this]() -> QCoro::Task<void> {
        if (!ReviewAccount().isMeant(m_email))
            co_await still(m_held->requests.sendSignInCode(m_email));
        Q_EMIT codeSent();
    });
}

void SignIn::submitCode(const QString &code)
{
    if (m_step == Code)
        run([this, code] { return verify(code); });
    else if (m_step == SecondFactor)
        run([this, code] { return verifySecondFactor(code); });
}

QCoro::Task<void> SignIn::verify(QString code)
{
    const ReviewAccount review;
    // Address and code both have to match. The review address with another code goes through the
    // ordinary check of a mailed code.
    const bool isReview = review.isMeant(m_email) && code == review.code;
    QCoro::Task<AuthSession> request = isReview
        ? m_held->requests.signInWithPassword(m_email, review.password)
        : m_held->requests.verifyCode(m_email, code, AuthRequests::SignInCode);
    co_await still(HeldSession::fill(m_held, std::move(request)));
    // A user without authenticators is not half way, whatever the session says about a second
    // factor, and goes straight on to complete().
    const bool isHalfWay = !m_held->session->user.authenticators.isEmpty()
        && !m_held->session->hasPassedSecondFactor();
    if (isHalfWay)
        setStep(SecondFactor);
    else
        co_await complete();
}

QCoro::Task<void> SignIn::verifySecondFactor(QString code)
{
    const QStringList factors = m_held->session->user.authenticators;
    co_await still(HeldSession::fill(m_held, m_held->requests.verifyMfaCode(factors, code)));
    co_await complete();
}

// From here on a failure ends the attempt: its codes are spent.
QCoro::Task<void> SignIn::complete()
{
    std::optional<BackendError> failure;
    try {
        const QString userId = m_held->session->user.id;
        const bool mayGoOn = co_await still(mayBringData(userId));
        if (!mayGoOn) {
            startAnew();
            co_return;
        }
        co_await still(join());
    } catch (const BackendError &error) {
        failure.emplace(error);
    } catch (const StoreError &error) {
        // Turned into a BackendError, so that both kinds of failure leave by the same throw below,
        // after the attempt is dropped and the step is back at Email.
        failure.emplace(BackendError::Refused, error.text());
    }
    // Also the way out when join() found no place: the step is Devices then, and m_held has to
    // stay for makeRoom().
    if (!failure)
        co_return;
    m_held.reset();
    setStep(Email);
    throw *failure;
}

QCoro::Task<bool> SignIn::mayBringData(QString userId)
{
    if (!account().hasDataOfAnother(userId))
        co_return true;
    const QString title = translate(u"account_other_title"_s);
    const QString text = account().ui().translator.translate(
        u"account_other_desc"_s, {{u"email"_s, m_held->session->user.email}});
    // It comes up by itself behind the last digit of the code. Whoever ends that by Return has not
    // read it, so the keyboard is on "Cancel", as it is without a main action.
    const QString agree = u"Sign In"_s;
    co_return co_await account().ui().dialogs.confirm(title, text, agree, DialogAction::Plain);
}

QCoro::Task<void> SignIn::join()
{
    DeviceSessions &devices = account().devices();
    const QString userId = m_held->session->user.id;
    // Noted before the request, so the attempt knows its row while the answer is outstanding;
    // cleared again when the service gives no place.
    m_held->deviceRow = devices.rowOf(userId);
    const bool hasJoined = co_await still(devices.registerDeviceSession(m_held->client, userId));
    if (!hasJoined) {
        m_held->deviceRow.clear();
        const QList<DeviceLogin> others
            = co_await still(devices.fetchActiveDevices(m_held->client, userId));
        m_devices = describeDevices(others);
        setStep(Devices);
        co_return;
    }
    // The session leaves the attempt for the takeover. If the store fails, it is put back below,
    // since the closing step in holdSession() ends an attempt only while it has a session.
    const AuthSession session = m_held->take();
    std::optional<StoreError> failure;
    try {
        co_await whileAlive(this, account().takeOver(session));
    } catch (const StoreError &error) {
        failure.emplace(error);
    }
    if (failure) {
        m_held->session = session; // which ends with the attempt
        throw *failure;
    }
    Q_EMIT done();
}

void SignIn::endDevice(const QString &id)
{
    run([this, id] { return makeRoom(id); });
}

QCoro::Task<void> SignIn::makeRoom(QString deviceId)
{
    // The place has to be free before join() asks for one. If signing out fails, m_held and the
    // step stay as they are, and the user can choose a device again. If there is still no place
    // afterwards, join() fetches the list anew.
    co_await still(signOutDevice(m_held->client, deviceId));
    co_await still(join());
}
