#pragma once

#include "storage/adapters/storage_adapter.h"
#include "storage/transfers/transfer_item.h"

// What a walk through folders found.
struct FolderWalk
{
    QList<TransferItem> items; // one for each file
    // Of an upload all remote ones, parents first; of a download the local ones for what is empty.
    QStringList folders;
    int linksLeftOut = 0; // links to folders might lead in circles, or out of the folder
};

// Both run on a worker, and throw StorageError: also when the tree is too deep, or `stop` was
// cancelled. What cannot be moved for its name becomes an item that has failed.
FolderWalk walkLocalFolder(const QString &folder, const QString &remoteFolder,
                           const CancelToken &stop);
// Adds the remote folder with all that lies in it.
void walkRemoteFolder(StorageAdapter &store, const RemoteEntry &folder, const QString &localFolder,
                      const CancelToken &stop, FolderWalk &walk);

// The download of one file. What is none, and a name that this device cannot use, make an item that
// has failed.
TransferItem downloadOf(const RemoteEntry &entry, const QString &localFolder);
