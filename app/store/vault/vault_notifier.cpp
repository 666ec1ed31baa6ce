#include "store/vault/vault_notifier.h"

#include "flow/flow.h"
#include "store/file/local_store.h"
#include "store/file/old_values.h"
#include "store/file/store_log.h"
#include "store/file/stored_list.h"
#include "store/vault/security_vault_service.h"

VaultNotifier::VaultNotifier(LocalStore &store, EncryptionService &encryption,
                             SecurityVaultService &service, QList<StoredList *> lists)
    : m_store(store)
    , m_encryption(encryption)
    , m_service(service)
    , m_lists(std::move(lists))
{ }

QCoro::Task<void> VaultNotifier::refresh()
{
    if (m_pass) {
        co_await m_pass->wait();
        co_return;
    }
    m_pass.emplace();
    // An open vault stays on screen while it is looked at again.
    if (m_state.status != VaultStatus::Unlocked)
        setState({});
    VaultState failed;
    try {
        co_await whileAlive(this, evaluate());
    } catch (const DeviceKeyError &error) {
        failed = {VaultStatus::Loading, error.problem, error.text()};
    } catch (const StoreOpenError &error) {
        failed = {VaultStatus::Loading,
                  error.reason == StoreOpenError::NewerFile ? StoreProblem::FileNewer
                                                            : StoreProblem::FileUnusable,
                  error.text()};
    } catch (const StoreError &error) {
        failed = {VaultStatus::Loading, StoreProblem::FileUnusable, error.text()};
    }
    if (failed.problem != StoreProblem::None) {
        qCWarning(storeLog, "The saved profiles are not available: %s",
                  qUtf8Printable(failed.errorText));
        setState(failed);
    }
    const Answer<bool> pass = *m_pass;
    m_pass.reset();
    pass.give(true);
}

QCoro::Task<void> VaultNotifier::evaluate()
{
    m_store.database();
    co_await whileAlive(this, m_service.ensureDeviceKey());
    rewriteOldValues(m_store, m_encryption);
    markUnlocked();
}

void VaultNotifier::markUnlocked()
{
    preloadUserData();
    setState({VaultStatus::Unlocked, StoreProblem::None, {}});
    int unreadable = 0;
    for (const StoredList *list : m_lists)
        unreadable += list->unreadableCount();
    qCInfo(storeLog, "The saved profiles are open, %d entries cannot be read", unreadable);
}

void VaultNotifier::preloadUserData()
{
    setPreloading(true);
    for (StoredList *list : m_lists)
        list->markLoading();
    QString failed;
    for (StoredList *list : m_lists) {
        if (const QString error = list->load(); !error.isEmpty())
            failed = error;
    }
    setPreloading(false);
    // Empty lists would look as if nothing had ever been saved.
    if (!failed.isEmpty())
        throw StoreError(failed);
}

void VaultNotifier::setState(const VaultState &state)
{
    if (std::exchange(m_state, state) != state)
        Q_EMIT stateChanged();
}

void VaultNotifier::setPreloading(bool isPreloading)
{
    if (std::exchange(m_isPreloading, isPreloading) != isPreloading)
        Q_EMIT isPreloadingChanged();
}
