#pragma once

#include "platform/platform_service.h"

#include <QString>

// What the user calls this machine.
class DeviceInformation : public PlatformService
{
public:
    static constexpr auto key = "device-information";

    virtual QString systemName() const = 0; // "Linux"
    virtual QString computerName() const = 0; // may be empty
};
