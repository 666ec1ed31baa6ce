#pragma once

#include <QByteArray>
#include <QDateTime>
#include <QList>
#include <QMap>

struct S3Credentials
{
    QByteArray accessKey;
    QByteArray secretKey;
    QByteArray region;
};

// One request as a store checks it. Path and query are not encoded.
struct S3Request
{
    QByteArray method;
    QByteArray host; // with its port, where the URL names one
    QByteArray path;
    QMap<QByteArray, QByteArray> query;
    QByteArray payloadHash; // SHA-256 as hexadecimal digits
    // Signed too, and sent. The names are in lower case.
    QMap<QByteArray, QByteArray> headers = {};
};

struct SignedS3Request
{
    QByteArray path; // with its query, as it stands in the URL
    QList<QByteArray> headers;
};

// Signs a request with Signature Version 4: its own headers, host, time and hash.
SignedS3Request signS3Request(const S3Request &request, const S3Credentials &credentials,
                              const QDateTime &time);

QByteArray sha256Hex(const QByteArray &bytes);
