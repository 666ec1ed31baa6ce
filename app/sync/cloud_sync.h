#pragma once

#include "flow/answer.h"
#include "store/sync_service.h"
#include "sync/account_vault.h"
#include "sync/cloud_versions.h"
#include "sync/sync_pass.h"
#include "sync/sync_status.h"
#include "ui/engine_objects.h"

#include <QElapsedTimer>
#include <QTimer>

struct UiHolders;

// Decides when this device syncs, one pass at a time, and tells how it stands.
class CloudSync : public QObject, public SyncService
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(SyncStatus status READ status NOTIFY statusChanged)

public:
    // A burst of changes makes one pass, this time behind the last of them.
    CloudSync(StoreHolders &store, UiHolders &ui, AuthSessionController &account,
              std::chrono::milliseconds delay = std::chrono::milliseconds(800));
    ~CloudSync() override;
    static CloudSync *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<CloudSync>(engine);
    }

    const SyncStatus &status() const { return m_status; }
    // By this user, on this device.
    bool isSwitchedOff() const;
    // Connections with an open tab are not removed under it.
    std::function<bool(const QString &connectionId)> isInUse;

    void notifyLocalChange() override;
    void setPassword(const QString &masterPassword) override;
    QString password() const override;
    QCoro::Task<void> stop() override;
    void switchOn() override;
    QCoro::Task<bool> syncNow() override;
    QCoro::Task<bool> replaceClosed() override;
    QString blockage() const override;
    QCoro::Task<OnlyHere> onlyHere() override;
    QCoro::Task<QString> upload() override;

    Q_INVOKABLE void startSync();
    // Unless that has just been done.
    Q_INVOKABLE void autoSyncIfDue();

    // The answers for entries that the account has no longer.
    Q_INVOKABLE void removeMissing();
    Q_INVOKABLE void uploadMissing();
    // For the page that offers to set syncing up: whether that is to join another device.
    Q_INVOKABLE void checkCloudData();
    // The user does not want to be asked to set syncing up.
    Q_INVOKABLE void dismissSetup();

    // Ends syncing on this device. With the data go the entries that the account has as well, so
    // that it is asked first.
    struct SwitchedOff
    {
        QString error; // then everything is as it was
        int leftCount = 0; // entries that stay, since the account does not have them
    };
    QCoro::Task<SwitchedOff> switchOff(bool deletesData);

Q_SIGNALS:
    void statusChanged();
    // Entries of the history were saved or let go.
    void savedQueriesChanged();

private:
    bool mayRun() const;
    QString disabledKey() const;
    QCoro::Task<void> follow();
    QCoro::Task<void> runPasses();
    QCoro::Task<SyncReport> runPass();
    SyncPass::Settings passSettings() const;
    void takeReport(const SyncReport &report);
    void tell(const SyncReport &report);
    void onUserChanged();
    QCoro::Task<void> takeRememberedPassword();
    void endPass();
    void updateStatus();
    AccountPassword passwordOf(const VaultCopy &copy) const;
    QCoro::Task<CloudVersions> readVersions();
    int deleteSynced(const CloudVersions &versions);
    bool isSynced(const SyncKind &kind, const EntryState &state) const;
    void countMissingAsNew();
    QString replacingConsent() const;
    bool isReplacing() const;
    void noteReplacing(const QString &consent);
    QString hindrance() const;
    QCoro::Task<void> lookForCloudData();
    template <typename Change> void changeStatus(Change change);

    StoreHolders &m_store;
    UiHolders &m_ui;
    AuthSessionController &m_account;
    AccountVault m_vault;
    SyncStatus m_status;
    QString m_password;
    KnownAccount m_known;
    QSet<QString> m_missing;
    QSet<QString> m_lost; // more that the account has no longer, as onlyHere() has told
    QSet<QString> m_removals;
    std::unique_ptr<SyncPass> m_pass;
    CancelToken m_token; // of the running pass
    std::optional<Answer<bool>> m_run;
    bool m_wantsAnother = false;
    bool m_isStopping = false;
    QTimer m_delay;
    QElapsedTimer m_sinceLast;
};
