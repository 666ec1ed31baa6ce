/*
 * Builds the requests to the sign-in service and sends them through the client, which must outlive
 * this object and its running tasks. Operations that yield a session go through sessionFrom(),
 * which either returns a complete one or throws. Nothing is remembered here: the caller has to
 * keep the session it gets. Most operations are a single request, while checking a second factor
 * takes two for each factor tried.
 */
#include "account/auth_requests.h"

#include <QCryptographicHash>
#include <QRandomGenerator>

using namespace Qt::StringLiterals;

using Request = BackendClient::AuthRequest;

// For answers that came without an error but lack what a session or user needs, and for a second
// factor check with no factors. Its kind is Refused, so verifyMfaCode() goes on to the next factor
// after it.
static BackendError noSession()
{
    return {BackendError::Refused, u"Verification failed. Please check the code and try again."_s};
}

// The request is taken by value, like the other parameters of these coroutines, so that a copy
// lives in the coroutine's frame while it waits and the caller's temporaries may go.
QCoro::Task<AuthSession> AuthRequests::sessionFrom(Request request)
{
    const QJsonObject answer = co_await m_client.auth(request);
    const std::optional<AuthSession> session = AuthSession::from(answer);
    if (!session)
        throw noSession();
    co_return *session;
}

// It matters only for links in mails, which nobody opens here: so it is made and forgotten.
static QString codeChallenge()
{
    QByteArray verifier(32, '\0');
    for (char &byte : verifier)
        byte = char(QRandomGenerator::system()->generate());
    // Unpadded, 32 bytes become 43 characters, for the verifier and for its digest alike. The hash
    // is taken over the verifier's text and not over its raw bytes, as the s256 method demands.
    const auto form = QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals;
    return QString::fromLatin1(
        QCryptographicHash::hash(verifier.toBase64(form), QCryptographicHash::Sha256)
            .toBase64(form));
}

QCoro::Task<void> AuthRequests::sendSignInCode(QString email)
{
    const Request request{"POST",
                          u"/otp"_s,
                          {{u"email"_s, email},
                           {u"create_user"_s, true},
                           {u"data"_s, QJsonObject()},
                           {u"code_challenge"_s, codeChallenge()},
                           {u"code_challenge_method"_s, u"s256"_s}}};
    co_await m_client.auth(request);
}

QCoro::Task<void> AuthRequests::sendRecoveryCode(QString email)
{
    const Request request{"POST", u"/recover"_s, {{u"email"_s, email}}};
    co_await m_client.auth(request);
}

QCoro::Task<AuthSession> AuthRequests::verifyCode(QString email, QString code, CodeType type)
{
    // Has to match the mail that brought the code: "email" for sendSignInCode(), "recovery" for
    // sendRecoveryCode().
    const QString typeName = type == SignInCode ? u"email"_s : u"recovery"_s;
    const Request request{
        "POST", u"/verify"_s, {{u"email"_s, email}, {u"token"_s, code}, {u"type"_s, typeName}}};
    co_return co_await sessionFrom(request);
}

QCoro::Task<AuthSession> AuthRequests::signInWithPassword(QString email, QString password)
{
    const Request request{
        "POST", u"/token?grant_type=password"_s, {{u"email"_s, email}, {u"password"_s, password}}};
    co_return co_await sessionFrom(request);
}

QCoro::Task<AuthSession> AuthRequests::renew(QString refreshToken, std::chrono::seconds patience)
{
    // Sent for anybody, because the refresh token in the body is the proof and the access token
    // may have run out already.
    const Request request{"POST",
                          u"/token?grant_type=refresh_token"_s,
                          {{u"refresh_token"_s, refreshToken}},
                          ActFor::Anybody,
                          patience};
    co_return co_await sessionFrom(request);
}

QCoro::Task<void> AuthRequests::logOut(Scope scope)
{
    const QString path
        = scope == ThisSession ? u"/logout?scope=local"_s : u"/logout?scope=others"_s;
    const Request request{"POST", path, {}, ActFor::User, partingPatience};
    co_await m_client.auth(request);
}

