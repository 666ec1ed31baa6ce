/*
 * Carries out what the user does with the vault in forms and settings. A form's action goes
 * through start() to run(), which marks the form busy and turns store errors into snack bar
 * messages. New passwords are first worked out as a VaultDraft in memory, then a new recovery code
 * is shown, and only then does write() store the draft; syncing comes last. The set-up from
 * settings is a loop that asks missingStep() what is still lacking until nothing is. A recovery
 * code that let the user in is kept in m_usedCode until the page for changing the password can be
 * shown.
 */
#include "store/vault/vault_actions.h"

#include "flow/flow.h"
#include "flow/on_worker.h"
#include "platform/whole_file.h"
#include "store/cloud_services.h"
#include "store/file/store_log.h"
#include "store/vault/recovery_code.h"
#include "store/vault/recovery_sheet.h"
#include "store/vault/vault_notifier.h"
#include "ui/module_file.h"

#include <QClipboard>
#include <QDateTime>
#include <QGuiApplication>

using namespace Qt::StringLiterals;

VaultActions::VaultActions(VaultNotifier &vault, SecurityVaultService &service,
                           const CloudServices &cloud, UiHolders &ui)
    : m_vault(vault)
    , m_service(service)
    , m_cloud(cloud)
    , m_ui(ui)
{
    // Both signals lead to the same slot, because m_hasVault has to be worked out anew in either
    // case.
    connect(&vault, &VaultNotifier::stateChanged, this, &VaultActions::onVaultChanged);
    // A vault that was made over open data leaves the state as it was.
    connect(&vault, &VaultNotifier::unlockedByUser, this, &VaultActions::onVaultChanged);
    // m_hasVault does not depend on the account, so a change of user is only passed on.
    connect(cloud.account, &Account::userIdChanged, this, &VaultActions::changed);
    // Once this closing step has run, write() refuses every draft, so an action still waiting for
    // the account or a page cannot change the vault while the program ends.
    ui.closingSteps.add(this, [this]() -> QCoro::Task<void> {
        m_isEnding = true;
        co_return;
    });
}

bool VaultActions::isSignedIn() const
{
    return !m_cloud.account->userId().isEmpty();
}

// Being signed in is not enough: until the sync has the master password, a change made here is
// treated as a local one.
bool VaultActions::isSyncing() const
{
    return isSignedIn() && !m_cloud.sync->password().isEmpty();
}

// For those who cannot catch anything: signals and views.
static bool answerOf(const std::function<bool()> &question)
{
    // A failed look gives false, the same as a plain no. Callers cannot tell the two apart; only
    // the log can.
    try {
        return question();
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Looking at the vault failed: %s", error.what());
        return false;
    }
}

// While the vault is locked, m_hasVault is false even if there is one. The && keeps the service
// from being asked in that state.
void VaultActions::onVaultChanged()
{
    // Only an open store can tell, and a start should not open it sooner for this.
    m_hasVault = m_vault.state().status == VaultStatus::Unlocked
        && answerOf([this] { return m_service.isVaultEstablished(); });
    Q_EMIT changed();
}

void VaultActions::complain(const QString &key)
{
    m_ui.snackBar.show(m_ui.translator.translate(key), SnackBar::Danger);
}

// A press on a busy form is dropped, not queued. The failure text is put before the message of a
// general StoreError only; a wrong password and a changed vault have messages of their own.
void VaultActions::start(VaultForm *form, Work work, const QString &failure)
{
    if (!form->isBusy())
        startFlow("An action of the vault failed", run(form, std::move(work), failure));
}

