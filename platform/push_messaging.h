#pragma once

#include "platform/platform_service.h"

#include <QString>

#include <optional>

// Which messaging project a deployment belongs to.
struct PushMessagingOptions
{
    QString apiKey;
    QString applicationId;
    QString senderId;
    QString projectId;
    QString storageBucket;
    QString bundleId;
};

struct PushMessage
{
    QString id;
    std::optional<QString> title; // absent when the message carries no notification
};

// The platform that delivers push messages. No desktop form exists.
class PushMessaging : public PlatformService
{
public:
    static constexpr auto key = "push-messaging-platform";

    virtual std::optional<PushMessagingOptions> defaultApp() const = 0;
    virtual void createDefaultApp(const PushMessagingOptions &options) = 0;
};
