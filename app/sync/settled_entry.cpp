/*
 * Works out what one entry needs from the version here and the one in the account, and returns it
 * without writing or sending anything itself. Settling opens both versions, reduces each side to
 * one Here or There value, lets decide() choose a step and turns that step into a new state, a
 * version to write and messages to send. Both sides are compared by fingerprints of their content,
 * since a time alone does not tell whether anything differs.
 */
#include "sync/settled_entry.h"

#include "store/file/local_store.h"
#include "store/vault/encryption_service.h"
#include "sync/cloud_time.h"
#include "sync/fingerprints.h"

using namespace Qt::StringLiterals;

// A version of an entry in the clear.
struct Version
{
    std::optional<QJsonObject> content;
    QString fingerprint;
    qint64 sealedAt = 0;
};

// Serves for one run, as its members fill up on the way. m_state and m_seen are working copies,
// and change() carries them into the result.
class Settling
{
public:
    Settling(const SyncKind &kind, const OpenEntry &entry, const SyncKeys &keys,
             const EncryptionService &encryption)
        : m_kind(kind)
        , m_entry(entry)
        , m_keys(keys)
        , m_encryption(encryption)
    {
        // An entry that is missing here needs its id as well, for the version that may be taken
        // from the account.
        m_state.id = entry.id;
        if (entry.here)
            m_state = entry.here->state;
        m_seen = Fingerprints(m_state.seen);
    }

    SettledEntry run()
    {
        // Must come first: openThere() compares with the fingerprint found here.
        openHere();
        openThere();
        m_settled.id = m_entry.id;
        m_settled.cloudTime = m_entry.cloudTime;
        if (m_entry.here)
            m_settled.before = m_entry.here->state;
        const QJsonObject row = m_entry.row.value_or(QJsonObject());
        // What does not open still has its name among the stored values. Otherwise the name comes
        // from the content here, then from the one there, and last from the row as it was read.
        if (m_settled.isUnreadable)
            m_settled.name = m_kind.nameOf(*m_entry.here);
        else
            m_settled.name
                = m_kind.nameOf(m_here.content ? *m_here.content : m_there.content.value_or(row));
        Here here = stateHere();
        There there = stateThere();
        // Two changes would make a conflict. If one of them is no more than a lost link, that side
        // is taken as not changed, and the other stands alone.
        if (here == Here::Changed && there == There::New) {
            if (isOnlyUnlinked(m_there, m_here))
                there = There::Seen;
            else if (isOnlyUnlinked(m_here, m_there))
                here = Here::Unchanged;
        }
        m_settled.step = decide(here, there);
        // An unreadable entry is left out: it has no content, so the next line would delete the
        // version there in its place.
        if (m_settled.step == Step::Leave && m_keys.replacesClosed && !m_settled.isUnreadable)
            m_settled.step = m_here.content ? Step::Send : Step::DeleteThere;
        take(here);
        m_settled.isSealedAnew = m_needsSealing;
        return m_settled;
    }

private:
    void openThere()
    {
        if (!m_entry.row)
            return;
        if (const auto opened = m_kind.open(*m_entry.row, m_keys.sealing))
            takeUnlessForged(*opened);
        // The row does not open, but its time is the noted one, so the version here can be sealed
        // in its place.
        if (!m_there.content && isNoted()) // what it holds is known here
            m_needsSealing = true;
    }

    void takeUnlessForged(const OpenedVersion &opened)
    {
        const QString fingerprint = fingerprintOf(opened.content, m_keys.deviceKey.key);
        // Content that was here before needs no proof, since taking it brings in nothing foreign.
        const bool isKnown = m_seen.knows(fingerprint) || fingerprint == m_here.fingerprint;
        m_settled.isUnproven = !opened.proof.holds && m_entry.needsProof && !isKnown;
        // m_there stays empty, as if the row had not opened.
        if (m_settled.isUnproven)
            return;
        m_there = {opened.content, fingerprint, opened.proof.sealedAt};
        // Accepted without a proof, it is sent once more to get one.
        m_needsSealing = !opened.proof.holds;
    }

