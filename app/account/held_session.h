#pragma once

#include "account/auth_requests.h"

// A session that nobody has taken over yet, such as that of a sign-in under way. Whoever lets go of
// it without taking it ends it at the service.
class HeldSession : private BackendTokens
{
public:
    HeldSession(const BackendSettings &settings, const Translator &translator);
    ~HeldSession();
    Q_DISABLE_COPY_MOVE(HeldSession)

    // Fills `session` with what the request answers, also when nobody waits for it any more.
    static QCoro::Task<void> fill(std::shared_ptr<HeldSession> held,
                                  QCoro::Task<AuthSession> request);
    AuthSession take();
    // The same as letting go, for who can wait.
    QCoro::Task<void> end();

    std::optional<AuthSession> session;
    // The row of this device among those that are signed in; empty before it is written.
    QString deviceRow;
    BackendClient client;
    AuthRequests requests{client};

private:
    QCoro::Task<QString> accessToken() override;
    QCoro::Task<QString> tokenAfter(QString refused) override;

    const BackendSettings m_settings;
    const Translator &m_translator;
};

// Ends a session at the service, and before that the login of its device, whose row may be empty.
// False when the service did not answer.
QCoro::Task<bool> endSession(BackendSettings settings, const Translator &translator,
                             AuthSession session, QString deviceRow);
