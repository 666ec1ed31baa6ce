/*
 * Keeps the list of transfers and decides which of them run. New or retried items are queued, and
 * pump() starts a TransferRun for each free place. A run reports twice: endRun() writes the
 * outcome into the list, and dropRun() later forgets the run, keeps its connection for the next
 * file and pumps again. Rows are found by id through m_rows, and m_runOfItem says which run may
 * still speak for an item. Changes of status go through setStatus(), which keeps the counts, the
 * signals and the stored file in step.
 */
#include "storage/transfers/transfer_queue.h"

#include "flow/flow.h"
#include "ui/closing_steps.h"

#include <QScopeGuard>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

TransferQueue::TransferQueue(const StorageConnector &connector, const QString &folder,
                             PreferencesStore &preferences, ClosingSteps &closingSteps)
    : m_connector(connector)
    , m_stored(folder + u"/transfer_queue.json"_s, preferences, [this] { return m_items; })
{
    m_progressTimer.setInterval(200);
    connect(&m_progressTimer, &QTimer::timeout, this, &TransferQueue::showProgress);
    closingSteps.add(this, [this] { return close(); });
    startFlow("Reading the transfers failed", restore());
}

TransferQueue::~TransferQueue() = default;

QCoro::Task<void> TransferQueue::restore()
{
    // Given however this ends, also when reading throws; otherwise wipe() and close() would wait
    // for it forever.
    const auto done = qScopeGuard([restored = m_restored] { restored.give(true); });
    const QList<TransferItem> stored = co_await whileAlive(this, m_stored.load());
    // Items may have been added during the read. With three stored and one new, the new one moves
    // from row 0 to row 3; its run still finds it, by id.
    if (!stored.isEmpty())
        setItems(stored + m_items);
}

// The list

int TransferQueue::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : count();
}

QVariant TransferQueue::data(const QModelIndex &index, int role) const
{
    if (role != Item || !checkIndex(index, CheckIndexOption::IndexIsValid))
        return {};
    return QVariant::fromValue(m_items[index.row()]);
}

// Any row may have moved, so the map from id to row is built anew and the search for queued items
// starts from the top.
void TransferQueue::setItems(const QList<TransferItem> &items)
{
    beginResetModel();
    m_items = items;
    m_rows.clear();
    for (int row = 0; row < count(); ++row)
        m_rows.insert(m_items[row].id, row);
    m_firstQueued = 0;
    endResetModel();
    Q_EMIT countChanged();
    countPending();
}

void TransferQueue::countPending()
{
    const int pending = int(std::ranges::count_if(m_items, &TransferItem::isPending));
    // Told only when the count leaves or reaches zero: 5 to 2 is silent, 2 to 0 is not.
    if ((std::exchange(m_pendingCount, pending) > 0) != (pending > 0))
        Q_EMIT hasPendingChanged();
}

void TransferQueue::setStatus(int row, TransferStatus status, const QString &error)
{
    TransferItem &item = m_items[row];
    const qsizetype failures = m_newFailures.size();
    if (status == TransferStatus::failed)
        m_newFailures.insert(item.id);
    else
        m_newFailures.remove(item.id);
    const bool wasPending = item.isPending();
    item.status = status;
    item.errorMessage = error;
    item.completedAt = item.isPending() ? QDateTime() : QDateTime::currentDateTime();
    if (status == TransferStatus::queued) {
        item.transferredBytes = 0;
        item.speedBytesPerSec = 0;
        // No queued row may lie before m_firstQueued, or nextRow() would not find it.
        m_firstQueued = std::min(m_firstQueued, row);
    }
    Q_EMIT dataChanged(index(row), index(row));
    const int before = m_pendingCount;
    // Adds 1, 0 or -1, which spares a count of the whole list at each change. From queued to
    // active nothing changes.
    m_pendingCount += int(item.isPending()) - int(wasPending);
    if ((before > 0) != (m_pendingCount > 0))
        Q_EMIT hasPendingChanged();
    if (m_newFailures.size() != failures)
        Q_EMIT newFailuresChanged();
    m_stored.saveSoon();
}

