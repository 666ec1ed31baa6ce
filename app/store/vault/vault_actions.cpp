#include "store/vault/vault_actions.h"

#include "flow/flow.h"
#include "flow/on_worker.h"
#include "store/cloud_services.h"
#include "store/vault/recovery_code.h"
#include "store/vault/recovery_sheet.h"
#include "store/vault/vault_notifier.h"
#include "ui/module_file.h"

#include <QClipboard>
#include <QDateTime>
#include <QFile>
#include <QGuiApplication>
#include <QSaveFile>

using namespace Qt::StringLiterals;

VaultActions::VaultActions(VaultNotifier &vault, SecurityVaultService &service,
                           const CloudServices &cloud, UiHolders &ui)
    : m_vault(vault)
    , m_service(service)
    , m_cloud(cloud)
    , m_ui(ui)
{
    connect(&vault, &VaultNotifier::stateChanged, this, &VaultActions::onVaultChanged);
}

bool VaultActions::isSignedIn() const
{
    return !m_cloud.account->userId().isEmpty();
}

void VaultActions::onVaultChanged()
{
    // Only an open store can tell, and a start should not open it sooner for this.
    m_hasVault = m_vault.state().status == VaultStatus::Unlocked && m_service.isVaultEstablished();
    Q_EMIT changed();
}

void VaultActions::complain(const QString &key)
{
    m_ui.snackBar.show(m_ui.translator.translate(key), SnackBar::Danger);
}

void VaultActions::start(VaultForm *form, Work work, const QString &failure)
{
    if (!form->isBusy())
        startFlow("An action of the vault failed", run(form, std::move(work), failure));
}

QCoro::Task<void> VaultActions::run(QPointer<VaultForm> form, Work work, QString failure)
{
    form->setBusy(true);
    bool isOutdated = false;
    try {
        co_await whileAlive(this, work());
    } catch (const InvalidMasterPasswordException &) {
        complain(u"e2e_decrypt_failed_current_key"_s);
    } catch (const VaultChangedException &) {
        isOutdated = true;
        complain(u"vault_changed_elsewhere"_s);
    } catch (const StoreError &error) {
        m_ui.snackBar.show(failure.isEmpty() ? error.text() : failure + u' ' + error.text(),
                           SnackBar::Danger);
    }
    if (form)
        form->setBusy(false);
    if (!isOutdated)
        co_return;
    if (form)
        form->setDraft({});
    co_await whileAlive(this, m_vault.refresh());
}

void VaultActions::openVaultSetupFromSettings()
{
    startFlow("Opening the set-up of the vault failed", openSetup());
}

QCoro::Task<void> VaultActions::openSetup()
{
    const std::optional<VaultSetupMode> mode
        = co_await whileAlive(this, m_vault.chooseVaultSetupMode());
    if (!mode) {
        complain(u"vault_account_unreachable"_s);
    } else if (*mode == VaultSetupMode::LinkCloud) {
        complain(u"vault_account_has_vault"_s);
    } else {
        const QVariantMap properties{{u"migrates"_s, *mode == VaultSetupMode::Migrate}};
        co_await m_ui.pages.push(moduleFile(u"Store", u"VaultSetupScreen"), properties);
    }
}

void VaultActions::createVault(VaultForm *form, const QString &masterPassword,
                               const QString &confirmation)
{
    if (!form->isBusy() && form->check(masterPassword, confirmation))
        start(
            form, [=, this, form = QPointer(form)] { return create(form, masterPassword); },
            u"Failed to create security vault."_s);
}

QCoro::Task<void> VaultActions::create(QPointer<VaultForm> form, QString masterPassword)
{
    const VaultDraft draft = co_await whileAlive(this, m_service.setUpVault(masterPassword));
    if (form)
        form->setDraft(draft);
}

void VaultActions::completeSetup(VaultForm *form)
{
    const std::optional<VaultDraft> draft = form->draft();
    if (!draft)
        return;
    const QPointer<VaultForm> page(form);
    const auto complete = [this, page, draft]() -> QCoro::Task<void> {
        m_vault.completeSetup(*draft);
        if (page)
            Q_EMIT page->done();
        co_return;
    };
    start(form, complete, u"Failed to create security vault."_s);
}

void VaultActions::continueWithoutVault()
{
    startFlow("Going on without a vault failed", m_vault.continueWithoutVault());
}

void VaultActions::completeLocalVaultWelcome()
{
    m_vault.completeLocalVaultWelcome();
}

