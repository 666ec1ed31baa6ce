#pragma once

#include "account/auth_session_controller.h"
#include "account/held_session.h"
#include "testing/backend/test_backend.h"
#include "testing/fixtures/awaited.h"

// Programs that are signed in at the test's own account service.

inline BackendSettings testBackendSettings()
{
    return {.address = TestBackend::instance().url(), .key = TestBackend::instance().key()};
}

inline QString testAccountPassword()
{
    return QStringLiteral("open sesame");
}

// A session of an account that TestBackend::addAccount() has made with that password.
inline AuthSession newSession(const AuthSessionController &account, const QString &email)
{
    const std::shared_ptr<HeldSession> held = account.holdAnother();
    awaited(
        HeldSession::fill(held, held->requests.signInWithPassword(email, testAccountPassword())));
    return held->take();
}

// Makes an account and signs the program in. Answers its user id.
inline QString signInAnew(AuthSessionController &account, const QString &email)
{
    const QString id = TestBackend::instance().addAccount(email, testAccountPassword());
    awaited(account.takeOver(newSession(account, email)));
    awaited(account.checkDeviceSessionValid()); // writes the row of this device
    return id;
}
