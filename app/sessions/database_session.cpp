/*
 * Runs one database session from connecting to closing and tells its users about each change of
 * status or profile. connectToDatabase() drops what was there, connects with connectProfile() and
 * then returns to the database that was last in use. Each attempt has its own cancel token, and a
 * newer attempt or close() cancels the older one. A profile change that would break running work
 * is held in m_newProfile until the session is idle or connects again.
 */
#include "sessions/database_session.h"

#include "flow/flow.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

DatabaseSession::DatabaseSession(const ConnectionSettings &profile, ConnectServices services,
                                 QObject *parent)
    : QObject(parent)
    , m_services(services)
    , m_profile(profile)
{
    m_untilIdle.setSingleShot(true);
    m_untilIdle.setInterval(300);
    // Asks again every 300 ms while the session is busy. The held profile is copied for the call,
    // because setProfile() resets m_newProfile before it reads its argument.
    connect(&m_untilIdle, &QTimer::timeout, this, [this] {
        if (isBusy())
            m_untilIdle.start();
        else if (m_newProfile)
            updateProfile(ConnectionSettings(*m_newProfile));
    });
}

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
    static const QRegularExpression number(u"^[0-9.]+"_s);
    // From "16.2 (Debian)" only "16.2" is taken. Without a version nothing is captured, and
    // trimming removes the space after the engine name.
    return (engineName() + QLatin1Char(' ') + number.match(serverVersion()).captured()).trimmed();
}

bool DatabaseSession::hasOpenTransaction() const
{
    return adapter() && adapter()->transactionState() != TransactionState::None;
}

Dialect DatabaseSession::dialect() const
{
    // Without a connection the engine's table row supplies the dialect.
    return adapter() ? adapter()->dialect() : m_profile.engine.row().dialect();
}

Dialect DatabaseSession::serviceDialect() const
{
    return adapter() ? adapter()->serviceDialect() : m_profile.engine.row().dialect();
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
    return {{u"type"_s, m_profile.engine.text()},
            {u"host"_s, m_profile.host},
            {u"port"_s, isFile ? QString() : QString::number(m_profile.port)},
            {u"database"_s, m_profile.database},
            {u"username"_s, m_profile.username},
            {u"ssl"_s, sslMode.isEmpty() ? u"Disabled"_s : u"Enabled (%1)"_s.arg(sslMode)},
            {u"sshHost"_s, m_profile.useSSH ? m_profile.route.server.host : QString()}};
}

// Where the server no longer lets it in, the session stays where the profile leads, and shows it.
static QCoro::Task<void> goTo(DatabaseAdapter &adapter, QString database, CancelToken cancel)
{
    try {
        co_await adapter.useDatabase(std::move(database), std::move(cancel));
    } catch (const EngineError &) { }
}

QCoro::Task<void> DatabaseSession::connectToDatabase()
{
    // Must come before a held profile is taken over, since it reads the old profile and the old
    // adapter to remember the database.
    dropConnection();
    // A copy that stays with this attempt when m_attempt is replaced. After each wait it shows
    // whether a newer attempt or close() has taken over, and this one then leaves without touching
    // the status.
    const CancelToken attempt = m_attempt;
    if (m_newProfile)
        setProfile(ConnectionSettings(*m_newProfile));
    setStatus(Connecting);

    QCoro::Task<ConnectOutcome> connecting = connectProfile(m_profile, m_services, {}, attempt);
    ConnectOutcome outcome = co_await whileAlive(this, std::move(connecting));
    if (attempt.isCancelled())
        co_return;
    if (const auto *failure = std::get_if<ConnectFailure>(&outcome)) {
        setStatus(Error, failure->text);
        co_return;
    }
    ConnectedProfile connected = std::move(std::get<ConnectedProfile>(outcome));
    // If the profile names "shop" but the session had moved to "test", it goes back to "test"
    // before it counts as connected.
    if (!m_lostDatabase.isEmpty()) {
        QCoro::Task<void> returning = goTo(*connected.adapter, m_lostDatabase, attempt);
        co_await whileAlive(this, std::move(returning));
        if (attempt.isCancelled())
            co_return;
    }
    m_lostDatabase.clear();
    m_connected = std::move(connected);
    // Connected only now, so state changes during the return to the last database are not passed
    // on.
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

// Ends the attempt that runs, too.
void DatabaseSession::dropConnection()
{
    m_attempt.cancel();
    m_attempt = CancelToken();
    // Leaves m_lostDatabase alone, so the database is still remembered after an attempt that
    // failed.
    if (!adapter())
        return;
    if (!m_profile.engine.isFile())
        m_lostDatabase = currentDatabase();
    // Emptying m_connected first makes adapter() null for whatever runs from here on. The tunnel
    // is closed when this local ends.
    ConnectedProfile closing;
    closing = std::move(m_connected);
    // A signal of the adapter may have brought us here.
    QObject::disconnect(closing.adapter.get(), nullptr, this, nullptr);
    // Released so that the local's destructor does not delete the adapter at once, perhaps in the
    // middle of its own signal.
    closing.adapter.release()->deleteLater();
}

void DatabaseSession::setStatus(Status status, const QString &errorText)
{
    m_status = status;
    m_errorText = errorText;
    Q_EMIT statusChanged();
}

// A change that leads to the same place is taken over at once and the connection stays. Any other
// change closes an open session, or waits if that would interrupt something.
void DatabaseSession::updateProfile(const ConnectionSettings &profile)
{
    const bool isOpen = m_status == Connecting || m_status == Connected;
    // Also true if the session has already moved to the database that the profile now names.
    const bool staysThere = profile.allDatabases || profile.database.isEmpty()
        || profile.database == m_profile.database
        || (adapter() && profile.database == adapter()->currentDatabase());
    if (isOpen && !(staysThere && profile.connectsLike(m_profile))) {
        // An open transaction or a marked adapter starts no timer: the new profile then waits for
        // the next connection. Plain busy work is waited for with the timer.
        const bool isUsers = hasOpenTransaction() || (adapter() && adapter()->isMarked());
        if (isUsers || isBusy()) {
            // The name does not affect the connection, so it shows at once.
            m_profile.name = profile.name;
            m_newProfile = profile;
            if (!isUsers)
                m_untilIdle.start();
            Q_EMIT profileChanged();
            return;
        }
        close();
    }
    setProfile(profile);
}

// Another log-in leads to the same databases.
static bool leadsToSameServer(ConnectionSettings profile, const ConnectionSettings &before)
{
    profile.username = before.username;
    profile.password = before.password;
    return profile.connectsLike(before) && profile.database == before.database;
}

void DatabaseSession::setProfile(const ConnectionSettings &profile)
{
    // Compared while m_profile still holds the old settings. On another server the remembered name
    // would mean a different database or none.
    if (!leadsToSameServer(profile, m_profile))
        m_lostDatabase.clear();
    m_newProfile.reset();
    m_profile = profile;
    Q_EMIT profileChanged();
}
