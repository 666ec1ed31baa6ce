#pragma once

#include "flow/cancel_token.h"
#include "store/profiles/storage_host.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <limits>
#include <memory>
#include <stdexcept>

class QIODevice;
struct ssh_session_struct;

// One entry of a folder on a server. Its path is its identity.
struct RemoteEntry
{
    QString path;
    QString name;
    bool isDirectory = false; // also for a link that leads to a folder
    qint64 size = 0;
    QDateTime modified; // invalid when the server does not say it
    bool isLink = false;
    bool isSpecial = false; // a pipe, socket or device: reading one might never end
};

// What a server says of a folder.
struct FolderListing
{
    QList<RemoteEntry> entries;
    QString gap; // why some are missing, or all, in the server's words

    bool isWhole() const { return gap.isEmpty(); }
};

// The certificate that a server showed and that nobody vouches for.
struct UnknownCertificate
{
    QString name;
    QDateTime endDate;
    QString sha256; // "AB:CD:…"
    bool isChanged = false; // another one is trusted for this profile
    QString problem; // why nobody vouches for it, as a sentence
};

// Why a file store did not do what it was asked, in words for the user.
class StorageError : public std::runtime_error
{
public:
    enum Kind {
        Failed, // the server or the device answered no
        Lost, // the connection is gone; nobody knows whether the last step was done
        Cancelled,
        NotTrusted, // the server's host key, or its `certificate`
        LoginRefused // and who tries again and again may be locked out
    };

    explicit StorageError(const QString &text, Kind kind = Failed)
        : std::runtime_error(readable(text).toStdString())
        , kind(kind)
    { }
    QString text() const { return QString::fromUtf8(what()); }

    Kind kind;
    std::optional<UnknownCertificate> certificate;

private:
    // Servers may say megabytes, which would hold the window that shows them.
    static QString readable(const QString &text)
    {
        static constexpr qsizetype longest = 4000;
        if (text.size() <= longest)
            return text;
        return text.first(longest / 2) + QStringLiteral(" … ") + text.last(longest / 2);
    }
};

// Of one folder. A server that lists more, or never comes to an end, would fill the memory.
inline constexpr qsizetype mostEntries = 1'000'000;

inline void throwIfEndless(qsizetype entries)
{
    if (entries > mostEntries)
        throw StorageError(QStringLiteral("The folder has more than a million entries"));
}

inline void throwIfCancelled(const CancelToken &stop)
{
    if (stop.isCancelled())
        throw StorageError(QStringLiteral("Cancelled"), StorageError::Cancelled);
}

// Whoever writes into a file changes its size or time.
struct FileState
{
    qint64 size = -1; // unknown, like the time
    qint64 time = -1;
};

// What became of a file while it was read.
enum class SourceChange {
    None,
    Grown, // as a log does; or it was saved anew
    Other
};

inline SourceChange changeOf(const FileState &before, const FileState &after)
{
    const auto differ
        = [](qint64 one, qint64 other) { return one >= 0 && other >= 0 && one != other; };
    if (!differ(before.size, after.size) && !differ(before.time, after.time))
        return SourceChange::None;
    return after.size > before.size ? SourceChange::Grown : SourceChange::Other;
}

// What a running transfer tells whoever shows it, and is told by them. Shared between threads.
struct TransferProgress
{
    std::atomic<qint64> bytes = 0;
    std::atomic<qint64> total = -1; // unknown
    qint64 most = std::numeric_limits<qint64>::max(); // a server that sends more is stopped
    CancelToken stop;

    void throwIfStopped() const { throwIfCancelled(stop); }
};

// How long a server may keep us waiting.
struct StoragePatience
{
    std::chrono::seconds connect{30};
    std::chrono::seconds silence{60};
    std::chrono::seconds answer{300}; // to a complete upload, which it may still have to store
};

// What an adapter works with on its thread.
struct StorageLink
{
    ssh_session_struct *session = nullptr; // only for SFTP
    CancelToken closed;
    StoragePatience patience;
};

// One connection to a file store: straight-line blocking code on a thread of its own. Operations
// throw StorageError. Whatever breaks off, a file is whole under its name, or the one before is.
class StorageAdapter
{
public:
    virtual ~StorageAdapter() = default;

    // First and once.
    virtual void connect(const StorageLink &link) = 0;
    // Answers what the server asks while nothing else is done.
    virtual void keepAlive() { }

    virtual FolderListing listFolder(const QString &path) = 0;
    // Also where the listing has a gap.
    virtual bool hasFile(const QString &path);
    virtual void createFolder(const QString &path) = 0;
    // For what is to be uploaded there: when there is neither such a folder nor a way to make it,
    // each file will say so. Throws only when the connection is lost.
    virtual void createFolderIfMissing(const QString &path);
    // A folder only when it is empty; of a link never what is behind it.
    virtual void deletePath(const RemoteEntry &entry) = 0;

    // `id` names the transfer: a part file of an earlier try of the same one is written over.
    virtual void upload(const QString &path, QIODevice &from, const QString &id,
                        TransferProgress &progress)
        = 0;
    // The copy is whole when nothing has changed.
    virtual SourceChange download(const QString &path, QIODevice &to, TransferProgress &progress)
        = 0;
    // Removes what a broken connection kept upload() from removing. Never fails.
    virtual void cleanUpAfter(const QString &path, const QString &id) = 0;
};

// Throws StorageError for a protocol that no adapter speaks.
std::unique_ptr<StorageAdapter> storageAdapterFor(const StorageHost &host);
using MakeStorageAdapter = std::function<std::unique_ptr<StorageAdapter>(const StorageHost &)>;
