/*
 * Decides when to sync and turns the outcome into status, messages and further passes. Local
 * changes, a new user and a new password start a short delay, after which syncNow() goes through
 * runPasses() and runPass(), where a SyncPass does the transfer. There is one run at a time:
 * `m_run` is its pending answer, which later callers wait for, and `m_wantsAnother` asks it for
 * another round. takeReport() carries each report into `m_status`. For questions that need the
 * account's present state, readVersions() is compared with the local entries before anything is
 * counted or erased.
 */
#include "sync/cloud_sync.h"

#include "account/auth_session_controller.h"
#include "flow/flow.h"
#include "store/file/store_worker.h"
#include "store/file/sync_columns.h"
#include "store/store_holders.h"
#include "store/vault/earlier_passwords.h"
#include "store/vault/secret_entries.h"
#include "sync/cloud_time.h"
#include "sync/sync_log.h"
#include "sync/sync_wait.h"
#include "ui/ui_holders.h"

#include <QCryptographicHash>

using namespace Qt::StringLiterals;

static const QString lastSyncKey = u"last_sync_time"_s;
static const QString replacingKey = u"sync_replaces_closed"_s;
static constexpr char failureText[] = "The sync failed";

CloudSync::CloudSync(StoreHolders &store, UiHolders &ui, AuthSessionController &account,
                     std::chrono::milliseconds delay)
    : m_store(store)
    , m_ui(ui)
    , m_account(account)
    , m_vault(account)
{
    // The store's holders point to this object from now on, until the destructor puts their own
    // placeholders back. The holders therefore have to outlive it.
    store.cloud.vault = &m_vault;
    store.cloud.sync = this;
    // Starting a running QTimer begins its interval anew, so a burst of changes leads to one sync
    // after the last of them.
    m_delay.setSingleShot(true);
    m_delay.setInterval(delay);
    connect(&m_delay, &QTimer::timeout, this, &CloudSync::startSync);
    connect(&account, &Account::userIdChanged, this, &CloudSync::onUserChanged);
    // What waits goes up as soon as the account can be reached again.
    connect(&account, &AuthSessionController::answered, this, [this] {
        // Without these conditions every answer from the account would start a sync. It takes a
        // last run that ended offline, something to send and no run in progress.
        if (m_status.isOffline && m_status.hasWaiting && !m_run)
            startSync();
    });
    connect(&store.vault, &VaultNotifier::stateChanged, this, &CloudSync::updateStatus);
}

CloudSync::~CloudSync()
{
    m_store.cloud.vault = &m_store.noCloudVault;
    m_store.cloud.sync = &m_store.noSync;
}

template <typename Change> void CloudSync::changeStatus(Change change)
{
    // The signal goes out once, after the whole change and only if something differs, so callers
    // may assign freely or reset the status completely.
    const SyncStatus before = m_status;
    change(m_status);
    if (m_status != before)
        Q_EMIT statusChanged();
}

QString CloudSync::disabledKey() const
{
    // The user id is part of the key, so switching off holds for one account and not for others
    // used on this device.
    return u"cloud_sync_disabled_"_s + m_account.userId();
}

bool CloudSync::isSwitchedOff() const
{
    return m_store.preferences.isOn(disabledKey());
}

bool CloudSync::mayRun() const
{
    // An empty password() also stands for syncing being switched off, so the switch needs no check
    // of its own. runPass() asks this twice, because the answer can change while it waits.
    return m_account.isSignedIn() && !password().isEmpty() && m_store.encryption.isLoaded()
        && !m_store.erase.isBegun() && !m_isStopping;
}

// Whoever unlocks the vault hands it over, also while syncing is switched off.
QString CloudSync::password() const
{
    return isSwitchedOff() ? QString() : m_password;
}

