/*
 * Decides when the app lock covers the program and what opens it: the PIN, biometrics or the
 * vault's own unlocking. After construction the state changes only through setState(), which
 * informs the UI and renews the watch on session locks. The invokable methods start coroutines and
 * report by signals. Settings are saved first, and the state follows only when that worked, so
 * both stay in step. start() has to be called once to connect the lock to the services of the
 * machine.
 */
#include "shell/lock/security_provider.h"

#include "flow/flow.h"
#include "flow/next_signal.h"
#include "platform/system_session.h"
#include "platform/window_manager.h"
#include "store/store_holders.h"
#include "store/vault/secret_entries.h"

#include <QCoroTimer>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

Q_LOGGING_CATEGORY(lockLog, "korvel.lock")

static const QString enabledKey = u"security_app_lock_enabled"_s;
static const QString biometricsKey = u"security_biometrics_enabled"_s;
// The entry of the key store and, where that takes none, the encrypted preference.
static const QString pinKey = SecretEntry::pin;

SecurityProvider::SecurityProvider(StoreHolders &store, Services services)
    : m_store(store)
    , m_services(services)
{
    m_state.appLockEnabled = store.preferences.isOn(enabledKey);
    m_state.biometricsEnabled = store.preferences.isOn(biometricsKey);
    // An erased vault takes the lock with it: everything falls back to off and unlocked. Only the
    // availability of biometrics stays, since that belongs to the machine and not to the data.
    connect(&store.vault, &VaultNotifier::erased, this, [this] {
        AppLockState state;
        state.biometricsAvailable = m_state.biometricsAvailable;
        setState(state);
    });
    // With the lock enabled, the program starts locked.
    m_state.isLocked = m_state.appLockEnabled;
    // isCovering() also depends on the state of the vault, so bindings to it must be woken by
    // changes there.
    connect(&store.vault, &VaultNotifier::stateChanged, this, &SecurityProvider::changed);
    connect(&store.vault, &VaultNotifier::unlockedByUser, this, &SecurityProvider::unlock);
}

void SecurityProvider::start()
{
    if (m_services.window)
        m_services.window->watchHiding([this] { lockIfEnabled(); });
    watch();
    // Until the answer arrives, biometricsAvailable is false and promptBiometrics() refuses at
    // once.
    if (m_services.authenticator)
        startFlow("Biometrics support check failed", askForBiometrics());
}

void SecurityProvider::watch()
{
    if (!m_services.session)
        return;
    // Runs again whenever appLockEnabled switches. With the lock off, an empty function replaces
    // the callback.
    if (m_state.appLockEnabled)
        m_services.session->watchLocks([this] { lockIfEnabled(); });
    else
        m_services.session->watchLocks({});
}

bool SecurityProvider::isCovering() const
{
    const VaultState &vault = m_store.vault.state();
    // Only the file tells which PIN is its own. Where it does not open, nothing stands behind the
    // lock but what says so.
    const bool isFileClosed = vault.problem != StoreProblem::None && !m_store.store.hasOpened();
    // A locked state with a vault that is still loading and has no problem covers the program;
    // once the vault's status is Locked, the cover gives way.
    return m_state.isLocked && vault.status != VaultStatus::Locked && !isFileClosed;
}

void SecurityProvider::setState(const AppLockState &state)
{
    // Compared before the exchange overwrites the old state. watch() has to run after it, because
    // it reads the new one.
    const bool switches = state.appLockEnabled != m_state.appLockEnabled;
    // An equal state ends here, so locking twice emits changed() only once.
    if (std::exchange(m_state, state) == state)
        return;
    if (switches)
        watch();
    Q_EMIT changed();
}

// All values or, when they cannot be stored, none.
SecurityProvider::Failure SecurityProvider::save(const QHash<QString, QVariant> &values)
{
    PreferencesStore &preferences = m_store.preferences;
    QHash<QString, QVariant> before;
    for (auto value = values.begin(); value != values.end(); ++value) {
        // The old value has to be read before the next line replaces it.
        before.insert(value.key(), preferences.value(value.key()));
        preferences.setValue(value.key(), value.value());
    }
    const QString error = preferences.save();
    if (error.isEmpty())
        return {};
    // Puts the old values back into the preferences object, so that a later save() for some other
    // setting does not store half of this change.
    for (auto value = before.begin(); value != before.end(); ++value)
        preferences.setValue(value.key(), value.value());
    qCWarning(lockLog, "Storing the app lock failed: %ls", qUtf16Printable(error));
    return {u"app_lock_not_stored"_s, error};
}

