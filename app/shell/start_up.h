#pragma once

#include "platform/push_messaging.h"

#include <QRect>

class AppContext;
class QQuickView;

// Prepares what the first screen relies on, then shows it.
void startUp(QQuickView &window, AppContext &context);

// 1280 by 800 in the middle of the display's visible area, or all of a smaller one.
QRect mainWindowPlace(const QRect &visibleArea);

// The platform's default app for push messages, made at its first use. Throws std::runtime_error
// when there is one that belongs to another project.
void initMessagingApp(PushMessaging &platform, const PushMessagingOptions &options);
// Runs on a worker of the push-messaging platform for a message that arrives in the background.
void pushMessageBackgroundHandler(PushMessaging &platform, const PushMessagingOptions &options,
                                  const PushMessage &message);
