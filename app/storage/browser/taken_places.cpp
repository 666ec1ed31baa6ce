/*
 * Finds out which destinations of planned transfers are occupied, remote or local, and splits the
 * items into those that can go ahead and those that would land on something. The taken paths come
 * from one of the two lookups and then go to freeOf(), which also weighs the transfers already in
 * the queue. The remote lookup lists each destination folder once and asks for single files only
 * where a listing is incomplete.
 */
#include "storage/browser/taken_places.h"

#include "storage/adapters/remote_names.h"

#include <QFileInfo>

// Tells folders that are still to be made from those that could not be read.
class FolderSearch
{
public:
    FolderSearch(StorageAdapter &store, const QString &shownFolder)
        : m_store(store)
        , m_found{{QString(), true}, {withoutSlash(shownFolder), true}}
    { }

    // Walks up until it meets a known folder, then looks downwards. With /a shown, /a/b/c first
    // asks for /a/b; if /a does not list that, /a/b/c is false without another listing. Answers
    // are kept, so later folders below /a/b cost no new listing of /a.
    bool isThere(const QString &path)
    {
        const QString folder = withoutSlash(path);
        if (!m_found.contains(folder))
            m_found.insert(folder, isInParent(folder));
        return m_found.value(folder);
    }

private:
    static QString withoutSlash(const QString &path)
    {
        return path.endsWith(u'/') ? path.chopped(1) : path;
    }
    bool isInParent(const QString &folder)
    {
        const QString parent = remoteFolderOf(folder);
        return isThere(parent)
            && std::ranges::any_of(
                   m_store.listFolder(parent).entries, [&folder](const RemoteEntry &entry) {
                       return entry.isDirectory && withoutSlash(entry.path) == folder;
                   });
    }

    StorageAdapter &m_store;
    QHash<QString, bool> m_found;
};

static void addUnlisted(StorageAdapter &store, const QStringList &destinations,
                        const CancelToken &stop, QSet<QString> &paths)
{
    for (const QString &path : destinations) {
        throwIfCancelled(stop);
        if (!paths.contains(path) && store.hasFile(path))
            paths.insert(path);
    }
}

QSet<QString> takenRemotePaths(StorageAdapter &store, const QList<TransferItem> &items,
                               const QString &shownFolder, const CancelToken &stop)
{
    FolderSearch search(store, shownFolder);
    QHash<QString, QStringList> folders;
    for (const TransferItem &item : items)
        folders[remoteFolderOf(item.destPath)].append(item.destPath);
    QSet<QString> paths;
    for (const auto &[folder, destinations] : std::as_const(folders).asKeyValueRange()) {
        throwIfCancelled(stop);
        try {
            const FolderListing listing = store.listFolder(folder);
            for (const RemoteEntry &entry : listing.entries) {
                // Every file of the folder goes in, also those no item is headed for; freeOf()
                // only looks up destinations.
                if (!entry.isDirectory)
                    paths.insert(entry.path);
            }
            if (!listing.isWhole())
                addUnlisted(store, destinations, stop, paths);
        } catch (const StorageError &error) {
            // A folder that is still to be made holds nothing.
            if (error.kind != StorageError::Failed || search.isThere(folder))
                throw;
        }
    }
    return paths;
}

QSet<QString> takenLocalPaths(const QList<TransferItem> &items)
{
    QSet<QString> paths;
    for (const TransferItem &item : items) {
        if (item.status == TransferStatus::queued && QFileInfo::exists(item.destPath))
            paths.insert(item.destPath);
    }
    return paths;
}

FreeItems freeOf(const QList<TransferItem> &items, const QSet<QString> &taken,
                 const QList<TransferItem> &queued)
{
    QSet<QString> waiting;
    QSet<QString> destinations;
    for (const TransferItem &item : queued) {
        if (!item.isPending())
            continue;
        // Only a queued transfer counts as the same one; other pending ones still hold their
        // destination.
        if (item.status == TransferStatus::queued)
            waiting.insert(item.transferKey());
        destinations.insert(item.destination());
    }
    FreeItems free;
    for (const TransferItem &item : items) {
        // The very same transfer may wait already: the queue drops the second one.
        const bool isTaken = item.isPending() && !waiting.contains(item.transferKey())
            && (taken.contains(item.destPath) || destinations.contains(item.destination()));
        if (isTaken && free.exampleOfTaken.isEmpty())
            free.exampleOfTaken = item.sourceName;
        if (!isTaken)
            free.items.append(item);
        // Taken items are noted too. With two pending items for /up/x.txt in one call and nothing
        // there yet, the first is free and the second counts as taken because of this line.
        destinations.insert(item.destination());
    }
    return free;
}