void CloudSync::updateStatus()
{
    const bool isOpen = m_store.vault.state().status == VaultStatus::Unlocked;
    changeStatus([&](SyncStatus &status) {
        status.isOn = m_account.isSignedIn() && !password().isEmpty();
        status.lastSync = QDateTime::fromString(m_store.preferences.value(lastSyncKey).toString(),
                                                Qt::ISODateWithMs);
        status.isSetupDismissed
            = m_store.preferences.isOn(u"sync_setup_banner_dismissed_"_s + m_account.userId());
        status.hasWaiting = false;
        // With the vault locked or nobody signed in, nothing is looked up and `hasWaiting` stays
        // false. The rest of the status is already set by then.
        if (!isOpen || !m_account.isSignedIn())
            return;
        // Entries may still have to go up under the present password, so an earlier one counts as
        // something waiting even if no entry has changed.
        status.hasWaiting = hadEarlierPassword(m_store.preferences);
        try {
            SqliteDatabase &database = m_store.store.database();
            for (const SyncKind *kind : SyncKind::all()) {
                status.hasWaiting |= kind->isWanted(m_ui.settings.settings())
                    && kind->hasWaiting(database, m_store.preferences);
            }
        } catch (const StoreError &error) {
            // What was found before the error still counts, and the status is updated all the
            // same.
            qCWarning(syncLog, "Looking for unsynced entries failed: %s", error.what());
        }
    });
    m_store.sections.setSynced(m_status.isOn);
}

void CloudSync::onUserChanged()
{
    // All of this describes the previous user's account. `m_password` stays, as it belongs to the
    // vault on this device.
    m_known = {};
    m_missing.clear();
    m_lost.clear();
    m_removals.clear();
    // Signing out withdraws the consent. A direct change to another user needs no such step,
    // because the user id is part of what isReplacing() compares.
    if (!m_account.isSignedIn())
        noteReplacing({});
    changeStatus([](SyncStatus &status) { status = SyncStatus(); });
    endPass();
    updateStatus();
    if (!m_account.isSignedIn())
        return;
    m_delay.start();
    // The vault may have opened by itself before the session was found.
    if (m_password.isEmpty() && m_store.vault.state().status == VaultStatus::Unlocked)
        startFlow("Reading the remembered master password failed", takeRememberedPassword());
}

QCoro::Task<void> CloudSync::takeRememberedPassword()
{
    if (!m_store.vaultService.isVaultEstablished())
        co_return;
    const QString remembered
        = co_await whileAlive(this, m_store.vaultService.loadRememberedMasterPassword());
    // Asked again after the wait: a password handed over by an unlock in the meantime takes
    // precedence over the remembered one.
    if (m_password.isEmpty())
        setPassword(remembered);
}

void CloudSync::setPassword(const QString &masterPassword)
{
    // Being handed the same password again must not end a running pass or drop what is known.
    if (std::exchange(m_password, masterPassword) == masterPassword)
        return;
    m_known = {};
    // What it still seals would only open with the earlier password.
    endPass();
    changeStatus(
        [](SyncStatus &status) { status.hasOtherPassword = status.isHalfEmptied = false; });
    updateStatus();
    if (!masterPassword.isEmpty() && m_account.isSignedIn())
        m_delay.start();
}

void CloudSync::endPass()
{
    // This only signals. The pass ends at its own next opportunity and `m_run` may still be set on
    // return, so whoever needs it to be over calls stop().
    m_token.cancel();
}

void CloudSync::notifyLocalChange()
{
    if (!m_account.isSignedIn())
        return;
    // A running pass may already be past the entry that has changed, so the run is asked for
    // another round instead of starting a second one.
    if (m_run)
        m_wantsAnother = true;
    else
        m_delay.start();
    updateStatus();
}

void CloudSync::startSync()
{
    startFlow(failureText, follow());
}

QCoro::Task<void> CloudSync::follow()
{
    // The result is dropped here, as nobody waits for it. The status tells how it went.
    co_await syncNow();
}

void CloudSync::autoSyncIfDue()
{
    // Counted in milliseconds from the end of the last run: after 10 seconds this call does
    // nothing, after 15 it syncs. Before the first run the timer is not valid and there is no
    // pause.
    static constexpr qint64 pause = 15'000;
    if (!m_account.isSignedIn() || (m_sinceLast.isValid() && m_sinceLast.elapsed() < pause))
        return;
    startSync();
}

QCoro::Task<void> CloudSync::stop()
{
    m_delay.stop();
    if (!m_run)
        co_return;
    // Cancelling alone would end one pass, and the run could begin the next. This flag makes
    // mayRun() refuse until the run is over.
    m_isStopping = true;
    endPass();
    // A copy is waited on because syncNow() resets `m_run` before it gives the answer.
    const Answer<bool> run = *m_run;
    co_await whileAlive(this, run.wait());
    m_isStopping = false;
}

