#include "sync/sync_pass.h"

#include "account/backend_client.h"
#include "flow/on_worker.h"
#include "store/file/file_lock.h"
#include "store/store_holders.h"
#include "store/vault/earlier_passwords.h"
#include "store/vault/vault_payload.h"
#include "sync/account_vault.h"
#include "sync/cloud_time.h"
#include "sync/legacy_ids.h"
#include "sync/sync_log.h"
#include "sync/sync_wait.h"

#include <QCoroTimer>

#include <deque>

using namespace Qt::StringLiterals;

// More at once would hold the UI thread for longer than a frame.
static constexpr qsizetype rowsAtOnce = 100;
static constexpr int requestsAtOnce = 6;

// What both sides have of one kind.
struct SyncPass::Table
{
    const SyncKind *kind;
    QHash<QString, QString> times; // by id, of the versions there
    QHash<QString, QJsonObject> rows; // those that were read
    QSet<QString> unsure; // gone between two answers: the next pass will know
};

struct SyncPass::EndedEarly
{
    SyncReport::End end;
};

QString entryKey(const SyncKind &kind, const QString &id)
{
    return kind.cloudTable + u'/' + id;
}

SyncPass::SyncPass(StoreHolders &store, BackendClient &client, AccountVault &vault,
                   const AppSettings &wanted, const Settings &settings, ClosedVersions &closed,
                   const CancelToken &token)
    : m_store(store)
    , m_client(client)
    , m_vault(vault)
    , m_settings(settings)
    , m_closed(closed)
    , m_token(token)
    , m_keys{.password = settings.password,
             .olderName = settings.olderName,
             .replacesClosed = settings.replacesClosed}
{
    for (const SyncKind *kind : SyncKind::all()) {
        if (kind->isWanted(wanted))
            m_tables.push_back({kind, {}, {}, {}});
    }
}

SyncPass::~SyncPass() = default;

template <typename Value> QCoro::Task<Value> SyncPass::wait(QCoro::Task<Value> task)
{
    Value value = co_await whileAlive(this, unlessStopped(m_token, std::move(task)));
    // The vault may have been closed meanwhile.
    if (!m_store.encryption.isLoaded())
        throw SyncStopped();
    co_return value;
}

QCoro::Task<SyncReport> SyncPass::run()
{
    try {
        co_await whileAlive(this, synchronise());
    } catch (const SyncStopped &) {
        m_report.end = SyncReport::Stopped;
    } catch (const EndedEarly &early) {
        m_report.end = early.end;
    } catch (const BackendError &error) {
        m_report.errorText = error.text();
        m_report.end = error.kind == BackendError::Unreachable ? SyncReport::Unreachable
            : error.kind == BackendError::SignedOut            ? SyncReport::SignedOut
                                                               : SyncReport::Failed;
    } catch (const StoreError &error) {
        m_report.errorText = error.text();
        m_report.end = SyncReport::Failed;
    }
    if (m_touched)
        m_store.writer.announce(m_touched);
    const SyncReport report = m_report; // co_return would move a member away
    co_return report;
}

static QCoro::Task<bool> lockFor(std::shared_ptr<QLockFile> lock)
{
    co_await waitForLock(lock);
    co_return true;
}

QCoro::Task<void> SyncPass::synchronise()
{
    // Two copies of the program on one file would take each other's uploads for those of another
    // device.
    const auto lock = std::make_shared<QLockFile>(m_store.store.filePath() + u".sync.lock"_s);
    co_await wait(lockFor(lock));
    m_store.preferences.refresh();
    m_keys.deviceKey = m_store.encryption.deviceKey();
    m_keys.earlierPasswords = earlierPasswords(m_store.preferences, m_store.encryption);
    m_readsAll = hadEarlierPassword(m_store.preferences) || m_settings.replacesClosed;
    co_await compareVaults();
    m_touched |= renewLegacyIds(m_store.store, m_store.encryption, m_settings.isInUse);
    co_await listVersions();
    for (Table &table : m_tables)
        co_await readNewVersions(table);
    for (Table &table : m_tables)
        co_await settleTable(table);
    co_await sendAll();
    if (m_missingCopy && m_report.missing.isEmpty())
        co_await replaceVaultCopy(*m_missingCopy);
    const bool hasReadAll = m_readsAll && m_tables.size() == SyncKind::all().size();
    if (hasReadAll && m_isAllOpen && !m_report.wantsAnother && m_report.problems.isEmpty())
        forgetEarlierPasswords(m_store.preferences, m_store.encryption, m_keys.earlierPasswords);
}

