/*
 * Keeps the cloud tables of the proven kinds as a list in the preferences, under a key with the
 * user id, so that accounts stay apart. Each question reads the list afresh.
 */
#include "sync/proven_kinds.h"

#include "platform/preferences_store.h"
#include "sync/sync_kind.h"
#include "sync/sync_log.h"

using namespace Qt::StringLiterals;

ProvenKinds::ProvenKinds(PreferencesStore &preferences, const QString &userId)
    : m_preferences(preferences)
    , m_key(u"sync_proven_kinds_"_s + userId)
{ }

QStringList ProvenKinds::tables() const
{
    return m_preferences.value(m_key).toStringList();
}

bool ProvenKinds::contains(const SyncKind &kind) const
{
    return tables().contains(kind.cloudTable);
}

bool ProvenKinds::containsAll() const
{
    return std::ranges::all_of(SyncKind::all(),
                               [this](const SyncKind *kind) { return contains(*kind); });
}

void ProvenKinds::add(const SyncKind &kind)
{
    if (contains(kind))
        return;
    // A failure is only logged: the kind then still counts as unproven, and a later add() tries
    // again.
    const QString error = m_preferences.store(m_key, tables() << kind.cloudTable);
    if (!error.isEmpty())
        qCWarning(syncLog, "Noting the account's proofs failed: %ls", qUtf16Printable(error));
}
