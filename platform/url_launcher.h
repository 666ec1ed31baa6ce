#pragma once

#include "platform/platform_service.h"

#include <QUrl>

// Hands an address to the system, which opens it in the user's own program.
class UrlLauncher : public PlatformService
{
public:
    static constexpr auto key = "url-launcher";

    virtual bool open(const QUrl &address) = 0; // false when the system took nothing
};
