/*
 * Sends the collected messages to the account in three ranks, each through several lanes at once,
 * and notes the answers in the local store. The lanes of sendFromQueue() share one queue, one list
 * of answers and one failure. An answer waits in that list until noteAnswers() writes it, either
 * when enough have gathered or at the end of the rank. Updates and deletions name the version that
 * they replace, so that they cannot overwrite a later one.
 */
#include "sync/entry_upload.h"

#include "account/backend_client.h"
#include "sync/cloud_time.h"
#include "sync/pass_work.h"
#include "sync/sync_log.h"

using namespace Qt::StringLiterals;

static constexpr int requestsAtOnce = 6;
// What one transaction notes.
static constexpr qsizetype answersAtOnce = 400;

EntryUpload::EntryUpload(PassWork &work, BackendClient &client, const QString &userId,
                         SyncReport &report)
    : m_work(work)
    , m_client(client)
    , m_userId(userId)
    , m_report(report)
{ }

// Whatever names something else is sent behind it, and deletions last.
static int rankOf(const Outgoing &message)
{
    if (message.verb == Outgoing::Delete)
        return 2;
    return message.kind->list.testFlag(ProfileList::Folders) ? 0 : 1;
}

QCoro::Task<void> EntryUpload::sendAll()
{
    // Folders go first, then the other entries, then deletions. A rank has been answered and noted
    // before the next one begins, so an entry does not arrive ahead of its new folder.
    for (int rank = 0; rank < 3; ++rank) {
        const auto isDue = [rank](const Outgoing &message) { return rankOf(message) <= rank; };
        const auto later = std::stable_partition(m_outgoing.begin(), m_outgoing.end(), isDue);
        m_queue = {std::move_iterator(m_outgoing.begin()), std::move_iterator(later)};
        m_outgoing.erase(m_outgoing.begin(), later);
        // A task runs as soon as it is called, so all lanes are under way before the first one is
        // awaited.
        std::vector<QCoro::Task<void>> lanes;
        for (int lane = 0; lane < requestsAtOnce; ++lane)
            lanes.push_back(sendFromQueue());
        for (QCoro::Task<void> &lane : lanes)
            co_await std::move(lane);
        if (m_work.token.isCancelled())
            throw SyncStopped();
        // This comes before the failure is thrown on, so that what the account has already
        // accepted is noted here even when a later message failed.
        co_await noteAnswers();
        if (m_failure)
            std::rethrow_exception(m_failure);
    }
}

QCoro::Task<void> EntryUpload::sendFromQueue()
{
    while (!m_failure && !m_queue.isEmpty()) {
        // Nothing is awaited between the check and this line, so no other lane gets the same
        // message.
        const Outgoing message = m_queue.takeFirst();
        try {
            co_await send(message);
        } catch (const FlowAbandoned &) {
            throw;
        } catch (...) {
            // The other lanes see this once their present message is done, and take no more.
            m_failure = std::current_exception();
        }
    }
}

QCoro::Task<void> EntryUpload::send(Outgoing message)
{
    TableRows rows(message.kind->cloudTable);
    rows.columns = u"updated_at"_s;
    QJsonArray written;
    try {
        if (message.verb == Outgoing::Insert) {
            message.row[u"id"_s] = message.sent.id;
            message.row[u"user_id"_s] = m_userId;
            const QJsonObject added
                = co_await m_work.wait(m_client.insertRepeatably(ActFor::User, rows, message.row));
            written.append(added);
        } else {
            // The time is part of the condition: if another device has written the row since, no
            // row matches and the answer is empty.
            rows.equal(u"id"_s, message.sent.id)
                .equal(u"user_id"_s, m_userId)
                .equal(u"updated_at"_s, message.replacedTime);
            if (message.verb == Outgoing::Delete)
                written = co_await m_work.wait(m_client.remove(ActFor::User, rows));
            else
                written = co_await m_work.wait(m_client.update(ActFor::User, rows, message.row));
        }
    } catch (const BackendError &error) {
        // A refusal concerns this entry alone: it goes into the report and the lane goes on.
        // Status 409 is a conflict and falls through with nothing written, as if another device
        // had been faster. Any other error ends the upload.
        if (error.kind != BackendError::Refused)
            throw;
        if (error.status != 409) {
            m_report.problems.append({message.name, error.text()});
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
    // The content is not needed for noting, and up to several hundred answers may be waiting.
    message.row = {};
    m_answered.append(message);
    if (m_answered.size() >= answersAtOnce)
        co_await noteAnswers();
}

// Whatever has become of the entry here, no later version than the noted one was replaced.
static void noteSealedAnew(SqliteDatabase &database, const DeletedQueries &deleted,
                           const Outgoing &message)
{
    auto here = message.kind->find(database, deleted, message.sent.id);
    if (!here || here->state.notedTime.isNull()
        || isBefore(here->state.notedTime, message.replacedTime))
        return;
    // Only the time moves on. The rest of the state goes back as it was found.
    here->state.notedTime = message.sent.notedTime;
    message.kind->writeState(database, here->state);
}

static void noteAnswer(SqliteDatabase &database, const DeletedQueries &deleted,
                       const Outgoing &message)
{
    switch (message.verb) {
    case Outgoing::Insert:
    case Outgoing::Update:
        message.kind->noteSent(database, message.sent);
        break;
    case Outgoing::SealAnew:
        noteSealedAnew(database, deleted, message);
        break;
    case Outgoing::Delete:
        message.kind->forgetDeleted(database, {message.sent.id});
        break;
    }
}

QCoro::Task<void> EntryUpload::noteAnswers()
{
    // Taken out before anything is awaited, so that answers of other lanes that come during the
    // write gather in a new list and are not lost.
    const QList<Outgoing> answered = std::exchange(m_answered, {});
    if (answered.isEmpty())
        co_return;
    const DeletedQueries known(m_work.store.preferences);
    const auto note = [answered, known](SqliteDatabase &database) {
        for (const Outgoing &message : answered)
            noteAnswer(database, known, message);
        return true;
    };
    co_await m_work.write(note);
    // Deletions are noted in the preferences as well. Those are cleared only after the write, so
    // that a write that throws leaves them as they were.
    QHash<const SyncKind *, QStringList> deleted;
    for (const Outgoing &message : answered) {
        if (message.verb == Outgoing::Delete)
            deleted[message.kind].append(message.sent.id);
    }
    for (const auto &[kind, ids] : deleted.asKeyValueRange())
        kind->forgetDeleted(m_work.store.preferences, ids);
}
