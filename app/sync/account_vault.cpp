/*
 * Reads, writes and empties the row in which an account keeps its copy of the vault, and tells
 * whether a master password fits it. read() turns the row into a VaultCopy, and the `time` in it
 * goes back into replace(), so that a write only lands on the row that was read. clear() puts a
 * mark in place of the payload before it deletes the entries, which is how hasData() and opens()
 * recognise an unfinished emptying. Those two answer Unreachable on a BackendError, clear()
 * answers with its text, and recoverMasterPassword() throws a StoreError instead.
 */
#include "sync/account_vault.h"

#include "account/auth_session_controller.h"
#include "store/file/local_store.h"
#include "store/vault/recovery_code.h"
#include "store/vault/vault_payload.h"
#include "sync/sync_kind.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

// While the account is emptied, its copy of the vault holds this and an id. No password opens that,
// so that another device neither takes what is missing for deleted by the user, nor begins a vault
// that is emptied under it.
static constexpr auto emptyingMark = "emptying:"_L1;

bool VaultCopy::isHalfEmptied() const
{
    return payload.startsWith(emptyingMark);
}

bool VaultCopy::opensWith(const QString &masterPassword) const
{
    return isAccountPayloadOpen(payload, masterPassword);
}

bool VaultCopy::isWithoutProofs(const QStringList &masterPasswords) const
{
    return std::ranges::any_of(masterPasswords, [this](const QString &password) {
        return ::isWithoutProofs(payload, password);
    });
}

QString VaultCopy::vaultId(const QStringList &masterPasswords) const
{
    // The first password that opens the payload decides, and the rest are not tried.
    for (const QString &password : masterPasswords) {
        if (const std::optional<QString> id = vaultIdIn(payload, password))
            return id->isEmpty() ? time : *id; // a copy of an earlier version has only its time
    }
    return {};
}

AccountVault::AccountVault(AuthSessionController &account)
    : m_account(account)
{ }

// Built afresh on each call, because the user id is that of the moment and the callers narrow the
// rows further with conditions of their own.
static TableRows copyOf(const AuthSessionController &account)
{
    TableRows rows(u"vault_recovery_backups"_s);
    rows.key = u"user_id"_s;
    return rows.equal(u"user_id"_s, account.userId());
}

QCoro::Task<VaultCopy> AccountVault::read()
{
    const TableRows rows = copyOf(m_account);
    const QJsonArray found = co_await m_account.client().select(ActFor::User, rows);
    // Without a row `exists` stays false, which makes replace() insert instead of update.
    if (found.isEmpty())
        co_return VaultCopy();
    const QJsonObject row = found.first().toObject();
    const VaultCopy copy{true, row.value("encrypted_vault_payload"_L1).toString(),
                         row.value("recovery_encrypted_payload"_L1).toString(),
                         row.value("updated_at"_L1).toString()};
    co_return copy;
}

// One sealed entry serves as the sample: the first sealed kind that has a row decides, and the
// kinds after it are not asked.
QCoro::Task<bool> AccountVault::entriesOpen(QString masterPassword)
{
    for (const SyncKind *kind : SyncKind::all()) {
        if (!kind->isSealed())
            continue;
        TableRows rows(kind->cloudTable);
        rows.equal(u"user_id"_s, m_account.userId()).limit = 1;
        const QJsonArray found = co_await m_account.client().select(ActFor::User, rows);
        if (!found.isEmpty())
            co_return kind->open(found.first().toObject(), SealingKey(masterPassword)).has_value();
    }
    co_return true;
}

QCoro::Task<std::optional<QString>> AccountVault::replace(VaultCopy copy, QString payload,
                                                          QString recoveryPayload)
{
    TableRows rows = copyOf(m_account);
    // Only the new time is asked back, as that is the answer, and the caller needs it for its next
    // replace().
    rows.columns = u"updated_at"_s;
    QJsonObject row{{u"encrypted_vault_payload"_s, payload}};
    // An empty recovery payload is left out of what is sent, instead of being sent as an empty
    // text.
    if (!recoveryPayload.isEmpty())
        row[u"recovery_encrypted_payload"_s] = recoveryPayload;
    QJsonArray written;
    if (copy.exists) {
        // If the copy was read at time T1 and another device has written T2 since, this condition
        // matches no row, `written` stays empty and the caller gets nothing back.
        rows.equal(u"updated_at"_s, copy.time);
        written = co_await m_account.client().update(ActFor::User, rows, row);
    } else {
        // The insert gets rows without the user condition, so the id has to travel in the row
        // itself.
        TableRows into(rows.table);
        into.columns = rows.columns;
        row[u"user_id"_s] = m_account.userId();
        try {
            const QJsonObject added
                = co_await m_account.client().insertRepeatably(ActFor::User, into, row);
            written.append(added);
        } catch (const BackendError &error) {
            // 409 is the HTTP status for a conflict: a row has appeared since read() found none.
            // That counts as another device being faster, like an update that matches nothing.
            // Other errors go on to the caller.
            if (error.status != 409)
                throw;
        }
    }
    if (written.isEmpty())
        co_return std::nullopt;
    co_return written.first()["updated_at"_L1].toString();
}

