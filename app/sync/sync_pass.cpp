#include "sync/sync_pass.h"

#include "account/backend_client.h"
#include "flow/on_worker.h"
#include "store/vault/earlier_passwords.h"
#include "sync/cloud_time.h"
#include "sync/legacy_ids.h"
#include "sync/linked_entries.h"
#include "sync/password_change.h"
#include "sync/sync_log.h"

#include <QCoroTimer>

#include <deque>

using namespace Qt::StringLiterals;

// What a transaction writes. More at once would keep a user waiting who saves something meanwhile.
static constexpr qsizetype rowsAtOnce = 500;

// What both sides have of one kind.
struct SyncPass::Table
{
    const SyncKind *kind;
    bool isWanted;
    QList<EntryState> states; // of those here, when the pass began
    QHash<QString, QString> times; // by id, of the versions there
    QHash<QString, QJsonObject> rows; // those that were read
    QSet<QString> unsure; // gone between two answers: the next pass will know
    bool hasAllRows = false; // from the same answer as the times
    QSet<QString> unreadable; // here, so that the versions there are wanted
    bool isOfSameVault = true; // what was noted here, and what the account has
    bool needsProof = true;

    bool hasNotedTimes() const
    {
        return std::ranges::any_of(
            states, [](const EntryState &state) { return !state.notedTime.isNull(); });
    }

    bool hasEarlierVersion() const
    {
        return std::ranges::any_of(states, [this](const EntryState &state) {
            return isBefore(times.value(state.id), state.notedTime);
        });
    }