// The vault of this device as it is now.
struct VaultHere
{
    QString payload;
    QString recoveryPayload;
    bool isDirty = false;
    QString notedTime;
};

static VaultHere readVault(SqliteDatabase &database)
{
    SqliteStatement row
        = database.prepare("SELECT encrypted_payload, recovery_encrypted_payload, sync_dirty,"
                           " sync_last_cloud_updated_at FROM security_vault WHERE id = 1");
    if (!row.next())
        return {};
    return {row.text(0), row.text(1), row.integer(2) != 0, row.text(3)};
}

static void noteVaultCopy(SqliteDatabase &database, const VaultHere &here, const QString &time)
{
    if (!here.isDirty && here.notedTime == time)
        return;
    database.run("UPDATE security_vault SET sync_dirty = 0, sync_last_cloud_updated_at = ?"
                 " WHERE id = 1 AND encrypted_payload = ?",
                 time, here.payload);
}

QCoro::Task<void> SyncPass::compareVaults()
{
    const VaultCopy copy = co_await wait(m_vault.read());
    SqliteDatabase &database = m_store.store.database();
    const VaultHere here = readVault(database);
    const bool isReplaceable = here.isDirty && isSameMoment(copy.time, here.notedTime);
    if (copy.payload.isEmpty()) {
        const bool isOpen = co_await opensEntries();
        if (!isOpen)
            throw EndedEarly{SyncReport::OtherPassword};
        m_missingCopy = std::make_unique<VaultCopy>(copy);
    } else if (!copy.opensWith(m_keys.password)) {
        if (!isReplaceable)
            throw EndedEarly{SyncReport::OtherPassword};
        co_await replaceVaultCopy(copy);
    } else if (isReplaceable && copy.recoveryPayload != here.recoveryPayload) {
        co_await replaceVaultCopy(copy);
    } else {
        noteVaultCopy(database, here, copy.time);
    }
}

QCoro::Task<bool> SyncPass::opensEntries()
{
    const QStringList passwords = QStringList(m_keys.password) + m_keys.earlierPasswords;
    for (const QString &password : passwords) {
        const bool isOpen = co_await wait(m_vault.entriesOpen(password));
        if (isOpen)
            co_return true;
    }
    co_return false;
}

QCoro::Task<void> SyncPass::replaceVaultCopy(VaultCopy copy)
{
    const VaultHere here = readVault(m_store.store.database());
    // Another copy of the program may have changed the password here: the account must not get the
    // earlier one beside the code of the present one.
    const bool isOwn = co_await wait(m_store.vaultService.isMasterPassword(m_keys.password));
    if (!isOwn)
        throw EndedEarly{SyncReport::OtherPassword};
    const QString payload = sealAccountPayload(m_keys.deviceKey, m_keys.password);
    const std::optional<QString> time
        = co_await wait(m_vault.replace(copy, payload, here.recoveryPayload));
    if (!time) {
        m_report.wantsAnother = true;
        throw EndedEarly{SyncReport::Done};
    }
    noteVaultCopy(m_store.store.database(), here, *time);
}

QCoro::Task<void> SyncPass::listVersions()
{
    std::vector<QCoro::Task<QJsonArray>> answers;
    for (const Table &table : m_tables) {
        TableRows rows(table.kind->cloudTable);
        rows.equal(u"user_id"_s, m_settings.userId).columns = u"id,updated_at"_s;
        answers.push_back(wait(m_client.select(ActFor::User, rows)));
    }
    for (size_t place = 0; place < answers.size(); ++place) {
        const QJsonArray found = co_await std::move(answers[place]);
        QHash<QString, QString> &times = m_tables[place].times;
        times.reserve(found.size());
        for (const QJsonValue row : found) {
            // A null text would say that there is no such entry.
            const QString time = row["updated_at"_L1].toString();
            times.insert(row["id"_L1].toString(), time.isNull() ? u""_s : time);
        }
    }
}

// Whether a version of the account need not be read: it is the noted one, or does not open.
bool SyncPass::isKnown(const SyncKind &kind, const QString &id, const QString &time,
                       const QString &notedTime) const
{
    const auto closed = m_closed.constFind(entryKey(kind, id));
    return isSameMoment(time, notedTime) || (closed != m_closed.cend() && closed->time == time);
}