void TransferQueue::noteFailuresSeen()
{
    m_newFailures.clear();
    Q_EMIT newFailuresChanged();
}

bool TransferQueue::isMoving() const
{
    // A run that cleans up or was told to stop has nothing left that closing could interrupt.
    return std::ranges::any_of(m_runs, [](const Running &running) {
        return !running.run->isCleaningUp() && !running.run->progress().stop.isCancelled();
    });
}

int TransferQueue::enqueueAll(const QList<TransferItem> &items)
{
    QSet<QString> taken;
    for (const TransferItem &item : std::as_const(m_items)) {
        // What runs may have read an older content.
        if (item.status == TransferStatus::queued)
            taken.insert(item.transferKey());
    }
    QList<TransferItem> accepted;
    for (const TransferItem &item : items) {
        // The set grows only for a key it did not have, which catches duplicates in the queue and
        // within the new items alike. With A queued, the list A, B, B adds one B.
        const qsizetype before = taken.size();
        taken.insert(item.transferKey());
        if (taken.size() > before)
            accepted.append(item);
    }
    if (accepted.isEmpty())
        return 0;
    beginInsertRows({}, count(), count() + int(accepted.size()) - 1);
    for (const TransferItem &item : std::as_const(accepted)) {
        m_rows.insert(item.id, count());
        m_items.append(item);
        if (item.status == TransferStatus::failed)
            m_newFailures.insert(item.id);
    }
    endInsertRows();
    Q_EMIT countChanged();
    countPending();
    Q_EMIT newFailuresChanged();
    m_stored.saveSoon();
    pump();
    return int(accepted.size());
}

void TransferQueue::cancel(const QString &id)
{
    const int row = rowOf(id);
    if (row < 0 || !m_items[row].isPending())
        return;
    setStatus(row, TransferStatus::cancelled);
    // An item that still waits has no run, so the lookup gives null and nothing is stopped.
    for (const Running &running : std::as_const(m_runs)) {
        if (running.run == m_runOfItem.value(id))
            running.run->stop();
    }
}

void TransferQueue::retry(const QString &id)
{
    const int row = rowOf(id);
    if (row < 0 || m_items[row].isPending())
        return;
    // A cancelled run may still be on its way out. Once it is forgotten here, its late end cannot
    // change the item that now waits again.
    m_runOfItem.remove(id);
    // The item takes the server of today, else pump() would fail it again as meant for another.
    m_items[row].server = m_connector.serverOf(m_items[row].hostId);
    setStatus(row, TransferStatus::queued);
    pump();
}

void TransferQueue::clearCompleted()
{
    QList<TransferItem> kept = m_items;
    kept.removeIf(
        [](const TransferItem &item) { return item.status == TransferStatus::completed; });
    setItems(kept);
    m_stored.saveSoon();
}

void TransferQueue::clearAll()
{
    // Runs are not stopped here. Without their entries they find no row, and their progress and
    // end go unnoticed.
    m_runOfItem.clear();
    setItems({});
    noteFailuresSeen();
    m_stored.saveSoon();
}

QCoro::Task<void> TransferQueue::stopAll()
{
    for (const Running &running : std::as_const(m_runs))
        running.run->stop();
    if (m_runs.isEmpty())
        co_return;
    const Answer<bool> allLeft;
    // dropRun() gives this answer when the last run has left; with no runs the function has
    // already returned.
    m_waitingForEnd.append(allLeft);
    co_await whileAlive(this, allLeft.wait());
}

QCoro::Task<void> TransferQueue::wipe()
{
    // A list that is still being read would otherwise come back after the clearing.
    co_await whileAlive(this, m_restored.wait());
    clearAll();
    co_await stopAll();
    co_await whileAlive(this, m_stored.remove());
}

// What is under way stays listed so: the next start says that it was interrupted.
QCoro::Task<void> TransferQueue::close()
{
    // From here on pump() starts nothing, and endRun() takes only completed transfers into the
    // list.
    m_isClosing = true;
    co_await whileAlive(this, m_restored.wait()); // else the stored list would be lost
    co_await whileAlive(this, m_stored.saveNow());
    co_await stopAll();
    co_await whileAlive(this, m_stored.saveNow()); // some may have arrived just now
}

