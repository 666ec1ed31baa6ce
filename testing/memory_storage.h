/*
 * Keeps files in a map and hands out storage adapters that work on it. maker() gives a factory
 * whose adapters share one Content, so what one uploads another can list or download. Connecting,
 * listing and transfers first run the test's function, if there is one, and do so without the
 * lock, so it may block or change the files itself. Only then do they take the mutex and touch the
 * map.
 */
#pragma once

#include "storage/adapters/storage_adapter.h"

#include <QIODevice>

#include <mutex>

// A file store without a server, for pictures and for what no real server can be made to do. All
// its adapters share the files; functions that a test sets run before each operation, on its
// thread.
class MemoryStorage
{
public:
    struct Content
    {
        // Guards the files and, while listing, extraEntries. A test that touches them while
        // adapters work on other threads must hold it too.
        std::mutex mutex;
        // A folder shows up only through its own entry: "/a/b.txt" alone does not make "/a" appear
        // in "/".
        QMap<QString, QByteArray> files; // by path; folders end with "/"
        QList<RemoteEntry> extraEntries; // in every folder
        // What these functions throw ends the operation before it changes a file.
        std::function<void()> beforeConnect;
        std::function<void()> beforeList;
        std::function<void(const QString &path)> beforeTransfer;
    };

    Content &content() const { return *m_content; }
    MakeStorageAdapter maker() const
    {
        // The factory holds the content itself and may outlive this object. The host is ignored:
        // all hosts have the same files.
        return [content = m_content](const StorageHost &) {
            return std::make_unique<Adapter>(content);
        };
    }

private:
    class Adapter : public StorageAdapter
    {
    public:
        explicit Adapter(std::shared_ptr<Content> content)
            : m_content(std::move(content))
        { }

        void connect(const StorageLink &) override
        {
            if (m_content->beforeConnect)
                m_content->beforeConnect();
        }
        QList<RemoteEntry> listFolder(const QString &path) override
        {
            if (m_content->beforeList)
                m_content->beforeList();
            const std::lock_guard lock(m_content->mutex);
            const QString folder = path.endsWith('/') ? path : path + '/';
            QList<RemoteEntry> entries;
            for (const auto &[name, bytes] : m_content->files.asKeyValueRange()) {
                // For the folder "/a/", "/a/x.txt" gives the file x.txt and "/a/b/" the folder b.
                // "/a/b/c.txt" still contains a slash and belongs further down; the folder itself
                // and all paths outside it leave an empty rest.
                const QString rest = name.startsWith(folder) ? name.sliced(folder.size()) : "";
                const bool isFolder = rest.endsWith('/');
                const QString own = isFolder ? rest.chopped(1) : rest;
                if (own.isEmpty() || own.contains('/'))
                    continue;
                // The time follows from the size, so it is the same in every run: noon less a
                // minute for each byte, 10:30 for 90 bytes.
                entries.append({folder + own, own, isFolder, bytes.size(),
                                QDateTime({2026, 12, 31}, {12, 0}).addSecs(-60 * bytes.size())});
            }
            // Folders come first; being stable, the sort keeps the map's order by path within both
            // groups. The extra entries follow unsorted.
            std::ranges::stable_sort(entries, std::greater(), &RemoteEntry::isDirectory);
            return entries + m_content->extraEntries;
        }
        void createFolder(const QString &path) override
        {
            const std::lock_guard lock(m_content->mutex);
            m_content->files.insert(path + '/', {});
        }
        void deletePath(const RemoteEntry &entry) override
        {
            const std::lock_guard lock(m_content->mutex);
            // Removes this one key; entries below a folder are keys of their own and stay.
            if (m_content->files.remove(entry.path + (entry.isDirectory ? "/" : "")) == 0)
                throw StorageError("There is no " + entry.name);
        }
        void upload(const QString &path, QIODevice &from, const QString &,
                    TransferProgress &progress) override
        {
            begin(path, progress);
            // Read before locking, so a slow source does not hold up the other adapters.
            const QByteArray bytes = from.readAll();
            progress.bytes = bytes.size();
            const std::lock_guard lock(m_content->mutex);
            m_content->files.insert(path, bytes);
        }
        void download(const QString &path, QIODevice &to, TransferProgress &progress) override
        {
            begin(path, progress);
            const std::lock_guard lock(m_content->mutex);
            progress.bytes = to.write(m_content->files.value(path));
        }
        void cleanUpAfter(const QString &, const QString &) override { }

    private:
        void begin(const QString &path, const TransferProgress &progress) const
        {
            if (m_content->beforeTransfer)
                m_content->beforeTransfer(path);
            // Comes after the test's function, so that a stop requested while it runs takes effect
            // before any bytes move.
            progress.throwIfStopped();
        }

        const std::shared_ptr<Content> m_content;
    };

    const std::shared_ptr<Content> m_content = std::make_shared<Content>();
};