    void openHere()
    {
        if (!m_entry.here || m_state.isDeleted)
            return;
        try {
            m_here.content = m_kind.contentOf(m_entry.here->values, m_encryption);
            m_here.fingerprint = fingerprintOf(*m_here.content, m_keys.deviceKey.key);
        } catch (const StoreError &) {
            m_settled.isUnreadable = true;
        }
    }

    // The version there takes the place of one that opens no more.
    bool isLost() const { return m_settled.isUnreadable && m_entry.row; }
    bool isNoted() const { return isSameMoment(m_entry.cloudTime, m_state.notedTime); }

    Here stateHere() const
    {
        // A lost entry counts as absent, so that the version there can fill its place.
        if (!m_entry.here || isLost())
            return Here::Absent;
        if (m_state.isDeleted)
            return Here::Deleted;
        if (m_state.notedTime.isNull())
            return Here::Changed;
        // A form may have been saved as it was.
        const bool isSaved = m_state.isDirty
            && (!m_seen.sent.isEmpty() || m_seen.noted != m_here.fingerprint || !m_here.content);
        // A dirty entry has changed if something sent is still unanswered, if its content differs
        // from the noted one, or if there is nothing to compare. Version A that went to B and back
        // to A, with nothing sent, has not. A kind that cannot change has no noted fingerprint, so
        // there the dirty flag alone decides.
        if (isSaved)
            return Here::Changed;
        return m_entry.isOfSameVault ? Here::Unchanged : Here::OfEarlierVault;
    }

    There stateThere() const
    {
        if (m_entry.cloudTime.isNull())
            return There::Absent;
        // Comes before any look at the content, which may not have been read for a noted time. A
        // lost entry goes on, as it wants that content even so.
        if (isNoted() && !isLost())
            return There::Noted;
        // What it holds is known. One that is closed is still told of, unless it is sent over.
        if (!m_kind.canChange() && m_entry.here && (m_there.content || m_state.notedTime.isNull()))
            return There::Seen;
        if (!m_there.content)
            return There::Closed;
        if (!m_kind.canChange())
            return There::New;
        // Equal content under another time is no conflict.
        if (m_there.fingerprint == m_here.fingerprint)
            return There::Same;
        // Comes before the fingerprints, so a version older than the noted one is not taken for
        // new just because its fingerprint is no longer kept.
        if (m_seen.isFromBefore(m_there.sealedAt))
            return There::Earlier;
        // With A noted and B sent, finding B there is no news, even if its answer never came.
        return m_seen.knows(m_there.fingerprint) ? There::Seen : There::New;
    }

    // Whoever deletes an SSH client takes the links to it out of other profiles. Nobody typed that,
    // so it stands back behind a version that somebody did.
    bool isOnlyUnlinked(const Version &version, const Version &linked) const
    {
        static constexpr auto linkKey = "linkedSshClientId"_L1;
        if (!version.content || !linked.content)
            return false;
        // Puts the link back and asks whether the result is a known version. Say {host a, link 7}
        // is known, {host a} is there and {host b, link 7} is here: with link 7 the version there
        // is the known one again, so nothing else changed in it. The first column with a link to
        // restore decides.
        for (const QLatin1StringView key : {"encrypted_details"_L1, "encrypted_fields"_L1}) {
            const QString link = linked.content->value(key)[linkKey].toString();
            QJsonObject values = version.content->value(key).toObject();
            if (link.isEmpty() || !values[linkKey].toString().isEmpty())
                continue;
            values[linkKey] = link;
            QJsonObject before = *version.content;
            before[key] = values;
            return m_seen.knows(fingerprintOf(before, m_keys.deviceKey.key));
        }
        return false;
    }

