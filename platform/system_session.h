#pragma once

#include "platform/platform_service.h"

#include <functional>

// The user's session on this machine, which may be locked while the program runs on.
class SystemSession : public PlatformService
{
public:
    static constexpr auto key = "system-session";

    // The function is called each time the session locks, until another one takes its place; an
    // empty one ends the watch.
    virtual void watchLocks(std::function<void()> locked) = 0;
};
