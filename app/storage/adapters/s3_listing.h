#pragma once

#include "storage/adapters/storage_adapter.h"

// One page of a ListObjectsV2 answer.
struct S3ListingPage
{
    QList<RemoteEntry> folders;
    QList<RemoteEntry> files;
    QString bucket; // empty when the store does not say it
    bool isLast = true;
    QString nextToken;
    QString nextMarker; // in its place, from stores that know only the older listing
    int entryCount = 0; // also of those whose names cannot be shown
};

struct ReadS3Listing
{
    std::optional<S3ListingPage> page;
    QString error;
    bool hasBadCharacters = false; // keys that XML cannot hold: ask for encoded ones
};

// Reads the answer to a listing of the prefix. Anything but such an answer is an error.
ReadS3Listing readS3Listing(const QByteArray &xml, const QString &prefix);
