/*
 * Answers the requests of signing in, renewing, signing out, profiles and second factors out of
 * hash tables in memory. answer() serves codes, passwords and renewals without an access token;
 * for the others it follows the token's claims to a session, which must be live. A sign-in ends in
 * newSession(), and sessionReply() gives out the tokens, there as well as after a renewal or an
 * accepted factor code. Users, sessions and tokens refer to each other by id, so a session can end
 * while its tokens are still known.
 */
#include "sign_in_service.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QMessageAuthenticationCode>
#include <QProcess>
#include <QRandomGenerator>
#include <QUrl>
#include <QtEndian>

using namespace Qt::StringLiterals;

Reply jsonReply(int status, const QJsonObject &body)
{
    return {status, QJsonDocument(body).toJson(QJsonDocument::Compact)};
}

Reply refusal(int status, const QString &code, const QString &message)
{
    return jsonReply(status, {{u"code"_s, code}, {u"message"_s, message}});
}

static QByteArray randomBytes(int count)
{
    // Each byte takes the low eight bits of its own number from the system's generator, so the
    // result suits keys and tokens.
    QByteArray bytes(count, '\0');
    for (char &byte : bytes)
        byte = char(QRandomGenerator::system()->generate());
    return bytes;
}

static QString sixDigits(quint32 number)
{
    // Keeps the last six digits and fills up with zeros on the left: 5000042 becomes "000042".
    return u"%1"_s.arg(number % 1'000'000, 6, 10, QLatin1Char('0'));
}

static QByteArray base32(const QByteArray &bytes)
{
    // `bits` counts the bits not yet written. A first byte of 0xFF gives one character (31, "7")
    // and leaves three bits; the second byte makes that eleven, so two characters follow and one
    // bit is left. Old bits stay in `buffer`, but the mask with 31 hides them. A rest of under
    // five bits would be dropped; the secrets of 20 bytes are 160 bits and give exactly 32
    // characters.
    QByteArray text;
    quint32 buffer = 0;
    int bits = 0;
    for (const char byte : bytes) {
        buffer = buffer << 8 | quint8(byte);
        for (bits += 8; bits >= 5; bits -= 5)
            text += "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567"[buffer >> (bits - 5) & 31];
    }
    return text;
}

// RFC 6238 with its standard settings.
static QString timedCode(const QByteArray &secret, qint64 step)
{
    const qint64 counter = qToBigEndian(step);
    const QByteArray hash = QMessageAuthenticationCode::hash(
        QByteArray(reinterpret_cast<const char *>(&counter), sizeof counter), secret,
        QCryptographicHash::Sha1);
    // The low four bits of the last byte choose where to read, 0 to 15. Four bytes from there end
    // at index 18 at most, within the 20 bytes of SHA-1. The mask clears the top bit.
    return sixDigits(qFromBigEndian<quint32>(hash.constData() + (hash.back() & 15)) & 0x7fffffff);
}

static QByteArray pictureOf(const QString &text)
{
    // Blocks until qrencode is done. When the program can't be started, the picture is empty and
    // the caller still gets its secret and URI.
    QProcess encoder;
    encoder.start(u"qrencode"_s, {u"-t"_s, u"SVG"_s, u"-o"_s, u"-"_s, text});
    encoder.waitForFinished();
    return encoder.readAllStandardOutput();
}

SignInService::SignInService(Mail mail)
    : m_mail(std::move(mail))
    , m_secret(randomBytes(32))
{ }

// The pointer leads into m_users, so it must not be used after a user has been added or removed.
// It is null for an unknown address.
SignInService::User *SignInService::userWithEmail(const QString &email)
{
    for (User &user : m_users) {
        if (user.email == email)
            return &user;
    }
    return nullptr;
}

SignInService::User &SignInService::addUser(const QString &email)
{
    const QString id = newId();
    return *m_users.insert(id, {id, email});
}

QString SignInService::addAccount(const QString &email, const QString &password)
{
    // A former user with this address goes first, or userWithEmail() might find either of the two.
    // The new one has a new id, so sessions of the former don't count as its own.
    m_users.removeIf([&email](const auto &place) { return place->email == email; });
    User &user = addUser(email);
    user.password = password;
    return user.id;
}

QString SignInService::addFactor(const QString &userId)
{
    // Verified from the start, unlike a factor that a user adds, so the next sign-in of this user
    // begins half way. `userId` must be that of an existing user, because operator[] would create
    // an empty one.
    const Factor factor{newId(), u"Phone"_s, u"totp"_s, randomBytes(20), true};
    m_users[userId].factors.append(factor);
    m_secrets.append(QString::fromLatin1(base32(factor.secret)));
    return m_secrets.last();
}

