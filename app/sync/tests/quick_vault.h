#pragma once

#include "store/store_holders.h"
#include "store/vault/recovery_code.h"
#include "store/vault/vault_payload.h"

// The vault of another master password, as the pages make it, but for the slow sealing. The
// account's copy is one that the password opens, or the one that it is to replace.
inline VaultDraft quickVault(StoreHolders &store, const QString &password, const QString &code,
                             const OpenedCopy &copy = {})
{
    SqliteStatement vault
        = store.store.database().prepare("SELECT encrypted_payload FROM security_vault");
    const DeviceKey key = store.encryption.deviceKey();
    const bool isAccounts = copy.answer == CloudData::Yes && !copy.recoveryPayload.isEmpty();
    return {.key = key,
            .masterPassword = password,
            .recoveryCode = code,
            .payload = sealAccountPayload(key, password),
            .recoveryPayload
            = isAccounts ? copy.recoveryPayload : encryptWithRecoveryCode(password, code),
            .replacedPayload = vault.next() ? vault.text(0) : QString(),
            .copyTime = copy.time,
            .isAccounts = isAccounts};
}
