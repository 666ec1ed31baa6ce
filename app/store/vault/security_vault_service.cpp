/*
 * Finds the device key that belongs to the local file, brings it into the encryption service and
 * keeps the vault, the single row of security_vault. That row holds the key sealed under the
 * master password, the password sealed under the recovery code, and a proof of which key is the
 * right one. The methods that set up or change a vault only prepare a draft; writeVault stores it
 * if the row is still the one that the draft started from. Much can change during a wait, so the
 * flows look at vault and key again afterwards.
 */
#include "store/vault/security_vault_service.h"

#include "flow/flow.h"
#include "store/file/local_store.h"
#include "store/file/store_log.h"
#include "store/file/store_problem.h"
#include "store/file/sync_columns.h"
#include "store/vault/encrypted_columns.h"
#include "store/vault/encryption_service.h"
#include "store/vault/passphrase_cipher.h"
#include "store/vault/recovery_code.h"
#include "store/vault/secret_entries.h"
#include "store/vault/secure_store.h"
#include "store/vault/vault_payload.h"

using namespace Qt::StringLiterals;

// Earlier versions kept the key among the preferences.
static constexpr auto legacyKey = "sp_db_encryption_key"_L1;
static constexpr auto legacyIv = "sp_db_encryption_iv"_L1;

// Set when the vault could not open by itself, was closed, or its password could not be kept in
// the key store; cleared once the key store opens the vault or keeps the password.
static constexpr auto needsPasswordKey = "vault_needs_password"_L1;
// The password opens the vault, so that the next start need not ask for the key store again.
static constexpr auto declinedKey = "vault_key_store_declined"_L1;

// Closed on purpose, whatever the key store still holds. What keeps the key store from opening the
// vault is noted in the vault's row: preferences of another time would shut out a user who has
// forgotten the password.
static constexpr char closedColumn[] = "is_closed";
// Nothing of this vault has ever been in the key store, so that nobody has to unlock it for that.
static constexpr char neverKeptColumn[] = "never_in_key_store";

InvalidMasterPasswordException::InvalidMasterPasswordException()
    : StoreError(u"The master password does not open the vault"_s)
{ }

VaultChangedException::VaultChangedException()
    : StoreError(u"The vault has changed meanwhile"_s)
{ }

// None for an answer that tells whether the entry exists.
static StoreProblem problemOf(const DeviceKeyAnswer &answer)
{
    switch (answer.outcome) {
    case SecretAnswer::Found:
    case SecretAnswer::Absent:
        return StoreProblem::None;
    case SecretAnswer::Locked:
        return StoreProblem::KeyStoreLocked;
    case SecretAnswer::Failed:
        return StoreProblem::KeyStoreFails;
    case SecretAnswer::NoKeyStore:
        return StoreProblem::NoKeyStore;
    }
    Q_UNREACHABLE();
}

// Found and Absent both pass, so the caller still has to tell them apart.
static void throwUnlessKnown(const DeviceKeyAnswer &answer)
{
    if (const StoreProblem problem = problemOf(answer); problem != StoreProblem::None)
        throw DeviceKeyError(problem, answer.errorText);
}

SecurityVaultService::SecurityVaultService(LocalStore &store, SecureStore &secrets,
                                           EncryptionService &encryption,
                                           PreferencesStore &preferences)
    : m_store(store)
    , m_secrets(secrets)
    , m_encryption(encryption)
    , m_preferences(preferences)
{
    // Carries a refusal noted by rememberVault over to this run.
    if (preferences.isOn(declinedKey))
        secrets.leaveUserAlone();
}

