#pragma once

#include "platform/platform_services.h"
#include "testing/memory_secret_store.h"
#include "testing/standins.h"

// A machine on which the whole program can start: with nothing saved yet, but past its
// introduction.
inline std::unique_ptr<PlatformServices> standInServices(const QHash<QString, QVariant> &preferences
                                                         = {})
{
    auto stored = std::make_unique<StandInPreferences>();
    stored->values.insert(preferences);
    auto services = std::make_unique<PlatformServices>();
    services->add<PreferencesStore>(std::move(stored));
    services->add<FileDialogs>(std::make_unique<StandInFileDialogs>());
    services->add<UrlLauncher>(std::make_unique<StandInUrlLauncher>());
    services->add<PackageInformation>(std::make_unique<StandInPackageInformation>());
    services->add<SecretStore>(std::make_unique<MemorySecretStore>());
    return services;
}
