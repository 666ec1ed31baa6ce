#pragma once

#include "storage/adapters/curl_request.h"
#include "storage/adapters/s3_address.h"
#include "storage/adapters/s3_listing.h"
#include "storage/adapters/s3_signer.h"

// A bucket of Amazon S3 or of a store that speaks like it. A store replaces an object only when it
// has the new one whole, so there are no part files.
class S3StorageAdapter : public StorageAdapter
{
public:
    explicit S3StorageAdapter(const StorageHost &host);

    void connect(const StorageLink &link) override;
    FolderListing listFolder(const QString &path) override;
    void createFolder(const QString &path) override;
    void deletePath(const RemoteEntry &entry) override;
    void upload(const QString &path, QIODevice &from, const QString &id,
                TransferProgress &progress) override;
    SourceChange download(const QString &path, QIODevice &to, TransferProgress &progress) override;
    void cleanUpAfter(const QString &, const QString &) override { }

private:
    using Query = QMap<QByteArray, QByteArray>;

    void sign(CurlRequest &request, const QByteArray &method, const QString &key,
              const QByteArray &payloadHash, const Query &query = {}) const;
    long run(CurlRequest &request, const QString &operation) const;
    S3ListingPage listPage(const QString &prefix, Query query);
    void tryAddress(const S3Address &address);
    void deleteKey(const QString &key);

    const StorageHost m_host;
    S3Credentials m_credentials;
    S3Address m_address;
    std::unique_ptr<CurlConnection> m_connection;
};