QCoro::Task<bool> CloudSync::syncNow()
{
    m_delay.stop();
    if (m_run) {
        // The caller may have changed something that the present pass no longer sees. With another
        // round asked for, the shared answer comes after that round.
        m_wantsAnother = true;
        const Answer<bool> run = *m_run;
        co_return co_await run.wait();
    }
    const Answer<bool> run;
    // Set before the first wait, so that a call arriving during the run finds it and joins.
    m_run = run;
    co_await whileAlive(this, runPasses());
    m_sinceLast.start();
    // Reset before the answer is given, so that whoever continues on it can start a new run
    // instead of joining a finished one.
    m_run.reset();
    updateStatus();
    // Entries with problems make the answer false even if the phase is Success.
    const bool isDone = m_status.phase == SyncStatus::Success && m_status.problems.isEmpty();
    run.give(isDone);
    co_return isDone;
}

QCoro::Task<void> CloudSync::runPasses()
{
    // Whoever is faster each time may keep this device waiting, but not for ever.
    static constexpr int mostInARow = 3;
    do {
        // Cleared before the passes, so that a request made during them is still there when the
        // outer condition is checked.
        m_wantsAnother = false;
        for (int pass = 0; pass < mostInARow; ++pass) {
            const SyncReport report = co_await whileAlive(this, runPass());
            takeReport(report);
            // Only a pass that ran to its end and asks for another is repeated at once. If all
            // three ask, the inner loop still stops there, and going on takes a request from
            // outside the pass.
            if (!report.wantsAnother || report.end != SyncReport::Done)
                break;
        }
    } while (m_wantsAnother && mayRun() && !m_status.isOffline);
}

SyncPass::Settings CloudSync::passSettings() const
{
    const Translator &texts = m_ui.translator;
    return {.userId = m_account.userId(),
            .password = password(),
            .olderName = texts.translate(u"sync_older_version"_s),
            .unreadableText = texts.translate(u"sync_unreadable"_s),
            .closedText = texts.translate(u"sync_sealed_before"_s),
            .unprovenText = texts.translate(u"sync_unproven"_s),
            .removals = m_removals,
            .replacesClosed = isReplacing(),
            .isInUse = isInUse};
}

QCoro::Task<SyncReport> CloudSync::runPass()
{
    SyncReport report;
    // Each early return below hands this back unless a better reason is set, and takeReport()
    // shows it as Idle and not as an error.
    report.end = SyncReport::Stopped;
    if (!mayRun())
        co_return report;
    // A cancelled token cannot serve again, so each pass gets its own, and endPass() reaches the
    // latest through `m_token`.
    const CancelToken token;
    m_token = token;
    changeStatus([](SyncStatus &status) { status.phase = SyncStatus::Syncing; });
    auto device = AuthSessionController::DeviceState::Unknown;
    try {
        device
            = co_await whileAlive(this, unlessStopped(token, m_account.checkDeviceSessionValid()));
    } catch (const SyncStopped &) {
        co_return report;
    }
    if (device == AuthSessionController::DeviceState::Ended)
        report.end = SyncReport::SignedOut;
    if (device == AuthSessionController::DeviceState::Unknown)
        report.end = SyncReport::Unreachable;
    // The user may have signed out, switched syncing off or begun an erase while the device was
    // being checked.
    if (device != AuthSessionController::DeviceState::Live || !mayRun())
        co_return report;
    // Gathered after the wait, so that the pass works with the password and user of this moment.
    const SyncPass::Settings settings = passSettings();
    m_pass = std::make_unique<SyncPass>(m_store, m_account.client(), m_vault,
                                        m_ui.settings.settings(), settings, m_known, token);
    report = co_await whileAlive(this, m_pass->run());
    m_pass.reset();
    if (report.isDone()) { // what the user has asked for meanwhile is left to the next pass
        m_removals.subtract(settings.removals);
        if (settings.replacesClosed)
            noteReplacing({});
    }
    co_return report;
}

