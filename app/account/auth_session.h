#pragma once

#include <QDateTime>
#include <QJsonObject>
#include <QUrl>

#include <optional>

// What the account service tells of a user. All texts are plain; values of a wrong type count as
// absent.
struct AuthUser
{
    static AuthUser from(const QJsonObject &description);

    // The full name, else the part of the address before the "@"; empty when there is neither.
    QString shownName() const;

    QString id;
    QString email;
    QString fullName;
    QString avatarPreset;
    QString avatarAddress;
    // "Google" or "Apple" when one of these keeps the user's address and password.
    QString provider;
    QStringList authenticators; // ids of the apps whose codes count
    QStringList unfinishedFactors; // begun and never proved
};

// A signed-in user, with the tokens that prove it.
struct AuthSession
{
    // As the service answers, or as toText() has stored it; nothing for anything else. A stored
    // session is good for the service alone from which it came.
    static std::optional<AuthSession> from(const QJsonObject &answer);
    static std::optional<AuthSession> fromText(const QString &text, const QUrl &service);
    QString toText(const QUrl &service) const;

    // The access token is good for a minute or more.
    bool isFresh() const;
    bool hasPassedSecondFactor() const;

    QString accessToken;
    QString refreshToken;
    QDateTime end; // of the access token
    QJsonObject description; // of the user, as the service gave it
    AuthUser user;
};
