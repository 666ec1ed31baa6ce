#include "shell/app_context.h"

#include "platform/file_dialogs.h"
#include "platform/package_information.h"
#include "platform/preferences_store.h"
#include "platform/url_launcher.h"
#include "ui/module_file.h"

AppContext::AppContext(std::unique_ptr<PlatformServices> platformServices)
    : m_services(std::move(platformServices))
    , services(*m_services)
    , ui(*services.find<PreferencesStore>(), services.find<FileDialogs>(),
         services.find<UrlLauncher>())
    , store(LocalStore::standardFolder(), services.find<SecretStore>(),
            *services.find<PreferencesStore>())
    , ssh(store, ui)
    , sessions(ui, store, ssh.tunnels)
    , connectionForm({store, ssh.tunnels, sessions.openers, environment, ui})
    , homeSections(nullptr)
    , about(services.find<PackageInformation>(), nullptr)
{
    ui.pageRegistry.add(QStringLiteral("connection.form"),
                        moduleFile(u"Connections", u"ConnectionFormPage"));
}

void AppContext::giveTo(QJSEngine *engine)
{
    ui.giveTo(engine);
    store.giveTo(engine);
    ssh.giveTo(engine);
    sessions.giveTo(engine);
    setEngineObject(engine, &connectionForm);
    setEngineObject(engine, &homeSections);
    setEngineObject(engine, &about);
}