void CloudSync::takeReport(const SyncReport &report)
{
    const bool isDone = report.isDone();
    if (isDone) {
        // Replaced only after a pass that counts as done. After other passes the entries found
        // missing earlier remain on offer for removal or upload.
        m_missing = report.missing;
        if (const QString error = m_store.preferences.store(lastSyncKey, localNowText());
            !error.isEmpty())
            qCWarning(syncLog, "Noting the time of the sync failed: %ls", qUtf16Printable(error));
        Q_EMIT m_account.lastSyncChanged();
    }
    changeStatus([&](SyncStatus &status) {
        // A report can end in Done without isDone() holding. That shows as Error, yet its counts
        // and problems are still taken over below. Ends such as Stopped or SignedOut give Idle.
        status.phase = isDone ? SyncStatus::Success
            : report.end == SyncReport::Failed || report.end == SyncReport::Done ? SyncStatus::Error
                                                                                 : SyncStatus::Idle;
        status.isOffline = report.end == SyncReport::Unreachable;
        status.errorText = report.errorText;
        const bool isHalfEmptied = report.end == SyncReport::HalfEmptied;
        // An emptied account also counts as having another password, as neither lets a pass go on.
        // The second flag only chooses the text in blockage().
        if (isHalfEmptied || report.end == SyncReport::OtherPassword) {
            status.hasOtherPassword = true;
            status.isHalfEmptied = isHalfEmptied;
        }
        // A pass that broke off knows nothing about the entries as a whole, so the counts and
        // problems of the last full one stay.
        if (report.end != SyncReport::Done)
            return;
        status.hasOtherPassword = false;
        status.isHalfEmptied = false;
        status.missingCount = int(m_missing.size());
        status.closedCount = int(std::ranges::count(report.problems, true, &SyncProblem::isClosed));
        status.problems.clear();
        for (const SyncProblem &problem : report.problems) {
            const QString name = problem.name.isEmpty()
                ? m_ui.translator.translate(u"sync_unnamed"_s)
                : problem.name;
            status.problems.append(QVariantMap{{u"name"_s, name}, {u"reason"_s, problem.reason}});
        }
    });
    if (report.hasChangedQueries)
        Q_EMIT savedQueriesChanged();
    tell(report);
}

void CloudSync::tell(const SyncReport &report)
{
    const auto count = [this](const QString &key, int count) {
        return m_ui.translator.translate(key, {{u"count"_s, count}});
    };
    QStringList texts;
    if (report.keptBoth > 0)
        texts.append(count(u"sync_kept_both"_s, report.keptBoth));
    if (report.cameBack > 0)
        texts.append(count(u"sync_came_back"_s, report.cameBack));
    // News about entries comes before the failure text, so a failed pass that also kept or brought
    // back entries shows only the former. Ends other than Failed show no message at all.
    if (!texts.isEmpty())
        m_ui.snackBar.show(texts.join(u' '));
    else if (report.end == SyncReport::Failed)
        m_ui.snackBar.show(u"Sync failed: "_s + report.errorText, SnackBar::Danger);
}

void CloudSync::removeMissing()
{
    // The removals stay noted until a pass is done, so one that fails or is stopped leaves them
    // for the next.
    m_removals = m_missing;
    startSync();
}

void CloudSync::countMissingAsNew()
{
    SqliteDatabase &database = m_store.store.database();
    // All entries are marked in one transaction, and `m_missing` is cleared only after it. A
    // StoreError passes to the caller with the set still whole, so the call can be repeated.
    m_store.store.transaction([&] {
        for (const SyncKind *kind : SyncKind::all()) {
            for (const EntryState &state : kind->states(database, m_store.preferences)) {
                if (m_missing.contains(entryKey(*kind, state.id)))
                    kind->writeState(database, asChangeOf(state));
            }
        }
    });
    m_missing.clear();
}

void CloudSync::uploadMissing()
{
    try {
        countMissingAsNew();
        startSync();
    } catch (const StoreError &error) {
        m_ui.snackBar.show(error.text(), SnackBar::Danger);
    }
}

// As far as this device knows without asking.
bool CloudSync::isSynced(const SyncKind &kind, const EntryState &state) const
{
    // All three have to hold: no change waiting, a noted time to compare with, and not among the
    // entries that the last pass found missing.
    return !state.isDirty && !state.notedTime.isNull()
        && !m_missing.contains(entryKey(kind, state.id));
}

