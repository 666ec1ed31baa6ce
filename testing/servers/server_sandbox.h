#pragma once

#include <QCoreApplication>
#include <QProcess>
#include <QTemporaryDir>

#include <functional>
#include <memory>

// A folder of its own and the one server that runs in it, as an ordinary user: database servers
// refuse to run as root. Both end with the test program, also when that crashes.
class ServerSandbox
{
public:
    // The one server of its kind that a test program has, made at the first call.
    template <class Server> static Server &shared(Server *(*make)())
    {
        static Server *server = nullptr;
        if (!server) {
            server = make();
            // Not a static object: the process that guards the server needs the application.
            qAddPostRoutine([] { delete std::exchange(server, nullptr); });
        }
        return *server;
    }

    // A sandbox whose server answers. Both functions are called again, with another sandbox, when
    // the server ends: another program may take its free port first. `ask` throws a
    // std::runtime_error until there is an answer.
    static std::unique_ptr<ServerSandbox>
    withServer(const QString &name, const std::function<void(ServerSandbox &)> &start,
               const std::function<void()> &ask);

    explicit ServerSandbox(const QString &name);
    ~ServerSandbox();
    ServerSandbox(const ServerSandbox &) = delete;
    ServerSandbox &operator=(const ServerSandbox &) = delete;

    QString filePath(const QString &name) const { return m_folder.filePath(name); }

    // A file that only the server's user may read.
    void writeFile(const QString &name, const QByteArray &content);

    // Runs a program to its end. Throws std::runtime_error with its output when it fails.
    void run(const QString &program, const QStringList &arguments);

    // Starts the server, once for a sandbox; endSignal is the one that ends it quickly and whole.
    void startServer(const QString &program, const QStringList &arguments, int endSignal);

    // False once the server has ended by itself, for instance because its port was taken.
    bool isServerRunning() const;
    QByteArray serverLog() const;

    // A port that no other test program gets while this one runs.
    static quint16 freePort();

private:
    void prepare(QProcess &process) const;

    QTemporaryDir m_folder;
    QProcess m_guard;
};
