#pragma once

#include <QString>

#include <array>

// The names of everything that this program puts into the system's key store, which has no way to
// list or to empty itself. There the name of the data folder follows (SecureStore), except for
// those of earlier versions. The session and the PIN stand sealed among the preferences, under the
// same name, where the key store takes nothing.
namespace SecretEntry {
using namespace Qt::StringLiterals;

inline constexpr auto deviceKey = "db_encryption_key"_L1;
inline constexpr auto deviceIv = "db_encryption_iv"_L1;
inline constexpr auto masterPassword = "vault_remembered_master_password"_L1;
inline constexpr auto recoveryCode = "vault_sealed_recovery_code"_L1;
inline constexpr auto pin = "security_app_lock_pin"_L1;
inline constexpr auto session = "auth_session"_L1;
inline constexpr auto earlierMasterPassword = "sync_master_password"_L1; // of earlier versions

inline constexpr std::array all{deviceKey, deviceIv, masterPassword,       recoveryCode,
                                pin,       session,  earlierMasterPassword};
} // namespace SecretEntry