QCoro::Task<OnlyHere> CloudSync::onlyHere()
{
    OnlyHere found;
    CloudVersions versions;
    try {
        versions = co_await whileAlive(this, readVersions());
    } catch (const BackendError &) {
        // The question is still answered, from what this device has noted. In that case
        // `isLastKnownGood` decides for all synced entries alike.
        found.isUnsure = true;
    }
    // Another password may be that of a new vault.
    const bool isLastKnownGood
        = !m_status.hasOtherPassword && !hadEarlierPassword(m_store.preferences);
    // Collected anew on each call. upload() takes this set, so it relies on onlyHere() having been
    // asked before.
    m_lost.clear();
    for (const SyncKind *kind : SyncKind::all()) {
        int count = 0;
        for (const EntryState &state :
             kind->states(m_store.store.database(), m_store.preferences)) {
            const QString key = entryKey(*kind, state.id);
            const bool wasThere = isSynced(*kind, state);
            const bool isThere
                = found.isUnsure ? isLastKnownGood : versions.hold(key, state.notedTime);
            if (!wasThere)
                versions.sealedBefore.remove(key); // the version here counts, or its deletion
            // A synced entry whose closed version is in the account is skipped here because it is
            // part of `sealedBefore`, which is added at the end. A changed one was taken out of
            // that set above. So 2 entries counted here and 3 closed ones make 5, with none
            // counted twice.
            if (state.isDeleted || (wasThere && (isThere || versions.sealedBefore.contains(key))))
                continue;
            ++count;
            // Lost means that the account has no version at all. An entry whose version there
            // merely differs is counted but not noted as lost.
            if (wasThere && !found.isUnsure && !versions.times.contains(key))
                m_lost.insert(key);
        }
        // Added before the switches are looked at: entries of a kind that is switched off exist
        // only here just the same, and the user is told which switch holds them back.
        found.count += count;
        if (count == 0 || !m_status.isOn)
            continue;
        if (kind->isWanted(m_ui.settings.settings()))
            found.canUpload = true;
        else
            found.switchedOff.append(m_ui.translator.translate(kind->switchKey));
    }
    // Kinds that share a switch would otherwise name it once each.
    found.switchedOff.removeDuplicates();
    // Whatever the switches say, and whether it is here or not.
    found.count += int(versions.sealedBefore.size());
    found.canUpload |= m_status.isOn && !versions.sealedBefore.isEmpty();
    co_return found;
}

QCoro::Task<QString> CloudSync::upload()
{
    // The lost entries join the missing ones, so that countMissingAsNew() turns both into local
    // changes for the sync below to send.
    m_missing += std::exchange(m_lost, {});
    countMissingAsNew();
    m_known = {};
    const bool isDone = co_await whileAlive(this, syncNow());
    const QString reason = isDone ? QString() : hindrance();
    co_return reason;
}

QString CloudSync::blockage() const
{
    if (!m_status.hasOtherPassword)
        return {};
    return m_ui.translator.translate(m_status.isHalfEmptied ? u"sync_half_emptied"_s
                                                            : u"sync_new_password"_s);
}

QString CloudSync::hindrance() const
{
    // The order matters, because an unreachable account leaves the password flags and problems of
    // an earlier pass standing. The present obstacle has to be named before those.
    if (m_status.isOffline)
        return m_ui.translator.translate(u"account_unreachable"_s);
    if (m_status.hasOtherPassword)
        return blockage();
    // `errorText` is that of the latest report. Of several problems only the first is named, with
    // its reason after a colon.
    if (m_status.problems.isEmpty())
        return m_status.errorText;
    const QVariantMap problem = m_status.problems.first().toMap();
    return problem[u"name"_s].toString() + u": "_s + problem[u"reason"_s].toString();
}

QCoro::Task<bool> CloudSync::replaceClosed()
{
    // The consent has to be noted before the sync, because passSettings() reads it back through
    // isReplacing(). It outlasts a failed run, and runPass() withdraws it once a pass that used it
    // is done.
    noteReplacing(replacingConsent());
    m_known = {};
    co_return co_await syncNow();
}

