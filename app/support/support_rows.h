#pragma once

#include "account/backend_error.h"

#include <QCoroTask>
#include <QJsonArray>
#include <QJsonObject>
#include <QObject>

#include <functional>

// The rows of one question to the support service, as last answered. They may be asked for at any
// time: an older answer never replaces a newer one, and a failure leaves the rows as they were.
class SupportRows : public QObject
{
    Q_OBJECT

public:
    using Read = std::function<QCoro::Task<QJsonArray>()>;

    SupportRows(Read read, QObject *parent);

    void load();
    // Also what is still under way.
    void forget();
    // The service has just told this row, which is newer than all answers under way.
    void replace(const QJsonObject &row);

    const QJsonArray &rows() const { return m_rows; }
    QJsonObject find(const QString &id) const;
    bool isLoading() const { return m_settled != m_latest; }
    // Why the last answer did not come. Then an empty list says nothing.
    QString errorText() const { return m_errorText; }

Q_SIGNALS:
    void changed();
    void failed(const BackendError &error);

private:
    QCoro::Task<void> follow(int run);

    const Read m_read;
    QJsonArray m_rows;
    QString m_errorText;
    int m_latest = 0;
    int m_settled = 0;
};