// Looks for a key in the order key store, entries of earlier versions, preferences, and makes a
// new one last. With a vault in the file none is made, since the vault's payload holds the right
// one. A key store that cannot tell whether it has the entry ends this with DeviceKeyError,
// because a new key might then displace a good one.
QCoro::Task<void> SecurityVaultService::ensureDeviceKey()
{
    DeviceKeyAnswer answer = co_await whileAlive(this, m_encryption.init(m_secrets));
    throwUnlessKnown(answer);
    const bool isTaken = co_await whileAlive(this, takeKeyOfEarlierVersion(answer));
    if (isTaken || answer.outcome == SecretAnswer::Found)
        co_return;

    if (isVaultEstablished())
        co_return;
    const std::optional<DeviceKey> legacy = readLegacyDeviceKey();
    // A new key could not open what is already saved, so the missing key is reported instead of
    // being replaced.
    if (!legacy && hasSavedSecrets(m_store.database()))
        throw DeviceKeyError(StoreProblem::KeyMissing,
                             u"The key store has no entry for the device key"_s);
    const DeviceKey key = legacy ? *legacy : generateDeviceKeyMaterial();
    // Kept before it is used: nothing may be sealed with a key that the next start would not find.
    answer = co_await whileAlive(this, writeDeviceKey(m_secrets, key));
    throwUnlessKnown(answer);
    // The user may have made a vault instead of waiting.
    if (m_encryption.isLoaded() || isVaultEstablished())
        co_return;
    m_encryption.setKeyMaterial(key);
    // Only now, with the key in the key store, may the copy among the preferences go.
    if (legacy)
        co_await whileAlive(this, cleanupLegacyKeys());
}

// A user who went back to an earlier version for a while has saved with the key that it made.
QCoro::Task<bool> SecurityVaultService::takeKeyOfEarlierVersion(DeviceKeyAnswer own)
{
    // Where the own key fits, or nothing is saved that could show which key fits, the entries of
    // earlier versions are not even read.
    const bool isOwnRight = own.outcome == SecretAnswer::Found && belongsToFile(own.key);
    if (isOwnRight || !hasSavedSecrets(m_store.database()))
        co_return false;
    SecureStore entries = m_secrets.ofEarlierVersions();
    const DeviceKeyAnswer earlier
        = co_await whileAlive(this, readDeviceKeyFromSecureStorage(entries));
    if (earlier.outcome != SecretAnswer::Found || !belongsToFile(earlier.key))
        co_return false;
    // Kept under this folder's name before it comes into use. init may already have loaded the own
    // key that does not fit; this one then takes its place.
    const DeviceKeyAnswer kept = co_await whileAlive(this, writeDeviceKey(m_secrets, earlier.key));
    throwUnlessKnown(kept);
    m_encryption.setKeyMaterial(earlier.key);
    co_return true;
}

// Both parts are needed. A pair that cannot be read counts as none and only leaves a warning.
std::optional<DeviceKey> SecurityVaultService::readLegacyDeviceKey() const
{
    const QString key = m_preferences.value(legacyKey).toString();
    const QString iv = m_preferences.value(legacyIv).toString();
    if (key.isEmpty() || iv.isEmpty())
        return std::nullopt;
    const std::optional<DeviceKey> parsed = parseDeviceKey(key, iv);
    if (!parsed)
        qCWarning(storeLog, "SecurityVaultService: legacy SP read failed: the value is no key");
    return parsed;
}

// When the key store does not take the key, the copy among the preferences stays and is found
// again at the next start.
QCoro::Task<void> SecurityVaultService::moveLegacyKey(DeviceKey key)
{
    const DeviceKeyAnswer answer = co_await whileAlive(this, writeDeviceKey(m_secrets, key));
    if (answer.outcome == SecretAnswer::Found)
        co_await whileAlive(this, cleanupLegacyKeys());
}

QCoro::Task<void> SecurityVaultService::cleanupLegacyKeys()
{
    for (const QLatin1StringView name :
         {legacyKey, "sp_db_encryption_key_sig"_L1, legacyIv, "sp_db_encryption_iv_sig"_L1})
        m_preferences.setValue(name, {});
    if (const QString error = m_preferences.save(); !error.isEmpty())
        qCWarning(storeLog, "SecurityVaultService: legacy SP cleanup failed: %s",
                  qUtf8Printable(error));
    const SecretAnswer removed
        = co_await whileAlive(&m_secrets, m_secrets.remove(SecretEntry::earlierMasterPassword));
    // After a removal Absent is the good answer: the entry is gone or was never there.
    if (removed.outcome != SecretAnswer::Absent)
        qCWarning(storeLog, "SecurityVaultService: legacy master password cleanup failed: %s",
                  qUtf8Printable(removed.text));
}