int SignInService::countSessions(const QString &email)
{
    const User *user = userWithEmail(email);
    return int(
        std::count_if(m_sessions.cbegin(), m_sessions.cend(), [user](const Session &session) {
            return user && session.userId == user->id && session.state == Session::Live;
        }));
}

void SignInService::endSessions(const QString &email)
{
    // The access tokens stay in m_tokens: claims() goes on accepting them until they end, while
    // answer() refuses them at once because it looks at the session too.
    const User *user = userWithEmail(email);
    for (Session &session : m_sessions) {
        if (user && session.userId == user->id)
            session.state = Session::Ended;
    }
}

void SignInService::sendCode(const User &user, const QString &address, const QString &type)
{
    const QString code = sixDigits(QRandomGenerator::system()->generate());
    // A new code replaces the earlier one of the same type and address and starts with no wrong
    // tries. For a change of email, `address` is the new one, not yet user.email.
    m_codes.insert(type + address, {user.id, code, QDateTime::currentDateTimeUtc().addSecs(3600)});
    m_secrets += {code, address};
    m_mail(address, code);
}

std::optional<QJsonObject> SignInService::claims(const Request &request) const
{
    const QByteArray header = request.headers.value("authorization");
    if (header.isEmpty())
        return QJsonObject();
    // The whole token is the key, so an altered one isn't found and the signature need not be
    // computed again. After expireTokens() none is found.
    const auto token = m_tokens.constFind(header.mid(int(strlen("Bearer "))));
    if (token == m_tokens.cend() || token->end < QDateTime::currentDateTimeUtc())
        return std::nullopt;
    return token->claims;
}

QJsonObject SignInService::describe(const User &user) const
{
    // The factor's secret is left out here; addFactor() shows it once, when the factor is made.
    QJsonArray factors;
    for (const Factor &factor : user.factors) {
        factors.append(
            QJsonObject{{u"id"_s, factor.id},
                        {u"factor_type"_s, factor.type},
                        {u"friendly_name"_s, factor.name},
                        {u"status"_s, factor.isVerified ? u"verified"_s : u"unverified"_s}});
    }
    const QJsonObject provider{{u"provider"_s, u"email"_s}};
    return {{u"id"_s, user.id},
            {u"email"_s, user.email},
            {u"user_metadata"_s, user.metadata},
            {u"app_metadata"_s, provider},
            {u"identities"_s, QJsonArray{provider}},
            {u"factors"_s, factors}};
}

// `auto` because User is a private type of the class, which a free function can't name.
static bool hasVerifiedFactor(const auto &user)
{
    return std::ranges::any_of(user.factors, [](const auto &factor) {
        return factor.isVerified && factor.type == u"totp";
    });
}

bool SignInService::lacksFactor(const Session &session) const
{
    // Looks at the factors the user has now, so the answer for a running session changes when a
    // factor is verified or removed.
    return session.level == u"aal1" && hasVerifiedFactor(m_users[session.userId]);
}

// Sessions from before the factor go on without it.
bool SignInService::isHalfWay(const Session &session) const
{
    // A laptop signed in before the phone added a factor has hasFactorAhead false: it lacks the
    // factor but isn't half way, and stays "authenticated".
    return session.hasFactorAhead && lacksFactor(session);
}

Reply SignInService::newSession(const QString &userId)
{
    const QString id = newId();
    // hasFactorAhead is settled here once; later changes to the user's factors don't touch it.
    m_sessions.insert(id, {userId, u"aal1"_s, hasVerifiedFactor(m_users[userId])});
    return sessionReply(id);
}

