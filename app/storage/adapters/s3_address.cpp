/*
 * Works out scheme, host and bucket for requests to S3. The bucket is named either in the host or,
 * for path style, in the bucket field, which otherwise stays empty.
 */
#include "storage/adapters/s3_address.h"

#include <QUrl>

using namespace Qt::StringLiterals;

static S3Address endpointOf(const StorageHost &host)
{
    const QString endpoint = host.readEndpointUrl();
    if (endpoint.isEmpty())
        return {u"https"_s, amazonS3Host(host.readRegion()), {}};
    // Without a scheme, QUrl could take the host in front of a port for one.
    const QUrl url(endpoint.contains("://"_L1) ? endpoint : "https://"_L1 + endpoint);
    const QString scheme = url.scheme().toLower();
    const int usualPort = scheme == "http"_L1 ? 80 : 443;
    QString name = url.host(QUrl::FullyEncoded);
    // QUrl gives an IPv6 address without its brackets, and a port could not be told from it.
    if (name.contains(u':'))
        name = u'[' + name + u']';
    if (url.port(usualPort) != usualPort)
        name += u':' + QString::number(url.port());
    return {scheme, name, {}};
}

static bool namesBucket(const QString &host, const QString &bucket)
{
    // The dots keep the match to whole labels: "data" is found in "data.s3" but not in
    // "mydata.s3".
    return host.startsWith(bucket + u'.', Qt::CaseInsensitive)
        || host.contains(u'.' + bucket + u'.', Qt::CaseInsensitive);
}

S3Address s3AddressOf(const StorageHost &host)
{
    S3Address address = endpointOf(host);
    const QString bucket = host.readBucketName();
    // The endpoint already names the bucket; prepending it again would name it twice.
    if (namesBucket(address.host, bucket))
        return address;
    // No certificate covers a name with another dot.
    if (host.isS3Compatible() || (bucket.contains(u'.') && address.scheme == "https"_L1))
        return s3PathStyleAddressOf(host);
    address.host.prepend(bucket + u'.');
    return address;
}

S3Address s3PathStyleAddressOf(const StorageHost &host)
{
    S3Address address = endpointOf(host);
    address.bucket = host.readBucketName();
    return address;
}