QCoro::Task<void> SyncPass::readNewVersions(Table &table)
{
    const SyncKind &kind = *table.kind;
    QHash<QString, QString> noted;
    for (const EntryState &state : kind.states(m_store.store.database(), m_store.preferences))
        noted.insert(state.id, state.notedTime);
    bool isWanted = false;
    bool readsAll = m_readsAll;
    QString earliest;
    std::optional<qint64> from;
    for (const auto &[id, time] : table.times.asKeyValueRange()) {
        if (isKnown(kind, id, time, noted.value(id)) && !m_readsAll)
            continue;
        isWanted = true;
        const std::optional<qint64> moment = cloudMoment(time);
        if (!moment) {
            readsAll = true;
        } else if (!from || *moment < *from) {
            from = moment;
            earliest = time;
        }
    }
    if (!isWanted)
        co_return;

    TableRows rows(kind.cloudTable);
    rows.equal(u"user_id"_s, m_settings.userId);
    if (!readsAll)
        rows.atLeast(u"updated_at"_s, earliest);
    const QJsonArray found = co_await wait(m_client.select(ActFor::User, rows));
    for (const QJsonValue value : found) {
        const QJsonObject row = value.toObject();
        const QString id = row["id"_L1].toString();
        const QString time = row["updated_at"_L1].toString();
        table.times[id] = time.isNull() ? u""_s : time;
        table.rows.insert(id, row);
    }
    const qint64 since = readsAll ? 0 : *from;
    for (const auto &[id, time] : table.times.asKeyValueRange()) {
        if (!table.rows.contains(id) && cloudMoment(time).value_or(since) >= since)
            table.unsure.insert(id);
    }
}

// What is equal on both sides needs no look inside.
QList<OpenEntry> SyncPass::findOpen(Table &table)
{
    const SyncKind &kind = *table.kind;
    QList<OpenEntry> open;
    QList<EntryState> gone;
    QSet<QString> here;
    for (const EntryState &state : kind.states(m_store.store.database(), m_store.preferences)) {
        here.insert(state.id);
        const QString time = table.times.value(state.id);
        const bool isQuiet = !state.isDirty && !state.isDeleted && !state.notedTime.isNull();
        const bool isLegacy = state.notedTime.isNull() && !state.isDeleted && isLegacyId(state.id);
        if (table.unsure.contains(state.id) || isLegacy)
            continue;
        if (isQuiet && time.isNull())
            gone.append(state);
        else if (!isQuiet || !isSameMoment(time, state.notedTime) || table.rows.contains(state.id))
            open.append({state.id, {}, time, {}});
    }
    for (const auto &[id, time] : table.times.asKeyValueRange()) {
        if (!here.contains(id) && !table.unsure.contains(id))
            open.append({.id = id, .cloudTime = time, .isNew = true});
    }
    for (OpenEntry &entry : open) {
        if (const auto row = table.rows.constFind(entry.id); row != table.rows.cend())
            entry.row = *row;
    }
    removeHere(table, gone);
    return open;
}

void SyncPass::removeHere(const Table &table, const QList<EntryState> &gone)
{
    const SyncKind &kind = *table.kind;
    SqliteDatabase &database = m_store.store.database();
    const QList<EntryState> states = kind.states(database, m_store.preferences);
    const qsizetype count = std::ranges::count(states, false, &EntryState::isDeleted);
    QStringList agreed;
    QStringList others;
    for (const EntryState &state : gone) {
        const bool isInUse = kind.list.testFlag(ProfileList::Connections) && m_settings.isInUse
            && m_settings.isInUse(state.id);
        // Its tab goes on; a later pass finds it closed.
        if (!isInUse && !m_store.writer.edited.contains(state.id))
            (m_settings.removals.contains(entryKey(kind, state.id)) ? agreed : others)
                .append(state.id);
    }
    // The account may have lost them, and this device would lose them too.
    if (2 * others.size() > count) {
        for (const QString &id : std::as_const(others))
            m_report.missing.insert(entryKey(kind, id));
        others.clear();
    }
    const QStringList removed = agreed + others;
    if (removed.isEmpty())
        return;
    m_store.store.transaction([&] {
        for (const QString &id : removed) {
            qCDebug(syncLog, "%ls: removed", qUtf16Printable(entryKey(kind, id)));
            kind.remove(database, id);
        }
    });
    touch(kind);
}

