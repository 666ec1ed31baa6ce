#pragma once

#include "platform/platform_service.h"

#include <QString>

#include <functional>

// How an entry of the key store stands. Only found and absent tell whether it exists.
struct SecretAnswer
{
    // NoKeyStore: this machine has none, so that asking again is of no use.
    enum Outcome { Found, Absent, Locked, Failed, NoKeyStore };

    Outcome outcome = Failed;
    QString text; // the secret when found, the reason when locked or failed
};

// The system's store for secrets: texts under text keys that only this user can read. Calls never
// block: the user may have to type a password first. The answer comes on the UI thread.
class SecretStore : public PlatformService
{
public:
    static constexpr auto key = "secret-store";
    using Answered = std::function<void(SecretAnswer)>;

    virtual void read(const QString &name, Answered answered) = 0;
    // Found once the text is stored.
    virtual void write(const QString &name, const QString &text, Answered answered) = 0;
    // Absent once the entry is gone, also when there was none.
    virtual void remove(const QString &name, Answered answered) = 0;
    // Whether a call would have to ask the user first. Yes from a store that cannot tell.
    virtual void findWhetherLocked(std::function<void(bool isLocked)> found) { found(true); }
};
