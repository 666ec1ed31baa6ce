#include "store/vault/vault_notifier.h"

#include "flow/flow.h"
#include "platform/preferences_store.h"
#include "store/cloud_services.h"
#include "store/file/local_store.h"
#include "store/file/old_values.h"
#include "store/file/store_log.h"
#include "store/file/stored_list.h"
#include "store/local_erase.h"
#include "store/vault/earlier_passwords.h"
#include "store/vault/encrypted_columns.h"
#include "store/vault/encryption_service.h"
#include "store/vault/secure_store.h"
#include "store/vault/security_vault_service.h"

using namespace Qt::StringLiterals;

static const QString welcomeCompletedKey = u"local_vault_welcome_completed"_s;
static const QString freshStartKey = u"vault_fresh_start_begun"_s;

VaultNotifier::VaultNotifier(const Services &services, QList<StoredList *> lists)
    : m_store(services.store)
    , m_secrets(services.secrets)
    , m_encryption(services.encryption)
    , m_service(services.service)
    , m_erase(services.erase)
    , m_cloud(services.cloud)
    , m_preferences(services.preferences)
    , m_lists(std::move(lists))
{
    if (m_service.needsPassword())
        m_state.status = VaultStatus::Locked;
    m_untilCheck.setSingleShot(true);
    m_untilCheck.setInterval(500);
    connect(&m_untilCheck, &QTimer::timeout, this,
            [this] { startFlow("Checking the file with the saved profiles failed", checkFile()); });
    m_patience.setSingleShot(true);
    m_patience.setInterval(2000);
    connect(&m_patience, &QTimer::timeout, this, [this] {
        if (m_state.status == VaultStatus::Loading)
            setState({.status = VaultStatus::Locked});
    });
}

static StoreProblem problemOf(const StoreOpenError &error)
{
    switch (error.reason) {
    case StoreOpenError::Unusable:
        return StoreProblem::FileUnusable;
    case StoreOpenError::NewerFile:
        return StoreProblem::FileNewer;
    case StoreOpenError::Damaged:
        return StoreProblem::FileDamaged;
    }
    Q_UNREACHABLE();
}

static bool isOfFile(StoreProblem problem)
{
    return problem == StoreProblem::FileUnusable || problem == StoreProblem::FileNewer
        || problem == StoreProblem::FileDamaged;
}

QCoro::Task<void> VaultNotifier::refresh()
{
    if (m_pass) {
        const Answer<bool> pass = *m_pass;
        co_await whileAlive(this, pass.wait());
        // An erase that has begun meanwhile waits for a pass of its own.
        if (m_erase.isBegun() && m_state.problem == StoreProblem::None)
            co_await whileAlive(this, refresh());
        co_return;
    }
    m_pass.emplace();
    if (isOfFile(m_state.problem)) // there may be another one in its place
        m_store.close();
    // What is on the screen stays while it is looked at again, with the button that asked for it.
    VaultState before = m_state;
    if (before.status != VaultStatus::Locked && before.status != VaultStatus::NeedsSetup)
        before = {.status = before.status, .isEmpty = before.isEmpty};
    setState(before);
    VaultState failed;
    try {
        if (m_erase.isBegun())
            co_await whileAlive(this, finishErase());
        co_await whileAlive(this, evaluate());
    } catch (const DeviceKeyError &error) {
        if (!m_encryption.isLoaded())
            failed = {.problem = error.problem, .errorText = error.text()};
    } catch (const StoreOpenError &error) {
        failed = {.problem = problemOf(error), .errorText = error.text()};
    } catch (const StoreError &error) {
        failed = {.problem = StoreProblem::FileUnusable, .errorText = error.text()};
    }
    if (m_erase.isBegun())
        failed.problem = StoreProblem::EraseUnfinished;
    m_patience.stop();
    if (failed.problem != StoreProblem::None) {
        qCWarning(storeLog, "The saved profiles are not available: %s",
                  qUtf8Printable(failed.errorText));
        failed.isEmpty = m_state.isEmpty;
        setState(failed);
    }
    const Answer<bool> pass = *m_pass;
    m_pass.reset();
    pass.give(true);
}

QCoro::Task<void> VaultNotifier::retry()
{
    m_secrets.mayAskUser();
    return refresh();
}

// Before anything saved is read.
QCoro::Task<void> VaultNotifier::finishErase()
{
    setState({});
    co_await whileAlive(this, m_erase.finish());
    for (StoredList *list : m_lists)
        list->forget();
    Q_EMIT erased();
}

// Beside the window: the start does not wait for it.
QCoro::Task<void> VaultNotifier::checkFile()
{
    const QString damage = co_await whileAlive(this, m_store.findDamage());
    if (damage.isEmpty())
        co_return;
    if (m_state.status != VaultStatus::Unlocked) {
        m_file = Unchecked; // the next unlock tells of it
        co_return;
    }
    qCWarning(storeLog, "The file with the saved profiles is damaged: %ls",
              qUtf16Printable(damage));
    m_file = Damaged;
    setState({.problem = StoreProblem::FileDamaged, .errorText = damage});
}

