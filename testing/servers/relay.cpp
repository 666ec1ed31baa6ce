/*
 * Passes bytes between each client and a connection of its own to the server, and causes the
 * chosen fault when a condition is met. accept() builds a Link of two sockets, whose signals lead
 * to pass() for either direction. pass() forwards what came, counts and remembers it, then asks
 * isReached() whether the one pending trigger applies. All this runs in signal handlers on one
 * thread, so there are no locks.
 */
#include "relay.h"

#include <QTcpSocket>

struct Relay::Link : QObject
{
    QTcpSocket *ends[2]; // by the direction that leads there
    QByteArray passed[2]; // the last bytes, since a text may come in parts
    qint64 counts[2] = {0, 0};
    bool cutsAnswer = false;
    bool isStalled = false;
};

Relay::Relay(quint16 serverPort)
    : m_serverPort(serverPort)
{
    takeLinks();
    connect(&m_listener, &QTcpServer::newConnection, this, &Relay::accept);
}

void Relay::breakAfter(Direction direction, const QByteArray &text, Fault fault)
{
    // Replaces a trigger that has not fired yet; there is one for all links.
    m_trigger = Trigger{direction, text, 0, fault};
}

void Relay::breakAfter(Direction direction, qint64 bytes, Fault fault)
{
    m_trigger = Trigger{direction, {}, bytes, fault};
}

void Relay::cutAll()
{
    for (Link *link : m_links)
        cut(*link);
}

void Relay::takeLinks()
{
    // The first time m_port is 0 and the system picks a port. It is kept, so that a later call
    // listens at the same one.
    if (!m_listener.listen(QHostAddress::LocalHost, m_port))
        throw std::runtime_error(m_listener.errorString().toStdString());
    m_port = m_listener.serverPort();
}

bool Relay::isStalled() const
{
    return std::ranges::any_of(m_links, &Link::isStalled);
}

void Relay::accept()
{
    while (QTcpSocket *client = m_listener.nextPendingConnection()) {
        auto *link = new Link;
        link->setParent(this);
        m_links.append(link);
        link->ends[ToClient] = client;
        link->ends[ToServer] = new QTcpSocket;
        for (const Direction direction : {ToServer, ToClient}) {
            // ends[] is indexed by destination, so bytes on their way to the server are read from
            // the client's end.
            QTcpSocket *from = link->ends[direction == ToServer ? ToClient : ToServer];
            from->setParent(link);
            connect(from, &QTcpSocket::readyRead, link,
                    [this, link, direction] { pass(*link, direction); });
            // The last bytes may still be unread when an end closes, so they are passed on before
            // the other end is closed. A stalled link leaves the other end open and uninformed.
            connect(from, &QTcpSocket::disconnected, link, [this, link, direction] {
                pass(*link, direction);
                if (!link->isStalled)
                    link->ends[direction]->disconnectFromHost();
            });
        }
        link->ends[ToServer]->connectToHost(QHostAddress::LocalHost, m_serverPort);
    }
}

void Relay::pass(Link &link, Direction direction)
{
    QTcpSocket *from = link.ends[direction == ToServer ? ToClient : ToServer];
    const QByteArray bytes = from->readAll();
    // A stalled link is still read, but its bytes are dropped.
    if (link.isStalled || bytes.isEmpty())
        return;
    if (link.cutsAnswer && direction == ToClient)
        return cut(link);
    // Forwarded before the trigger is checked, so the bytes that set it off still arrive. With a
    // limit of 100 and parts of 60 and 70 bytes, the fault comes after 130.
    link.ends[direction]->write(bytes);
    link.counts[direction] += bytes.size();
    // Keeps the last 65,536 bytes, so "COM" and "MIT" in two parts are found as "COMMIT".
    link.passed[direction] = (link.passed[direction] + bytes).right(1 << 16);
    if (direction == ToServer)
        m_bytesToServer += bytes.size();
    if (!isReached(link, direction))
        return;
    // Emptied before the fault is carried out, so it happens once, on this link only.
    switch (std::exchange(m_trigger, std::nullopt)->fault) {
    case Cut:
        return cut(link);
    case CutAnswer:
        link.cutsAnswer = true;
        break;
    case Stall:
        link.isStalled = true;
        break;
    }
}

bool Relay::isReached(const Link &link, Direction direction) const
{
    if (!m_trigger || m_trigger->direction != direction)
        return false;
    // An empty text means that the bytes count. They are counted from the start of the link, not
    // from the call of breakAfter().
    return m_trigger->text.isEmpty() ? link.counts[direction] >= m_trigger->bytes
                                     : link.passed[direction].contains(m_trigger->text);
}

void Relay::cut(Link &link)
{
    for (QTcpSocket *end : link.ends) {
        // First the signals: otherwise the closing of one end would come back through pass() and
        // the handler above.
        end->disconnect(&link);
        end->disconnectFromHost(); // what was written still goes out
    }
}
