#include "server_sandbox.h"

#include <QRandomGenerator>
#include <QTcpServer>
#include <QThread>

#include <grp.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

static constexpr uid_t ordinaryUser = 65534; // "nobody" of every Linux

static void giveToOrdinaryUser(const QString &path)
{
    if (geteuid() == 0
        && chown(QFile::encodeName(path).constData(), ordinaryUser, ordinaryUser) != 0)
        throw std::runtime_error("cannot hand over " + path.toStdString());
}

// Not below the temporary folder of the test: the ordinary user cannot enter that of root.
ServerSandbox::ServerSandbox(const QString &name)
    : m_folder(u"/tmp/korvel-%1-XXXXXX"_s.arg(name))
{
    if (!m_folder.isValid())
        throw std::runtime_error(m_folder.errorString().toStdString());
    giveToOrdinaryUser(m_folder.path());
}

std::unique_ptr<ServerSandbox>
ServerSandbox::withServer(const QString &name, const std::function<void(ServerSandbox &)> &start,
                          const std::function<void()> &ask)
{
    QByteArray log;
    for (int attempt = 0; attempt < 5; ++attempt) {
        auto sandbox = std::make_unique<ServerSandbox>(name);
        start(*sandbox);
        while (sandbox->isServerRunning()) {
            try {
                ask();
                return sandbox;
            } catch (const std::runtime_error &) {
                QThread::msleep(50);
            }
        }
        log = sandbox->serverLog();
    }
    throw std::runtime_error(name.toStdString() + " does not start: " + log.toStdString());
}

ServerSandbox::~ServerSandbox()
{
    m_guard.closeWriteChannel();
    m_guard.waitForFinished();
}

void ServerSandbox::writeFile(const QString &name, const QByteArray &content)
{
    QFile file(filePath(name));
    if (!file.open(QFile::WriteOnly) || file.write(content) != content.size()
        || !file.setPermissions(QFile::ReadOwner | QFile::WriteOwner))
        throw std::runtime_error(file.errorString().toStdString());
    file.close();
    giveToOrdinaryUser(file.fileName());
}

void ServerSandbox::run(const QString &program, const QStringList &arguments)
{
    QProcess process;
    prepare(process);
    process.setProcessChannelMode(QProcess::MergedChannels);
    process.start(program, arguments);
    const bool finished = process.waitForFinished(120'000);
    if (finished && process.exitStatus() == QProcess::NormalExit && process.exitCode() == 0)
        return;
    throw std::runtime_error(program.toStdString() + ": " + process.errorString().toStdString()
                             + "\n" + process.readAll().toStdString());
}

void ServerSandbox::startServer(const QString &program, const QStringList &arguments, int endSignal)
{
    // The guard's input closes when the test program ends, however that happens.
    static const QString guard = uR"(
        signal=$1 folder=$2
        shift 2
        exec 3<&0
        "$@" </dev/null 3<&- >>"$folder/server.log" 2>&1 &
        server=$!
        { cat <&3; [ -e "$folder/ended" ] || kill -s "$signal" "$server"; } >/dev/null 2>&1 &
        wait "$server"
        : >"$folder/ended"
        wait
        rm -rf "$folder")"_s;
    prepare(m_guard);
    m_guard.setStandardOutputFile(QProcess::nullDevice());
    m_guard.setStandardErrorFile(QProcess::nullDevice());
    m_guard.start(u"/bin/sh"_s,
                  QStringList{u"-c"_s, guard, u"guard"_s, QString::number(endSignal),
                              m_folder.path(), program}
                      + arguments);
    if (!m_guard.waitForStarted())
        throw std::runtime_error(m_guard.errorString().toStdString());
}

bool ServerSandbox::isServerRunning() const
{
    return m_guard.state() == QProcess::Running && !QFile::exists(filePath(u"ended"_s));
}

QByteArray ServerSandbox::serverLog() const
{
    QFile file(filePath(u"server.log"_s));
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

// Two programs that look for a free port at the same time may find the same one, and the second
// would take the server of the first for its own. So whoever has a port for TCP keeps its number
// for UDP.
static bool reserve(quint16 port)
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const int sign = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (bind(sign, reinterpret_cast<sockaddr *>(&address), sizeof address) == 0)
        return true; // until the program ends
    close(sign);
    return false;
}

quint16 ServerSandbox::freePort()
{
    // Below those that the system gives to connections: they would take the port of a server that
    // starts anew.
    for (int attempt = 0; attempt < 1000; ++attempt) {
        const auto port = quint16(QRandomGenerator::system()->bounded(20'000, 30'000));
        if (QTcpServer().listen(QHostAddress::LocalHost, port) && reserve(port))
            return port;
    }
    throw std::runtime_error("There is no free port");
}

void ServerSandbox::prepare(QProcess &process) const
{
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    for (const char *folder : {"HOME", "TMPDIR"})
        environment.insert(QString::fromLatin1(folder), m_folder.path());
    process.setProcessEnvironment(environment);
    process.setWorkingDirectory(m_folder.path());
    process.setChildProcessModifier([] {
        // Out of the terminal's reach: Ctrl+C would end the guard before it has tidied up.
        setsid();
        if (geteuid() == 0
            && (setgroups(0, nullptr) != 0 || setgid(ordinaryUser) != 0
                || setuid(ordinaryUser) != 0))
            _exit(126);
    });
}
