#pragma once

#include "platform/platform_service.h"

#include <QString>

// Which version of the program runs.
class PackageInformation : public PlatformService
{
public:
    static constexpr auto key = "package-information";

    virtual QString version() const = 0;
    virtual QString buildNumber() const = 0;
};
