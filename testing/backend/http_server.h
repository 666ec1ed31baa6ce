#pragma once

#include "exchange.h"

#include <QTcpServer>

class QTcpSocket;

// Takes HTTP requests one after the other on each connection. Qt's own server has another interface
// in each version.
class HttpServer : public QTcpServer
{
public:
    HttpServer();

protected:
    // The answer is written to the socket, now or later.
    virtual void handle(const Request &request, QTcpSocket *socket) = 0;

private:
    void take(QTcpSocket *socket);
};