// Offers the PIN to the key store first and seals it into the preferences only when that does not
// take it. The switch goes on last, together with the place of the PIN.
QCoro::Task<SecurityProvider::Failure> SecurityProvider::enableAppLock(QString pin)
{
    // Sealing needs a loaded encryption and an established vault. Only without that way out is
    // mayAskUser() called for the key store.
    const bool canSeal = m_store.encryption.isLoaded() && m_store.vaultService.isVaultEstablished();
    if (!canSeal)
        m_store.secrets.mayAskUser();
    const SecretAnswer stored = co_await whileAlive(this, m_store.secrets.write(pinKey, pin));
    QVariant sealedPin;
    if (stored.outcome != SecretAnswer::Found) {
        // Asked again, since the encryption may have been unloaded during the wait.
        if (!canSeal || !m_store.encryption.isLoaded())
            co_return {u"app_lock_needs_password"_s, stored.text};
        sealedPin = m_store.encryption.encryptText(pin);
    }
    // When the key store took the PIN, sealedPin is an invalid value that overwrites an older
    // sealed PIN. Left in place, readPin() would prefer the old one.
    const Failure failure = save({{enabledKey, true}, {pinKey, sealedPin}});
    if (!failure.key.isEmpty())
        co_return failure;
    // Copied only after the wait, so that changes made in the meantime, such as a new lock, are
    // not undone.
    AppLockState state = m_state;
    state.appLockEnabled = true;
    setState(state);
    co_return {};
}

QCoro::Task<SecurityProvider::Failure> SecurityProvider::disableAppLock()
{
    // First of all the switch: a lock without a PIN would shut its owner out.
    const Failure failure = save({{enabledKey, false}, {biometricsKey, false}, {pinKey, {}}});
    if (!failure.key.isEmpty())
        co_return failure;
    AppLockState state;
    state.biometricsAvailable = m_state.biometricsAvailable;
    setState(state);
    // Comes last, and a failure is only logged: the lock is already off, and enabling it again
    // writes a new PIN.
    const SecretAnswer removed = co_await whileAlive(this, m_store.secrets.remove(pinKey));
    if (removed.outcome != SecretAnswer::Absent && removed.outcome != SecretAnswer::NoKeyStore)
        qCWarning(lockLog, "Removing the PIN failed: %ls", qUtf16Printable(removed.text));
    co_return {};
}

// The state follows only after the values are stored, so bindings do not show a setting that was
// not kept.
SecurityProvider::Failure SecurityProvider::setBiometricsEnabled(bool isEnabled)
{
    const Failure failure = save({{biometricsKey, isEnabled}});
    if (!failure.key.isEmpty())
        return failure;
    AppLockState state = m_state;
    state.biometricsEnabled = isEnabled;
    setState(state);
    return {};
}

// A sealed PIN in the preferences goes before the key store, which is asked only when there is
// none.
QCoro::Task<SecurityProvider::StoredPin> SecurityProvider::readPin()
{
    const QString sealed = m_store.preferences.value(pinKey).toString();
    if (!sealed.isEmpty()) {
        const VaultNotifier &vault = m_store.vault;
        // While the vault loads, it is open whether the encryption will be there. Not every change
        // of state ends the loading, hence the loop; a problem ends the wait too.
        while (vault.state().status == VaultStatus::Loading
               && vault.state().problem == StoreProblem::None) {
            co_await whileAlive(this, nextSignal(&m_store.vault, &VaultNotifier::stateChanged));
        }
        if (!m_store.encryption.isLoaded())
            co_return {StoredPin::Needless, {}};
        try {
            co_return {StoredPin::Here, m_store.encryption.decryptText(sealed)};
        } catch (const StoreError &) {
            co_return {StoredPin::None, {}}; // of a vault that is gone
        }
    }
    m_store.secrets.mayAskUser();
    const SecretAnswer stored = co_await whileAlive(this, m_store.secrets.read(pinKey));
    if (stored.outcome == SecretAnswer::Found && !stored.text.isEmpty())
        co_return {StoredPin::Here, stored.text};
    // Found with an empty text also gets this far and counts as no PIN. Other outcomes become
    // Unknown and not None, because None makes verifyPin() switch the lock off.
    const bool isAbsent
        = stored.outcome == SecretAnswer::Absent || stored.outcome == SecretAnswer::Found;
    co_return {isAbsent ? StoredPin::None : StoredPin::Unknown, {}};
}

