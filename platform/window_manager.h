#pragma once

#include "platform/platform_service.h"

#include <QColor>
#include <QRect>

#include <functional>

// What the program asks of its own window's place and state.
class WindowManager : public PlatformService
{
public:
    static constexpr auto key = "window-manager";

    virtual void setTitle(const QString &title) = 0;
    // Hides the title bar where its buttons can stay without it; elsewhere the frame stays as it
    // is.
    virtual void hideTitleBar() = 0;
    virtual void restoreToNormal() = 0; // out of full screen, maximised and minimised
    // Of the content. Where the system's frame around it would leave the visible area, the window
    // is made so much smaller once it is shown.
    virtual void setPlace(const QRect &place, const QRect &visibleArea) = 0;
    virtual void setMinimumSize(QSize size) = 0;
    virtual void setBackground(const QColor &colour) = 0;
    virtual void showActive() = 0;
    // The function is called each time the window is minimised or hidden.
    virtual void watchHiding(std::function<void()> hidden) = 0;
};
