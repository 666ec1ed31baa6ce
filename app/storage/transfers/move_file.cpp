#include "storage/transfers/move_file.h"

#include "platform/whole_file.h"

#include <QDir>
#include <QFileInfo>

using namespace Qt::StringLiterals;

static void upload(StorageAdapter &store, const TransferItem &item, TransferProgress &progress)
{
    QFile file(item.sourcePath);
    // Reading a pipe or a device might never end.
    if (!QFileInfo(file).isFile())
        throw StorageError("Local file not found for upload: "_L1 + item.sourcePath);
    if (!file.open(QIODevice::ReadOnly))
        throw StorageError("The file cannot be read: "_L1 + file.errorString());
    progress.total = file.size();
    store.upload(item.destPath, file, item.id, progress);
}

static QString whyNotWritten(const QSaveFile &file, const QString &path)
{
    // Beside the file lies its new content for a while, under a longer name.
    static constexpr int longestName = 255 - 7;
    if (QFile::encodeName(QFileInfo(path).fileName()).size() > longestName)
        return u"Its name is too long for a file that is replaced"_s;
    return file.errorString();
}

static void download(StorageAdapter &store, const TransferItem &item, TransferProgress &progress)
{
    const QString folder = QFileInfo(item.destPath).path();
    if (!QDir().mkpath(folder))
        throw StorageError("The folder cannot be made: "_L1 + folder);
    QSaveFile file(item.destPath);
    const auto fail = [&] {
        throw StorageError(
            u"%1 cannot be written: %2"_s.arg(item.destPath, whyNotWritten(file, item.destPath)));
    };
    if (!file.open(QIODevice::WriteOnly))
        fail();
    // It may have grown since it was listed, as logs do, and some servers list no sizes.
    static constexpr qint64 leeway = 1024 * 1024 * 1024;
    const qint64 listed = std::clamp<qint64>(item.totalBytes.value_or(0), 0, qint64(1) << 60);
    progress.most = 2 * listed + leeway;
    store.download(item.sourcePath, file, progress);
    progress.throwIfStopped();
    if (!commitWhole(file))
        fail();
}

void moveFile(StorageAdapter &store, const TransferItem &item, TransferProgress &progress)
{
    if (item.isUpload())
        upload(store, item, progress);
    else
        download(store, item, progress);
}
