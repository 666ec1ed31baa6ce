/*
 * Turns the signals by which a Linux desktop reports a locked screen into calls of one stored
 * function. The first watch subscribes on the session bus and asks logind, without waiting, which
 * session this process belongs to. From then on the signals come in through the event loop and end
 * in onLock().
 */
#include "platform/desktop/linux_session.h"

#include <QCoreApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>

using namespace Qt::StringLiterals;

void LinuxSession::watchLocks(std::function<void()> locked)
{
    m_locked = std::move(locked);
    // The buses are subscribed to once, for the first function that is not empty. Later calls only
    // swap m_locked, which onLock() looks up at each signal, so an empty function silences the
    // watch without disconnecting.
    if (!m_locked || m_isConnected)
        return;
    m_isConnected = true;
    connectToBuses();
}

void LinuxSession::connectToBuses()
{
    // Desktops differ in the name and the path of their screen saver, not in the signal.
    QDBusConnection session = QDBusConnection::sessionBus();
    for (const char *interface : {"org.freedesktop.ScreenSaver", "org.gnome.ScreenSaver"})
        session.connect({}, {}, QString::fromLatin1(interface), u"ActiveChanged"_s, this,
                        SLOT(onActiveChanged(bool)));
    connectToLogin();
}

void LinuxSession::connectToLogin()
{
    QDBusMessage ask
        = QDBusMessage::createMethodCall(u"org.freedesktop.login1"_s, u"/org/freedesktop/login1"_s,
                                         u"org.freedesktop.login1.Manager"_s, u"GetSessionByPID"_s);
    ask.setArguments({uint(QCoreApplication::applicationPid())});
    ask.setAutoStartService(false);
    auto *watcher = new QDBusPendingCallWatcher(QDBusConnection::systemBus().asyncCall(ask), this);
    connect(watcher, &QDBusPendingCallWatcher::finished, this, [this, watcher] {
        watcher->deleteLater();
        const QDBusPendingReply<QDBusObjectPath> own = *watcher;
        if (own.isError())
            return; // no logind, or a program outside of every session
        // The path from the reply limits this to the process's own session; the Lock of another
        // one does not count.
        QDBusConnection::systemBus().connect(own.reply().service(), own.value().path(),
                                             u"org.freedesktop.login1.Session"_s, u"Lock"_s, this,
                                             SLOT(onLock()));
    });
}

void LinuxSession::onActiveChanged(bool isActive)
{
    // The signal also comes with false when the screen saver ends, which is no lock.
    if (isActive)
        onLock();
}

void LinuxSession::onLock()
{
    if (m_locked)
        m_locked();
}
