#pragma once

#include "platform/local_authenticator.h"

#include <memory>

// Asks macOS for the finger or the face of the user.
class MacAuthenticator : public LocalAuthenticator
{
public:
    MacAuthenticator();
    ~MacAuthenticator() override;

    void isDeviceSupported(Answered answered) override;
    void canCheckBiometrics(Answered answered) override;
    void authenticate(const QString &reason, Answered answered) override;
    void stopAuthentication() override;

private:
    struct Prompt;

    const std::shared_ptr<Prompt> m_prompt;
};
