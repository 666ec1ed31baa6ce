#pragma once

#include "sync/settled_entry.h"
#include "sync/sync_report.h"

#include <QCoroTask>

class BackendClient;
class PassWork;
class VaultAgreement;

// Finishes a change of the master password: what the account still has under an earlier one is
// sealed anew, whatever the switches of the kinds say. This device may be the last that opens it.
class PasswordChange
{
public:
    PasswordChange(PassWork &work, BackendClient &client, VaultAgreement &vaults,
                   const QString &userId, const SyncKeys &keys);

    // Reads the whole account, and forgets the earlier passwords when nothing is left under them.
    // The problems of the report are what the service refuses. Throws PassEnded where the account
    // has another vault meanwhile.
    QCoro::Task<SyncReport> finish();

private:
    PassWork &m_work;
    BackendClient &m_client;
    VaultAgreement &m_vaults;
    const QString m_userId;
    const SyncKeys &m_keys;
};
