#pragma once

#include "store/vault/vault_form.h"
#include "ui/ui_holders.h"

#include <functional>

class VaultNotifier;
struct CloudServices;
struct OpenedCopy;

// What the buttons of the vault's pages do. Each action ends with the form's signal done(), or with
// a message and the form as the user left it.
class VaultActions : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(bool hasVault READ hasVault NOTIFY changed)
    Q_PROPERTY(bool isSignedIn READ isSignedIn NOTIFY changed)
    Q_PROPERTY(bool isSyncing READ isSyncing NOTIFY changed)

public:
    VaultActions(VaultNotifier &vault, SecurityVaultService &service, const CloudServices &cloud,
                 UiHolders &ui);
    static VaultActions *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<VaultActions>(engine);
    }

    // Whether a master password guards the data.
    bool hasVault() const { return m_hasVault; }
    bool isSignedIn() const;
    // What is saved here travels under the master password.
    bool isSyncing() const;

    // The one door to whatever is missing before this device has a master password and, for a
    // signed-in user, before it syncs: the wizard, the link to the account's vault, the password.
    Q_INVOKABLE void openVaultSetupFromSettings();
    // Takes over the account's master password, which the user types or has opened by the code.
    Q_INVOKABLE void linkWithPassword(VaultForm *form, const QString &masterPassword);
    Q_INVOKABLE void linkWithRecoveryCode(VaultForm *form, const QString &recoveryCode);
    // For an open vault whose password the user has forgotten, and who has proved to be the owner
    // of the account.
    Q_INVOKABLE void resetMasterPassword(VaultForm *form, const QString &replacement,
                                         const QString &confirmation);
    // Nobody knows the account's password any more: what is saved here starts a new vault there.
    Q_INVOKABLE void startOver(VaultForm *form);
    Q_INVOKABLE bool wasSynced();
    Q_INVOKABLE bool isFreshStartBegun() const;
    Q_INVOKABLE void createVault(VaultForm *form, const QString &masterPassword,
                                 const QString &confirmation);
    // The user has saved the code of the new vault.
    Q_INVOKABLE void completeSetup(VaultForm *form);
    Q_INVOKABLE void continueWithoutVault();

    Q_INVOKABLE void unlockWithMasterPassword(VaultForm *form, const QString &masterPassword);
    Q_INVOKABLE void unlockWithRecoveryCode(VaultForm *form, const QString &recoveryCode);
    // The recovery code does as well as the current password.
    Q_INVOKABLE void changeMasterPassword(VaultForm *form, const QString &current,
                                          const QString &replacement, const QString &confirmation);
    Q_INVOKABLE void openPasswordChange();
    // Asks first.
    Q_INVOKABLE void startFresh(VaultForm *form);
    Q_INVOKABLE void completeLocalVaultWelcome();

    Q_INVOKABLE void copyRecoveryCode(const QString &code);
    Q_INVOKABLE void saveRecoveryPdf(const QString &code, const QString &path);

Q_SIGNALS:
    void changed();

private:
    using Work = std::function<QCoro::Task<void>()>;
    // A page on the way to a device that syncs.
    struct SetupStep
    {
        QString page = {}; // empty: nothing is missing
        QVariantMap properties = {};
        bool finishesEmptying = false; // in place of a page: of the account
    };

    // Runs the work with the form busy. What it throws becomes a message; a text may say first what
    // failed.
    void start(VaultForm *form, Work work, const QString &failure = {});
    QCoro::Task<void> run(QPointer<VaultForm> form, Work work, QString failure);
    QCoro::Task<void> setUp();
    QCoro::Task<void> openSetup();
    QCoro::Task<std::optional<SetupStep>> missingStep();
    QCoro::Task<bool> finishEmptying();
    QCoro::Task<bool> retries();
    QCoro::Task<OpenedCopy> askAccount(QString masterPassword);
    QCoro::Task<bool> join(QPointer<VaultForm> form, QString masterPassword, QString recoveryCode);
    QCoro::Task<void> link(QPointer<VaultForm> form, QString masterPassword);
    QCoro::Task<void> linkWithCode(QPointer<VaultForm> form, QString recoveryCode);
    QCoro::Task<void> reset(QPointer<VaultForm> form, QString replacement);
    QCoro::Task<void> askAndStartOver(QPointer<VaultForm> form);
    QCoro::Task<bool> isCodeSaved(QPointer<VaultForm> form, VaultDraft draft, QString titleKey,
                                  QString descriptionKey);
    StoreError unchanged(const QString &reason) const;
    void write(const QPointer<VaultForm> &form, const VaultDraft &draft);
    QCoro::Task<void> finishSetup(QPointer<VaultForm> form, VaultDraft draft, bool replacesAccount);
    QCoro::Task<void> create(QPointer<VaultForm> form, QString masterPassword);
    QCoro::Task<bool> unlock(QPointer<VaultForm> form, QString masterPassword);
    QCoro::Task<void> recover(QPointer<VaultForm> form, QString recoveryCode);
    void leadToPasswordChange();
    QCoro::Task<VaultDraft> changedVault(QString current, QString replacement);
    QCoro::Task<void> change(QPointer<VaultForm> form, QString current, QString replacement);
    QCoro::Task<void> askAndStartFresh(QPointer<VaultForm> form);
    QCoro::Task<void> savePdf(QString code, QString path);
    void tellChanged(bool isEverywhere, const QString &successKey);
    void complain(const QString &key);
    void onVaultChanged();

    VaultNotifier &m_vault;
    SecurityVaultService &m_service;
    const CloudServices &m_cloud;
    UiHolders &m_ui;
    bool m_hasVault = false;
    bool m_isSettingUp = false;
    bool m_isEnding = false; // with the program
    // Has opened the vault for a user who seems to have forgotten the password.
    QString m_usedCode;
};
