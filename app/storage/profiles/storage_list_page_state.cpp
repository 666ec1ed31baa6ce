/*
 * Turns the saved file stores into the cards of their list page. cardOf() makes one card from a
 * profile and the open sessions, and cardsInFoldersOf() gets it as a callback for the base class.
 */
#include "storage/profiles/storage_list_page_state.h"

#include "sessions/workspace_sessions_notifier.h"
#include "store/profiles/folders_notifier.h"
#include "store/profiles/storage_hosts_notifier.h"

#include <QColor>

using namespace Qt::StringLiterals;

QColor storageProtocolColor(const QString &protocol)
{
    // An unknown protocol has no kind and so falls back to transparent.
    const StorageKind *kind = storageKind(protocol);
    return kind ? QColor::fromRgba(kind->cardColor) : QColor(Qt::transparent);
}

// With id, name, protocol, address, detail, label, color and isActive.
static QVariantMap cardOf(const StorageHost &host, const WorkspaceSessionsNotifier &sessions)
{
    return {{u"id"_s, host.id},
            {u"name"_s, host.displayName},
            {u"protocol"_s, host.protocol},
            {u"isSftp"_s, host.isSftp()},
            {u"address"_s, host.displayAddress()},
            {u"detail"_s,
             host.isS3() ? u"Bucket: "_s + host.readBucketName() : u"Protocol: "_s + host.protocol},
            {u"label"_s, storageProtocolShortLabel(host.protocol)},
            {u"color"_s, storageProtocolColor(host.protocol)},
            {u"isActive"_s, sessions.indexOfProfile(host.id) >= 0}};
}

// The card callback holds the sessions by reference, so they must outlive the page.
StorageListPageState::StorageListPageState(StorageHostsNotifier &hosts, FoldersNotifier &folders,
                                           WorkspaceSessionsNotifier &sessions)
    : ProfileListPageState(
        hosts, folders, u"storage"_s,
        cardsInFoldersOf(hosts,
                         [&sessions](const StorageHost &host) { return cardOf(host, sessions); }))
    , m_hosts(hosts)
{
    // isActive depends on the sessions and not on the stored hosts, so the cards must follow this
    // signal or they would show an old state.
    connect(&sessions, &WorkspaceSessionsNotifier::countChanged, lines(),
            &ProfileLines::updateCards);
}

WriteResult StorageListPageState::deleteProfile(const QString &id)
{
    return m_hosts.deleteHost(id);
}
