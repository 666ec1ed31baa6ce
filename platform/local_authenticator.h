#pragma once

#include "platform/platform_service.h"

#include <QString>

#include <functional>

// The system's check that its owner sits in front of it, by fingerprint or face. Calls never block;
// the answers come on the UI thread.
class LocalAuthenticator : public PlatformService
{
public:
    static constexpr auto key = "local-authentication";

    struct Answer
    {
        bool passed = false;
        QString errorCode; // of a check that could not be made
        QString errorText;
    };
    using Answered = std::function<void(Answer)>;

    // What an error is called when another check is still open.
    static constexpr auto inProgress = "auth_in_progress";

    // Passed: this machine has such a service.
    virtual void isDeviceSupported(Answered answered) = 0;
    // Passed: the user has set it up.
    virtual void canCheckBiometrics(Answered answered) = 0;
    // The system shows the reason in its own prompt.
    virtual void authenticate(const QString &reason, Answered answered) = 0;
    virtual void stopAuthentication() = 0;
};
