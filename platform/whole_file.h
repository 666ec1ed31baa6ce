#pragma once

#include <QSaveFile>

// Writes all of it. When a disk fills up, only the write behind the last one that fits tells why.
inline bool writeWhole(QIODevice &device, QByteArrayView bytes)
{
    while (!bytes.isEmpty()) {
        const qint64 written = device.write(bytes.data(), bytes.size());
        if (written <= 0)
            return false;
        bytes = bytes.sliced(written);
    }
    return true;
}

// Puts the new file in the place of the old one if it is whole. QSaveFile alone does so even when
// the disk had no room for its last piece, which is all of a small file.
inline bool commitWhole(QSaveFile &file)
{
    // Where a part of the piece had room, only the second try finds out why the rest has none.
    return (file.flush() || file.flush()) && file.commit();
}

// Other accounts of the machine may not read the file, not even while it is written. Returns what
// went wrong; empty: nothing.
inline QString writePrivateFile(const QString &path, const QByteArray &bytes)
{
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly)
        || !file.setPermissions(QFileDevice::ReadOwner | QFileDevice::WriteOwner)
        || !writeWhole(file, bytes) || !commitWhole(file))
        return file.errorString();
    return {};
}
