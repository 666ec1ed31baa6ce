#pragma once

#include "store/profiles/storage_host.h"

// Where the requests for a bucket go: the bucket is named either by the host or by the path.
struct S3Address
{
    QString scheme;
    QString host; // with its port, where the URL names one
    QString bucket; // in front of each path; empty when the host names it

    QString urlStart() const { return scheme + QLatin1String("://") + host; }
    // Of the empty key: the bucket itself.
    QString pathOf(const QString &key) const
    {
        return (bucket.isEmpty() ? QString() : QLatin1Char('/') + bucket) + QLatin1Char('/') + key;
    }
    bool operator==(const S3Address &) const = default;
};

// The address that the profile's kind suggests.
S3Address s3AddressOf(const StorageHost &host);
// The one with the bucket in the path, which every server understands.
S3Address s3PathStyleAddressOf(const StorageHost &host);
