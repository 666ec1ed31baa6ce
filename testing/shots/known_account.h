#pragma once

#include "shot.h"

#include "testing/backend/test_account.h"

// Signs a user in who has nothing left to set up: a new one would be led on to a master password.
inline void signInKnown(ShotStage &stage, const QString &email)
{
    AuthSessionController &account = stage.program.account;
    QObject::disconnect(&account, &AuthSessionController::signedIn, nullptr, nullptr);
    signInAnew(account, email);
}
