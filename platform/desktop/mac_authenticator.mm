#include "platform/desktop/mac_authenticator.h"

#import <LocalAuthentication/LocalAuthentication.h>

// The system's own window, while it is open.
struct MacAuthenticator::Prompt
{
    LAContext *context = nil;
};

MacAuthenticator::MacAuthenticator()
    : m_prompt(std::make_shared<Prompt>())
{ }

MacAuthenticator::~MacAuthenticator()
{
    stopAuthentication();
}

static LocalAuthenticator::Answer answerTo(bool passed, NSError *error)
{
    if (passed || !error)
        return {passed, {}, {}};
    switch (error.code) {
    // A finger that does not fit, a user who would rather not, and a machine without a reader or
    // with none set up are answers and no errors.
    case LAErrorAuthenticationFailed:
    case LAErrorUserCancel:
    case LAErrorUserFallback:
    case LAErrorAppCancel:
    case LAErrorSystemCancel:
    case LAErrorPasscodeNotSet:
    case LAErrorBiometryNotAvailable:
    case LAErrorBiometryNotEnrolled:
        return {};
    default:
        break;
    }
    return {false, QString::number(error.code), QString::fromNSString(error.localizedDescription)};
}

static LocalAuthenticator::Answer canEvaluate(LAPolicy policy)
{
    NSError *error = nil;
    const bool passed = [[[LAContext alloc] init] canEvaluatePolicy:policy error:&error];
    return answerTo(passed, error);
}

void MacAuthenticator::isDeviceSupported(Answered answered)
{
    answered(canEvaluate(LAPolicyDeviceOwnerAuthentication));
}

void MacAuthenticator::canCheckBiometrics(Answered answered)
{
    answered(canEvaluate(LAPolicyDeviceOwnerAuthenticationWithBiometrics));
}

void MacAuthenticator::authenticate(const QString &reason, Answered answered)
{
    if (m_prompt->context) {
        answered({false, QString::fromLatin1(inProgress), {}});
        return;
    }
    LAContext *context = [[LAContext alloc] init];
    context.localizedFallbackTitle = @""; // the program's own PIN is the other way
    m_prompt->context = context;
    const std::shared_ptr<Prompt> prompt = m_prompt;
    [context evaluatePolicy:LAPolicyDeviceOwnerAuthenticationWithBiometrics
            localizedReason:reason.toNSString()
                      reply:^(BOOL passed, NSError *error) {
                          const Answer answer = answerTo(passed, error);
                          // The system answers on a thread of its own.
                          dispatch_async(dispatch_get_main_queue(), ^{
                              if (prompt->context == context)
                                  prompt->context = nil;
                              answered(answer);
                          });
                      }];
}

void MacAuthenticator::stopAuthentication()
{
    [m_prompt->context invalidate];
    m_prompt->context = nil;
}
