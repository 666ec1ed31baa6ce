/*
 * Turns the list of transfers into a JSON file and back, on other threads, while the counters stay
 * on the thread of the object. A change starts a timer through saveSoon(), and its end leads to
 * write(), which copies the list first and then hands the copy over. Reads, writes and removals
 * share one File, whose mutex lets them in one at a time. While one of them is counted as running,
 * the timer only starts again.
 */
#include "storage/transfers/stored_transfers.h"

#include "flow/flow.h"
#include "flow/on_worker.h"
#include "platform/preferences_store.h"
#include "platform/whole_file.h"

#include <QDir>
#include <QFileInfo>

#include <mutex>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

static const QString oldPreference = u"transfer_queue_data"_s;

// For the workers, which use it one after the other.
struct StoredTransfers::File
{
    explicit File(const QString &path)
        : path(path)
    { }

    const QString path;
    std::mutex mutex;
    int newestWritten = 0;
};

StoredTransfers::StoredTransfers(const QString &file, PreferencesStore &preferences,
                                 std::function<QList<TransferItem>()> current)
    : m_file(std::make_shared<File>(file))
    , m_preferences(preferences)
    , m_current(std::move(current))
{
    m_timer.setSingleShot(true);
    m_timer.setInterval(1s);
    connect(&m_timer, &QTimer::timeout, this, [this] {
        // A list of many thousand takes longer than the changes need to come.
        if (m_running > 0)
            return m_timer.start();
        startFlow("Saving the transfers failed", write());
    });
}

static QList<TransferItem> readFile(const QString &path, const QByteArray &old)
{
    QFile file(path);
    QByteArray json = old;
    // A file that opens wins over the old preference, even when it is empty: the answer is then an
    // empty list.
    if (file.open(QIODevice::ReadOnly))
        json = file.readAll();
    if (json.isEmpty())
        return {};
    if (auto items = restoredItems(json))
        return *items;
    // Only a file is put aside; an unreadable preference stays where it is. Renaming does not
    // overwrite, so an earlier damaged copy has to go first.
    if (file.isOpen()) {
        file.close();
        const QString aside = path + u".damaged"_s;
        QFile::remove(aside);
        QFile::rename(path, aside);
        qCWarning(flowLog, "The list of transfers cannot be read; it is kept as %ls",
                  qUtf16Printable(aside));
    }
    return {};
}

QCoro::Task<QList<TransferItem>> StoredTransfers::load()
{
    const QByteArray old = m_preferences.value(oldPreference).toString().toUtf8();
    const auto read = [file = m_file, old] {
        const std::lock_guard guard(file->mutex);
        return readFile(file->path, old);
    };
    ++m_running; // nothing goes over a list that is still to be read
    QList<TransferItem> items = co_await whileAlive(this, onWorker(read));
    --m_running;
    co_return items;
}

void StoredTransfers::saveSoon()
{
    // A timer that runs is not started again, or steady changes would put off the save for as long
    // as they come.
    if (!m_timer.isActive())
        m_timer.start();
}

QCoro::Task<void> StoredTransfers::write()
{
    // List and number are taken together before the work leaves this thread. If write 2 gets the
    // mutex before write 1, then 1 finds 2 > 1 and ends without an error, leaving the newer file.
    const auto save = [file = m_file, items = m_current(), number = ++m_writes] {
        const std::lock_guard guard(file->mutex);
        if (file->newestWritten > number)
            return QString();
        file->newestWritten = number;
        QDir().mkpath(QFileInfo(file->path).path());
        return writePrivateFile(file->path, storedItems(items));
    };
    ++m_running;
    const QString error = co_await whileAlive(this, onOwnThread(save));
    --m_running;
    if (!error.isEmpty()) {
        qCWarning(flowLog, "The list of transfers was not saved: %ls", qUtf16Printable(error));
        co_return;
    }
    // The old copy goes only after a file was written, so a failed save leaves it for the next
    // start.
    if (m_preferences.value(oldPreference).isValid()) {
        m_preferences.setValue(oldPreference, {});
        m_preferences.save();
    }
}

QCoro::Task<void> StoredTransfers::saveNow()
{
    m_timer.stop();
    return write();
}

QCoro::Task<void> StoredTransfers::remove()
{
    // An empty list goes first, so that no write that is under way brings the old one back.
    co_await saveNow();
    const auto removeFiles = [file = m_file] {
        const std::lock_guard guard(file->mutex);
        const bool hadDamaged = QFile::remove(file->path + u".damaged"_s);
        return QFile::remove(file->path) || hadDamaged;
    };
    co_await onWorker(removeFiles);
}
