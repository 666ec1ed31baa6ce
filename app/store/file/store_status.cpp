/*
 * Turns the state of the vault into answers for views. Nearly all of them are worked out from that
 * state at each call, so they cannot go stale; only whether loading has become slow is kept here.
 * Each state change passes through onStateChanged(), which resets the timer and emits changed(),
 * on which views read the properties again.
 */
#include "store/file/store_status.h"

#include "flow/flow.h"
#include "store/file/local_store.h"
#include "store/vault/vault_notifier.h"

#include <QDir>

using namespace Qt::StringLiterals;

StoreStatus::StoreStatus(const LocalStore &store, VaultNotifier &vault)
    : m_store(store)
    , m_vault(vault)
{
    m_patience.setSingleShot(true);
    m_patience.setInterval(2000);
    connect(&m_patience, &QTimer::timeout, this, [this] {
        m_isSlow = true;
        Q_EMIT changed();
    });
    connect(&vault, &VaultNotifier::stateChanged, this, &StoreStatus::onStateChanged);
    // Loading may be under way already, so the first wait does not depend on a state change.
    m_patience.start();
}

bool StoreStatus::isOpen() const
{
    return m_vault.state().status == VaultStatus::Unlocked;
}

QString StoreStatus::problemKey() const
{
    switch (m_vault.state().problem) {
    case StoreProblem::None:
        return {};
    case StoreProblem::KeyStoreFails:
    case StoreProblem::NoKeyStore:
        return u"store_problem_key_store"_s;
    case StoreProblem::KeyStoreLocked:
        return u"store_problem_locked"_s;
    case StoreProblem::KeyMissing:
        return u"store_problem_key_missing"_s;
    case StoreProblem::FileUnusable:
        return u"store_problem_file"_s;
    case StoreProblem::FileNewer:
        return u"store_problem_newer"_s;
    case StoreProblem::FileDamaged:
        return u"store_problem_damaged"_s;
    case StoreProblem::EraseUnfinished:
        return u"store_problem_erase"_s;
    }
    // A new StoreProblem needs its own case above: coming here is undefined behaviour, not an
    // empty key.
    Q_UNREACHABLE();
}

QString StoreStatus::errorText() const
{
    return m_vault.state().errorText;
}

QString StoreStatus::filePath() const
{
    return QDir::toNativeSeparators(m_store.filePath());
}

bool StoreStatus::lacksKeyStore() const
{
    return m_vault.state().problem == StoreProblem::NoKeyStore;
}

bool StoreStatus::canMakeVault() const
{
    const VaultState &state = m_vault.state();
    // An empty store is not enough. With NoKeyStore it gives true, with FileDamaged false, since
    // that problem has its own way out in openDamaged().
    return state.isEmpty && !isOpen() && state.problem != StoreProblem::FileUnusable
        && state.problem != StoreProblem::FileNewer && !canOpenDamaged()
        && state.problem != StoreProblem::EraseUnfinished;
}

bool StoreStatus::canStartFresh() const
{
    return m_vault.state().problem == StoreProblem::KeyMissing;
}

bool StoreStatus::canOpenDamaged() const
{
    return m_vault.state().problem == StoreProblem::FileDamaged;
}

void StoreStatus::openDamaged()
{
    startFlow("Opening the saved profiles failed", m_vault.openDamaged());
}

void StoreStatus::retry()
{
    startFlow("Opening the saved profiles failed", m_vault.retry());
}

void StoreStatus::onStateChanged()
{
    m_isSlow = false;
    // Only loading without a problem counts as waiting. start() on a running timer begins anew, so
    // a further change during loading grants another full two seconds.
    if (m_vault.state().status != VaultStatus::Loading || !problemKey().isEmpty())
        m_patience.stop();
    else
        m_patience.start();
    Q_EMIT changed();
}
