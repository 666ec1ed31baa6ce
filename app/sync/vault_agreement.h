#pragma once

#include "sync/settled_entry.h"

#include <QCoroTask>

class AccountVault;
class PassWork;
class ProvenKinds;
struct VaultCopy;

// Brings the vault of this device and the account's copy of it together, and knows whether the
// account still has the vault that it had before: a new one begins with an emptied account, and
// what is missing there was deleted by nobody.
class VaultAgreement
{
public:
    VaultAgreement(PassWork &work, AccountVault &vault, const SyncKeys &keys,
                   const ProvenKinds &proven);

    // Gives the account the copy that it lacks, or the newer one of this device. Throws PassEnded
    // where the account has another master password.
    QCoro::Task<void> compare();
    // For entries that were noted with an earlier pass.
    bool isOfSameVault(const SyncKind &kind) const;
    // Whether the account has had proofs with all entries of a kind.
    bool needsProof(const SyncKind &kind) const;
    // False when another device has begun a new vault since compare(): what was read meanwhile may
    // be half of either.
    QCoro::Task<bool> isUnchanged();
    // An account that was restored has lost more than what shows it. It counts as a new vault, here
    // and on all other devices.
    QCoro::Task<void> beginAnew();
    // From now on the entries of these kinds belong to the vault that the account has.
    void noteAgreed(const QList<const SyncKind *> &kinds);

private:
    struct VaultHere;

    VaultHere readHere();
    QCoro::Task<void> noteCopy(VaultHere here, QString time);
    QCoro::Task<bool> opensEntries();
    QCoro::Task<void> replace(VaultCopy copy, VaultHere here, QString recoveryPayload);

    PassWork &m_work;
    AccountVault &m_vault;
    const SyncKeys &m_keys;
    const ProvenKinds &m_proven;
    QString m_foundId; // of the vault that the account had; empty where nobody can tell
    QString m_vaultId; // of the one that it has from now on
    QString m_copyTime;
    bool m_isCopyProven = false; // the copy asks for proofs
    bool m_wasNoted = false; // the copy is the one that this device knows
};
