#include "ssh_servers.h"

#include "server_sandbox.h"

using namespace Qt::StringLiterals;

static const char *const serverNames[] = {"password", "interactive"};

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
    : m_script(u"ssh-servers"_s, ServerScript::Root, {ServerScript::packages()}, 5)
{ }

QString SshServers::addKey(const QStringList &keygenArguments, const QByteArray &options)
{
    const QString path = m_script.filePath(u"key%1"_s.arg(++m_keys));
    output(u"ssh-keygen"_s, QStringList{u"-q"_s, u"-f"_s, path} + keygenArguments);
    QFile publicKey(path + u".pub"_s);
    QFile accepted(m_script.filePath(u"authorized_keys"_s));
    if (!publicKey.open(QFile::ReadOnly) || !accepted.open(QFile::Append)
        || accepted.write(options + publicKey.readAll()) <= 0)
        throw std::runtime_error("The key could not be added");
    return path;
}

QString SshServers::hostKeyFingerprint(Server server, const QString &type,
                                       const QString &hash) const
{
    const QString file
        = m_script.filePath(u"%1-host-%2.pub"_s.arg(QLatin1String(serverNames[server]), type));
    return QString::fromUtf8(output(u"ssh-keygen"_s, {u"-E"_s, hash, u"-lf"_s, file}));
}

void SshServers::replaceHostKeys(Server server)
{
    m_script.command(QByteArray("new-host-keys ") + serverNames[server]);
    m_script.waitForPorts();
}

void SshServers::endSessions(Server server)
{
    m_script.command(QByteArray("end-sessions ") + serverNames[server]);
}

QByteArray SshServers::log(Server server) const
{
    QFile file(m_script.filePath(QLatin1String(serverNames[server]) + u".log"_s));
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}