// The user has agreed for this account, and for what the present password does not open.
QString CloudSync::replacingConsent() const
{
    try {
        SqliteStatement vault = m_store.store.database().prepare(
            "SELECT encrypted_payload FROM security_vault WHERE id = 1");
        const QString payload = vault.next() ? vault.text(0) : QString();
        // The hash ties the consent to this user and this sealed vault. If either changes, the
        // noted value no longer matches and the consent lapses without being deleted.
        const QByteArray agreed = (m_account.userId() + payload).toUtf8();
        return QString::fromLatin1(
            QCryptographicHash::hash(agreed, QCryptographicHash::Sha256).toHex());
    } catch (const StoreError &error) {
        // The empty text means no consent: isReplacing() does not accept it, even if nothing is
        // noted either.
        qCWarning(syncLog, "Looking at the vault failed: %s", error.what());
        return {};
    }
}

bool CloudSync::isReplacing() const
{
    const QString agreed = m_store.preferences.value(replacingKey).toString();
    return !agreed.isEmpty() && agreed == replacingConsent();
}

// A new vault that is only half in the account would stay so, were this forgotten with the program.
void CloudSync::noteReplacing(const QString &consent)
{
    if (m_store.preferences.value(replacingKey).toString() == consent)
        return;
    const QVariant noted = consent.isEmpty() ? QVariant() : QVariant(consent);
    if (const QString error = m_store.preferences.store(replacingKey, noted); !error.isEmpty())
        qCWarning(syncLog, "Noting what is to be replaced failed: %ls", qUtf16Printable(error));
}

void CloudSync::checkCloudData()
{
    if (m_account.isSignedIn())
        startFlow("Looking for the account's data failed", lookForCloudData());
}

QCoro::Task<void> CloudSync::lookForCloudData()
{
    // Remembered to notice a change of user during the wait, since the answer would then describe
    // somebody else's account.
    const QString user = m_account.userId();
    const CloudData data = co_await whileAlive(this, m_vault.hasData());
    // An unreachable account leaves the previous answer in place, and a half emptied one counts as
    // having data.
    if (data != CloudData::Unreachable && m_account.userId() == user)
        changeStatus([&](SyncStatus &status) { status.hasCloudData = data != CloudData::No; });
}

void CloudSync::dismissSetup()
{
    const QString key = u"sync_setup_banner_dismissed_"_s + m_account.userId();
    if (const QString error = m_store.preferences.store(key, true); !error.isEmpty())
        qCWarning(syncLog, "Dismissing the banner failed: %ls", qUtf16Printable(error));
    updateStatus();
}

void CloudSync::switchOn()
{
    if (isSwitchedOff()) {
        // If this fails, syncing remains switched off: the user sees the error, and the run
        // started below ends without a pass because mayRun() refuses.
        if (const QString error = m_store.preferences.store(disabledKey(), {}); !error.isEmpty())
            m_ui.snackBar.show(error, SnackBar::Danger);
    }
    updateStatus();
    startSync();
}

QCoro::Task<CloudSync::SwitchedOff> CloudSync::switchOff(bool deletesData)
{
    SwitchedOff result;
    CloudVersions versions;
    if (deletesData) {
        // Read before anything is switched off, while a failure can still end the call with
        // nothing changed.
        try {
            versions = co_await whileAlive(this, readVersions());
        } catch (const BackendError &error) {
            result.error = error.text();
        }
        if (!result.error.isEmpty())
            co_return result;
    }
    // A pass still running could write entries while they are being compared and erased below.
    co_await whileAlive(this, stop());
    const QString key = disabledKey();
    result.error = m_store.preferences.store(key, true);
    if (result.error.isEmpty()) {
        m_store.secrets.mayAskUser();
        const SecretAnswer forgotten
            = co_await whileAlive(this, m_store.secrets.remove(SecretEntry::masterPassword));
        // A machine without a key store has nothing in it.
        if (forgotten.outcome != SecretAnswer::Absent
            && forgotten.outcome != SecretAnswer::NoKeyStore)
            result.error = forgotten.text;
    }
    // Erasing comes last, after the steps that can fail for other reasons, because taking the
    // switch back would not bring entries back.
    if (result.error.isEmpty() && deletesData) {
        try {
            result.leftCount = deleteSynced(versions);
        } catch (const StoreError &error) {
            result.error = error.text();
        }
    }
    if (result.error.isEmpty()) {
        m_password.clear();
        m_missing.clear();
        changeStatus([](SyncStatus &status) {
            status = SyncStatus();
            status.hasCloudData = true; // until somebody looks again
        });
    } else {
        // Any failure after the run was stopped takes the switch back, so syncing is not left half
        // switched off.
        m_store.preferences.store(key, {});
    }
    updateStatus();
    co_return result;
}