bool SecurityVaultService::isVaultEstablished()
{
    return m_store.database().prepare("SELECT 1 FROM security_vault WHERE id = 1").next();
}

bool SecurityVaultService::wasSynced()
{
    return !readColumn("sync_last_cloud_updated_at").isEmpty();
}

bool SecurityVaultService::hasJoinedAccount()
{
    return isNotedInVault("has_joined_account");
}

// A CASE without ELSE gives NULL, so the time comes back only while the row has a change that
// waits for sync.
QString SecurityVaultService::replacedCopyTime()
{
    return readColumn("CASE sync_dirty WHEN 1 THEN sync_last_cloud_updated_at END");
}

// The column goes into the SQL as text, so it must come from the code and not from input; an
// expression works too. Without a vault the result is a null string, by which writeVault later
// tells a new vault from a changed one.
QString SecurityVaultService::readColumn(const char *column)
{
    SqliteStatement select = m_store.database().prepare(QByteArray("SELECT ") + column
                                                        + " FROM security_vault WHERE id = 1");
    return select.next() ? select.text(0) : QString();
}

// Lies beside the vault's payload, sealed with the device key. It tells which key is the vault's
// without the master password, also when nothing else is saved.
static QString keyProof(const DeviceKey &key)
{
    // A service of its own, so that a proof can be made for a key that is not in use. The random
    // nonce makes each proof differ, so proofs are tested by opening them and not by comparing
    // them.
    EncryptionService cipher;
    cipher.setKeyMaterial(key);
    return cipher.encryptText(u"korvel-device-key"_s);
}

static bool isProvedBy(const QString &proof, const EncryptionService &candidate)
{
    // An empty proof means that none was noted, not that the key is wrong. A candidate without a
    // key fails here as well, since VaultLockedException is a StoreError.
    try {
        return !proof.isEmpty() && !candidate.decryptText(proof).isEmpty();
    } catch (const StoreError &) {
        return false;
    }
}

// A key from the key store of another computer would open nothing here, and close whatever is saved
// with it from then on.
bool SecurityVaultService::belongsToFile(const DeviceKey &key)
{
    // The candidate is tried in a service of its own, so the key in use stays as it is. The proof
    // comes first: it takes a single value and decides even where nothing is saved.
    EncryptionService candidate;
    candidate.setKeyMaterial(key);
    return isProvedBy(readColumn("device_key_proof"), candidate) || opensSavedValue(candidate);
}

// Takes a key that opens what is saved into use. Vaults of earlier versions get their proof now.
void SecurityVaultService::openWith(const DeviceKey &key)
{
    m_encryption.setKeyMaterial(key);
    if (readColumn("device_key_proof").isEmpty())
        noteProof(key);
}

void SecurityVaultService::noteProof(const DeviceKey &key)
{
    // Only logged, as the vault is open all the same. Without a proof belongsToFile falls back on
    // the saved values.
    try {
        m_store.database().run("UPDATE security_vault SET device_key_proof = ? WHERE id = 1",
                               keyProof(key));
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Noting the vault's key failed: %s", error.what());
    }
}

bool SecurityVaultService::opensSavedValue(const EncryptionService &candidate)
{
    // One value that opens is enough. One that does not is passed over, because a single damaged
    // value must not speak against the right key. With nothing saved the answer is false, which
    // means unknown as much as wrong.
    for (const EncryptedColumn &column : encryptedColumns()) {
        SqliteStatement select
            = m_store.database().prepare(QByteArray("SELECT ") + column.name + " FROM "
                                         + column.table + " WHERE " + column.name + " <> ''");
        while (select.next()) {
            const QByteArrayView value = select.bytes(0);
            // A wrong key may turn an old text into another text, but hardly into an object.
            if (!column.holdsObject && EncryptionService::isOldValue(value))
                continue;
            try {
                column.holdsObject ? candidate.decryptObject(value) : candidate.decrypt(value);
                return true;
            } catch (const StoreError &) {
                continue;
            }
        }
    }
    return false;
}

