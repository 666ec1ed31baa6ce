#pragma once

#include "exchange.h"

#include <memory>

struct SqlResult;
typedef struct pg_conn PGconn;

// The half of the service that gives users their rows.
class TableRequests
{
public:
    // Keywords and values of the client library.
    explicit TableRequests(const QList<std::pair<QByteArray, QByteArray>> &connection);
    ~TableRequests();

    // Without claims nobody in particular asks.
    Reply answer(const Request &request, const QString &table, const QJsonObject &claims);

    void setMostRows(int rows) { m_mostRows = rows; }

private:
    class Statement;

    SqlResult run(const QByteArray &sql, const QList<QByteArray> &values = {});
    Reply perform(const Request &request, const QString &table, const QJsonObject &claims);
    Reply read(const Request &request, const Statement &names);
    Reply write(const Request &request, const Statement &names);

    PGconn *m_connection;
    int m_mostRows = 1000;
};
