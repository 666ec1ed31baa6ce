/*
 * Runs single libcurl transfers over a connection that is kept between them, and lets another
 * thread break off whatever blocks. The connection holds the multi handle, the shared TLS sessions
 * and a locked set of open sockets. A request adds its easy handle to that multi handle in run(),
 * so the next one finds the connection still open. Data, headers and rewinds come in through
 * static callbacks that catch exceptions, and run() throws these again once libcurl has returned.
 * A connection must outlive its requests, whose destructors still use its multi handle.
 */
#include "storage/adapters/curl_request.h"

#ifdef Q_OS_MACOS
#include "platform/system_authorities.h"
#endif

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

static CURLM *newMulti()
{
    // Thread-safe only when done once, before everything else.
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    // The result of the global start is kept, so after a failure each later connection throws as
    // well.
    CURLM *multi = started == CURLE_OK ? curl_multi_init() : nullptr;
    if (!multi)
        throw StorageError(u"libcurl cannot be used"_s);
    return multi;
}

CurlConnection::CurlConnection(const StorageLink &link)
    : m_link(link)
    , m_multi(newMulti())
    , m_sessions(curl_share_init())
    , m_sockets(std::make_shared<Sockets>())
    , m_watch(link.closed.onCancel([sockets = m_sockets, multi = m_multi] {
        {
            const std::lock_guard lock(sockets->mutex);
            // Set under the lock that openOne() takes: a socket is either in the set by now and
            // shut down below, or openOne() sees the flag and opens none.
            sockets->closed = true;
            // Only shut down, not closed: libcurl still owns the descriptor and gives it back
            // through closeOne().
            for (const curl_socket_t socket : sockets->open)
                shutdown(socket, SHUT_RDWR);
        }
        // Ends the pause of up to 500 ms in run(), which then comes to its check of link.closed.
        curl_multi_wakeup(multi);
    }))
{
    // No lock functions are set, so the share relies on all requests running on one thread.
    curl_share_setopt(m_sessions, CURLSHOPT_SHARE, CURL_LOCK_DATA_SSL_SESSION);
}

CurlConnection::~CurlConnection()
{
    // The watch goes first, because its callback uses the multi handle that the next line frees.
    m_watch = {};
    // This closes the kept connections and so calls closeOne(), which needs m_sockets; as a member
    // it lives until this body is done.
    curl_multi_cleanup(m_multi);
    curl_share_cleanup(m_sessions);
}

// False when the time runs out and also when poll() fails. While newest is CURL_SOCKET_BAD, poll()
// skips the negative number and just sleeps for the whole limit.
bool CurlConnection::waitForBytes(std::chrono::milliseconds limit) const
{
    pollfd watched{m_sockets->newest, POLLIN, 0};
    return poll(&watched, 1, int(limit.count())) > 0;
}

bool CurlConnection::hasNews() const
{
    const std::lock_guard lock(m_sockets->mutex);
    return std::ranges::any_of(m_sockets->open, [](curl_socket_t socket) {
        // With a limit of 0 poll() only looks and does not wait. An end of the stream counts as
        // readable, which is how a hang-up shows.
        pollfd watched{socket, POLLIN, 0};
        return poll(&watched, 1, 0) > 0;
    });
}

curl_socket_t CurlConnection::Sockets::openOne(void *self, curlsocktype, curl_sockaddr *address)
{
    auto &sockets = *static_cast<Sockets *>(self);
    const std::lock_guard lock(sockets.mutex);
    if (sockets.closed)
        return CURL_SOCKET_BAD;
    const curl_socket_t number = socket(address->family, address->socktype, address->protocol);
    if (number >= 0) {
        // A program that is started meanwhile would keep the connection open behind our back.
        fcntl(number, F_SETFD, FD_CLOEXEC);
        sockets.open.insert(number);
    }
    // Set after a failure too: newest is then negative, and waitForBytes() watches nothing.
    sockets.newest = number;
    return number;
}

int CurlConnection::Sockets::closeOne(void *self, curl_socket_t number)
{
    auto &sockets = *static_cast<Sockets *>(self);
    const std::lock_guard lock(sockets.mutex);
    // Erased and closed under one lock. Otherwise the cancelling thread could shut down a number
    // that the system has meanwhile given to another socket.
    sockets.open.erase(number);
    return close(number);
}

