#include "storage/adapters/ftp_storage_adapter.h"
#include "storage/adapters/s3_storage_adapter.h"

// What the plugin with libcurl offers to storageAdapterFor().

extern "C" Q_DECL_EXPORT StorageAdapter *makeS3Adapter(const StorageHost &host)
{
    return new S3StorageAdapter(host);
}

extern "C" Q_DECL_EXPORT StorageAdapter *makeFtpAdapter(const StorageHost &host)
{
    return new FtpStorageAdapter(host);
}
