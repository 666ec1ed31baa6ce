/*
 * Works out one page from three sources: whether the introduction is over, the app lock and the
 * state of the vault. A change of the lock or the vault, and the end of the introduction, lead to
 * update(), which chooses again and signals only a real difference.
 */
#include "shell/startup_gate_state.h"

#include "flow/flow.h"
#include "platform/preferences_store.h"
#include "shell/lock/security_provider.h"
#include "store/vault/vault_notifier.h"

using namespace Qt::StringLiterals;

static const QString onboardingKey = u"onboarding_completed"_s;

// choosePage() runs while the object is still being built. It reads m_isOnboarding and
// m_wasUnlocked, so m_page has to stay declared after them.
StartupGateState::StartupGateState(PreferencesStore &preferences, VaultNotifier &vault,
                                   const SecurityProvider &security)
    : m_preferences(preferences)
    , m_vault(vault)
    , m_security(security)
    , m_isOnboarding(!preferences.isOn(onboardingKey))
    , m_wasUnlocked(!security.state().isLocked)
    , m_page(choosePage())
{
    connect(&vault, &VaultNotifier::stateChanged, this, &StartupGateState::update);
    connect(&security, &SecurityProvider::changed, this, &StartupGateState::update);
}

StartupGateState::Page StartupGateState::choosePage() const
{
    const VaultState &state = m_vault.state();
    // Its password is worth more than the PIN, and opens both.
    if (!m_isOnboarding && state.status == VaultStatus::Locked && !state.wasOpen)
        return VaultUnlock;
    if (!m_wasUnlocked)
        return Nothing;
    if (m_isOnboarding)
        return Onboarding;
    switch (state.status) {
    case VaultStatus::LocalWelcome:
        return LocalWelcome;
    case VaultStatus::NeedsSetup:
        return VaultSetup;
    case VaultStatus::Loading:
        // Whoever has been here before sees the home at once.
        return state.problem == StoreProblem::None && !m_vault.isLocalVaultWelcomeCompleted()
            ? Waiting
            : Home;
    case VaultStatus::Locked:
    case VaultStatus::Unlocked:
        return Home;
    }
    Q_UNREACHABLE();
}

void StartupGateState::update()
{
    // Once true, this stays true, so a later app lock does not take the page away.
    m_wasUnlocked |= !m_security.state().isLocked;
    const Page page = choosePage();
    const VaultState &vault = m_vault.state();
    // A vault that locks during use keeps the page Home, and only isCovered turns true.
    const bool isCovered = vault.status == VaultStatus::Locked && vault.wasOpen;
    const bool isOther = page != m_page || isCovered != m_isCovered;
    m_page = page;
    m_isCovered = isCovered;
    if (isOther)
        Q_EMIT pageChanged();
}

void StartupGateState::refreshVaultOnce()
{
    // The order of the operands matters: a call during the introduction must not use up the one
    // refresh.
    if (!m_isOnboarding && !std::exchange(m_isRefreshRequested, true))
        startFlow("Opening the saved profiles failed", m_vault.refresh());
}

void StartupGateState::finishOnboarding()
{
    if (const QString error = m_preferences.store(onboardingKey, true); !error.isEmpty())
        qWarning("Noting the end of the introduction failed: %ls", qUtf16Printable(error));
    // Cleared even if the note failed, so the user gets on. Both calls below read it.
    m_isOnboarding = false;
    refreshVaultOnce();
    update();
}
