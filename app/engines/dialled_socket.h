#pragma once

#include "engines/engine_error.h"
#include "flow/descriptor.h"
#include "platform/dial_address.h"

#include <QDeadlineTimer>

#include <chrono>
#include <functional>
#include <optional>

// Nobody answered at an address. An engine that has numbers of its own for that reads the reason.
struct DialError : EngineError
{
    DialError(const DialAddress &address, int systemError, const QString &reason);

    int systemError; // errno; 0: the name of the host is unknown
    QString reason; // in the words of the system
};

// Waits until the socket is ready; false when the time is over before that. Throws to give up.
using SocketWait = std::function<bool(int socket, short events, const QDeadlineTimer &end)>;

// A connection to the first address of the host that answers within the patience, which each has
// for itself. The socket does not block.
Descriptor dialSocket(const DialAddress &address, std::chrono::seconds patience,
                      const SocketWait &wait);

// The other end of a connection, by its numbers; none when the link is gone.
std::optional<DialAddress> peerOf(int socket);