// The form is held by QPointer because its page can be closed during any wait, so it is tested
// again after the work. The work itself stays in this coroutine's frame until it has finished,
// which keeps alive what its lambda has captured.
QCoro::Task<void> VaultActions::run(QPointer<VaultForm> form, Work work, QString failure)
{
    // A QCoro task runs at once up to its first suspension, so the form is busy before start()
    // returns and the next press already finds it so.
    form->setBusy(true);
    bool isOutdated = false;
    try {
        // The two special exceptions derive from StoreError and have to be caught before it, or
        // the general handler would take them.
        co_await whileAlive(this, work());
    } catch (const InvalidMasterPasswordException &) {
        complain(u"e2e_decrypt_failed_current_key"_s);
    } catch (const VaultChangedException &) {
        // Only noted here, since C++ allows no co_await inside a catch block; the refresh follows
        // below.
        isOutdated = true;
        complain(u"vault_changed_meanwhile"_s);
    } catch (const StoreError &error) {
        m_ui.snackBar.show(failure.isEmpty() ? error.text() : failure + u' ' + error.text(),
                           SnackBar::Danger);
    }
    if (form)
        form->setBusy(false);
    if (!isOutdated)
        co_return;
    // The draft was worked out for a vault that has changed since, so writing it again would be
    // refused again. It is taken from the form before the state is read anew.
    if (form)
        form->setDraft({});
    co_await whileAlive(this, m_vault.refresh());
}

// exchange() returns the earlier value: the first press gets false and starts, a second one gets
// true and does nothing until setUp() has reset the flag.
void VaultActions::openVaultSetupFromSettings()
{
    // The account may take its time: further presses would open further pages.
    if (!std::exchange(m_isSettingUp, true))
        startFlow("Opening the set-up of the vault failed", setUp());
}

QCoro::Task<void> VaultActions::setUp()
{
    try {
        co_await whileAlive(this, openSetup());
    } catch (const StoreError &error) {
        m_ui.snackBar.show(error.text(), SnackBar::Danger);
    }
    // Reached after success and after a StoreError alike. The flag has to fall before the next
    // call, which returns at once while a set-up is running.
    m_isSettingUp = false;
    leadToPasswordChange();
}

QCoro::Task<bool> VaultActions::retries()
{
    // Without a window there is nothing to ask in, so the user gets the message and the answer is
    // no, which ends the loop in openSetup().
    if (!m_ui.dialogs.hasWindow()) {
        complain(u"vault_account_unreachable"_s);
        co_return false;
    }
    co_return co_await m_ui.confirm(u"vault_master_password"_s, u"vault_account_unreachable"_s,
                                    u"store_retry"_s, DialogAction::Main);
}

// Nothing is planned ahead: each round looks at the vault and the account afresh, as a finished
// step changes what is missing. A new device may first need a vault, and in the next round turn
// out to agree with the account, which gives an empty step and ends the loop.
QCoro::Task<void> VaultActions::openSetup()
{
    const bool wasSignedIn = isSignedIn();
    bool hasChanged = false;
    for (;;) {
        const std::optional<SetupStep> step = co_await whileAlive(this, missingStep());
        if (wasSignedIn && !isSignedIn())
            co_return; // the service has ended the session meanwhile
        if (!step && hasChanged)
            co_return; // the last page has told what was changed
        // No step means that the account gave no answer. Before any change the user may retry;
        // after one, the branch above has already ended quietly.
        if (!step) {
            const bool isWanted = co_await whileAlive(this, retries());
            if (!isWanted)
                co_return;
            continue;
        }
        // Has to come before the test for an empty page: this step has no page either and would
        // pass for a finished set-up.
        if (step->finishesEmptying) {
            const bool isEmptied = co_await whileAlive(this, finishEmptying());
            if (!isEmptied)
                co_return;
            hasChanged = true;
            continue;
        }
        if (step->page.isEmpty())
            co_return;
        const QVariant isDone = co_await whileAlive(
            this, m_ui.pages.push(moduleFile(u"Store", step->page), step->properties));
        // A page that was left without finishing ends the whole set-up, and sync is not switched
        // on for it.
        if (!isDone.toBool())
            co_return;
        hasChanged = true;
        m_cloud.sync->switchOn();
    }
}

