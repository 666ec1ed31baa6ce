/*
 * Holds what passes between the HTTP layer and the services behind it: a Request goes in, a Reply
 * comes out, and neither knows of sockets.
 */
#pragma once

#include <QHash>
#include <QJsonObject>
#include <QUuid>

// A request as it came, with the address decoded.
struct Request
{
    QByteArray method;
    QString path;
    QList<std::pair<QString, QString>> query;
    QHash<QByteArray, QByteArray> headers; // names in lower case
    QByteArray body;

    QString argument(const QString &name) const
    {
        // The first of several equal names wins. A missing name gives a null string, which
        // isEmpty() does not tell from an empty value.
        for (const auto &[key, value] : query) {
            if (key == name)
                return value;
        }
        return {};
    }
    bool prefers(const QByteArray &wish) const { return headers.value("prefer").contains(wish); }
};

struct Reply
{
    int status = 200;
    QByteArray body;
    QList<std::pair<QByteArray, QByteArray>> headers = {};
    QByteArray type = "application/json";
};

Reply jsonReply(int status, const QJsonObject &body);
Reply refusal(int status, const QString &code, const QString &message);

inline QString newId()
{
    return QUuid::createUuid().toString(QUuid::WithoutBraces);
}