// Tries the least troublesome way first: the marks in the vault's row, the key store's key, the
// key among the preferences, then the remembered password. An answer that is not open and names no
// problem means that the user has to type the password.
QCoro::Task<AutoUnlock> SecurityVaultService::resolveAutoUnlock()
{
    if (isNotedInVault(closedColumn)) {
        // Done again at each start while the vault is closed, since an earlier removal from the
        // key store may have failed.
        forgetKey();
        co_return {};
    }
    if (isNotedInVault(neverKeptColumn))
        co_return {};
    const DeviceKeyAnswer stored
        = co_await whileAlive(this, readDeviceKeyFromSecureStorage(m_secrets));
    // The user may have typed the password while the key store was answering.
    if (m_encryption.isLoaded())
        co_return {.isOpen = true};
    if (stored.outcome == SecretAnswer::Found && belongsToFile(stored.key)) {
        openWith(stored.key);
        noteNeedsPassword(false);
        note(declinedKey, false);
        co_return {.isOpen = true};
    }
    const std::optional<DeviceKey> legacy = readLegacyDeviceKey();
    if (legacy && belongsToFile(*legacy)) {
        openWith(*legacy);
        // Only into an empty place. An entry that is there but does not fit may belong to other
        // data, and a key store that is locked or fails is not asked again.
        if (stored.outcome == SecretAnswer::Absent)
            startFlow("Moving the device key failed", moveLegacyKey(*legacy));
        co_return {.isOpen = true};
    }
    const StoreProblem problem = problemOf(stored);
    // The password lies in the same key store, so it is worth asking for only when the store has
    // just answered.
    if (problem == StoreProblem::None) {
        const SecretAnswer password
            = co_await whileAlive(this, m_secrets.read(SecretEntry::masterPassword));
        if (password.outcome == SecretAnswer::Found && !password.text.isEmpty()) {
            const bool isOpen = co_await whileAlive(this, unlockWithPassword(password.text));
            if (isOpen)
                co_return {.isOpen = true, .masterPassword = password.text};
        }
    }
    // A key store that is locked or fails may still hold the key and answer next time, so nothing
    // is noted for those two.
    if (problem == StoreProblem::None || problem == StoreProblem::NoKeyStore)
        noteNeedsPassword(true);
    co_return {.problem = problem, .errorText = stored.errorText};
}

// False for a password that does not open the payload, and then nothing has changed. Otherwise the
// key comes into use at once, while sealing anew and remembering go on in flows of their own that
// the caller does not wait for.
QCoro::Task<bool> SecurityVaultService::unlockWithPassword(QString masterPassword)
{
    const QString payload = readColumn("encrypted_payload");
    const auto open
        = [payload, masterPassword] { return openVaultPayload(payload, masterPassword); };
    const std::optional<DeviceKey> key = co_await whileAlive(this, onStoreWorker(open));
    if (!key || !isVaultEstablished()) // thrown away meanwhile, and its key with it
        co_return false;
    m_encryption.setKeyMaterial(*key);
    // The key from the payload is the vault's for certain, so a proof that does not agree with it
    // is replaced.
    if (!isProvedBy(readColumn("device_key_proof"), m_encryption))
        noteProof(*key);
    noteInVault(closedColumn, false);
    // The payload is in an older form; the password needed to seal it again is at hand only now.
    if (isOldVaultPayload(payload))
        startFlow("Sealing the vault anew failed", sealAnew(payload, *key, masterPassword));
    startFlow("Remembering the vault failed", rememberVault(masterPassword));
    co_return true;
}

// Tries the password on the payload without taking the key into use or noting anything.
QCoro::Task<bool> SecurityVaultService::isMasterPassword(QString text)
{
    const QString payload = readColumn("encrypted_payload");
    const auto open = [payload, text] { return openVaultPayload(payload, text).has_value(); };
    co_return co_await onStoreWorker(open);
}

QCoro::Task<QString> SecurityVaultService::loadRememberedMasterPassword()
{
    const SecretAnswer password
        = co_await whileAlive(this, m_secrets.read(SecretEntry::masterPassword));
    if (password.outcome != SecretAnswer::Found || password.text.isEmpty())
        co_return QString();
    // The entry may be older than the last change of the password, so it counts only if it still
    // opens the vault.
    const bool isTrue = co_await whileAlive(this, isMasterPassword(password.text));
    co_return isTrue ? password.text : QString();
}