    // Something is missing there, or was changed by another device.
    bool hasNews() const
    {
        return !hasAllRows
            && (!rows.isEmpty() || std::ranges::any_of(states, [this](const EntryState &state) {
                   return !state.notedTime.isNull() && !times.contains(state.id);
               }));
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

SyncPass::SyncPass(StoreHolders &store, BackendClient &client, AccountVault &vault,
                   const AppSettings &wanted, const Settings &settings, KnownAccount &known,
                   const CancelToken &token)
    : m_store(store)
    , m_client(client)
    , m_settings(settings)
    , m_known(known)
    , m_work(store, token)
    , m_keys{.password = settings.password,
             .olderName = settings.olderName,
             .replacesClosed = settings.replacesClosed}
    , m_proven(store.preferences, settings.userId)
    , m_vaults(m_work, vault, m_keys, m_proven)
    , m_upload(m_work, client, settings.userId, m_report)
{
    for (const SyncKind *kind : SyncKind::all())
        m_tables.push_back({.kind = kind, .isWanted = kind->isWanted(wanted)});
}

SyncPass::~SyncPass() = default;

QCoro::Task<SyncReport> SyncPass::run()
{
    try {
        co_await whileAlive(this, synchronise());
    } catch (const SyncStopped &) {
        m_report.end = SyncReport::Stopped;
    } catch (const PassEnded &early) {
        m_report.end = early.end;
        m_report.wantsAnother = early.end == SyncReport::Done;
    } catch (const BackendError &error) {
        m_report.errorText = error.text();
        m_report.end = error.kind == BackendError::Unreachable ? SyncReport::Unreachable
            : error.kind == BackendError::SignedOut            ? SyncReport::SignedOut
                                                               : SyncReport::Failed;
    } catch (const StoreErasedException &) { // as the user has wanted it
        m_report.end = SyncReport::Stopped;
    } catch (const StoreError &error) {
        m_report.errorText = error.text();
        m_report.end = SyncReport::Failed;
    }
    co_await showWritten();
    const SyncReport report = m_report; // co_return would move a member away
    co_return report;
}

QCoro::Task<void> SyncPass::synchronise()
{
    m_keys.deviceKey = m_store.encryption.deviceKey();
    m_keys.earlierPasswords = earlierPasswords(m_store.preferences, m_store.encryption);
    m_keys.sealing = {SealingKey(m_keys.password)};
    for (const QString &password : std::as_const(m_keys.earlierPasswords))
        m_keys.sealing.append(SealingKey(password));
    co_await readStates();
    QCoro::Task<void> vaults = m_vaults.compare();
    QCoro::Task<void> versions = listVersions(); // the answers come side by side
    co_await std::move(vaults);
    // A form that is open would save under the old ids.
    const ProfileLists renewed = m_store.writer.edited.isEmpty()
        ? renewLegacyIds(m_store.store, m_store.encryption, m_settings.isInUse)
        : ProfileLists();
    m_touched |= renewed;
    co_await showWritten();
    const bool hasRenewedQueries = renewSavedQueryIds(m_store.store);
    if (renewed || hasRenewedQueries)
        co_await readStates();
    co_await std::move(versions);
    // Others may know nothing of the vault that this device had before.
    if (std::ranges::any_of(m_tables, &Table::hasEarlierVersion)) {
        co_await m_vaults.beginAnew();
        co_await noteLosses();
    }
    std::erase_if(m_tables, [](const Table &table) { return !table.isWanted; });
    agreeAboutNewKinds();
    for (Table &table : m_tables)
        co_await readNewVersions(table);
    if (std::ranges::any_of(m_tables, &Table::hasNews)) {
        const bool isUnchanged = co_await m_vaults.isUnchanged();
        if (!isUnchanged)
            throw PassEnded{SyncReport::Done};
    }
    for (Table &table : m_tables)
        co_await settleTable(table);
    // Sending may take long, and nobody may edit what is no longer there.
    co_await showWritten();
    co_await m_upload.sendAll();
    if (m_report.wantsAnother)
        co_return;
    m_vaults.noteAgreed(kinds());
    noteProven();
    if (hadEarlierPassword(m_store.preferences))
        co_await finishPasswordChange();
}

// Of the kinds that are switched off too. Else an earlier version that stays there, since nothing
// is sent over it or the service refuses that, would tell each pass anew that the account was
// restored.
QCoro::Task<void> SyncPass::noteLosses()
{
    for (Table &table : m_tables) {
        if (!table.hasEarlierVersion())
            continue;
        const auto note
            = [kind = table.kind, times = table.times,
               deleted = DeletedQueries(m_store.preferences)](SqliteDatabase &database) {
                  QList<EntryState> states = kind->states(database, deleted);
                  for (EntryState &state : states) {
                      const QString time = times.value(state.id);
                      if (!isBefore(time, state.notedTime))
                          continue;
                      state = asChangeOf(state, time);
                      kind->writeState(database, state);
                  }
                  return states;
              };
        table.states = co_await m_work.write(note);
    }
}

// Behind all else: a version that is sealed anew has a new time, whatever it holds.
QCoro::Task<void> SyncPass::finishPasswordChange()
{
    if (!m_known.unsealed) {
        PasswordChange change(m_work, m_client, m_vaults, m_settings.userId, m_keys);
        const SyncReport report = co_await change.finish();
        m_report.wantsAnother = report.wantsAnother;
        if (report.wantsAnother)
            co_return;
        m_known.unsealed = report.problems;
    }
    m_report.problems += *m_known.unsealed;
}

// Until a pass has read all of a kind and found nothing to seal anew, each reads all of it.
void SyncPass::noteProven()
{
    for (const Table &table : m_tables) {
        if (table.unsure.isEmpty() && !m_sealedAnew.contains(table.kind))
            m_proven.add(*table.kind);
    }
}

QList<const SyncKind *> SyncPass::kinds() const
{
    QList<const SyncKind *> kinds;
    for (const Table &table : m_tables)
        kinds.append(table.kind);
    return kinds;
}

// Before the first entry of a kind is noted, so that a pass that breaks off leaves none without its
// vault.
void SyncPass::agreeAboutNewKinds()
{
    QList<const SyncKind *> news;
    for (Table &table : m_tables) {
        table.isOfSameVault = m_vaults.isOfSameVault(*table.kind);
        table.needsProof = m_vaults.needsProof(*table.kind);
        if (!table.hasNotedTimes())
            news.append(table.kind);
    }
    m_vaults.noteAgreed(news);
}

QCoro::Task<void> SyncPass::listVersions()
{
    std::vector<QCoro::Task<QJsonArray>> answers;
    std::vector<Table *> tables;
    for (Table &table : m_tables) {
        // What is switched off may still show that the account was restored.
        if (!table.isWanted && !table.hasNotedTimes())
            continue;
        tables.push_back(&table);
        // Of what is new to this device every version is wanted, and one answer has it all.
        table.hasAllRows = m_closed.isEmpty() && !table.hasNotedTimes();
        TableRows rows(table.kind->cloudTable);
        rows.equal(u"user_id"_s, m_settings.userId);
        if (!table.hasAllRows)
            rows.columns = u"id,updated_at"_s;
        answers.push_back(m_work.wait(m_client.select(ActFor::User, rows)));
    }
    for (size_t place = 0; place < answers.size(); ++place) {
        const QJsonArray found = co_await std::move(answers[place]);
        Table &table = *tables[place];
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
    const auto read = [kinds = kinds(),
                       deleted = DeletedQueries(m_store.preferences)](SqliteDatabase &database) {
        QList<QList<EntryState>> states;
        for (const SyncKind *kind : kinds)
            states.append(kind->states(database, deleted));
        return states;
    };
    QList<QList<EntryState>> states = co_await m_work.wait(m_store.store.beside(read));
    for (Table &table : m_tables)
        table.states = states.takeFirst();
    // The lists know whether there is any.
    const QList<int> unreadable = m_store.sections.unreadable();
    if (std::ranges::any_of(unreadable, [](int count) { return count > 0; }))
        co_await findUnreadable();
}

static bool isReadable(const SyncKind &kind, const StoredEntry &entry,
                       const EncryptionService &encryption)
{
    try {
        kind.contentOf(entry.values, encryption);
        return true;
    } catch (const StoreError &) {
        return false;
    }
}

QCoro::Task<void> SyncPass::findUnreadable()
{
    for (Table &table : m_tables) {
        const auto look
            = [&kind = *table.kind, states = table.states, key = m_keys.deviceKey,
               deleted = DeletedQueries(m_store.preferences)](SqliteDatabase &database) {
                  EncryptionService encryption;
                  encryption.setKeyMaterial(key);
                  QSet<QString> unreadable;
                  for (const EntryState &state : states) {
                      const auto entry = kind.find(database, deleted, state.id);
                      if (entry && !entry->state.isDeleted && !isReadable(kind, *entry, encryption))
                          unreadable.insert(state.id);
                  }
                  return unreadable;
              };
        table.unreadable = co_await m_work.wait(m_store.store.beside(look));
    }
}

QCoro::Task<void> SyncPass::readNewVersions(Table &table)
{
    if (table.hasAllRows)
        co_return;
    const SyncKind &kind = *table.kind;
    QHash<QString, QString> noted;
    for (const EntryState &state : std::as_const(table.states))
        noted.insert(state.id, table.unreadable.contains(state.id) ? QString() : state.notedTime);
    bool isWanted = false;
    const bool mustReadAll = m_settings.replacesClosed || !m_proven.contains(kind);
    bool readsAll = mustReadAll;
    QString earliest;
    std::optional<qint64> from;
    for (const auto &[id, time] : table.times.asKeyValueRange()) {
        if (isKnown(m_closed, entryKey(kind, id), time, noted.value(id)) && !mustReadAll)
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
    const QJsonArray found = co_await m_work.wait(m_client.select(ActFor::User, rows));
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
        if (isQuiet && time.isNull() && table.isOfSameVault)
            gone.append(state);
        else if (!isQuiet || !isSameMoment(time, state.notedTime) || table.rows.contains(state.id))
            open.append({state.id, {}, time, {}});
    }
    for (const auto &[id, time] : table.times.asKeyValueRange()) {
        if (!here.contains(id) && !table.unsure.contains(id))
            open.append({.id = id, .cloudTime = time, .isNew = true});
    }
    for (OpenEntry &entry : open) {
        entry.isOfSameVault = table.isOfSameVault;
        entry.needsProof = table.needsProof;
        if (const auto row = table.rows.constFind(entry.id); row != table.rows.cend())
            entry.row = *row;
    }
    return open;
}

QCoro::Task<void> SyncPass::removeHere(const Table &table, QList<EntryState> gone)
{
    const SyncKind &kind = *table.kind;
    // Of those that the account had.
    const qsizetype count = std::ranges::count_if(table.states, [](const EntryState &state) {
        return !state.isDeleted && !state.notedTime.isNull();
    });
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
    co_await m_work.write(remove);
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
        co_await m_work.wait(nextTurn());
        QList<SettledEntry> settled;
        while (settled.size() < rowsAtOnce && (first < open.size() || !parts.empty())) {
            for (; first < open.size() && parts.size() < partsAhead; first += partSize)
                parts.push_back(m_work.wait(settlePart(kind, open.mid(first, partSize))));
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
    WrittenWithLinked, // which are to be sent as well
    Edited, // waits until its form is closed; if that is saved, both versions are kept
    Outdated, // saved or deleted since it was settled
};

static Applied applyOne(SqliteDatabase &database, const SyncKind &kind, const SettledEntry &entry,
                        const DeletedQueries &deleted, const EditedEntries &edited,
                        const LinkedEntries &linked)
{
    const auto now = kind.find(database, deleted, entry.id);
    const bool isAsBefore = now ? entry.before == now->state : !entry.before;
    if (!isAsBefore)
        return Applied::Outdated;
    if (entry.written && (edited.contains(entry.id) || linked.areEdited(entry.id, edited)))
        return Applied::Edited;
    if (entry.written)
        kind.write(database, *entry.written);
    else if (entry.state)
        kind.writeState(database, *entry.state);
    if (entry.older)
        kind.write(database, *entry.older);
    if (entry.step == Step::Forget)
        kind.forgetDeleted(database, {entry.id});
    if (entry.written && linked.write(database, entry.id))
        return Applied::WrittenWithLinked;
    return Applied::Written;
}

QCoro::Task<void> SyncPass::apply(const SyncKind &kind, QList<SettledEntry> entries)
{
    const auto applyAll = [&kind, entries, deviceKey = m_keys.deviceKey,
                           deleted = DeletedQueries(m_store.preferences),
                           edited = m_store.writer.edited](SqliteDatabase &database) {
        const LinkedEntries linked(database, deleted, kind, entries, deviceKey);
        QList<Applied> results;
        for (const SettledEntry &entry : entries)
            results.append(applyOne(database, kind, entry, deleted, edited, linked));
        return results;
    };
    const auto isShown = [](const SettledEntry &entry) { return entry.written || entry.older; };
    if (std::ranges::any_of(entries, isShown))
        touch(kind);
    const QList<Applied> results = co_await m_work.write(applyAll);
    QStringList forgotten;
    for (qsizetype place = 0; place < entries.size(); ++place) {
        const SettledEntry &entry = entries[place];
        if (results[place] == Applied::Outdated || results[place] == Applied::WrittenWithLinked)
            m_report.wantsAnother = true;
        if (results[place] != Applied::Outdated && entry.isSealedAnew)
            m_sealedAnew.insert(&kind);
        if (results[place] == Applied::Outdated || results[place] == Applied::Edited)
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
    m_upload.add(entry.outgoing);
}

void SyncPass::noteProblem(const SyncKind &kind, const SettledEntry &entry)
{
    const bool isWanted = entry.step == Step::Send || entry.step == Step::KeepBoth;
    if (entry.isUnreadable && isWanted)
        m_report.problems.append({entry.name, m_settings.unreadableText});
    const QString key = entryKey(kind, entry.id);
    if (entry.step != Step::Leave) {
        m_closed.remove(key);
        return;
    }
    ClosedVersion &version = m_closed[key];
    const bool isSameVersion = version.time == entry.cloudTime; // and was not read again
    version.isUnproven = entry.isUnproven || (isSameVersion && version.isUnproven);
    version.time = entry.cloudTime;
    if (!entry.name.isEmpty())
        version.name = entry.name;
    const QString &reason = version.isUnproven ? m_settings.unprovenText : m_settings.closedText;
    m_report.problems.append({version.name, reason, true});
}

void SyncPass::touch(const SyncKind &kind)
{
    const bool isClient = kind.list.testFlag(ProfileList::SshClients);
    const ProfileLists lists = isClient ? kind.list | LinkedEntries::lists : kind.list;
    m_touched |= lists;
    m_store.writer.noteOutdated(lists);
    if (!kind.list)
        m_report.hasChangedQueries = true;
}

// Each list in a turn of its own, and long ones in several: else they would hold the window up.
QCoro::Task<void> SyncPass::showWritten()
{
    for (const SyncKind *kind : SyncKind::all()) {
        if (!kind->list || !m_touched.testFlags(kind->list))
            continue;
        m_touched &= ~kind->list;
        co_await whileAlive(this, nextTurn());
        while (m_store.repositories.readSomeAhead(kind->list))
            co_await whileAlive(this, nextTurn());
        m_store.writer.announce(kind->list);
    }
}
