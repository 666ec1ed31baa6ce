#include "connections/connection_test.h"

#include "flow/flow.h"

using namespace Qt::StringLiterals;

Q_LOGGING_CATEGORY(connectionsLog, "korvel.connections")

ConnectionTest::ConnectionTest(const ConnectionSettings &settings, ConnectServices services)
    : m_settings(settings)
    , m_services(services)
{ }

QCoro::Task<void> ConnectionTest::runTest()
{
    const auto report = [guard = QPointer(this)](const ConnectProgress &progress) {
        if (guard)
            guard->show(progress);
    };
    // What it returns is let go at once: nothing stays open.
    co_await whileAlive(this, connectProfile(m_settings, m_services, report, m_cancel));
    m_isRunning = false;
    Q_EMIT changed();
}

void ConnectionTest::show(const ConnectProgress &progress)
{
    TestStep::Status &status = progress.step == ConnectProgress::Route ? m_route : m_database;
    switch (progress.state) {
    case ConnectProgress::Running:
        status = TestStep::Running;
        break;
    case ConnectProgress::Done:
        status = TestStep::Success;
        break;
    case ConnectProgress::Failed:
        status = TestStep::Failed;
        m_errorText = progress.text;
        qCWarning(connectionsLog, "Test failed: %ls", qUtf16Printable(progress.text));
        break;
    }
    Q_EMIT changed();
}

QString ConnectionTest::title() const
{
    if (hasFailed())
        return u"Connection Failed"_s;
    return m_database == TestStep::Success ? u"Connection Successful"_s : u"Testing Connection"_s;
}

bool ConnectionTest::hasRoute() const
{
    return !m_settings.engine.isFile() && (m_settings.useSSH || m_settings.route.useProxy);
}

QString ConnectionTest::routeTitle() const
{
    return m_settings.useSSH ? u"SSH Tunnel Route"_s
                             : m_settings.route.proxy.type.toUpper() + u" Proxy Route"_s;
}

QString ConnectionTest::routeText() const
{
    const bool ssh = m_settings.useSSH;
    switch (m_route) {
    case TestStep::Pending:
        return ssh ? u"Waiting to test SSH route"_s : u"Waiting to test proxy route"_s;
    case TestStep::Running:
        return ssh ? u"Connecting to SSH host %1..."_s.arg(m_settings.route.server.host)
                   : u"Connecting to proxy host %1..."_s.arg(m_settings.route.proxy.host);
    case TestStep::Success:
        return ssh ? u"Successfully connected to SSH tunnel"_s
                   : u"Successfully connected to proxy"_s;
    case TestStep::Failed:
        break;
    }
    return ssh ? u"Failed to connect to SSH tunnel"_s : u"Failed to connect to proxy"_s;
}

QString ConnectionTest::databaseText() const
{
    const bool ssh = hasRoute() && m_settings.useSSH;
    switch (m_database) {
    case TestStep::Pending:
        if (!hasRoute())
            return u"Waiting to test database..."_s;
        return ssh ? u"Waiting for SSH tunnel..."_s : u"Waiting for proxy route..."_s;
    case TestStep::Running:
        if (!hasRoute())
            return u"Connecting directly to database %1..."_s.arg(
                m_settings.engine.isFile() ? m_settings.database : m_settings.host);
        return ssh ? u"Connecting to database via tunnel..."_s
                   : u"Connecting to database via proxy..."_s;
    case TestStep::Success:
        return u"Successfully connected to %1!"_s.arg(m_settings.engine.text());
    case TestStep::Failed:
        break;
    }
    return u"Database connection failed"_s;
}
