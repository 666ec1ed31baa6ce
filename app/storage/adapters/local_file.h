#pragma once

#include "storage/adapters/storage_adapter.h"

#include <QIODevice>

#include <cerrno>

// The device's side of a transfer. Each function throws StorageError with the device's own words.

// How much was read; 0 at the end.
inline qint64 readLocalFile(QIODevice &file, char *to, qint64 most)
{
    const qint64 size = file.read(to, most);
    if (size < 0)
        throw StorageError(QLatin1String("The file cannot be read: ") + file.errorString());
    return size;
}

// Behind a whole upload, before it counts: a small file is read long before the server has it, and
// one that others wrote into meanwhile has no end that can be read.
inline void readEndOf(QIODevice &file)
{
    char beyond = 0;
    readLocalFile(file, &beyond, 1);
}

inline void writeLocalFile(QIODevice &file, const char *bytes, qint64 size)
{
    while (size > 0) {
        errno = 0;
        const qint64 written = file.write(bytes, size);
        if (written <= 0) {
            // Qt has no words for a disk that became full in the middle of a piece.
            const int reason = errno;
            throw StorageError(QLatin1String("The file cannot be written: ")
                               + (reason ? qt_error_string(reason) : file.errorString()));
        }
        bytes += written;
        size -= written;
    }
}

// A piece of a download.
inline void takePiece(QIODevice &file, const char *bytes, qint64 size, TransferProgress &progress)
{
    progress.throwIfStopped();
    if (size > progress.most - progress.bytes)
        throw StorageError(QStringLiteral("The server sends more than the file has"));
    writeLocalFile(file, bytes, size);
    progress.bytes += size;
}

inline void rewindLocalFile(QIODevice &file)
{
    if (!file.seek(0))
        throw StorageError(QLatin1String("The file cannot be read: ") + file.errorString());
}
