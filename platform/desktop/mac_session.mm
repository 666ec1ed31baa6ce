#include "platform/desktop/mac_session.h"

#import <Foundation/Foundation.h>

struct MacSession::Watch
{
    explicit Watch(std::function<void()> locked)
        : observer([NSDistributedNotificationCenter.defaultCenter
            addObserverForName:@"com.apple.screenIsLocked"
                        object:nil
                         queue:NSOperationQueue.mainQueue
                    usingBlock:^(NSNotification *) { locked(); }])
    { }
    ~Watch() { [NSDistributedNotificationCenter.defaultCenter removeObserver:observer]; }

    const id observer;
};

MacSession::MacSession() = default;
MacSession::~MacSession() = default;

void MacSession::watchLocks(std::function<void()> locked)
{
    m_watch = locked ? std::make_unique<Watch>(std::move(locked)) : nullptr;
}
