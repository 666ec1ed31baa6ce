#pragma once

#include "exchange.h"

#include <QDateTime>

#include <functional>
#include <optional>

// The half of the service that signs users in. It keeps them in memory.
class SignInService
{
public:
    using Mail = std::function<void(const QString &address, const QString &code)>;
    explicit SignInService(Mail mail);

    // `path` is what follows "/auth".
    Reply answer(const Request &request, const QString &path);

    // What an access token says: nothing without one, no value when it is not good (any more).
    std::optional<QJsonObject> claims(const Request &request) const;

    // What tests may do behind the users' backs.
    QString addAccount(const QString &email, const QString &password);
    QString addFactor(const QString &userId);
    int countSessions(const QString &email);
    void endSessions(const QString &email);
    void expireTokens() { m_tokens.clear(); }
    // Codes, tokens, setup keys and addresses: what no log may hold.
    QStringList secrets() const { return m_secrets; }

private:
    struct Factor
    {
        QString id;
        QString name;
        QString type;
        QByteArray secret;
        bool isVerified = false;
        QList<qint64> usedSteps;
        int wrongCodes = 0; // in a row
        QDateTime restsUntil;
    };
    struct User
    {
        QString id;
        QString email;
        QString password;
        QJsonObject metadata;
        QList<Factor> factors;
    };
    // Outlives its end, so that a device that comes back later learns why.
    struct Session
    {
        QString userId;
        QString level;
        bool hasFactorAhead = false; // the user had a second factor when it began
        enum { Live, Ended, SignedOut } state = Live;
        QString renewedWith; // the refresh token that was taken last
        QStringList nextTokens; // given for it since; one may never have arrived
        bool isForCallerAlone = false; // whoever has an earlier token was signed out
    };
    struct Token
    {
        QString sessionId;
        QJsonObject claims;
        QDateTime end;
    };
    struct Code
    {
        QString userId;
        QString text;
        QDateTime end;
        int wrongTries = 0;
    };

    User *userWithEmail(const QString &email);
    User &addUser(const QString &email);
    void sendCode(const User &user, const QString &address, const QString &type);
    QJsonObject describe(const User &user) const;
    bool lacksFactor(const Session &session) const;
    bool isHalfWay(const Session &session) const;
    static Reply refusalOf(const Session &session);
    Reply newSession(const QString &userId);
    Reply sessionReply(const QString &sessionId);

    Reply sendSignInCode(const QJsonObject &body);
    Reply sendRecoveryCode(const QJsonObject &body);
    Reply verify(const QJsonObject &body);
    Reply renew(const QJsonObject &body);
    Reply passwordSignIn(const QJsonObject &body);
    Reply changeUser(User &user, const QJsonObject &body);
    Reply logOut(const QString &sessionId, const Request &request);
    Reply addFactor(User &user, const QJsonObject &body);
    Reply changeFactor(User &user, const QString &sessionId, const Request &request,
                       const QStringList &path);

    const Mail m_mail;
    const QByteArray m_secret;
    QHash<QString, User> m_users;
    QHash<QString, Session> m_sessions;
    QHash<QString, QString> m_refreshTokens; // all that were ever given, and their sessions
    QHash<QByteArray, Token> m_tokens;
    QHash<QString, Code> m_codes; // by type and address
    QHash<QString, QString> m_challenges;
    QStringList m_secrets;
};