QCoro::Task<void> SecurityVaultService::sealAnew(QString oldPayload, DeviceKey key,
                                                 QString masterPassword)
{
    const Answer<bool> sealing;
    m_sealing = sealing;
    // Tells those who wait in settledPayload on every way out, also after an exception; otherwise
    // they would wait for ever.
    const auto tell = qScopeGuard([sealing] { sealing.give(true); });
    const auto seal = [key, masterPassword] { return sealVaultPayload(key, masterPassword); };
    const QString payload = co_await whileAlive(this, onStoreWorker(seal));
    // The second condition leaves a vault alone that was changed during the sealing. The sync
    // marks are not touched, because key and password are the same as before.
    m_store.database().run("UPDATE security_vault SET encrypted_payload = ?"
                           " WHERE id = 1 AND encrypted_payload = ?",
                           payload, oldPayload);
}

// A change that began from the payload of before would be refused as outdated.
QCoro::Task<QString> SecurityVaultService::settledPayload()
{
    if (m_sealing) {
        // A copy, since another sealing may take the member's place during the wait.
        const Answer<bool> sealing = *m_sealing;
        co_await whileAlive(this, sealing.wait());
    }
    co_return readColumn("encrypted_payload");
}

std::optional<QString>
SecurityVaultService::recoverMasterPasswordLocally(const QString &recoveryCode)
{
    // Nothing when the vault has no such payload or the code does not open it. A wrong code can
    // now and then give a garbled text instead, so the result must still prove to be the master
    // password.
    return decryptWithRecoveryCode(readColumn("recovery_encrypted_payload"), recoveryCode);
}

// The one in use; a new one only where nothing saved depends on another.
DeviceKey SecurityVaultService::keyForVault()
{
    if (m_encryption.isLoaded())
        return m_encryption.deviceKey();
    if (hasSavedSecrets(m_store.database()))
        throw VaultLockedException();
    return generateDeviceKeyMaterial();
}

// Only prepares the draft; nothing is stored or taken into use before writeVault. replacedPayload
// stays null, which makes writeVault insert a new row.
QCoro::Task<VaultDraft> SecurityVaultService::setUpVault(QString masterPassword)
{
    if (isVaultEstablished())
        throw VaultChangedException();
    VaultDraft draft{.key = keyForVault(),
                     .masterPassword = masterPassword,
                     .recoveryCode = generateRecoveryCode()};
    draft.recoveryPayload = encryptWithRecoveryCode(masterPassword, draft.recoveryCode);
    const auto seal
        = [key = draft.key, masterPassword] { return sealVaultPayload(key, masterPassword); };
    draft.payload = co_await onStoreWorker(seal);
    co_return draft;
}

// The device key stays the same and only its wrapping changes, so no saved value has to be
// encrypted again. The draft keeps the payload it began from, by which writeVault notices a change
// in between.
QCoro::Task<VaultDraft> SecurityVaultService::changeMasterPassword(QString current,
                                                                   QString replacement)
{
    const QString payload = co_await whileAlive(this, settledPayload());
    VaultDraft draft{
        .masterPassword = replacement, .replacedPayload = payload, .replacedPassword = current};
    const auto open = [payload, current] { return openVaultPayload(payload, current); };
    const std::optional<DeviceKey> key = co_await whileAlive(this, onStoreWorker(open));
    if (!key)
        throw InvalidMasterPasswordException();
    draft.key = *key;
    // The code in the key store is sealed under the current password. If it can be had, it goes on
    // opening the vault and a printed sheet stays good; otherwise a new code is made and marked as
    // new.
    draft.recoveryCode = co_await whileAlive(this, unsealRecoveryCode(current));
    draft.isNewCode = draft.recoveryCode.isEmpty();
    if (draft.isNewCode)
        draft.recoveryCode = generateRecoveryCode();
    // Needed with an old code too, since what lies under the code is the password itself.
    draft.recoveryPayload = encryptWithRecoveryCode(replacement, draft.recoveryCode);
    const auto seal = [key = draft.key, replacement] { return sealVaultPayload(key, replacement); };
    draft.payload = co_await onStoreWorker(seal);
    co_return draft;
}

