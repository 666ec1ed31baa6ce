/*
 * Settles, at the start of a sync pass, which vault the account's copy belongs to and whether this
 * device writes its own over it. compare() has to run first: it reads both sides, sets the ids,
 * the copy's time and the proof flag, and then replaces the copy, notes it as known, or ends the
 * pass with PassEnded. The remaining methods answer from that state. beginAnew() gives the account
 * a new vault id, isUnchanged() reads the copy again to detect another writer, and noteAgreed()
 * stores the id per kind for later passes.
 */
#include "sync/vault_agreement.h"

#include "store/vault/vault_payload.h"
#include "sync/account_vault.h"
#include "sync/cloud_time.h"
#include "sync/pass_work.h"
#include "sync/proven_kinds.h"
#include "sync/sync_log.h"

using namespace Qt::StringLiterals;

VaultAgreement::VaultAgreement(PassWork &work, AccountVault &vault, const SyncKeys &keys,
                               const ProvenKinds &proven)
    : m_work(work)
    , m_vault(vault)
    , m_keys(keys)
    , m_proven(proven)
{ }

// The vault of this device as it is now.
struct VaultAgreement::VaultHere
{
    QString payload;
    QString recoveryPayload;
    bool isDirty = false;
    QString notedTime;
};

VaultAgreement::VaultHere VaultAgreement::readHere()
{
    SqliteStatement row = m_work.store.store.database().prepare(
        "SELECT encrypted_payload, recovery_encrypted_payload, sync_dirty,"
        " sync_last_cloud_updated_at FROM security_vault WHERE id = 1");
    // Without a row the result is not dirty and has empty payloads and an empty time.
    if (!row.next())
        return {};
    return {row.text(0), row.text(1), row.integer(2) != 0, row.text(3)};
}

QCoro::Task<void> VaultAgreement::noteCopy(VaultHere here, QString time)
{
    // A clean vault with the same noted time needs no write.
    if (!here.isDirty && here.notedTime == time)
        co_return;
    const auto note = [here, time](SqliteDatabase &database) {
        // The payload in the condition guards against a vault that was changed here while the
        // account was being asked: no row matches then, and the newer vault stays dirty for a
        // later pass.
        return database.run(
            "UPDATE security_vault SET sync_dirty = 0,"
            " sync_last_cloud_updated_at = ? WHERE id = 1 AND encrypted_payload = ?",
            time, here.payload);
    };
    co_await m_work.write(note);
}

QCoro::Task<void> VaultAgreement::compare()
{
    const VaultCopy copy = co_await m_work.wait(m_vault.read());
    const VaultHere here = readHere();
    m_copyTime = copy.time;
    // True when nobody has written the copy since this device noted it.
    m_wasNoted = isSameMoment(copy.time, here.notedTime);
    if (!m_wasNoted && !copy.recoveryPayload.isEmpty()
        && copy.recoveryPayload != here.recoveryPayload)
        m_work.store.vaultService.forgetRecoveryCode();
    // A copy older than the noted one means that the account went back in time. Its id is then not
    // read, so a new one is made below.
    const bool isRestored = isBefore(copy.time, here.notedTime);
    const QStringList passwords = QStringList(m_keys.password) + m_keys.earlierPasswords;
    if (!isRestored)
        m_foundId = copy.vaultId(passwords);
    m_isCopyProven = !copy.isWithoutProofs(passwords);
    // Whoever replaces what does not open deletes what others may still have.
    m_vaultId = m_foundId.isEmpty() || m_keys.replacesClosed ? generateUuidV4() : m_foundId;
    // Overwriting loses nothing of another device, because the copy is still the one noted here.
    const bool isReplaceable = here.isDirty && m_wasNoted;
    qCDebug(syncLog, "The account had the vault '%ls' and has '%ls'", qUtf16Printable(m_foundId),
            qUtf16Printable(m_vaultId));
    if (copy.payload.isEmpty()) {
        bool isOpen = m_keys.replacesClosed; // or is to be replaced
        // Without a copy to test the password against, the account's entries have to show that it
        // is the right one.
        if (!isOpen)
            isOpen = co_await opensEntries();
        if (!isOpen)
            throw PassEnded{SyncReport::OtherPassword};
        co_await replace(copy, here, here.recoveryPayload);
    } else if (!copy.opensWith(m_keys.password) && !isReplaceable) {
        // The copy may have been changed elsewhere, so this device must not write over it with a
        // password that does not open it.
        throw PassEnded{copy.isHalfEmptied() ? SyncReport::HalfEmptied : SyncReport::OtherPassword};
    } else if (isReplaceable
               && (!copy.opensWith(m_keys.password)
                   || copy.recoveryPayload != here.recoveryPayload)) {
        // After a password change here, for instance, the vault is dirty, the copy has the noted
        // time and opens only with the earlier password: it is sealed again with the new one.
        co_await replace(copy, here, here.recoveryPayload);
    } else if (m_vaultId != m_foundId || (!m_isCopyProven && m_proven.containsAll())) {
        // The copy opens, but needs another id, or lacks proofs that all kinds have by now.
        const QString unchanged; // the code of another device holds
        co_await replace(copy, here, unchanged);
    } else {
        // This also clears the dirty mark where another device wrote first and its copy opens with
        // the password: that copy stands.
        co_await noteCopy(here, copy.time);
    }
}