static QCoro::Task<bool> nextTurn()
{
    co_await QCoro::sleepFor(std::chrono::milliseconds(0));
    co_return true;
}

QCoro::Task<void> SyncPass::settleTable(Table &table)
{
    const SyncKind &kind = *table.kind;
    const QList<OpenEntry> open = findOpen(table);
    // The workers are ahead of the writing here.
    static constexpr size_t partsAhead = 3;
    std::deque<QCoro::Task<QList<SettledEntry>>> parts;
    for (qsizetype first = 0; first < open.size() || !parts.empty(); first += rowsAtOnce) {
        // Parts that are ready would follow each other without a look at the window.
        co_await wait(nextTurn());
        if (first < open.size())
            parts.push_back(wait(settlePart(kind, open.mid(first, rowsAtOnce))));
        if (first < open.size() && parts.size() < partsAhead)
            continue;
        const QList<SettledEntry> settled = co_await std::move(parts.front());
        parts.pop_front();
        apply(kind, settled);
    }
}

QCoro::Task<QList<SettledEntry>> SyncPass::settlePart(const SyncKind &kind,
                                                      QList<OpenEntry> entries)
{
    for (OpenEntry &entry : entries) {
        if (!entry.isNew) // else apply() finds out
            entry.here = kind.find(m_store.store.database(), m_store.preferences, entry.id);
    }
    // Saved again or deleted while the account answered, so that its version counts as new and was
    // not read. It must not pass for one that does not open.
    const auto isUnread = [this, &kind](const OpenEntry &entry) {
        return !entry.cloudTime.isNull() && !entry.row
            && !isKnown(kind, entry.id, entry.cloudTime,
                        entry.here ? entry.here->state.notedTime : QString());
    };
    if (entries.removeIf(isUnread) > 0)
        m_report.wantsAnother = true;
    const auto settleEntries = [&kind, entries, keys = m_keys] {
        EncryptionService encryption;
        encryption.setKeyMaterial(keys.deviceKey);
        QList<SettledEntry> settled;
        for (const OpenEntry &entry : entries)
            settled.append(settle(kind, entry, keys, encryption));
        return settled;
    };
    return onWorker(settleEntries);
}

void SyncPass::apply(const SyncKind &kind, const QList<SettledEntry> &entries)
{
    m_store.preferences.refresh();
    m_store.store.transaction([&] {
        QStringList forgotten;
        for (const SettledEntry &entry : entries)
            applyOne(kind, entry, forgotten);
        if (!forgotten.isEmpty())
            kind.forgetDeleted(m_store.store.database(), m_store.preferences, forgotten);
    });
}

void SyncPass::applyOne(const SyncKind &kind, const SettledEntry &entry, QStringList &forgotten)
{
    SqliteDatabase &database = m_store.store.database();
    const auto now = kind.find(database, m_store.preferences, entry.id);
    const bool isAsBefore = now ? entry.before == now->state : !entry.before;
    if (!isAsBefore) {
        m_report.wantsAnother = true;
        return;
    }
    if (entry.isSealedAnew)
        m_isAllOpen = false;
    if (entry.written && m_store.writer.edited.contains(entry.id))
        return; // until its form is closed; if it is saved, both versions are kept
    qCDebug(syncLog, "%ls: step %d", qUtf16Printable(entryKey(kind, entry.id)), int(entry.step));
    noteProblem(kind, entry);
    if (entry.written)
        kind.write(database, *entry.written);
    else if (entry.state)
        kind.writeState(database, *entry.state);
    if (entry.older)
        kind.write(database, *entry.older);
    if (entry.written || entry.older)
        touch(kind);
    if (entry.step == Step::Forget)
        forgotten.append(entry.id);
    if (entry.step == Step::Remove) // with all that are gone, so that large removals ask
        m_report.wantsAnother = true;
    m_report.keptBoth += entry.step == Step::KeepBoth && entry.older;
    m_report.cameBack += entry.step == Step::TakeBack;
    m_outgoing += entry.outgoing;
}

