/*
 * Turns a local or remote folder tree into a flat list of transfers, without moving any content.
 * Both walks go down recursively, gather into one FolderWalk and call checkWalk() on entering a
 * folder. A name that cannot be used becomes a failed item and the walk goes on, while a folder
 * that cannot be read or is not listed whole ends it with a StorageError.
 */
#include "storage/browser/folder_walk.h"

#include "storage/adapters/remote_names.h"

#include <QFileInfo>

#include <algorithm>
#include <filesystem>

using namespace Qt::StringLiterals;

static constexpr int deepest = 100;

static void checkWalk(const QString &folder, int depth, const CancelToken &stop)
{
    // Checked once for each folder, so a cancel takes effect when the walk enters the next one.
    throwIfCancelled(stop);
    // The walks start at depth 1, so 100 nested folders pass and the 101st throws.
    if (depth > deepest)
        throw StorageError(
            u"%1 lies deeper than %2 folders"_s.arg(folder, QString::number(deepest)));
}

static TransferItem failedItem(TransferItem item, const QString &error)
{
    item.status = TransferStatus::failed;
    item.errorMessage = error;
    // The item never ran, so it ends at the moment it began.
    item.completedAt = item.startedAt;
    return item;
}

// Qt leaves out files whose names are no texts, and newer versions also what they meet behind them.
static QByteArrayList namesIn(const QString &folder)
{
    QByteArrayList names;
    std::error_code error;
    const std::filesystem::path path(QFile::encodeName(folder).toStdString());
    for (std::filesystem::directory_iterator entry(path, error), end; !error && entry != end;
         entry.increment(error))
        names.append(QByteArray::fromStdString(entry->path().filename().string()));
    // Reached after an error at the start as well as in the middle, so a list cut short is never
    // returned.
    if (error)
        throw StorageError(u"%1 cannot be read"_s.arg(folder));
    // The file system gives names in no fixed order; sorted by bytes, the same folder yields the
    // same items each time.
    std::sort(names.begin(), names.end());
    return names;
}

static TransferItem unreadableItem(const QString &folder, const QString &remoteFolder,
                                   const QByteArray &name)
{
    const QString shown = localNameFor(textOfName(name));
    return failedItem(TransferItem::make(TransferType::upload, folder + u'/' + shown,
                                         joinRemotePath(remoteFolder, shown)),
                      u"Its name is no valid text (UTF-8). Rename it, then upload it again"_s);
}

static void walkLocal(const QString &folder, const QString &remoteFolder, int depth,
                      const CancelToken &stop, FolderWalk &walk)
{
    checkWalk(folder, depth, stop);
    const QFileInfo own(folder);
    // On Unix, reading lists the names, but reaching the entries behind them takes the right to
    // execute.
    if (!own.isReadable() || !own.isExecutable())
        throw StorageError(u"%1 cannot be read"_s.arg(folder));
    walk.folders.append(remoteFolder);
    for (const QByteArray &name : namesIn(folder)) {
        if (!name.isValidUtf8()) {
            walk.items.append(unreadableItem(folder, remoteFolder, name));
            continue;
        }
        const QFileInfo entry(folder + u'/' + QFile::decodeName(name));
        const QString remotePath = joinRemotePath(remoteFolder, entry.fileName());
        // isDir() follows links, so a link to a folder passes both tests and has to be caught
        // before the plain folder. A link to a file goes on to the last branch and is uploaded as
        // a file, with the size of its target.
        if (entry.isDir() && entry.isSymLink()) {
            ++walk.linksLeftOut;
        } else if (entry.isDir()) {
            walkLocal(entry.filePath(), remotePath, depth + 1, stop, walk);
        } else {
            TransferItem item
                = TransferItem::make(TransferType::upload, entry.filePath(), remotePath);
            item.totalBytes = entry.size();
            walk.items.append(item);
        }
    }
}

FolderWalk walkLocalFolder(const QString &folder, const QString &remoteFolder,
                           const CancelToken &stop)
{
    FolderWalk walk;
    walkLocal(folder, remoteFolder, 1, stop, walk);
    return walk;
}

// Also of a folder that cannot be made here.
static TransferItem failedDownload(const RemoteEntry &entry, const QString &localFolder,
                                   const QString &error)
{
    // No usable local name exists here, so the destination is only the folder around it.
    TransferItem item = TransferItem::make(TransferType::download, entry.path, localFolder);
    item.sourceName = entry.name;
    return failedItem(item, error);
}

TransferItem downloadOf(const RemoteEntry &entry, const QString &localFolder)
{
    TransferItem item = TransferItem::make(TransferType::download, entry.path, {});
    item.sourceName = entry.name;
    item.totalBytes = entry.size;
    // Both reasons to fail end in the same catch, so the caller gets an item in either case and
    // need not handle an error.
    try {
        if (entry.isSpecial)
            throw StorageError(u"This is a pipe, socket or device, and no file"_s);
        item.destPath = localFolder + u'/' + localNameFor(entry.name);
    } catch (const StorageError &error) {
        return failedDownload(entry, localFolder, error.text());
    }
    return item;
}

static void walkRemote(StorageAdapter &store, const RemoteEntry &folder, const QString &localFolder,
                       int depth, const CancelToken &stop, FolderWalk &walk)
{
    checkWalk(folder.path, depth, stop);
    QString inner;
    try {
        inner = localFolder + u'/' + localNameFor(folder.name);
    } catch (const StorageError &error) {
        // One failed item stands for the whole subtree, which is not listed. The walk of its
        // siblings goes on.
        walk.items.append(failedDownload(folder, localFolder, error.text()));
        return;
    }
    // Outside the try block: an error of the listing ends the whole walk instead of becoming an
    // item.
    const FolderListing listing = store.listFolder(folder.path);
    if (!listing.isWhole()) {
        throw StorageError(
            u"The server does not list all of %1: %2"_s.arg(folder.path, listing.gap));
    }
    if (listing.entries.isEmpty()) // the others come with their files
        walk.folders.append(inner);
    // For a folder with one file and an empty folder in it, items gets the file and folders only
    // the empty one.
    for (const RemoteEntry &entry : listing.entries) {
        if (!entry.isDirectory)
            walk.items.append(downloadOf(entry, inner));
        else if (entry.isLink)
            ++walk.linksLeftOut;
        else
            walkRemote(store, entry, inner, depth + 1, stop, walk);
    }
}

void walkRemoteFolder(StorageAdapter &store, const RemoteEntry &folder, const QString &localFolder,
                      const CancelToken &stop, FolderWalk &walk)
{
    // Adds to what the walk already holds, so several folders can share one result. The depth
    // starts at 1 for each.
    walkRemote(store, folder, localFolder, 1, stop, walk);
}