// Nothing goes out before run(). libcurl keeps `this` and the address of m_error, so a request
// must stay where it was made.
CurlRequest::CurlRequest(CurlConnection &connection)
    : m_connection(connection)
    , m_easy(curl_easy_init())
{
    if (!m_easy)
        throw std::bad_alloc();
    // Both libcurl options that get these counts take whole seconds. The third limit, silence, is
    // kept by run() itself.
    const StoragePatience &patience = connection.m_link.patience;
    set(CURLOPT_SHARE, connection.m_sessions);
#ifdef Q_OS_MACOS
    // The folder of authorities that libcurl was built with is not on every Mac.
    static const QByteArray authorities = systemAuthorities();
    // libcurl keeps only the pointer to the bytes, which stays valid because the array is static.
    curl_blob blob{const_cast<char *>(authorities.constData()), size_t(authorities.size()),
                   CURL_BLOB_NOCOPY};
    set(CURLOPT_CAINFO_BLOB, &blob);
#endif
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_ERRORBUFFER, m_error);
    set(CURLOPT_BUFFERSIZE, 512L * 1024);
    set(CURLOPT_CONNECTTIMEOUT, long(patience.connect.count()));
    set(CURLOPT_SERVER_RESPONSE_TIMEOUT, long(patience.answer.count()));
    // Firewalls forget the FTP connection that rests while a large file goes over the other one.
    set(CURLOPT_TCP_KEEPALIVE, 1L);
    set(CURLOPT_TCP_KEEPIDLE, 30L);
    set(CURLOPT_TCP_KEEPINTVL, 30L);
    set(CURLOPT_WRITEFUNCTION, &CurlRequest::takeBytes);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_HEADERFUNCTION, &CurlRequest::seeHeader);
    set(CURLOPT_HEADERDATA, this);

    set(CURLOPT_OPENSOCKETDATA, m_connection.m_sockets.get());
    set(CURLOPT_OPENSOCKETFUNCTION, &CurlConnection::Sockets::openOne);
    set(CURLOPT_CLOSESOCKETDATA, m_connection.m_sockets.get());
    set(CURLOPT_CLOSESOCKETFUNCTION, &CurlConnection::Sockets::closeOne);
}

CurlRequest::~CurlRequest()
{
    // When run() throws from inside its loop, the handle is still attached. After a normal end
    // this does nothing.
    curl_multi_remove_handle(m_connection.m_multi, m_easy);
    curl_easy_cleanup(m_easy);
    // libcurl does not copy the lists, so they may go only after the handle that points to them.
    curl_slist_free_all(m_headers);
    curl_slist_free_all(m_commands);
}

void CurlRequest::addHeader(const QByteArray &line)
{
    // The text is copied, so the line need not live on. The first call creates the list, which is
    // why the option is set after appending.
    m_headers = curl_slist_append(m_headers, line.constData());
    set(CURLOPT_HTTPHEADER, m_headers);
}

void CurlRequest::addCommand(const QByteArray &command)
{
    // Commands go out in the order in which they were added; RNFR followed by RNTO depends on
    // that.
    m_commands = curl_slist_append(m_commands, command.constData());
    set(CURLOPT_QUOTE, m_commands);
}

void CurlRequest::upload(qint64 size, std::function<qint64(char *, qint64)> read,
                         std::function<void()> rewind)
{
    m_give = std::move(read);
    m_rewind = std::move(rewind);
    // Caps what giveBytes() asks for and tells run() when everything has been handed over.
    m_uploadSize = size;
    set(CURLOPT_UPLOAD, 1L);
    set(CURLOPT_INFILESIZE_LARGE, curl_off_t(size));
    set(CURLOPT_READFUNCTION, &CurlRequest::giveBytes);
    set(CURLOPT_READDATA, this);
    set(CURLOPT_SEEKFUNCTION, &CurlRequest::seek);
    set(CURLOPT_SEEKDATA, this);
}

// An exception may not pass through libcurl: it ends the request, and run() throws it again.
template <typename Work> size_t CurlRequest::guarded(size_t onFailure, Work work)
{
    try {
        return work();
    } catch (...) {
        m_thrown = std::current_exception();
        // Each callback passes what libcurl takes for an error in its place: 0 bytes taken,
        // CURL_READFUNC_ABORT or CURL_SEEKFUNC_FAIL.
        return onFailure;
    }
}

// A folder of a million files fits. What goes on behind that would fill the memory.
static void throwIfTooLong(qint64 bytes)
{
    static constexpr qint64 most = 128 * 1024 * 1024;
    if (bytes > most)
        throw StorageError(u"The answer of the server is longer than 128 MB"_s);
}

size_t CurlRequest::takeBytes(char *bytes, size_t size, size_t count, void *self)
{
    auto &request = *static_cast<CurlRequest *>(self);
    return request.guarded(0, [&] {
        if (request.m_take) {
            request.m_take(bytes, qint64(size * count));
        } else {
            // Checked before appending, so the body never grows past the limit. Bytes that go to
            // m_take are not gathered and have none.
            throwIfTooLong(request.m_body.size() + qint64(size * count));
            request.m_body.append(bytes, qsizetype(size * count));
        }
        return size * count;
    });
}

size_t CurlRequest::giveBytes(char *bytes, size_t size, size_t count, void *self)
{
    auto &request = *static_cast<CurlRequest *>(self);
    return request.guarded(CURL_READFUNC_ABORT, [&] {
        // A file that grows meanwhile has more than was announced, which libcurl takes for an
        // error.
        const qint64 left = request.m_uploadSize - request.m_given;
        // With 1000 bytes announced and 900 given, at most 100 are asked for, however large the
        // buffer is. A return of 0 tells libcurl that the upload is at its end.
        const qint64 given = request.m_give(bytes, std::min(qint64(size * count), left));
        request.m_given += given;
        return size_t(given);
    });
}