QCoro::Task<VaultDraft> SecurityVaultService::resetMasterPassword(QString replacement,
                                                                  QString copyTime)
{
    const QString payload = co_await whileAlive(this, settledPayload());
    // The loaded key stands in for the password that the user no longer knows. Tested after the
    // wait, in which the vault may have been closed.
    m_encryption.requireKey();
    VaultDraft draft{.key = m_encryption.deviceKey(),
                     .masterPassword = replacement,
                     .recoveryCode = generateRecoveryCode(),
                     .replacedPayload = payload,
                     .copyTime = copyTime};
    draft.recoveryPayload = encryptWithRecoveryCode(replacement, draft.recoveryCode);
    const auto seal = [key = draft.key, replacement] { return sealVaultPayload(key, replacement); };
    draft.payload = co_await onStoreWorker(seal);
    co_return draft;
}

// Serves a device with a vault and one without: settledPayload gives a null string where there is
// none, and writeVault then inserts instead of updating. A recovery payload of the account is
// taken over as it is. Its code is not known here, so recoveryCode stays empty and rememberVault
// keeps none.
QCoro::Task<VaultDraft> SecurityVaultService::joinAccount(QString masterPassword,
                                                          QString recoveryPayload, QString copyTime)
{
    const QString payload = co_await whileAlive(this, settledPayload());
    VaultDraft draft{.key = keyForVault(),
                     .masterPassword = masterPassword,
                     .isNewCode = recoveryPayload.isEmpty(),
                     .recoveryPayload = recoveryPayload,
                     .replacedPayload = payload,
                     .copyTime = copyTime,
                     .isAccounts = !recoveryPayload.isEmpty()};
    if (draft.isNewCode) {
        draft.recoveryCode = generateRecoveryCode();
        draft.recoveryPayload = encryptWithRecoveryCode(masterPassword, draft.recoveryCode);
    }
    const auto seal
        = [key = draft.key, masterPassword] { return sealVaultPayload(key, masterPassword); };
    draft.payload = co_await onStoreWorker(seal);
    co_return draft;
}

void SecurityVaultService::writeVault(const VaultDraft &draft)
{
    // Made before the transaction, so that a failure of the cipher leaves the file untouched.
    const QString proof = keyProof(draft.key);
    m_store.transaction([this, &draft, &proof] {
        SqliteDatabase &database = m_store.database();
        if (!draft.replacedPayload.isNull()) {
            // The old payload in the condition makes this a compare and swap: if anything replaced
            // it since the draft was begun, no row changes and the draft is refused.
            // has_joined_account stays set once it is, and a copy time of NULL keeps the one noted
            // before. The row waits for sync unless the recovery payload came from the account.
            if (database.run("UPDATE security_vault SET encrypted_payload = ?, updated_at = ?,"
                             " recovery_encrypted_payload = ?, device_key_proof = ?, is_closed = 0,"
                             " has_joined_account = has_joined_account OR ?, sync_dirty = ?,"
                             " sync_last_cloud_updated_at = coalesce(?, sync_last_cloud_updated_at)"
                             " WHERE id = 1 AND encrypted_payload = ?",
                             draft.payload, localNowText(), draft.recoveryPayload, proof,
                             draft.isAccounts, !draft.isAccounts, draft.copyTime,
                             draft.replacedPayload)
                == 0)
                throw VaultChangedException();
            return;
        }
        // Whatever was saved since would not open with the key of the draft.
        const bool isOtherKey = !m_encryption.isLoaded() || m_encryption.deviceKey() != draft.key;
        // Without a vault only the key store can have given the key in use.
        const bool neverKept = !m_encryption.isLoaded();
        // A vault that was made in the meantime makes the INSERT change 0 rows, and that is
        // refused like an outdated draft. Testing for saved values inside the transaction leaves
        // no gap before the row is written.
        if ((isOtherKey && hasSavedSecrets(database))
            || database.run("INSERT OR IGNORE INTO security_vault (id, encrypted_payload,"
                            " updated_at, recovery_encrypted_payload, device_key_proof,"
                            " never_in_key_store, has_joined_account, sync_dirty,"
                            " sync_last_cloud_updated_at) VALUES (1, ?, ?, ?, ?, ?, ?, ?, ?)",
                            draft.payload, localNowText(), draft.recoveryPayload, proof, neverKept,
                            draft.isAccounts, !draft.isAccounts, draft.copyTime)
                == 0)
            throw VaultChangedException();
    });
    // After the transaction, since a refused draft must not bring its key into use.
    m_encryption.setKeyMaterial(draft.key);
    startFlow("Remembering the vault failed",
              rememberVault(draft.masterPassword, draft.recoveryCode));
}

