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

// What a transaction writes. More at once would keep a user waiting who saves something meanwhile.
static constexpr qsizetype rowsAtOnce = 400;
static constexpr int requestsAtOnce = 6;

// What both sides have of one kind.
struct SyncPass::Table
{
    const SyncKind *kind;
    QList<EntryState> states; // of those here, when the pass began
    QHash<QString, QString> times; // by id, of the versions there
    QHash<QString, QJsonObject> rows; // those that were read
    QSet<QString> unsure; // gone between two answers: the next pass will know
    bool hasAllRows = false; // from the same answer as the times

    bool hasNotedTimes() const
    {
        return std::ranges::any_of(
            states, [](const EntryState &state) { return !state.notedTime.isNull(); });
    }

    void take(const QJsonArray &found, bool areWhole)
    {
        for (const QJsonValue value : found) {
            const QJsonObject row = value.toObject();
            const QString id = row["id"_L1].toString();
            // A null text would say that there is no such entry.
            const QString time = row["updated_at"_L1].toString();
            times.insert(id, time.isNull() ? u""_s : time);
            if (areWhole)
                rows.insert(id, row);
        }
    }
};

// Some entries of a table, as a worker has settled them.
struct SyncPass::Part
{
    QList<SettledEntry> entries;
    bool wantsAnother = false;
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
            m_tables.push_back({.kind = kind});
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

// Runs one transaction beside the UI thread and waits for its end, whatever happens: a pass that
// has ended writes nothing any more.
template <typename Work> auto SyncPass::write(Work work)
{
    const auto unlessCancelled = [token = m_token, work](SqliteDatabase &database) {
        if (token.isCancelled())
            throw SyncStopped();
        return work(database);
    };
    return whileAlive(this, m_store.store.transactionBeside(unlessCancelled));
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
    } catch (const StoreErasedException &) {
        m_report.end = SyncReport::Stopped;
    } catch (const StoreError &error) {
        m_report.errorText = error.text();
        m_report.end = SyncReport::Failed;
    }
    co_await showWritten();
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
    co_await readStates();
    QCoro::Task<void> vaults = compareVaults();
    QCoro::Task<void> versions = listVersions(); // the answers come side by side
    co_await std::move(vaults);
    // A form that is open would save under the old ids.
    const ProfileLists renewed = m_store.writer.edited.isEmpty()
        ? renewLegacyIds(m_store.store, m_store.encryption, m_settings.isInUse)
        : ProfileLists();
    m_touched |= renewed;
    co_await showWritten();
    if (renewed)
        co_await readStates();
    co_await std::move(versions);
    for (Table &table : m_tables)
        co_await readNewVersions(table);
    for (Table &table : m_tables)
        co_await settleTable(table);
    // Sending may take long, and nobody may edit what is no longer there.
    co_await showWritten();
    co_await sendAll();
    if (m_missingCopy && m_report.missing.isEmpty())
        co_await replaceVaultCopy(*m_missingCopy);
    const bool hasReadAll = m_readsAll && m_tables.size() == SyncKind::all().size();
    if (hasReadAll && m_isAllOpen && !m_report.wantsAnother && m_report.problems.isEmpty())
        forgetEarlierPasswords(m_store.preferences, m_store.encryption, m_keys.earlierPasswords);
}

// The vault of this device as it is now.
struct SyncPass::VaultHere
{
    QString payload;
    QString recoveryPayload;
    bool isDirty = false;
    QString notedTime;
};

SyncPass::VaultHere SyncPass::readVault()
{
    SqliteStatement row = m_store.store.database().prepare(
        "SELECT encrypted_payload, recovery_encrypted_payload, sync_dirty,"
        " sync_last_cloud_updated_at FROM security_vault WHERE id = 1");
    if (!row.next())
        return {};
    return {row.text(0), row.text(1), row.integer(2) != 0, row.text(3)};
}

QCoro::Task<void> SyncPass::noteVaultCopy(VaultHere here, QString time)
{
    if (!here.isDirty && here.notedTime == time)
        co_return;
    const auto note = [here, time](SqliteDatabase &database) {
        return database.run(
            "UPDATE security_vault SET sync_dirty = 0,"
            " sync_last_cloud_updated_at = ? WHERE id = 1 AND encrypted_payload = ?",
            time, here.payload);
    };
    co_await write(note);
}

