#pragma once

#include "flow/answer.h"
#include "store/file/store_problem.h"

#include <QCoroTask>
#include <QObject>
#include <QTimer>

class EncryptionService;
class LocalErase;
class LocalStore;
class PreferencesStore;
class SecureStore;
class SecurityVaultService;
class StoredList;
struct CloudServices;
struct VaultDraft;

// LocalWelcome: a new user's data are ready. NeedsSetup: a new user has no key store, so that a
// master password must guard them. Locked: the vault waits for its password.
enum class VaultStatus { Loading, LocalWelcome, NeedsSetup, Locked, Unlocked };

// What a new vault is made of: nothing yet, the key that this device's data hang on, or the vault
// that the account already has.
// FinishEmptying: the account is to lose the rest of an earlier vault first.
enum class VaultSetupMode { Create, Migrate, LinkCloud, FinishEmptying };

// Whether the saved profiles can be used. Loading with a problem waits for the user to retry.
struct VaultState
{
    VaultStatus status = VaultStatus::Loading;
    StoreProblem problem = StoreProblem::None;
    QString errorText; // the technical one
    // Nothing depends on a key yet, so that a new vault may be made.
    bool isEmpty = false;
    // Locked after it was open: what runs goes on, behind the page that asks for the password.
    bool wasOpen = false;

    bool operator==(const VaultState &) const = default;
};

// Opens the user's data when the program starts, and again whenever it is asked to.
class VaultNotifier : public QObject
{
    Q_OBJECT
    Q_PROPERTY(bool isPreloading READ isPreloading NOTIFY isPreloadingChanged)

public:
    struct Services
    {
        LocalStore &store;
        SecureStore &secrets;
        EncryptionService &encryption;
        SecurityVaultService &service;
        LocalErase &erase;
        const CloudServices &cloud;
        PreferencesStore &preferences;
    };
    VaultNotifier(const Services &services, QList<StoredList *> lists);

    const VaultState &state() const { return m_state; }
    bool isPreloading() const { return m_isPreloading; }

    // First finishes an erase that was begun. One pass at a time: a call during a pass waits for
    // it. Never throws; the state tells how it ended. A vault that the user opens meanwhile stays
    // open.
    QCoro::Task<void> refresh();
    // For a user who wants it: the key store may ask for its password again.
    QCoro::Task<void> retry();
    // Goes on with what can be read of a damaged file.
    QCoro::Task<void> openDamaged();

    // Until then a new user is greeted.
    bool isLocalVaultWelcomeCompleted() const;
    void completeLocalVaultWelcome();

    // Nothing when the account cannot be reached: it may have a vault, which a second one would
    // compete with.
    QCoro::Task<std::optional<VaultSetupMode>> chooseVaultSetupMode();
    // Writes the vault, whose recovery code the user has confirmed, and opens it. Throws as
    // SecurityVaultService::writeVault().
    void completeSetup(const VaultDraft &draft);
    // A new user does without a master password.
    QCoro::Task<void> continueWithoutVault();

    // False for a wrong password. Throws VaultChangedException when there is no vault any more.
    QCoro::Task<bool> unlockWithMasterPassword(QString masterPassword);
    // Closes the open vault until its password is typed. Where nobody could open the data again
    // they stay open.
    QCoro::Task<void> lock();
    // The master password that the code opens, on this device or in the account.
    QCoro::Task<std::optional<QString>> recoverMasterPassword(QString recoveryCode);

    // Erases what no password opens any more, here and in the account. Throws StoreError, and then
    // nothing on this device has changed.
    QCoro::Task<void> startFresh();
    // It was agreed to and has broken off: part of what the account had may be gone.
    bool isFreshStartBegun() const;

Q_SIGNALS:
    void stateChanged();
    void isPreloadingChanged();
    // Nothing is saved any more, neither here nor among the preferences.
    void erased();
    // The user has proved to know the master password.
    void unlockedByUser();

private:
    QCoro::Task<void> evaluate();
    QCoro::Task<void> checkFile();
    QCoro::Task<void> checkFileAgain();
    QCoro::Task<void> finishErase();
    QCoro::Task<void> evaluateDeviceKey();
    QCoro::Task<void> evaluateVault();
    void onUnlocked(const QString &masterPassword);
    void noteFreshStart(bool isBegun);
    QCoro::Task<void> givePasswordToSync();
    void markUnlocked();
    void preloadUserData();
    void setState(const VaultState &state);
    void setPreloading(bool isPreloading);

    LocalStore &m_store;
    SecureStore &m_secrets;
    EncryptionService &m_encryption;
    SecurityVaultService &m_service;
    LocalErase &m_erase;
    const CloudServices &m_cloud;
    PreferencesStore &m_preferences;
    const QList<StoredList *> m_lists;
    VaultState m_state;
    bool m_isPreloading = false;
    std::optional<Answer<bool>> m_pass;
    enum { Unchecked, Checked, Damaged } m_file = Unchecked;
    // The lists come to the screen first.
    QTimer m_untilCheck;
    // The key store gets this time before the user is asked for the master password.
    QTimer m_patience;
};