int CurlRequest::seek(void *self, curl_off_t offset, int origin)
{
    // m_rewind knows only the way back to the start. This answer lets libcurl look for another
    // way, while CURL_SEEKFUNC_FAIL ends the request.
    if (offset != 0 || origin != SEEK_SET)
        return CURL_SEEKFUNC_CANTSEEK;
    auto &request = *static_cast<CurlRequest *>(self);
    return int(request.guarded(CURL_SEEKFUNC_FAIL, [&] {
        request.m_rewind();
        // Must go back together with the source, or giveBytes() would cut the second pass by what
        // the first one gave.
        request.m_given = 0;
        return size_t(CURL_SEEKFUNC_OK);
    }));
}

size_t CurlRequest::seeHeader(char *bytes, size_t size, size_t count, void *self)
{
    auto &request = *static_cast<CurlRequest *>(self);
    return request.guarded(0, [&] {
        // Counts over the whole request and not per line, so many short lines reach the limit too.
        request.m_seen += qint64(size * count);
        throwIfTooLong(request.m_seen);
        if (request.m_see)
            request.m_see(QByteArrayView(bytes, qsizetype(size * count)));
        return size * count;
    });
}

qint64 CurlRequest::movedBytes() const
{
    curl_off_t up = 0;
    curl_off_t down = 0;
    curl_easy_getinfo(m_easy, CURLINFO_SIZE_UPLOAD_T, &up);
    curl_easy_getinfo(m_easy, CURLINFO_SIZE_DOWNLOAD_T, &down);
    return up + down + m_seen;
}

CURLcode CurlRequest::run()
{
    const StorageLink &link = m_connection.m_link;
    CURLM *const multi = m_connection.m_multi;
    curl_multi_add_handle(multi, m_easy);
    qint64 moved = -1;
    auto lastNews = std::chrono::steady_clock::now();
    for (int running = 1; running > 0;) {
        curl_multi_perform(multi, &running);
        // Comes before the check for the end: shut-down sockets also end the transfer, and that
        // should count as cancelled and not as a network error.
        throwIfCancelled(link.closed);
        if (running == 0)
            break;
        const auto now = std::chrono::steady_clock::now();
        if (std::exchange(moved, movedBytes()) != moved)
            lastNews = now;
        // After the last byte the server may be busy storing and has nothing to say, so another
        // limit applies. An empty upload keeps the one for silence.
        const bool waitsForStoring = m_uploadSize > 0 && m_given == m_uploadSize;
        const auto limit = waitsForStoring ? link.patience.answer : link.patience.silence;
        if (now - lastNews > limit) {
            throw StorageError(u"No answer within %1 seconds"_s.arg(limit.count()),
                               StorageError::Lost);
        }
        // What TLS has already taken from the socket wakes nobody.
        curl_multi_poll(multi, nullptr, 0, now - lastNews < 1s ? 10 : 500, nullptr);
    }
    CURLcode result = CURLE_FAILED_INIT;
    int left = 0;
    // Read before the handle is removed, since removing it drops its message.
    while (const CURLMsg *message = curl_multi_info_read(multi, &left)) {
        if (message->msg == CURLMSG_DONE && message->easy_handle == m_easy)
            result = message->data.result;
    }
    // Only the request leaves; the connection stays with the multi handle for the next one.
    curl_multi_remove_handle(multi, m_easy);
    // A callback's own exception says more than the general code that libcurl makes of the
    // broken-off transfer.
    if (m_thrown)
        std::rethrow_exception(m_thrown);
    return result;
}

long CurlRequest::status() const
{
    // Stays 0 when no answer with a code has come.
    long status = 0;
    curl_easy_getinfo(m_easy, CURLINFO_RESPONSE_CODE, &status);
    return status;
}

qint64 CurlRequest::announcedSize() const
{
    curl_off_t size = -1;
    curl_easy_getinfo(m_easy, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &size);
    return size;
}

QString CurlRequest::errorText(CURLcode code) const
{
    // libcurl does not fill the buffer for every failure; the general text of the code then stands
    // in.
    return QString::fromUtf8(m_error[0] != '\0' ? m_error : curl_easy_strerror(code));
}

bool isLostConnection(CURLcode code)
{
    switch (code) {
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
    case CURLE_OPERATION_TIMEDOUT:
    case CURLE_GOT_NOTHING:
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR:
    case CURLE_PARTIAL_FILE:
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_WEIRD_SERVER_REPLY:
        return true;
    // A refused log-in or certificate ends here: the server was reached, and
    // FtpStorageAdapter::fail() knows these by their own codes.
    default:
        return false;
    }
}