QCoro::Task<bool> VaultAgreement::opensEntries()
{
    const QStringList passwords = QStringList(m_keys.password) + m_keys.earlierPasswords;
    for (const QString &password : passwords) {
        // The current password is tried first, and the first that opens ends the search.
        const bool isOpen = co_await m_work.wait(m_vault.entriesOpen(password));
        if (isOpen)
            co_return true;
    }
    co_return false;
}

QCoro::Task<void> VaultAgreement::replace(VaultCopy copy, VaultHere here, QString recoveryPayload)
{
    // Sealed with the current password under m_vaultId, so both the id and the proof flag must be
    // settled before. Proofs once asked for are kept.
    const QString payload = sealAccountPayload(m_keys.deviceKey, m_keys.password, m_vaultId,
                                               m_isCopyProven || m_proven.containsAll());
    const std::optional<QString> time
        = co_await m_work.wait(m_vault.replace(copy, payload, recoveryPayload));
    if (!time) // another device was faster
        throw PassEnded{SyncReport::Done};
    // isUnchanged() compares with this time; with the old one it would take our own write for that
    // of another device.
    m_copyTime = *time;
    co_await noteCopy(here, *time);
}

QCoro::Task<void> VaultAgreement::beginAnew()
{
    // With an empty found id isOfSameVault() is false for every kind, noted or not.
    m_foundId.clear();
    m_vaultId = generateUuidV4();
    const VaultCopy copy{.exists = true, .time = m_copyTime};
    const QString unchanged;
    // The vault is read afresh, as it may have changed since compare().
    co_await replace(copy, readHere(), unchanged);
}

QCoro::Task<bool> VaultAgreement::isUnchanged()
{
    const VaultCopy copy = co_await m_work.wait(m_vault.read());
    co_return copy.time == m_copyTime || isSameMoment(copy.time, m_copyTime);
}

static QString notedKey(const SyncKind &kind)
{
    return u"sync_vault_of_"_s + kind.cloudTable;
}

bool VaultAgreement::isOfSameVault(const SyncKind &kind) const
{
    const QString noted = m_work.store.preferences.value(notedKey(kind)).toString();
    // Compared with the id that was found, not with m_vaultId, which may have been generated in
    // this pass.
    if (!noted.isEmpty())
        return noted == m_foundId;
    // Earlier versions noted none. Of two vaults the noted time of the copy tells nothing.
    return !m_foundId.isEmpty() && m_wasNoted && !m_work.store.vaultService.hasJoinedAccount();
}

bool VaultAgreement::needsProof(const SyncKind &kind) const
{
    return m_isCopyProven || m_proven.contains(kind);
}

void VaultAgreement::noteAgreed(const QList<const SyncKind *> &kinds)
{
    PreferencesStore &preferences = m_work.store.preferences;
    bool isNew = false;
    for (const SyncKind *kind : kinds) {
        const QString key = notedKey(*kind);
        // Only a changed id leads to a save, so a pass that agrees with the last one writes
        // nothing.
        if (preferences.value(key).toString() == m_vaultId)
            continue;
        preferences.setValue(key, m_vaultId);
        isNew = true;
    }
    if (!isNew)
        return;
    // Without the note nothing is taken for deleted.
    if (const QString error = preferences.save(); !error.isEmpty())
        qCWarning(syncLog, "Noting the account's vault failed: %ls", qUtf16Printable(error));
}
