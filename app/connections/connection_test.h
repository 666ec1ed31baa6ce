#pragma once

#include "sessions/connect_profile.h"
#include "ui/test_step.h"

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
    Q_PROPERTY(TestStep::Status routeStatus READ routeStatus NOTIFY changed)
    Q_PROPERTY(QString routeText READ routeText NOTIFY changed)
    Q_PROPERTY(TestStep::Status databaseStatus READ databaseStatus NOTIFY changed)
    Q_PROPERTY(QString databaseText READ databaseText NOTIFY changed)
    Q_PROPERTY(QString errorText READ errorText NOTIFY changed)

public:
    ConnectionTest(const ConnectionSettings &settings, ConnectServices services);

    QCoro::Task<void> runTest();
    void cancel() { m_cancel.cancel(); } // ends every wait

    bool isRunning() const { return m_isRunning; }
    bool hasFailed() const { return m_route == TestStep::Failed || m_database == TestStep::Failed; }
    QString title() const;
    bool hasRoute() const;
    QString routeTitle() const;
    TestStep::Status routeStatus() const { return m_route; }
    QString routeText() const;
    TestStep::Status databaseStatus() const { return m_database; }
    QString databaseText() const;
    QString errorText() const { return m_errorText; }

Q_SIGNALS:
    void changed();

private:
    void show(const ConnectProgress &progress);

    const ConnectionSettings m_settings;
    const ConnectServices m_services;
    CancelToken m_cancel;
    TestStep::Status m_route = TestStep::Pending;
    TestStep::Status m_database = TestStep::Pending;
    QString m_errorText;
    bool m_isRunning = true;
};
