/*
 * Cuts the bytes of each connection into requests and hands them to handle() one by one. take()
 * runs whenever data arrives, and leaves an unfinished request in the socket until the rest is
 * there. It closes the connection when the first line does not have three parts or the body comes
 * with a transfer encoding, as bodies are measured by Content-Length alone.
 */
#include "http_server.h"

#include <QTcpSocket>
#include <QUrl>

using namespace Qt::StringLiterals;

static QString decoded(QByteArray text)
{
    // Plus signs are replaced before the decoding, or an encoded plus would become a space too:
    // "a+b%2Bc" gives "a b+c".
    return QUrl::fromPercentEncoding(text.replace('+', ' '));
}

// What stands before the first sign, and what behind it.
static std::pair<QByteArray, QByteArray> cut(const QByteArray &text, char sign)
{
    const qsizetype at = text.indexOf(sign);
    return at < 0 ? std::pair(text, QByteArray()) : std::pair(text.first(at), text.sliced(at + 1));
}

// Everything of a request but its body; none where it is no HTTP.
static std::optional<Request> readHead(const QByteArray &head)
{
    QList<QByteArray> lines = head.split('\n');
    const QList<QByteArray> first = lines.takeFirst().trimmed().split(' ');
    if (first.size() != 3)
        return std::nullopt;
    const auto [path, query] = cut(first[1], '?');
    Request request;
    request.method = first[0];
    request.path = QUrl::fromPercentEncoding(path);
    for (const QByteArray &part : query.split('&')) {
        const auto [name, value] = cut(part, '=');
        if (!name.isEmpty())
            request.query.append({decoded(name), decoded(value)});
    }
    for (const QByteArray &line : lines) {
        const auto [name, value] = cut(line, ':');
        request.headers.insert(name.trimmed().toLower(), value.trimmed());
    }
    return request;
}

HttpServer::HttpServer()
{
    connect(this, &QTcpServer::newConnection, this, [this] {
        while (QTcpSocket *const socket = nextPendingConnection()) {
            connect(socket, &QTcpSocket::readyRead, this, [this, socket] { take(socket); });
            connect(socket, &QTcpSocket::disconnected, socket, &QObject::deleteLater);
        }
    });
}

void HttpServer::take(QTcpSocket *socket)
{
    static constexpr QByteArrayView headEnd("\r\n\r\n");
    for (;;) {
        // Only looked at, not taken, so that nothing is lost when the request is incomplete. With
        // a head of 100 bytes and a body of 20, size is 100 + 4 + 20 = 124, and the body starts at
        // 104. The loop then looks for a further request that came along.
        const QByteArray waiting = socket->peek(socket->bytesAvailable());
        const qsizetype headSize = waiting.indexOf(headEnd);
        if (headSize < 0)
            return;
        std::optional<Request> request = readHead(waiting.left(headSize));
        if (!request || request->headers.contains("transfer-encoding")) {
            socket->disconnectFromHost();
            return;
        }
        const qsizetype bodySize = request->headers.value("content-length").toLongLong();
        const qsizetype size = headSize + headEnd.size() + bodySize;
        if (waiting.size() < size)
            return;
        socket->skip(size);
        request->body = waiting.sliced(size - bodySize, bodySize);
        handle(*request, socket);
    }
}
