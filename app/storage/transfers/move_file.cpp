#include "storage/transfers/move_file.h"

#include "platform/whole_file.h"

#include <QCryptographicHash>
#include <QDir>
#include <QFileInfo>

#include <unistd.h>

using namespace Qt::StringLiterals;

// Of the first bytes of an open file. Its place stays where it is.
static QByteArray hashOfBeginning(int file, qint64 size, const TransferProgress &progress)
{
    QCryptographicHash hash(QCryptographicHash::Sha256);
    QByteArray piece(1024 * 1024, Qt::Uninitialized);
    for (qint64 place = 0; place < size && !progress.stop.isCancelled();) {
        const size_t most = size_t(std::min<qint64>(piece.size(), size - place));
        const ssize_t got = pread(file, piece.data(), most, place);
        if (got <= 0)
            break;
        hash.addData(QByteArrayView(piece.constData(), got));
        place += got;
    }
    return hash.result();
}

// A local file as it was when it was opened. When somebody writes into it meanwhile, its last piece
// cannot be read: an adapter then keeps the file of before.
class SourceFile : public QFile
{
public:
    SourceFile(const QString &path, const TransferProgress &progress)
        : QFile(path)
        , m_progress(progress)
    { }

    bool openWhole()
    {
        if (!open(ReadOnly | Unbuffered))
            return false;
        m_state = stateNow();
        return true;
    }
    // What is only added to, as a log is, may grow from now on.
    void allowGrowth() { m_beginning = hashOfBeginning(handle(), size(), m_progress); }
    bool hasChanged() const { return m_hasChanged; }

    qint64 size() const override { return m_state.size; }

protected:
    qint64 readData(char *to, qint64 most) override
    {
        const qint64 left = size() > 0 ? size() - pos() : most; // some systems tell no sizes
        const qint64 got = QFile::readData(to, std::min(most, left));
        if (got < 0 || (got > 0 && got < left))
            return got;
        const SourceChange change = changeOf(m_state, stateNow());
        m_hasChanged = change != SourceChange::None
            && (change != SourceChange::Grown
                || hashOfBeginning(handle(), size(), m_progress) != m_beginning);
        if (!m_hasChanged)
            return got;
        setErrorString(u"it was changed while it was sent, also at the second try"_s);
        return -1;
    }

private:
    FileState stateNow() const
    {
        QFile file; // this one remembers its first answer
        if (!file.open(handle(), ReadOnly | Unbuffered))
            return {};
        return {file.size(), file.fileTime(FileModificationTime).toMSecsSinceEpoch()};
    }

    const TransferProgress &m_progress;
    FileState m_state;
    QByteArray m_beginning;
    bool m_hasChanged = false;
};

static void upload(StorageAdapter &store, const TransferItem &item, TransferProgress &progress)
{
    for (const bool isAgain : {false, true}) {
        SourceFile file(item.sourcePath, progress);
        // Reading a pipe or a device might never end.
        if (!QFileInfo(file).isFile())
            throw StorageError("Local file not found for upload: "_L1 + item.sourcePath);
        if (!file.openWhole())
            throw StorageError("The file cannot be read: "_L1 + file.errorString());
        if (isAgain)
            file.allowGrowth();
        progress.total = file.size();
        try {
            return store.upload(item.destPath, file, item.id, progress);
        } catch (const StorageError &) {
            if (isAgain || !file.hasChanged())
                throw;
        }
    }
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
    const auto failUnless = [&](bool isWritten) {
        if (isWritten)
            return;
        throw StorageError(
            u"%1 cannot be written: %2"_s.arg(item.destPath, whyNotWritten(file, item.destPath)));
    };
    failUnless(file.open(QIODevice::WriteOnly));
    // It may have grown since it was listed, as logs do, and some servers list no sizes.
    static constexpr qint64 leeway = 1024 * 1024 * 1024;
    const qint64 listed = std::clamp<qint64>(item.totalBytes.value_or(0), 0, qint64(1) << 60);
    progress.most = 2 * listed + leeway;
    SourceChange change = store.download(item.sourcePath, file, progress);
    if (change != SourceChange::None) {
        failUnless(file.flush());
        const qint64 first = progress.bytes;
        const QByteArray beginning = hashOfBeginning(file.handle(), first, progress);
        failUnless(file.resize(0) && file.seek(0));
        progress.bytes = 0;
        change = store.download(item.sourcePath, file, progress);
        failUnless(file.flush());
        // What is only added to, as a log is, would never arrive otherwise.
        if (change == SourceChange::Grown
            && hashOfBeginning(file.handle(), first, progress) == beginning)
            change = SourceChange::None;
    }
    progress.throwIfStopped();
    if (change != SourceChange::None) {
        throw StorageError(
            u"The file on the server was changed while it was sent, also at the second try"_s);
    }
    failUnless(commitWhole(file));
}

void moveFile(StorageAdapter &store, const TransferItem &item, TransferProgress &progress)
{
    if (item.isUpload())
        upload(store, item, progress);
    else
        download(store, item, progress);
}
