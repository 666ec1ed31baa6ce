#pragma once

#include "flow/cancel_token.h"
#include "flow/descriptor.h"
#include "ssh/route/route_spec.h"

#include <stdexcept>

// Ends a route; the text is for the user.
class RouteFailure : public std::runtime_error
{
public:
    RouteFailure(RouteError::Kind kind, const QString &text)
        : std::runtime_error(text.toStdString())
        , kind(kind)
    { }
    const RouteError::Kind kind;
};

// One step of a route on a worker thread: everything in it shares one time limit, and a cancel ends
// each wait. Failures begin with the name of whom the step speaks to.
class RouteWait
{
public:
    RouteWait(QString name, std::chrono::milliseconds limit, const CancelToken &cancel);

    void forReading(int descriptor) { waitFor(descriptor, Reading, timeLeft()); }
    void forWriting(int descriptor) { waitFor(descriptor, Writing, timeLeft()); }
    // False when only this shorter time has passed.
    bool forWriting(int descriptor, std::chrono::milliseconds atMost);

    std::chrono::milliseconds timeLeft() const;
    [[noreturn]] void fail(const QString &text) const;
    [[noreturn]] void failWithTimeout() const;
    [[noreturn]] void failWithSystemError(int number) const;
    void throwIfCancelled() const;

private:
    enum Direction { Reading, Writing };
    bool waitFor(int descriptor, Direction direction, std::chrono::milliseconds atMost);

    const QString m_name;
    const std::chrono::milliseconds m_limit;
    const std::chrono::steady_clock::time_point m_end;
    const CancelToken m_cancel;
    const WakePipe m_cancelled;
    const CancelToken::Watch m_watch;
};

// A connected, non-blocking TCP socket; tries all addresses of the name.
Descriptor connectSshSocket(const QString &host, quint16 port, RouteWait &wait);

// The same through a proxy: the next byte read from the socket is the target's first.
Descriptor connectThroughProxy(const ProxySpec &proxy, const QString &targetHost,
                               quint16 targetPort, RouteWait &wait);

// What a server said, for showing it: without control characters other than line breaks.
QString plainText(const QString &text);

// "host:port", as log lines and messages name a server.
QString hostAndPort(const QString &host, quint16 port);

// "Proxy host:port", with which messages about one begin.
QString proxyName(const ProxySpec &proxy);
