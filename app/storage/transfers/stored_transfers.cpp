#include "storage/transfers/stored_transfers.h"

#include "flow/flow.h"
#include "flow/on_worker.h"
#include "platform/preferences_store.h"
#include "platform/whole_file.h"

#include <QDir>
#include <QFileInfo>

#include <mutex>

using namespace Qt::StringLiterals;

static const QString oldPreference = u"transfer_queue_data"_s;

StoredTransfers::StoredTransfers(const QString &file, PreferencesStore &preferences,
                                 std::function<QList<TransferItem>()> current)
    : m_file(file)
    , m_preferences(preferences)
    , m_current(std::move(current))
    , m_newestWritten(std::make_shared<std::atomic_int>(0))
{
    m_timer.setSingleShot(true);
    m_timer.setInterval(1000);
    connect(&m_timer, &QTimer::timeout, this,
            [this] { startFlow("Saving the transfers failed", write()); });
}

static QList<TransferItem> readFile(const QString &path, const QByteArray &old)
{
    QFile file(path);
    QByteArray json = old;
    if (file.open(QIODevice::ReadOnly))
        json = file.readAll();
    if (json.isEmpty())
        return {};
    if (auto items = restoredItems(json))
        return *items;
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
    const auto read = [path = m_file, old] { return readFile(path, old); };
    QList<TransferItem> items = co_await onWorker(read);
    co_return items;
}

void StoredTransfers::saveSoon()
{
    if (!m_timer.isActive())
        m_timer.start();
}

// Texts that the file holds are nobody else's business.
static QString writeFile(const QString &path, const QByteArray &json)
{
    QDir().mkpath(QFileInfo(path).path());
    QSaveFile file(path);
    if (!file.open(QIODevice::WriteOnly)
        || !file.setPermissions(QFile::ReadOwner | QFile::WriteOwner)
        || file.write(json) != json.size() || !commitWhole(file))
        return file.errorString();
    return {};
}

QCoro::Task<void> StoredTransfers::write()
{
    const auto save
        = [path = m_file, items = m_current(), number = ++m_writes, newest = m_newestWritten] {
              static std::mutex oneAtATime;
              const std::lock_guard lock(oneAtATime);
              if (*newest > number)
                  return QString();
              *newest = number;
              return writeFile(path, storedItems(items));
          };
    const QString error = co_await whileAlive(this, onWorker(save));
    if (!error.isEmpty()) {
        qCWarning(flowLog, "The list of transfers was not saved: %ls", qUtf16Printable(error));
        co_return;
    }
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
    const auto removeFiles
        = [path = m_file] { return QFile::remove(path) | QFile::remove(path + u".damaged"_s); };
    co_await onWorker(removeFiles);
}
