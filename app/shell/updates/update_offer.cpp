/*
 * Decides when the update dialog opens and keeps a second one from opening over it. Signals of the
 * update service, the gate, the vault and the dialogs lead to maybeShowUpdateDialog(), while
 * checkNow() answers the user's own request with a short message or the dialog. Both ways to the
 * dialog go through show(), whose flow lasts until the dialog is closed. m_wasShown ends the
 * offers that come by themselves for good; m_isOpen counts only while a dialog is open.
 */
#include "shell/updates/update_offer.h"

#include "flow/flow.h"
#include "shell/startup_gate_state.h"
#include "shell/updates/update_service.h"
#include "store/vault/vault_notifier.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

UpdateOffer::UpdateOffer(UpdateService &updates, const StartupGateState &gate,
                         const VaultNotifier &vault, UiHolders &ui)
    : m_updates(updates)
    , m_gate(gate)
    , m_vault(vault)
    , m_ui(ui)
{
    // Each of these may end what the offer waits for.
    const auto watch = [this](const auto *object, auto signal) {
        // Queued, so the test runs after the sender has finished its change and not in the middle
        // of it.
        connect(object, signal, this, &UpdateOffer::maybeShowUpdateDialog, Qt::QueuedConnection);
    };
    watch(&updates, &UpdateService::changed);
    watch(&gate, &StartupGateState::pageChanged);
    watch(&vault, &VaultNotifier::stateChanged);
    watch(&ui.dialogs, &DialogService::coverChanged);
}

void UpdateOffer::checkForUpdates()
{
    if (m_gate.page() != StartupGateState::Onboarding)
        startFlow("Checking for updates failed", m_updates.checkForUpdates(false));
}

void UpdateOffer::maybeShowUpdateDialog()
{
    const bool isAtHome = m_gate.page() == StartupGateState::Home
        && m_vault.state().status == VaultStatus::Unlocked;
    // An offer that finds the screen covered is not lost: coverChanged leads here again.
    if (!m_wasShown && m_updates.outcome() == UpdateService::Available && isAtHome
        && !m_ui.dialogs.isCovered())
        show(true);
}

void UpdateOffer::checkNow()
{
    startFlow("Checking for updates failed", checkAndTell());
}

QCoro::Task<void> UpdateOffer::checkAndTell()
{
    // Set before the wait, or the changed signal of this check would let maybeShowUpdateDialog()
    // open the dialog as well.
    m_wasShown = true; // the answer is shown here
    co_await whileAlive(this, m_updates.checkForUpdates(true));
    if (m_updates.outcome() == UpdateService::UpToDate)
        m_ui.snackBar.show(m_ui.translator.translate(u"app_already_latest_msg"_s));
    else if (m_updates.outcome() == UpdateService::Available)
        show(false);
}

void UpdateOffer::show(bool comesByItself)
{
    if (!m_isOpen && m_ui.dialogs.hasWindow())
        startFlow("Offering an update failed", showUntilAnswered(comesByItself));
}

QCoro::Task<void> UpdateOffer::showUntilAnswered(bool comesByItself)
{
    m_isOpen = m_wasShown = true;
    const QUrl dialog = moduleFile(u"Shell", u"UpdateDialog");
    const QVariantMap properties{{u"comesByItself"_s, comesByItself}};
    co_await whileAlive(this, m_ui.dialogs.open(dialog, properties));
    m_isOpen = false;
}