// New tokens beside those that the device has: whether they arrive shows only when one comes back.
Reply SignInService::sessionReply(const QString &sessionId)
{
    Session &session = m_sessions[sessionId];
    const User &user = m_users[session.userId];
    const QString refreshToken = QString::fromLatin1(randomBytes(18).toBase64());
    // Added, not replaced: each token given since the last renewal stays good until renew() sees
    // one of them.
    session.nextTokens.append(refreshToken);
    m_refreshTokens.insert(refreshToken, sessionId);
    const QDateTime end = QDateTime::currentDateTimeUtc().addSecs(3600);
    // "role" becomes the database role in TableRequests::perform(), and answer() finds the session
    // by "session_id". "jti" keeps two tokens apart that are made for one session within the same
    // second.
    const QJsonObject claims{
        {u"sub"_s, user.id},
        {u"role"_s, isHalfWay(session) ? u"half_signed_in"_s : u"authenticated"_s},
        {u"aal"_s, session.level},
        {u"exp"_s, end.toSecsSinceEpoch()},
        {u"email"_s, user.email},
        {u"session_id"_s, sessionId},
        {u"jti"_s, newId()}};
    const auto part = [](const QByteArray &bytes) {
        return bytes.toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals);
    };
    QByteArray token = part(R"({"alg":"HS256","typ":"JWT"})") + '.'
        + part(QJsonDocument(claims).toJson(QJsonDocument::Compact));
    // The right side is computed before anything is appended, so the signature covers header and
    // claims without the second dot.
    token += '.'
        + part(QMessageAuthenticationCode::hash(token, m_secret, QCryptographicHash::Sha256));
    m_tokens.insert(token, {sessionId, claims, end});
    m_secrets += {QString::fromLatin1(token), refreshToken, user.email};
    return jsonReply(200,
                     {{u"access_token"_s, QString::fromLatin1(token)},
                      {u"refresh_token"_s, refreshToken},
                      {u"expires_in"_s, 3600},
                      {u"user"_s, describe(user)}});
}

static Reply needsFactor()
{
    return refusal(403, u"insufficient_aal"_s, u"The second factor is missing"_s);
}

Reply SignInService::refusalOf(const Session &session)
{
    // A device that was signed out on purpose gets a code of its own and can tell its user why;
    // any other end looks like a missing session.
    return session.state == Session::SignedOut
        ? refusal(401, u"device_signed_out"_s, u"The user has signed this device out"_s)
        : refusal(401, u"session_not_found"_s, u"Auth session missing!"_s);
}

Reply SignInService::answer(const Request &request, const QString &path)
{
    // A body that isn't a JSON object becomes an empty one, so the handlers read empty strings and
    // refuse by their own checks.
    const QJsonObject body = QJsonDocument::fromJson(request.body).object();
    const QByteArray what = request.method + ' ' + path.toLatin1();
    if (what == "POST /otp")
        return sendSignInCode(body);
    if (what == "POST /recover")
        return sendRecoveryCode(body);
    if (what == "POST /verify")
        return verify(body);
    if (what == "POST /token") {
        return request.argument(u"grant_type"_s) == u"password" ? passwordSignIn(body)
                                                                : renew(body);
    }
    // All others are for users.
    const auto token = claims(request);
    const QString sessionId = token ? token->value(u"session_id"_s).toString() : QString();
    // Without a good token the id is empty and the default, an ended session, leads to the refusal
    // below. This is a copy: the handlers get the id and look up the real one.
    const Session session = m_sessions.value(sessionId, {.state = Session::Ended});
    if (session.state != Session::Live)
        return refusalOf(session);
    User &user = m_users[session.userId];
    // Comes before the check for half-way sessions, since they must be able to send their code.
    // "/factors/abc/verify" splits into "", "factors", "abc" and "verify", of which the last two
    // are passed on.
    if (path.startsWith(u"/factors/"))
        return changeFactor(user, sessionId, request, path.split(u'/').mid(2));
    // Nor may it sign the user's devices out.
    const bool isParting = what == "POST /logout" && request.argument(u"scope"_s) == u"local";
    if (isHalfWay(session) && !isParting)
        return needsFactor();
    // Half-way sessions are already refused, so this stops those that are older than the user's
    // factor.
    if (what == "POST /factors" && lacksFactor(session)) // its own one would open the way
        return needsFactor();
    if (what == "PUT /user")
        return changeUser(user, body);
    if (what == "POST /logout")
        return logOut(sessionId, request);
    if (what == "POST /factors")
        return addFactor(user, body);
    return refusal(404, u"not_found"_s, u"There is no such request"_s);
}

Reply SignInService::sendSignInCode(const QJsonObject &body)
{
    const QString email = body.value(u"email"_s).toString();
    const User *user = userWithEmail(email);
    if (!user && !body.value(u"create_user"_s).toBool())
        return refusal(422, u"otp_disabled"_s, u"Signups not allowed for otp"_s);
    // An unknown address becomes a user now, before its code has come back.
    sendCode(user ? *user : addUser(email), email, u"email"_s);
    return jsonReply(200, {});
}

Reply SignInService::sendRecoveryCode(const QJsonObject &body)
{
    const QString email = body.value(u"email"_s).toString();
    // The reply is the same for an unknown address, so it doesn't tell who has an account.
    if (const User *user = userWithEmail(email))
        sendCode(*user, email, u"recovery"_s);
    return jsonReply(200, {});
}

