#pragma once

#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QProcess>
#include <QTest>

#include <csignal>

// The keyring of a test's own session bus (see with-keyring), to be ended, locked and brought back.
class Keyring
{
public:
    static constexpr auto service = "org.freedesktop.secrets";

    // Takes the place of the one that with-keyring has started.
    Keyring() { QProcess::execute("kill", {qEnvironmentVariable("KORVEL_KEYRING")}); }
    ~Keyring() { end(); }

    static bool isThere()
    {
        return QDBusConnection::sessionBus().interface()->isServiceRegistered(service);
    }

    // With "--unlock" the password is known to it.
    void start(const QStringList &arguments)
    {
        if (!arguments.contains("--replace"))
            end();
        auto daemon = std::make_unique<QProcess>();
        daemon->start("gnome-keyring-daemon",
                      QStringList{"--foreground", "--components=secrets"} + arguments);
        daemon->write("password");
        daemon->closeWriteChannel();
        // The new one ends the one that it replaces.
        if (m_daemon)
            QTRY_COMPARE(m_daemon->state(), QProcess::NotRunning);
        m_daemon = std::move(daemon);
        QTRY_VERIFY(isThere());
    }

    void end()
    {
        if (m_daemon) {
            m_daemon->terminate();
            m_daemon->waitForFinished();
            m_daemon.reset();
        }
        QTRY_VERIFY(!isThere());
    }

    static void lock()
    {
        QDBusMessage lock = QDBusMessage::createMethodCall(
            service, "/org/freedesktop/secrets", "org.freedesktop.Secret.Service", "Lock");
        lock.setArguments({QVariant::fromValue(
            QList<QDBusObjectPath>{QDBusObjectPath("/org/freedesktop/secrets/collection/login")})});
        QCOMPARE(QDBusConnection::sessionBus().call(lock).errorMessage(), "");
    }

    // It answers nobody until it may go on.
    void halt() const { ::kill(pid_t(m_daemon->processId()), SIGSTOP); }
    void goOn() const { ::kill(pid_t(m_daemon->processId()), SIGCONT); }

private:
    std::unique_ptr<QProcess> m_daemon;
};
