#pragma once

#include "flow/answer.h"
#include "platform/preferences_store.h"
#include "store/file/store_problem.h"
#include "store/vault/device_key.h"

#include <QObject>

class EncryptionService;
class LocalStore;
class SecureStore;

// A vault that is worked out in memory. It counts once it is written, and a new recovery code has
// to be shown before.
struct VaultDraft
{
    DeviceKey key;
    QString masterPassword;
    QString recoveryCode;
    bool isNewCode = true;
    QString payload;
    QString recoveryPayload;
    QString replacedPayload; // of the vault that changes; null for a new vault
    QString replacedPassword; // where the user has typed it
    // Where the account has a copy that this vault takes over or is to replace: its time. Null:
    // what was known about the copy holds.
    QString copyTime;
    bool isAccounts = false; // the account has this password already
};

// The current master password was asked for, and another one given.
class InvalidMasterPasswordException : public StoreError
{
public:
    InvalidMasterPasswordException();
};

// The vault was made, changed or thrown away since it was looked at, for instance on another page.
class VaultChangedException : public StoreError
{
public:
    VaultChangedException();
};

// What the key store could do for a vault without the user.
struct AutoUnlock
{
    bool isOpen = false;
    QString masterPassword; // only when it opened the vault
    StoreProblem problem = StoreProblem::None; // of a key store that is there
    QString errorText;
};

// The device key and the vault that guards it with a master password. A key that something saved
// depends on is never replaced.
class SecurityVaultService : public QObject
{
    Q_OBJECT

public:
    SecurityVaultService(LocalStore &store, SecureStore &secrets, EncryptionService &encryption,
                         PreferencesStore &preferences);

    // The way to the key without a vault: found, taken over from an earlier version, or made when
    // nothing saved can depend on another one. Ends with the key in memory, unless a vault has come
    // up meanwhile, or throws DeviceKeyError. A new key is used only after the key store gave it
    // back.
    QCoro::Task<void> ensureDeviceKey();

    bool isVaultEstablished();
    // It has been in an account, where another device may have changed its password.
    bool wasSynced();
    // It took over the account's password at some time, so that its copy there may be of another
    // vault than what was synced here before.
    bool hasJoinedAccount();
    // The time of the copy in the account that this vault is to replace, since its password has
    // changed here. Empty where the two agree.
    QString replacedCopyTime();
    QCoro::Task<AutoUnlock> resolveAutoUnlock();
    // False for a wrong password.
    QCoro::Task<bool> unlockWithPassword(QString masterPassword);
    QCoro::Task<bool> isMasterPassword(QString text);
    // What the key store remembers, when it opens the vault; else empty.
    QCoro::Task<QString> loadRememberedMasterPassword();
    // Nothing when the code does not open this device's vault. Garbled text, for which a wrong code
    // may pass, opens nothing either.
    std::optional<QString> recoverMasterPasswordLocally(const QString &recoveryCode);

    // A vault over the key in memory; over a new one only when nothing is saved.
    QCoro::Task<VaultDraft> setUpVault(QString masterPassword);
    // Keeps the user's recovery code where this device still knows it.
    QCoro::Task<VaultDraft> changeMasterPassword(QString current, QString replacement);
    // Another device has given the user a new one: the next change of the password must not bring
    // back the earlier one in its place.
    void forgetRecoveryCode();
    // For an open vault whose password the user has forgotten.
    QCoro::Task<VaultDraft> resetMasterPassword(QString replacement, QString copyTime);
    // The vault of a device that takes over the account's password, and its recovery code with it.
    // Only an account that has no copy of a vault needs a new code.
    QCoro::Task<VaultDraft> joinAccount(QString masterPassword, QString recoveryPayload,
                                        QString copyTime);
    // One statement; throws VaultChangedException when the file no longer is as it was for the
    // draft. Afterwards the key is in memory.
    void writeVault(const VaultDraft &draft);

    // Erases all that a lost key has closed for ever, and what the key store has of it.
    void deleteVaultAndDeviceKey();
    // What keeps the key store from taking a key: nothing where it would.
    QCoro::Task<AutoUnlock> lookAtKeyStore();

    // Whether the vault is known to give back the key in use to whoever has its password.
    QCoro::Task<bool> canReopen();
    // Takes the key and the remembered password from memory and key store. Only where canReopen().
    void forgetKey();

    // Whether the next start has to wait for nobody but the user.
    bool needsPassword() const;

private:
    QCoro::Task<bool> takeKeyOfEarlierVersion(DeviceKeyAnswer own);
    DeviceKey keyForVault();
    std::optional<DeviceKey> readLegacyDeviceKey() const;
    QCoro::Task<void> moveLegacyKey(DeviceKey key);
    QCoro::Task<void> cleanupLegacyKeys();
    QString readColumn(const char *column);
    QCoro::Task<QString> settledPayload();
    bool belongsToFile(const DeviceKey &key);
    bool opensSavedValue(const EncryptionService &candidate);
    void openWith(const DeviceKey &key);
    void noteProof(const DeviceKey &key);
    QCoro::Task<void> sealAnew(QString oldPayload, DeviceKey key, QString masterPassword);
    QCoro::Task<QString> unsealRecoveryCode(QString masterPassword);
    QCoro::Task<void> rememberVault(QString masterPassword, QString recoveryCode = {});
    QCoro::Task<void> forgetEntries(QList<QLatin1StringView> names);
    bool isNotedInVault(const char *column);
    void noteInVault(const char *column, bool isOn);
    void noteNeedsPassword(bool needsPassword);
    void note(QLatin1StringView name, bool isOn);

    LocalStore &m_store;
    SecureStore &m_secrets;
    EncryptionService &m_encryption;
    PreferencesStore &m_preferences;
    std::optional<Answer<bool>> m_sealing;
};
