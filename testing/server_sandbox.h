#pragma once

#include <QProcess>
#include <QTemporaryDir>

// A folder of its own and the one server that runs in it, as an ordinary user: database servers
// refuse to run as root. Both end with the test program, also when that crashes.
class ServerSandbox
{
public:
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

    static quint16 freePort();

private:
    void prepare(QProcess &process) const;

    QTemporaryDir m_folder;
    QProcess m_guard;
};