void VaultActions::unlockWithMasterPassword(VaultForm *form, const QString &masterPassword)
{
    if (!masterPassword.isEmpty())
        start(form, [=, this, form = QPointer(form)] { return unlock(form, masterPassword); });
}

QCoro::Task<void> VaultActions::unlock(QPointer<VaultForm> form, QString masterPassword)
{
    const bool isOpen = co_await whileAlive(this, m_vault.unlockWithMasterPassword(masterPassword));
    if (!isOpen)
        complain(u"vault_unlock_failed"_s);
    else if (form)
        Q_EMIT form->done();
}

void VaultActions::unlockWithRecoveryCode(VaultForm *form, const QString &recoveryCode)
{
    if (!recoveryCode.isEmpty())
        start(form, [=, this, form = QPointer(form)] { return recover(form, recoveryCode); });
}

QCoro::Task<void> VaultActions::recover(QPointer<VaultForm> form, QString recoveryCode)
{
    const std::optional<QString> password
        = co_await whileAlive(this, m_vault.recoverMasterPassword(recoveryCode));
    if (password)
        co_await whileAlive(this, unlock(form, *password));
    else
        complain(u"e2e_decrypt_failed_recovery_device"_s);
}

void VaultActions::openPasswordChange()
{
    m_ui.pages.show(moduleFile(u"Store", u"ChangeEncryptionKeyPage"));
}

void VaultActions::changeMasterPassword(VaultForm *form, const QString &current,
                                        const QString &replacement, const QString &confirmation)
{
    if (!form->isBusy() && form->check(replacement, confirmation))
        start(form,
              [=, this, form = QPointer(form)] { return change(form, current, replacement); });
}

QCoro::Task<void> VaultActions::change(QPointer<VaultForm> form, QString current,
                                       QString replacement)
{
    const VaultDraft draft
        = co_await whileAlive(this, m_service.changeMasterPassword(current, replacement));
    if (draft.isNewCode) {
        const QVariantMap properties{{u"code"_s, draft.recoveryCode},
                                     {u"titleKey"_s, u"e2e_change_recovery_title"_s},
                                     {u"descriptionKey"_s, u"vault_change_recovery_desc"_s}};
        const QVariant isSaved = co_await whileAlive(
            this, m_ui.pages.push(moduleFile(u"Store", u"RecoveryDialog"), properties));
        if (!isSaved.toBool())
            co_return;
    }
    m_vault.completeSetup(draft);
    m_ui.snackBar.show(m_ui.translator.translate(u"vault_change_done"_s), SnackBar::Success);
    if (form)
        Q_EMIT form->done();
}

void VaultActions::startFresh(VaultForm *form)
{
    start(
        form, [this, form = QPointer(form)] { return askAndStartFresh(form); },
        u"Failed to reset vault."_s);
}

QCoro::Task<void> VaultActions::askAndStartFresh(QPointer<VaultForm> form)
{
    const QVariant answer
        = co_await whileAlive(this, m_ui.dialogs.open(moduleFile(u"Store", u"StartFreshDialog")));
    if (!answer.toBool())
        co_return;
    co_await whileAlive(this, m_vault.startFresh());
    if (form)
        Q_EMIT form->done();
}

void VaultActions::copyRecoveryCode(const QString &code)
{
    QGuiApplication::clipboard()->setText(formatRecoveryCode(code));
    m_ui.snackBar.show(m_ui.translator.translate(u"vault_recovery_copied"_s), SnackBar::Success);
}

void VaultActions::saveRecoveryPdf(const QString &code, const QString &path)
{
    startFlow("Saving the recovery code failed", savePdf(code, path));
}

// Answers what failed. Other accounts of the machine may not read the file, not even while it is
// written.
static QString writePrivateFile(const QString &path, const QByteArray &bytes)
{
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly)
        || !file.setPermissions(QFile::ReadOwner | QFile::WriteOwner) || file.write(bytes) < 0
        || !file.commit())
        return file.errorString();
    return {};
}

QCoro::Task<void> VaultActions::savePdf(QString code, QString path)
{
    const QByteArray sheet
        = buildRecoveryPdf(QDateTime::currentDateTime(), formatRecoveryCode(code));
    const auto write = [path, sheet] { return writePrivateFile(path, sheet); };
    const QString error = co_await whileAlive(this, onWorker(write));
    if (error.isEmpty())
        m_ui.snackBar.show(u"Saved to "_s + path, SnackBar::Success);
    else
        m_ui.snackBar.show(u"Failed to save PDF: "_s + error, SnackBar::Danger);
}
