/*
 * Seals again what the account still has under an earlier password, one sealed kind after the
 * other. For each kind finish() reads all rows of the user, makes sure that the vault is still the
 * same, lets sealAnew() build the messages beside the UI thread and hands them to the upload. The
 * content comes from the version here if latestHere() accepts it, else from the opened row. The
 * earlier passwords go last, since a row that was not replaced may need them.
 */
#include "sync/password_change.h"

#include "account/backend_client.h"
#include "store/file/store_error.h"
#include "store/vault/earlier_passwords.h"
#include "store/vault/encryption_service.h"
#include "sync/cloud_time.h"
#include "sync/entry_upload.h"
#include "sync/fingerprints.h"
#include "sync/pass_work.h"
#include "sync/vault_agreement.h"

using namespace Qt::StringLiterals;

PasswordChange::PasswordChange(PassWork &work, BackendClient &client, VaultAgreement &vaults,
                               const QString &userId, const SyncKeys &keys)
    : m_work(work)
    , m_client(client)
    , m_vaults(vaults)
    , m_userId(userId)
    , m_keys(keys)
{ }

// The version that the account had last, or nothing where that is not the one here. What it has now
// may be an earlier one, if it was restored.
static std::optional<QJsonObject> latestHere(const SyncKind &kind,
                                             const std::optional<StoredEntry> &here,
                                             const QString &cloudTime, qint64 sealedAt,
                                             const DeviceKey &deviceKey)
{
    // A deleted entry has no content to offer, and one without a noted time was never matched with
    // a version of the account.
    if (!here || here->state.isDeleted || here->state.notedTime.isNull())
        return std::nullopt;
    const Fingerprints seen(here->state.seen);
    // A later time in the account does not rule out the version here by itself, since a restored
    // row may be older than its time says. Only together with a no from isFromBefore() does it.
    if (isBefore(here->state.notedTime, cloudTime) && !seen.isFromBefore(sealedAt))
        return std::nullopt;
    // Set up from the device key alone, so that the work beside the UI thread leaves the service
    // of the store untouched.
    EncryptionService encryption;
    encryption.setKeyMaterial(deviceKey);
    try {
        const QJsonObject content = kind.contentOf(here->values, encryption);
        // An edit that has not been sent yet changes the fingerprint. Without this comparison it
        // would go out as the version that the account had. Kinds that cannot change skip it.
        const bool isUnchanged
            = !kind.canChange() || seen.noted == fingerprintOf(content, deviceKey.key);
        return isUnchanged ? std::optional(content) : std::nullopt;
    } catch (const StoreError &) {
        // What cannot be read here counts as absent, and the caller falls back on the row.
        return std::nullopt;
    }
}

static QList<Outgoing> sealAnew(SqliteDatabase &database, const DeletedQueries &deleted,
                                const SyncKind &kind, const QJsonArray &rows, const SyncKeys &keys,
                                bool needsProof)
{
    QList<Outgoing> messages;
    for (const QJsonValue value : rows) {
        const QJsonObject row = value.toObject();
        // Rows that open with the present password are done. Those that do not open at all go on,
        // since the version here may replace them.
        const auto opened = kind.open(row, keys.sealing);
        if (opened && !opened->isOfEarlierPassword)
            continue;
        const QString id = row["id"_L1].toString();
        const QString time = row["updated_at"_L1].toString();
        const auto here = kind.find(database, deleted, id);
        // Zero stands for an unknown time of sealing until the current time takes its place below.
        qint64 sealedAt = opened ? opened->proof.sealedAt : 0;
        auto content = latestHere(kind, here, time, sealedAt, keys.deviceKey);
        if (content)
            sealedAt = Fingerprints(here->state.seen).sealedAt;
        else if (opened && (opened->proof.holds || !needsProof))
            content = opened->content;
        // It stays the version that it was, which may be an earlier one.
        if (sealedAt == 0)
            sealedAt = QDateTime::currentMSecsSinceEpoch();
        // Without content there is no message, and the row stays in the account as it is.
        if (content)
            messages.append({.verb = Outgoing::SealAnew,
                             .kind = &kind,
                             .name = kind.nameOf(*content),
                             .replacedTime = time,
                             .row = kind.seal(id, *content, keys.sealing.first(), sealedAt),
                             .sent = {.id = id}});
    }
    return messages;
}

QCoro::Task<SyncReport> PasswordChange::finish()
{
    SyncReport report;
    EntryUpload upload(m_work, m_client, m_userId, report);
    const DeletedQueries deleted(m_work.store.preferences);
    for (const SyncKind *kind : SyncKind::all()) {
        if (!kind->isSealed())
            continue;
        TableRows all(kind->cloudTable);
        all.equal(u"user_id"_s, m_userId);
        const QJsonArray rows = co_await m_work.wait(m_client.select(ActFor::User, all));
        // Asked after the rows have arrived and before anything is sealed from them, for each kind
        // again, because the vault can be replaced during any of the waits.
        const bool isUnchanged = co_await m_vaults.isUnchanged();
        if (!isUnchanged)
            throw PassEnded{SyncReport::Done};
        // Everything is captured by value, as the work runs beside the UI thread. The kind stays a
        // pointer.
        const auto seal = [deleted, kind, rows, keys = m_keys,
                           needsProof = m_vaults.needsProof(*kind)](SqliteDatabase &database) {
            return sealAnew(database, deleted, *kind, rows, keys, needsProof);
        };
        const QList<Outgoing> messages = co_await m_work.wait(m_work.store.store.beside(seal));
        upload.add(messages);
        co_await upload.sendAll();
    }
    // Reached only if no wait has thrown. A refused row or the wish for another pass keeps the
    // passwords, as they may be needed to open what is left.
    if (!report.wantsAnother && report.problems.isEmpty())
        forgetEarlierPasswords(m_work.store.preferences, m_work.store.encryption,
                               m_keys.earlierPasswords);
    co_return report;
}
