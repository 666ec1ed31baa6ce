#pragma once

#include "flow/cancel_token.h"
#include "sync/settled_entry.h"

#include <QCoroTask>
#include <QSet>

#include <functional>

class AccountVault;
class BackendClient;
struct StoreHolders;
struct VaultCopy;

// An entry that could not be synced, and why. Both texts are for the user.
struct SyncProblem
{
    QString name;
    QString reason;
    bool isClosed = false; // there, by a password that is not known here

    bool operator==(const SyncProblem &) const = default;
};

// Names an entry among all kinds.
QString entryKey(const SyncKind &kind, const QString &id);

// A version of the account that did not open. It is not read again before its time changes.
struct ClosedVersion
{
    QString time;
    QString name;
};
using ClosedVersions = QHash<QString, ClosedVersion>; // by entryKey()

// How a pass ended.
struct SyncReport
{
    enum End { Done, Stopped, SignedOut, Unreachable, OtherPassword, Failed };
    End end = Done;
    QString errorText; // with Failed
    // Another device was faster, or an entry was saved meanwhile.
    bool wantsAnother = false;
    QList<SyncProblem> problems;
    // No longer in the account, and too many to be removed without a word; by entryKey().
    QSet<QString> missing;
    int keptBoth = 0;
    int cameBack = 0;
    bool hasChangedQueries = false;

    bool isDone() const { return end == Done && !wantsAnother; }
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
        QString unnamedText; // for what has no name
        QSet<QString> removals; // the user has agreed to these; by entryKey()
        bool replacesClosed = false;
        std::function<bool(const QString &connectionId)> isInUse; // in the workspace
    };

    SyncPass(StoreHolders &store, BackendClient &client, AccountVault &vault,
             const AppSettings &wanted, const Settings &settings, ClosedVersions &closed,
             const CancelToken &token);
    ~SyncPass() override;

    // Never throws, but for FlowAbandoned. Once the token is cancelled nothing is written any more.
    QCoro::Task<SyncReport> run();

private:
    struct Table;
    struct EndedEarly;

    struct Part;
    struct VaultHere;

    template <typename Value> QCoro::Task<Value> wait(QCoro::Task<Value> task);
    template <typename Work> auto write(Work work);
    QCoro::Task<void> synchronise();
    VaultHere readVault();
    QCoro::Task<void> noteVaultCopy(VaultHere here, QString time);
    QCoro::Task<void> compareVaults();
    QCoro::Task<bool> opensEntries();
    QCoro::Task<void> replaceVaultCopy(VaultCopy copy);
    QCoro::Task<void> readStates();
    QCoro::Task<void> listVersions();
    QCoro::Task<void> readNewVersions(Table &table);
    QCoro::Task<void> settleTable(Table &table);
    QCoro::Task<Part> settlePart(const SyncKind &kind, QList<OpenEntry> entries);
    static QList<OpenEntry> findOpen(const Table &table, QList<EntryState> &gone);
    QCoro::Task<void> removeHere(const Table &table, QList<EntryState> gone);
    QCoro::Task<void> apply(const SyncKind &kind, QList<SettledEntry> entries);
    void noteApplied(const SyncKind &kind, const SettledEntry &entry);
    void noteProblem(const SyncKind &kind, const SettledEntry &entry);
    void addProblem(const QString &name, const QString &reason, bool isClosed = false);
    QCoro::Task<void> sendAll();
    QCoro::Task<void> sendFromQueue();
    QCoro::Task<void> send(Outgoing message);
    QCoro::Task<void> noteAnswers();
    void touch(const SyncKind &kind);
    QCoro::Task<void> showWritten();

    StoreHolders &m_store;
    BackendClient &m_client;
    AccountVault &m_vault;
    const Settings m_settings;
    ClosedVersions &m_closed;
    const CancelToken m_token;
    SyncKeys m_keys;
    bool m_readsAll = false; // some of it may be sealed under an earlier password
    bool m_isAllOpen = true;
    std::unique_ptr<VaultCopy> m_missingCopy;
    std::vector<Table> m_tables;
    QList<Outgoing> m_outgoing;
    QList<Outgoing> m_queue;
    QList<Outgoing> m_answered;
    std::exception_ptr m_failure;
    ProfileLists m_touched;
    SyncReport m_report;
};
