#pragma once

#include "platform/platform_service.h"

#include <QRect>

// The displays of the machine, in logical pixels.
class Displays : public PlatformService
{
public:
    static constexpr auto key = "displays";

    // The part that no panel covers, of the display under the pointer, else of the primary one.
    virtual QRect visibleArea() const = 0;
};