// A code that no longer opens the vault would be kept alive by a change of the password.
QCoro::Task<QString> SecurityVaultService::unsealRecoveryCode(QString masterPassword)
{
    const SecretAnswer sealed
        = co_await whileAlive(this, m_secrets.read(SecretEntry::recoveryCode));
    if (sealed.outcome != SecretAnswer::Found)
        co_return QString();
    const QString code = decryptWithPassphrase(sealed.text, masterPassword);
    // The code must lead back to this very password through the vault's own recovery payload. That
    // sorts out an outdated code as well as a garbled one, and an empty one opens nothing.
    co_return recoverMasterPasswordLocally(code) == masterPassword ? code : QString();
}

// Removes the entry in the key store only. The vault keeps its recovery payload, so the user's
// code still works.
void SecurityVaultService::forgetRecoveryCode()
{
    startFlow("Forgetting the recovery code failed", forgetEntries({SecretEntry::recoveryCode}));
}

static bool isKept(const SecretAnswer &answer, const char *what)
{
    if (answer.outcome == SecretAnswer::Found)
        return true;
    // A system without a key store is no failure, so it leaves no warning.
    if (answer.outcome != SecretAnswer::NoKeyStore)
        qCWarning(storeLog, "SecurityVaultService: failed to remember %s: %s", what,
                  qUtf8Printable(answer.text));
    return false;
}

// Lets the vault open by itself at the next start, where there is a key store. Its own key may
// belong to other data, so it stays.
QCoro::Task<void> SecurityVaultService::rememberVault(QString masterPassword, QString recoveryCode)
{
    const SecretAnswer password
        = co_await whileAlive(this, m_secrets.write(SecretEntry::masterPassword, masterPassword));
    const bool keepsPassword = isKept(password, "the master password");
    // Only a locked key store counts as declined. Any other answer clears the note, so the next
    // start may ask again.
    note(declinedKey, password.outcome == SecretAnswer::Locked);
    noteNeedsPassword(!keepsPassword);
    if (!keepsPassword)
        co_return;
    // From here on there is something in the key store, and resolveAutoUnlock has to look there.
    noteInVault(neverKeptColumn, false);
    if (!recoveryCode.isEmpty()) {
        // Sealed under the master password, so that the entry alone does not give the code away.
        // Whether it is kept has no effect on the rest.
        const QString sealed = encryptWithPassphrase(recoveryCode, masterPassword);
        const SecretAnswer code
            = co_await whileAlive(this, m_secrets.write(SecretEntry::recoveryCode, sealed));
        isKept(code, "the recovery code");
    }
    const DeviceKeyAnswer stored
        = co_await whileAlive(this, readDeviceKeyFromSecureStorage(m_secrets));
    // The vault may have been closed during the waits, and then there is no key to keep. An entry
    // that exists is not overwritten.
    if (stored.outcome == SecretAnswer::Absent && m_encryption.isLoaded())
        co_await whileAlive(this, writeDeviceKey(m_secrets, m_encryption.deviceKey()));
}

void SecurityVaultService::deleteVaultAndDeviceKey()
{
    m_store.eraseTransaction([this] {
        SqliteDatabase &database = m_store.database();
        // Rows go entirely and leave no deletion marks for sync. ssh_keys_table and
        // known_hosts_table come up twice in the list; the second time finds them empty.
        for (const EncryptedColumn &column : encryptedColumns())
            database.run(QByteArray("DELETE FROM ") + column.table);
        database.run("DELETE FROM query_tabs_table");
        database.run("DELETE FROM security_vault");
    });
    // After the transaction, so that a failed one leaves the key for the data that is still there.
    m_encryption.forgetKeyMaterial();
    noteNeedsPassword(false);
    note(declinedKey, false);
    startFlow("Forgetting the device key failed",
              forgetEntries({SecretEntry::deviceKey, SecretEntry::deviceIv,
                             SecretEntry::masterPassword, SecretEntry::recoveryCode}));
}

