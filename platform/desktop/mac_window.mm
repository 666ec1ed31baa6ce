#include "platform/desktop/mac_window.h"

#include <QWindow>

#import <AppKit/AppKit.h>
#import <UserNotifications/UserNotifications.h>

@interface KorvelNotificationDelegate : NSObject <UNUserNotificationCenterDelegate>
@end
@implementation KorvelNotificationDelegate
@end

void hideMacTitleBar(QWindow &window)
{
#if QT_VERSION >= QT_VERSION_CHECK(6, 9, 0)
    // Qt sets the window's style anew after full screen, by its own flags.
    window.setFlags(window.flags() | Qt::ExpandedClientAreaHint | Qt::NoTitleBarBackgroundHint);
#else
    NSWindow *native = reinterpret_cast<NSView *>(window.winId()).window;
    native.titlebarAppearsTransparent = YES;
    native.titleVisibility = NSWindowTitleHidden;
    native.styleMask |= NSWindowStyleMaskFullSizeContentView;
#endif
}

void askForMacNotifications(unsigned long types)
{
    // The centre does not keep its delegate alive.
    static KorvelNotificationDelegate *delegate = [[KorvelNotificationDelegate alloc] init];
    UNUserNotificationCenter.currentNotificationCenter.delegate = delegate;
#pragma clang diagnostic push
#pragma clang diagnostic ignored "-Wdeprecated-declarations" // its successor takes no types
    [NSApp registerForRemoteNotificationTypes:static_cast<NSRemoteNotificationType>(types)];
#pragma clang diagnostic pop
}
