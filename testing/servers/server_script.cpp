#include "server_script.h"

#include "server_sandbox.h"

#include <QDeadlineTimer>
#include <QDir>
#include <QTcpSocket>

#include <unistd.h>

using namespace Qt::StringLiterals;

ServerScript::ServerScript(const QString &name, Account account, const QStringList &arguments,
                           int portCount)
    : m_name(name)
    , m_account(account)
    , m_arguments(arguments)
    , m_ports(portCount)
    , m_folder(u"/tmp/korvel-%1-XXXXXX"_s.arg(name))
{
    // Another program may take a free port before the server does.
    for (int attempt = 0;; ++attempt) {
        try {
            start();
            return;
        } catch (const std::runtime_error &) {
            if (attempt == 3)
                throw;
        }
    }
}

ServerScript::~ServerScript()
{
    m_process.closeWriteChannel();
    m_process.waitForFinished();
}

QString ServerScript::packages()
{
    return QStringLiteral(KORVEL_TEST_PACKAGES);
}

void ServerScript::start()
{
    m_process.closeWriteChannel();
    m_process.waitForFinished();
    QDir().mkpath(m_folder.path());
    QStringList arguments{u"KORVEL_TEST_PASSWORD="_s + password(),
                          QStringLiteral(KORVEL_TESTING_FOLDER "/servers/") + m_name,
                          m_folder.path()};
    arguments += m_arguments;
    for (quint16 &port : m_ports) {
        port = ServerSandbox::freePort();
        arguments << QString::number(port);
    }
    QString program = u"env"_s;
    if (m_account == Root && geteuid() != 0) {
        arguments.prepend(program);
        program = u"sudo"_s;
    }
    m_process.setStandardErrorFile(m_folder.filePath(u"servers.err"_s));
    m_process.start(program, arguments);
    waitForPorts();
}

void ServerScript::waitForPorts()
{
    const QDeadlineTimer end(60'000);
    for (const quint16 port : m_ports) {
        for (;;) {
            QTcpSocket socket;
            socket.connectToHost(u"127.0.0.1"_s, port);
            if (socket.waitForConnected())
                break;
            if (end.hasExpired() || m_process.state() == QProcess::NotRunning
                || m_process.waitForFinished(50)) {
                QFile errors(m_folder.filePath(u"servers.err"_s));
                errors.open(QFile::ReadOnly);
                throw std::runtime_error(m_name.toStdString()
                                         + " does not start: " + errors.readAll().toStdString());
            }
        }
    }
}

void ServerScript::command(const QByteArray &line)
{
    m_process.write(line + '\n');
    while (!m_process.canReadLine()) {
        if (!m_process.waitForReadyRead())
            throw std::runtime_error(m_name.toStdString() + " does not answer");
    }
    m_process.readLine();
}