// Six digits are soon guessed by whoever may try them all.
static constexpr int mostWrongCodes = 10;

Reply SignInService::verify(const QJsonObject &body)
{
    const QString type = body.value(u"type"_s).toString();
    const QString email = body.value(u"email"_s).toString();
    // Creates an empty entry when no code was sent. The check for empty text below is what keeps
    // an empty token from matching it.
    Code &known = m_codes[type + email];
    // A copy, because the entry is removed before its user id is needed.
    const Code code = known;
    if (code.text.isEmpty() || code.text != body.value(u"token"_s).toString()
        || code.end < QDateTime::currentDateTimeUtc()) {
        // The tenth wrong try wipes the code, so even the right one fails afterwards and a new one
        // must be sent.
        if (++known.wrongTries == mostWrongCodes)
            known = {};
        return refusal(403, u"otp_expired"_s, u"Token has expired or is invalid"_s);
    }
    m_codes.remove(type + email);
    // Sign-in and recovery codes both open a session. The code for a change of email came to the
    // new address, which proves that the user can read mail there.
    if (type != u"email_change")
        return newSession(code.userId);
    User &user = m_users[code.userId];
    user.email = email;
    return jsonReply(200, {{u"user"_s, describe(user)}});
}

Reply SignInService::renew(const QJsonObject &body)
{
    const QString token = body.value(u"refresh_token"_s).toString();
    const QString sessionId = m_refreshTokens.value(token);
    if (sessionId.isEmpty())
        return refusal(400, u"refresh_token_not_found"_s,
                       u"Invalid Refresh Token: Refresh Token Not Found"_s);
    Session &session = m_sessions[sessionId];
    // Say A was given first. A comes back: it is now renewedWith, and B is given. If B gets lost,
    // A may come again and brings C, with B and C both waiting. Once B or C is used, A is neither
    // waiting nor the last one taken, and its return ends the session.
    if (session.nextTokens.contains(token)) {
        session.renewedWith = token;
        session.nextTokens.clear();
    } else if (session.renewedWith != token) {
        // After a lock, an old token is refused by itself and the session lives on for the one who
        // locked it.
        if (session.isForCallerAlone)
            return refusalOf({.state = Session::SignedOut});
        if (session.state == Session::Live)
            session.state = Session::Ended; // two hold it, and one of them has stolen it
    }
    return session.state == Session::Live ? sessionReply(sessionId) : refusalOf(session);
}

Reply SignInService::passwordSignIn(const QJsonObject &body)
{
    const User *user = userWithEmail(body.value(u"email"_s).toString());
    // Users who came by a code have no password; without the check for that, an empty one would
    // let anybody in.
    if (!user || user->password.isEmpty() || user->password != body.value(u"password"_s).toString())
        return refusal(400, u"invalid_credentials"_s, u"Invalid login credentials"_s);
    return newSession(user->id);
}

Reply SignInService::changeUser(User &user, const QJsonObject &body)
{
    const QJsonObject data = body.value(u"data"_s).toObject();
    if (data.value(u"full_name"_s).toString().size() > 100
        || QJsonDocument(data).toJson(QJsonDocument::Compact).size() > 5000)
        return refusal(422, u"validation_failed"_s, u"This is too long for a profile"_s);
    // Merges by key: what the request doesn't name stays as it was.
    for (auto entry = data.begin(); entry != data.end(); ++entry)
        user.metadata.insert(entry.key(), entry.value());
    const QString email = body.value(u"email"_s).toString();
    if (!email.isEmpty()) {
        if (userWithEmail(email))
            return refusal(422, u"email_exists"_s,
                           u"A user with this email address has already been registered"_s);
        // user.email changes only in verify(), when the code comes back from the new address.
        sendCode(user, email, u"email_change"_s);
    }
    return jsonReply(200, describe(user));
}

Reply SignInService::logOut(const QString &sessionId, const Request &request)
{
    const QString userId = m_sessions[sessionId].userId;
    const bool isOthers = request.argument(u"scope"_s) == u"others";
    const QString only = request.argument(u"session"_s);
    const bool isLocking = request.argument(u"lock"_s) == u"true";
    // With a lock, the caller's session may be held by another device too. Forgetting renewedWith
    // leaves only the tokens in nextTokens good for renewal.
    if (isLocking && (only.isEmpty() || only == sessionId)) {
        m_sessions[sessionId].isForCallerAlone = true;
        m_sessions[sessionId].renewedWith.clear();
    }
    for (auto session = m_sessions.begin(); session != m_sessions.end(); ++session) {
        // The comparison skips the caller's own session for scope "others" and every other session
        // for any other scope. A named session narrows that further.
        if (session->userId != userId || (session.key() == sessionId) == isOthers
            || (!only.isEmpty() && session.key() != only))
            continue;
        // A lock also marks sessions that had already ended, so their devices learn that they were
        // signed out. Without it, that mark is never weakened to Ended.
        if (isLocking)
            session->state = Session::SignedOut;
        else if (session->state == Session::Live)
            session->state = Session::Ended;
    }
    return {204, {}};
}

