#pragma once

#include <QTcpServer>

// Stands between a client and a server on this machine and breaks their link where a test wants it.
// Works while the event loop of its thread runs.
class Relay : public QObject
{
    Q_OBJECT

public:
    enum Direction { ToServer, ToClient };
    enum Fault {
        Cut, // both ends see the link closed
        CutAnswer, // the same, but only when the server answers: it has done what it was told
        Stall // nothing passes any more, in either direction, and nobody is told
    };

    explicit Relay(quint16 serverPort);

    quint16 port() const { return m_port; }

    // One fault to come, on the first link where the text passes, or that many bytes.
    void breakAfter(Direction direction, const QByteArray &text, Fault fault);
    void breakAfter(Direction direction, qint64 bytes, Fault fault);

    void cutAll(); // now
    void refuseLinks() { m_listener.close(); } // new ones
    void takeLinks(); // again, at the same port
    bool isStalled() const; // any link
    qint64 bytesToServer() const { return m_bytesToServer; } // of all links

private:
    struct Link;

    void accept();
    void pass(Link &link, Direction direction);
    bool isReached(const Link &link, Direction direction) const;
    static void cut(Link &link);

    struct Trigger
    {
        Direction direction;
        QByteArray text;
        qint64 bytes;
        Fault fault;
    };

    const quint16 m_serverPort;
    quint16 m_port = 0;
    QTcpServer m_listener;
    QList<Link *> m_links;
    std::optional<Trigger> m_trigger;
    qint64 m_bytesToServer = 0;
};