// Only reports how the key store answers. It neither takes the key into use nor says whether it
// fits.
QCoro::Task<AutoUnlock> SecurityVaultService::lookAtKeyStore()
{
    const DeviceKeyAnswer answer
        = co_await whileAlive(this, readDeviceKeyFromSecureStorage(m_secrets));
    co_return {.problem = problemOf(answer), .errorText = answer.errorText};
}

// Tells whether the payload is known to hold the key in use, so that the master password would
// bring it back. The proof settles that for the present form. For an older one the payload has to
// be opened with the remembered password, and without that the answer is no.
QCoro::Task<bool> SecurityVaultService::canReopen()
{
    if (!m_encryption.isLoaded() || !isVaultEstablished())
        co_return false;
    const QString payload = co_await whileAlive(this, settledPayload());
    if (!isOldVaultPayload(payload)) // whoever sealed it has noted which key it holds
        co_return isProvedBy(readColumn("device_key_proof"), m_encryption);
    const SecretAnswer password
        = co_await whileAlive(this, m_secrets.read(SecretEntry::masterPassword));
    if (password.outcome != SecretAnswer::Found || password.text.isEmpty())
        co_return false;
    const auto open = [payload, text = password.text] { return openVaultPayload(payload, text); };
    const std::optional<DeviceKey> key = co_await whileAlive(this, onStoreWorker(open));
    // The key is looked at once more, since it may have been forgotten or replaced during the
    // waits.
    co_return key &&m_encryption.isLoaded() && *key == m_encryption.deviceKey();
}

void SecurityVaultService::forgetKey()
{
    m_encryption.forgetKeyMaterial();
    // The mark counts even if the removal below fails: the next start sees it before it asks the
    // key store. The sealed recovery code may stay there, as it needs the master password to open.
    noteInVault(closedColumn, true);
    noteNeedsPassword(true);
    startFlow("Forgetting the device key failed",
              forgetEntries(
                  {SecretEntry::deviceKey, SecretEntry::deviceIv, SecretEntry::masterPassword}));
}

QCoro::Task<void> SecurityVaultService::forgetEntries(QList<QLatin1StringView> names)
{
    // All are asked for at once, so that what the next vault has remembered comes behind them.
    std::vector<QCoro::Task<SecretAnswer>> removals;
    for (const QLatin1StringView name : names)
        removals.push_back(m_secrets.remove(name));
    // The removals are already queued, so this only collects their answers. A failed one is logged
    // and does not keep the others from being looked at.
    for (QCoro::Task<SecretAnswer> &removal : removals) {
        const SecretAnswer removed = co_await whileAlive(this, std::move(removal));
        if (removed.outcome != SecretAnswer::Absent && removed.outcome != SecretAnswer::NoKeyStore)
            qCWarning(storeLog, "SecurityVaultService: device key cleanup failed: %s",
                      qUtf8Printable(removed.text));
    }
}

bool SecurityVaultService::isNotedInVault(const char *column)
{
    return readColumn(column) == "1"_L1;
}

void SecurityVaultService::noteInVault(const char *column, bool isOn)
{
    try {
        // Written only when it differs. Without a vault each mark reads as off, and setting one
        // changes no row.
        if (isNotedInVault(column) != isOn)
            m_store.database().run(
                QByteArray("UPDATE security_vault SET ") + column + " = ? WHERE id = 1", isOn);
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Noting how the vault opens failed: %s", error.what());
    }
}

bool SecurityVaultService::needsPassword() const
{
    return m_preferences.isOn(needsPasswordKey);
}

void SecurityVaultService::noteNeedsPassword(bool needsPassword)
{
    note(needsPasswordKey, needsPassword);
}

void SecurityVaultService::note(QLatin1StringView name, bool isOn)
{
    // Spares a save of the preferences when nothing changes, as at most starts.
    if (m_preferences.isOn(name) == isOn)
        return;
    if (const QString error = m_preferences.store(name, isOn); !error.isEmpty())
        qCWarning(storeLog, "Noting how the vault opens failed: %s", qUtf8Printable(error));
}
