#pragma once

#include "account/auth_requests.h"
#include "account/device_sessions.h"
#include "account/safe_local_storage.h"
#include "flow/answer.h"
#include "store/cloud_services.h"
#include "ui/engine_objects.h"

#include <QTimer>
#include <QtQml/qqmlregistration.h>

class HeldSession;
struct StoreHolders;
struct UiHolders;

// The user who is signed in on this device, and everything that begins or ends that. What is saved
// here stays whatever happens to the session, but for logOutAndErase().
class AuthSessionController : public Account, public BackendTokens
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(bool hasBackend READ hasBackend NOTIFY changed)
    Q_PROPERTY(bool isSignedIn READ isSignedIn NOTIFY changed)
    Q_PROPERTY(bool isOver READ isOver NOTIFY changed)
    Q_PROPERTY(QString userName READ userName NOTIFY changed)
    Q_PROPERTY(QString email READ email NOTIFY changed)
    Q_PROPERTY(QString avatarPreset READ avatarPreset NOTIFY changed)
    Q_PROPERTY(QString avatarAddress READ avatarAddress NOTIFY changed)
    Q_PROPERTY(QString provider READ provider NOTIFY changed)
    Q_PROPERTY(QVariantList avatarPresets READ avatarPresets CONSTANT)
    Q_PROPERTY(int workspaceCount READ workspaceCount NOTIFY workspaceCountChanged)
    Q_PROPERTY(QString lastSync READ lastSync NOTIFY lastSyncChanged)
    Q_PROPERTY(QString termsAddress READ termsAddress NOTIFY changed)
    Q_PROPERTY(QString privacyAddress READ privacyAddress NOTIFY changed)

public:
    // Without device information this is a "Desktop PC".
    AuthSessionController(StoreHolders &store, UiHolders &ui, const DeviceInformation *device);
    static AuthSessionController *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<AuthSessionController>(engine);
    }

    // Once, before the first frame. Without it there are no accounts, and no request is ever sent.
    void setBackend(const BackendSettings &settings);
    // Behind the first frame: finds the saved session, and from then on watches that no other
    // device ends it.
    void start();

    bool hasBackend() const { return m_client != nullptr; }
    bool isSignedIn() const { return m_session.has_value(); }
    // The service has ended the session by itself, and nobody has signed in since.
    bool isOver() const;
    const std::optional<AuthSession> &session() const { return m_session; }
    QString userName() const;
    QString email() const;
    QString avatarPreset() const;
    QString avatarAddress() const;
    QString provider() const;
    QVariantList avatarPresets() const;
    int workspaceCount() const; // all database connections
    // How long ago that was, in words.
    QString lastSync() const;
    QString termsAddress() const { return m_settings.terms; }
    QString privacyAddress() const { return m_settings.privacy; }

    // Only with a backend. All their requests act for the user of the session.
    BackendClient &client() { return *m_client; }
    AuthRequests &requests() { return *m_requests; }
    // For a sign-in or a proof of identity, beside the session here.
    std::shared_ptr<HeldSession> holdAnother() const;
    DeviceSessions &devices() { return m_devices; }
    UiHolders &ui() { return m_ui; }
    SyncService &sync();

    QString userId() const override;
    QCoro::Task<QString> endOtherSessions() override;
    // Throws BackendError.
    QCoro::Task<void> lockDevice(QString row);
    // Ends them all and locks them, also those that were signed out before.
    QCoro::Task<QString> lockOtherDevices();
    QCoro::Task<QString> accessToken() override;
    QCoro::Task<QString> tokenAfter(QString refused) override;

    // Somebody else was signed in here last, and has left something.
    bool hasDataOfAnother(const QString &userId) const;
    // Ends a sign-in: from here on the session counts.
    QCoro::Task<void> takeOver(AuthSession session);
    // Reads the user anew, with the factors. Throws BackendError.
    QCoro::Task<AuthUser> refreshUser();
    // The service has answered with a new form of the session, or of its user.
    QCoro::Task<void> replaceSession(AuthSession session);
    QCoro::Task<void> replaceUser(QJsonObject description);

    enum class DeviceState { Live, Ended, Unknown };
    // After Ended this device is signed out, and the user knows why. When the user has done that
    // from another device, it is locked. It stays open when the account has a new vault: only the
    // earlier password would open it again, which the user may have forgotten.
    QCoro::Task<DeviceState> checkDeviceSessionValid();

    // False when the service did not answer, so that it still lists this device.
    QCoro::Task<bool> signOut();
    // The same, and erases all that is saved here; first endWork() must have been agreed to. Throws
    // StoreError when nothing could be erased. A part that fails stands in the state of the vault,
    // where the user can try again.
    QCoro::Task<bool> logOutAndErase();

    // Ends all that could write again; false when the user keeps something open. Only the shell
    // knows what there is.
    std::function<QCoro::Task<bool>()> endWork;

Q_SIGNALS:
    void changed();
    // A user has just signed in here; none was found from an earlier run.
    void signedIn();
    // The service has answered again what it is asked every few seconds.
    void answered();
    void workspaceCountChanged();
    void lastSyncChanged();
    // A request to the support was filed for the user.
    void ticketFiled();

private:
    QCoro::Task<void> restore();
    QCoro::Task<void> notifyIfSignedOutRemotely();
    QCoro::Task<void> save(AuthSession session);
    QCoro::Task<void> renew();
    QCoro::Task<void> requestRenewal();
    QCoro::Task<bool> endAtService();
    bool isStill(int signIn) const { return m_session && m_signIn == signIn; }
    void setSession(const std::optional<AuthSession> &session);
    void forgetSession();
    QCoro::Task<QString> endOthers(bool isLocking);
    void endByService();
    void noteOver(const QVariant &isOver);
    void noteOwner(const QString &userId);
    QCoro::Task<void> askAboutEndedSession();
    QCoro::Task<void> endAndLock();
    void letGo(const AuthSession &session, const QString &deviceRow) const;

    StoreHolders &m_store;
    UiHolders &m_ui;
    SafeLocalStorage m_storage;
    DeviceSessions m_devices;
    BackendSettings m_settings;
    std::unique_ptr<BackendClient> m_client;
    std::optional<AuthRequests> m_requests;
    std::optional<AuthSession> m_session;
    // What the service has ended leaves the device open. The user may still sign the device out,
    // and only this session's token tells of it.
    std::optional<AuthSession> m_ended;
    // Answers that come late may be about a session of before, also of the same user.
    int m_signIn = 0;
    bool m_isSaved = false;
    std::optional<Answer<std::optional<BackendError>>> m_renewal;
    bool m_isLeaving = false;
    QTimer m_watch;
};
