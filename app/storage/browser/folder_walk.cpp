#include "storage/browser/folder_walk.h"

#include "storage/adapters/remote_names.h"

#include <QDir>

using namespace Qt::StringLiterals;

static constexpr int deepest = 100;

static void checkWalk(const QString &folder, int depth, const CancelToken &stop)
{
    throwIfCancelled(stop);
    if (depth > deepest)
        throw StorageError(
            u"%1 lies deeper than %2 folders"_s.arg(folder, QString::number(deepest)));
}

static void walkLocal(const QString &folder, const QString &remoteFolder, int depth,
                      const CancelToken &stop, FolderWalk &walk)
{
    checkWalk(folder, depth, stop);
    const QFileInfo own(folder);
    if (!own.isReadable() || !own.isExecutable())
        throw StorageError(u"%1 cannot be read"_s.arg(folder));
    walk.folders.append(remoteFolder);
    const QFileInfoList entries = QDir(folder).entryInfoList(
        QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot, QDir::Name);
    for (const QFileInfo &entry : entries) {
        const QString remotePath = joinRemotePath(remoteFolder, entry.fileName());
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

TransferItem downloadOf(const RemoteEntry &entry, const QString &localFolder)
{
    TransferItem item = TransferItem::make(TransferType::download, entry.path, {});
    item.sourceName = entry.name;
    item.totalBytes = entry.size;
    try {
        if (entry.isSpecial)
            throw StorageError(u"This is a pipe, socket or device, and no file"_s);
        item.destPath = localFolder + u'/' + localNameFor(entry.name);
    } catch (const StorageError &error) {
        item.destPath = localFolder;
        item.status = TransferStatus::failed;
        item.errorMessage = error.text();
        item.completedAt = item.startedAt;
    }
    return item;
}

static void walkRemote(StorageAdapter &store, const QString &folder, const QString &localFolder,
                       int depth, const CancelToken &stop, FolderWalk &walk)
{
    checkWalk(folder, depth, stop);
    for (const RemoteEntry &entry : store.listFolder(folder)) {
        if (!entry.isDirectory) {
            walk.items.append(downloadOf(entry, localFolder));
        } else if (entry.isLink) {
            ++walk.linksLeftOut;
        } else {
            const QString inner = localFolder + u'/' + localNameFor(entry.name);
            walkRemote(store, entry.path, inner, depth + 1, stop, walk);
        }
    }
}

void walkRemoteFolder(StorageAdapter &store, const QString &folder, const QString &localFolder,
                      const CancelToken &stop, FolderWalk &walk)
{
    walkRemote(store, folder, localFolder, 1, stop, walk);
}
