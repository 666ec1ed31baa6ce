/*
 * Opens a browser's connection when a step needs one, asks whether to trust an unknown
 * certificate, and closes the connection when the profile comes to lead elsewhere. Each connect
 * raises m_number, which lets a step that failed late drop its own connection and not a newer one.
 * cancel() drops the thread and renews the stop token, so later steps start afresh.
 */
#include "storage/browser/browser_connection.h"

#include "storage/certificate_question.h"
#include "store/profiles/storage_hosts_notifier.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

BrowserConnection::BrowserConnection(const QString &hostId, const StorageConnector &connector,
                                     UiHolders &ui)
    : m_hostId(hostId)
    , m_connector(connector)
    , m_ui(ui)
    , m_acceptedKeys(connector.acceptedKeys(hostId))
{
    connect(&connector.profiles(), &StoredList::listChanged, this,
            &BrowserConnection::followProfile);
}

static QMap<QString, QString> fieldsWithoutTrust(const StorageHost &host)
{
    QMap<QString, QString> fields = host.fields;
    fields.remove(u"FtpCertificate"_s);
    return fields;
}

void BrowserConnection::followProfile()
{
    const StorageHost *host = m_connector.profiles().find(m_hostId);
    if (!m_host || !host || fieldsWithoutTrust(*host) == fieldsWithoutTrust(*m_host))
        return;
    // Forgotten until the next connect, so further edits of the profile do not signal again.
    m_host.reset();
    cancel();
    Q_EMIT storeChanged();
}

void BrowserConnection::cancel()
{
    m_thread.reset();
    std::exchange(m_stop, CancelToken()).cancel();
}

QCoro::Task<void> BrowserConnection::connectTo(StorageHost host)
{
    ++m_number;
    m_host = host;
    m_thread = m_connector.open(host);
    // Copied before the wait, since cancel() puts a new token into m_stop and that one would look
    // untouched.
    const CancelToken stop = m_stop;
    auto connecting = m_thread->run([](StorageAdapter &) {});
    co_await whileAlive(this, std::move(connecting));
    throwIfCancelled(stop); // the answer may have come just before
}

void BrowserConnection::drop(int number)
{
    if (number == m_number)
        m_thread.reset();
}

QCoro::Task<bool> BrowserConnection::connectIfNeeded()
{
    if (m_thread && !m_thread->hasEnded())
        co_return false;
    for (;;) {
        // C++ allows no co_await in a catch block, so the error is carried out to the question
        // below.
        std::optional<StorageError> refused;
        // connectTo() raises m_number to this value; if profile() throws first, drop() finds no
        // match.
        const int number = m_number + 1;
        try {
            co_await connectTo(m_connector.profile(m_hostId));
            co_return true;
        } catch (const StorageError &error) {
            refused = error;
        }
        drop(number);
        if (!refused->certificate)
            throw *refused;
        const bool isTrusted
            = co_await whileAlive(this, askToTrust(m_ui.dialogs, *refused->certificate));
        if (!isTrusted)
            throw *refused;
        m_connector.trust(m_hostId, refused->certificate->sha256);
    }
}

QCoro::Task<FolderListing> BrowserConnection::list(QString path)
{
    auto listing
        = read([path](StorageAdapter &store) { return store.listFolder(path); }, CancelToken());
    co_return co_await std::move(listing);
}
