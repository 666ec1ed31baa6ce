#pragma once

#include "platform/platform_services.h"

class QQuickWindow;

// Registers what this machine offers, before the app starts.
void registerPlugins(PlatformServices &services, QQuickWindow &window);