// Unknown and Wrong leave the lock as it is: with "1234" stored, "1243" is Wrong. Needless and
// None open it whatever was typed, and None also switches it off.
QCoro::Task<PinAnswer> SecurityProvider::verifyPin(QString pin)
{
    const StoredPin stored = co_await whileAlive(this, readPin());
    if (stored.place == StoredPin::Unknown)
        co_return PinAnswer::Unknown;
    if (stored.place == StoredPin::Here && stored.text != pin)
        co_return PinAnswer::Wrong;
    unlock();
    if (stored.place == StoredPin::None)
        co_await whileAlive(this, disableAppLock());
    co_return PinAnswer::Right;
}

void SecurityProvider::submitPin(const QString &pin)
{
    startFlow("Verifying the PIN failed", submit(pin));
}

// Takes the PIN by value, because the caller's string may be gone once the coroutine waits. A
// right PIN needs no signal here, since verifyPin() has already unlocked.
QCoro::Task<void> SecurityProvider::submit(QString pin)
{
    const PinAnswer answer = co_await whileAlive(this, verifyPin(pin));
    if (answer != PinAnswer::Right)
        Q_EMIT pinRefused(answer == PinAnswer::Unknown);
}

void SecurityProvider::lockIfEnabled()
{
    if (!m_state.appLockEnabled)
        return;
    AppLockState state = m_state;
    // A prompt from before this lock must not keep promptBiometrics() from starting a new one.
    m_isPrompting = false;
    // A fresh lock clears the mark, so offerBiometrics() prompts again. Locking while already
    // locked keeps it, so a prompt that was cancelled does not come back.
    m_hasOffered &= m_state.isLocked;
    state.isLocked = true;
    setState(state);
}

void SecurityProvider::unlock()
{
    m_isPrompting = false;
    AppLockState state = m_state;
    state.isLocked = false;
    setState(state);
}

using Answers = Answer<LocalAuthenticator::Answer>;

// Asks two questions in turn, the second only when the first was passed, and the last answer
// decides. Each callback holds its own copy of the answer object, so it may still be called when
// this coroutine is gone.
QCoro::Task<void> SecurityProvider::askForBiometrics()
{
    LocalAuthenticator &authenticator = *m_services.authenticator;
    const Answers isSupported;
    authenticator.isDeviceSupported(
        [isSupported](const auto &answer) { isSupported.give(answer); });
    LocalAuthenticator::Answer answer = co_await whileAlive(this, isSupported.wait());
    if (answer.passed) {
        const Answers canCheck;
        authenticator.canCheckBiometrics([canCheck](const auto &given) { canCheck.give(given); });
        answer = co_await whileAlive(this, canCheck.wait());
    }
    if (!answer.errorText.isEmpty())
        qCWarning(lockLog, "Biometrics support check failed: %ls",
                  qUtf16Printable(answer.errorText));
    AppLockState state = m_state;
    state.biometricsAvailable = answer.passed;
    setState(state);
}

// Marks the prompt as running until the answer is there, which is how promptBiometrics() keeps to
// one at a time.
QCoro::Task<LocalAuthenticator::Answer> SecurityProvider::authenticate(QString reason)
{
    m_isPrompting = true;
    const Answers given;
    m_services.authenticator->authenticate(reason,
                                           [given](const auto &answer) { given.give(answer); });
    const LocalAuthenticator::Answer answer = co_await whileAlive(this, given.wait());
    m_isPrompting = false;
    if (!answer.errorText.isEmpty())
        qCWarning(lockLog, "Biometrics verification error: %ls", qUtf16Printable(answer.errorText));
    co_return answer;
}