void SyncPass::noteProblem(const SyncKind &kind, const SettledEntry &entry)
{
    const bool isWanted = entry.step == Step::Send || entry.step == Step::KeepBoth;
    if (entry.isUnreadable && isWanted)
        addProblem(entry.name, m_settings.unreadableText);
    const QString key = entryKey(kind, entry.id);
    if (entry.step != Step::Leave) {
        m_closed.remove(key);
        return;
    }
    ClosedVersion &version = m_closed[key];
    version.time = entry.cloudTime;
    if (!entry.name.isEmpty())
        version.name = entry.name;
    m_isAllOpen = false;
    addProblem(version.name, m_settings.closedText, true);
}

void SyncPass::addProblem(const QString &name, const QString &reason, bool isClosed)
{
    m_report.problems.append({name.isEmpty() ? m_settings.unnamedText : name, reason, isClosed});
}

void SyncPass::touch(const SyncKind &kind)
{
    m_touched |= kind.list;
    if (!kind.list)
        m_report.hasChangedQueries = true;
}

// Whatever names something else is sent behind it, and deletions last.
static int rankOf(const Outgoing &message)
{
    if (message.verb == Outgoing::Delete)
        return 2;
    return message.kind->list.testFlag(ProfileList::Folders) ? 0 : 1;
}

QCoro::Task<void> SyncPass::sendAll()
{
    for (int rank = 0; rank < 3; ++rank) {
        for (const Outgoing &message : std::as_const(m_outgoing)) {
            if (rankOf(message) == rank)
                m_queue.append(message);
        }
        std::vector<QCoro::Task<void>> lanes;
        for (int lane = 0; lane < requestsAtOnce; ++lane)
            lanes.push_back(sendFromQueue());
        for (QCoro::Task<void> &lane : lanes)
            co_await std::move(lane);
        if (m_token.isCancelled())
            throw SyncStopped();
        noteAnswers();
        if (m_failure)
            std::rethrow_exception(m_failure);
    }
}

QCoro::Task<void> SyncPass::sendFromQueue()
{
    while (!m_failure && !m_queue.isEmpty()) {
        const Outgoing message = m_queue.takeFirst();
        try {
            co_await send(message);
        } catch (const FlowAbandoned &) {
            throw;
        } catch (...) {
            m_failure = std::current_exception();
        }
    }
}

QCoro::Task<void> SyncPass::send(Outgoing message)
{
    TableRows rows(message.kind->cloudTable);
    rows.columns = u"updated_at"_s;
    QJsonArray written;
    try {
        if (message.verb == Outgoing::Insert) {
            message.row[u"id"_s] = message.sent.id;
            message.row[u"user_id"_s] = m_settings.userId;
            const QJsonObject added
                = co_await wait(m_client.insertRepeatably(ActFor::User, rows, message.row));
            written.append(added);
        } else {
            rows.equal(u"id"_s, message.sent.id)
                .equal(u"user_id"_s, m_settings.userId)
                .equal(u"updated_at"_s, message.replacedTime);
            if (message.verb == Outgoing::Update)
                written = co_await wait(m_client.update(ActFor::User, rows, message.row));
            else
                written = co_await wait(m_client.remove(ActFor::User, rows));
        }
    } catch (const BackendError &error) {
        if (error.kind != BackendError::Refused)
            throw;
        if (error.status != 409) {
            addProblem(message.name, error.text());
            co_return;
        }
    }
    qCDebug(syncLog, "%ls: sent as %d, answered %d",
            qUtf16Printable(entryKey(*message.kind, message.sent.id)), int(message.verb),
            int(written.size()));
    if (written.isEmpty()) { // another device was faster
        m_report.wantsAnother = true;
        co_return;
    }
    message.sent.notedTime = written.first()["updated_at"_L1].toString();
    message.row = {};
    m_answered.append(message);
    if (m_answered.size() >= rowsAtOnce)
        noteAnswers();
}

void SyncPass::noteAnswers()
{
    const QList<Outgoing> answered = std::exchange(m_answered, {});
    if (answered.isEmpty())
        return;
    m_store.store.transaction([&] {
        QHash<const SyncKind *, QStringList> deleted;
        for (const Outgoing &message : answered) {
            if (message.verb == Outgoing::Delete)
                deleted[message.kind].append(message.sent.id);
            else
                message.kind->noteSent(m_store.store.database(), message.sent);
        }
        for (const auto &[kind, ids] : deleted.asKeyValueRange())
            kind->forgetDeleted(m_store.store.database(), m_store.preferences, ids);
    });
}
