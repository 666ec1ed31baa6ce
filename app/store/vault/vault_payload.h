#pragma once

#include "store/vault/device_key.h"

// The device key sealed under the master password, as the vault's row keeps it. Without a key store
// the file with that row is all that a thief needs, so each guess is made to cost half a second:
// call these beside the UI thread. The password is taken exactly as typed.

// Both throw StoreError only when the cipher library fails, for want of memory for example.
QString sealVaultPayload(const DeviceKey &key, const QString &masterPassword);
// Nothing for another password and for everything that is no payload.
std::optional<DeviceKey> openVaultPayload(const QString &payload, const QString &masterPassword);

// True for the quickly guessed form of earlier versions.
bool isOldVaultPayload(const QString &payload);

// The form of the account's copy, which other devices read. The entries there are sealed in the
// same quick way, so that a slow one here would guard nothing.
QString sealAccountPayload(const DeviceKey &key, const QString &masterPassword,
                           const QString &vaultId = {}, bool hasProofs = false);
bool isAccountPayloadOpen(const QString &payload, const QString &masterPassword);
// Whether an earlier version has sealed it, which gives the account's entries no proofs.
bool isWithoutProofs(const QString &payload, const QString &masterPassword);
// What the vault is called, whatever its master password: empty where an earlier version has sealed
// it, nothing for another password.
std::optional<QString> vaultIdIn(const QString &payload, const QString &masterPassword);

// The cipher below it.
QString sealSlowly(QByteArrayView text, const QString &password);
std::optional<QByteArray> openSlowly(const QString &sealed, const QString &password);