QCoro::Task<bool> SecurityProvider::promptBiometrics(QString reason)
{
    if (!m_state.biometricsAvailable || m_isPrompting)
        co_return false;
    LocalAuthenticator::Answer answer = co_await whileAlive(this, authenticate(reason));
    // A check that is still in progress is stopped and, after 150 ms, tried once more. If the
    // second try meets the same error, it counts as not passed.
    if (answer.errorCode == QLatin1String(LocalAuthenticator::inProgress)) {
        m_services.authenticator->stopAuthentication();
        co_await whileAlive(this, QCoro::sleepFor(std::chrono::milliseconds(150)));
        answer = co_await whileAlive(this, authenticate(reason));
    }
    co_return answer.passed;
}

QCoro::Task<bool> SecurityProvider::authenticateWithBiometrics()
{
    // Needs the lock, the user's setting and the machine's support; if one is missing, no prompt
    // appears.
    if (!m_state.appLockEnabled || !m_state.biometricsEnabled || !m_state.biometricsAvailable)
        co_return false;
    const bool passed
        = co_await whileAlive(this, promptBiometrics(u"Scan biometrics to unlock KORVEL"_s));
    if (passed)
        unlock();
    co_return passed;
}

// Makes a task without a result for startFlow(). The answer can go, because
// authenticateWithBiometrics() unlocks by itself.
static QCoro::Task<void> ignoringAnswer(QCoro::Task<bool> task)
{
    co_await std::move(task);
}

void SecurityProvider::tryBiometrics()
{
    startFlow("Unlocking by biometrics failed", ignoringAnswer(authenticateWithBiometrics()));
}

void SecurityProvider::offerBiometrics()
{
    // Marks and asks in one step: the first call for a lock prompts, and later ones do nothing.
    // tryBiometrics() itself ignores the mark, so the user can still ask for a prompt.
    if (!std::exchange(m_hasOffered, true))
        tryBiometrics();
}

// Success is an empty Failure, so it arrives as two empty strings.
QCoro::Task<void> SecurityProvider::settle(QCoro::Task<Failure> change)
{
    const Failure failure = co_await whileAlive(this, std::move(change));
    Q_EMIT settled(failure.key, failure.reason);
}

void SecurityProvider::savePin(const QString &pin, const QString &confirmation)
{
    // Other digits of the world would pass as digits too.
    static const QRegularExpression fourDigits(u"^[0-9]{4}$"_s);
    // The size is checked as well because $ also matches before a final line break: "1234"
    // followed by one fits the pattern but has five characters.
    if (!fourDigits.match(pin).hasMatch() || pin.size() != 4)
        Q_EMIT settled(u"pin_format_error"_s, {});
    else if (confirmation != pin)
        Q_EMIT settled(u"pin_match_error"_s, {});
    else
        startFlow("Enabling the app lock failed", settle(enableAppLock(pin)));
}

void SecurityProvider::confirmDisable(const QString &pin)
{
    startFlow("Disabling the app lock failed", settle(disableWith(pin)));
}

QCoro::Task<SecurityProvider::Failure> SecurityProvider::disableWith(QString pin)
{
    const PinAnswer answer = co_await whileAlive(this, verifyPin(pin));
    if (answer == PinAnswer::Wrong)
        co_return {u"pin_incorrect_error"_s, {}};
    if (answer == PinAnswer::Unknown)
        co_return {u"app_lock_key_store_silent"_s, {}};
    // Right may also mean that verifyPin() found no PIN and has called disableAppLock() already;
    // this call then repeats it and supplies the result to report.
    co_return co_await disableAppLock();
}

void SecurityProvider::switchBiometrics(bool isEnabled, const QString &reason)
{
    startFlow("Changing biometrics failed", switchAfterCheck(isEnabled, reason));
}

// The check comes first for switching on and for switching off alike.
QCoro::Task<void> SecurityProvider::switchAfterCheck(bool isEnabled, QString reason)
{
    const bool passed = co_await whileAlive(this, promptBiometrics(reason));
    if (passed)
        setBiometricsEnabled(isEnabled);
}
