#include "platform/desktop/folder_owner.h"

#include <QDir>
#include <QElapsedTimer>
#include <QLocalSocket>
#include <QThread>

#include <algorithm>
#include <cerrno>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

using namespace Qt::StringLiterals;

static constexpr int patience = 10000;
static constexpr int patienceWithOtherComputer = 2000;

static int openForGood(const QString &path, int flags)
{
    return open(QFile::encodeName(path).constData(), flags | O_CLOEXEC, S_IRUSR | S_IWUSR);
}

// The path of a socket has room for a hundred letters, so it leads through the open folder.
static QString socketFolder([[maybe_unused]] int openFolder, [[maybe_unused]] const QString &folder)
{
#ifdef Q_OS_LINUX
    return u"/proc/self/fd/%1"_s.arg(openFolder);
#else
    return folder;
#endif
}

static constexpr char shown[] = "shown";

// Who is signed in at the desk and from afar has two, and sees the windows of one. Behind its
// number may stand that of a screen.
static QByteArray ownDisplay()
{
    const QByteArray name = qgetenv("DISPLAY");
    return name.mid(name.lastIndexOf(':')).split('.').first();
}

FolderOwner::FolderOwner(const QString &folder)
    : m_folder(folder)
{
    QDir().mkpath(QFileInfo(folder).path());
    mkdir(QFile::encodeName(folder).constData(), S_IRWXU);
    // Threads that nobody joins may write until the process is gone, and that lets go of the locks.
    const int openFolder = openForGood(folder, O_RDONLY | O_DIRECTORY);
    m_locks = {openForGood(folder + "/program.lock"_L1, O_RDWR | O_CREAT), openFolder};
    m_address = socketFolder(openFolder, folder) + "/program.socket"_L1;
    connect(&m_server, &QLocalServer::newConnection, this, &FolderOwner::answer);
}

FolderOwner::Start FolderOwner::start(const QByteArray &activation)
{
    QElapsedTimer clock;
    clock.start();
    while (!takeLocks()) {
        if (showOther(activation))
            return m_otherDisplay.isEmpty() ? OtherShown : OtherUnseen;
        if (clock.hasExpired(otherPlace().isEmpty() ? patience : patienceWithOtherComputer))
            return OtherUnseen;
        QThread::msleep(20);
    }
    listen();
    return Owns;
}

// A folder that cannot be written has one user, and so has one whose file system knows no locks.
static bool canHold(int lock)
{
    return flock(lock, LOCK_EX | LOCK_NB) == 0
        || (errno != EWOULDBLOCK && errno != EACCES && errno != EINTR);
}

// A backup that is put back may replace the file, but not the folder. Shares lock files alone.
bool FolderOwner::takeLocks() const
{
    return std::ranges::all_of(m_locks, canHold);
}

bool FolderOwner::showOther(const QByteArray &activation)
{
    QLocalSocket owner;
    owner.connectToServer(m_address);
    if (!owner.waitForConnected(patience))
        return false;
    owner.write(activation + '\n');
    if (!owner.waitForReadyRead(patience)) // ends at once when the owner does
        return false;
    const QByteArray display = owner.readLine().trimmed().mid(qstrlen(shown));
    if (!ownDisplay().isEmpty() && display != ownDisplay())
        m_otherDisplay = display; // none from an earlier version
    return true;
}

void FolderOwner::listen()
{
    // Only for the words of a message. A file of its own, since some shares let nobody read one
    // that is locked.
    QFile name(m_folder + "/program.host"_L1);
    if (name.open(QIODevice::WriteOnly))
        name.write(QSysInfo::machineHostName().toUtf8());
    QLocalServer::removeServer(m_address); // of a program that was killed
    m_server.setSocketOptions(QLocalServer::UserAccessOption);
    m_server.listen(m_address);
}

QString FolderOwner::otherPlace() const
{
    if (!m_otherDisplay.isEmpty())
        return QSysInfo::machineHostName() + QString::fromUtf8(m_otherDisplay);
    QFile file(m_folder + "/program.host"_L1);
    const QString name
        = file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.read(256)) : QString();
    return name == QSysInfo::machineHostName() ? QString() : name;
}

void FolderOwner::answer()
{
    while (QLocalSocket *caller = m_server.nextPendingConnection()) {
        connect(caller, &QLocalSocket::disconnected, caller, &QObject::deleteLater);
        connect(caller, &QLocalSocket::readyRead, this, [this, caller] {
            if (!m_server.isListening())
                return caller->abort();
            if (!caller->canReadLine())
                return;
            Q_EMIT windowWanted(caller->readLine().trimmed());
            caller->write(shown + ownDisplay() + '\n');
        });
    }
}

void FolderOwner::stopAnswering()
{
    m_server.close();
}
