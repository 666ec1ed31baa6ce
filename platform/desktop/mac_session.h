#pragma once

#include "platform/system_session.h"

#include <memory>

// Hears from macOS that the screen was locked.
class MacSession : public SystemSession
{
public:
    MacSession();
    ~MacSession() override;

    void watchLocks(std::function<void()> locked) override;

private:
    struct Watch;

    std::unique_ptr<Watch> m_watch;
};
