#pragma once

#include "http_server.h"
#include "sign_in_service.h"
#include "table_requests.h"

#include <QJsonArray>

// The whole account service on one port, with what tests ask of it below /control.
class BackendServer : public HttpServer
{
public:
    BackendServer(const QString &key, const QList<std::pair<QByteArray, QByteArray>> &database);

protected:
    void handle(const Request &request, QTcpSocket *socket) override;

private:
    // What happens to the next requests to a path.
    struct Fault
    {
        QString path;
        QString kind;
        int times = 1;
        int number = 0; // the status, or milliseconds
    };

    Reply answer(const Request &request);
    Reply control(const Request &request);
    Fault takeFault(const QString &path);
    void answerWithFault(const Request &request, const Fault &fault, QTcpSocket *socket);
    void record(const Request &request);

    const QString m_key;
    QHash<QString, QJsonArray> m_mailed;
    SignInService m_signIn;
    TableRequests m_tables;
    QList<Fault> m_faults;
    QJsonArray m_requests;
    QList<std::function<void()>> m_held;
};