QCoro::Task<void> VaultNotifier::checkFileAgain()
{
    m_store.close();
    const QString damage = co_await whileAlive(this, m_store.findDamage());
    if (!damage.isEmpty())
        throw StoreOpenError(StoreOpenError::Damaged, damage);
    m_file = Checked;
}

QCoro::Task<void> VaultNotifier::openDamaged()
{
    m_file = Checked;
    return refresh();
}

QCoro::Task<void> VaultNotifier::evaluate()
{
    if (m_file == Damaged)
        co_await whileAlive(this, checkFileAgain());
    m_store.database();
    if (m_state.status != VaultStatus::Unlocked)
        co_await whileAlive(this, wipeDeletedText(m_store, m_preferences));
    if (!m_encryption.isLoaded() && !m_service.isVaultEstablished())
        co_await whileAlive(this, evaluateDeviceKey());
    else if (!m_encryption.isLoaded())
        co_await whileAlive(this, evaluateVault());
    else if (m_state.status == VaultStatus::Unlocked || isLocalVaultWelcomeCompleted())
        markUnlocked();
}

QCoro::Task<void> VaultNotifier::evaluateDeviceKey()
{
    const bool isEmpty = !hasSavedSecrets(m_store.database());
    VaultState before = m_state.status == VaultStatus::Locked ? VaultState() : m_state;
    before.isEmpty = isEmpty;
    setState(before);
    std::optional<DeviceKeyError> failure;
    try {
        co_await whileAlive(this, m_service.ensureDeviceKey());
    } catch (const DeviceKeyError &error) {
        failure.emplace(error);
    }
    if (m_state.status == VaultStatus::Unlocked)
        co_return;
    if (m_service.isVaultEstablished()) {
        co_await whileAlive(this, evaluateVault());
        co_return;
    }
    if (failure) {
        if (!isEmpty || isLocalVaultWelcomeCompleted())
            throw *failure;
        setState({VaultStatus::NeedsSetup, failure->problem, failure->text(), isEmpty});
        co_return;
    }
    if (isLocalVaultWelcomeCompleted())
        markUnlocked();
    else
        setState({.status = VaultStatus::LocalWelcome, .isEmpty = isEmpty});
}

QCoro::Task<void> VaultNotifier::evaluateVault()
{
    if (m_state.status != VaultStatus::Locked) {
        setState({});
        m_patience.start();
    }
    const AutoUnlock unlock = co_await whileAlive(this, m_service.resolveAutoUnlock());
    m_patience.stop();
    // The user was quicker, and has opened the vault or thrown it away.
    if (m_state.status == VaultStatus::Unlocked || !m_service.isVaultEstablished())
        co_return;
    if (!unlock.isOpen) {
        setState({VaultStatus::Locked, unlock.problem, unlock.errorText, false, m_state.wasOpen});
        co_return;
    }
    onUnlocked(unlock.masterPassword);
    // The vault opened without its password, and sync needs that.
    if (unlock.masterPassword.isEmpty() && !m_cloud.account->userId().isEmpty())
        startFlow("Handing the password to sync failed", givePasswordToSync());
}

QCoro::Task<void> VaultNotifier::givePasswordToSync()
{
    const QString password = co_await whileAlive(this, m_service.loadRememberedMasterPassword());
    if (!password.isEmpty())
        m_cloud.sync->setPassword(password);
}

bool VaultNotifier::isLocalVaultWelcomeCompleted() const
{
    return m_preferences.isOn(welcomeCompletedKey);
}

static void markWelcomeCompleted(PreferencesStore &preferences)
{
    if (preferences.isOn(welcomeCompletedKey))
        return;
    if (const QString error = preferences.store(welcomeCompletedKey, true); !error.isEmpty())
        qCWarning(storeLog, "Noting the end of the welcome failed: %s", qUtf8Printable(error));
}

void VaultNotifier::completeLocalVaultWelcome()
{
    markWelcomeCompleted(m_preferences);
    startFlow("Opening the saved profiles failed", refresh());
}

void VaultNotifier::onUnlocked(const QString &masterPassword)
{
    if (m_erase.isBegun()) { // what is saved from now on would go with the rest
        m_encryption.forgetKeyMaterial();
        return;
    }
    if (!masterPassword.isEmpty())
        m_cloud.sync->setPassword(masterPassword);
    markWelcomeCompleted(m_preferences);
    noteFreshStart(false);
    // The vault is open, whatever now becomes of the lists.
    try {
        markUnlocked();
    } catch (const StoreError &error) {
        setState({.problem = StoreProblem::FileUnusable, .errorText = error.text()});
    }
}

