#include "sessions/database_session.h"

#include "flow/flow.h"

#include <QRegularExpression>

DatabaseSession::DatabaseSession(const ConnectionSettings &profile, ConnectServices services,
                                 QObject *parent)
    : QObject(parent)
    , m_services(services)
    , m_profile(profile)
{ }

DatabaseSession::~DatabaseSession()
{
    m_attempt.cancel();
    // Its last signals would reach an object that is half gone.
    if (adapter())
        QObject::disconnect(adapter(), nullptr, this, nullptr);
}

QString DatabaseSession::serverVersion() const
{
    return adapter() ? adapter()->serverVersion() : QString();
}

QString DatabaseSession::engineLine() const
{
    // The build and the package that some servers add say nothing to the user.
    static const QRegularExpression number(QStringLiteral("^[0-9.]+"));
    return (engineName() + QLatin1Char(' ') + number.match(serverVersion()).captured()).trimmed();
}

bool DatabaseSession::hasOpenTransaction() const
{
    return adapter() && adapter()->transactionState() != TransactionState::None;
}

Dialect DatabaseSession::dialect() const
{
    return adapter() ? adapter()->dialect() : m_profile.engine.row().dialect();
}

QString DatabaseSession::currentDatabase() const
{
    return adapter() ? adapter()->currentDatabase() : m_lostDatabase;
}

QString DatabaseSession::hostLine() const
{
    if (m_profile.engine.isFile())
        return m_profile.database;
    return m_profile.host + QLatin1Char(':') + QString::number(m_profile.port);
}

QVariantMap DatabaseSession::details() const
{
    const bool isFile = m_profile.engine.isFile();
    const QString sslMode
        = sslModeInUse(m_profile.engine, m_profile.host, m_profile.useSSL, m_profile.sslMode);
    return {
        {QStringLiteral("type"), m_profile.engine.text()},
        {QStringLiteral("host"), m_profile.host},
        {QStringLiteral("port"), isFile ? QString() : QString::number(m_profile.port)},
        {QStringLiteral("database"), m_profile.database},
        {QStringLiteral("username"), m_profile.username},
        {QStringLiteral("ssl"),
         sslMode.isEmpty() ? QStringLiteral("Disabled")
                           : QStringLiteral("Enabled (%1)").arg(sslMode)},
        {QStringLiteral("sshHost"), m_profile.useSSH ? m_profile.route.server.host : QString()}};
}

QCoro::Task<void> DatabaseSession::connectToDatabase()
{
    dropConnection();
    const CancelToken attempt = m_attempt;
    if (m_newProfile) {
        m_profile = *std::exchange(m_newProfile, std::nullopt);
        Q_EMIT profileChanged();
    }
    setStatus(Connecting);

    ConnectionSettings target = m_profile;
    if (!m_lostDatabase.isEmpty())
        target.database = std::exchange(m_lostDatabase, {});
    QCoro::Task<ConnectOutcome> connecting = connectProfile(target, m_services, {}, attempt);
    ConnectOutcome outcome = co_await whileAlive(this, std::move(connecting));
    if (attempt.isCancelled())
        co_return;
    if (const auto *failure = std::get_if<ConnectFailure>(&outcome)) {
        setStatus(Error, failure->text);
        co_return;
    }
    m_connected = std::move(std::get<ConnectedProfile>(outcome));
    connect(adapter(), &DatabaseAdapter::stateChanged, this, &DatabaseSession::stateChanged);
    setStatus(Connected);
}

void DatabaseSession::reconnect()
{
    startFlow("Connecting failed", connectToDatabase());
}

void DatabaseSession::close()
{
    dropConnection();
    setStatus(Disconnected);
}

void DatabaseSession::loseLink()
{
    const QString database = m_profile.engine.isFile() ? QString() : currentDatabase();
    dropConnection();
    m_lostDatabase = database;
    setStatus(Disconnected);
}

// Ends the attempt that runs, too.
void DatabaseSession::dropConnection()
{
    m_attempt.cancel();
    m_attempt = CancelToken();
    if (!adapter())
        return;
    ConnectedProfile closing;
    closing = std::move(m_connected);
    // A signal of the adapter may have brought us here.
    QObject::disconnect(closing.adapter.get(), nullptr, this, nullptr);
    closing.adapter.release()->deleteLater();
}

void DatabaseSession::setStatus(Status status, const QString &errorText)
{
    m_status = status;
    m_errorText = errorText;
    Q_EMIT statusChanged();
}

void DatabaseSession::updateProfile(const ConnectionSettings &profile)
{
    const bool isOpen = m_status == Connecting || m_status == Connected;
    const bool staysThere = profile.allDatabases || profile.database.isEmpty()
        || profile.database == m_profile.database
        || (adapter() && profile.database == adapter()->currentDatabase());
    if (isOpen && !(staysThere && profile.connectsLike(m_profile))) {
        if (hasOpenTransaction()) {
            m_profile.name = profile.name;
            m_newProfile = profile;
            Q_EMIT profileChanged();
            return;
        }
        close();
    }
    if (!profile.connectsLike(m_profile) || profile.database != m_profile.database)
        m_lostDatabase.clear();
    m_newProfile.reset();
    m_profile = profile;
    Q_EMIT profileChanged();
}
