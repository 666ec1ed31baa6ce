/*
 * Deletes the chosen kinds from the local store, tells sync about it when an account is linked,
 * and reloads the lists. clearSelected() runs these steps in a fixed order and turns a StoreError
 * into the text that it returns.
 */
#include "shell/clear_app_data.h"

#include "flow/flow.h"
#include "store/history/query_history_notifier.h"
#include "store/profiles/clear_saved_data.h"
#include "store/store_holders.h"

ClearAppData::ClearAppData(StoreHolders &store, QueryHistoryNotifier &history,
                           std::function<void()> wipeRest)
    : m_store(store)
    , m_history(history)
    , m_wipeRest(std::move(wipeRest))
{
    connect(store.cloud.account, &Account::userIdChanged, this,
            &ClearAppData::isCloudLinkedChanged);
}

bool ClearAppData::isCloudLinked() const
{
    return !m_store.cloud.account->userId().isEmpty();
}

QString ClearAppData::clearSelected(int kinds, bool everything)
{
    QString error;
    m_history.writeNow(); // or it would come behind the deletion
    try {
        // Signed out, nothing of the account changes: all of it comes back with the next sign-in.
        if (isCloudLinked() && SavedKinds(kinds).testFlag(SavedKind::SavedQueries))
            m_history.recordSavedQueryDeletions();
        // Comes after the saved query deletions are recorded, while those queries are still there.
        // The kinds are bits: 24 is 8 + 16, query history and saved queries.
        clearSavedData(m_store.store, m_store.repositories, SavedKinds(kinds), isCloudLinked());
        // A StoreError above skips this, so the rest is not wiped when the store could not be
        // cleared.
        if (everything && m_wipeRest)
            m_wipeRest();
        if (isCloudLinked())
            m_store.cloud.sync->notifyLocalChange();
    } catch (const StoreError &failure) {
        qWarning("Failed to clear data: %s", failure.what());
        error = failure.text();
    }
    // Runs after a failure too, so that the lists match what the store holds.
    readListsAgain();
    // What had closed the store may have been what is deleted now.
    if (error.isEmpty() && m_store.vault.state().status != VaultStatus::Unlocked)
        startFlow("Opening the saved profiles failed", m_store.vault.refresh());
    return error;
}

void ClearAppData::readListsAgain()
{
    for (StoredList *list : std::initializer_list<StoredList *>{
             &m_store.connections, &m_store.sshClients, &m_store.folders, &m_store.storageHosts,
             &m_store.sshKeys})
        list->load();
    m_store.knownHosts.load();
    m_history.loadAll();
}