QCoro::Task<CloudData> AccountVault::hasData()
{
    if (!m_account.isSignedIn())
        co_return CloudData::No;
    try {
        const VaultCopy copy = co_await read();
        if (copy.exists)
            co_return copy.isHalfEmptied() ? CloudData::HalfEmptied : CloudData::Yes;
        // Entries can be there without a copy, so the sealed kinds are asked as well. One id from
        // any of them is enough.
        for (const SyncKind *kind : SyncKind::all()) {
            if (!kind->isSealed())
                continue;
            TableRows rows(kind->cloudTable);
            rows.equal(u"user_id"_s, m_account.userId()).limit = 1;
            rows.columns = u"id"_s;
            const QJsonArray found = co_await m_account.client().select(ActFor::User, rows);
            if (!found.isEmpty())
                co_return CloudData::Yes;
        }
    } catch (const BackendError &) {
        co_return CloudData::Unreachable;
    }
    co_return CloudData::No;
}

QCoro::Task<OpenedCopy> AccountVault::opens(QString masterPassword)
{
    // The answer is only changed after both requests below have come through, so an error in
    // either leaves it at Unreachable.
    OpenedCopy opened{CloudData::Unreachable, {}, {}};
    try {
        const VaultCopy copy = co_await read();
        bool isOpen = copy.opensWith(masterPassword);
        // Without a payload only the entries can contradict the password. If there are none
        // either, entriesOpen() answers true and the result is Yes.
        if (copy.payload.isEmpty())
            isOpen = co_await entriesOpen(masterPassword);
        // The mark is looked at first: no password opens it, so it would otherwise come out as No.
        opened.answer = copy.isHalfEmptied() ? CloudData::HalfEmptied
            : isOpen                         ? CloudData::Yes
                                             : CloudData::No;
        if (copy.exists) {
            opened.recoveryPayload = copy.recoveryPayload;
            opened.time = copy.time;
        }
    } catch (const BackendError &) {
        // nobody knows
    }
    co_return opened;
}

QCoro::Task<std::optional<QString>> AccountVault::recoverMasterPassword(QString code)
{
    QString failure;
    VaultCopy copy;
    try {
        copy = co_await read();
    } catch (const BackendError &error) {
        failure = error.text();
    }
    // Callers get a StoreError with the same text, and nothing is returned that could be mistaken
    // for a wrong code.
    if (!failure.isEmpty())
        throw StoreError(failure);
    const std::optional<QString> password = decryptWithRecoveryCode(copy.recoveryPayload, code);
    // A wrong code may open garbled text.
    if (!password || (!copy.payload.isEmpty() && !copy.opensWith(*password)))
        co_return std::nullopt;
    co_return password;
}

QCoro::Task<QString> AccountVault::clear()
{
    // The fresh id lets this run tell its own mark from one that another device has set.
    const QString mark = emptyingMark + generateUuidV4();
    bool isBegun = false;
    QString failure;
    try {
        const TableRows copies(u"vault_recovery_backups"_s);
        const QJsonObject marked{{u"user_id"_s, m_account.userId()},
                                 {u"encrypted_vault_payload"_s, mark}};
        co_await m_account.client().upsert(ActFor::User, copies, marked);
        // From here on a failure leaves the account marked, and the text for the user has to say
        // so.
        isBegun = true;
        for (const SyncKind *kind : SyncKind::all()) {
            // Another device that has finished the work may have sent its own entries since.
            const VaultCopy copy = co_await read();
            // A missing row reads as an empty payload and ends the work here too. The empty text
            // means that nothing failed.
            if (copy.payload != mark)
                co_return QString();
            TableRows rows(kind->cloudTable);
            rows.equal(u"user_id"_s, m_account.userId()).columns = u"id"_s;
            co_await m_account.client().remove(ActFor::User, rows);
        }
        // The mark is part of the condition, so a copy that another device has written since the
        // last check is not removed.
        TableRows copy = copyOf(m_account);
        copy.equal(u"encrypted_vault_payload"_s, mark).columns = u"user_id"_s;
        co_await m_account.client().remove(ActFor::User, copy);
    } catch (const BackendError &error) {
        failure = error.text();
    }
    if (isBegun && !failure.isEmpty())
        failure += u' ' + m_account.ui().translator.translate(u"sync_half_emptied"_s);
    co_return failure;
}
