#pragma once

#include "platform/platform_service.h"

#include <QtLogging>

#include <map>
#include <memory>
#include <set>
#include <string>

// The services that the process found on this machine, each under the key of its interface. Only
// the program's start reads it; everybody else gets the interfaces they need by constructor.
class PlatformServices
{
public:
    void add(const char *key, std::unique_ptr<PlatformService> service)
    {
        m_services[key] = std::move(service);
    }

    // Null when the machine has no such service, which the log says once.
    template <typename Service> Service *find() const
    {
        const auto place = m_services.find(Service::key);
        auto *service
            = place == m_services.end() ? nullptr : dynamic_cast<Service *>(place->second.get());
        if (!service && m_reported.insert(Service::key).second)
            qInfo("Not available on this machine: %s", Service::key);
        return service;
    }

private:
    std::map<std::string, std::unique_ptr<PlatformService>> m_services;
    mutable std::set<std::string> m_reported;
};