QCoro::Task<void> SyncPass::compareVaults()
{
    const VaultCopy copy = co_await wait(m_vault.read());
    const VaultHere here = readVault();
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
        co_await noteVaultCopy(here, copy.time);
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
    const VaultHere here = readVault();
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
    co_await noteVaultCopy(here, *time);
}

QCoro::Task<void> SyncPass::listVersions()
{
    std::vector<QCoro::Task<QJsonArray>> answers;
    for (Table &table : m_tables) {
        // Of what is new to this device every version is wanted, and one answer has it all.
        table.hasAllRows = m_closed.isEmpty() && !table.hasNotedTimes();
        TableRows rows(table.kind->cloudTable);
        rows.equal(u"user_id"_s, m_settings.userId);
        if (!table.hasAllRows)
            rows.columns = u"id,updated_at"_s;
        answers.push_back(wait(m_client.select(ActFor::User, rows)));
    }
    for (size_t place = 0; place < answers.size(); ++place) {
        const QJsonArray found = co_await std::move(answers[place]);
        Table &table = m_tables[place];
        table.times.reserve(found.size());
        table.take(found, table.hasAllRows);
    }
}

// Whether a version of the account need not be read: it is the noted one, or does not open.
static bool isKnown(const ClosedVersions &closed, const QString &key, const QString &time,
                    const QString &notedTime)
{
    const auto version = closed.constFind(key);
    return isSameMoment(time, notedTime) || (version != closed.cend() && version->time == time);
}

// The file holds much else about the entries, which takes a while to step over. Whatever is saved
// from now on is left to the next pass.
QCoro::Task<void> SyncPass::readStates()
{
    QList<const SyncKind *> kinds;
    for (const Table &table : m_tables)
        kinds.append(table.kind);
    const auto read
        = [kinds, deleted = DeletedQueries(m_store.preferences)](SqliteDatabase &database) {
              QList<QList<EntryState>> states;
              for (const SyncKind *kind : kinds)
                  states.append(kind->states(database, deleted));
              return states;
          };
    QList<QList<EntryState>> states = co_await wait(m_store.store.beside(read));
    for (Table &table : m_tables)
        table.states = states.takeFirst();
}