// The runs

int TransferQueue::runsOf(const QString &hostId) const
{
    return int(std::ranges::count_if(m_runs, [&hostId](const Running &running) {
        return running.run->item().hostId == hostId;
    }));
}

int TransferQueue::nextRow()
{
    // Moves past the rows at the top that no longer wait, so a long list of finished ones is not
    // searched each time.
    while (m_firstQueued < count() && m_items[m_firstQueued].status != TransferStatus::queued)
        ++m_firstQueued;
    for (int row = m_firstQueued; row < count(); ++row) {
        const TransferItem &item = m_items[row];
        if (item.status != TransferStatus::queued)
            continue;
        // A host without an entry gives 0, which means no limit.
        if (const int most = m_mostRunsOf.value(item.hostId);
            most > 0 && runsOf(item.hostId) >= most)
            continue;
        // Two runs would write one file.
        const bool isTaken = std::ranges::any_of(m_runs, [&item](const Running &running) {
            // Runs that clean up or were cancelled count too, as long as they are in m_runs. The
            // item is passed over, and later ones may overtake it.
            return running.run->item().destination() == item.destination();
        });
        if (!isTaken)
            return row;
    }
    return -1;
}

bool TransferQueue::wasMeantForAnother(const TransferItem &item) const
{
    // An unknown server on either side is no proof of a change, so the item may start.
    if (item.server.isEmpty())
        return false;
    const QString server = m_connector.serverOf(item.hostId);
    return !server.isEmpty() && server != item.server;
}

void TransferQueue::pump()
{
    // A run that cleans up gives its place free, though it is still in m_runs.
    const auto running = [this] {
        return std::ranges::count_if(
            m_runs, [](const Running &running) { return !running.run->isCleaningUp(); });
    };
    // This ends because each pass takes at least one row out of the queued state: it becomes
    // active, or failQueued() fails it along with its like.
    while (!m_isClosing && running() < mostRuns) {
        const int row = nextRow();
        if (row < 0)
            break;
        const TransferItem item = m_items[row];
        if (wasMeantForAnother(item))
            failQueued(item, u"The profile leads to another server now. Retry to use that one."_s);
        else
            startRun(row);
    }
    // Connections are kept only for the runs started just above; what none of them took is
    // dropped.
    m_spareConnections.clear();
    if (!hasPending())
        m_mostRunsOf.clear();
    if (m_runs.isEmpty())
        m_progressTimer.stop();
}

void TransferQueue::startRun(int row)
{
    const TransferItem item = m_items[row];
    auto *run = new TransferRun(item, m_connector, this);
    m_runs.append({run, 0, std::chrono::steady_clock::now()});
    m_runOfItem.insert(item.id, run);
    setStatus(row, TransferStatus::active);
    connect(
        run, &TransferRun::ended, this,
        [this, run](TransferStatus status, const QString &error) { endRun(run, status, error); });
    connect(run, &TransferRun::left, this, [this, run] { dropRun(run); });
    TransferRun::Connection connection;
    // The connection is moved out of the list, so no two runs get the same one. Without a match
    // the run starts with an empty one.
    const auto spare = std::ranges::find_if(
        m_spareConnections, [&item](const auto &spare) { return spare.host.id == item.hostId; });
    if (spare != m_spareConnections.end()) {
        connection = std::move(*spare);
        m_spareConnections.erase(spare);
    }
    if (!m_progressTimer.isActive())
        m_progressTimer.start();
    run->start(std::move(connection));
}

// A server that takes few connections refuses the rest, maybe before those that it takes are
// through: the item waits for what becomes of them.
bool TransferQueue::yieldsToOthers(const TransferRun &run) const
{
    // The run itself is still in m_runs and counted, so more than 1 means that there is another.
    return !run.isConnected() && runsOf(run.item().hostId) > 1;
}

