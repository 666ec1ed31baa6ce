#pragma once

#include "storage/adapters/storage_adapter.h"
#include "storage/transfers/transfer_item.h"

// Moves the file of one item, on the thread of the connection: straight from disk to server or
// back. A file is replaced when the new one is complete; one that others change meanwhile is sent
// once more. Throws StorageError.
void moveFile(StorageAdapter &store, const TransferItem &item, TransferProgress &progress);
