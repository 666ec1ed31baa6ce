#include "account/safe_local_storage.h"

#include "account/account_log.h"
#include "flow/flow.h"
#include "flow/next_signal.h"
#include "store/store_holders.h"
#include "store/vault/secret_entries.h"

using namespace Qt::StringLiterals;

// Another copy of the program may have renewed it.
static QVariant sealedSession(PreferencesStore &preferences)
{
    preferences.refresh();
    return preferences.value(SecretEntry::session);
}

bool SafeLocalStorage::waitsForVault()
{
    return !sealedSession(m_store.preferences).toString().isEmpty()
        && !m_store.encryption.isLoaded();
}

QCoro::Task<QString> SafeLocalStorage::readSession()
{
    while (waitsForVault())
        co_await whileAlive(this, nextSignal(&m_store.vault, &VaultNotifier::stateChanged));
    std::optional<QString> text = co_await whileAlive(this, peekSession());
    // The user may open the key store at a later try, together with the saved data.
    while (!text && m_store.vault.state().status != VaultStatus::Unlocked) {
        co_await whileAlive(this, nextSignal(&m_store.vault, &VaultNotifier::stateChanged));
        text = co_await whileAlive(this, peekSession());
    }
    co_return text.value_or(QString());
}

QCoro::Task<std::optional<QString>> SafeLocalStorage::peekSession()
{
    if (waitsForVault())
        co_return std::nullopt;
    const QString sealed = m_store.preferences.value(SecretEntry::session).toString();
    if (!sealed.isEmpty()) {
        m_wasSealed = true;
        try {
            co_return m_store.encryption.decryptText(sealed);
        } catch (const StoreError &) {
            co_return QString(); // of a vault that is gone
        }
    }
    const SecretAnswer stored
        = co_await whileAlive(this, m_store.secrets.read(SecretEntry::session));
    if (stored.outcome == SecretAnswer::Locked || stored.outcome == SecretAnswer::Failed)
        qCWarning(accountLog, "SafeLocalStorage accessToken error: %ls",
                  qUtf16Printable(stored.text));
    if (stored.outcome == SecretAnswer::Found)
        co_return stored.text;
    // A key store that has ended may still have it; one that was never there has not.
    const bool isGone = stored.outcome == SecretAnswer::Absent
        || (stored.outcome == SecretAnswer::NoKeyStore && m_wasSealed);
    co_return isGone ? std::optional(QString()) : std::nullopt;
}

bool SafeLocalStorage::forgetSealed()
{
    const bool wasSealed = sealedSession(m_store.preferences).isValid();
    keepSealed({});
    return wasSealed;
}

bool SafeLocalStorage::keepSealed(const QVariant &value)
{
    if (sealedSession(m_store.preferences) == value)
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
    m_wasSealed = stored.outcome != SecretAnswer::Found;
    if (stored.outcome == SecretAnswer::Found) {
        keepSealed({});
        co_return true;
    }
    if (stored.outcome != SecretAnswer::NoKeyStore)
        qCWarning(accountLog, "SafeLocalStorage persistSession error: %ls",
                  qUtf16Printable(stored.text));
    if (!m_store.encryption.isLoaded() || !m_store.vaultService.isVaultEstablished())
        co_return false;
    co_return keepSealed(m_store.encryption.encryptText(text));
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
