/*
 * Builds the program's long-lived objects, connects those that do not know each other, and hands
 * them to the QML engine. The constructor's initializer list passes earlier members to later ones;
 * its body then registers the pages and ties sync, file dialogs, vault and account to the rest
 * through signals and callbacks. giveTo() comes afterwards, as a separate step, once an engine
 * exists. The callbacks capture this or refer to members, so the context has to stay where it was
 * built.
 */
#include "shell/app_context.h"

#include "flow/flow.h"
#include "platform/device_information.h"
#include "platform/file_dialogs.h"
#include "platform/package_information.h"
#include "platform/preferences_store.h"
#include "platform/system_session.h"
#include "platform/url_launcher.h"
#include "platform/window_manager.h"
#include "ui/module_file.h"

#include <QGuiApplication>

using namespace Qt::StringLiterals;

// The preferences store is dereferenced here, so platformServices must hold one; the other
// services are passed on as the pointers that find() gives. The callbacks made in this list only
// capture this and reach for sessions or storage when they are called. homeSections and about get
// no parent, because they are members and a parent would try to delete them.
AppContext::AppContext(std::unique_ptr<PlatformServices> platformServices)
    : m_services(std::move(platformServices))
    , services(*m_services)
    , ui(*services.find<PreferencesStore>(), services.find<FileDialogs>(),
         services.find<UrlLauncher>())
    , store(LocalStore::standardFolder(), services.find<SecretStore>(),
            *services.find<PreferencesStore>())
    , account(store, ui, services.find<DeviceInformation>())
    , sync(store, ui, account)
    , syncActions(sync, ui)
    , ssh(store, ui)
    , sessions(ui, store, ssh)
    , connectionForm({store, ssh.tunnels, sessions.openers, environment, ui})
    , editors(
          sessions.parts,
          {store.store, store.encryption, ui.settings, ui.snackBar, ui.dialogs, ui.closingSteps})
    , schemaExplorers(sessions.parts, editors, ui)
    , databaseChanges(
          {sessions.parts, sessions.closing, editors, schemaExplorers, store.connections, ui})
    , transferJobs(sessions.parts, ui)
    , connectionsPage(store.connections, store.folders, sessions.sessions)
    , sshClientForm({store, ssh.hostKeys, terminalOpener(), ui,
                     [this](const QString &id) { sessions.openers.openStorageSession(id); }})
    , sshTerminalsPage(store, terminalOpener(), ui)
    , storage(store, ssh, sessions, ui, services.find<UrlLauncher>())
    , support(account)
    , quickSwitcher(store, sessions.sessions, ui.pageRegistry)
    , vaultActions(store.vault, store.vaultService, store.cloud, ui)
    , security(store,
               {services.find<WindowManager>(), services.find<SystemSession>(),
                services.find<LocalAuthenticator>()})
    , startupGate(store.preferences, store.vault, security)
    , updates(environment, services.find<PackageInformation>(), store.preferences, ui.links)
    , updateOffer(updates, startupGate, store.vault, ui)
    , clearAppData(store, sessions.history,
                   [this] { startFlow("Deleting the transfers failed", storage.transfers.wipe()); })
    , homeSections(nullptr)
    , about(services.find<PackageInformation>(), nullptr)
{
    registerPages();
    followForSync();
    coverFileDialogs();
    // The account gets this as a callback, since the tabs, the history and the transfers that it
    // ends are built after it.
    account.endWork = [this] { return endWork(); };
    // An erased vault takes the query history and the sync settings with it; the vault knows
    // neither of them, so both are tied to its signal here.
    QObject::connect(&store.vault, &VaultNotifier::erased, &sessions.history,
                     &QueryHistoryNotifier::forgetAll);
    QObject::connect(&store.vault, &VaultNotifier::erased, &ui.settings,
                     &SettingsNotifier::resetSync);
    editors.askBeforeClosing(sessions.closing);
    transferJobs.askBeforeClosing(sessions.closing);
}

// They are windows of the system, which the covers of ours do not hide.
void AppContext::coverFileDialogs()
{
    // Looks the dialogs up at each call and does nothing when the platform has none. One cover is
    // enough: the lock or the startup gate.
    const auto cover = [this] {
        auto *dialogs = services.find<FileDialogs>();
        if (dialogs && (security.isCovering() || startupGate.isCovered()))
            dialogs->cancelAll();
    };
    // Both connections have startupGate as their context, although the first signal comes from
    // security. The lambda reads both objects, and startupGate is destroyed first, being declared
    // later; its end cuts the connections before either object is missing.
    QObject::connect(&security, &SecurityProvider::changed, &startupGate, cover);
    QObject::connect(&startupGate, &StartupGateState::pageChanged, &startupGate, cover);
}

void AppContext::followForSync()
{
    // A profile counts as in use while it has a tab, even if the session in that tab is closed.
    sync.isInUse = [this](const QString &id) { return sessions.sessions.indexOfProfile(id) >= 0; };
    QObject::connect(&sync, &CloudSync::savedQueriesChanged, &sessions.history,
                     &QueryHistoryNotifier::readAgain);
    // Signing in leads on to the vault setup only if sync is not switched off and the store is
    // open or a vault can be made.
    QObject::connect(&account, &AuthSessionController::signedIn, &vaultActions, [this] {
        if (!sync.isSwitchedOff() && (store.status.isOpen() || store.status.canMakeVault()))
            vaultActions.openVaultSetupFromSettings();
    });
    // Relies on the order of the HomeSections values: each section up to and including Storage
    // counts as one that shows profiles. A new value placed before Storage would start syncs too.
    const auto showsProfiles = [](int section) { return section <= HomeSections::Storage; };
    // Selecting the section that is already shown starts nothing; coming from another one does, if
    // the new section shows profiles.
    QObject::connect(&homeSections, &HomeSections::selected, &sync,
                     [this, showsProfiles](int section, int previous) {
                         if (section != previous && showsProfiles(section))
                             sync.autoSyncIfDue();
                     });
    // Coming back to the program counts like opening the section that is shown. The application
    // object must exist before this context is built, or there is no sender to connect to.
    QObject::connect(qGuiApp, &QGuiApplication::applicationStateChanged, &sync,
                     [this, showsProfiles](Qt::ApplicationState state) {
                         if (state == Qt::ApplicationActive
                             && showsProfiles(homeSections.current()))
                             sync.autoSyncIfDue();
                     });
}

