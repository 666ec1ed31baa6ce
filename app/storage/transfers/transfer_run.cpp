#include "storage/transfers/transfer_run.h"

#include "flow/flow.h"
#include "storage/transfers/move_file.h"
#include "store/profiles/storage_hosts_notifier.h"

#include <QTimer>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

static std::optional<StorageHost> find(const StorageConnector &connector, const QString &hostId)
{
    const StorageHost *host = connector.profiles().find(hostId);
    return host ? std::optional(*host) : std::nullopt;
}

TransferRun::TransferRun(const TransferItem &item, const StorageConnector &connector,
                         QObject *parent)
    : QObject(parent)
    , m_item(item)
    , m_connector(connector)
    , m_host(find(connector, item.hostId))
    , m_acceptedKeys(connector.acceptedKeys(item.hostId))
{ }

void TransferRun::start(Connection connection)
{
    m_connection = std::move(connection);
    // Never inside this call: a run that fails at once starts the next one, and a list of thousands
    // would go deeper with each.
    const auto begin = [this] { startFlow("A transfer failed", run()); };
    QMetaObject::invokeMethod(this, begin, Qt::QueuedConnection);
}

void TransferRun::stop()
{
    m_progress->stop.cancel();
    // Between two pieces of the file the transfer sees that by itself, and tidies up.
    QTimer::singleShot(m_isConnected ? 3s : 0s, this, [this] {
        if (!m_connection.thread || m_isCleaningUp)
            return;
        m_wasForced = true;
        m_connection.thread->close();
    });
}

QCoro::Task<void> TransferRun::move()
{
    const StorageHost host = m_host ? *m_host : m_connector.profile(m_item.hostId);
    if (!m_connection.thread || m_connection.thread->hasEnded()
        || m_connection.host.updatedAt != host.updatedAt)
        m_connection = {host, m_connector.open(host)};
    auto connecting = m_connection.thread->run([](StorageAdapter &) {});
    co_await whileAlive(this, std::move(connecting));
    m_isConnected = true;
    auto moving
        = m_connection.thread->run([item = m_item, progress = m_progress](StorageAdapter &store) {
              moveFile(store, item, *progress);
          });
    co_await whileAlive(this, std::move(moving));
}

QCoro::Task<void> TransferRun::run()
{
    std::optional<StorageError> error;
    try {
        co_await move();
    } catch (const StorageError &thrown) {
        error = thrown;
    }
    if (!error) {
        m_leavesConnection = true;
        Q_EMIT ended(TransferStatus::completed, {});
        Q_EMIT left();
        co_return;
    }
    const bool isCancelled
        = m_progress->stop.isCancelled() || error->kind == StorageError::Cancelled;
    // A plain cancel needs no words; a file that it left incomplete does.
    const bool saysMore = error->text() != "Cancelled"_L1;
    const bool wasLost = m_wasForced || error->kind == StorageError::Lost;
    const bool leavesPart = m_item.isUpload() && m_isConnected && wasLost;
    m_isCleaningUp = leavesPart;
    m_wasRefused
        = error->kind == StorageError::NotTrusted || error->kind == StorageError::LoginRefused;
    m_leavesConnection = m_isConnected && !wasLost && !m_wasRefused;
    Q_EMIT ended(isCancelled ? TransferStatus::cancelled : TransferStatus::failed,
                 isCancelled && !saysMore ? QString() : error->text());
    if (leavesPart)
        co_await cleanUp();
    Q_EMIT left();
}

// The connection broke off before the server was told to remove the part file.
QCoro::Task<void> TransferRun::cleanUp()
{
    try {
        m_connection.thread = m_connector.open(m_connection.host);
        auto cleaning = m_connection.thread->run(
            [item = m_item](StorageAdapter &store) { store.cleanUpAfter(item.destPath, item.id); });
        co_await whileAlive(this, std::move(cleaning));
    } catch (const StorageError &) {
        // The server is out of reach. The next try writes over what is left.
    }
}
