#include "sync/vault_agreement.h"

#include "store/vault/vault_payload.h"
#include "sync/account_vault.h"
#include "sync/cloud_time.h"
#include "sync/pass_work.h"

using namespace Qt::StringLiterals;

VaultAgreement::VaultAgreement(PassWork &work, AccountVault &vault, const SyncKeys &keys)
    : m_work(work)
    , m_vault(vault)
    , m_keys(keys)
{ }

VaultAgreement::~VaultAgreement() = default;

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
    if (!row.next())
        return {};
    return {row.text(0), row.text(1), row.integer(2) != 0, row.text(3)};
}

QCoro::Task<void> VaultAgreement::noteCopy(VaultHere here, QString time)
{
    if (!here.isDirty && here.notedTime == time)
        co_return;
    const auto note = [here, time](SqliteDatabase &database) {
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
    const bool isReplaceable = here.isDirty && isSameMoment(copy.time, here.notedTime);
    if (copy.payload.isEmpty()) {
        const bool isOpen = co_await opensEntries();
        if (!isOpen)
            throw PassEnded{SyncReport::OtherPassword};
        m_missingCopy = std::make_unique<VaultCopy>(copy);
    } else if (!copy.opensWith(m_keys.password)) {
        if (!isReplaceable)
            throw PassEnded{SyncReport::OtherPassword};
        co_await replace(copy);
    } else if (isReplaceable && copy.recoveryPayload != here.recoveryPayload) {
        co_await replace(copy);
    } else {
        co_await noteCopy(here, copy.time);
    }
}

QCoro::Task<bool> VaultAgreement::opensEntries()
{
    const QStringList passwords = QStringList(m_keys.password) + m_keys.earlierPasswords;
    for (const QString &password : passwords) {
        const bool isOpen = co_await m_work.wait(m_vault.entriesOpen(password));
        if (isOpen)
            co_return true;
    }
    co_return false;
}

QCoro::Task<void> VaultAgreement::replace(VaultCopy copy)
{
    const VaultHere here = readHere();
    // Another copy of the program may have changed the password here: the account must not get the
    // earlier one beside the code of the present one.
    const bool isOwn
        = co_await m_work.wait(m_work.store.vaultService.isMasterPassword(m_keys.password));
    if (!isOwn)
        throw PassEnded{SyncReport::OtherPassword};
    const QString payload = sealAccountPayload(m_keys.deviceKey, m_keys.password);
    const std::optional<QString> time
        = co_await m_work.wait(m_vault.replace(copy, payload, here.recoveryPayload));
    if (!time) // another device was faster
        throw PassEnded{SyncReport::Done};
    co_await noteCopy(here, *time);
}

QCoro::Task<void> VaultAgreement::complete()
{
    if (m_missingCopy)
        co_await replace(*m_missingCopy);
}
