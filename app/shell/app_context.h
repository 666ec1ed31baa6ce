/*
 * Sets the order in which the program's objects are built and destroyed. C++ builds members as
 * they are declared here, whatever the initializer list says, and destroys them in reverse, so
 * moving a line can hand a constructor an object that does not exist yet.
 */
#pragma once

#include "account/auth_session_controller.h"
#include "connections/connection_form_actions.h"
#include "connections/connections_page_state.h"
#include "editor/query_editors.h"
#include "import_export/transfer_jobs.h"
#include "platform/app_environment.h"
#include "platform/platform_services.h"
#include "schema/database_changes.h"
#include "schema/schema_explorers.h"
#include "sessions/session_holders.h"
#include "shell/about.h"
#include "shell/clear_app_data.h"
#include "shell/home_sections.h"
#include "shell/lock/security_provider.h"
#include "shell/quick_switcher_state.h"
#include "shell/startup_gate_state.h"
#include "shell/updates/update_offer.h"
#include "shell/updates/update_service.h"
#include "ssh/profiles/ssh_terminals_page_state.h"
#include "ssh/ssh_holders.h"
#include "storage/storage_holders.h"
#include "store/store_holders.h"
#include "store/vault/vault_actions.h"
#include "support/support_center_state.h"
#include "sync/cloud_sync.h"
#include "sync/sync_actions.h"
#include "ui/ui_holders.h"

// Owns everything that lives as long as the program, in building order: each holder gets what it
// needs from those above it, by constructor. QML sees the same objects as singletons.
class AppContext
{
public:
    // Needs a non-null pointer, because services is bound to what it points to, and a running
    // QGuiApplication, whose signals are connected.
    explicit AppContext(std::unique_ptr<PlatformServices> platformServices);

    // Before the engine loads the first file.
    void giveTo(QJSEngine *engine);

private:
    void registerPages();
    void followForSync();
    void coverFileDialogs();
    OpenTerminal terminalOpener();
    QCoro::Task<bool> endWork();

    // Stands first so that it is destroyed last: members below keep pointers to its services.
    std::unique_ptr<PlatformServices> m_services;

public:
    const PlatformServices &services;
    AppEnvironment environment;
    UiHolders ui;
    StoreHolders store;
    AuthSessionController account;
    CloudSync sync;
    SyncActions syncActions;
    SshHolders ssh;
    // Above the editors, explorers and jobs, which take sessions.parts in their constructors.
    SessionHolders sessions;
    ConnectionFormActions connectionForm;
    QueryEditors editors;
    SchemaExplorers schemaExplorers;
    DatabaseChanges databaseChanges;
    TransferJobs transferJobs;
    ConnectionsPageState connectionsPage;
    SshClientFormActions sshClientForm;
    SshTerminalsPageState sshTerminalsPage;
    StorageHolders storage;
    SupportCenterState support;
    QuickSwitcherState quickSwitcher;
    VaultActions vaultActions;
    SecurityProvider security;
    // Below security, which it is given, and so destroyed before it; the connections in
    // coverFileDialogs() count on that.
    StartupGateState startupGate;
    UpdateService updates;
    UpdateOffer updateOffer;
    ClearAppData clearAppData;
    HomeSections homeSections;
    About about;
};
