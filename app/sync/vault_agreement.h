#pragma once

#include "sync/settled_entry.h"

#include <QCoroTask>

#include <memory>

class AccountVault;
class PassWork;
struct VaultCopy;

// Brings the vault of this device and the account's copy of it together.
class VaultAgreement
{
public:
    VaultAgreement(PassWork &work, AccountVault &vault, const SyncKeys &keys);
    ~VaultAgreement();

    // Throws PassEnded where the account has another master password.
    QCoro::Task<void> compare();
    // Gives the account the copy that it lacks.
    QCoro::Task<void> complete();

private:
    struct VaultHere;

    VaultHere readHere();
    QCoro::Task<void> noteCopy(VaultHere here, QString time);
    QCoro::Task<bool> opensEntries();
    QCoro::Task<void> replace(VaultCopy copy);

    PassWork &m_work;
    AccountVault &m_vault;
    const SyncKeys &m_keys;
    std::unique_ptr<VaultCopy> m_missingCopy;
};
