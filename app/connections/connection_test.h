#pragma once

#include "sessions/connect_profile.h"

#include <QtQml/qqmlregistration.h>

// One test of what stands in the form, as its dialog shows it. It has a route and a session of its
// own, which are gone when it has ended.
class ConnectionTest : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("The form starts tests")
    Q_PROPERTY(bool isRunning READ isRunning NOTIFY changed)
    Q_PROPERTY(bool hasFailed READ hasFailed NOTIFY changed)
    Q_PROPERTY(QString title READ title NOTIFY changed)
    Q_PROPERTY(bool hasRoute READ hasRoute CONSTANT)
    Q_PROPERTY(QString routeTitle READ routeTitle CONSTANT)
    Q_PROPERTY(TestStepStatus routeStatus READ routeStatus NOTIFY changed)
    Q_PROPERTY(QString routeText READ routeText NOTIFY changed)
    Q_PROPERTY(TestStepStatus databaseStatus READ databaseStatus NOTIFY changed)
    Q_PROPERTY(QString databaseText READ databaseText NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)

public:
    enum TestStepStatus { Pending, Running, Success, Failed };
    Q_ENUM(TestStepStatus)

    ConnectionTest(const ConnectionSettings &settings, ConnectServices services);

    QCoro::Task<void> runTest();
    void cancel() { m_cancel.cancel(); } // ends every wait

    bool isRunning() const { return m_isRunning; }
    bool hasFailed() const { return m_route == Failed || m_database == Failed; }
    QString title() const;
    bool hasRoute() const;
    QString routeTitle() const;
    TestStepStatus routeStatus() const { return m_route; }
    QString routeText() const;
    TestStepStatus databaseStatus() const { return m_database; }
    QString databaseText() const;
    QString errorText() const { return m_errorText; }

Q_SIGNALS:
    void changed();

private:
    void show(const ConnectProgress &progress);

    const ConnectionSettings m_settings;
    const ConnectServices m_services;
    CancelToken m_cancel;
    TestStepStatus m_route = Pending;
    TestStepStatus m_database = Pending;
    QString m_errorText;
    bool m_isRunning = true;
};
