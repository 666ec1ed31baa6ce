#include "account/auth_session_controller.h"

#include "account/account_log.h"
#include "account/avatars.h"
#include "account/held_session.h"
#include "flow/flow.h"
#include "flow/next_signal.h"
#include "store/profiles/data_owner.h"
#include "store/store_holders.h"
#include "ui/ui_holders.h"

#include <QGuiApplication>

using namespace Qt::StringLiterals;

static const QString overKey = u"account_session_over"_s;
// With this code the service refuses a device that the user has signed out from another one.
static const QString signedOutCode = u"device_signed_out"_s;

AuthSessionController::AuthSessionController(StoreHolders &store, UiHolders &ui,
                                             const DeviceInformation *device)
    : m_store(store)
    , m_ui(ui)
    , m_storage(store)
    , m_devices(store.preferences, device)
{
    store.cloud.account = this;
    connect(this, &Account::userIdChanged, this, &AuthSessionController::changed);
    connect(&store.connections, &StoredList::listChanged, this,
            &AuthSessionController::workspaceCountChanged);
    // Without a key store only an open vault can keep the session.
    connect(&store.vault, &VaultNotifier::unlockedByUser, this, [this] {
        if (m_session && !m_isSaved)
            startFlow("Keeping the session failed", save(*m_session));
    });
    connect(&store.vault, &VaultNotifier::stateChanged, this, [this] {
        if (m_store.vault.state().status == VaultStatus::NeedsSetup && m_storage.forgetSealed())
            m_isSaved = false;
    });
    m_watch.setInterval(15'000);
    connect(&m_watch, &QTimer::timeout, this, [this] {
        startFlow("Asking for this device's login failed", notifyIfSignedOutRemotely());
    });
}

void AuthSessionController::setBackend(const BackendSettings &settings)
{
    m_settings = settings;
    m_client = std::make_unique<BackendClient>(settings, m_ui.translator, this);
    m_requests.emplace(*m_client);
    Q_EMIT changed();
}

void AuthSessionController::start()
{
    if (!hasBackend())
        return;
    startFlow("Reading the saved session failed", restore());
    connect(qGuiApp, &QGuiApplication::applicationStateChanged, this,
            [this](Qt::ApplicationState state) {
                if (state == Qt::ApplicationActive)
                    startFlow("Asking for this device's login failed", notifyIfSignedOutRemotely());
            });
}

QCoro::Task<void> AuthSessionController::restore()
{
    if (m_store.erase.isBegun()) // which takes the session with it
        co_await whileAlive(this, nextSignal(&m_store.vault, &VaultNotifier::erased));
    const QString text = co_await whileAlive(this, m_storage.readSession());
    const std::optional<AuthSession> saved = AuthSession::fromText(text, m_settings.address);
    // The user may have signed in while a key store was asking for its password.
    if (!saved || m_session)
        co_return;
    const QString owner = dataOwner(m_store.preferences);
    if (!owner.isEmpty() && owner != saved->user.id) {
        // A closed key store has kept it, though somebody else has signed in since: two accounts
        // would share what is saved here.
        letGo(*saved, m_devices.rowOf(saved->user.id));
        co_await whileAlive(this, m_storage.removeSession());
        co_return;
    }
    if (owner.isEmpty()) // preferences from before the sign-in came back with a backup
        noteOwner(saved->user.id);
    if (isOver()) {
        m_ended = saved;
    } else {
        m_isSaved = true;
        setSession(saved);
    }
    co_await whileAlive(this, notifyIfSignedOutRemotely());
}

void AuthSessionController::setSession(const std::optional<AuthSession> &session)
{
    const QString before = userId();
    m_session = session;
    m_ended.reset();
    if (userId() != before)
        Q_EMIT userIdChanged();
    else
        Q_EMIT changed();
    if (m_session && !m_watch.isActive())
        m_watch.start();
    else if (!m_session)
        m_watch.stop();
}

void AuthSessionController::forgetSession()
{
    setSession({});
    startFlow("Forgetting the session failed", m_storage.removeSession());
}

bool AuthSessionController::isOver() const
{
    return hasBackend() && !m_session && m_store.preferences.isOn(overKey);
}

static const AuthUser &userOf(const std::optional<AuthSession> &session)
{
    static const AuthUser nobody;
    return session ? session->user : nobody;
}

QString AuthSessionController::userName() const
{
    const QString name = userOf(m_session).shownName();
    return name.isEmpty() ? u"User"_s : name;
}

QString AuthSessionController::email() const
{
    return userOf(m_session).email;
}

QString AuthSessionController::avatarPreset() const
{
    return userOf(m_session).avatarPreset;
}

QString AuthSessionController::avatarAddress() const
{
    return userOf(m_session).avatarAddress;
}

QString AuthSessionController::provider() const
{
    return userOf(m_session).provider;
}

QVariantList AuthSessionController::avatarPresets() const
{
    return ::avatarPresets();
}

int AuthSessionController::workspaceCount() const
{
    return int(m_store.connections.list().size());
}

QString AuthSessionController::lastSync() const
{
    const Translator &texts = m_ui.translator;
    const QDateTime time = QDateTime::fromString(
        m_store.preferences.value(u"last_sync_time"_s).toString(), Qt::ISODateWithMs);
    if (!time.isValid())
        return texts.translate(u"never"_s);
    const qint64 minutes = time.secsTo(QDateTime::currentDateTime()) / 60;
    if (minutes < 1)
        return texts.translate(u"just_now"_s);
    if (minutes < 60)
        return QString::number(minutes) + u' ' + texts.translate(u"mins_ago"_s);
    if (minutes < 24 * 60)
        return QString::number(minutes / 60) + u' ' + texts.translate(u"hours_ago"_s);
    return time.toString(u"d/M/yyyy"_s);
}

SyncService &AuthSessionController::sync()
{
    return *m_store.cloud.sync;
}

QString AuthSessionController::userId() const
{
    return userOf(m_session).id;
}

std::shared_ptr<HeldSession> AuthSessionController::holdAnother() const
{
    return std::make_shared<HeldSession>(m_settings, m_ui.translator);
}

static BackendError signedOut()
{
    return {BackendError::SignedOut, u"Auth session missing!"_s};
}

QCoro::Task<QString> AuthSessionController::accessToken()
{
    if (!m_session)
        throw signedOut();
    if (!m_session->isFresh())
        co_await whileAlive(this, renew());
    if (!m_session)
        throw signedOut();
    const QString token = m_session->accessToken; // co_return would move a member away
    co_return token;
}

QCoro::Task<QString> AuthSessionController::tokenAfter(QString refused)
{
    // Another request may have got a new one meanwhile.
    if (m_session && m_session->accessToken == refused)
        co_await whileAlive(this, renew());
    if (!m_session)
        throw signedOut();
    const QString token = m_session->accessToken; // co_return would move a member away
    co_return token;
}

QCoro::Task<void> AuthSessionController::renew()
{
    if (m_renewal) {
        const Answer<std::optional<BackendError>> renewal = *m_renewal;
        const std::optional<BackendError> error = co_await whileAlive(this, renewal.wait());
        if (error)
            throw *error;
        co_return;
    }
    const Answer<std::optional<BackendError>> renewal;
    m_renewal = renewal;
    std::optional<BackendError> failure;
    try {
        co_await whileAlive(this, requestRenewal());
    } catch (const BackendError &error) {
        failure.emplace(error);
    }
    m_renewal.reset();
    renewal.give(failure);
    if (failure)
        throw *failure;
}

// Only the service's own word ends a session: no overloaded server does.
static bool isFinal(const BackendError &error)
{
    return error.kind == BackendError::Refused && error.status >= 400 && error.status < 500
        && error.status != 408 && error.status != 413 && error.status != 429;
}

QCoro::Task<void> AuthSessionController::requestRenewal()
{
    const int signIn = m_signIn;
    const std::chrono::seconds patience
        = m_isLeaving ? AuthRequests::partingPatience : std::chrono::seconds();
    std::optional<AuthSession> renewed;
    bool isLocking = false;
    try {
        renewed = co_await whileAlive(this, m_requests->renew(m_session->refreshToken, patience));
    } catch (const BackendError &error) {
        if (!isFinal(error))
            throw;
        isLocking = error.code == signedOutCode;
    }
    if (!isStill(signIn))
        throw signedOut();
    if (isLocking) // a vault that is just opening may ask its user for a password first
        startFlow("Locking this device failed", endAndLock());
    else if (!renewed)
        endByService();
    if (!renewed)
        throw signedOut();
    // Saved before it is used: from then on the old token is worth nothing any more.
    co_await whileAlive(this, replaceSession(*renewed));
}

void AuthSessionController::endByService()
{
    qCInfo(accountLog, "The account service has ended the session");
    noteOver(true);
    const std::optional<AuthSession> ended = m_session;
    setSession({});
    m_ended = ended;
    if (!m_isLeaving)
        m_ui.snackBar.show(m_ui.translator.translate(u"account_over"_s), SnackBar::Danger);
}

void AuthSessionController::noteOver(const QVariant &isOver)
{
    if (const QString error = m_store.preferences.store(overKey, isOver); !error.isEmpty())
        qCWarning(accountLog, "Noting the end of the session failed: %ls", qUtf16Printable(error));
}

QCoro::Task<void> AuthSessionController::askAboutEndedSession()
{
    const std::chrono::seconds usualPatience{};
    std::optional<AuthSession> renewed;
    bool isLocking = false;
    try {
        renewed
            = co_await whileAlive(this, m_requests->renew(m_ended->refreshToken, usualPatience));
    } catch (const BackendError &error) {
        isLocking = error.code == signedOutCode;
    }
    if (!m_ended)
        co_return;
    if (isLocking)
        co_await whileAlive(this, endAndLock());
    if (!renewed)
        co_return;
    // The note of its end came back with a backup.
    noteOver({});
    setSession(renewed);
    co_await whileAlive(this, save(*renewed));
}

QCoro::Task<void> AuthSessionController::endAndLock()
{
    setSession({});
    m_store.cloud.sync->setPassword({});
    co_await whileAlive(this, m_store.vault.lock());
    // Only now: a program that ends before the vault is closed, or cannot open it yet, has to learn
    // of it again.
    if (!m_session && m_store.vault.state().status != VaultStatus::Loading)
        startFlow("Forgetting the session failed", m_storage.removeSession());
    m_ui.snackBar.show(m_ui.translator.translate(u"sync_msg_remote_out"_s), SnackBar::Danger);
}

QCoro::Task<void> AuthSessionController::save(AuthSession session)
{
    const QString text = session.toText(m_settings.address);
    m_isSaved = co_await whileAlive(this, m_storage.saveSession(text));
    if (!m_session) // signed out meanwhile
        co_await whileAlive(this, m_storage.removeSession());
}

QCoro::Task<void> AuthSessionController::replaceSession(AuthSession session)
{
    const int signIn = m_signIn;
    co_await whileAlive(this, save(session));
    if (isStill(signIn))
        setSession(session);
}

QCoro::Task<void> AuthSessionController::replaceUser(QJsonObject description)
{
    if (m_renewal) { // whose answer may tell of the user as of before
        const Answer<std::optional<BackendError>> renewal = *m_renewal;
        co_await whileAlive(this, renewal.wait());
    }
    const AuthUser user = AuthUser::from(description);
    if (!m_session || userId() != user.id)
        co_return;
    AuthSession session = *m_session;
    session.description = description;
    session.user = user;
    setSession(session); // at once: while it is saved its tokens may be renewed
    co_await whileAlive(this, save(session));
}

QCoro::Task<AuthUser> AuthSessionController::refreshUser()
{
    if (!m_session)
        throw signedOut();
    co_await whileAlive(this, renew());
    co_return userOf(m_session);
}

bool AuthSessionController::hasDataOfAnother(const QString &userId) const
{
    const QString owner = dataOwner(m_store.preferences);
    return !owner.isEmpty() && owner != userId && countEntries(m_store.store) > 0;
}

void AuthSessionController::noteOwner(const QString &userId)
{
    if (const QString error = setDataOwner(m_store.preferences, userId); !error.isEmpty())
        qCWarning(accountLog, "Noting whose data these are failed: %ls", qUtf16Printable(error));
}

QCoro::Task<void> AuthSessionController::takeOver(AuthSession session)
{
    // Also when nothing is left: what the last one has deleted here is none of the next one's.
    const QString owner = dataOwner(m_store.preferences);
    if (!owner.isEmpty() && owner != session.user.id)
        countAsNeverSynced(m_store.store, m_store.preferences);
    m_store.preferences.setValue(overKey, {});
    noteOwner(session.user.id);
    ++m_signIn;
    setSession(session);
    // The key store may ask its user for a password first; the session counts meanwhile.
    startFlow("Saving the session failed", save(session));
    Q_EMIT signedIn();
    co_return;
}

QCoro::Task<QString> AuthSessionController::endOtherSessions()
{
    return endOthers(false);
}

// A computer from which all was copied to this one has the same session. What tells the two apart
// is who has the latest token.
QCoro::Task<void> AuthSessionController::lockDevice(QString row)
{
    co_await whileAlive(this, renew());
    co_await whileAlive(this, signOutDevice(*m_client, row));
}

QCoro::Task<QString> AuthSessionController::lockOtherDevices()
{
    return endOthers(true);
}

QCoro::Task<QString> AuthSessionController::endOthers(bool isLocking)
{
    QString error;
    if (!m_session)
        co_return error;
    try {
        // The sessions first: a device that finds itself out of the list asks the service why.
        if (isLocking) {
            co_await whileAlive(this, renew()); // as in lockDevice()
            co_await whileAlive(this, m_requests->signOutDevices());
        } else {
            co_await whileAlive(this, m_requests->logOut(AuthRequests::OtherSessions));
        }
        co_await whileAlive(this, m_devices.endOtherLogins(*m_client, userId()));
    } catch (const BackendError &failure) {
        error = failure.text();
    }
    co_return error;
}

QCoro::Task<void> AuthSessionController::notifyIfSignedOutRemotely()
{
    co_await whileAlive(this, checkDeviceSessionValid());
}

// Ends a session at the service that counts here no more.
void AuthSessionController::letGo(const AuthSession &session, const QString &deviceRow) const
{
    const std::shared_ptr<HeldSession> held = holdAnother();
    held->session = session;
    held->deviceRow = deviceRow;
}

QCoro::Task<AuthSessionController::DeviceState> AuthSessionController::checkDeviceSessionValid()
{
    if (m_ended)
        co_await whileAlive(this, askAboutEndedSession());
    if (!m_session)
        co_return DeviceState::Live;
    if (m_isLeaving)
        co_return DeviceState::Unknown;
    const int signIn = m_signIn;
    try {
        const bool isLive = co_await whileAlive(this, m_devices.isLoginLive(*m_client, userId()));
        if (isLive || !isStill(signIn) || m_isLeaving) {
            Q_EMIT answered();
            co_return DeviceState::Live;
        }
        // Only the service tells whether this is to lock, by the way in which it refuses.
        co_await whileAlive(this, renew());
    } catch (const BackendError &) {
        co_return m_session ? DeviceState::Unknown : DeviceState::Ended;
    }
    if (!isStill(signIn))
        co_return DeviceState::Live;
    // It has heard nothing of a new vault, so that the user has signed out this device alone.
    letGo(*m_session, {});
    co_await whileAlive(this, endAndLock());
    co_return DeviceState::Ended;
}

QCoro::Task<bool> AuthSessionController::endAtService()
{
    if (!m_session)
        co_return true;
    m_isLeaving = true;
    bool hasAnswered = true;
    try {
        co_await whileAlive(this, accessToken()); // renewed where needed
    } catch (const BackendError &error) {
        hasAnswered = error.kind != BackendError::Unreachable;
    }
    if (hasAnswered && m_session) {
        const QString row = m_devices.rowOf(userId());
        hasAnswered
            = co_await whileAlive(this, endSession(m_settings, m_ui.translator, *m_session, row));
    }
    m_isLeaving = false;
    co_return hasAnswered;
}

QCoro::Task<bool> AuthSessionController::signOut()
{
    const QString user = userId();
    const bool hasAnswered = co_await whileAlive(this, endAtService());
    m_store.secrets.mayAskUser(); // what stays there would sign in again
    forgetSession();
    m_store.cloud.sync->setPassword({});
    forgetSyncSettings(m_store.preferences, user);
    co_return hasAnswered;
}

QCoro::Task<bool> AuthSessionController::logOutAndErase()
{
    co_await whileAlive(this, m_store.cloud.sync->stop());
    if (const QString error = m_store.erase.begin(); !error.isEmpty())
        throw StoreError(error);
    const bool hasAnswered = co_await whileAlive(this, endAtService());
    m_store.cloud.sync->setPassword({});
    setSession({}); // what is saved of it goes with the rest
    co_await whileAlive(this, m_store.vault.refresh());
    co_return hasAnswered;
}