// None when the account cannot be asked.
QCoro::Task<std::optional<VaultActions::SetupStep>> VaultActions::missingStep()
{
    // There are three kinds of result: nullopt where the account could not be asked, a step
    // without page or flag where nothing is missing, and otherwise the step to take next.
    if (!m_service.isVaultEstablished()) {
        const std::optional<VaultSetupMode> mode
            = co_await whileAlive(this, m_vault.chooseVaultSetupMode());
        if (!mode)
            co_return std::nullopt;
        if (*mode == VaultSetupMode::FinishEmptying)
            co_return SetupStep{.finishesEmptying = true};
        // For LinkCloud the page gets links = true and migrates = false, for Migrate the reverse;
        // for a mode that is neither, both are false.
        const SetupStep wizard{u"VaultSetupScreen"_s,
                               {{u"links"_s, *mode == VaultSetupMode::LinkCloud},
                                {u"migrates"_s, *mode == VaultSetupMode::Migrate}}};
        co_return wizard;
    }
    // Without an account, a vault on this device is all that is needed.
    if (!isSignedIn())
        co_return SetupStep();
    // The key store is tried first, so that the user is asked for the password only where it has
    // none that opens the vault.
    if (m_cloud.sync->password().isEmpty()) {
        const QString remembered
            = co_await whileAlive(this, m_service.loadRememberedMasterPassword());
        if (!remembered.isEmpty())
            m_cloud.sync->setPassword(remembered);
    }
    // Read again, because the lines above may just have set it.
    const QString password = m_cloud.sync->password();
    if (password.isEmpty())
        co_return SetupStep{u"VaultUnlockScreen"_s};
    const OpenedCopy copy = co_await whileAlive(this, m_cloud.vault->opens(password));
    if (copy.answer == CloudData::Unreachable)
        co_return std::nullopt;
    // The password was changed here, and the next sync takes that there.
    const bool isReplaced = !copy.time.isEmpty() && copy.time == m_service.replacedCopyTime();
    // The test for an empty time matters: replacedCopyTime() is empty where nothing is to be
    // replaced, so a copy without a time would otherwise compare equal and count as replaced.
    if (copy.answer == CloudData::Yes || isReplaced)
        co_return SetupStep();
    if (copy.answer == CloudData::HalfEmptied)
        co_return SetupStep{.finishesEmptying = true};
    // The password in use does not fit the account, and this device is not about to replace the
    // copy there. The page is therefore opened for linking, with follows set.
    const SetupStep link{u"VaultSetupScreen"_s, {{u"links"_s, true}, {u"follows"_s, true}}};
    co_return link;
}

// What is saved here then goes up again.
QCoro::Task<bool> VaultActions::finishEmptying()
{
    const bool isWanted
        = co_await whileAlive(this,
                              m_ui.confirm(u"vault_emptying_title"_s, u"vault_emptying_desc"_s,
                                           u"vault_emptying_finish"_s, DialogAction::Destructive));
    // A refusal ends the set-up in openSetup() and leaves the account as it is.
    if (!isWanted)
        co_return false;
    // clear() reports failure as text, not by throwing. It is thrown on from here, so that setUp()
    // shows it and sync is not switched on.
    const QString error = co_await whileAlive(this, m_cloud.vault->clear());
    if (!error.isEmpty())
        throw StoreError(error);
    m_cloud.sync->switchOn();
    co_return true;
}

// Throws StoreError when the account does not answer.
QCoro::Task<OpenedCopy> VaultActions::askAccount(QString masterPassword)
{
    // Callers ask this before they work out a draft, so an account that does not answer stops them
    // with nothing written. Any other answer is theirs to judge.
    const OpenedCopy copy = co_await whileAlive(this, m_cloud.vault->opens(masterPassword));
    if (copy.answer == CloudData::Unreachable)
        throw StoreError(m_ui.translator.translate(u"vault_account_unreachable"_s));
    co_return copy;
}

// Whoever has left the form, or the program, was told that the password is not saved.
static void stopIfLeft(const QPointer<VaultForm> &form)
{
    if (!form)
        throw FlowAbandoned();
}

// The user has a new password and perhaps a new code at hand, and has to know which ones hold.
StoreError VaultActions::unchanged(const QString &reason) const
{
    return StoreError(m_ui.translator.translate(u"vault_unchanged"_s) + u' ' + reason);
}

