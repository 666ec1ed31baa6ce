#pragma once

#include "account/auth_session.h"
#include "account/backend_client.h"

// An authenticator app that the user is about to connect.
struct TotpEnrolment
{
    QString factorId;
    QString secret;
    QString picture; // its QR code, as the address of an image
};

// The requests of the service that signs users in. All throw BackendError.
class AuthRequests
{
public:
    // Short: the user leaves, and nothing may keep them.
    static constexpr std::chrono::seconds partingPatience{5};

    explicit AuthRequests(BackendClient &client)
        : m_client(client)
    { }

    // Mails a code to any address. The first one makes the account.
    QCoro::Task<void> sendSignInCode(QString email);
    // Mails one to a user who is signed in, as a proof of who sits there.
    QCoro::Task<void> sendRecoveryCode(QString email);
    enum CodeType { SignInCode, RecoveryCode };
    QCoro::Task<AuthSession> verifyCode(QString email, QString code, CodeType type);
    QCoro::Task<AuthSession> signInWithPassword(QString email, QString password);
    QCoro::Task<AuthSession> renew(QString refreshToken, std::chrono::seconds patience);
    enum Scope { ThisSession, OtherSessions };
    QCoro::Task<void> logOut(Scope scope);
    // Ends other sessions of the user, or one of them, so that their devices lock: also those that
    // had ended before, and whenever they learn of it.
    QCoro::Task<void> signOutDevices(QString session = {});

    // Both answer the description of the user.
    QCoro::Task<QJsonObject> updateMetadata(QJsonObject data);
    QCoro::Task<QJsonObject> verifyNewEmail(QString email, QString code);
    // Mails a code to the new address; until that came back nothing has changed.
    QCoro::Task<void> requestNewEmail(QString email);

    QCoro::Task<TotpEnrolment> enrollTotpFactor();
    QCoro::Task<void> unenrollFactor(QString factorId);
    // A code of any of the factors will do.
    QCoro::Task<AuthSession> verifyMfaCode(QStringList factorIds, QString code);

private:
    QCoro::Task<AuthSession> sessionFrom(BackendClient::AuthRequest request);

    BackendClient &m_client;
};