QCoro::Task<void> SyncPass::readNewVersions(Table &table)
{
    if (table.hasAllRows)
        co_return;
    const SyncKind &kind = *table.kind;
    QHash<QString, QString> noted;
    for (const EntryState &state : std::as_const(table.states))
        noted.insert(state.id, state.notedTime);
    bool isWanted = false;
    bool readsAll = m_readsAll;
    QString earliest;
    std::optional<qint64> from;
    for (const auto &[id, time] : table.times.asKeyValueRange()) {
        if (isKnown(m_closed, entryKey(kind, id), time, noted.value(id)) && !m_readsAll)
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
    table.take(found, true);
    const qint64 since = readsAll ? 0 : *from;
    for (const auto &[id, time] : table.times.asKeyValueRange()) {
        if (!table.rows.contains(id) && cloudMoment(time).value_or(since) >= since)
            table.unsure.insert(id);
    }
}

// What is equal on both sides needs no look inside.
QList<OpenEntry> SyncPass::findOpen(const Table &table, QList<EntryState> &gone)
{
    QList<OpenEntry> open;
    QSet<QString> here;
    for (const EntryState &state : table.states) {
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
    return open;
}

QCoro::Task<void> SyncPass::removeHere(const Table &table, QList<EntryState> gone)
{
    const SyncKind &kind = *table.kind;
    const qsizetype count = std::ranges::count(table.states, false, &EntryState::isDeleted);
    QList<EntryState> agreed;
    QList<EntryState> others;
    for (const EntryState &state : gone) {
        const bool isInUse = kind.list.testFlag(ProfileList::Connections) && m_settings.isInUse
            && m_settings.isInUse(state.id);
        // Its tab goes on; a later pass finds it closed.
        if (!isInUse && !m_store.writer.edited.contains(state.id))
            (m_settings.removals.contains(entryKey(kind, state.id)) ? agreed : others)
                .append(state);
    }
    // The account may have lost them, and this device would lose them too.
    if (2 * others.size() > count) {
        for (const EntryState &state : std::as_const(others))
            m_report.missing.insert(entryKey(kind, state.id));
        others.clear();
    }
    const QList<EntryState> removed = agreed + others;
    if (removed.isEmpty())
        co_return;
    const auto remove = [&kind, removed, deleted = DeletedQueries(m_store.preferences),
                         edited = m_store.writer.edited](SqliteDatabase &database) {
        for (const EntryState &state : removed) {
            const auto now = kind.find(database, deleted, state.id);
            // It may have been saved since.
            if (!now || now->state != state || edited.contains(state.id))
                continue;
            qCDebug(syncLog, "%ls: removed", qUtf16Printable(entryKey(kind, state.id)));
            kind.remove(database, state.id);
        }
        return true;
    };
    touch(kind);
    co_await write(remove);
}

static QCoro::Task<bool> nextTurn()
{
    co_await QCoro::sleepFor(std::chrono::milliseconds(0));
    co_return true;
}

// Thousands of rows would hold the window up even when they go.
template <typename Rows> static void letGoBeside(Rows rows)
{
    const auto owned = std::make_shared<Rows>(std::move(rows));
    QThreadPool::globalInstance()->start([owned] { owned->clear(); });
}

QCoro::Task<void> SyncPass::settleTable(Table &table)
{
    const SyncKind &kind = *table.kind;
    QList<EntryState> gone;
    QList<OpenEntry> open = findOpen(table, gone);
    co_await removeHere(table, gone);
    // The workers are ahead of the writing.
    static constexpr qsizetype partSize = 50;
    static constexpr size_t partsAhead = rowsAtOnce / partSize;
    std::deque<QCoro::Task<Part>> parts;
    for (qsizetype first = 0; first < open.size() || !parts.empty();) {
        // Parts that are ready would follow each other without a look at the window.
        co_await wait(nextTurn());
        QList<SettledEntry> settled;
        while (settled.size() < rowsAtOnce && (first < open.size() || !parts.empty())) {
            for (; first < open.size() && parts.size() < partsAhead; first += partSize)
                parts.push_back(wait(settlePart(kind, open.mid(first, partSize))));
            const Part part = co_await std::move(parts.front());
            parts.pop_front();
            m_report.wantsAnother |= part.wantsAnother;
            settled += part.entries;
        }
        co_await apply(kind, settled);
    }
    letGoBeside(std::move(open));
    letGoBeside(std::move(table.rows));
}

QCoro::Task<SyncPass::Part> SyncPass::settlePart(const SyncKind &kind, QList<OpenEntry> entries)
{
    const auto settleEntries
        = [&kind, entries, keys = m_keys, closed = m_closed,
           deleted = DeletedQueries(m_store.preferences)](SqliteDatabase &database) {
              EncryptionService encryption;
              encryption.setKeyMaterial(keys.deviceKey);
              Part part;
              for (OpenEntry entry : entries) {
                  if (!entry.isNew) // else the writing finds out
                      entry.here = kind.find(database, deleted, entry.id);
                  const QString notedTime = entry.here ? entry.here->state.notedTime : QString();
                  // Saved again or deleted while the account answered, so that its version counts
                  // as new and was not read. It must not pass for one that does not open.
                  if (!entry.cloudTime.isNull() && !entry.row
                      && !isKnown(closed, entryKey(kind, entry.id), entry.cloudTime, notedTime))
                      part.wantsAnother = true;
                  else
                      part.entries.append(settle(kind, entry, keys, encryption));
              }
              return part;
          };
    return m_store.store.beside(settleEntries);
}

enum class Applied {
    Written,
    Edited, // waits until its form is closed; if that is saved, both versions are kept
    Outdated, // saved or deleted since it was settled
};

static Applied applyOne(SqliteDatabase &database, const SyncKind &kind, const SettledEntry &entry,
                        const DeletedQueries &deleted, const EditedEntries &edited)
{
    const auto now = kind.find(database, deleted, entry.id);
    const bool isAsBefore = now ? entry.before == now->state : !entry.before;
    if (!isAsBefore)
        return Applied::Outdated;
    if (entry.written && edited.contains(entry.id))
        return Applied::Edited;
    if (entry.written)
        kind.write(database, *entry.written);
    else if (entry.state)
        kind.writeState(database, *entry.state);
    if (entry.older)
        kind.write(database, *entry.older);
    if (entry.step == Step::Forget)
        kind.forgetDeleted(database, {entry.id});
    return Applied::Written;
}

QCoro::Task<void> SyncPass::apply(const SyncKind &kind, QList<SettledEntry> entries)
{
    m_store.preferences.refresh();
    const auto applyAll = [&kind, entries, deleted = DeletedQueries(m_store.preferences),
                           edited = m_store.writer.edited](SqliteDatabase &database) {
        QList<Applied> results;
        for (const SettledEntry &entry : entries)
            results.append(applyOne(database, kind, entry, deleted, edited));
        return results;
    };
    const auto isShown = [](const SettledEntry &entry) { return entry.written || entry.older; };
    if (std::ranges::any_of(entries, isShown))
        touch(kind);
    const QList<Applied> results = co_await write(applyAll);
    QStringList forgotten;
    for (qsizetype place = 0; place < entries.size(); ++place) {
        const SettledEntry &entry = entries[place];
        if (results[place] == Applied::Outdated)
            m_report.wantsAnother = true;
        else if (entry.isSealedAnew)
            m_isAllOpen = false;
        if (results[place] != Applied::Written)
            continue;
        noteApplied(kind, entry);
        if (entry.step == Step::Forget)
            forgotten.append(entry.id);
    }
    kind.forgetDeleted(m_store.preferences, forgotten);
}

void SyncPass::noteApplied(const SyncKind &kind, const SettledEntry &entry)
{
    qCDebug(syncLog, "%ls: step %d", qUtf16Printable(entryKey(kind, entry.id)), int(entry.step));
    noteProblem(kind, entry);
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
    m_store.writer.noteOutdated(kind.list);
    if (!kind.list)
        m_report.hasChangedQueries = true;
}

// Each list in a turn of its own: together they would hold the window up.
QCoro::Task<void> SyncPass::showWritten()
{
    for (const SyncKind *kind : SyncKind::all()) {
        if (!kind->list || !m_touched.testFlags(kind->list))
            continue;
        m_touched &= ~kind->list;
        co_await whileAlive(this, nextTurn());
        m_store.writer.announce(kind->list);
    }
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
        const auto isDue = [rank](const Outgoing &message) { return rankOf(message) <= rank; };
        const auto later = std::stable_partition(m_outgoing.begin(), m_outgoing.end(), isDue);
        m_queue = {std::move_iterator(m_outgoing.begin()), std::move_iterator(later)};
        m_outgoing.erase(m_outgoing.begin(), later);
        std::vector<QCoro::Task<void>> lanes;
        for (int lane = 0; lane < requestsAtOnce; ++lane)
            lanes.push_back(sendFromQueue());
        for (QCoro::Task<void> &lane : lanes)
            co_await std::move(lane);
        if (m_token.isCancelled())
            throw SyncStopped();
        co_await noteAnswers();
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
        co_await noteAnswers();
}

QCoro::Task<void> SyncPass::noteAnswers()
{
    const QList<Outgoing> answered = std::exchange(m_answered, {});
    if (answered.isEmpty())
        co_return;
    const auto note = [answered](SqliteDatabase &database) {
        for (const Outgoing &message : answered) {
            if (message.verb == Outgoing::Delete)
                message.kind->forgetDeleted(database, {message.sent.id});
            else
                message.kind->noteSent(database, message.sent);
        }
        return true;
    };
    co_await write(note);
    QHash<const SyncKind *, QStringList> deleted;
    for (const Outgoing &message : answered) {
        if (message.verb == Outgoing::Delete)
            deleted[message.kind].append(message.sent.id);
    }
    for (const auto &[kind, ids] : deleted.asKeyValueRange())
        kind->forgetDeleted(m_store.preferences, ids);
}
