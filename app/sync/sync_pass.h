#pragma once

#include "sync/entry_upload.h"
#include "sync/pass_work.h"
#include "sync/proven_kinds.h"
#include "sync/vault_agreement.h"

#include <functional>

class AccountVault;
class BackendClient;
struct AppSettings;

// A version of the account that did not open. It is not read again before its time changes.
struct ClosedVersion
{
    QString time;
    QString name;
    bool isUnproven = false; // it opened, but nobody can tell who has written it
};
using ClosedVersions = QHash<QString, ClosedVersion>; // by entryKey()

// What the passes of one run know about the account, so that none has to find it out again.
struct KnownAccount
{
    ClosedVersions closed;
    // What the service did not let this device seal anew under the present master password. Nothing
    // before it has tried.
    std::optional<QList<SyncProblem>> unsealed;
};

// One exchange with the account: reads what is new there, decides for each entry, writes here, and
// sends what is left to send. It may break off at any moment, and the next one goes on.
class SyncPass : public QObject
{
    Q_OBJECT

public:
    struct Settings
    {
        QString userId;
        QString password;
        QString olderName; // what an older version is called, with {name} for its name
        QString unreadableText;
        QString closedText;
        QString unprovenText;
        QSet<QString> removals; // the user has agreed to these; by entryKey()
        bool replacesClosed = false;
        std::function<bool(const QString &connectionId)> isInUse; // in the workspace
    };

    SyncPass(StoreHolders &store, BackendClient &client, AccountVault &vault,
             const AppSettings &wanted, const Settings &settings, KnownAccount &known,
             const CancelToken &token);
    ~SyncPass() override;

    // Never throws, but for FlowAbandoned. Once the token is cancelled nothing is written any more.
    QCoro::Task<SyncReport> run();

private:
    struct Table;
    struct Part;

    QCoro::Task<void> synchronise();
    QList<const SyncKind *> kinds() const;
    void noteProven();
    void agreeAboutNewKinds();
    QCoro::Task<void> noteLosses();
    QCoro::Task<void> finishPasswordChange();
    QCoro::Task<void> readStates();
    QCoro::Task<void> findUnreadable();
    QCoro::Task<void> listVersions();
    QCoro::Task<void> readNewVersions(Table &table);
    QCoro::Task<void> settleTable(Table &table);
    QCoro::Task<Part> settlePart(const SyncKind &kind, QList<OpenEntry> entries);
    static QList<OpenEntry> findOpen(const Table &table, QList<EntryState> &gone);
    QCoro::Task<void> removeHere(const Table &table, QList<EntryState> gone);
    QCoro::Task<void> apply(const SyncKind &kind, QList<SettledEntry> entries);
    void noteApplied(const SyncKind &kind, const SettledEntry &entry);
    void noteProblem(const SyncKind &kind, const SettledEntry &entry);
    void touch(const SyncKind &kind);
    QCoro::Task<void> showWritten();

    StoreHolders &m_store;
    BackendClient &m_client;
    const Settings m_settings;
    KnownAccount &m_known;
    ClosedVersions &m_closed = m_known.closed;
    SyncReport m_report;
    PassWork m_work;
    SyncKeys m_keys;
    ProvenKinds m_proven;
    VaultAgreement m_vaults;
    EntryUpload m_upload;
    QSet<const SyncKind *> m_sealedAnew;
    std::vector<Table> m_tables;
    ProfileLists m_touched;
};
