#include "platform/desktop/mac_session.h"

#import <Foundation/Foundation.h>

// Only an observer of this kind can ask to hear of the lock at once. Another one waits until the
// program comes to the front again, and shows everything until then.
@interface KorvelLockObserver : NSObject
- (instancetype)initWithFunction:(std::function<void()>)locked;
- (void)screenDidLock:(NSNotification *)notification;
@end

@implementation KorvelLockObserver {
    std::function<void()> _locked;
}

- (instancetype)initWithFunction:(std::function<void()>)locked
{
    self = [super init];
    if (self)
        _locked = std::move(locked);
    return self;
}

- (void)screenDidLock:(NSNotification *)notification
{
    const std::function<void()> locked = _locked; // may end the watch, and this object with it
    locked();
}

@end

struct MacSession::Watch
{
    explicit Watch(std::function<void()> locked)
        : observer([[KorvelLockObserver alloc] initWithFunction:std::move(locked)])
    {
        [NSDistributedNotificationCenter.defaultCenter
                   addObserver:observer
                      selector:@selector(screenDidLock:)
                          name:@"com.apple.screenIsLocked"
                        object:nil
            suspensionBehavior:NSNotificationSuspensionBehaviorDeliverImmediately];
    }
    ~Watch() { [NSDistributedNotificationCenter.defaultCenter removeObserver:observer]; }

    KorvelLockObserver *const observer;
};

MacSession::MacSession() = default;
MacSession::~MacSession() = default;

void MacSession::watchLocks(std::function<void()> locked)
{
    m_watch = locked ? std::make_unique<Watch>(std::move(locked)) : nullptr;
}
