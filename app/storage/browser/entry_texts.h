#pragma once

#include "storage/adapters/storage_adapter.h"

#include <QColor>

// What a row or tile shows of an entry.
QString entryIconFor(const RemoteEntry &entry);
// Of its icon; transparent: the palette's secondary text, and its accent for folders.
QColor entryColorFor(const RemoteEntry &entry);
QString entrySizeText(const RemoteEntry &entry); // empty for folders
QString entryTimeText(const RemoteEntry &entry);

// The names of the folders on the way to a path.
QStringList pathSegments(const QString &path);
// The path of the first ones of them. Keys of S3 begin without a slash.
QString pathOfSegments(const QStringList &segments, qsizetype count, bool isS3);