    void take(Here here)
    {
        switch (m_settled.step) {
        case Step::None:
            // The entry was saved as it was, or both sides already agree, so nothing waits any
            // more.
            if (here != Here::Absent && m_state.isDirty)
                change([](EntryState &state) { state.isDirty = false; });
            break;
        case Step::NoteTime:
            noteVersionThere();
            change([](EntryState &state) { state.isDirty = false; });
            break;
        case Step::Take:
        case Step::TakeBack:
            takeVersionThere();
            break;
        // The steps that return skip the sealing at the end, which would otherwise send a second
        // message for the same entry.
        case Step::Send:
            sendVersionHere();
            return;
        case Step::KeepBoth:
            keepBoth();
            return;
        case Step::DeleteThere:
            deleteThere();
            return;
        case Step::Remove: // the next pass does, once no change seems to wait
            change([](EntryState &state) { state.isDirty = false; });
            return;
        case Step::Leave:
            if (here == Here::OfEarlierVault) // once it opens, or is gone, this version counts
                countAsNeverSynced();
            return;
        case Step::Forget:
            return;
        }
        // Reached when no message has been made yet. The version taken just now goes first;
        // without one it is the version here, which has the same standing.
        if (m_needsSealing && m_entry.here && m_here.content && !m_settled.written)
            send(*m_here.content, m_here.fingerprint, m_entry.cloudTime);
        else if (m_needsSealing && m_settled.written)
            send(*m_there.content, m_there.fingerprint, m_entry.cloudTime);
    }

    // Each change to m_seen has to end here too, or the fingerprints would not reach the stored
    // state. send() calls it with an empty change for that reason.
    template <typename Change> void change(Change change)
    {
        change(m_state);
        m_state.seen = m_kind.canChange() ? m_seen.stored() : QString();
        m_settled.state = m_state;
    }

    // A request that is lost must not make this version look new once more.
    void noteVersionThere()
    {
        // Without content the time is not noted either, so a closed version is looked at again in
        // the next pass.
        if (!m_there.content)
            return;
        m_seen.noted = m_there.fingerprint;
        // A version without a proof has time 0 and must not set the mark back: 5000 stays 5000.
        m_seen.sealedAt = std::max(m_seen.sealedAt, m_there.sealedAt);
        m_seen.sent.clear();
        change([this](EntryState &state) { state.notedTime = m_entry.cloudTime; });
    }

    // Needs content in m_there. The stored entry is put together last, so that it carries the
    // state with the new time.
    void takeVersionThere()
    {
        noteVersionThere();
        change([this](EntryState &state) {
            state.isDirty = false;
            state.isDeleted = false;
            state.changedAt = m_entry.cloudTime;
        });
        m_settled.written = StoredEntry{m_state, m_kind.valuesOf(*m_there.content, m_encryption)};
    }

    void sendVersionHere()
    {
        // The account has no row to replace. Without a noted time the entry stays a change until
        // an insert is answered.
        if (m_entry.cloudTime.isNull())
            countAsNeverSynced();
        if (!m_here.content)
            return;
        // A deletion of something that is saved again may still be on its way: only a new version
        // outruns it, so that one counts.
        if (m_kind.canChange())
            noteVersionThere();
        // Stays dirty while the message is on its way, so a lost request is made again.
        change([](EntryState &state) { state.isDirty = true; });
        send(*m_here.content, m_here.fingerprint, m_entry.cloudTime);
    }

    void countAsNeverSynced()
    {
        m_seen.noted.clear();
        change([](EntryState &state) {
            state.notedTime.clear();
            state.isDirty = true;
        });
    }

    // The newer version keeps the place. A wrong clock decides no more than which one that is.
    void keepBoth()
    {
        if (!m_here.content)
            return;
        // A time that cannot be read counts as 0, and on a tie the version there stays.
        const bool isNewerHere = cloudMoment(m_state.changedAt).value_or(0)
            > cloudMoment(m_entry.cloudTime).value_or(0);
        // Both are copied before the calls below, since takeVersionThere() overwrites changedAt.
        const QString olderTime = isNewerHere ? m_entry.cloudTime : m_state.changedAt;
        const QJsonObject older = isNewerHere ? *m_there.content : *m_here.content;
        if (isNewerHere)
            sendVersionHere();
        else
            takeVersionThere();
        // A kind that keeps no older versions loses this one, and the step then names what really
        // happened.
        if (m_kind.keepsOlderVersions())
            keepOlder(older, olderTime);
        else
            m_settled.step = isNewerHere ? Step::Send : Step::Take;
    }