// Called while the initializer list still runs, so it must not use members itself; the returned
// function does so later, with the id of the client.
OpenTerminal AppContext::terminalOpener()
{
    return [this](const QString &clientId) { sessions.openers.openSshTerminalTab(clientId); };
}

// Before everything is erased: what goes on would write some of it again.
QCoro::Task<bool> AppContext::endWork()
{
    // Every question comes before the first step that ends something, so a refusal leaves tabs,
    // history and transfers as they were.
    const bool mayEnd = co_await ui.closingSteps.askAll();
    if (!mayEnd)
        co_return false;
    // The tabs close before the history is written, so that entries added by the closing are not
    // left waiting. True is answered only when the wiping of the transfers has finished too.
    sessions.sessions.closeAll();
    sessions.history.writeNow();
    co_await storage.transfers.wipe();
    co_return true;
}

// What rooms show of rooms that they do not know.
void AppContext::registerPages()
{
    // Each key stands for a QML file given by module and name, which spares the modules an import
    // of each other. The keys are plain text: a change here has to be made wherever the page is
    // asked for, and the compiler does not notice a difference.
    ui.pageRegistry.add(u"connection.form"_s, moduleFile(u"Connections", u"ConnectionFormPage"));
    ui.pageRegistry.add(u"sshClient.form"_s, moduleFile(u"Ssh", u"SshClientFormPage"));
    ui.pageRegistry.add(u"workspace.editor"_s, moduleFile(u"Editor", u"QueryEditor"));
    ui.pageRegistry.add(u"workspace.schema"_s, moduleFile(u"Schema", u"SchemaExplorer"));
    ui.pageRegistry.add(u"workspace.results"_s, moduleFile(u"Grid", u"QueryResultsPanel"));
    ui.pageRegistry.add(u"schema.diagram"_s, moduleFile(u"Designer", u"ErDiagramScreen"));
    ui.pageRegistry.add(u"importExport.import"_s, moduleFile(u"ImportExport", u"ImportDialog"));
    ui.pageRegistry.add(u"importExport.exportDatabase"_s,
                        moduleFile(u"ImportExport", u"ExportDatabaseDialog"));
    // These dialogs share the module and the prefix: "addColumn" becomes the key
    // "schema.addColumn" for AddColumnDialog in Designer.
    for (const auto &[name, type] : {std::pair("createTable", u"CreateTableDialog"),
                                     std::pair("modifyTable", u"ModifyTableDialog"),
                                     std::pair("addColumn", u"AddColumnDialog"),
                                     std::pair("modifyColumn", u"ModifyColumnDialog"),
                                     std::pair("duplicateColumn", u"DuplicateColumnDialog")}) {
        ui.pageRegistry.add(u"schema."_s + QLatin1String(name), moduleFile(u"Designer", type));
    }
    ui.pageRegistry.add(u"importExport.exportRows"_s,
                        moduleFile(u"ImportExport", u"ExportTableDataDialog"));
    ui.pageRegistry.add(u"workspace.ssh"_s, moduleFile(u"Ssh", u"TerminalScreen"));
    ui.pageRegistry.add(u"workspace.storage"_s, moduleFile(u"Storage", u"FileBrowserScreen"));
    ui.pageRegistry.add(u"storage.picker"_s, moduleFile(u"Storage", u"StorageTypePicker"));
    ui.pageRegistry.add(u"quickSwitcher"_s, moduleFile(u"Shell", u"QuickSwitcher"));
}

// The create() functions of the QML singletons fetch these objects with engineObject(), so a new
// member of that sort needs a line here. The engine gets addresses of members, so the context must
// outlive its use of them. The environment and databaseChanges are not handed over.
void AppContext::giveTo(QJSEngine *engine)
{
    ui.giveTo(engine);
    store.giveTo(engine);
    setEngineObject(engine, &account);
    setEngineObject(engine, &sync);
    setEngineObject(engine, &syncActions);
    ssh.giveTo(engine);
    sessions.giveTo(engine);
    setEngineObject(engine, &connectionForm);
    setEngineObject(engine, &editors);
    setEngineObject(engine, &schemaExplorers);
    setEngineObject(engine, &transferJobs);
    setEngineObject(engine, &connectionsPage);
    setEngineObject(engine, &sshClientForm);
    setEngineObject(engine, &sshTerminalsPage);
    storage.giveTo(engine);
    setEngineObject(engine, &support);
    setEngineObject(engine, &quickSwitcher);
    setEngineObject(engine, &vaultActions);
    setEngineObject(engine, &security);
    setEngineObject(engine, &startupGate);
    setEngineObject(engine, &updates);
    setEngineObject(engine, &updateOffer);
    setEngineObject(engine, &clearAppData);
    setEngineObject(engine, &homeSections);
    setEngineObject(engine, &about);
}