// There is no wait between the two checks and completeSetup(), so the form cannot go in between.
// Callers have to be done with the code page by now, since nothing here asks about it.
void VaultActions::write(const QPointer<VaultForm> &form, const VaultDraft &draft)
{
    stopIfLeft(form);
    if (m_isEnding)
        throw FlowAbandoned();
    try {
        m_vault.completeSetup(draft);
    } catch (const VaultChangedException &) {
        // Passed on unaltered: run() knows this type and refreshes the state for it. Wrapped by
        // unchanged(), it would be a plain StoreError and the old draft would stay in the form.
        throw;
    } catch (const StoreError &error) {
        throw unchanged(error.text());
    }
    if (form) // the page may go with the state that it was shown for
        form->noteWritten();
}

QCoro::Task<bool> VaultActions::isCodeSaved(QPointer<VaultForm> form, VaultDraft draft,
                                            QString titleKey, QString descriptionKey)
{
    // Checked before the page opens, so that no code is shown for a form that has gone.
    stopIfLeft(form);
    const QVariantMap properties{{u"code"_s, draft.recoveryCode},
                                 {u"titleKey"_s, titleKey},
                                 {u"descriptionKey"_s, descriptionKey}};
    const QVariant isSaved = co_await whileAlive(
        this, m_ui.pages.push(moduleFile(u"Store", u"RecoveryDialog"), properties));
    // Only a clear yes from the page counts. Leaving it gives false, and the callers then write
    // nothing.
    co_return isSaved.toBool();
}

// False when the account has another password.
QCoro::Task<bool> VaultActions::join(QPointer<VaultForm> form, QString masterPassword,
                                     QString recoveryCode)
{
    // The account has to confirm the password before the vault here is touched; any answer but Yes
    // leaves this device as it was.
    const OpenedCopy copy = co_await askAccount(masterPassword);
    if (copy.answer != CloudData::Yes)
        co_return false;
    VaultDraft draft = co_await whileAlive(
        this, m_service.joinAccount(masterPassword, copy.recoveryPayload, copy.time));
    // The code that the user typed goes into the draft, so that it is the one known for this vault
    // from now on.
    if (!recoveryCode.isEmpty())
        draft.recoveryCode = recoveryCode;
    if (draft.isNewCode) {
        const bool isSaved = co_await isCodeSaved(form, draft, u"e2e_change_recovery_title"_s,
                                                  u"vault_change_recovery_desc"_s);
        // Thrown and not returned as false, because false tells the callers that the account has
        // another password, and they would show the wrong message.
        if (!isSaved)
            throw StoreError(m_ui.translator.translate(u"vault_recovery_warning"_s));
    }
    write(form, draft);
    co_return true;
}

void VaultActions::linkWithPassword(VaultForm *form, const QString &masterPassword)
{
    // The lambda's own form is a QPointer that hides the raw pointer of the same name, and the
    // password is copied, as both have to outlast this call.
    if (!masterPassword.isEmpty())
        start(form, [=, this, form = QPointer(form)] { return link(form, masterPassword); });
}

QCoro::Task<void> VaultActions::link(QPointer<VaultForm> form, QString masterPassword)
{
    const bool isLinked = co_await join(form, masterPassword, QString());
    if (!isLinked)
        complain(u"e2e_decrypt_failed_link"_s);
    else if (form)
        Q_EMIT form->done();
}

void VaultActions::linkWithRecoveryCode(VaultForm *form, const QString &recoveryCode)
{
    // Trimmed for the test only; the code is passed on as it was typed.
    if (!recoveryCode.trimmed().isEmpty())
        start(form, [=, this, form = QPointer(form)] { return linkWithCode(form, recoveryCode); });
}

QCoro::Task<void> VaultActions::linkWithCode(QPointer<VaultForm> form, QString recoveryCode)
{
    // The code is good for the password only. From there on the way is the same as with a typed
    // password, and join() still asks the account about it.
    const std::optional<QString> password
        = co_await whileAlive(this, m_cloud.vault->recoverMasterPassword(recoveryCode));
    if (!password) {
        complain(u"e2e_decrypt_failed_recovery_code"_s);
        co_return;
    }
    const bool isLinked = co_await join(form, *password, recoveryCode);
    if (!isLinked) {
        complain(u"e2e_decrypt_failed_link"_s);
        co_return;
    }
    // Only kept here. Once the set-up has ended, setUp() opens the change of password with it.
    m_usedCode = recoveryCode;
    if (form)
        Q_EMIT form->done();
}