Reply SignInService::addFactor(User &user, const QJsonObject &body)
{
    // Not verified yet: it counts for nothing until changeFactor() has accepted a code from it.
    const Factor factor{newId(), body.value(u"friendly_name"_s).toString(),
                        body.value(u"factor_type"_s).toString(), randomBytes(20)};
    user.factors.append(factor);
    const QString issuer = body.value(u"issuer"_s).toString();
    const QString secret = QString::fromLatin1(base32(factor.secret));
    m_secrets.append(secret);
    // The arguments are put in together, in one pass. One after the other, the "%40" of an encoded
    // "@" would be taken for a placeholder.
    const QString uri = u"otpauth://totp/%1:%2?secret=%3&issuer=%1"_s.arg(
        issuer, QString::fromLatin1(QUrl::toPercentEncoding(user.email)), secret);
    return jsonReply(200,
                     {{u"id"_s, factor.id},
                      {u"type"_s, factor.type},
                      {u"totp"_s,
                       QJsonObject{{u"qr_code"_s, QString::fromUtf8(pictureOf(uri))},
                                   {u"secret"_s, secret},
                                   {u"uri"_s, uri}}}});
}

Reply SignInService::changeFactor(User &user, const QString &sessionId, const Request &request,
                                  const QStringList &path)
{
    // Searches this user's factors alone, so the id of somebody else's is simply not found.
    const auto factor
        = std::find_if(user.factors.begin(), user.factors.end(),
                       [&](const Factor &other) { return other.id == path.value(0); });
    if (factor == user.factors.end())
        return refusal(404, u"mfa_factor_not_found"_s, u"Factor not found"_s);
    Session &session = m_sessions[sessionId];
    // A session without the factor may only prove one that is verified. Otherwise it could remove
    // it, or reach "aal2" through an unverified one.
    if (lacksFactor(session) && (!factor->isVerified || request.method == "DELETE"))
        return needsFactor();
    if (request.method == "DELETE") {
        // Copied first, because erasing makes `factor` invalid.
        const QString id = factor->id;
        user.factors.erase(factor);
        return jsonReply(200, {{u"id"_s, id}});
    }
    if (path.value(1) == u"challenge") {
        const QString id = newId();
        m_challenges.insert(id, factor->id);
        return jsonReply(200, {{u"id"_s, id}});
    }
    const QJsonObject body = QJsonDocument::fromJson(request.body).object();
    // Taking the challenge out allows one try for each, right or wrong. It must also have been
    // made for this same factor.
    if (m_challenges.take(body.value(u"challenge_id"_s).toString()) != factor->id)
        return refusal(400, u"mfa_challenge_expired"_s, u"MFA challenge has expired"_s);
    m_secrets.append(body.value(u"code"_s).toString());
    // During the rest even a right code is refused.
    if (factor->restsUntil > QDateTime::currentDateTimeUtc())
        return refusal(429, u"over_request_rate_limit"_s, u"Too many wrong codes"_s);
    // Steps last 30 seconds: second 95 lies in step 3, and steps 2 and 4 are tried as well, for
    // clocks that are a little off.
    const qint64 now = QDateTime::currentSecsSinceEpoch() / 30;
    for (const qint64 step : {now, now - 1, now + 1}) {
        // A step that has been used is passed over, so a code seen by someone else can't serve
        // twice; a repeated one ends up as a wrong code.
        if (factor->usedSteps.contains(step)
            || timedCode(factor->secret, step) != body.value(u"code"_s).toString())
            continue;
        factor->usedSteps.append(step);
        factor->wrongCodes = 0;
        factor->isVerified = true;
        // The tokens given so far still say "aal1", hence new ones.
        session.level = u"aal2"_s;
        return sessionReply(sessionId);
    }
    if (++factor->wrongCodes == mostWrongCodes) {
        factor->wrongCodes = 0;
        factor->restsUntil = QDateTime::currentDateTimeUtc().addSecs(15 * 60);
    }
    return refusal(422, u"mfa_verification_failed"_s, u"Invalid TOTP code entered"_s);
}
