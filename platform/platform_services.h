#pragma once

#include "platform/platform_service.h"

#include <map>
#include <memory>
#include <string>

// The services that the process found on this machine, each under the key of its interface. Only
// the program's start reads it; everybody else gets the interfaces they need by constructor.
class PlatformServices
{
public:
    template <typename Service> void add(std::unique_ptr<Service> service)
    {
        m_services[Service::key] = std::move(service);
    }

    // Null when the machine has no such service.
    template <typename Service> Service *find() const
    {
        const auto place = m_services.find(Service::key);
        return place == m_services.end() ? nullptr : static_cast<Service *>(place->second.get());
    }

private:
    std::map<std::string, std::unique_ptr<PlatformService>> m_services;
};
