/*
 * Keeps one session text under one entry name in either of two places: the key store behind
 * m_store.secrets, or the preferences, encrypted with the store's key. Reading looks at the sealed
 * copy first and goes on to the key store when there is none; writing tries the key store first
 * and falls back to sealing. keepSealed() is the path by which the preferences change here, and an
 * empty value passed to it clears the entry. Waits go through whileAlive(), bound to this object.
 */
#include "account/safe_local_storage.h"

#include "account/account_log.h"
#include "flow/flow.h"
#include "flow/next_signal.h"
#include "store/store_holders.h"
#include "store/vault/secret_entries.h"

using namespace Qt::StringLiterals;

QCoro::Task<QString> SafeLocalStorage::readSession()
{
    // A lambda, because the value can change while the coroutine waits: forgetSealed() may clear
    // it, and then the loop below ends without a key and the key store is asked.
    const auto sealed
        = [this] { return m_store.preferences.value(SecretEntry::session).toString(); };
    while (!sealed().isEmpty() && !m_store.encryption.isLoaded())
        co_await whileAlive(this, nextSignal(&m_store.vault, &VaultNotifier::stateChanged));
    if (!sealed().isEmpty()) {
        try {
            co_return m_store.encryption.decryptText(sealed());
        } catch (const StoreError &) {
            co_return QString(); // of a vault that is gone
        }
    }
    for (;;) {
        const SecretAnswer stored
            = co_await whileAlive(this, m_store.secrets.read(SecretEntry::session));
        if (stored.outcome == SecretAnswer::Found)
            co_return stored.text;
        if (stored.outcome == SecretAnswer::Locked || stored.outcome == SecretAnswer::Failed)
            qCWarning(accountLog, "SafeLocalStorage accessToken error: %ls",
                      qUtf16Printable(stored.text));
        // Absent is final. Another outcome is final once the vault is Unlocked; until then the
        // loop waits for the next change of the vault and asks the key store again.
        if (stored.outcome == SecretAnswer::Absent
            || m_store.vault.state().status == VaultStatus::Unlocked)
            co_return QString();
        // The user may open the key store at a later try, together with the saved data.
        co_await whileAlive(this, nextSignal(&m_store.vault, &VaultNotifier::stateChanged));
    }
}

bool SafeLocalStorage::forgetSealed()
{
    const bool wasSealed = m_store.preferences.value(SecretEntry::session).isValid();
    keepSealed({});
    return wasSealed;
}

bool SafeLocalStorage::keepSealed(const QVariant &value)
{
    if (m_store.preferences.value(SecretEntry::session) == value)
        return true;
    const QString error = m_store.preferences.store(SecretEntry::session, value);
    if (!error.isEmpty())
        qCWarning(accountLog, "SafeLocalStorage persistSession error: %ls", qUtf16Printable(error));
    return error.isEmpty();
}

QCoro::Task<bool> SafeLocalStorage::saveSession(QString text)
{
    const SecretAnswer stored
        = co_await whileAlive(this, m_store.secrets.write(SecretEntry::session, text));
    if (stored.outcome == SecretAnswer::Found) {
        // readSession() looks here first, so a sealed copy left behind would hide the newer
        // session in the key store.
        keepSealed({});
        co_return true;
    }
    if (stored.outcome != SecretAnswer::NoKeyStore)
        qCWarning(accountLog, "SafeLocalStorage persistSession error: %ls",
                  qUtf16Printable(stored.text));
    try {
        // The order counts: without a loaded key or an established vault, && stops before
        // encryptText() and the result is false.
        co_return m_store.encryption.isLoaded() && m_store.vaultService.isVaultEstablished()
            && keepSealed(m_store.encryption.encryptText(text));
    } catch (const StoreError &error) {
        qCWarning(accountLog, "SafeLocalStorage persistSession error: %s", error.what());
        co_return false;
    }
}

QCoro::Task<void> SafeLocalStorage::removeSession()
{
    keepSealed({});
    const SecretAnswer removed
        = co_await whileAlive(this, m_store.secrets.remove(SecretEntry::session));
    if (removed.outcome != SecretAnswer::Absent && removed.outcome != SecretAnswer::NoKeyStore)
        qCWarning(accountLog, "SafeLocalStorage removePersistedSession error: %ls",
                  qUtf16Printable(removed.text));
}
