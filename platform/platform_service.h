#pragma once

// What every service of the machine has in common, so that the runner can register them alike.
class PlatformService
{
public:
    virtual ~PlatformService() = default;

protected:
    PlatformService() = default;
    PlatformService(const PlatformService &) = delete;
    PlatformService &operator=(const PlatformService &) = delete;
};