    void keepOlder(QJsonObject content, const QString &time)
    {
        QString name = m_keys.olderName;
        // A pattern of "{name} (old)" makes "Prod (old)" of "Prod". The fingerprint has to follow,
        // as the name is part of the content.
        content["name"_L1] = name.replace("{name}"_L1, m_kind.nameOf(content));
        const QString fingerprint = fingerprintOf(content, m_keys.deviceKey.key);
        Fingerprints seen;
        seen.addSent(fingerprint);
        // With a new id and no noted time it is an entry never synced. If the insert is lost, it
        // still counts as changed.
        const EntryState state{
            .id = generateUuidV4(), .isDirty = true, .changedAt = time, .seen = seen.stored()};
        m_settled.older = StoredEntry{state, m_kind.valuesOf(content, m_encryption)};
        m_settled.outgoing.append(outgoing(state, content, fingerprint, {}));
    }

    void deleteThere()
    {
        noteVersionThere();
        // Names the version it means to delete by its time. Only the id is needed for the answer.
        Outgoing deletion{.verb = Outgoing::Delete,
                          .kind = &m_kind,
                          .name = m_settled.name,
                          .replacedTime = m_entry.cloudTime};
        deletion.sent.id = m_entry.id;
        m_settled.outgoing.append(deletion);
    }

    void send(const QJsonObject &content, const QString &fingerprint, const QString &replacedTime)
    {
        // Content that is merely sealed anew is already known by its noted fingerprint. Once
        // something else was sent after it, it must be added: A noted, B sent, then A again.
        if (m_seen.noted != fingerprint || !m_seen.sent.isEmpty())
            m_seen.addSent(fingerprint);
        change([](EntryState &) {});
        // The new version was put together before this fingerprint was added, so its state is
        // replaced.
        if (m_settled.written)
            m_settled.written->state = m_state;
        m_settled.outgoing.append(outgoing(m_state, content, fingerprint, replacedTime));
    }

    Outgoing outgoing(const EntryState &state, const QJsonObject &content,
                      const QString &fingerprint, const QString &replacedTime) const
    {
        // These take effect with the answer: this one version is then the noted one, and nothing
        // is waiting. The time must be the one sealed into the row, or later comparisons by age
        // would go wrong.
        Fingerprints seen;
        seen.noted = fingerprint;
        seen.sealedAt = m_seen.nextSealTime();
        // A null time stands for no row in the account, hence an insert.
        Outgoing message{.verb = replacedTime.isNull() ? Outgoing::Insert : Outgoing::Update,
                         .kind = &m_kind,
                         .name = m_kind.nameOf(content),
                         .replacedTime = replacedTime,
                         .row
                         = m_kind.seal(state.id, content, m_keys.sealing.first(), seen.sealedAt),
                         .sent = state};
        message.sent.seen = m_kind.canChange() ? seen.stored() : QString();
        return message;
    }

    const SyncKind &m_kind;
    const OpenEntry &m_entry;
    const SyncKeys &m_keys;
    const EncryptionService &m_encryption;
    EntryState m_state;
    Fingerprints m_seen;
    Version m_here;
    Version m_there;
    bool m_needsSealing = false;
    SettledEntry m_settled;
};

// The kind must outlive the result, whose messages point to it. keys.sealing must not be empty
// where something is to be sent, as its first key seals.
SettledEntry settle(const SyncKind &kind, const OpenEntry &entry, const SyncKeys &keys,
                    const EncryptionService &encryption)
{
    return Settling(kind, entry, keys, encryption).run();
}
