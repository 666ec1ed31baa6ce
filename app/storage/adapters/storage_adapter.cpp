#include "storage/adapters/storage_adapter.h"

#include "storage/adapters/ftp_storage_adapter.h"
#include "storage/adapters/s3_storage_adapter.h"
#include "storage/adapters/sftp_storage_adapter.h"

std::unique_ptr<StorageAdapter> storageAdapterFor(const StorageHost &host)
{
    if (host.isS3())
        return std::make_unique<S3StorageAdapter>(host);
    if (host.isSftp())
        return std::make_unique<SftpStorageAdapter>();
    if (host.isFtp())
        return std::make_unique<FtpStorageAdapter>(host);
    throw StorageError(QLatin1String("Unknown storage protocol: ") + host.protocol);
}
