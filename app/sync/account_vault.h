#pragma once

#include "store/cloud_services.h"

class AuthSessionController;

// The account's copy of the vault: the master password sealed under the recovery code, and a text
// that only the master password opens.
struct VaultCopy
{
    bool exists = false;
    QString payload;
    QString recoveryPayload;
    QString time;

    bool opensWith(const QString &masterPassword) const;
    bool isHalfEmptied() const;
    // An earlier version wrote it, as it may have written the entries. Without a copy they need
    // their proofs: whoever has deleted it could have changed them too.
    bool isWithoutProofs(const QStringList &masterPasswords) const;
    // What tells this vault from another one, also behind a change of its master password. Empty
    // where none of the passwords opens it.
    QString vaultId(const QStringList &masterPasswords) const;
};

// What the account keeps of the user's vault, for the pages of the vault and for the sync.
class AccountVault : public CloudVault
{
public:
    explicit AccountVault(AuthSessionController &account);

    QCoro::Task<CloudData> hasData() override;
    QCoro::Task<OpenedCopy> opens(QString masterPassword) override;
    QCoro::Task<std::optional<QString>> recoverMasterPassword(QString code) override;
    QCoro::Task<QString> clear() override;

    // These throw BackendError.
    QCoro::Task<VaultCopy> read();
    // Whether the sealed entries open. With none there is nothing to contradict the password.
    QCoro::Task<bool> entriesOpen(QString masterPassword);
    // Answers the new time, or nothing when another device was faster.
    QCoro::Task<std::optional<QString>> replace(VaultCopy copy, QString payload,
                                                QString recoveryPayload);

private:
    AuthSessionController &m_account;
};
