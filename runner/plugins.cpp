/*
 * Fills the app's set of platform services with the implementations for this machine. Each
 * function here adds one service under its interface type, and registerPlugins runs them in the
 * order of its table, collecting the names of entries that have no function. The window is handed
 * to every function so that they share one signature, though only the file dialogs and the window
 * manager use it.
 */
#include "runner/plugins.h"

#include "platform/desktop/desktop_services.h"
#include "platform/desktop/json_preferences.h"
#include "platform/desktop/keychain_secret_store.h"
#if defined(Q_OS_LINUX)
#include "platform/desktop/linux_session.h"
#elif defined(Q_OS_MACOS)
#include "platform/desktop/mac_authenticator.h"
#include "platform/desktop/mac_session.h"
#endif

#include <QDir>
#include <QStandardPaths>

using namespace Qt::StringLiterals;

using Registration = void (*)(PlatformServices &services, QQuickWindow &window);

static void fileDialogs(PlatformServices &services, QQuickWindow &window)
{
    services.add<FileDialogs>(std::make_unique<DesktopFileDialogs>(&window));
}

static void secureKeyStore(PlatformServices &services, QQuickWindow &)
{
    services.add<SecretStore>(std::make_unique<KeychainSecretStore>());
}

static void packageInformation(PlatformServices &services, QQuickWindow &)
{
    services.add<PackageInformation>(std::make_unique<DesktopPackageInformation>());
}

static void deviceInformation(PlatformServices &services, QQuickWindow &)
{
    services.add<DeviceInformation>(std::make_unique<DesktopDeviceInformation>());
}

static void displays(PlatformServices &services, QQuickWindow &)
{
    services.add<Displays>(std::make_unique<DesktopDisplays>());
}

// On a system that is neither Linux nor macOS the body is empty, hence the attribute on the
// parameter.
static void systemSession([[maybe_unused]] PlatformServices &services, QQuickWindow &)
{
#if defined(Q_OS_LINUX)
    services.add<SystemSession>(std::make_unique<LinuxSession>());
#elif defined(Q_OS_MACOS)
    services.add<SystemSession>(std::make_unique<MacSession>());
#endif
}

#ifdef Q_OS_MACOS
static void localAuthentication(PlatformServices &services, QQuickWindow &)
{
    services.add<LocalAuthenticator>(std::make_unique<MacAuthenticator>());
}
#else
// A null pointer of the same name lets the table below stay free of #ifdef; the entry then counts
// as missing.
static constexpr Registration localAuthentication = nullptr;
#endif

static void preferences(PlatformServices &services, QQuickWindow &)
{
    // This path contains the application name, so the name must be set before. With "korvel" on
    // Linux it is normally ~/.config/korvel/preferences.json.
    const QDir folder(QStandardPaths::writableLocation(QStandardPaths::AppConfigLocation));
    services.add<PreferencesStore>(
        std::make_unique<JsonPreferences>(folder.filePath(u"preferences.json"_s)));
}

static void urlLauncher(PlatformServices &services, QQuickWindow &)
{
    services.add<UrlLauncher>(std::make_unique<DesktopUrlLauncher>());
}

static void windowManager(PlatformServices &services, QQuickWindow &window)
{
    services.add<WindowManager>(std::make_unique<DesktopWindowManager>(window));
}

void registerPlugins(PlatformServices &services, QQuickWindow &window)
{
    static constexpr struct
    {
        // Only for the message at the end; it is read as Latin-1.
        const char *service;
        Registration registerPlugin; // none where nothing serves it here
    } plugins[] = {
        {"opening the app by link", nullptr},
        {"device information", deviceInformation},
        {"file dialogs", fileDialogs},
        {"push-messaging platform", nullptr},
        {"crash reports", nullptr},
        {"push messaging", nullptr},
        {"local notifications", nullptr},
        {"secure key store", secureKeyStore},
        {"sign-in service", nullptr},
        {"local authentication", localAuthentication},
        {"package information", packageInformation},
        {"displays", displays},
        {"system session", systemSession},
        {"preferences", preferences},
        {"URL launcher", urlLauncher},
        {"web view", nullptr},
        {"window manager", windowManager},
    };
    QStringList missing;
    for (const auto &plugin : plugins) {
        if (plugin.registerPlugin)
            plugin.registerPlugin(services, window);
        else
            missing.append(QString::fromLatin1(plugin.service));
    }
    // Goes out as information, not as a warning: closeWindow() in the tests fails on a log that
    // contains "warning:".
    qInfo("Not available on this machine: %ls", qUtf16Printable(missing.join(", "_L1)));
}
