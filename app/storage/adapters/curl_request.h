#pragma once

#include "storage/adapters/storage_adapter.h"

#include <curl/curl.h>

#include <functional>
#include <mutex>
#include <set>

// One server reached through libcurl: requests that follow each other share its connection. Used by
// one thread; closing the link, on any thread, ends a blocked request at once.
class CurlConnection
{
public:
    explicit CurlConnection(const StorageLink &link);
    ~CurlConnection();
    CurlConnection(const CurlConnection &) = delete;
    CurlConnection &operator=(const CurlConnection &) = delete;

    // Until something comes through the socket that was opened last.
    bool waitForBytes(std::chrono::milliseconds limit) const;
    // Between two requests: the server hangs up, or says that it will.
    bool hasNews() const;

private:
    friend class CurlRequest;
    // The sockets in use: shutting them down ends even what libcurl itself waits for.
    struct Sockets
    {
        std::mutex mutex;
        std::set<curl_socket_t> open;
        curl_socket_t newest = CURL_SOCKET_BAD;
        bool closed = false;

        static curl_socket_t openOne(void *self, curlsocktype, curl_sockaddr *address);
        static int closeOne(void *self, curl_socket_t number);
    };

    const StorageLink m_link;
    CURLM *const m_multi;
    CURLSH *const m_sessions; // of TLS: FTP servers want one for commands and data
    const std::shared_ptr<Sockets> m_sockets;
    CancelToken::Watch m_watch;
};

// One request: options, what goes and comes, and how it ended.
class CurlRequest
{
public:
    explicit CurlRequest(CurlConnection &connection);
    ~CurlRequest();
    CurlRequest(const CurlRequest &) = delete;
    CurlRequest &operator=(const CurlRequest &) = delete;

    template <typename Value> void set(CURLoption option, Value value)
    {
        curl_easy_setopt(m_easy, option, value);
    }
    void addHeader(const QByteArray &line);
    // Commands that an FTP server gets before the transfer.
    void addCommand(const QByteArray &command);
    // `read` fills the buffer and returns how much it gave, 0 at the end. After `rewind` it begins
    // anew: a server may hang up a kept connection just as the next request sets out.
    void upload(qint64 size, std::function<qint64(char *to, qint64 most)> read,
                std::function<void()> rewind);
    // Called with what comes; without it the bytes gather in body(). What these functions throw
    // ends the request.
    void onBody(std::function<void(const char *, qint64)> take) { m_take = std::move(take); }
    void onHeader(std::function<void(QByteArrayView line)> see) { m_see = std::move(see); }

    // Returns when the request has ended, well or not. Throws what the functions above threw, and
    // StorageError when the link was closed or the server was silent too long.
    CURLcode run();

    QByteArray body() const { return m_body; }
    long status() const; // of HTTP, or the last code of an FTP server
    QString errorText(CURLcode code) const;
    // Of the file that the request is about; negative when the server does not say it.
    qint64 announcedSize() const;
    CURL *handle() const { return m_easy; }

private:
    static size_t takeBytes(char *bytes, size_t size, size_t count, void *self);
    static size_t giveBytes(char *bytes, size_t size, size_t count, void *self);
    static size_t seeHeader(char *bytes, size_t size, size_t count, void *self);
    static int seek(void *self, curl_off_t offset, int origin);
    template <typename Work> size_t guarded(size_t onFailure, Work work);
    qint64 movedBytes() const;

    CurlConnection &m_connection;
    CURL *const m_easy;
    curl_slist *m_headers = nullptr;
    curl_slist *m_commands = nullptr;
    std::function<qint64(char *, qint64)> m_give;
    std::function<void()> m_rewind;
    std::function<void(const char *, qint64)> m_take;
    std::function<void(QByteArrayView)> m_see;
    std::exception_ptr m_thrown;
    QByteArray m_body;
    qint64 m_uploadSize = 0;
    qint64 m_given = 0;
    qint64 m_seen = 0; // bytes of headers and FTP answers
    char m_error[CURL_ERROR_SIZE] = {};
};

// True when no second try over the same connection can help.
bool isLostConnection(CURLcode code);
