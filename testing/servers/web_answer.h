#pragma once

#include <QTcpServer>
#include <QTcpSocket>

// A web server on this machine with one answer for everybody.
class WebAnswer : public QTcpServer
{
public:
    explicit WebAnswer(const QByteArray &body = {}) { answer(body); }

    // More header lines may follow the status.
    void answer(const QByteArray &body, const QByteArray &status = "200 OK")
    {
        m_answer = "HTTP/1.1 " + status + "\r\nConnection: close\r\nContent-Length: "
            + QByteArray::number(body.size()) + "\r\n\r\n" + body;
    }
    void beSilent() { m_answer.clear(); }

    QString address()
    {
        if (!isListening())
            listen(QHostAddress::LocalHost);
        return QStringLiteral("http://127.0.0.1:%1/app_version.json").arg(serverPort());
    }
    int requests() const { return m_requests; }
    int answers() const { return m_answers; }

protected:
    void incomingConnection(qintptr descriptor) override
    {
        ++m_requests;
        auto *socket = new QTcpSocket(this);
        socket->setSocketDescriptor(descriptor);
        QObject::connect(socket, &QTcpSocket::readyRead, socket, [this, socket] {
            if (!m_answer.isEmpty() && socket->readAll().endsWith("\r\n\r\n")) {
                socket->write(m_answer);
                socket->flush(); // whoever counts may leave the event loop to rest now
                socket->disconnectFromHost();
                ++m_answers;
            }
        });
    }

private:
    QByteArray m_answer;
    int m_requests = 0;
    int m_answers = 0;
};
