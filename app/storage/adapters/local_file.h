#pragma once

#include "storage/adapters/storage_adapter.h"

#include <QIODevice>

// The device's side of a transfer. Each function throws StorageError with the device's own words.

// How much was read; 0 at the end.
inline qint64 readLocalFile(QIODevice &file, char *to, qint64 most)
{
    const qint64 size = file.read(to, most);
    if (size < 0)
        throw StorageError(QLatin1String("The file cannot be read: ") + file.errorString());
    return size;
}

inline void writeLocalFile(QIODevice &file, const char *bytes, qint64 size)
{
    if (file.write(bytes, size) != size)
        throw StorageError(QLatin1String("The file cannot be written: ") + file.errorString());
}

inline void rewindLocalFile(QIODevice &file)
{
    if (!file.seek(0))
        throw StorageError(QLatin1String("The file cannot be read: ") + file.errorString());
}