AccountPassword CloudSync::passwordOf(const VaultCopy &copy) const
{
    AccountPassword password{.present = m_password,
                             .earlier = earlierPasswords(m_store.preferences, m_store.encryption)};
    // An empty payload contradicts nothing, so like one that opens it leaves the owner at its
    // default.
    if (copy.payload.isEmpty() || copy.opensWith(m_password))
        return password;
    // A change that has not reached the account leaves it with a password that went out of use.
    const bool isReplaced
        = isSameMoment(copy.time, m_store.vaultService.replacedCopyTime()) || copy.isHalfEmptied();
    // If the copy still has the time noted for a replaced one, its password is out of use and
    // nobody holds it. With any other time the password must come from another device.
    password.owner = isReplaced ? AccountPassword::Nobody : AccountPassword::AnotherDevice;
    return password;
}

// What the account has at this moment, which may be less than what was noted.
QCoro::Task<CloudVersions> CloudSync::readVersions()
{
    const VaultCopy copy = co_await whileAlive(this, m_vault.read());
    const AccountPassword password = passwordOf(copy);
    // Whole rows are needed only to try whether entries open. If the password here fits and there
    // was no earlier one, the ids and times are enough.
    const bool mayBeClosed
        = password.owner != AccountPassword::ThisDevice || hadEarlierPassword(m_store.preferences);
    CloudVersions versions;
    for (const SyncKind *kind : SyncKind::all()) {
        TableRows rows(kind->cloudTable);
        rows.equal(u"user_id"_s, m_account.userId());
        const bool isRead = mayBeClosed && kind->isSealed();
        if (!isRead)
            rows.columns = u"id,updated_at"_s;
        const QJsonArray found
            = co_await whileAlive(this, m_account.client().select(ActFor::User, rows));
        versions.add(*kind, found);
        if (!isRead)
            continue;
        // The work runs on the store's worker, so it gets copies and returns its result instead of
        // changing `versions` from there.
        const auto open = [versions, kind, found, password] {
            CloudVersions opened = versions;
            opened.findClosed(*kind, found, password);
            return opened;
        };
        versions = co_await whileAlive(this, onStoreWorker(open));
    }
    co_return versions;
}

// Answers how many entries stay.
int CloudSync::deleteSynced(const CloudVersions &versions)
{
    SqliteDatabase &database = m_store.store.database();
    ProfileLists touched;
    int leftCount = 0;
    // One transaction for all kinds: an error undoes every deletion, and the announcements below
    // are then not reached.
    m_store.store.transaction([&] {
        for (const SyncKind *kind : SyncKind::all()) {
            const bool isConnection = kind->list.testFlag(ProfileList::Connections);
            const bool isWanted = kind->isWanted(m_ui.settings.settings());
            for (const EntryState &state : kind->states(database, m_store.preferences)) {
                if (state.isDeleted)
                    continue;
                const QString key = entryKey(*kind, state.id);
                // Erasing takes more than an entry being in the account: it must be the very
                // version noted here. With 10:00 noted here and 10:05 in the account, the entry
                // stays and is counted. So does one of a kind that is switched off.
                const bool isElsewhere = isWanted && isSynced(*kind, state)
                    && versions.hold(key, state.notedTime)
                    && isSameMoment(versions.times.value(key), state.notedTime);
                // A connection in use stays even if the account has it. `isInUse` may be unset, so
                // it is tested before it is called.
                if (!isElsewhere || (isConnection && isInUse && isInUse(state.id))) {
                    ++leftCount;
                    continue;
                }
                kind->erase(database, state.id);
                touched |= kind->list;
            }
        }
    });
    // Announced after the transaction, so that listeners who read again find the entries gone.
    m_store.writer.announce(touched);
    Q_EMIT savedQueriesChanged();
    return leftCount;
}
