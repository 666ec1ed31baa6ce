/*
 * Holds a session until somebody takes it over, and ends it at the service if nobody does. An
 * empty `session` tells the destructor that there is nothing to end, which is why take() empties
 * it. endSession() works through a HeldSession of its own, whose client gets its token from
 * accessToken(), and empties that one last, or its destructor would start the ending over again.
 */
#include "account/held_session.h"

#include "account/account_log.h"
#include "account/device_sessions.h"
#include "flow/flow.h"

using namespace Qt::StringLiterals;

HeldSession::HeldSession(const BackendSettings &settings, const Translator &translator)
    : client(settings, translator, this)
    , m_settings(settings)
    , m_translator(translator)
{ }

HeldSession::~HeldSession()
{
    // end() is no coroutine: it hands over copies, so the flow can outlast this object. Only the
    // translator goes by reference and has to live longer.
    if (session)
        startFlow("Ending a session failed", end());
}

static QCoro::Task<void> ignoringAnswer(QCoro::Task<bool> task)
{
    co_await std::move(task);
}

QCoro::Task<void> HeldSession::end()
{
    return ignoringAnswer(endSession(m_settings, m_translator, take(), deviceRow));
}

QCoro::Task<void> HeldSession::fill(std::shared_ptr<HeldSession> held,
                                    QCoro::Task<AuthSession> request)
{
    // The coroutine shares ownership. If everybody else has let go by the time of the answer, the
    // holder dies with it and ends the new session.
    held->session = co_await std::move(request);
}

AuthSession HeldSession::take()
{
    // Needs a filled `session`: an empty optional must not be dereferenced.
    return *std::exchange(session, std::nullopt);
}

QCoro::Task<QString> HeldSession::accessToken()
{
    if (!session)
        throw BackendError(BackendError::SignedOut, u"Auth session missing!"_s);
    const QString token = session->accessToken; // co_return would move a member away
    co_return token;
}

QCoro::Task<QString> HeldSession::tokenAfter(QString)
{
    throw BackendError(BackendError::SignedOut, u"Auth session missing!"_s);
    // Not reached, but it makes this a coroutine, so the error appears when the task is awaited
    // and not at the call.
    co_return {};
}

QCoro::Task<bool> endSession(BackendSettings settings, const Translator &translator,
                             AuthSession session, QString deviceRow)
{
    HeldSession parting(settings, translator);
    parting.session = session;
    // One may fail and the other not.
    const auto hasAnswer = [](auto request) -> QCoro::Task<bool> {
        try {
            co_await std::move(request);
        } catch (const BackendError &error) {
            co_return error.kind != BackendError::Unreachable;
        }
        co_return true;
    };
    bool hasAnswered = true;
    // Before the logout, because this request still needs the session. Its failure does not keep
    // the logout from being tried.
    if (!deviceRow.isEmpty())
        hasAnswered = co_await hasAnswer(
            endDeviceLogin(parting.client, deviceRow, AuthRequests::partingPatience));
    const bool isLoggedOut = co_await hasAnswer(parting.requests.logOut(AuthRequests::ThisSession));
    hasAnswered &= isLoggedOut;
    if (!hasAnswered)
        qCInfo(accountLog, "A session ended without the service knowing");
    parting.session.reset();
    co_return hasAnswered;
}