QCoro::Task<std::optional<VaultSetupMode>> VaultNotifier::chooseVaultSetupMode()
{
    const CloudData data = co_await whileAlive(this, m_cloud.vault->hasData());
    if (data == CloudData::Unreachable)
        co_return std::nullopt;
    if (data == CloudData::HalfEmptied)
        co_return VaultSetupMode::FinishEmptying;
    if (data == CloudData::Yes)
        co_return VaultSetupMode::LinkCloud;
    const bool isMigration = m_encryption.isLoaded() && hasSavedSecrets(m_store.database());
    co_return isMigration ? VaultSetupMode::Migrate : VaultSetupMode::Create;
}

void VaultNotifier::completeSetup(const VaultDraft &draft)
{
    // First of all: whatever the account has under the password that ends now is sealed anew later.
    // Sync may be switched off here, or nobody signed in, and go on later.
    const bool mayBeInAccount = !m_cloud.sync->password().isEmpty() || m_service.wasSynced();
    const QString earlier
        = draft.replacedPassword.isEmpty() ? m_cloud.sync->password() : draft.replacedPassword;
    if (mayBeInAccount && m_encryption.isLoaded() && earlier != draft.masterPassword)
        rememberEarlierPassword(m_preferences, m_encryption, earlier);
    m_service.writeVault(draft);
    onUnlocked(draft.masterPassword);
    Q_EMIT unlockedByUser();
}

QCoro::Task<void> VaultNotifier::continueWithoutVault()
{
    markWelcomeCompleted(m_preferences);
    setState({.isEmpty = m_state.isEmpty});
    co_await whileAlive(this, retry());
}

QCoro::Task<bool> VaultNotifier::unlockWithMasterPassword(QString masterPassword)
{
    if (!m_service.isVaultEstablished()) // no password is wrong there
        throw VaultChangedException();
    const bool isOpen = co_await whileAlive(this, m_service.unlockWithPassword(masterPassword));
    if (isOpen) {
        onUnlocked(masterPassword);
        Q_EMIT unlockedByUser();
    }
    co_return isOpen;
}

QCoro::Task<void> VaultNotifier::lock()
{
    if (m_pass) { // which may be opening it
        const Answer<bool> pass = *m_pass;
        co_await whileAlive(this, pass.wait());
    }
    bool canReopen = false;
    try {
        canReopen = co_await whileAlive(this, m_service.canReopen());
    } catch (const StoreError &error) {
        qCWarning(storeLog, "The vault stays open: %s", error.what());
    }
    if (!canReopen)
        co_return;
    m_service.forgetKey();
    // What tells of a damaged file stays, and leads to the password.
    if (m_state.status == VaultStatus::Unlocked)
        setState({.status = VaultStatus::Locked, .wasOpen = true});
}

QCoro::Task<std::optional<QString>> VaultNotifier::recoverMasterPassword(QString recoveryCode)
{
    if (const auto local = m_service.recoverMasterPasswordLocally(recoveryCode))
        co_return local;
    if (m_cloud.account->userId().isEmpty())
        co_return std::nullopt;
    co_return co_await m_cloud.vault->recoverMasterPassword(recoveryCode);
}

QCoro::Task<void> VaultNotifier::startFresh()
{
    if (!m_cloud.account->userId().isEmpty()) {
        QString error = co_await whileAlive(this, m_cloud.account->endOtherSessions());
        if (error.isEmpty()) {
            noteFreshStart(true);
            error = co_await whileAlive(this, m_cloud.vault->clear());
        }
        if (!error.isEmpty())
            throw StoreError(error);
    }
    m_service.deleteVaultAndDeviceKey();
    noteFreshStart(false);
    m_cloud.sync->setPassword({});
    setState({.status = VaultStatus::NeedsSetup, .isEmpty = true});
    const AutoUnlock keyStore = co_await whileAlive(this, m_service.lookAtKeyStore());
    if (m_state.status == VaultStatus::NeedsSetup)
        setState({VaultStatus::NeedsSetup, keyStore.problem, keyStore.errorText, true});
}

bool VaultNotifier::isFreshStartBegun() const
{
    return m_preferences.isOn(freshStartKey);
}

void VaultNotifier::noteFreshStart(bool isBegun)
{
    if (isFreshStartBegun() == isBegun)
        return;
    if (const QString error = m_preferences.store(freshStartKey, isBegun); !error.isEmpty())
        qCWarning(storeLog, "Noting the new vault failed: %ls", qUtf16Printable(error));
}

void VaultNotifier::markUnlocked()
{
    rewriteOldValues(m_store, m_encryption);
    preloadUserData();
    setState({VaultStatus::Unlocked, StoreProblem::None, {}});
    if (m_file == Unchecked) {
        m_file = Checked;
        m_untilCheck.start();
    }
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
