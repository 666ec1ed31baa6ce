/*
 * Runs the SSH servers and proxies as one child process and hands tests the keys, fingerprints and
 * logs kept in a temporary folder that both share. The first instance() call starts the child with
 * a fresh port for each service and returns once all the ports take connections. Later orders go
 * to the child as lines on its standard input, each answered by a line, and closing that input
 * asks it to end.
 */
#include "ssh_servers.h"

#include "server_sandbox.h"

#include <QDir>
#include <QTcpSocket>
#include <QThread>

#include <unistd.h>

// In the order of the enum Server, whose values are the indexes. The names also stand in the
// orders to the child and in the names of the log and host key files.
static const char *const serverNames[] = {"password", "interactive"};

// Error output is merged into the result, so the exception shows what the program complained of. A
// program that cannot start, or runs longer than the 30 seconds waitForFinished() allows, throws
// as well.
static QByteArray output(const QString &program, const QStringList &arguments)
{
    QProcess process;
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    if (!process.waitForFinished() || process.exitCode() != 0)
        throw std::runtime_error(program.toStdString() + ": " + process.readAll().toStdString());
    return process.readAll();
}

SshServers &SshServers::instance()
{
    return ServerSandbox::shared<SshServers>([] { return new SshServers; });
}

SshServers::SshServers()
    : m_folder(QStringLiteral("/tmp/korvel-ssh-XXXXXX"))
{
    // Another program may take a free port before the server does.
    for (int attempt = 0;; ++attempt) {
        try {
            start();
            return;
        } catch (const std::runtime_error &) {
            // Attempts count from 0 to 3, so the fourth failure goes to the caller. Each start()
            // picks new ports.
            if (attempt == 3)
                throw;
        }
    }
}

SshServers::~SshServers()
{
    m_servers.closeWriteChannel();
    m_servers.waitForFinished();
}

void SshServers::start()
{
    // On a further attempt the child with the former ports may still run, and m_servers cannot
    // start another until it has ended.
    m_servers.closeWriteChannel();
    m_servers.waitForFinished();
    QDir().mkpath(m_folder.path());
    QStringList arguments{m_folder.path(), QStringLiteral(KORVEL_TEST_PACKAGES)};
    // The child learns its ports by position: the two SSH servers, then SOCKS, then HTTP, as the
    // getters index them.
    for (quint16 &port : m_ports) {
        port = ServerSandbox::freePort();
        arguments << QString::number(port);
    }
    // Both the machine's own user accounts and another's way to them stay untouched, which takes
    // root.
    QString program = QStringLiteral(KORVEL_TESTING_FOLDER "/ssh-servers");
    // The variable goes through env, behind sudo, because sudo usually clears the environment.
    // With -n, sudo fails instead of asking for a password.
    const QString variable = QStringLiteral("KORVEL_TEST_PASSWORD=") + password();
    arguments = QStringList{variable, program} + arguments;
    program = QStringLiteral("env");
    if (geteuid() != 0) {
        arguments.prepend(program);
        arguments.prepend(QStringLiteral("-n"));
        program = QStringLiteral("sudo");
    }
    m_servers.setStandardErrorFile(m_folder.filePath(QStringLiteral("servers.err")));
    m_servers.start(program, arguments);
    waitForPorts();
}

void SshServers::waitForPorts()
{
    const QDeadlineTimer end(60'000);
    for (const quint16 port : m_ports) {
        for (;;) {
            QTcpSocket socket;
            socket.connectToHost(QStringLiteral("127.0.0.1"), port);
            if (socket.waitForConnected())
                break;
            // waitForFinished(50) is also the pause between two tries. It returns false for a
            // child that has already ended, hence the look at the state.
            if (end.hasExpired() || m_servers.state() == QProcess::NotRunning
                || m_servers.waitForFinished(50)) {
                QFile errors(m_folder.filePath(QStringLiteral("servers.err")));
                errors.open(QFile::ReadOnly);
                throw std::runtime_error("The SSH servers do not start: "
                                         + errors.readAll().toStdString());
            }
        }
    }
}

QString SshServers::addKey(const QStringList &keygenArguments)
{
    const QString path = m_folder.filePath(QStringLiteral("key%1").arg(++m_keys));
    output(QStringLiteral("ssh-keygen"),
           QStringList{QStringLiteral("-q"), QStringLiteral("-f"), path} + keygenArguments);
    QFile publicKey(path + QStringLiteral(".pub"));
    QFile accepted(m_folder.filePath(QStringLiteral("authorized_keys")));
    // Writing 0 bytes counts as a failure too: an empty public key would let nobody in.
    if (!publicKey.open(QFile::ReadOnly) || !accepted.open(QFile::Append)
        || accepted.write(publicKey.readAll()) <= 0)
        throw std::runtime_error("The key could not be added");
    return path;
}

QString SshServers::hostKeyFingerprint(Server server, const QString &type,
                                       const QString &hash) const
{
    const QString file = m_folder.filePath(
        QStringLiteral("%1-host-%2.pub").arg(QLatin1String(serverNames[server]), type));
    return QString::fromUtf8(output(QStringLiteral("ssh-keygen"),
                                    {QStringLiteral("-E"), hash, QStringLiteral("-lf"), file}));
}

void SshServers::replaceHostKeys(Server server)
{
    command("new-host-keys", server);
    // The server is started anew, so its port may refuse connections for a moment.
    waitForPorts();
}

void SshServers::endSessions(Server server)
{
    command("end-sessions", server);
}

void SshServers::command(const QByteArray &command, Server server)
{
    // Returns after a whole line has come back; its words are dropped.
    m_servers.write(command + ' ' + serverNames[server] + '\n');
    while (!m_servers.canReadLine()) {
        if (!m_servers.waitForReadyRead())
            throw std::runtime_error("The SSH servers do not answer");
    }
    m_servers.readLine();
}

QByteArray SshServers::log(Server server) const
{
    QFile file(m_folder.filePath(QLatin1String(serverNames[server]) + QStringLiteral(".log")));
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}