QCoro::Task<void> AuthRequests::signOutDevices(QString session)
{
    QString path = u"/logout?scope=others&lock=true"_s;
    // Without a session the request concerns all the others. Encoding keeps the id a single value
    // of the query: "a&b" becomes "a%26b".
    if (!session.isEmpty())
        path += u"&session="_s + QString::fromLatin1(QUrl::toPercentEncoding(session));
    const Request request{"POST", path, {}, ActFor::User, partingPatience};
    co_await m_client.auth(request);
}

QCoro::Task<QJsonObject> AuthRequests::updateMetadata(QJsonObject data)
{
    const Request request{"PUT", u"/user"_s, {{u"data"_s, data}}, ActFor::User};
    co_return co_await m_client.auth(request);
}

QCoro::Task<void> AuthRequests::requestNewEmail(QString email)
{
    const Request request{"PUT", u"/user"_s, {{u"email"_s, email}}, ActFor::User};
    co_await m_client.auth(request);
}

QCoro::Task<QJsonObject> AuthRequests::verifyNewEmail(QString email, QString code)
{
    const Request request{"POST",
                          u"/verify"_s,
                          {{u"email"_s, email}, {u"token"_s, code}, {u"type"_s, u"email_change"_s}},
                          ActFor::User};
    const QJsonObject answer = co_await m_client.auth(request);
    // Only the user is taken from the answer. An absent one, or one of a wrong type, reads as an
    // empty object and counts as a refusal.
    const QJsonObject user = answer["user"_L1].toObject();
    if (user.isEmpty())
        throw noSession();
    co_return user;
}

QCoro::Task<TotpEnrolment> AuthRequests::enrollTotpFactor()
{
    const Request request{"POST",
                          u"/factors"_s,
                          {{u"friendly_name"_s, u"KORVEL Authenticator"_s},
                           {u"factor_type"_s, u"totp"_s},
                           {u"issuer"_s, u"KORVEL"_s}},
                          ActFor::User};
    const QJsonObject answer = co_await m_client.auth(request);
    const QJsonObject totp = answer["totp"_L1].toObject();
    // The drawing is SVG text. It is percent-encoded because a bare "#", as in a colour, would end
    // the data address and cut the picture off.
    const QString drawing = totp["qr_code"_L1].toString();
    co_return TotpEnrolment{answer["id"_L1].toString(), totp["secret"_L1].toString(),
                            u"data:image/svg+xml;utf-8,"_s
                                + QString::fromLatin1(QUrl::toPercentEncoding(drawing))};
}

QCoro::Task<void> AuthRequests::unenrollFactor(QString factorId)
{
    const Request request{"DELETE", u"/factors/"_s + factorId, {}, ActFor::User};
    co_await m_client.auth(request);
}

// The user does not say which app the code comes from, so the factors are tried in order. With
// factors A and B and a code from B, A refuses, the refusal is kept, and B's session is returned.
QCoro::Task<AuthSession> AuthRequests::verifyMfaCode(QStringList factorIds, QString code)
{
    std::optional<BackendError> refusal;
    for (const QString &id : factorIds) {
        // A challenge belongs to one factor, so each attempt asks for its own. An error here is
        // outside the try and ends the whole check.
        const Request ask{"POST", u"/factors/%1/challenge"_s.arg(id), {}, ActFor::User};
        const QJsonObject challenge = co_await m_client.auth(ask);
        const Request answer{"POST",
                             u"/factors/%1/verify"_s.arg(id),
                             {{u"challenge_id"_s, challenge["id"_L1]}, {u"code"_s, code}},
                             ActFor::User};
        try {
            co_return co_await sessionFrom(answer);
        } catch (const BackendError &error) {
            // Only a refusal says that the code may belong to another factor; with no answer, for
            // instance, trying on would tell nothing.
            if (error.kind != BackendError::Refused)
                throw;
            refusal.emplace(error);
        }
    }
    // The last refusal wins; an empty list of factors has none and gets the general one.
    throw refusal.value_or(noSession());
}
