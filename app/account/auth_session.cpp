/*
 * Reads the service's JSON into users and sessions, and turns sessions into text for storage and
 * back. Stored text uses the same keys as a live answer, so one parser serves both. The user's
 * description is kept whole beside the parsed fields, since toText() writes it out and the user is
 * parsed from it again.
 */
#include "account/auth_session.h"

#include <QJsonArray>
#include <QJsonDocument>

using namespace Qt::StringLiterals;

// An account may have several identities, so the main provider and all the linked ones are
// searched. Case is ignored, "google" gives "Google", and Google wins when both are there.
static QString providerName(const QJsonObject &description)
{
    QStringList providers{description["app_metadata"_L1]["provider"_L1].toString()};
    for (const QJsonValue identity : description["identities"_L1].toArray())
        providers.append(identity["provider"_L1].toString());
    for (const QString &name : {u"Google"_s, u"Apple"_s}) {
        if (providers.contains(name, Qt::CaseInsensitive))
            return name;
    }
    return {};
}

AuthUser AuthUser::from(const QJsonObject &description)
{
    const QJsonValue metadata = description["user_metadata"_L1];
    AuthUser user{.id = description["id"_L1].toString(),
                  .email = description["email"_L1].toString(),
                  .fullName = metadata["full_name"_L1].toString(),
                  .avatarPreset = metadata["avatar_preset"_L1].toString(),
                  .avatarAddress = metadata["avatar_url"_L1].toString(),
                  .provider = providerName(description)};
    for (const QJsonValue factor : description["factors"_L1].toArray()) {
        const QString id = factor["id"_L1].toString();
        // An unproved factor of any type is listed as unfinished; a proved one that is not TOTP
        // appears in neither list.
        if (factor["status"_L1].toString() != "verified"_L1)
            user.unfinishedFactors.append(id);
        else if (factor["factor_type"_L1].toString() == "totp"_L1)
            user.authenticators.append(id);
    }
    return user;
}

QString AuthUser::shownName() const
{
    return fullName.isEmpty() ? email.section(u'@', 0, 0) : fullName;
}

std::optional<AuthSession> AuthSession::from(const QJsonObject &answer)
{
    AuthSession session;
    session.accessToken = answer["access_token"_L1].toString();
    session.refreshToken = answer["refresh_token"_L1].toString();
    // The service's clock is not this computer's, which may be hours off.
    const qint64 end = answer.contains("expires_in"_L1)
        ? QDateTime::currentSecsSinceEpoch() + answer["expires_in"_L1].toInteger()
        : answer["expires_at"_L1].toInteger();
    // With expires_in of 3600 the end is an hour from now by the local clock. Stored text has only
    // expires_at, so reading it later does not prolong the token. With neither, the end is 1970
    // and the token counts as stale.
    session.end = QDateTime::fromSecsSinceEpoch(end, Qt::UTC);
    session.description = answer["user"_L1].toObject();
    session.user = AuthUser::from(session.description);
    if (session.accessToken.isEmpty() || session.refreshToken.isEmpty()
        || session.user.id.isEmpty())
        return std::nullopt;
    return session;
}

std::optional<AuthSession> AuthSession::fromText(const QString &text, const QUrl &service)
{
    // Text that is no JSON object gives an empty one, whose missing service equals no address.
    const QJsonObject stored = QJsonDocument::fromJson(text.toUtf8()).object();
    return stored["service"_L1] == service.toString() ? from(stored) : std::nullopt;
}

QString AuthSession::toText(const QUrl &service) const
{
    const QJsonObject stored{{"service"_L1, service.toString()},
                             {"access_token"_L1, accessToken},
                             {"refresh_token"_L1, refreshToken},
                             {"expires_at"_L1, end.toSecsSinceEpoch()},
                             {"user"_L1, description}};
    return QString::fromUtf8(QJsonDocument(stored).toJson(QJsonDocument::Compact));
}

bool AuthSession::isFresh() const
{
    // The margin keeps a token from running out on its way: one with 50 seconds left is already
    // stale.
    return QDateTime::currentDateTimeUtc().addSecs(60) < end;
}

bool AuthSession::hasPassedSecondFactor() const
{
    // The token is a JWT, whose second part between the dots holds the claims. Anything unreadable
    // has no "aal" and gives false.
    const QByteArray claims = QByteArray::fromBase64(accessToken.section(u'.', 1, 1).toLatin1(),
                                                     QByteArray::Base64UrlEncoding);
    return QJsonDocument::fromJson(claims)["aal"_L1].toString() == "aal2"_L1;
}