void VaultActions::resetMasterPassword(VaultForm *form, const QString &replacement,
                                       const QString &confirmation)
{
    // Whether the form is busy is asked first, so that check() does not run on a form whose action
    // is still under way.
    if (!form->isBusy() && form->check(replacement, confirmation))
        start(
            form, [=, this, form = QPointer(form)] { return reset(form, replacement); },
            u"Failed to reset sync key:"_s);
}

QCoro::Task<void> VaultActions::reset(QPointer<VaultForm> form, QString replacement)
{
    // Whether the new password opens the copy does not matter here; only its time is used, which
    // tells the service what this vault is to replace.
    const OpenedCopy copy = co_await askAccount(replacement);
    const VaultDraft draft
        = co_await whileAlive(this, m_service.resetMasterPassword(replacement, copy.time));
    const bool isSaved = co_await isCodeSaved(form, draft, u"e2e_reset_recovery_title"_s,
                                              u"e2e_reset_recovery_desc"_s);
    // Without a saved code the draft is dropped, and the old password still holds.
    if (isSaved)
        co_await finishSetup(form, draft, false);
}

void VaultActions::tellChanged(bool isEverywhere, const QString &successKey)
{
    const Translator &texts = m_ui.translator;
    const QString blockage = m_cloud.sync->blockage();
    // Three outcomes: synced, so success; not synced for a known reason, so a warning that
    // includes it; not synced without one, so a plain note that the cloud will follow.
    if (isEverywhere)
        m_ui.snackBar.show(texts.translate(successKey), SnackBar::Success);
    else if (!blockage.isEmpty())
        m_ui.snackBar.show(texts.translate(u"vault_changed_here_only"_s) + u' ' + blockage,
                           SnackBar::Danger);
    else
        m_ui.snackBar.show(texts.translate(u"sync_cloud_follows"_s));
}

// The other devices sign in again and enter the new password: what they have not sent waits there.
QCoro::Task<void> VaultActions::finishSetup(QPointer<VaultForm> form, VaultDraft draft,
                                            bool replacesAccount)
{
    // Checked before the other sessions are ended, since that reaches other devices. write()
    // checks again, as the form may go during that wait.
    stopIfLeft(form);
    // Before anything is written: whoever is offline keeps the password that the account has.
    const QString failure = co_await whileAlive(this, m_cloud.account->endOtherSessions());
    if (!failure.isEmpty())
        throw unchanged(failure);
    write(form, draft);
    m_cloud.sync->switchOn();
    // The vault is written by now, and a sync that fails does not undo it; the result only decides
    // which message is shown.
    bool isSynced = false;
    if (replacesAccount)
        isSynced = co_await whileAlive(this, m_cloud.sync->replaceClosed());
    else
        isSynced = co_await whileAlive(this, m_cloud.sync->syncNow());
    tellChanged(isSynced, u"e2e_reset_success"_s);
    if (form)
        Q_EMIT form->done();
}

void VaultActions::startOver(VaultForm *form)
{
    start(form, [this, form = QPointer(form)] { return askAndStartOver(form); });
}

QCoro::Task<void> VaultActions::askAndStartOver(QPointer<VaultForm> form)
{
    const QVariantMap keepsData{{u"keepsData"_s, true}};
    // The dialog is told that data are kept, unlike the one in askAndStartFresh().
    const QVariant isWanted = co_await whileAlive(
        this, m_ui.dialogs.open(moduleFile(u"Store", u"StartFreshDialog"), keepsData));
    if (!isWanted.toBool())
        co_return;
    // The work is done on the pushed page, and this form only waits for its result. create() and
    // completeSetup() branch on a form's flag named replacesAccount.
    const QVariantMap properties{{u"migrates"_s, true}, {u"replacesAccount"_s, true}};
    const QVariant isDone = co_await whileAlive(
        this, m_ui.pages.push(moduleFile(u"Store", u"VaultSetupScreen"), properties));
    if (isDone.toBool() && form)
        Q_EMIT form->done();
}

bool VaultActions::wasSynced()
{
    return answerOf([this] { return m_service.wasSynced(); });
}