// Else the user would be asked about the same server for each file, and a server that refuses the
// password would lock him out.
void TransferQueue::failQueued(const TransferItem &like, const QString &error)
{
    for (int row = m_firstQueued; row < count(); ++row) {
        const TransferItem &item = m_items[row];
        if (item.status == TransferStatus::queued && item.hostId == like.hostId
            && item.server == like.server)
            setStatus(row, TransferStatus::failed, error);
    }
}

void TransferQueue::endRun(TransferRun *run, TransferStatus status, const QString &error)
{
    const QString id = run->item().id;
    // After a retry or a clearing the item is no longer this run's, and its outcome is dropped.
    const int row = m_runOfItem.value(id) == run ? rowOf(id) : -1;
    m_runOfItem.removeIf([run](auto entry) { return entry.value() == run; });
    if (row < 0 || (m_isClosing && status != TransferStatus::completed))
        return;
    const QString &hostId = run->item().hostId;
    if (status == TransferStatus::failed && yieldsToOthers(*run)) {
        // The failing run is still counted: if the fourth of 4 is refused, the limit becomes 3.
        // There were at least 2, so it cannot reach 0, which would lift the limit.
        m_mostRunsOf.insert(hostId, runsOf(hostId) - 1);
        m_refused[hostId].insert(id, error);
        setStatus(row, TransferStatus::queued);
        return;
    }
    // The reasons are used at most once. If this run did connect, they are thrown away and the
    // refused items go on waiting for their turn.
    const QHash<QString, QString> refused = m_refused.take(hostId);
    if (status == TransferStatus::failed && !run->isConnected()) {
        // Nobody got through: it was no lack of connections.
        m_mostRunsOf.remove(hostId);
        for (const auto &[other, reason] : refused.asKeyValueRange()) {
            const int otherRow = rowOf(other);
            if (otherRow >= 0 && m_items[otherRow].status == TransferStatus::queued)
                setStatus(otherRow, TransferStatus::failed, reason);
        }
    }
    TransferItem &item = m_items[row];
    // Written before setStatus(), so that its signal already shows the final numbers.
    item.transferredBytes = run->progress().bytes;
    if (status == TransferStatus::completed)
        item.totalBytes = item.transferredBytes; // the file may have changed since it was listed
    else if (run->progress().total >= 0)
        item.totalBytes = run->progress().total;
    setStatus(row, status, error);
    if (run->wasRefused())
        failQueued(run->item(), error);
    // Its place is free already, though it has not left. Otherwise the next start waits for
    // dropRun().
    if (run->isCleaningUp())
        pump();
}

void TransferQueue::dropRun(TransferRun *run)
{
    TransferRun::Connection connection = run->takeConnection();
    if (connection.thread)
        m_spareConnections.push_back(std::move(connection));
    // The run has to be out of the list before pump(), or it would still block its destination and
    // count for its host. It is deleted later because this is called from its own signal.
    m_runs.removeIf([run](const Running &running) { return running.run == run; });
    run->deleteLater();
    pump();
    Q_EMIT runEnded();
    if (!m_runs.isEmpty())
        return;
    // The list is emptied first, since a flow that wakes up may call stopAll() and add to it
    // again.
    for (const Answer<bool> &waiting : std::exchange(m_waitingForEnd, {}))
        waiting.give(true);
}

void TransferQueue::showProgress()
{
    const auto now = std::chrono::steady_clock::now();
    for (Running &running : m_runs) {
        const QString &id = running.run->item().id;
        const int row = m_runOfItem.value(id) == running.run ? rowOf(id) : -1;
        if (row < 0)
            continue;
        const TransferProgress &progress = running.run->progress();
        TransferItem &item = m_items[row];
        item.transferredBytes = progress.bytes;
        if (progress.total >= 0)
            item.totalBytes = progress.total;
        const std::chrono::duration<double> time = now - running.shownAt;
        // 3 MB more after 0.2 seconds gives 15 MB per second. When the byte count falls back, the
        // speed is 0 and not negative.
        item.speedBytesPerSec
            = std::max(0.0, double(item.transferredBytes - running.shownBytes) / time.count());
        running.shownBytes = item.transferredBytes;
        running.shownAt = now;
        Q_EMIT dataChanged(index(row), index(row));
    }
}
