#include "http_server.h"

#include <QTcpSocket>
#include <QUrl>

using namespace Qt::StringLiterals;

static QString decoded(QByteArray text)
{
    return QUrl::fromPercentEncoding(text.replace('+', ' '));
}

// Everything of a request but its body; none where it is no HTTP.
static std::optional<Request> readHead(const QByteArray &head)
{
    QList<QByteArray> lines = head.split('\n');
    const QList<QByteArray> first = lines.takeFirst().trimmed().split(' ');
    if (first.size() != 3)
        return std::nullopt;
    Request request;
    request.method = first[0];
    const qsizetype questionMark = first[1].indexOf('?');
    request.path = QUrl::fromPercentEncoding(first[1].left(questionMark));
    if (questionMark >= 0) {
        for (const QByteArray &part : first[1].mid(questionMark + 1).split('&')) {
            const qsizetype equals = part.indexOf('=');
            if (!part.isEmpty())
                request.query.append({decoded(part.left(equals)),
                                      equals < 0 ? QString() : decoded(part.mid(equals + 1))});
        }
    }
    for (const QByteArray &line : lines) {
        const qsizetype colon = line.indexOf(':');
        request.headers.insert(line.left(colon).trimmed().toLower(), line.mid(colon + 1).trimmed());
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
