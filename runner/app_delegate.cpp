/*
 * Once the application object exists, asks macOS for notifications and ties the program's end to
 * its last window.
 */
#include "runner/app_delegate.h"

#include "platform/desktop/mac_window.h"

#include <QGuiApplication>

void AppDelegate::applicationDidFinishLaunching(QGuiApplication &application)
{
#ifdef Q_OS_MACOS
    enum NotificationType { Badge = 1, Sound = 2, Alert = 4 };
    askForMacNotifications(Badge | Sound | Alert);
#endif
    application.setQuitOnLastWindowClosed(true);
}