bool VaultActions::isFreshStartBegun() const
{
    return m_vault.isFreshStartBegun();
}

void VaultActions::createVault(VaultForm *form, const QString &masterPassword,
                               const QString &confirmation)
{
    if (!form->isBusy() && form->check(masterPassword, confirmation))
        start(
            form, [=, this, form = QPointer(form)] { return create(form, masterPassword); },
            u"Failed to create security vault."_s);
}

// Nothing is written here. The draft goes to the form, which can show its code, and
// completeSetup() writes it later; if the form has gone, the draft goes with it.
QCoro::Task<void> VaultActions::create(QPointer<VaultForm> form, QString masterPassword)
{
    VaultDraft draft;
    if (form && form->replacesAccount) {
        // A vault that replaces the account's is worked out as in reset(), over the key in use and
        // with the time of the copy. Otherwise setUpVault() makes the draft without asking the
        // account.
        const OpenedCopy copy = co_await askAccount(masterPassword);
        draft = co_await whileAlive(this, m_service.resetMasterPassword(masterPassword, copy.time));
    } else {
        draft = co_await whileAlive(this, m_service.setUpVault(masterPassword));
    }
    if (form)
        form->setDraft(draft);
}

void VaultActions::completeSetup(VaultForm *form)
{
    // A copy, because the form may be closed or lose its draft while the action runs. Without a
    // draft there is nothing to complete, and the press is ignored.
    const std::optional<VaultDraft> draft = form->draft();
    if (!draft)
        return;
    const QPointer<VaultForm> page(form);
    if (form->replacesAccount) {
        start(form, [this, page, draft] { return finishSetup(page, *draft, true); });
        return;
    }
    // This lambda is itself a coroutine, so its captures live in the lambda object and not in the
    // coroutine's frame. It works because run() keeps its copy until the work is done.
    const auto complete = [this, page, draft]() -> QCoro::Task<void> {
        write(page, *draft);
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
        start(form, [=, this, form = QPointer(form)]() -> QCoro::Task<void> {
            // unlock() returns a bool for the sake of recover(), while a form's work returns
            // nothing, hence this wrapper.
            co_await unlock(form, masterPassword);
        });
}

QCoro::Task<bool> VaultActions::unlock(QPointer<VaultForm> form, QString masterPassword)
{
    m_ui.snackBar.hide(); // the last refusal tells nothing about this password
    // A wrong password comes back as false, so there is still a chance to try it on the account
    // below.
    bool isOpen = co_await whileAlive(this, m_vault.unlockWithMasterPassword(masterPassword));
    // Where the data are open, the account's password will do as well.
    if (!isOpen && isSignedIn() && m_vault.state().status == VaultStatus::Unlocked)
        isOpen = co_await join(form, masterPassword, QString());
    // Set after both attempts, so a password that only the account accepts does not mark the form
    // as refused. If join() throws, the mark stays as it was.
    if (form)
        form->setRefused(!isOpen);
    if (!isOpen)
        complain(u"vault_unlock_failed"_s);
    else if (form)
        Q_EMIT form->done();
    co_return isOpen;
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
    if (!password) {
        complain(u"e2e_decrypt_failed_recovery_device"_s);
        co_return;
    }
    // The recovered password takes the same way as a typed one, including the form's mark and its
    // done signal.
    const bool isOpen = co_await whileAlive(this, unlock(form, *password));
    if (!isOpen)
        co_return;
    // Kept only after the vault has opened. If a set-up is running, the next call does nothing and
    // setUp() repeats it at its end.
    m_usedCode = recoveryCode;
    leadToPasswordChange();
}

// Behind whatever else the set-up has to ask.
void VaultActions::leadToPasswordChange()
{
    // Called after a recovery and after each set-up, so in many cases there is no code and nothing
    // to show.
    if (m_isSettingUp || m_usedCode.isEmpty())
        return;
    // exchange() hands the code over and empties the member in one step, so one used code opens
    // the page once.
    m_ui.pages.show(moduleFile(u"Store", u"ChangeEncryptionKeyPage"),
                    {{u"recoveryCode"_s, std::exchange(m_usedCode, {})}});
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

QCoro::Task<VaultDraft> VaultActions::changedVault(QString current, QString replacement)
{
    // The text in the field for the current password may also be the recovery code. It is tried as
    // a password first, and only InvalidMasterPasswordException leads on to the second attempt;
    // other errors go to the caller.
    try {
        const VaultDraft draft
            = co_await whileAlive(this, m_service.changeMasterPassword(current, replacement));
        co_return draft;
    } catch (const InvalidMasterPasswordException &) {
        // It may be the code.
    }
    std::optional<QString> recovered;
    try {
        recovered = co_await whileAlive(this, m_vault.recoverMasterPassword(current));
    } catch (const StoreError &error) {
        // The failure is only logged. With nothing recovered, the user is told that the current
        // password is wrong, as for a mistyped one.
        qCWarning(storeLog, "Asking the account for its vault failed: %s", error.what());
    }
    if (!recovered)
        throw InvalidMasterPasswordException();
    VaultDraft draft
        = co_await whileAlive(this, m_service.changeMasterPassword(*recovered, replacement));
    // The user has this one at hand.
    draft.recoveryCode = current;
    // Code and payload have to change together: the payload closes the new password with the typed
    // code, so that this code opens it later. With only the code replaced, the payload would still
    // belong to another one.
    draft.recoveryPayload = encryptWithRecoveryCode(replacement, current);
    // Lets change() skip the page that shows a new code.
    draft.isNewCode = false;
    co_return draft;
}

QCoro::Task<void> VaultActions::change(QPointer<VaultForm> form, QString current,
                                       QString replacement)
{
    const VaultDraft draft = co_await whileAlive(this, changedVault(current, replacement));
    if (draft.isNewCode) {
        const bool isSaved = co_await isCodeSaved(form, draft, u"e2e_change_recovery_title"_s,
                                                  u"vault_change_recovery_desc"_s);
        // Leaving the code page cancels the change without a message, and the current password
        // stays.
        if (!isSaved)
            co_return;
    }
    // Taken before the write, so that it tells how things stood when the vault was changed. Unlike
    // finishSetup(), this way neither ends other sessions nor switches sync on.
    const bool syncs = isSyncing();
    write(form, draft);
    if (syncs) {
        const bool isSynced = co_await whileAlive(this, m_cloud.sync->syncNow());
        tellChanged(isSynced, u"e2e_change_success"_s);
    } else {
        // Without sync there is no other place to wait for, so the change counts as complete.
        tellChanged(true, u"vault_change_done"_s);
    }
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
    // A refusal ends here without a message and without done(), so the form stays as it is.
    if (!answer.toBool())
        co_return;
    co_await whileAlive(this, m_vault.startFresh());
    if (form)
        Q_EMIT form->done();
}

void VaultActions::copyRecoveryCode(const QString &code)
{
    // The clipboard gets the formatted code, the same form that savePdf() prints.
    QGuiApplication::clipboard()->setText(formatRecoveryCode(code));
    m_ui.snackBar.show(m_ui.translator.translate(u"vault_recovery_copied"_s), SnackBar::Success);
}

void VaultActions::saveRecoveryPdf(const QString &code, const QString &path)
{
    startFlow("Saving the recovery code failed", savePdf(code, path));
}

// Code and path are taken by value, because the caller's references may be gone before the file is
// written.
QCoro::Task<void> VaultActions::savePdf(QString code, QString path)
{
    const QByteArray sheet
        = buildRecoveryPdf(QDateTime::currentDateTime(), formatRecoveryCode(code));
    // The sheet is finished before the worker starts. The lambda owns copies of path and bytes and
    // does not touch this object, which may go while the file is written.
    const auto write = [path, sheet] { return writePrivateFile(path, sheet); };
    const QString error = co_await whileAlive(this, onWorker(write));
    // An empty text means that the file was written; otherwise it is the reason, shown as it is.
    if (error.isEmpty())
        m_ui.snackBar.show(u"Saved to "_s + path, SnackBar::Success);
    else
        m_ui.snackBar.show(u"Failed to save PDF: "_s + error, SnackBar::Danger);
}
