/*
 * Picks the adapter that speaks a profile's protocol, building SFTP directly and fetching S3 and
 * FTP from the curl plugin, and gives adapters default ways to look for a file and to make a
 * folder that may exist already.
 */
#include "storage/adapters/storage_adapter.h"

#include "platform/plugin.h"
#include "storage/adapters/remote_names.h"
#include "storage/adapters/sftp_storage_adapter.h"

using namespace Qt::StringLiterals;

void StorageAdapter::createFolderIfMissing(const QString &path)
{
    try {
        createFolder(path);
    } catch (const StorageError &error) {
        // Failed is the server's no, as for a folder that exists already, so it is dropped; a lost
        // connection or any other kind still reaches the caller.
        if (error.kind != StorageError::Failed)
            throw;
    }
}

bool StorageAdapter::hasFile(const QString &path)
{
    return std::ranges::any_of(
        listFolder(remoteFolderOf(path)).entries,
        [&path](const RemoteEntry &entry) { return entry.path == path && !entry.isDirectory; });
}

static std::unique_ptr<StorageAdapter> curlAdapter(const char *function, const StorageHost &host)
{
    StorageAdapter *(*make)(const StorageHost &) = nullptr;
    try {
        make = fromPlugin<StorageAdapter *(const StorageHost &)>("curl", function);
    } catch (const std::runtime_error &error) {
        // The loader's runtime_error becomes a StorageError, the type that callers catch.
        throw StorageError(u"The client library for %1 cannot be loaded: %2"_s.arg(
            host.protocol, QString::fromLocal8Bit(error.what())));
    }
    return std::unique_ptr<StorageAdapter>(make(host));
}

std::unique_ptr<StorageAdapter> storageAdapterFor(const StorageHost &host)
{
    if (const StorageKind *kind = storageKind(host.protocol)) {
        switch (kind->protocol) {
        case StorageProtocol::S3:
            return curlAdapter("makeS3Adapter", host);
        case StorageProtocol::Sftp:
            return std::make_unique<SftpStorageAdapter>();
        case StorageProtocol::Ftp:
            return curlAdapter("makeFtpAdapter", host);
        }
    }
    throw StorageError("Unknown storage protocol: "_L1 + host.protocol);
}
